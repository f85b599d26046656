# Four combed pictures, and what FFmpeg's filters make of them.
sample(everyday/combed.yuv -f lavfi -i testsrc2=size=96x64:rate=50,noise=alls=12:allf=t,interlace -frames:v 4)
set(combed -f rawvideo -video_size 96x64 -i ${media_folder}/everyday/combed.yuv)
sample(everyday/fields.yuv ${combed} -vf yadif=1:0)
sample(everyday/bottom_first.yuv ${combed} -vf yadif=2:1)
sample(everyday/deblocked.yuv ${combed} -vf "pp=hb/vb/dr/fq|20")
sample(everyday/by_number.yuv ${combed} -vf "pp=vb|64|40|y/hb|64|40|c|n/lb|c")
# A picture of each test pattern; the odd ones have values halfway between two levels.
sample(everyday/patterns.yuv -f lavfi -i mptestsrc,trim=start_frame=28,framestep=30 -fps_mode passthrough -frames:v 10)
# Specks of three greys, so that neighbours are often equal.
sample(everyday/specks.rgb -f lavfi -i "color=size=96x64,format=gray,geq=lum=101*floor(2.4*random(0))" -frames:v 1
    -pix_fmt bgra)
sample(everyday/doubled.rgb -f rawvideo -video_size 96x64 -pixel_format bgra -i ${media_folder}/everyday/specks.rgb
    -vf super2xsai -pix_fmt bgra)
