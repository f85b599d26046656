#include "app/playback/subtitles/subtitle_label.h"

#include <gtest/gtest.h>

#include "engine/subtitles/subtitles.h"

namespace {

ass_event_t event(int start, const std::string& text) {
    return {.Start = start, .Duration = 1000, .Text = text};
}

}  // namespace

TEST(SubtitleLabelTest, SaysWhatIsVisible) {
    EXPECT_EQ(subtitleText({}), "");
    EXPECT_EQ(subtitleText({event(1000, "A"), event(1500, "B")}), "B\nA");
    EXPECT_EQ(subtitleText({event(1000, "A"), event(1000, "{\\i1}B"), event(1000, "B")}), "A\nB");
    EXPECT_EQ(subtitleText({event(1, "A"), event(2, "{\\p1}m 0 0"), event(3, "C"), event(4, "D"), event(5, "E")}),
              "E\nD\nC");
    EXPECT_EQ(subtitleText({event(1, "Hello"), event(2, "{\\pos(9,9)}EXIT")}), "Hello\nEXIT");
    std::vector<ass_event_t> song = {event(1, "Hello")};
    for (const char* letter : {"s", "o", "n", "g"}) song.push_back(event(2, std::string("{\\move(1,2,3,4)}") + letter));
    EXPECT_EQ(subtitleText(song), "Hello") << "nobody can read it letter by letter";
    std::string longText;
    while (longText.size() < 3000) longText += "鍵";
    EXPECT_EQ(subtitleText({event(1, "{\\fnAny font}" + longText)}), QString(341, QChar(u'鍵')));
}

TEST(SubtitleLabelTest, ShowsEmojiInColourWithABorder) {
    SubtitleLabel label;
    label.setText("🎉");
    label.resize(200, label.heightForWidth(200));
    QImage image(label.size(), QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    label.render(&image, {}, {}, {});
    int coloured = 0, black = 0;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            const QColor color = image.pixelColor(x, y);
            coloured += color.alpha() == 255 && color.saturation() > 100 && color.value() > 150;
            black += color.alpha() > 150 && color.value() < 60;
        }
    }
    EXPECT_GT(coloured, 100);
    EXPECT_GT(black, 100);
}

TEST(SubtitleLabelTest, BreaksLinesEvenlyAndCutsNoLetter) {
    SubtitleLabel label;
    label.setText("Where is the key that we had yesterday evening?");
    const int line = label.heightForWidth(2000);
    EXPECT_LT(line, 50);
    EXPECT_GT(label.heightForWidth(500), 1.7 * line);
    label.resize(500, label.heightForWidth(500));
    const QImage image = label.grab().toImage();
    // Ink reaches neither side: the first line isn't full while the second has one word.
    for (int y = 0; y < image.height(); ++y) EXPECT_EQ(image.pixelColor(45, y), image.pixelColor(0, 0));
    // With less room than it needs, the text is smaller.
    label.resize(500, label.height() * 2 / 3);
    QImage low(label.size(), QImage::Format_ARGB32_Premultiplied);
    low.fill(Qt::transparent);
    label.render(&low, {}, {}, {});
    int cut = 0;
    for (int x = 0; x < low.width(); ++x) cut += low.pixelColor(x, low.height() - 1).alpha() > 200;
    EXPECT_EQ(cut, 0);
}

namespace {

QImage picture(const QString& text) {
    SubtitleLabel label;
    label.setText(text);
    label.resize(220, label.heightForWidth(220));
    return label.grab().toImage();
}

}  // namespace

TEST(SubtitleLabelTest, ReadsFromWhereItsLanguageDoes) {
    const QString fromLeft("\u200E"), fromRight("\u200F");
    for (const char* line : {"BBC كل يوم", "من BBC", "ראית את The Lord of the Rings?"})
        EXPECT_EQ(picture(line), picture(fromRight + line)) << line;
    for (const char* line : {"شكرا is thanks", "Say شكرا for thanks"})
        EXPECT_EQ(picture(line), picture(fromLeft + line)) << line;
}

TEST(SubtitleLabelTest, BreaksNoWordThatFits) {
    EXPECT_EQ(picture("Deutsch at 216"), picture("Deutsch\nat 216"));
    EXPECT_GT(picture("Donaudampfschifffahrt").height(), picture("Donau").height()) << "a longer one has to be";
}
