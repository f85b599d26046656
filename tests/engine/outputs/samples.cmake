set(tiny -f lavfi -i testsrc2=size=70x48:rate=25:duration=0.48)
sample(outputs/film.mkv ${tiny} -f lavfi -i sine=duration=0.48:sample_rate=48000 -c:v mpeg2video -bf 2 -c:a flac -ac 2)
sample(outputs/colours.nut ${tiny} -c:v png -pix_fmt rgb24)
sample(outputs/surround.wav -f lavfi -i "aevalsrc=sin(900*t)/2|0|0.1*sin(2000*t)|0|0|0.3*sin(500*t):c=5.1(side):s=48000:d=0.48")
