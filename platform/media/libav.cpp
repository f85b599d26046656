#include "platform/media/libav.h"

#include <algorithm>
#include <string_view>

#include "platform/decoding/list_formats.h"

libav::Input libav::openFile(const std::string& path, AVFormatContext* input) {
    static const std::string formats = [] {
        std::string all;
        void* position = nullptr;
        while (const AVInputFormat* format = av_demuxer_iterate(&position))
            if (!std::ranges::count(listFormats, std::string_view(format->name)))
                all += format->name + std::string(",");
        return all;
    }();
    AVDictionary* options = nullptr;
    av_dict_set(&options, "format_whitelist", formats.c_str(), 0);
    const int result = avformat_open_input(&input, ("file:" + path).c_str(), nullptr, &options);
    av_dict_free(&options);
    return Input(result < 0 ? nullptr : input);
}
