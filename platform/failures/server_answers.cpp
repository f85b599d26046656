#include "platform/failures/server_answers.h"

#include <algorithm>
#include <string>

namespace {

std::string lowerCase(std::string_view text) {
    std::string lower(text);
    for (char& c : lower) c = c >= 'A' && c <= 'Z' ? char(c + 32) : c;
    return lower;
}

void skipBlanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}

// Takes away "<word" and the blanks behind it.
bool skipTag(std::string_view& text, std::string_view word) {
    if (!text.starts_with(word)) return false;
    text.remove_prefix(word.size());
    skipBlanks(text);
    return true;
}

bool has(std::string_view text, std::initializer_list<const char*> words) {
    return std::ranges::any_of(words, [&](const char* word) { return text.find(word) != text.npos; });
}

}  // namespace

bool isWebPage(std::string_view start, bool isCalledOne) {
    const std::string lower = lowerCase(start.substr(0, 1000));
    std::string_view text = lower;
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    skipBlanks(text);
    if (text.starts_with("<?xml")) {
        text.remove_prefix(std::min(text.find('>'), text.size() - 1) + 1);
        skipBlanks(text);
    }
    if (!skipTag(text, "<!doctype") && !skipTag(text, "<")) return false;
    const std::string_view tag = text.substr(0, text.find_first_not_of("abcdefghijklmnopqrstuvwxyz"));
    const auto isOneOf = [&](std::initializer_list<std::string_view> tags) {
        return std::ranges::find(tags, tag) != tags.end();
    };
    return isCalledOne ? !isOneOf({"asx", "mpd", "playlist", "sami", "smil", "tt", "window"})
                       : isOneOf({"html", "head", "body", "script", "meta"});
}

FailureCode whyFtpRefuses(std::string_view reply) {
    const std::string lower = lowerCase(reply);
    if (has(lower, {"ssl", "tls", "encrypt", "auth "})) return FailureCode::ftpEncrypted;
    const bool isCrowded = has(lower, {"too many", "maximum"}) && !has(lower, {"attempt"});
    return isCrowded || lower.starts_with("421") ? FailureCode::serverBusy : FailureCode::wrongLogin;
}
