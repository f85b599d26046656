# The sample files that tests play, made by the ffmpeg program when a test program is built. Tests find them in
# VESMIRA_MEDIA.
find_program(FFMPEG ffmpeg REQUIRED)
set(media_folder ${CMAKE_BINARY_DIR}/media)
file(MAKE_DIRECTORY ${media_folder}/containers ${media_folder}/texts)
set(media_files)

# sample(NAME OPTION...): the file NAME, from everything that stands between "ffmpeg" and the output's name. Samples
# among the options are made first.
function(sample name)
    set(needed ${ARGN})
    list(FILTER needed INCLUDE REGEX "^${media_folder}/")
    get_filename_component(folder ${media_folder}/${name} DIRECTORY)
    file(MAKE_DIRECTORY ${folder})
    add_custom_command(
        OUTPUT ${media_folder}/${name}
        COMMAND ${FFMPEG} -nostdin -v error -y -bitexact ${ARGN} ${media_folder}/${name}
        DEPENDS ${needed} VERBATIM)
    set(media_files ${media_files} ${media_folder}/${name} PARENT_SCOPE)
endfunction()

# Where a film is told how the camera was held: before its name since FFmpeg 6, behind it until then.
execute_process(COMMAND ${FFMPEG} -version OUTPUT_VARIABLE ffmpeg_version)
if(ffmpeg_version MATCHES "version [1-5]\\.")
    set(turned_behind -metadata:s:v rotate=270)
else()
    set(turned -display_rotation -90)
endif()

# A moving test picture with noise in it, so that every block is coded.
function(picture variable size rate seconds)
    set(${variable} -f lavfi -i testsrc2=size=${size}:rate=${rate}:duration=${seconds},noise=alls=8 PARENT_SCOPE)
endfunction()

picture(wide 854x480 25 1)
picture(pal 720x576 25 1)
picture(small 320x240 25 1)
set(odd ${small} -vf scale=309:231)

sample(h264.mp4 ${wide} -pix_fmt yuv420p -c:v libx264 -preset fast -bf 3 -g 12)
sample(h264_interlaced.mkv ${pal} -pix_fmt yuv420p -c:v libx264 -preset fast -bf 2 -flags +ildct+ilme -aspect 16:9)
sample(h264_422.mkv ${small} -pix_fmt yuv422p -c:v libx264 -preset fast)
sample(h264_444.mkv ${odd} -pix_fmt yuv444p -c:v libx264 -preset fast)
sample(h264_10bit.mkv ${wide} -pix_fmt yuv420p10 -c:v libx264 -preset fast)
sample(hevc.mp4 ${wide} -pix_fmt yuv420p -c:v libx265 -preset fast -x265-params log-level=none -tag:v hvc1)
sample(hevc_2020.mkv ${small} -pix_fmt yuv420p10 -c:v libx265 -preset fast
       -x265-params log-level=none:colormatrix=bt2020nc)
sample(pq.mkv ${small} -pix_fmt yuv420p10 -c:v libx265 -preset fast
       -x265-params log-level=none:colorprim=bt2020:transfer=smpte2084:colormatrix=bt2020nc)
sample(upright_pq.mp4 ${turned} -i ${media_folder}/pq.mkv -c copy -tag:v hvc1 ${turned_behind})
sample(hlg.webm ${small} -pix_fmt yuv420p10 -c:v libvpx-vp9 -b:v 1M -deadline realtime -cpu-used 8
       -vf setparams=color_trc=arib-std-b67:colorspace=bt2020nc
       -color_trc arib-std-b67 -colorspace bt2020nc)  # only the container tells how bright it is
sample(vp8.webm ${odd} -pix_fmt yuv420p -c:v libvpx -b:v 1M -auto-alt-ref 1 -lag-in-frames 10)
sample(vp9.webm ${odd} -pix_fmt yuv420p -c:v libvpx-vp9 -b:v 1M -deadline realtime -cpu-used 8)
sample(av1.mkv ${small} -pix_fmt yuv420p -c:v libaom-av1 -cpu-used 8 -usage realtime -b:v 1M)
sample(mpeg2.mpg ${pal} -pix_fmt yuv420p -c:v mpeg2video -bf 2 -flags +ildct+ilme -b:v 6M -f vob)
sample(mpeg4.avi ${small} -pix_fmt yuv420p -c:v mpeg4 -bf 2 -vtag XVID -b:v 1M)
sample(mjpeg.avi ${small} -pix_fmt yuvj420p -c:v mjpeg -q:v 3)
sample(theora.ogv ${small} -pix_fmt yuv420p -c:v libtheora -q:v 7)
sample(small.ts ${small} -pix_fmt yuv420p -c:v libx264 -preset fast -bf 2)
sample(wide.ts ${wide} -pix_fmt yuv420p -c:v libx264 -preset fast -bf 2)
sample(raw_444.nut ${small} -pix_fmt yuv444p -c:v rawvideo)
sample(bgr24.avi ${small} -pix_fmt bgr24 -c:v rawvideo)
sample(bgra.avi ${small} -t 0.2 -pix_fmt bgra -c:v rawvideo)
sample(padded_palette.avi ${small} -t 0.2 -vf scale=98:64,format=pal8 -c:v rawvideo)
sample(palette.avi ${small} -vf format=pal8 -c:v png)

# A film with everything: two sound tracks, two kinds of subtitles, chapters, tags and a font.
file(CONFIGURE OUTPUT ${media_folder}/texts/english.srt CONTENT [[
1
00:00:00,500 --> 00:00:01,200
Good morning.

2
00:00:01,500 --> 00:00:02,500
<i>It is late.</i>
]])
file(CONFIGURE OUTPUT ${media_folder}/texts/chapters.txt CONTENT [[;FFMETADATA1
title=A short film
artist=Somebody
[CHAPTER]
TIMEBASE=1/1000
START=0
END=1000
title=First
[CHAPTER]
TIMEBASE=1/1000
START=1000
END=3000
title=Second
]])
set(sounds -f lavfi -i "sine=f=440:r=48000:d=3" -f lavfi -i "sine=f=880:r=48000:d=3")
sample(film.mkv
    -f lavfi -i "testsrc2=s=320x180:r=25:d=3" ${sounds} -i ${media_folder}/texts/english.srt
    -i ${media_folder}/texts/chapters.txt -map 0 -map 1 -map 2 -map 3 -map 3 -map_metadata 4
    -c:v libx264 -preset ultrafast -bf 2 -g 25 -c:a aac -b:a 64k -c:s:0 srt -c:s:1 ass
    -metadata:s:a:0 language=eng -metadata:s:a:1 language=ger -metadata:s:a:1 title=Deutsch
    -metadata:s:s:0 language=eng -metadata:s:s:1 language=fre -disposition:a:1 default -disposition:a:0 0
    -attach ${media_folder}/texts/english.srt -metadata:s:t mimetype=application/x-truetype-font
    -metadata:s:t filename=letters.ttf)

sample(film_vtt.webm -i ${media_folder}/film.mkv -map 0:v -map 0:s:0 -c:v libvpx -deadline realtime -cpu-used 8 -c:s webvtt)

# More packets than a queue holds.
sample(long.mkv -f lavfi -i testsrc2=s=32x32:r=25:d=200 -f lavfi -i sine=r=8000:d=200 -c:v mpeg4 -c:a pcm_s16le)

sample(cover.m4a -f lavfi -i sine=d=1 -f lavfi -i testsrc2=s=64x64:r=1:d=1 -map 0 -map 1 -c:v mjpeg
    -disposition:v attached_pic)

sample(cut.mp4 -ss 0.5 -i ${media_folder}/film.mkv -map 0:v -c copy)  # begins between two key frames
sample(portrait.mp4 ${turned} -i ${media_folder}/film.mkv -map 0:v -c copy ${turned_behind})

# Files with the oddities of real ones.
set(tiny -f lavfi -i testsrc2=s=64x64:r=25)
set(tone -f lavfi -i sine=r=8000)
set(two_of_each ${tiny} -f lavfi -i sine -t 4 -map 0 -map 0 -map 1 -map 1 -c:v mpeg2video -c:a mp2)
sample(empty_tracks.ts ${two_of_each} -bsf:v:0 noise=drop=1 -bsf:a:0 noise=drop=1)
sample(empty_tracks.avi ${two_of_each} -bsf:v:0 noise=drop=1 -bsf:a:0 noise=drop=1)
sample(empty_sound.mkv ${two_of_each} -bsf:a:0 noise=drop=1)
sample(late_sound.mkv ${two_of_each} -filter:a:0 atrim=start=3)
sample(wrong_times.mka ${tone} -t 4 -c:a flac -bsf:a setts=ts=TS*10)
sample(recorded.webm ${tiny} ${tone} -t 12 -c:v libvpx -deadline realtime -g 50 -c:a libopus -live 1)
sample(recorded.flac ${tone} -t 12 -seekable 0)
sample(plain_sound.mov -f lavfi -i sine=d=3 -c:a pcm_s16le)
sample(coded_sound.mov -f lavfi -i sine=d=3 -c:a aac)

# One file for every container that ffmpeg writes, in the folder "containers".
set(film -i ${media_folder}/film.mkv)
set(copied ${film} -map 0:v -map 0:a -c copy)
set(one_of_each ${film} -map 0:v -map 0:a:0)

sample(containers/film.mp4 ${copied} -map 0:s:0 -c:s mov_text)
sample(containers/film.mov ${copied})
sample(containers/film.mkv ${copied} -map 0:s -c:s copy)
sample(containers/film.m4v ${copied} -f ipod)
sample(containers/film.3gp ${copied})
sample(containers/film.f4v ${one_of_each} -c copy)
sample(containers/film.flv ${one_of_each} -c copy)
sample(containers/film.ts ${copied})
sample(containers/film.m2ts ${copied} -mpegts_m2ts_mode 1)
sample(containers/film.nut ${copied})
sample(containers/film.wtv ${one_of_each} -c:v mpeg2video -c:a mp2)
sample(containers/film.webm ${film} -map 0:v -map 0:a -c:v libvpx -deadline realtime -cpu-used 8 -c:a libopus)
sample(containers/film.ogv ${film} -map 0:v -map 0:a -c:v libtheora -c:a libvorbis)
sample(containers/film.avi ${film} -map 0:v -map 0:a -c:v mpeg4 -bf 2 -c:a libmp3lame)
sample(containers/film.asf ${one_of_each} -c:v wmv2 -c:a wmav2)
sample(containers/film.mpg ${one_of_each} -c:v mpeg1video -c:a mp2)
sample(containers/film.vob ${one_of_each} -c:v mpeg2video -c:a ac3)
sample(containers/film.mxf ${one_of_each} -c:v mpeg2video -c:a pcm_s16le)
sample(containers/film.gxf ${one_of_each} -c:v mpeg2video -s 720x576 -c:a pcm_s16le)
sample(containers/film.dv ${one_of_each} -c:v dvvideo -s 720x576 -pix_fmt yuv420p -c:a pcm_s16le -ac 2)
sample(containers/film.rm ${one_of_each} -c:v rv10 -s 352x288 -c:a ac3)
sample(containers/film.swf ${one_of_each} -c:v flv -c:a libmp3lame -ar 44100)
sample(containers/film.y4m ${film} -map 0:v -t 0.4)
sample(containers/film.cpk ${film} -map 0:v -c:v cinepak -t 0.4 -f film_cpk)
sample(containers/film.ivf ${film} -map 0:v -c:v libvpx -deadline realtime -cpu-used 8)
sample(containers/film.h264 ${film} -map 0:v -c copy)
sample(containers/film.m2v ${film} -map 0:v -c:v mpeg2video -bf 2)
sample(containers/film.m4e ${film} -map 0:v -c:v mpeg4 -f m4v)
sample(containers/film.mjpg ${film} -map 0:v -c:v mjpeg -t 1)

set(song ${film} -map 0:a:0)
sample(containers/song.m4a ${song} -c copy)
sample(containers/song.aac ${song} -c copy)
sample(containers/song.latm ${song} -c copy)
sample(containers/song.mka ${song} -c copy)
sample(containers/song.mp3 ${song})
sample(containers/song.mp2 ${song})
sample(containers/song.ogg ${song} -c:a libvorbis)
sample(containers/song.opus ${song})
sample(containers/song.spx ${song} -c:a libspeex -ar 16000)
sample(containers/song.flac ${song})
sample(containers/song.tta ${song})
sample(containers/song.wv ${song})
sample(containers/song.ac3 ${song})
sample(containers/song.eac3 ${song})
sample(containers/song.dts ${song} -c:a dca -strict -2)
sample(containers/song.wma ${song} -c:a wmav2)
sample(containers/song.wav ${song})
sample(containers/song.w64 ${song})
sample(containers/song.aiff ${song})
sample(containers/song.au ${song})
sample(containers/song.caf ${song})
sample(containers/song.voc ${song} -c:a pcm_u8)

# A folder of tests lists samples of its own in a file "samples.cmake", and names them FOLDER/NAME.
file(GLOB_RECURSE sample_lists CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/*/samples.cmake)
foreach(sample_list ${sample_lists})
    include(${sample_list})
endforeach()

add_custom_target(media DEPENDS ${media_files})
