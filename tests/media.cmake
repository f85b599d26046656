# The sample files that tests play, made by the ffmpeg program. Tests find them in VESMIRA_MEDIA.
find_program(FFMPEG ffmpeg REQUIRED)
set(media_folder ${CMAKE_BINARY_DIR}/media)
file(MAKE_DIRECTORY ${media_folder})
set(media_files)

# sample(NAME OPTION...): the file NAME, from everything that stands between "ffmpeg" and the output's name.
function(sample name)
    add_custom_command(
        OUTPUT ${media_folder}/${name}
        COMMAND ${FFMPEG} -nostdin -v error -y -bitexact ${ARGN} ${media_folder}/${name}
        DEPENDS ${CMAKE_CURRENT_LIST_FILE} VERBATIM)
    set(media_files ${media_files} ${media_folder}/${name} PARENT_SCOPE)
endfunction()

# A moving test picture with noise in it, so that every block is coded.
function(picture variable size rate seconds)
    set(${variable} -f lavfi -i testsrc2=size=${size}:rate=${rate}:duration=${seconds},noise=alls=8 PARENT_SCOPE)
endfunction()

picture(wide 854x480 25 1)
picture(pal 720x576 25 1)
picture(odd 321x241 25 1)
picture(small 320x240 25 1)

sample(h264.mp4 ${wide} -pix_fmt yuv420p -c:v libx264 -preset fast -bf 3 -g 12)
sample(h264_interlaced.mkv ${pal} -pix_fmt yuv420p -c:v libx264 -preset fast -bf 2 -flags +ildct+ilme -aspect 16:9)
sample(h264_422.mkv ${small} -pix_fmt yuv422p -c:v libx264 -preset fast)
sample(h264_10bit.mkv ${small} -pix_fmt yuv420p10 -c:v libx264 -preset fast)
sample(hevc.mp4 ${wide} -pix_fmt yuv420p -c:v libx265 -preset fast -x265-params log-level=none -tag:v hvc1)
sample(hevc_10bit.mkv ${small} -pix_fmt yuv420p10 -c:v libx265 -preset fast -x265-params log-level=none)
sample(vp8.webm ${odd} -pix_fmt yuv420p -c:v libvpx -b:v 1M -auto-alt-ref 1 -lag-in-frames 10)
sample(vp9.webm ${odd} -pix_fmt yuv420p -c:v libvpx-vp9 -b:v 1M -deadline realtime -cpu-used 8)
sample(av1.mkv ${small} -pix_fmt yuv420p -c:v libaom-av1 -cpu-used 8 -usage realtime -b:v 1M)
sample(mpeg2.mpg ${pal} -pix_fmt yuv420p -c:v mpeg2video -bf 2 -flags +ildct+ilme -b:v 6M -f vob)
sample(mpeg4.avi ${small} -pix_fmt yuv420p -c:v mpeg4 -bf 2 -vtag XVID -b:v 1M)
sample(mjpeg.avi ${small} -pix_fmt yuvj420p -c:v mjpeg -q:v 3)
sample(theora.ogv ${small} -pix_fmt yuv420p -c:v libtheora -q:v 7)
sample(bgr24.avi ${small} -pix_fmt bgr24 -c:v rawvideo)
sample(palette.avi ${small} -vf format=pal8 -c:v png)

add_custom_target(media DEPENDS ${media_files})
