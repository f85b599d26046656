#include "platform/text/charset.h"

#include <gtest/gtest.h>
#include <iconv.h>

namespace {

std::string converted(std::string text, const char* from, const char* to) {
    const iconv_t converter = iconv_open(to, from);
    std::string result(4 * text.size() + 4, '\0');
    char *in = text.data(), *out = result.data();
    size_t left = text.size(), room = result.size();
    EXPECT_EQ(iconv(converter, &in, &left, &out, &room), 0u) << text << " in " << to;
    iconv(converter, nullptr, nullptr, &out, &room);
    iconv_close(converter);
    result.resize(result.size() - room);
    return result;
}

constexpr struct {
    const char* charset;
    const char* text;
} samples[] = {
    // Names and tags
    {"CP1252", "El Niño.mkv"},
    {"CP1252", "It’s Alive.mp4"},
    {"CP1252", "Amélie Poulain"},
    {"CP1252", "Die Blechtrommel - Günter Grass"},
    {"CP1250", "Želary.avi"},
    {"CP1250", "Człowiek z marmuru - Część 2.avi"},
    {"CP1251", "Мумий Тролль"},
    {"KOI8-R", "Кино - Группа крови.mp3"},
    {"CP866", "Бриллиантовая рука.avi"},
    {"CP1253", "Ποτέ την Κυριακή.avi"},
    {"CP1254", "Barış Manço - Dağlar Dağlar"},
    {"CP1255", "ואלס עם באשיר.avi"},
    {"CP1256", "باب الحديد.avi"},
    {"CP874", "ต้มยำกุ้ง.avi"},
    {"CP949", "올드보이.avi"},
    {"CP932", "千と千尋の神隠し.avi"},
    {"GB18030", "霸王别姬.avi"},
    {"BIG5", "臥虎藏龍.avi"},
    {"CP850", "Señora Müller.txt"},
    // Subtitles
    {"CP1252", "Where is the jalapeño?\nI don't know.\nIt’s naïve…"},
    {"CP1252", "He paid £20 for it.\nThat was all."},
    {"CP1252", "Waar is de sleutel?\nIk heb één idee.\nZoë weet het."},
    {"CP1252", "Ora è tardi.\nPerché non vieni?\nNon lo so."},
    {"ISO-8859-15", "Ma sœur est là.\nElle a un cœur d'or."},
    {"CP1250", "Hol van a kulcs?\nEgész éjjel őt vártam.\nMenjünk haza, jó?"},
    {"ISO-8859-2", "Gdzie jest klucz?\nCzekałem na ciebie całą noc.\nChodźmy już."},
    {"CP1250", "Unde este cheia?\nTe-am aşteptat toată noaptea.\nHai să mergem acasă."},
    {"CP1254", "Anahtar nerede?\nBütün gece seni bekledim.\nŞimdi gidiyorum, ışığı söndür."},
    {"CP1257", "Kur yra raktas?\nLaukiau tavęs visą naktį.\nEikime namo."},
    {"CP1257", "Kur ir atslēga?\nEs tevi gaidīju visu nakti.\nEjam mājās."},
    {"CP1258", "Chìa khóa ở đâu?\nTôi đã chờ anh cả đêm."},
    {"EUC-JP", "鍵はどこですか？\n一晩中待っていました。"},
    {"ISO-2022-JP", "鍵はどこですか？\n一晩中待っていました。"},
    {"UTF-16LE", "Where is the key?\nWo ist der Schlüssel?"},
    {"UTF-8", "Где ключ?"},
};

}  // namespace

TEST(CharsetTest, IsGuessedFromAFewWords) {
    for (const auto& [charset, text] : samples) {
        const std::string bytes = converted(text, "UTF-8", charset);
        const CharsetGuess guess = guessCharset(bytes);
        EXPECT_EQ(converted(bytes, guess.charset.c_str(), "UTF-8"), text)
            << charset << ", read as " << guess.charset << guess.sure;
    }
}

TEST(CharsetTest, IsOnlySureWhenNothingElseMakesWords) {
    EXPECT_TRUE(guessCharset(converted("Ирония судьбы.avi\nМосква слезам не верит.avi", "UTF-8", "CP1251")).sure);
    EXPECT_TRUE(guessCharset("Plain.avi").sure);
    EXPECT_FALSE(guessCharset("Zo\xEB.avi").sure) << "in Lithuanian it ends otherwise";
    EXPECT_FALSE(guessCharset("\xFF.avi").sure);
}

TEST(CharsetTest, ADamagedLetterLeavesTheOthersAsTheyAre) {
    for (const char* text :
         {"Привет, как дела?\nby J\xF6rg", "Schöne Mädchen\nby J\xF6rg", "Élodie est là, Zoë aussi\xC3"})
        EXPECT_EQ(guessCharset(text).charset, "UTF-8") << text;
    EXPECT_FALSE(guessCharset("Очень длинное имя\xD0").sure) << "a name that was cut isn't to be renamed for good";
    EXPECT_EQ(guessCharset("\xB5\xD2\xBA\xD9\xA1").charset, "CP874") << "which happens to look like it";
}
