#include "app/network/web/media_links.h"

#include <QStringList>

#include "app/data/settings_store.h"

namespace {

// File hosts have pages that are named like their files, and files that are named like nothing. The first rule that
// fits decides; "%1" stands for the domain in the setting.
constexpr struct {
    const char* setting;
    const char* pattern;
    bool isFile;  // then the pattern may stand anywhere; that of a page is the beginning
} fileHostRules[] = {
    {"BrowserFileHostA", "https://%1/files/", false},
    {"BrowserFileHostA", "http://%1/files/", false},
    {"BrowserFileHostA", "https://%1/#!download", false},
    {"BrowserFileHostA", "http://%1/#!download", false},
    {"BrowserFileHostA", "%1/cgi-bin/rsapi.cgi?sub=download", true},
    {"BrowserFileHostB", ".%1/dl/", true},
    {"BrowserFileHostCWeb", "http://%1.com/file/", false},
    {"BrowserFileHostCWeb", "http://%1.cn/file/", false},
    {"BrowserFileHostC", ".%1.cn/download/", true},
    {"BrowserFileHostD", "http://%1/file/", false},
    {"BrowserFileHostDDownload", ".%1/dl/", true},
};

constexpr char extensions[] =
    "AA3 AAC ACM AFC AT3 AIF IFF M3U MID MP3 MPA RA WAV WMA 3G2 3GP ASF ASX AVI FLV WEBM MOV MP4 MPG RM SWF VOB WMV "
    "MKV "
    "RMVB M4V DIVX XVID WTV NSV SRT SMI ASS SSA SUB F4V";

}  // namespace

bool leadsToMedia(const QString& address) {
    for (const auto& [setting, pattern, isFile] : fileHostRules) {
        const QString domain = SettingsStore::text(setting), text = QString(pattern).arg(domain);
        if (!domain.isEmpty() && (isFile ? address.contains(text) : address.startsWith(text))) return isFile;
    }
    return QString(extensions).split(u' ').contains(address.section(u'.', -1).toUpper());
}
