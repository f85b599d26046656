picture(tiny 32x32 30 2)
set(sounding ${tiny} -f lavfi -i sine=d=2:r=22050)
sample(older/game.roq ${sounding} -c:v roqvideo -c:a roq_dpcm)
sample(older/game.cpk ${sounding} -c:v cinepak -g 10 -c:a pcm_s16be_planar -ac 2 -f film_cpk)
sample(older/commented.mjpg ${sounding} -c:v mjpeg -c:a pcm_s16le -metadata title=Some -f smjpeg)
sample(older/plain.y4m ${tiny} -pix_fmt yuv420p)

set(tone -f lavfi -i sine=d=4:r=48000:beep_factor=4)
sample(older/song.ogg ${tone} -c:a libvorbis -page_duration 200000 -metadata title=First)
sample(older/other.ogg ${tone} -c:a libvorbis -q 8 -serial_offset 5 -metadata title=Second)
sample(older/speech.spx ${tone} -ar 16000 -c:a libspeex)
sample(older/lossless.oga ${tone} -ac 2 -c:a flac)

# Bare streams, and what compose.py makes of them.
picture(least 128x96 25 4)
sample(older/bare.m4v ${least} -c:v mpeg4 -g 20 -q 20 -f m4v)
sample(older/bare.m2v ${least} -c:v mpeg2video -g 20 -q 20)
sample(older/bare.h263 ${least} -c:v h263 -g 20 -q 20)
sample(older/bare.mp2 ${tone} -b:a 32k)
sample(older/bare.mp3 ${tone} -b:a 32k -id3v2_version 0 -write_xing 0)
sample(older/bare.g723 ${tone} -ar 8000 -c:a g723_1 -f g723_1)
set(parts song.ogg other.ogg bare.m4v bare.m2v bare.h263 bare.mp2 bare.mp3 bare.g723)
set(composed film.ogm directshow.ogm chained.ogg ogg_in_chunks.avi ogg_in_record.avi film.nsv card.lmlm4 card.pva
             film.viv song.vqf cartoon.flc)
list(TRANSFORM parts PREPEND ${media_folder}/older/)
list(TRANSFORM composed PREPEND ${media_folder}/older/)
add_custom_command(
    OUTPUT ${composed}
    COMMAND python3 ${CMAKE_CURRENT_LIST_DIR}/compose.py ${media_folder}/older
    DEPENDS ${CMAKE_CURRENT_LIST_DIR}/compose.py ${parts} VERBATIM)
list(APPEND media_files ${composed})
