set(clean -f lavfi -i mandelbrot=size=160x128,gblur=sigma=1.5 -frames:v 1 -pix_fmt yuv420p)
sample(smoothing/clean.yuv ${clean})
sample(smoothing/coarse.avi ${clean} -c:v mpeg4 -q:v 20 -qmin 20)
sample(smoothing/coarse.yuv -i ${media_folder}/smoothing/coarse.avi)
