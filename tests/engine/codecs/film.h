// Plays the pictures of a file through demuxer, decoder, filter chain and device output, without a player around them.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/player_bridge.h"
#include "engine/demux/demuxer.h"

using shown_pictures = std::vector<std::shared_ptr<const shown_picture>>;

class film {
  public:
    explicit film(const std::string& path);  // a name inside the media folder, or a whole path
    ~film();
    explicit operator bool() const { return sh && sh->initialized; }
    bool step();                  // one packet; false when all pictures are out
    const shown_pictures& all();  // to the end
    void seek(double seconds);    // to the key frame there

    sh_video_t* sh = nullptr;
    shown_pictures shown;
    int fields = 0;  // of the last picture, as it was decoded

  private:
    stream_t* stream_ = nullptr;
    demuxer_t* demuxer_ = nullptr;
    bool ended_ = false;
};

// The visible planes one after the other, as "ffmpeg -f rawvideo" writes them.
std::string raw_planes(const shown_picture& picture);
// What the ffmpeg program gives for the same file, one text per picture.
std::vector<std::string> reference_pictures(const std::string& path, const shown_picture& like,
                                            const std::string& options = "-pix_fmt yuv420p");
double psnr(const std::string& a, const std::string& b);
