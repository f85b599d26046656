#include "engine/codecs/builtin_codecs.h"

// Rows are tried in this order. tools/fill_codec_rows.py adds what FFmpeg knows of its decoders: description and tags.
const char builtin_codecs[] = R"conf(
release 20260101

videocodec ffanm driver ffmpeg dll anm status working info "Deluxe Paint Animation"
    fourcc "ANM "
videocodec ffansi driver ffmpeg dll ansi status working info "ASCII/ANSI art"
    fourcc TXT4
videocodec ffbinkvideo driver ffmpeg dll binkvideo status working info "Bink video"
    fourcc BIKb,BIKf,BIKg,BIKh,BIKi
videocodec ffcdgraphics driver ffmpeg dll cdgraphics status working info "CD Graphics video"
    fourcc CDGR
videocodec ffeacmv driver ffmpeg dll eacmv status working info "Electronic Arts CMV video"
    fourcc MVIf
videocodec ffeamad driver ffmpeg dll eamad status working info "Electronic Arts Madcow Video"
    fourcc MADk
videocodec ffmvi1 driver ffmpeg dll motionpixels status working info "Motion Pixels video"
    fourcc MVI1
videocodec ffmdec driver ffmpeg dll mdec status working info "Sony PlayStation MDEC (Motion DECoder)"
    fourcc MDEC
videocodec ffmmvideo driver ffmpeg dll mmvideo status working info "American Laser Games MM Video"
    fourcc "MMV "
videocodec ffsanm driver ffmpeg dll sanm status working info "LucasArts SANM/Smush video"
    fourcc SANM
videocodec ffpafvideo driver ffmpeg dll paf_video status working info "Amazing Studio Packed Animation File Video"
    fourcc PAFV
videocodec ffsiff driver ffmpeg dll vb status working info "Beam Software VB"
    fourcc VBV1
videocodec ffmimic driver ffmpeg dll mimic status working info "Mimic"
    fourcc LM20
videocodec ffkmvc driver ffmpeg dll kmvc status working info "Karl Morton's video codec"
    fourcc KMVC
videocodec ffzmbv driver ffmpeg dll zmbv status working info "Zip Motion Blocks Video"
    fourcc ZMBV
videocodec ffcdxl driver ffmpeg dll cdxl status working info "Commodore CDXL video"
    fourcc CDXL
videocodec geov driver vfw status working
videocodec imm4 driver vfw status working
videocodec marchmpeg4 driver vfw status working
videocodec amv2 driver vfw status working
videocodec lzocodec driver vfw status working
videocodec direccionalvfw driver vfw status working
videocodec mhuffyuv driver vfw status working
videocodec zmbv driver vfw status working
videocodec yuv8 driver vfw status working
videocodec ffr210 driver ffmpeg dll r210 status working info "Uncompressed RGB 10-bit"
    fourcc r210
videocodec ffy41p driver ffmpeg dll y41p status working info "Uncompressed YUV 4:1:1 12-bit"
    fourcc Y41P
videocodec ffv410 driver ffmpeg dll v410 status working info "Uncompressed 4:4:4 10-bit"
    fourcc v410
videocodec ffr10k driver ffmpeg dll r10k status working info "AJA Kona 10-bit RGB Codec"
    fourcc R10k,R10g
videocodec ffavrp driver ffmpeg dll avrp status working info "Avid 1:1 10-bit RGB Packer"
    fourcc AVrp,SUDS
videocodec ffv308 driver ffmpeg dll v308 status working info "Uncompressed packed 4:4:4"
    fourcc v308
videocodec ffv408 driver ffmpeg dll v408 status working info "Uncompressed packed QT 4:4:4:4"
    fourcc v408
videocodec ffayuv driver ffmpeg dll ayuv status working info "Uncompressed packed MS 4:4:4:4"
    fourcc AYUV
videocodec ffyuv4 driver ffmpeg dll yuv4 status working info "Uncompressed packed 4:2:0"
    fourcc yuv4
videocodec blackmagic driver vfw status working
videocodec qtsheer driver qtvideo status working
videocodec ffmpeg1 driver ffmpeg dll mpeg1video status working info "MPEG-1 video"
    fourcc "mpg1,PIM1,VCR2,MPEG,m1v1,m1v ,BW10"
    format 0x10000001
    out YV12,I420,IYUV
videocodec ffmpeg2 driver ffmpeg dll mpeg2video status working info "MPEG-2 video"
    fourcc "mpg2,MPG2,DVR ,MPEG,mx5p,MMES,mmes,M701,hdv1,hdv2,hdv3,hdv4,hdv5,hdv6,hdv7,hdv8,hdv9,hdva,xdhd,xdh2,xdv1,xdv2,xdv3,xdv4,xdv5,xdv6,xdv7,xdv8,xdv9,xdva,xdvb,xdvc,xdvd,xdve,xdvf,xd5a,xd5b,xd5c,xd5d,xd5e,xd5f,xd59,xd54,xd55,mx5n,mx4n,mx4p,mx3n,mx3p,AVmp,VCR2,mp2v,mpgv,m2v1,PIM2,LMP2,slif"
    format 0x10000002
    out YV12,I420,IYUV,422P,444P
videocodec ffmpeg12 driver ffmpeg dll mpegvideo status working info "MPEG-1 and MPEG-2 video"
    fourcc "mpg1,mpg2,MPG2,PIM1,PIM2,VCR2,DVR ,MPEG,mx5p,MMES,mmes,M701,hdv1,hdv2,hdv3,hdv4,hdv5,hdv6,hdv7,hdv8,hdv9,hdva,xdhd,xdh2,xdv1,xdv2,xdv3,xdv4,xdv5,xdv6,xdv7,xdv8,xdv9,xdva,xdvb,xdvc,xdvd,xdve,xdvf,xd5a,xd5b,xd5c,xd5d,xd5e,xd5f,xd59,xd54,xd55,mx5n,mx4n,mx4p,mx3n,mx3p,AVmp,mp2v,mpgv,m2v1,m1v1,m1v ,LMP2,slif,EM2V"
    format 0x10000001
    format 0x10000002
    out YV12,I420,IYUV,422P,444P
videocodec mpeg12 driver libmpeg2 status working
    fourcc "DVR ,mpg1,PIM1,PIM2,mpg2,MPG2,MPEG,mx5p,MMES,mmes,M701,hdv1,hdv2,hdv3,hdv4,hdv5,hdv6,hdv7,hdv8,hdv9,hdva,xdhd,xdh2,xdv1,xdv2,xdv3,xdv4,xdv5,xdv6,xdv7,xdv8,xdv9,xdva,xdvb,xdvc,xdvd,xdve,xdvf,xd5a,xd5b,xd5c,xd5d,xd5e,xd5f,xd59,xd54,xd55,mx5n,mx4n,mx4p,mx3n,mx3p,AVmp,mp2v,mpgv,m2v1,m1v1,m1v ,LMP2"
    format 0x10000001
    format 0x10000002
    out YV12,I420,IYUV,422P
videocodec ffmpeg12mc driver ffmpeg dll mpegvideo_xvmc status working
videocodec ffmpeg12vdpau driver ffmpeg dll mpegvideo_vdpau status working
videocodec ffmpeg2crystalhd driver ffmpeg dll mpeg2_crystalhd status working
videocodec mpegpes driver mpegpes status working comment "for hardware"
    fourcc "mpg1,MPG1,mpg2,MPG2,MPEG,hdv1,hdv2,hdv3,hdv4,hdv5,hdv6,hdv7,hdv8,hdv9,hdva,xdhd,xdh2,xdv1,xdv2,xdv3,xdv4,xdv5,xdv6,xdv7,xdv8,xdv9,xdva,xdvb,xdvc,xdvd,xdve,xdvf,xd5a,xd5b,xd5c,xd5d,xd5e,xd5f,xd59,xd54,xd55,mx5n,mx4n,mx4p,mx3n,mx3p,AVmp,mp2v,mpgv,m2v1,m1v1,m1v ,PIM1,PIM2,LMP2"
    format 0x10000001
    format 0x10000002
    out MPES
videocodec ffnuv driver ffmpeg dll nuv status working info "NuppelVideo/RTJPEG"
    fourcc NUV1
videocodec ffbmp driver ffmpeg dll bmp status working info "BMP (Windows and OS/2 bitmap)"
    fourcc "bmp "
videocodec ffdpx driver ffmpeg dll dpx status working info "DPX (Digital Picture Exchange) image"
    fourcc "dpx "
videocodec ffgif driver ffmpeg dll gif status working info "GIF (Graphics Interchange Format)"
    fourcc "gif "
videocodec fftiff driver ffmpeg dll tiff status working info "TIFF image"
    fourcc tiff
videocodec ffpcx driver ffmpeg dll pcx status working info "PC Paintbrush PCX image"
    fourcc "pcx "
videocodec ffpng driver ffmpeg dll png status working info "PNG (Portable Network Graphics) image"
    fourcc "MPNG,PNG1,png ,MNG "
videocodec mpng driver mpng status working
videocodec ffptx driver ffmpeg dll ptx status working info "V.Flash PTX image"
    fourcc "ptx "
videocodec fftga driver ffmpeg dll targa status working info "Truevision Targa image"
    fourcc "tga "
videocodec mtga driver mtga status working
    fourcc mtga,MTGA
    out BGR32,BGR24
videocodec ffsgi driver ffmpeg dll sgi status working info "SGI image"
    fourcc "sgi "
videocodec sgi driver sgi status working
    fourcc SGI1
    out BGR24
videocodec ffsunras driver ffmpeg dll sunrast status working info "Sun Rasterfile image"
    fourcc "sun "
videocodec ffindeo3 driver ffmpeg dll indeo3 status working info "Intel Indeo 3"
    fourcc IV31,IV32
videocodec fffli driver ffmpeg dll flic status working info "Autodesk Animator Flic video"
    fourcc flic,AFLC
videocodec ffaasc driver ffmpeg dll aasc status working info "Autodesk RLE"
    fourcc AAS4,AASC
videocodec ffloco driver ffmpeg dll loco status working info "LOCO"
    fourcc LOCO
videocodec ffqtrle driver ffmpeg dll qtrle status working info "QuickTime Animation (RLE) video"
    fourcc "rle "
videocodec ffrpza driver ffmpeg dll rpza status working info "QuickTime video (RPZA)"
    fourcc azpr,RPZA,rpza
videocodec ffsmc driver ffmpeg dll smc status working info "QuickTime Graphics (SMC)"
    fourcc "smc "
videocodec ff8bps driver ffmpeg dll 8bps status working info "QuickTime 8BPS video"
    fourcc 8BPS
videocodec ffcyuv driver ffmpeg dll cyuv status working info "Creative YUV (CYUV)"
    fourcc CYUV
videocodec ffaura driver ffmpeg dll aura status working info "Auravision AURA"
    fourcc AURA
videocodec ffaura2 driver ffmpeg dll aura2 status working info "Auravision Aura 2"
    fourcc AUR2
videocodec ffmsrle driver ffmpeg dll msrle status working info "Microsoft RLE"
    fourcc mrle,WRLE
    format 0x1
    format 0x2
videocodec ffroqvideo driver ffmpeg dll roqvideo status working info "id RoQ video"
    fourcc RoQV
videocodec lzo driver lzo status working
    fourcc LZO1
    out YV12,I420
    out BGR24 flip
videocodec theora driver theora status working
videocodec nogatech driver vfw status working
videocodec ylc driver vfw status working
videocodec smartsight driver vfw status working
videocodec msuscls driver vfw status working
videocodec wincam driver vfw status working
videocodec cram driver vfw status working
videocodec ffcvid driver ffmpeg dll cinepak status working info "Cinepak"
    fourcc cvid
videocodec cvidvfw driver vfw status working
videocodec huffyuv driver vfw status working
videocodec ffvideo1 driver ffmpeg dll msvideo1 status working info "Microsoft Video 1"
    fourcc MSVC,msvc,CRAM,cram,WHAM,wham
videocodec ffmszh driver ffmpeg dll mszh status working info "LCL (LossLess Codec Library) MSZH"
    fourcc MSZH
videocodec ffzlib driver ffmpeg dll zlib status working info "LCL (LossLess Codec Library) ZLIB"
    fourcc ZLIB
videocodec cvidxa driver xanim dll vid_cvid.xa status working
    fourcc cvid
    out YV12,IYUV,I420 static
videocodec ffhuffyuv driver ffmpeg dll huffyuv status working info "Huffyuv / HuffYUV"
    fourcc HFYU
videocodec ffv1 driver ffmpeg dll ffv1 status working info "FFmpeg video codec #1"
    fourcc FFV1
videocodec ffsnow driver ffmpeg dll snow status working info "Snow"
    fourcc SNOW
videocodec ffasv1 driver ffmpeg dll asv1 status working info "ASUS V1"
    fourcc ASV1
videocodec ffasv2 driver ffmpeg dll asv2 status working info "ASUS V2"
    fourcc ASV2
videocodec ffvcr1 driver ffmpeg dll vcr1 status working info "ATI VCR1"
    fourcc VCR1
videocodec ffcljr driver ffmpeg dll cljr status working info "Cirrus Logic AccuPak"
    fourcc CLJR
videocodec ffsvq1 driver ffmpeg dll svq1 status working info "Sorenson Vector Quantizer 1 / Sorenson Video 1 / SVQ1"
    fourcc svq1,SVQ1,svqi
videocodec ff4xm driver ffmpeg dll 4xm status working info "4X Movie"
    fourcc 4XMV
videocodec ffvixl driver ffmpeg dll xl status working info "Miro VideoXL"
    fourcc VIXL
videocodec ffqtdrw driver ffmpeg dll qdraw status working info "Apple QuickDraw"
    fourcc qdrw
videocodec ffindeo2 driver ffmpeg dll indeo2 status working info "Intel Indeo 2"
    fourcc RT21
videocodec ffflv driver ffmpeg dll flv status working info "FLV / Sorenson Spark / Sorenson H.263 (Flash Video)"
    fourcc FLV1,S263
    format 0x766C66
    out YV12
videocodec fffsv driver ffmpeg dll flashsv status working info "Flash Screen Video v1"
    fourcc FSV1
videocodec fffsv2 driver ffmpeg dll flashsv2 status working info "Flash Screen Video v2"
    fourcc FSV2
videocodec ffdivx driver ffmpeg dll msmpeg4 status working info "MPEG-4 part 2 Microsoft variant version 3"
    fourcc DIV3,div3,DIV4,div4,DIVF,divf,COL1,col1,COL0,col0,3IVD,3ivd,3VID,3vid,DVX3,DVX1
    fourcc MPG3,mpg3,MP43,mp43,DIV5,div5,AP41 div3
    fourcc DIV6,div6 div4
    out YV12,I420,IYUV
videocodec ffdivxcrystalhd driver ffmpeg dll msmpeg4_crystalhd status working
videocodec ffmp42 driver ffmpeg dll msmpeg4v2 status working info "MPEG-4 part 2 Microsoft variant version 2"
    fourcc MP42,DIV2
videocodec ffmp41 driver ffmpeg dll msmpeg4v1 status working info "MPEG-4 part 2 Microsoft variant version 1"
    fourcc MPG4,MP41
videocodec ffwmv1 driver ffmpeg dll wmv1 status working info "Windows Media Video 7"
    fourcc WMV1,wmv1
    out YV12,I420,IYUV
videocodec ffwmv2 driver ffmpeg dll wmv2 status working info "Windows Media Video 8"
    fourcc WMV2,wmv2,GXVE,gxve
    out YV12,I420,IYUV
videocodec ffwmv3 driver ffmpeg dll wmv3 status buggy info "Windows Media Video 9"
    fourcc WMV3,wmv3
    out YV12,I420,IYUV
videocodec ffwvp2 driver ffmpeg dll vc1image status working info "Windows Media Video 9 Image v2"
    fourcc WVP2
videocodec ffwmvp driver ffmpeg dll wmv3image status working info "Windows Media Video 9 Image"
    fourcc WMVP
videocodec ffwmv3vdpau driver ffmpeg dll wmv3_vdpau status working
videocodec ffwmv3crystalhd driver ffmpeg dll wmv3_crystalhd status working
videocodec ffvc1 driver ffmpeg dll vc1 status buggy info "SMPTE VC-1"
    fourcc WVC1,wvc1,WMVA,vc-1,VC-1
    out YV12,I420,IYUV
videocodec ffvc1vdpau driver ffmpeg dll vc1_vdpau status working
videocodec ffvc1crystalhd driver ffmpeg dll vc1_crystalhd status working
videocodec ffmss1 driver ffmpeg dll mss1 status working info "MS Screen 1"
    fourcc MSS1
videocodec ffmss2 driver ffmpeg dll mss2 status working info "MS Windows Media Video V9 Screen"
    fourcc MSS2
videocodec ffmsascreen driver ffmpeg dll msa1 status working info "MS ATC Screen"
    fourcc MSA1
videocodec ffh264 driver ffmpeg dll h264 status working info "H.264 / AVC / MPEG-4 AVC / MPEG-4 part 10"
    fourcc H264,h264,X264,x264,avc1,AVC1,davc,DAVC,vvvc,ai1p,ai1q,ai12,ai13,ai15,ai16,ai5p,ai5q,ai52,ai53,ai55,ai56,x3eV,Q264,V264
    format 0x10000005
    out YV12,420P9,420P10,420P12,420P14,422P,422P9,422P10,444P12,444P14,444P,444P9,444P10,GBR24P,GBR12P,GBR14P
videocodec ffh264vdpau driver ffmpeg dll h264_vdpau status working
videocodec ffh264crystalhd driver ffmpeg dll h264_crystalhd status working
videocodec coreavcwindows driver vfw status working
videocodec ffsvq3 driver ffmpeg dll svq3 status working info "Sorenson Vector Quantizer 3 / Sorenson Video 3 / SVQ3"
    fourcc SVQ3
videocodec ffodivx driver ffmpeg dll mpeg4 status working info "MPEG-4 part 2"
    fourcc FMP4,fmp4,DIVX,divx,MP4S,mp4s,M4S2,m4s2,xvid,XVID,XviD,XVIX,DX50,mp4v,MP4V,UMP4,RMP4,3IV2,3iv2,DXGM,SEDG,SMP4,smp4,VIDM,m4cc,M4CC,hdx4,HDX4,FVFW,fvfw,FFDS,DCOD,MVXM,EM4A,PM4V,M4T3,DMK2,DIGI,INMC,EPHV,SN40,WAWV,uldx,ULDX,VSPX,SIPP,DreX,DM4V,LMP4,DP02,QMP4,HV60,PLV1,SM4V
    fourcc DIV1,div1 divx
    fourcc dx50,BLZ0 DX50
    format 0x4
    format 0x10000004
    out YV12,I420,IYUV
videocodec ffodivxvdpau driver ffmpeg dll mpeg4_vdpau status working
videocodec ffodivxcrystalhd driver ffmpeg dll mpeg4_crystalhd status working
videocodec ffwv1f driver ffmpeg dll mpeg4 status working info "MPEG-4 part 2"
    fourcc WV1F
videocodec ffdirac driver ffmpeg dll dirac status working info "BBC Dirac VC-2"
    fourcc drac
videocodec fflibschroedinger driver ffmpeg dll libschroedinger status working
videocodec fflibdirac driver ffmpeg dll libdirac status working
videocodec xvid driver xvid status working
videocodec divx4vfw driver vfw status working
videocodec divxds driver dshow status working
videocodec divx driver vfw status working
videocodec mpeg4ds driver dshow status working
videocodec mpeg4 driver dshow status working
videocodec wmv9dmo driver dmo status working
videocodec wmvdmo driver dmo status working
videocodec wmv8 driver dshow status working
videocodec wmv7 driver dshow status working
videocodec wmvadmo driver dmo status working
videocodec wmvvc1dmo driver dmo status working
videocodec wmsdmod driver dmo status working
videocodec wms10dmod driver dmo status working
videocodec msascreen driver dmo status working
videocodec ffeescreen driver ffmpeg dll mts2 status working info "MS Expression Encoder Screen"
    fourcc MTS2
videocodec eescreen driver dmo status working
videocodec gotomeeting driver vfw status working
videocodec ubmp4 driver vfw status working
videocodec geomp4 driver vfw status working
videocodec zrmjpeg driver zrmjpeg status working
videocodec ffmjpeg driver ffmpeg dll mjpeg status working info "MJPEG (Motion JPEG)"
    fourcc MJPG,mjpg,mJPG,AVDJ,ADJV,jpeg,mjpa,JFIF,ijpg,IJPG,JPEG,JPGL,LJPG,Ljpg,dmb1,MJLS,MMJP,QIVG,ACDV,SLMJ,MVJP,IJLV,CJPG,avi1,avi2,MTSJ,ZJPG,MJPx,FLJP,FMJP,SJPG
    out 444P,422P,440P,YUY2,YV12,I420,IYUV,BGR24,RGB24,Y800
videocodec ffmjpegb driver ffmpeg dll mjpegb status working info "Apple MJPEG-B"
    fourcc mjpb
videocodec ijpg driver ijpg status working
videocodec m3jpeg driver vfw status working
videocodec mjpeg driver vfw status working
videocodec avid driver vfw status working
videocodec LEAD driver vfw status working
videocodec acdsee driver vfw status working
videocodec imagepower driver vfw status working
videocodec fflibopenjpeg driver ffmpeg dll libopenjpeg status buggy info "OpenJPEG JPEG 2000"
    fourcc mjp2,MJ2C,LJ2C,LJ2K,IPJ2,AVj2
videocodec ffj2k driver ffmpeg dll jpeg2000 status working info "JPEG 2000"
    fourcc mjp2,MJ2C,LJ2C,LJ2K,IPJ2,AVj2
videocodec m3jpeg2k driver vfw status working
videocodec m3jpegds driver dshow status working
videocodec pegasusm driver vfw status working
videocodec pegasusl driver vfw status working
videocodec pegasusmwv driver vfw status working
videocodec fffrwu driver ffmpeg dll frwu status working info "Forward Uncompressed"
    fourcc FRWU
videocodec frwuvfw driver vfw status working
videocodec frwdvfw driver vfw status working
videocodec frwtvfw driver vfw status working
videocodec vivo driver vfw status working
videocodec u263 driver vfw status working
videocodec i263 driver vfw status working
videocodec ffi263 driver ffmpeg dll h263i status working info "Intel H.263"
    fourcc I263
videocodec ffh263 driver ffmpeg dll h263 status working info "H.263 / H.263-1996, H.263+ / H.263-1998 / H.263 version 2"
    fourcc H263,U263,h263,X263,M263,s263,T263,D263,d263,L263,ILVR,VX1K
    fourcc viv1 h263
    out YV12,I420,IYUV
videocodec ffzygo driver ffmpeg dll h263 status working info "H.263 / H.263-1996, H.263+ / H.263-1998 / H.263 version 2"
    fourcc ZyGo
videocodec h263xa driver xanim dll vid_h263.xa status working
    fourcc H263,h263
    fourcc viv1,VIVO,vivo H263
    out YV12,IYUV,I420
videocodec ffh261 driver ffmpeg dll h261 status working info "H.261"
    fourcc H261
videocodec qt261 driver qtvideo status working
videocodec h261xa driver xanim dll vid_h261.xa status working
    fourcc H261,h261
    out YV12,IYUV,I420
videocodec m261 driver vfw status working
videocodec indeo5ds driver dshow status working
videocodec indeo5 driver vfw status working
videocodec indeo4 driver vfw status working
videocodec indeo3 driver vfw status working
videocodec indeo5xa driver xanim dll vid_iv50.xa status working
    fourcc IV50,iv50
    out YVU9
videocodec indeo4xa driver xanim dll vid_iv41.xa status working
    fourcc IV41,iv41
    out YVU9
videocodec indeo3xa driver xanim dll vid_iv32.xa status working
    fourcc IV31,iv31,IV32,iv32
    out YVU9
videocodec ffindeo4 driver ffmpeg dll indeo4 status working info "Intel Indeo Video Interactive 4"
    fourcc IV41
videocodec ffindeo5 driver ffmpeg dll indeo5 status working info "Intel Indeo Video Interactive 5"
    fourcc IV50
videocodec ffdv driver ffmpeg dll dvvideo status working info "DV (Digital Video)"
    fourcc "CDVC,cdvc,CDV2,CDVP,CDVH,cdvh,CDV5,DVSD,dvsd,DVCS,dvcs,dvcp,dvc ,dvp ,dv  ,dvpp,dv50,dv5n,dv5p,AVdv,AVd1,dvhq,dvhp,dvh5,dvh6,dvh3,dvhd,dvsl,dv25,dc25,dvs1,dvh1,dvis,PDVC,IPDV,ipdv,SL25,SLDV,pdvc"
    out 411P,422P,YV12
videocodec qdv driver vfw status working
videocodec libdv driver libdv status working
videocodec mcdv driver vfw status working
videocodec 3ivXxa driver xanim dll vid_3ivX.xa status working
    fourcc 3IV1
    out YV12,IYUV,I420
videocodec 3ivX driver vfw status working
videocodec rv3040 driver realvid status working
videocodec rv3040win driver realvid status working
videocodec rv40 driver realvid status working
videocodec rv40win driver realvid status working
videocodec rv40mac driver realvid status working
videocodec rv30 driver realvid status working
videocodec rv30win driver realvid status working
videocodec rv30mac driver realvid status working
videocodec ffrv20 driver ffmpeg dll rv20 status working info "RealVideo 2.0"
    fourcc RV20
videocodec ffrv30 driver ffmpeg dll rv30 status buggy info "RealVideo 3.0"
    fourcc RV30,rv30
    out YV12,I420,IYUV
videocodec ffrv40 driver ffmpeg dll rv40 status working info "RealVideo 4.0"
    fourcc RV40,rv40
    out YV12,I420,IYUV
videocodec rv20 driver realvid status working
videocodec rv20winrp10 driver realvid status working
videocodec rv20win driver realvid status working
videocodec rv20mac driver realvid status working
videocodec ffrv10 driver ffmpeg dll rv10 status working info "RealVideo 1.0"
    fourcc RV10,RV13
videocodec alpary driver vfw status working
videocodec alpary2 driver vfw status working
videocodec LEADMW20 driver vfw status working
videocodec cineformhd driver vfw status working
videocodec fflagarith driver ffmpeg dll lagarith status working info "Lagarith lossless"
    fourcc LAGS
videocodec lagarith driver vfw status working
videocodec ffutvideo driver ffmpeg dll utvideo status working info "Ut Video"
    fourcc ULRA,ULRG,ULY0,ULY2,ULY4,ULH0,ULH2,ULH4,UQY0,UQY2,UQRA,UQRG,UMY2,UMH2,UMY4,UMH4,UMRA,UMRG
videocodec utvideovfw driver vfw status working
videocodec utvideodmo driver dmo status working
videocodec ffvble driver ffmpeg dll vble status working info "VBLE Lossless Codec"
    fourcc VBLE
videocodec ffzerocodec driver ffmpeg dll zerocodec status working info "ZeroCodec Lossless Video"
    fourcc ZECO
videocodec psiv driver vfw status working
videocodec midivid1 driver vfw status working
videocodec midivid2 driver vfw status working
videocodec midivid3 driver vfw status working
videocodec moyea driver vfw status working
videocodec nsvideo driver vfw status working
videocodec smv2vfw driver vfw status working
videocodec cfhdvfw driver vfw status working
videocodec canopushq driver vfw status working
videocodec canopusll driver vfw status working
videocodec ffvp3 driver ffmpeg dll vp3 status working info "On2 VP3"
    fourcc VP31,VP30
videocodec fftheora driver ffmpeg dll theora status untested info "Theora"
    fourcc theo
    fourcc Thra theo
    format 0xFFFC
    out YV12,422P,444P
videocodec vp3 driver vfw status working
    flags align16
videocodec vp4 driver vfw status working
videocodec ffvp5 driver ffmpeg dll vp5 status working info "On2 VP5"
    fourcc VP50
videocodec vp5 driver vfw status working
videocodec ffvp6 driver ffmpeg dll vp6 status working info "On2 VP6"
    fourcc VP60,VP61,VP62
videocodec ffvp6a driver ffmpeg dll vp6a status working info "On2 VP6 (Flash version, with alpha channel)"
    fourcc VP6A
videocodec ffvp6f driver ffmpeg dll vp6f status working info "On2 VP6 (Flash version)"
    fourcc VP6F,FLV4
    out YV12
videocodec vp6 driver vfw status working
videocodec vp6f driver vfw status working
videocodec vp7 driver vfw status working
videocodec ffvp8 driver ffmpeg dll vp8 status working info "On2 VP8"
    fourcc VP80
    out YV12
videocodec fflibvpx driver ffmpeg dll libvpx status working info "libvpx VP8"
    fourcc VP80,vp08
videocodec mwv1 driver vfw status working
videocodec wavcvfw driver vfw status working
videocodec asv2 driver vfw status working
videocodec asv1 driver vfw status working
videocodec ffultimotion driver ffmpeg dll ultimotion status working info "IBM UltiMotion"
    fourcc ULTI
videocodec ultimotion driver vfw status working
videocodec mss1 driver vfw status working
videocodec ucod driver vfw status working
videocodec vcr2 driver vfw status working
videocodec slifvfw driver vfw status working
videocodec blox driver vfw status working
videocodec cjpg driver vfw status working
videocodec kensington driver vfw status working
videocodec xjpg driver vfw status working
videocodec ffduck driver ffmpeg dll truemotion1 status working info "Duck TrueMotion 1.0"
    fourcc DUCK,PVEZ
videocodec fftm20 driver ffmpeg dll truemotion2 status working info "Duck TrueMotion 2.0"
    fourcc TM20
videocodec tm20 driver vfw status working
videocodec tm2xvfw driver vfw status working
videocodec tr20 driver vfw status working
videocodec sif1vfw driver vfw status working
videocodec sif1ds driver dshow status working
videocodec ffamv driver ffmpeg dll amv status working info "AMV Video"
    fourcc AMVV,AMVF
videocodec ffmxpeg driver ffmpeg dll mxpeg status working info "Mobotix MxPEG video"
    fourcc MXPG
videocodec ffsp5x driver ffmpeg dll sp5x status working info "Sunplus JPEG (SP5X)"
    fourcc SP54
videocodec sp6x driver vfw status working
videocodec sp5x driver vfw status working
videocodec sp4x driver vfw status working
videocodec bt411 driver vfw status working
videocodec bwmpeg driver vfw status working
videocodec csmscreen driver vfw status working
videocodec matchware driver vfw status working
videocodec zdsoft driver vfw status working
videocodec webtrain driver vfw status working
videocodec ffkega driver ffmpeg dll kgv1 status working info "Kega Game Video"
    fourcc KGV1
videocodec kegavideo driver vfw status working
videocodec xfire driver vfw status working
videocodec vfapi driver vfw status working
videocodec eyecon driver vfw status working
videocodec smsvvfw driver vfw status working
videocodec adv601 driver vfw status working
videocodec advwavelet driver vfw status working
videocodec loronixwavlet driver vfw status working
videocodec foxmotion driver vfw status working
videocodec tridvfw driver vfw status working
videocodec vdtzvfw driver vfw status working
videocodec vivd2 driver vfw status working
videocodec winx driver vfw status working
videocodec ffwnv1 driver ffmpeg dll wnv1 status working info "Winnov WNV1"
    fourcc WNV1,YUV8
videocodec wnv1 driver vfw status working
videocodec vdom driver vfw status working
videocodec vdowave3 driver vfw status working
videocodec lsv driver vfw status working
videocodec ffvmnc driver ffmpeg dll vmnc status working info "VMware Screen Codec / VMware Video"
    fourcc VMnc
videocodec vmnc driver vfw status working
videocodec ffsmkvid driver ffmpeg dll smackvid status working info "Smacker video"
    fourcc SMK2,SMK4
videocodec ffcavs driver ffmpeg dll cavs status working info "Chinese AVS (Audio Video Standard) (AVS1-P2, JiZhun profile)"
    fourcc CAVS,avs2
videocodec qtdnxhd driver qtvideo status working
videocodec ffdnxhd driver ffmpeg dll dnxhd status working info "VC3/DNxHD"
    fourcc AVdn,AVdh
videocodec ffavui driver ffmpeg dll avui status working info "Avid Meridien Uncompressed"
    fourcc AVUI
videocodec qtm100 driver qtvideo status working
videocodec qt3ivx driver qtvideo status working
videocodec qtactl driver qtvideo status working
videocodec qtavui driver qtvideo status working
videocodec qth263 driver qtvideo status working
videocodec qtrlerpza driver qtvideo status working
videocodec qtvp3 driver qtvideo status working
videocodec qtzygo driver qtvideo status working
videocodec qtbhiv driver qtvideo status working
videocodec qtcvid driver qtvideo status working
videocodec qtindeo driver qtvideo status working
videocodec qtmjpeg driver qtvideo status working
videocodec qtmpeg4 driver qtvideo status working
videocodec qtsvq3 driver qtvideo status working
videocodec qtsvq1 driver qtvideo status working
videocodec ffv210 driver ffmpeg dll v210 status working info "Uncompressed 4:2:2 10-bit"
    fourcc v210,C210,bxy2
videocodec qtcine driver qtvideo status working
videocodec qtaic driver qtvideo status working
videocodec qtprores driver qtvideo status working
videocodec ffprores driver ffmpeg dll prores status working info "Apple ProRes (iCodec Pro)"
    fourcc apch,apcn,apcs,apco,ap4h,ap4x
videocodec ffproreslgpl driver ffmpeg dll prores_lgpl status working
videocodec vsslight driver vfw status working
videocodec vssh264 driver vfw status working
videocodec vssh264old driver vfw status working
videocodec vsswlt driver vfw status working
videocodec zlib driver vfw status working
videocodec mszh driver vfw status working
videocodec alaris driver vfw status working
videocodec vcr1 driver vfw status working
videocodec pim1 driver vfw status working
videocodec qpeg driver vfw status working
videocodec ffqpeg driver ffmpeg dll qpeg status working info "Q-team QPEG"
    fourcc QPEG,Q1.0,Q1.1
videocodec rricm driver vfw status working
videocodec ffcamtasia driver ffmpeg dll camtasia status working info "TechSmith Screen Capture Codec"
    fourcc tscc
videocodec fftscc2 driver ffmpeg dll tscc2 status working info "TechSmith Screen Codec 2"
    fourcc TSC2
videocodec camtasia driver vfw status working
videocodec camtasia2 driver vfw status working
videocodec ffcamstudio driver ffmpeg dll camstudio status working info "CamStudio"
    fourcc CSCD
videocodec fraps driver vfw status working
videocodec fffraps driver ffmpeg dll fraps status working info "Fraps"
    fourcc FPS1
videocodec ffxtor driver ffmpeg dll dxtory status working info "Dxtory"
    fourcc xtor
videocodec ffjv driver ffmpeg dll jv status working info "Bitmap Brothers JV video"
    fourcc FFJV
videocodec fftiertexseq driver ffmpeg dll tiertexseqvideo status working info "Tiertex Limited SEQ video"
    fourcc TSEQ
videocodec ffvmd driver ffmpeg dll vmdvideo status working info "Sierra VMD video"
    fourcc VMDV
videocodec ffdxa driver ffmpeg dll dxa status working info "Feeble Files/ScummVM DXA"
    fourcc DXA1
videocodec ffdsicinvideo driver ffmpeg dll dsicinvideo status working info "Delphine Software International CIN video"
    fourcc DCIV
videocodec ffthp driver ffmpeg dll thp status working info "Nintendo Gamecube THP video"
    fourcc THPV
videocodec ffbfi driver ffmpeg dll bfi status working info "Brute Force & Ignorance"
    fourcc BFIV
videocodec ffbethsoftvid driver ffmpeg dll bethsoftvid status working info "Bethesda VID video"
    fourcc BETH
videocodec ffrl2 driver ffmpeg dll rl2 status working info "RL2 video"
    fourcc RL2V
videocodec fftxd driver ffmpeg dll txd status working info "Renderware TXD (TeXture Dictionary) image"
    fourcc TXDV
videocodec fftmv driver ffmpeg dll tmv status working info "8088flex TMV"
    fourcc tmv8
videocodec xan driver vfw status working
videocodec ffwc4 driver ffmpeg dll xan_wc4 status working info "Wing Commander IV / Xxan"
    fourcc Xxan
videocodec ffwc3 driver ffmpeg dll xan_wc3 status working info "Wing Commander III / Xan"
    fourcc WC3V
videocodec ffidcin driver ffmpeg dll idcinvideo status working info "id Quake II CIN video"
    fourcc IDCI
videocodec ffinterplay driver ffmpeg dll interplayvideo status working info "Interplay MVE video"
    fourcc INPV
videocodec ffvqa driver ffmpeg dll vqavideo status working info "Westwood Studios VQA (Vector Quantized Animation) video"
    fourcc VQAV
videocodec ffbmvvideo driver ffmpeg dll bmv_video status working info "Discworld II BMV video"
    fourcc BMVV
videocodec ffc93 driver ffmpeg dll c93 status working info "Interplay C93"
    fourcc C93V
videocodec ffdfa driver ffmpeg dll dfa status working info "Chronomaster DFA"
    fourcc CDFA
videocodec ffeatgv driver ffmpeg dll eatgv status working info "Electronic Arts TGV video"
    fourcc fVGT
videocodec ffescape124 driver ffmpeg dll escape124 status working info "Escape 124"
    fourcc E124
videocodec ffescape130 driver ffmpeg dll escape130 status working info "Escape 130"
    fourcc E130
videocodec rawrgb32 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x52474220
    out RGB32
videocodec rawrgb24 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x52474218
    out RGB24
videocodec rawrgb16 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x52474210
    out RGB16
videocodec rawbgr32flip driver raw status working
    format 0x0
    out BGR32 flip
videocodec rawbgr32 driver raw status working
    format 0x0
    format 0x42475220
    out BGR32
videocodec rawbgr24flip driver raw status working
    format 0x0
    out BGR24 flip
videocodec rawbgr24 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x42475218
    out BGR24
videocodec rawbgr16flip driver raw status working
    format 0x0
    format 0x10424752
    out BGR16 flip
videocodec rawbgr16 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x42475210
    out BGR16
videocodec rawbgr15flip driver raw status working
    format 0x0
    out BGR15 flip
videocodec rawbgr15 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x4247520F
    out BGR15
videocodec rawbgr8flip driver raw status working
    format 0x0
    out BGR8 flip
videocodec rawbgr8 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x42475208
    out BGR8
videocodec rawbgr1 driver raw status working
    fourcc "raw "
    format 0x0
    format 0x42475201
    out BGR1 flip
videocodec rawyuy2 driver raw status working
    fourcc "raw "
    fourcc yuy2,YUY2,V422,YUNV,VYUY,yuvs,DVOO YUY2
    format 0x0
    out YUY2
videocodec rawyuv2 driver raw status working
    fourcc "raw "
    fourcc yuv2,YUV2 yuv2
    format 0x0
    out YUY2
videocodec rawuyvy driver raw status working
    fourcc "raw "
    fourcc 2vuy,uyvy,UYVY,HDYC,UYNV,UYNY,uyv1,2Vu1,VDTZ,auv2 UYVY
    format 0x0
    out UYVY
videocodec raw444P driver raw status working
    fourcc "raw "
    fourcc 444p,444P,YV24 444P
    format 0x0
    out 444P
videocodec raw422P driver raw status working
    fourcc "raw "
    fourcc 422p,422P,P422,Y42B,YV16 422P
    format 0x0
    out 422P
videocodec rawyv12 driver raw status working
    fourcc "raw ,yv12,YV12" YV12
    format 0x0 0x32315659
    out YV12
videocodec rawnv21 driver raw status working
    fourcc "raw "
    fourcc nv21,NV21 NV21
    format 0x0
    out NV21
videocodec rawnv12 driver raw status working
    fourcc "raw "
    fourcc nv12,NV12 NV12
    format 0x0
    out NV12
videocodec rawhm12 driver hmblck status working
    fourcc "raw ,hm12,HM12"
    format 0x0
    out YV12
videocodec rawi420 driver raw status working
    fourcc IYUV
    fourcc "raw ,i420,I420,iyuv,R420" I420
    format 0x0 0x30323449
    out I420,IYUV
videocodec rawyvu9 driver raw status working
    fourcc "raw "
    fourcc yvu9,YVU9 YVU9
    format 0x0
    out YVU9
videocodec rawy800 driver raw status working
    fourcc y800,Y800 Y800
    format 0x0
    format 0x20203859
    out Y800,Y8
videocodec ffrawno16 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc NO16
videocodec ffrawnv12 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc nv12,NV12
videocodec ffrawyuy2 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc yuy2,YUY2,V422,YUNV,VYUY,yuvs,DVOO
videocodec ffrawyuv2 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc yuv2,YUV2
videocodec ffrawuyvy driver ffmpeg dll rawvideo status working info "raw video"
    fourcc 2vuy,uyvy,UYVY,HDYC,UYNV,UYNY,uyv1,2Vu1,VDTZ,auv2
videocodec ffraw444P driver ffmpeg dll rawvideo status working info "raw video"
    fourcc 444p,444P,YV24
videocodec ffraw422P driver ffmpeg dll rawvideo status working info "raw video"
    fourcc 422p,422P,P422,Y42B,YV16
videocodec ffrawyv12 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc yv12,YV12
videocodec ffrawi420 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc i420,I420,IYUV,iyuv,R420
videocodec ffrawyvu9 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc yvu9,YVU9
videocodec ffrawy41b driver ffmpeg dll rawvideo status working info "raw video"
    fourcc Y41B,y41b
videocodec ffrawy800 driver ffmpeg dll rawvideo status working info "raw video"
    fourcc y800,Y800
    format 0x20203859
videocodec ffother driver ffmpeg status working info "whatever else FFmpeg decodes"
videocodec ffhevc driver ffmpeg dll hevc status working info "HEVC (High Efficiency Video Coding)"
    fourcc hev1,hvc1,HEVC,hevc,H265,h265,dvhe,dvh1
videocodec ffvp9 driver ffmpeg dll vp9 status working info "Google VP9"
    fourcc VP90,vp09
videocodec ffav1 driver ffmpeg dll libdav1d status working info "dav1d AV1 decoder by VideoLAN"
    fourcc AV01,av01
videocodec null driver null status crashing
    out YV12,I420,YUY2,UYVY,YVU9,BGRA,BGR24,BGR16,BGR15

audiocodec wma9dmo driver dmo status working
audiocodec wmadmo driver dmo status working
audiocodec wma9spdmo driver dmo status working
audiocodec wma9spdshow driver dshow status working
audiocodec ffqdm2 driver ffmpeg dll qdm2 status working info "QDesign Music Codec 2"
    fourcc QDM2
audiocodec qdmc driver qtaudio status working
audiocodec ffqclp driver ffmpeg dll qcelp status working info "QCELP / PureVoice"
    fourcc Qclp,Qclq,sqcp
audiocodec qclp driver qtaudio status working
audiocodec qtmace3 driver qtaudio status working
audiocodec qtmace6 driver qtaudio status working
audiocodec zygoaudio driver qtaudio status working
audiocodec ffra144 driver ffmpeg dll real_144 status working info "RealAudio 1.0 (14.4K)"
    fourcc 14_4
audiocodec ffra288 driver ffmpeg dll real_288 status working info "RealAudio 2.0 (28.8K)"
    fourcc 28_8
audiocodec ffralf driver ffmpeg dll ralf status working info "RealAudio Lossless"
    fourcc LSD:
audiocodec ffcook driver ffmpeg dll cook status working info "Cook / Cooker / Gecko (RealAudio G2)"
    fourcc cook
audiocodec ffatrc1 driver ffmpeg dll atrac1 status working info "ATRAC1 (Adaptive TRansform Acoustic Coding)"
    fourcc ATR1
audiocodec ffatrc driver ffmpeg dll atrac3 status working info "ATRAC3 (Adaptive TRansform Acoustic Coding 3)"
    fourcc atrc
    format 0x270
audiocodec ffsipr driver ffmpeg dll sipr status working info "RealAudio SIPR / ACELP.NET"
    fourcc sipr
    format 0x130
audiocodec ra144 driver realaud status working
audiocodec ra144win driver realaud status working
audiocodec ra144mac driver realaud status working
audiocodec ra288 driver realaud status working
audiocodec ra288win driver realaud status working
audiocodec ra288mac driver realaud status working
audiocodec ra10cook driver realaud status working
audiocodec racook driver realaud status working
audiocodec ra10cookwin driver realaud status working
audiocodec racookwin driver realaud status working
audiocodec racookmac driver realaud status working
audiocodec rasipr driver realaud status working
audiocodec ra10sipr driver realaud status working
audiocodec ra10siprwin driver realaud status working
audiocodec rasiprwin driver realaud status working
audiocodec rasiprmac driver realaud status working
audiocodec raatrc driver realaud status working
audiocodec ra10atrc driver realaud status working
audiocodec ra10atrcwin driver realaud status working
audiocodec raatrcwin driver realaud status working
audiocodec raatrcmac driver realaud status working
audiocodec ffadpcmadx driver ffmpeg dll adpcm_adx status working info "SEGA CRI ADX ADPCM"
    fourcc Sadx
audiocodec ffadpcmimaamv driver ffmpeg dll adpcm_ima_amv status working info "ADPCM IMA AMV"
    fourcc AMVA
audiocodec ffadpcmimaapc driver ffmpeg dll adpcm_ima_apc status working info "ADPCM IMA CRYO APC"
    fourcc APCA
audiocodec ffadpcmimasmjpeg driver ffmpeg dll adpcm_ima_smjpeg status working info "ADPCM IMA Loki SDL MJPEG"
    fourcc APCM
audiocodec ffadpcmimaqt driver ffmpeg dll adpcm_ima_qt status working info "ADPCM IMA QuickTime"
    fourcc ima4
audiocodec ffadpcmimawav driver ffmpeg dll adpcm_ima_wav status working info "ADPCM IMA WAV"
    format 0x11
    format 0x69
audiocodec imaadpcm driver imaadpcm status working
    fourcc ima4
    format 0x11
    format 0x1100736D
audiocodec ffadpcmms driver ffmpeg dll adpcm_ms status working info "ADPCM Microsoft"
    format 0x2
audiocodec msadpcm driver msadpcm status working
    format 0x2
    format 0x200736D
audiocodec ffadpcmimadk4 driver ffmpeg dll adpcm_ima_dk4 status working info "ADPCM IMA Duck DK4"
    format 0x61
audiocodec dk4adpcm driver imaadpcm status working
    format 0x61
audiocodec ffadpcmimadk3 driver ffmpeg dll adpcm_ima_dk3 status working info "ADPCM IMA Duck DK3"
    format 0x62
audiocodec ffadpcmimaiss driver ffmpeg dll adpcm_ima_iss status working info "ADPCM IMA Funcom ISS"
    fourcc AISS
audiocodec ffadpcmimaeasead driver ffmpeg dll adpcm_ima_ea_sead status working info "ADPCM IMA Electronic Arts SEAD"
    fourcc SEAD
audiocodec ffadpcmimaeaeacs driver ffmpeg dll adpcm_ima_ea_eacs status working info "ADPCM IMA Electronic Arts EACS"
    fourcc EACS
audiocodec dk3adpcm driver dk3adpcm status working
    format 0x62
audiocodec ffroqaudio driver ffmpeg dll roq_dpcm status working info "DPCM id RoQ"
    fourcc RoQA
audiocodec ffsmkaud driver ffmpeg dll smackaud status working info "Smacker audio"
    fourcc SMKA
audiocodec ffbinkdctaud driver ffmpeg dll binkaudio_dct status working info "Bink Audio (DCT)"
    fourcc BAU1
audiocodec ffbinkrdftaud driver ffmpeg dll binkaudio_rdft status working info "Bink Audio (RDFT)"
    fourcc BAU2
audiocodec ffbmvaudio driver ffmpeg dll bmv_audio status working info "Discworld II BMV audio"
    fourcc BMVA
audiocodec ffdsicinaudio driver ffmpeg dll dsicinaudio status working info "Delphine Software International CIN audio"
    fourcc DCIA
audiocodec ff4xmadmpcm driver ffmpeg dll adpcm_4xm status working info "ADPCM 4X Movie"
    fourcc 4XMA
audiocodec ffadpcmimaws driver ffmpeg dll adpcm_ima_ws status working info "ADPCM IMA Westwood"
    fourcc AIWS
audiocodec ffvima driver ffmpeg dll adpcm_vima status working info "LucasArts VIMA audio"
    fourcc VIMA
audiocodec ffpafaudio driver ffmpeg dll paf_audio status working info "Amazing Studio Packed Animation File Audio"
    fourcc PAFA
audiocodec ffwssnd1 driver ffmpeg dll ws_snd1 status working info "Westwood Audio (SND1)"
    fourcc SND1
audiocodec ffinterplaydpcm driver ffmpeg dll interplay_dpcm status working info "DPCM Interplay"
    fourcc INPA
audiocodec ffadpcmea driver ffmpeg dll adpcm_ea status working info "ADPCM Electronic Arts"
    fourcc ADEA
audiocodec ffadpcmear1 driver ffmpeg dll adpcm_ea_r1 status working info "ADPCM Electronic Arts R1"
    fourcc EAR1
audiocodec ffadpcmear2 driver ffmpeg dll adpcm_ea_r2 status working info "ADPCM Electronic Arts R2"
    fourcc EAR2
audiocodec ffadpcmear3 driver ffmpeg dll adpcm_ea_r3 status working info "ADPCM Electronic Arts R3"
    fourcc EAR3
audiocodec ffadpcmeamaxis driver ffmpeg dll adpcm_ea_maxis_xa status working info "ADPCM Electronic Arts Maxis CDROM XA"
    fourcc ADXA
audiocodec ffadpcmxa driver ffmpeg dll adpcm_xa status working info "ADPCM CDROM XA"
    fourcc PSXA
audiocodec ffxandpcm driver ffmpeg dll xan_dpcm status working info "DPCM Xan"
    fourcc Axan
    format 0x594A
audiocodec ffyamahaadpcm driver ffmpeg dll adpcm_yamaha status working info "ADPCM Yamaha"
    format 0x20
audiocodec ffadpcmthp driver ffmpeg dll adpcm_thp status working info "ADPCM Nintendo THP"
    fourcc THPA
audiocodec libdv driver libdv status working
audiocodec ffdv driver ffmpeg dll dvaudio status working info "Ulead DV Audio"
    fourcc vdva,dvca
    format 0x215
    format 0x216
audiocodec fflatm driver ffmpeg dll aac_latm status working info "AAC LATM (Advanced Audio Coding LATM syntax)"
    fourcc MP4L
    format 0x1602
audiocodec ffaac driver ffmpeg dll aac status working info "AAC (Advanced Audio Coding)"
    fourcc "mp4a,MP4A,VLB ,AAC ,AACP,raac,racp"
    format 0xFF
    format 0x1600
    format 0x706D
    format 0x4143
    format 0xA106
    format 0xAAC0
audiocodec ffflac driver ffmpeg dll flac status working info "FLAC (Free Lossless Audio Codec)"
    fourcc fLaC
    format 0xF1AC
    format 0xACF1736D
audiocodec ffalac driver ffmpeg dll alac status working info "ALAC (Apple Lossless Audio Codec)"
    fourcc alac
audiocodec fftta driver ffmpeg dll tta status working info "TTA (True Audio)"
    fourcc TTA1
audiocodec ffwavpack driver ffmpeg dll wavpack status working info "WavPack"
    fourcc WVPK
audiocodec ffshorten driver ffmpeg dll shorten status working info "Shorten"
    fourcc shrn
audiocodec ffape driver ffmpeg dll ape status working info "Monkey's Audio"
    fourcc "APE "
audiocodec ffals driver ffmpeg dll als status working info "MPEG-4 Audio Lossless Coding (ALS)"
    fourcc "ALS "
audiocodec ffmlp driver ffmpeg dll mlp status working info "MLP (Meridian Lossless Packing)"
    fourcc "MLP "
audiocodec fftruehd driver ffmpeg dll truehd status working info "TrueHD"
    fourcc TRHD
audiocodec ffnellymoser driver ffmpeg dll nellymoser status working info "Nellymoser Asao"
    fourcc nmos,NELL
audiocodec faad driver faad status working
audiocodec pcm driver pcm status working
    fourcc "raw ,twos,sowt,fl32,23lf,NONE,in24,42ni,in32,23ni,lpcm,FL32"
    format 0x0
    format 0x1
    format 0x3
    format 0xFFFE
audiocodec divx driver acm status working
audiocodec vdowaveacm driver acm status working
audiocodec msadpcmacm driver acm status working
audiocodec ffpcmdaud driver ffmpeg dll pcm_s24daud status working info "PCM D-Cinema audio signed 24-bit"
    fourcc daud
audiocodec ffpcms16leplanar driver ffmpeg dll pcm_s16le_planar status working info "PCM signed 16-bit little-endian planar"
    fourcc 16PL
audiocodec ffwmav1 driver ffmpeg dll wmav1 status untested info "Windows Media Audio 1"
    format 0x160
audiocodec ffwmav2 driver ffmpeg dll wmav2 status untested info "Windows Media Audio 2"
    format 0x161
audiocodec ffwmapro driver ffmpeg dll wmapro status untested info "Windows Media Audio 9 Professional"
    fourcc WMA3
    format 0x162
audiocodec ffwmall driver ffmpeg dll wmalossless status working info "Windows Media Audio Lossless"
    format 0x163
audiocodec ffwmavoice driver ffmpeg dll wmavoice status working info "Windows Media Audio Voice"
    format 0xA
audiocodec ffmac3 driver ffmpeg dll mace3 status working info "MACE (Macintosh Audio Compression/Expansion) 3:1"
    fourcc MAC3
audiocodec ffmac6 driver ffmpeg dll mace6 status working info "MACE (Macintosh Audio Compression/Expansion) 6:1"
    fourcc MAC6
audiocodec ffsonic driver ffmpeg dll sonic status working info "Sonic"
    format 0x2048
audiocodec mp3 driver mp3lib status working
    fourcc ".mp3,MP3 ,LAME"
    format 0x50
    format 0x55
    format 0x5500736D
    format 0x5000736D
    format 0x55005354
audiocodec quarnel driver quarnel status working
audiocodec ffmp3on4float driver ffmpeg dll mp3on4float status working info "MP3onMP4"
audiocodec ffmp3on4 driver ffmpeg dll mp3on4 status working info "MP3onMP4"
audiocodec ffmp3float driver ffmpeg dll mp3float status working info "MP3 (MPEG audio layer 3)"
    fourcc ".mp3,MP3 ,LAME"
    format 0x55
    format 0x5500736D
    format 0x55005354
audiocodec ffmp3 driver ffmpeg dll mp3 status working info "MP3 (MPEG audio layer 3)"
    fourcc ".mp3,MP3 ,LAME"
    format 0x55
    format 0x5500736D
    format 0x55005354
audiocodec ffmp3adufloat driver ffmpeg dll mp3adufloat status working info "ADU (Application Data Unit) MP3 (MPEG audio layer 3)"
    format 0x55756461
audiocodec ffmp3adu driver ffmpeg dll mp3adu status working info "ADU (Application Data Unit) MP3 (MPEG audio layer 3)"
    format 0x55756461
audiocodec ffmp2float driver ffmpeg dll mp2float status working info "MP2 (MPEG audio layer 2)"
    fourcc .mp2,.mp1
    format 0x50
    format 0x5000736D
audiocodec ffmp2 driver ffmpeg dll mp2 status working info "MP2 (MPEG audio layer 2)"
    fourcc .mp2,.mp1
    format 0x50
    format 0x5000736D
audiocodec mad driver libmad status working
audiocodec mp3acm driver acm status working
audiocodec imaadpcmacm driver acm status working
audiocodec ffgsm driver ffmpeg dll gsm status working info "GSM"
    fourcc agsm
audiocodec ffgsmms driver ffmpeg dll gsm_ms status working info "GSM Microsoft variant"
    format 0x31
    format 0x32
    format 0x1500
audiocodec libgsm driver ffmpeg dll libgsm status working info "libgsm GSM"
    fourcc agsm
audiocodec libgsmms driver ffmpeg dll libgsm_ms status working info "libgsm GSM Microsoft variant"
    format 0x31
    format 0x32
    format 0x1500
audiocodec msgsmacm driver acm status working
audiocodec msnaudio driver acm status working
audiocodec alaw driver alaw status working
    fourcc alaw
    format 0x6
audiocodec ulaw driver alaw status working
    fourcc ulaw
    format 0x7
    format 0x6C75
audiocodec dvdpcm driver dvdpcm status working
    format 0x10001
audiocodec fflpcm driver ffmpeg dll pcm_bluray status working info "PCM signed 16|20|24-bit big-endian for Blu-ray media"
    fourcc BPCM
audiocodec ffpcmlxf driver ffmpeg dll pcm_lxf status working info "PCM signed 20-bit little-endian planar"
    fourcc PLXF
audiocodec ffs302m driver ffmpeg dll s302m status working info "SMPTE 302M"
    fourcc BSSD
audiocodec ffac3 driver ffmpeg dll ac3 status working info "ATSC A/52A (AC-3)"
    fourcc ac-3,AC-3,dnet,sac3
    format 0x2000
    format 0x20736D
audiocodec ffeac3 driver ffmpeg dll eac3 status working info "ATSC A/52B (AC-3, E-AC-3)"
    fourcc EAC3,ec-3
audiocodec a52 driver liba52 status working
audiocodec ffdca driver ffmpeg dll dca status working info "DCA (DTS Coherent Acoustics)"
    fourcc "dts ,DTS ,dtsb,dtsc,dtse,dtsh,dtsl"
    format 0x2001
    format 0x86
audiocodec dts driver libdca status working
audiocodec ffmusepack7 driver ffmpeg dll mpc7 status working info "Musepack SV7"
    fourcc "MPC "
audiocodec ffmusepack8 driver ffmpeg dll mpc8 status working info "Musepack SV8"
    fourcc MPC8
audiocodec musepack driver mpcdec status working
audiocodec ffamrnb driver ffmpeg dll amrnb status working info "AMR-NB (Adaptive Multi-Rate NarrowBand)"
    fourcc samr
    format 0x57
    format 0x38
audiocodec ffamrwb driver ffmpeg dll amrwb status working info "AMR-WB (Adaptive Multi-Rate WideBand)"
    fourcc sawb
    format 0x58
audiocodec libopencoreamrnb driver ffmpeg dll libopencore_amrnb status working
audiocodec libopencoreamrwb driver ffmpeg dll libopencore_amrwb status working
audiocodec ffadcpmswf driver ffmpeg dll adpcm_swf status working info "ADPCM Shockwave Flash"
    format 0x5346
audiocodec voxvoice driver acm status working
audiocodec voxware driver acm status working
audiocodec rhetorex driver acm status working
audiocodec sanyo driver acm status working
audiocodec acelp driver acm status working
audiocodec ffimc driver ffmpeg dll imc status working info "IMC (Intel Music Coder)"
    format 0x401
audiocodec imc driver dshow status working
audiocodec ffiac driver ffmpeg dll iac status working info "IAC (Indeo Audio Coder)"
    format 0x402
audiocodec iac25 driver dshow status working
audiocodec ffctadp32 driver ffmpeg dll adpcm_ct status working info "ADPCM Creative Technology"
    format 0x200
audiocodec ctadp32 driver acm status working
audiocodec ctfs32 driver acm status working
audiocodec sc4 driver acm status working
audiocodec hwac3 driver hwac3 status working info "AC3 through S/PDIF"
    fourcc ac-3,dnet
    format 0x2000
audiocodec hwdts driver hwac3 status working info "DTS through S/PDIF"
    format 0x2001
audiocodec ffvmdaudio driver ffmpeg dll vmdaudio status working info "Sierra VMD audio"
    fourcc VMDA
audiocodec fflibopus driver ffmpeg dll libopus status working info "libopus Opus"
    fourcc opus,Opus
audiocodec ffvorbis driver ffmpeg dll vorbis status working info "Vorbis"
    fourcc vrbs
    format 0x566F
audiocodec vorbis driver libvorbis status working
audiocodec tremor driver tremor dll tremor status working
    fourcc vrbs
    format 0x566F
audiocodec vorbisacm driver acm status working
audiocodec speex driver speex status working
audiocodec vivoaudio driver dshow status working
audiocodec g72x driver g72x status working
audiocodec ffg722 driver ffmpeg dll g722 status working info "G.722 ADPCM"
    format 0x28F
audiocodec ffg7231 driver ffmpeg dll g723_1 status working info "G.723.1"
    fourcc 7231
    format 0x42
    format 0x111
    format 0xA100
audiocodec g7231ms driver acm status working
audiocodec ffg726 driver ffmpeg dll g726 status working info "G.726 ADPCM"
    format 0x45
    format 0x14
    format 0x40
    format 0x64
audiocodec g726 driver acm status working
audiocodec ffg729 driver ffmpeg dll g729 status working info "G.729"
    fourcc G729
    format 0x83
    format 0x729A
audiocodec atrac3 driver acm status working
audiocodec ALF2 driver acm status working
audiocodec fftruespeech driver ffmpeg dll truespeech status working info "DSP Group TrueSpeech"
    format 0x22
    format 0x1501
audiocodec truespeech driver acm status working
audiocodec netspeakgsm driver acm status working
audiocodec netspeakts driver acm status working
audiocodec voxwarert24 driver acm status working
audiocodec lhacm driver acm status working
audiocodec lhacm2 driver acm status working
audiocodec pscelp driver acm status working
audiocodec fftwinvq driver ffmpeg dll twinvq status working info "VQF TwinVQ"
    fourcc TWI2
audiocodec TwinVQ driver vqf status working
audiocodec ff8svxraw driver ffmpeg dll pcm_s8_planar status working info "PCM signed 8-bit planar"
    fourcc 8SVX
audiocodec ff8svxexp driver ffmpeg dll 8svx_exp status working info "8SVX exponential"
    fourcc 8exp
audiocodec ff8svxfib driver ffmpeg dll 8svx_fib status working info "8SVX fibonacci"
    fourcc 8fib
audiocodec hwmpa driver hwmpa status working
    fourcc ".mp3,MP3 ,LAME"
    format 0x50
    format 0x55
    format 0x5500736d
audiocodec msnsiren driver acm status working
audiocodec uleaddva driver acm status working
audiocodec spdifaac driver spdif dll aac status working
    fourcc "mp4a,MP4A,VLB ,AAC ,AACP,raac,racp"
    format 0xFF
    format 0x1600
    format 0x706D
    format 0x4143
    format 0xA106
    format 0xAAC0
audiocodec spdifac3 driver spdif dll ac3 status working
    fourcc ac-3,dnet
    format 0x2000
audiocodec spdifeac3 driver spdif dll eac3 status working
    fourcc EAC3,ec-3
audiocodec spdifdts driver spdif dll dca status working
    format 0x2001
    format 0x86
audiocodec spdifmpa driver spdif dll mpa status working
    fourcc ".mp3,MP3 ,LAME"
    format 0x50
    format 0x55
    format 0x5500736D
    format 0x5000736D
    format 0x55005354
audiocodec spdifthd driver spdif dll thd status working
    fourcc TRHD
audiocodec ffwavesynth driver ffmpeg dll wavesynth status working info "Wave synthesis pseudo-codec"
    fourcc FFWS
audiocodec ffother driver ffmpeg status working info "whatever else FFmpeg decodes"
)conf";
