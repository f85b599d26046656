#include "platform/foundation/address.h"

#include <gtest/gtest.h>

TEST(AddressTest, LosesItsPasswordAndNothingElse) {
    const std::pair<const char*, const char*> cases[] = {
        {"ftp://me:word@host:21/a:b@c d%20.mkv", "ftp://me@host:21/a:b@c d%20.mkv"},
        {"FTP://me:1234@[::1]/a", "FTP://me@[::1]/a"},
        {"smb://me@work:w@r:d@host/a", "smb://me@work@host/a"},
        {"ftp://me:a/b?c#d@host/a", "ftp://me@host/a"},
        {"http://:word@host?to=a@b", "http://@host?to=a@b"},
        {"vesmira://rtsp://me:word@host", "vesmira://rtsp://me@host"},
    };
    for (const auto& [given, wanted] : cases) EXPECT_EQ(withoutPassword(given).toStdString(), wanted);
    for (const char* same : {"ftp://me@host:21/a@b", "http://host:80/a@b", "http://host?a=b:c@d", "http://[::1]/a@b",
                             "ftp://me@[::1]:21/a@b", "/films/ftp://a:b@c", "file:///a:b@c", ""})
        EXPECT_EQ(withoutPassword(same).toStdString(), same);
}
