#include "engine/codecs/builtin_codecs.h"

const char builtin_codecs[] = R"conf(
release 20260101

videocodec ffmpeg1
  info "MPEG-1"
  status working
  format 0x10000001
  fourcc "mpg1,PIM1,VCR2,MPEG,m1v1,m1v ,BW10"
  driver ffmpeg
  dll mpeg1video
  out YV12,I420,IYUV

videocodec ffmpeg2
  info "MPEG-2"
  status working
  format 0x10000002
  fourcc "mpg2,MPG2,DVR ,MPEG,mx5p,MMES,mmes,M701,hdv1,hdv2,hdv3,hdv4,hdv5,hdv6,hdv7,hdv8,hdv9,hdva,mp2v,mpgv,m2v1,PIM2,LMP2,slif"
  driver ffmpeg
  dll mpeg2video
  out YV12,I420,IYUV,422P,444P

videocodec ffh264
  info "H.264"
  status working
  fourcc H264,h264,X264,x264,avc1,AVC1,davc,DAVC,vvvc,ai1p,ai1q,ai12,ai13,ai15,ai16,ai5p,ai5q,ai52,ai53,ai55,ai56,x3eV,Q264,V264
  format 0x10000005
  driver ffmpeg
  dll h264
  out YV12,420P9,420P10,420P12,420P14,422P,422P9,422P10,444P,444P9,444P10,444P12,444P14,GBR24P,GBR12P,GBR14P

videocodec ffodivx
  info "MPEG-4"
  status working
  fourcc FMP4,fmp4,DIVX,divx,MP4S,mp4s,M4S2,m4s2,xvid,XVID,XviD,XVIX,DX50,mp4v,MP4V
  format 0x4
  format 0x10000004
  driver ffmpeg
  dll mpeg4
  out YV12,I420,IYUV

videocodec ffmjpeg
  info "Motion JPEG"
  status working
  fourcc MJPG,mjpg,mJPG,AVRn,AVDJ,ADJV,jpeg,mjpa,JFIF,JPEG
  driver ffmpeg
  dll mjpeg
  out 444P,422P,440P,YUY2,YV12,I420,IYUV,BGR24,RGB24,Y800

videocodec fftheora
  info "Theora"
  status untested
  fourcc theo
  fourcc Thra theo
  format 0xFFFC
  driver ffmpeg
  dll theora
  out YV12,422P,444P

videocodec ffvp8
  info "VP8"
  status working
  fourcc VP80
  driver ffmpeg
  dll vp8
  out YV12

videocodec ffhevc
  info "HEVC"
  status working
  fourcc hev1,hvc1,HEVC,hevc,H265,h265
  driver ffmpeg
  dll hevc
  out YV12,420P10,420P12,422P,422P10,422P12,444P,444P10,444P12,GBR24P,GBR12P,Y800

videocodec ffvp9
  info "VP9"
  status working
  fourcc VP90,vp09
  driver ffmpeg
  dll vp9
  out YV12,420P10,420P12,422P,422P10,422P12,440P,444P,444P10,444P12,GBR24P,GBR12P

videocodec ffav1
  info "AV1"
  status working
  fourcc AV01,av01
  driver ffmpeg
  dll libdav1d
  out YV12,420P10,420P12,422P,422P10,422P12,444P,444P10,444P12,GBR24P,GBR12P,Y800

audiocodec ffaac
  info "AAC"
  status working
  fourcc "mp4a,MP4A,VLB ,AAC ,AACP,raac,racp"
  format 0xFF
  format 0x1600
  format 0x706D
  format 0x4143
  format 0xA106
  format 0xAAC0
  driver ffmpeg
  dll aac

audiocodec fflatm
  info "AAC in LATM"
  status working
  fourcc MP4L
  format 0x1602
  driver ffmpeg
  dll aac_latm

audiocodec ffflac
  info "FLAC"
  status working
  fourcc fLaC
  format 0xF1AC
  format 0xACF1736D
  driver ffmpeg
  dll flac

audiocodec ffalac
  info "ALAC"
  status working
  fourcc alac
  driver ffmpeg
  dll alac

audiocodec pcm
  info "Uncompressed PCM"
  status working
  format 0x0
  format 0x1
  format 0x3
  format 0xFFFE
  fourcc "raw ,twos,sowt,fl32,23lf,NONE,in24,42ni,in32,23ni,lpcm,FL32"
  driver pcm

audiocodec mp3
  info "MPEG layer 2 and 3"
  status working
  format 0x50
  format 0x55
  format 0x5500736D
  format 0x5000736D
  format 0x55005354
  fourcc ".mp3,MP3 ,LAME"
  driver mp3lib

audiocodec ffmp3float
  info "MPEG layer 3"
  status working
  format 0x55
  format 0x5500736D
  format 0x55005354
  fourcc ".mp3,MP3 ,LAME"
  driver ffmpeg
  dll mp3float

audiocodec ffmp2float
  info "MPEG layer 1 and 2"
  status working
  format 0x50
  format 0x5000736D
  fourcc .mp2,.mp1
  driver ffmpeg
  dll mp2float

audiocodec ffac3
  info "AC-3"
  status working
  format 0x2000
  format 0x20736D
  fourcc ac-3,AC-3,dnet,sac3
  driver ffmpeg
  dll ac3

audiocodec ffeac3
  info "E-AC-3"
  status working
  fourcc EAC3,ec-3
  driver ffmpeg
  dll eac3

audiocodec ffdca
  info "DTS"
  status working
  format 0x2001
  format 0x86
  fourcc "dts ,DTS ,dtsb,dtsc,dtse,dtsh,dtsl"
  driver ffmpeg
  dll dca

audiocodec fflibopus
  info "Opus"
  status working
  fourcc opus,Opus
  driver ffmpeg
  dll libopus

audiocodec ffvorbis
  info "Vorbis"
  status working
  fourcc vrbs
  format 0x566F
  driver ffmpeg
  dll vorbis
)conf";
