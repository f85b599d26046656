# Key frames every two seconds, with pictures that are decoded before their turn.
set(two_second_keys -pix_fmt yuv420p -c:v libx264 -preset veryfast -g 50 -bf 2 -sc_threshold 0)
set(long_film -f lavfi -i testsrc2=s=160x90:r=25:d=40 -f lavfi -i sine=d=40)
sample(convert/film.mkv ${long_film} ${two_second_keys} -c:a aac -b:a 32k)
sample(convert/open_groups.ts ${long_film} ${two_second_keys} -x264-params open-gop=1:b-adapt=0 -c:a ac3 -b:a 64k)
sample(convert/film.avi ${long_film} ${two_second_keys} -c:a libmp3lame -b:a 32k)
sample(convert/slides.mkv -f lavfi -i testsrc2=s=160x90:r=0.05:d=80 -f lavfi -i sine=d=80:r=8000 -pix_fmt yuv420p -c:v libx264
    -c:a aac)
# Their fields travel apart, as far as their times tell: the first frame's two, then those of the fourth, second and third.
# What is told as their rate is that of frames, or of fields.
foreach(rate 25 50)
    sample(convert/fields_${rate}.mkv -f lavfi -i testsrc2=s=160x90:r=50:d=4 -itsoffset 1 -f lavfi -i sine=d=3
        -vf setfield=tff -pix_fmt yuv420p -c:v libx264 -preset veryfast -bf 1 -c:a aac -r ${rate} -enc_time_base:v 1:1000
        -bsf:v "setts=pts=20*(N+6*eq(mod(floor(N/2)\\,3)\\,1)):dts=20*N-40")
endforeach()
sample(convert/subtitled.mkv -i ${media_folder}/convert/film.mkv -i ${media_folder}/texts/english.srt -c copy)
sample(convert/silent.mkv -i ${media_folder}/convert/film.mkv -t 2 -an -c copy)
sample(convert/plain_sound.mkv -i ${media_folder}/convert/film.mkv -t 2 -c:v copy -c:a pcm_s16le)
sample(convert/foreign_sound.mkv -i ${media_folder}/convert/film.mkv -t 2 -c:v copy -c:a wmav2)
# Two programs, whose clocks are 100 seconds apart.
sample(convert/rare_keys.mkv -f lavfi -i testsrc2=s=160x90:r=25:d=20 -f lavfi -i sine=d=20 -pix_fmt yuv420p -c:v libx264
    -preset veryfast -g 150 -bf 2 -sc_threshold 0 -c:a aac -b:a 32k)
set(later setts=pts=PTS+9000000:dts=DTS+9000000)
sample(convert/rare_keys.ts -i ${media_folder}/convert/rare_keys.mkv -map 0:v -map 0:a -map 0:v -map 0:a -c copy
    -bsf:0 ${later} -bsf:1 ${later} -max_interleave_delta 1
    -program program_num=7:st=0:st=1 -program program_num=9:st=2:st=3)

# For the system player.
sample(convert/tracks.mp4 -i ${media_folder}/convert/film.mkv -i ${media_folder}/texts/english.srt
    -map 0:v -map 0:a -map 0:a -map 0:a -map 1 -c copy -c:a:2 ac3 -c:s mov_text -metadata:s:a:1 language=ger
    "-metadata:s:a:2" "handler_name=Director's commentary")
sample(convert/ac3.mp4 -i ${media_folder}/convert/film.mkv -c:v copy -c:a ac3)
sample(convert/index_first.mp4 -i ${media_folder}/convert/film.mkv -c copy -movflags +faststart)
sample(convert/ten_bits.mp4 -f lavfi -i testsrc2=s=160x90:r=25:d=0.2 -pix_fmt yuv420p10le -c:v libx264)
sample(convert/tone.mp3 -f lavfi -i sine=f=1000:d=1)
sample(convert/slides.mp4 -f lavfi -i testsrc2=s=160x90:r=0.2:d=40 -f lavfi -i sine=d=40:r=8000 -pix_fmt yuv420p -c:v libx264)
sample(convert/short_sound.mp4 -f lavfi -i testsrc2=s=160x90:r=25:d=40 -f lavfi -i sine=d=0.5 -pix_fmt yuv420p -c:v libx264)
sample(convert/longer_sound.mp4 -f lavfi -i testsrc2=s=160x90:r=25:d=5 -f lavfi -i sine=d=5 -f lavfi -i sine=d=8
       -map 0 -map 1 -map 2 -pix_fmt yuv420p -c:v libx264)
sample(convert/two_slides.mp4 -f lavfi -i testsrc2=s=160x90:r=1/3:d=6 -pix_fmt yuv420p -c:v libx264)
sample(convert/late_sound.mp4 -f lavfi -i testsrc2=s=160x90:r=25:d=8 -itsoffset 4 -f lavfi -i sine=d=4 -pix_fmt yuv420p
    -c:v libx264 -c:a ac3)
sample(convert/message.mp4 -i ${media_folder}/convert/film.mkv -c copy
    -bsf:v h264_metadata=sei_user_data=B50031474139340341FFFC942CFF2020+x)
