// Finds the pages in the bytes of an Ogg file, and checks their sums.
#pragma once
#include <ogg/ogg.h>

#include <span>

#include "engine/demux/chunks.h"

struct ogg_found_page : ogg_page {  // its bytes are the finder's, until that is called again
    int64_t pos;
    bool follows_rubbish;

    int serial() const { return ogg_page_serialno(this); }
    long number() const { return ogg_page_pageno(this); }  // in its stream
    bool begins_stream() const { return ogg_page_bos(this); }
    bool ends_stream() const { return ogg_page_eos(this); }
    // The place in time that the last whole packet has reached; nothing when the page tells none that can be.
    std::optional<double> granule() const;
};

class ogg_page_finder {
  public:
    ogg_page_finder() { ogg_sync_init(&sync_); }
    ~ogg_page_finder() { ogg_sync_clear(&sync_); }
    ogg_page_finder(const ogg_page_finder&) = delete;

    void restart(int64_t position);  // of the bytes that come next
    void add(std::span<const uint8_t> bytes);
    std::optional<ogg_found_page> next();  // in the bytes so far

    // The same, reading as much as it takes. Nothing at the end, and when no page begins before `limit`.
    std::optional<ogg_found_page> read(stream_t* stream, int64_t limit = NO_END);
    void jump(stream_t* stream, int64_t position);

  private:
    ogg_sync_state sync_;
    int64_t position_ = 0;  // of the first byte that is neither in a page that was found nor passed over
    bool skipped_ = false;
    int step_ = STREAM_BUFFER_SIZE;  // grows while a local file is read straight on
};
