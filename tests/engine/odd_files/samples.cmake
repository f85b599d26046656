# Films whose brightness tells the time. Each has a trait that makes places hard to find.
function(shaded variable rate seconds brightness)
    set(${variable} -f lavfi -i "nullsrc=s=32x32:r=${rate}:d=${seconds},format=yuv420p,geq=lum=${brightness}:cb=128:cr=128"
        -f lavfi -i sine=r=48000:d=${seconds} -c:v libx264 -preset veryfast -sc_threshold 0 PARENT_SCOPE)
endfunction()

shaded(lively 25 20 16+10*T)
shaded(slides 1/20 200 16+T)
shaded(lecture 10 200 16+T)
sample(places/many_packets.mkv ${lively} -c:a truehd -strict -2)  # 1,200 a second
sample(places/slides.mkv ${slides} -c:a aac -b:a 64k)             # all pictures lie behind the sound
sample(places/slides.mp4 ${slides} -c:a aac -b:a 64k)
sample(places/one_key.mkv ${lecture} -g 9999 -c:a aac -b:a 64k)
sample(places/one_key.mp4 ${lecture} -g 9999 -c:a aac -b:a 64k)
sample(places/one_key.ts ${lecture} -g 9999 -c:a aac -b:a 64k)
sample(places/late_sound.mkv -f lavfi -i nullsrc=s=32x32:r=1/20:d=12005 -itsoffset 12000 -f lavfi -i sine=r=48000:d=5
    -c:v mpeg4 -c:a aac -ac 2)
