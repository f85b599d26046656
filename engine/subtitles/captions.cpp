#include "engine/subtitles/captions.h"

#include <optional>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/osd/osd.h"

namespace {

constexpr int longest_row = 63;

constexpr struct {
    int code;
    const char* letter;
} unlike_ascii[] = {{0x2A, "á"}, {0x5C, "é"}, {0x5E, "í"}, {0x5F, "ó"}, {0x60, "ú"},
                    {0x7B, "ç"}, {0x7C, "÷"}, {0x7D, "Ñ"}, {0x7E, "ñ"}, {0x7F, "¤"}};
// These need a code of two bytes, from 0x1130 on.
constexpr const char* special_letters[16] = {"®", "°", "½", "¿", "™", "¢", "£", "♪",
                                             "à", " ", "è", "â", "ê", "î", "ô", "û"};

enum command {
    POP_ON = 0x20,
    BACKSPACE,
    ROLL_UP_2 = 0x25,
    ROLL_UP_3,
    ROLL_UP_4,
    PAINT_ON = 0x29,
    ERASE_SHOWN = 0x2C,
    CARRIAGE_RETURN,
    ERASE_HIDDEN,
    END_OF_CAPTION
};

class caption_decoder {
  public:
    void take(int wanted_channel, int c1, int c2) {
        const bool is_command = !(c1 & 0x60) && c1 & 0x10;
        if (is_command) channel_ = c1 >> 3 & 1;
        if ((is_command || c1 & 0x60) && channel_ != wanted_channel) return;
        const bool is_repeated = std::exchange(last_code_, c1 << 8 | c2) == (c1 << 8 | c2);  // commands come twice
        if (c1 & 0x60) {
            append(letter_of(c1));
            if (c2 & 0x60) append(letter_of(c2));
        } else if (is_command && !is_repeated) {
            if (c2 & 0x40)
                break_line();  // it names a row and a column
            else if ((c1 & ~9) == 0x14)
                run(c2);
            else if ((c1 & ~8) == 0x11 && c2 & 0x20)
                append_special(c2);
        }
    }

    void hide() {
        if (vo_sub == &front_ || vo_sub == &back_) set_osd_subtitle(nullptr);
    }

  private:
    void run(int command) {
        switch (command) {
            case 0:
            case POP_ON:
                if (std::exchange(rolling_rows_, 0)) swap_buffers();  // what has rolled up stays while the next is made
                break;
            case BACKSPACE:
                if (back_.text.empty() || back_.text.back().empty()) break;
                back_.text.back().resize(cut_at_character(back_.text.back(), back_.text.back().size() - 1).size());
                cursor_--;
                break;
            case ROLL_UP_2:
            case ROLL_UP_3:
            case ROLL_UP_4:
            case PAINT_ON:  // is written on the screen too, and has four rows at most
                if (!rolling_rows_) back_ = {};
                rolling_rows_ = command == PAINT_ON ? 4 : size_t(command - ROLL_UP_2 + 2);
                break;
            case ERASE_SHOWN:
                hide();
                front_ = {};
                if (rolling_rows_) back_ = {};
                break;
            case CARRIAGE_RETURN:
                break_line();
                break;
            case ERASE_HIDDEN:
                if (!rolling_rows_) back_ = {};
                break;
            case END_OF_CAPTION:
                swap_buffers();
                set_osd_subtitle(&front_);
                subtitles_shown += !front_.text.empty();
                break;
        }
    }

    void swap_buffers() {
        front_ = std::exchange(back_, {});
        if (vo_sub == &back_) set_osd_subtitle(&front_);
    }

    void break_line() {
        std::vector<std::string>& lines = back_.text;
        if (lines.empty() || lines.back().empty() || lines.size() >= SUB_MAX_TEXT) return;
        lines.emplace_back();
        cursor_ = 0;
        if (!rolling_rows_) return;
        while (lines.size() > rolling_rows_) lines.erase(lines.begin());
        set_osd_subtitle(&back_);
    }

    static std::string letter_of(int code) {
        for (const auto& special : unlike_ascii)
            if (special.code == code) return special.letter;
        return std::string(1, char(code));
    }

    void append_special(int code) {
        if (code & 0x10)
            append(special_letters[code & 15]);
        else if (!back_.text.empty() && !back_.text.back().empty())
            append(" ");  // a change of colour stands where a blank would
    }

    void append(const std::string& letter) {
        if (back_.text.empty()) {
            back_.text.emplace_back();
            cursor_ = 0;
        }
        if (cursor_ == longest_row) {
            mp_msg(MSGT_SUBREADER, MSGL_V, "CC: append_char() reached CC_MAX_LINE_LENGTH!\n");
            return;
        }
        back_.text.back() += letter;
        cursor_++;
        if (!rolling_rows_) return;
        set_osd_subtitle(&back_);
        subtitles_shown += cursor_ == 1;
    }

    subtitle_t front_, back_;  // the one shown, and the one that is written; lines that roll up are shown as they come
    int cursor_ = 0;
    size_t rolling_rows_ = 0;  // 0: whole captions pop up
    int channel_ = -1;
    int last_code_ = 0;
};

caption_decoder& decoder = *new caption_decoder;  // the engine's thread may outlive the end of main()
std::optional<int> selected_channel;
bool announced;
bool comes_from_reader;  // then the video decoder finds the same captions once more

void take_pair(int field, int first, int second) {
    if (field == 0) subcc_notice(first);
    const int channel = subcc_channel();
    if (channel && field == ((channel - 1) >> 1 & 1)) decoder.take((channel - 1) & 1, first & 0x7F, second & 0x7F);
}

template <class Take>
void for_each_a53_pair(std::span<const uint8_t> data, Take take) {
    constexpr int valid = 4, of_digital_captions = 2;
    for (; data.size() >= 3; data = data.subspan(3))
        if ((data[0] & (valid | of_digital_captions)) == valid) take(data[0] & 1, data[1], data[2]);
}

}  // namespace

void subcc_process_data(std::span<const uint8_t> data) {
    comes_from_reader = true;
    int field = 1;
    for (; data.size() >= 3; data = data.subspan(3)) {
        if (data[0] >= 0xFE)
            take_pair(field ^= 1, data[1], data[2]);
        else if (data[0] == 1)
            field = data[2] >> 7;
        else if (data[0])
            mp_msg(MSGT_SUBREADER, MSGL_V, "Unknown CC encoding: %x\n", data[0]);
    }
}

void subcc_process_a53(std::span<const uint8_t> data) {
    if (!comes_from_reader) for_each_a53_pair(data, take_pair);
}

void subcc_process_packet(std::span<const uint8_t> data) {
    for_each_a53_pair(data, [](int field, int first, int second) {
        if (field == 0) decoder.take(0, first & 0x7F, second & 0x7F);
    });
}

void subcc_select(int channel) {
    selected_channel = channel;
    subcc_reset();
}

int subcc_channel() {
    return selected_channel.value_or(captions_channel);
}

void subcc_reset() {
    decoder.hide();
    decoder = {};
}

void subcc_close() {
    subcc_reset();
    selected_channel.reset();
    announced = comes_from_reader = false;
}

void subcc_notice(int first_byte) {
    const bool is_command = (first_byte & 0x76) == 0x14;  // many films carry nothing but padding
    if (is_command) subcc_announce();
}

void subcc_announce() {
    if (!std::exchange(announced, true)) addSubTrack(captions_track_id, "CC");
}

bool subcc_announced() {
    return announced;
}
