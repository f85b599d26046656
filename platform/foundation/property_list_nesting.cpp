#include "platform/foundation/property_list_nesting.h"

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

    bool visit(quint64 object, int depth) {
        // Members can be shared, so a small file can also unfold without end in breadth.
        if (depth > deepest || visitsLeft_-- == 0) return false;
        constexpr quint64 array = 0xA, set = 0xC, dictionary = 0xD, countFollows = 0xF;
        quint64 at = number(table_ + object * offsetSize_, offsetSize_);
        const quint64 marker = number(at++, 1), kind = marker >> 4;
        if (kind != array && kind != set && kind != dictionary) return true;
        quint64 count = marker & 0xF;
        if (count == countFollows) {
            const quint64 size = 1u << (number(at++, 1) & 0xF);
            if (size > 8) return false;
            count = number(at, size);
            at += size;
        }
        if (count > bytes_.size()) return false;
        if (kind == dictionary) count *= 2;
        for (quint64 member = 0; member < count; ++member) {
            if (!visit(number(at + member * referenceSize_, referenceSize_), depth + 1)) return false;
        }
        return true;
    }

    const std::string_view bytes_;
    size_t visitsLeft_;
    quint64 offsetSize_ = 0, referenceSize_ = 0, table_ = 0;
};

}  // namespace

bool hasSaneNesting(QByteArrayView bytes) {
    const std::string_view all(bytes.data(), size_t(bytes.size()));
    return all.starts_with("bplist00") ? BinaryList(all).isSane() : xmlIsSane(all);
}
