/*
 * Lets tests feed prepared packets to the demuxer code. The constructor makes a demuxer over an
 * empty memory stream and gives it a descriptor whose callbacks find the fake_file through priv.
 * Each fill moves one packet to the stream of its kind and returns 0 when none is left; a seek
 * only records its target.
 */
#include "tests/engine/demux/fake_reader.h"

#include <cstring>

namespace {

int fake_fill(demuxer_t& demuxer, demux_stream_t&) {
    fake_file& file = *demuxer.priv.get<fake_file*>();
    file.fills++;
    if (file.packets.empty()) return 0;
    fake_packet from = std::move(file.packets.front());
    file.packets.pop_front();
    demux_packet_ptr packet = new_demux_packet(int(from.bytes.size()));
    if (packet->buffer) memcpy(packet->buffer, from.bytes.data(), from.bytes.size());
    packet->pts = from.pts;
    packet->endpts = from.endpts;
    ds_add_packet(from.kind == 'v' ? demuxer.video : from.kind == 'a' ? demuxer.audio : demuxer.sub, std::move(packet));
    return 1;
}

void fake_seek(demuxer_t& demuxer, float x, float, int) {
    demuxer.priv.get<fake_file*>()->sought = x;
}

}  // namespace

fake_file::fake_file(std::deque<fake_packet> given, int file_format)
    : packets(std::move(given)), stream_(new_memory_stream(nullptr, 0)) {
    demuxer_ = new_demuxer(stream_.get(), 0, -1, -1, -1, "");
    // Its packets are those of that container.
    for (auto row = demuxer_list; *row; row++)
        if ((*row)->type == file_format) desc_ = **row;
    desc_.fill_buffer = fake_fill;
    desc_.seek = fake_seek;
    desc_.open = nullptr;
    desc_.close = nullptr;
    desc_.control = nullptr;
    demuxer_->desc = &desc_;
    demuxer_->priv.make<fake_file*>(this);
}

fake_file::~fake_file() {
    free_demuxer(demuxer_);
}
