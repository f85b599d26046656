#include "engine/subtitles/tivo/tivo_captions.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/subtitles/captions.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/tivo/xds.h"

namespace {

constexpr int COLUMNS = 44, LINES = SUB_MAX_TEXT;
constexpr size_t LONGEST_LOG = 255, MOST_WAITING_LINES = 16;
constexpr int XDS_STAYS_FOR = 120;  // pairs of bytes
constexpr int CC_row[16] = {11, -1, 1, 2, 3, 4, 12, 13, 14, 15, 5, 6, 7, 8, 9, 10};

// The order counts: below PAINT_ON letters alone do not bring up the page, and from ROLL_UP on the
// value is the number of rows that roll.
enum caption_mode { NONE = -3, TEXT = -2, POP_ON = 0, PAINT_ON = 1, ROLL_UP = 2 };  // and more rows that roll

class caption_page {
  public:
    void add_caption_pair(uint8_t first, uint8_t second);
    void add_xds_pair(uint8_t first, uint8_t second);
    void turn_xds_line();
    void clear();
    std::vector<std::string> visible() const;

    bool is_due = false;  // to be shown as it is now

  private:
    void blank(int line) { lines_[size_t(line)].assign(COLUMNS, ' '); }
    void clear_from(int line);
    void draw(char letter);
    void log(char letter);
    void flush_log();
    void place_cursor(int first, int second);
    void change_style(int code);
    void obey(int code);
    void roll_up();

    std::vector<std::string> lines_ = std::vector(LINES, std::string(COLUMNS, ' '));
    std::vector<std::string> popped_;  // the caption that is shown while the next is loaded; empty: none
    int mode_ = NONE;
    int column_ = 0, row_ = 0;  // row -1: none
    int row_offset_ = 0;        // from a row of the television to a line of the page
    int last_pair_ = 0;         // control codes are sent twice
    std::string log_;           // the text of the present caption

    xds_decoder xds_;
    std::deque<std::string> waiting_;
    int xds_shown_for_ = -1;
};

void caption_page::clear_from(int line) {
    for (; line < LINES; line++) blank(line);
}

void caption_page::clear() {
    clear_from(0);
    popped_.clear();
}

std::vector<std::string> caption_page::visible() const {
    if (mode_ != POP_ON) return lines_;
    std::vector<std::string> result = popped_;
    result.resize(LINES, std::string(COLUMNS, ' '));
    result[0] = lines_[0];
    return result;
}

// Cuts the line at the cursor before adding the letter, so what stood to the right is gone. With
// row -1, left by the end of a caption, nothing is drawn until a code sets a row.
void caption_page::draw(char letter) {
    if (mode_ == NONE || row_ == -1) return;
    const int line = std::min(row_ + row_offset_, LINES - 1), column = column_ < COLUMNS ? column_ : 0;
    if (line >= 0) (lines_[size_t(line)].erase(size_t(column)) += letter).resize(COLUMNS, ' ');
    column_ = std::min(column_ + 1, COLUMNS);
}

void caption_page::log(char letter) {
    if (log_.size() >= LONGEST_LOG) log_.clear();
    log_ += letter;
}

void caption_page::flush_log() {
    if (log_.ends_with('\n')) log_.pop_back();
    if (!log_.empty()) mp_msg(MSGT_DEMUX, MSGL_V, "CC: %s\n", log_.c_str());
    log_.clear();
    is_due = true;
}

void caption_page::place_cursor(int first, int second) {
    row_ = CC_row[(first & 7) * 2 + (second >> 5 & 1)];
    if (row_ > 0 && row_ != 11) row_offset_ = row_ <= 4 ? 6 : row_ <= 10 ? 2 : -5;
    if (!log_.empty()) log('\n');
    const int indent = second & 0x10 ? (second & 0x0F) * 2 : 0;
    for (int i = 0; i < indent; i++) log(' ');
    column_ = 1 + indent;
}

// There are no styles and no special characters here, but they take their room.
void caption_page::change_style(int code) {
    const bool special = code >= 0x30, italics = (code & 0x0E) == 0x0E;
    if (code == 0x39)
        column_ = std::min(column_ + 1, COLUMNS);
    else if (special || italics)
        draw(' ');
    if (special || italics || !(code & 0x0E)) log(' ');
}

void caption_page::roll_up() {
    const int bottom = row_ + row_offset_;
    if (bottom < -1 || bottom >= LINES) return clear_from(1);
    for (int line = std::max(bottom - mode_ + 1, 0); line < bottom; line++)
        lines_[size_t(line)] = lines_[size_t(line) + 1];
    if (bottom >= 0) blank(bottom);
}

void caption_page::obey(int code) {
    switch (code) {
        case 0x20:  // resume caption loading
            if (std::exchange(mode_, POP_ON) != POP_ON) clear_from(1);
            break;
        case 0x21:  // backspace
            column_ = std::max(column_ - 1, 0);
            break;
        case 0x25:  // roll up 2, 3 or 4 rows
        case 0x26:
        case 0x27:
            if (std::exchange(mode_, code - 0x23) == POP_ON) clear_from(1);
            popped_.clear();
            // This also replaces row -1, so letters are drawn even if no cursor code follows.
            row_ = std::max(row_, mode_);
            break;
        case 0x29:  // resume direct captioning
            mode_ = PAINT_ON;
            break;
        case 0x2A:  // text restart
            flush_log();
            [[fallthrough]];
        case 0x2B:  // resume text display
            mode_ = TEXT;
            break;
        case 0x2C:  // erase displayed memory, which is no reason to lose the caption that is being loaded
            popped_.clear();
            is_due = true;
            if (mode_ < PAINT_ON && !log_.empty()) break;
            clear_from(1);
            flush_log();
            break;
        case 0x2D:  // carriage return
            flush_log();
            column_ = 1;
            if (mode_ < ROLL_UP)
                row_ = std::min(row_ + 1, 2 * LINES);
            else
                roll_up();
            break;
        case 0x2F:  // end of caption: it is shown, and the next one is loaded on an empty page
            flush_log();
            popped_ = lines_;
            [[fallthrough]];
        case 0x2E:  // erase non-displayed memory
            clear_from(1);
            column_ = 1;
            row_ = -1;
            log_.clear();
            break;
        default:
            break;
    }
}

void caption_page::add_caption_pair(uint8_t first, uint8_t second) {
    const int pair = second << 8 | first;
    if (first & 0x60) {
        if (mode_ == NONE) return;
        for (const uint8_t letter : {first, second}) {
            if (letter <= 1) continue;
            draw(char(letter));
            log(letter == 0x0E ? '/' : char(letter));
        }
        is_due |= mode_ >= PAINT_ON;
    } else if (first & 0x10 && second >= 0x20 && pair != last_pair_) {
        if (mode_ == NONE || (row_ == -1 && !(first & 8))) log_.clear();
        const int group = first & 7;
        if (first & 8) {  // the second channel
            // Letters carry no mark of their channel, so mode NONE drops them until a code of the
            // first channel sets a mode again.
            mode_ = NONE;
            return;
        }
        if (second & 0x40)
            place_cursor(first, second);
        else if (group == 1)
            change_style(second);
        else if (group == 4 || group == 5)
            obey(second);
        else if (group == 7)
            column_ = std::min(column_ + second - 0x20, COLUMNS);
    }
    // A code works once however often it is repeated in a row: 0x14 0x2D sent twice rolls one
    // line, and it takes a different pair in between to roll another.
    last_pair_ = pair;
}

void caption_page::add_xds_pair(uint8_t first, uint8_t second) {
    for (const std::string& line : xds_.add_pair(first, second)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "XDS: %s\n", line.c_str());
        // Cut to COLUMNS because turn_xds_line() subtracts the length from it in unsigned numbers,
        // where a longer line would wrap round to a huge padding.
        if (waiting_.size() < MOST_WAITING_LINES)
            waiting_.push_back(line.substr(0, COLUMNS));
        else
            mp_msg(MSGT_DEMUX, MSGL_ERR, "XDS Buffer would have been blown\n");
    }
}

// The calls are the clock, one for each pair: a line goes up with count 0, the 120th call after
// that blanks it, and the next waiting line can follow one call later.
void caption_page::turn_xds_line() {
    if (xds_shown_for_ >= 0) {
        if (++xds_shown_for_ < XDS_STAYS_FOR) return;
        blank(0);
        xds_shown_for_ = -1;
    } else {
        if (waiting_.empty()) return;
        lines_[0] = std::string(COLUMNS - waiting_.front().size(), ' ') + waiting_.front();
        waiting_.pop_front();
        xds_shown_for_ = 0;
    }
    is_due = true;
}

caption_page page;
subtitle_t shown;

}  // namespace

void tivo_caption_bytes(std::span<const uint8_t> data) {
    if (data.size() < 3) return;
    if (data[0] == 1) subcc_notice(data[1]);
    if (!subcc_channel()) return;
    sub_justify = 1;
    if (data[0] == 1) page.add_caption_pair(data[1] & 0x7F, data[2] & 0x7F);
    if (data[0] == 2) page.add_xds_pair(data[1] & 0x7F, data[2] & 0x7F);
    page.turn_xds_line();
    if (!std::exchange(page.is_due, false)) return;
    shown.text = page.visible();
    set_osd_subtitle(&shown);
}

// Mode, cursor and waiting XDS lines are kept. The display is emptied only if it shows this page,
// so a subtitle from elsewhere stays.
void ty_clear_captions() {
    page.clear();
    if (vo_sub == &shown) set_osd_subtitle(nullptr);
}

void ty_end_captions() {
    ty_clear_captions();
    page = {};
    sub_justify = 0;
}
