#include "platform/media/library/media_probe.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

namespace {

TEST(MediaProbe, ReadsTagsOfOldFilesWithTheirAccents) {
    const QTemporaryDir folder;
    for (const auto& [title, shown] : {std::pair{"Caf\xE9", "Café"}, {"Café", "Café"}, {"Кафе", "Кафе"}}) {
        const QString path = folder.filePath("song.mp3");
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        for (int frame = 0; frame < 20; frame++) file.write(QByteArray("\xFF\xFB\x90\x64").leftJustified(417, '\0'));
        file.write(QByteArray("TAG").append(title).leftJustified(128, '\0'));
        file.close();
        EXPECT_EQ(MediaProbe(path).tag("title").toStdString(), shown);
    }
}

}  // namespace
