sample(drawn/black.mkv -f lavfi -i color=black:s=720x576:r=5:d=20 -f lavfi -i sine=r=32000:d=20
       -c:v mpeg4 -g 5 -c:a mp2 -b:a 32k)
