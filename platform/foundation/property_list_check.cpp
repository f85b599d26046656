#include "platform/foundation/property_list_check.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr int deepest = 64;

bool xmlIsSane(std::string_view text) {
    int depth = 0;
    for (size_t start; (start = text.find('<')) != text.npos;) {
        text.remove_prefix(start);
        const size_t end = text.find(text.starts_with("<!--") ? "-->" : text.starts_with("<![CDATA[") ? "]]>" : ">");
        if (end == text.npos) break;
        const std::string_view tag = text.substr(0, end);
        if (tag.starts_with("</array") || tag.starts_with("</dict")) depth = std::max(0, depth - 1);
        if ((tag.starts_with("<array") || tag.starts_with("<dict")) && !tag.ends_with('/')) ++depth;
        if (depth > deepest) return false;
        text.remove_prefix(end);
    }
    return true;
}

// Objects name their members by number; a table that the trailer points to says where each one is.
class BinaryList {
  public:
    explicit BinaryList(std::string_view bytes) : bytes_(bytes), visitsLeft_(4 * bytes.size()) {}

    bool isSane() {
        constexpr size_t trailerSize = 32;
        if (bytes_.size() < trailerSize) return false;
        const size_t trailer = bytes_.size() - trailerSize;
        offsetSize_ = number(trailer + 6, 1);
        referenceSize_ = number(trailer + 7, 1);
        table_ = number(trailer + 24, 8);
        return visit(number(trailer + 16, 8), 0);
    }

  private:
    // 0 outside the file, which the parser will refuse.
    quint64 number(quint64 at, quint64 size) const {
        if (at > bytes_.size() || size > 8) return 0;
        quint64 value = 0;
        for (const char byte : bytes_.substr(at, size)) value = value << 8 | quint8(byte);
        return value;
    }

    struct Head {
        quint64 kind, count;
        quint64 at;  // where its content begins
    };
    Head head(quint64 object) const {
        constexpr quint64 countFollows = 0xF;
        quint64 at = number(table_ + object * offsetSize_, offsetSize_);
        const quint64 marker = number(at++, 1), count = marker & 0xF;
        if (count != countFollows) return {marker >> 4, count, at};
        const quint64 size = 1u << (number(at++, 1) & 0xF);
        return {marker >> 4, size > 8 ? bytes_.size() + 1 : number(at, size), at + size};
    }

    bool visit(quint64 object, int depth) {
        // Members can be shared, so a small file can also unfold without end in breadth.
        if (depth > deepest || visitsLeft_-- == 0) return false;
        constexpr quint64 array = 0xA, set = 0xC, dictionary = 0xD;
        const auto [kind, count, at] = head(object);
        if (kind != array && kind != set && kind != dictionary) return true;
        if (count > bytes_.size()) return false;
        const quint64 keys = kind == dictionary ? count : 0;
        for (quint64 member = 0; member < count + keys; ++member) {
            const quint64 one = number(at + member * referenceSize_, referenceSize_);
            if (!visit(one, depth + 1) || (member < keys && holdsZero(one))) return false;
        }
        return true;
    }

    // Of two bytes a character. The parser measures such a key in two ways, and ends the process when they differ.
    bool holdsZero(quint64 text) const {
        constexpr quint64 wideText = 0x6;
        const auto [kind, count, at] = head(text);
        for (quint64 i = 0; kind == wideText && i < std::min<quint64>(count, bytes_.size()); ++i) {
            if (number(at + 2 * i, 2) == 0) return true;
        }
        return false;
    }

    const std::string_view bytes_;
    size_t visitsLeft_;
    quint64 offsetSize_ = 0, referenceSize_ = 0, table_ = 0;
};

}  // namespace

bool canBeParsed(QByteArrayView bytes) {
    const std::string_view all(bytes.data(), size_t(bytes.size()));
    return all.starts_with("bplist00") ? BinaryList(all).isSane() : xmlIsSane(all);
}
