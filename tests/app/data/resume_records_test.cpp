#include "app/data/resume_records.h"

#include <gtest/gtest.h>

#include <QThreadPool>

#include "app/data/library_files.h"
#include "platform/foundation/property_list.h"

namespace {

TEST(ResumeRecordsTest, CountAtOnceAndAreWrittenBeforeTheApplicationEnds) {
    PropertyList& records = PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
    records.setList({QVariantMap{{"FilePath", "/b.mkv"}, {"FilePosition", 70}, {"Key_PlayingFile_Balance", 3.0}}});
    const QString a = LibraryFiles::libraryFolder() + "/a.mkv", b = LibraryFiles::libraryFolder() + "/b.mkv";
    EXPECT_EQ(ResumeRecords::find(b)->balance, 1);
    for (const int place : {10, 20, 30}) ResumeRecords::keep(a, {.position = place, .end = 100});
    ResumeRecords::forget(b);
    EXPECT_EQ(ResumeRecords::known(a)->position, 30);
    EXPECT_EQ(ResumeRecords::find(a)->position, 30);
    EXPECT_FALSE(ResumeRecords::find(b) || ResumeRecords::known(b));
    ResumeRecords::keepBalance(a, -1);

    QThreadPool::globalInstance()->waitForDone();  // as it does
    ASSERT_EQ(records.list().size(), 1);
    EXPECT_EQ(records.list()[0].toMap()["FilePosition"], 30);
    EXPECT_EQ(ResumeRecords::find(a)->balance, -1);

    ResumeRecords::keepBalance(b, 1);
    QThreadPool::globalInstance()->waitForDone();
    ResumeRecords::read();
    EXPECT_TRUE(ResumeRecords::find(b));
    EXPECT_TRUE(ResumeRecords::known(a) && !ResumeRecords::known(b)) << "nobody has left it anywhere";
}

}  // namespace
