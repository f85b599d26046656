# Three seconds of film after 3:2 pulldown. As in a broadcast, its times begin far from 0.
sample(telecine/film.ts -f lavfi -i testsrc2=size=320x240:rate=24000/1001:duration=3,telecine
    -f lavfi -i sine=duration=3 -c:v mpeg2video -q:v 2 -flags +ildct+ilme -top 1 -output_ts_offset 20)
sample(telecine/fast.nut -f lavfi -i testsrc2=size=32x32:rate=60:duration=1 -c:v ffv1)
# A picture that changes once, after 30 s, beside more packets of sound than a reader holds.
sample(telecine/still.nut -f lavfi -i "color=size=32x32:rate=5:duration=40,negate=enable=floor(t/30)"
    -f lavfi -i sine=sample_rate=8000:samples_per_frame=16:duration=40 -c:v ffv1 -c:a pcm_s16le)
