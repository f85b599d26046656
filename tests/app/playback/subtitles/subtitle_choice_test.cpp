// Whose a subtitle file is, which are offered, and which tracks a film begins with: for somebody who reads German and,
// less well, English.
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QLocale>
#include <QTemporaryDir>
#include <QUrl>

#include "app/data/file_kinds.h"
#include "app/data/ui_state.h"
#include "app/playback/remote_file.h"
#include "app/playback/series_tracks.h"
#include "app/playback/subtitles/subtitle_files.h"

namespace {

[[maybe_unused]] const bool readsGerman = [] {
    QLocale::setDefault(QLocale::German);
    return qputenv("LANGUAGE", "de:en");
}();

struct FileCase {
    QString film, beside;
    QString offered;  // in this order; a star is before the one to read
};

const FileCase fileCases[] = {
    // The sequel's, whether the sequel is there or not
    {"Gladiator.mkv", "Gladiator II.mkv, Gladiator II.en.srt, Gladiator II.srt, Gladiator 2.srt", ""},
    {"Gladiator.mkv", "Gladiator II.en.srt, Gladiator.II.en.srt, Gladiator It.srt, Gladiators.srt, Gladiator.1992.srt",
     ""},
    {"Gladiator II.mkv", "Gladiator.mkv, Gladiator.de.srt, Gladiator II.en.srt", "*Gladiator II.en.srt"},
    {"Film.mkv", "Film.fr.mkv, Film.e.mkv, Film.fr.srt, Film.en.srt", "*Film.en.srt"},
    // None hides another
    {"Film.mkv", "Film.srt, Film.fr.srt, Film.txt, Film.sub, Film.idx", "*Film.srt, Film.fr.srt, Film.sub, Film.txt"},
    {"Film.mkv", "Film.srt, Film.fr.srt, Film.de.srt", "Film.srt, *Film.de.srt, Film.fr.srt"},
    {"Film.mkv", "Film.en.sdh.srt, Film.de.forced.srt, Film.en.2.srt, Film.en.srt, Film.en.hi.ass",
     "*Film.en.srt, Film.en.2.srt, Film.de.forced.srt, Film.en.hi.ass, Film.en.sdh.srt"},
    {"Film.mkv", "Film.hi.srt, Film.fr.srt", "*Film.fr.srt, Film.hi.srt"},
    // However it is written
    {"FILM.2019.1080p.MKV", "Film.2019.1080p.DE.SRT, Film.2019.srt, Film.2021.1080p.de.srt", "*Film.2019.1080p.DE.SRT"},
    {"[Abc] Film [1080p].mkv", "[Abc] Film [1080p] (German).ass, [Abc] Film [1080p][en].srt",
     "*[Abc] Film [1080p] (German).ass, [Abc] Film [1080p][en].srt"},
    {"Caf\u00e9 #1.mkv", "Cafe\u0301 #1.srt", "*Cafe\u0301 #1.srt"},
    {"Film.mkv", "Film.chs.srt, Film.zh-Hant.srt, Film_por.srt, Film.pt-BR.srt, Film - Deutsch.srt, Film Español.srt",
     "*Film - Deutsch.srt, Film Español.srt, Film.chs.srt, Film.pt-BR.srt, Film.zh-Hant.srt, Film_por.srt"},
    {"Film.mkv", "Film.简体&英文.srt, Film.中英双语.srt, Film.Portuguese (Brazil).srt, Film.Español (España).srt",
     "*Film.Español (España).srt, Film.Portuguese (Brazil).srt, Film.中英双语.srt, Film.简体&英文.srt"},
    {"Film.mkv", "Film.mkv.srt, Film.mkv.fr.srt, Film.utf8.srt, Film.avi.srt, Film.mkv 2.srt",
     "*Film.mkv.srt, Film.mkv.fr.srt, Film.utf8.srt"},
    {"Film.mkv", "Film.en-orig.srt, Film.en-GB-j3PyPqV-e1s.srt, Film.iw.srt",
     "Film.en-GB-j3PyPqV-e1s.srt, *Film.en-orig.srt, Film.iw.srt"},
    {"Film.mkv", "Film.JPSC.srt, Film.ja.tv.srt, Film.tc.ass", "*Film.ja.tv.srt, Film.JPSC.srt, Film.tc.ass"},
    {"Film.mkv", "Film.Espanol.srt, Film.Turkce.srt, Film.ptbr.srt, Film.gr.srt, Film.ua.srt",
     "*Film.Espanol.srt, Film.gr.srt, Film.ptbr.srt, Film.Turkce.srt, Film.ua.srt"},
    {"The.mkv", "The Brazil Job.srt, The.Brazil.srt, The French Guiana.srt, The 中.srt, The.英雄.srt", ""},
    {"S01E02.mkv", "S01E01.mkv, S01E01.de.srt, S01E02.en.srt, S01E03.de.srt", "*S01E02.en.srt"},
};

QString marked(const QList<FilmSubtitle>& files, const TrackChoice& choice = {}) {
    QStringList names;
    for (const FilmSubtitle& one : files) names << QUrl::fromPercentEncoding(one.file.section('/', -1).toUtf8());
    if (!names.isEmpty()) names[choice.fileAmong(files)].prepend('*');
    return names.join(", ");
}

// Tracks as the players name them, with a star before the one that is selected. A dash has no name, and what follows a
// tilde is of a set of pictures beside the film.
PlayerTracks tracks(const QString& sounds, const QString& subtitles = {}) {
    PlayerTracks tracks;
    int id = 0;
    for (QString name : sounds.split(", ", Qt::SkipEmptyParts)) {
        if (name.startsWith('*')) tracks.selectedAudioID = id;
        tracks.addAudioTrack(id++, name.remove('*'));
    }
    for (QString name : subtitles.split(", ", Qt::SkipEmptyParts)) {
        const bool isSelected = name.startsWith('*'), isFile = name.endsWith("srt"), isDrawn = name.contains('~');
        name.remove('*').remove('~');
        const int number = id++ + (isFile ? PlayerTracks::firstFile : isDrawn ? PlayerTracks::firstDrawn : 0);
        isFile ? tracks.addTextSubTrack(number, name) : tracks.addSubTrack(number, name == "-" ? QString() : name);
        if (isSelected) tracks.selectedSubID = number;
    }
    return tracks;
}

QString chosen(const TrackChoice& choice, PlayerTracks tracks, const QString& film) {
    tracks.select(TrackKind::audio, choice.trackIn(TrackKind::audio, tracks, film));
    tracks.select(TrackKind::subtitles, choice.trackIn(TrackKind::subtitles, tracks, film));
    return tracks.nameOf(TrackKind::audio, tracks.selectedAudioID) + " / " +
           tracks.nameOf(TrackKind::subtitles, tracks.selectedSubID);
}

}  // namespace

TEST(SubtitleChoice, GivesEachFilmItsOwnFiles) {
    for (const auto& [film, beside, offered] : fileCases) {
        const QTemporaryDir folder;
        QStringList listed, films, names = beside.split(", ");
        for (const QString& name : names << film) {
            QFile(folder.filePath(name)).open(QIODevice::WriteOnly);
            const QString address = "smb://nas/Films/" + QUrl::toPercentEncoding(name);
            (FileKinds::isSubtitleName(name) ? listed : films) << address;
        }
        EXPECT_EQ(marked(subtitlesBeside(folder.filePath(film))), offered) << "beside " << film.toStdString();
        const QString address = "smb://ann:secret@nas/Films/" + QUrl::toPercentEncoding(film);
        EXPECT_EQ(marked(subtitlesOf(address, films, listed)), offered) << "on a server, for " << film.toStdString();
    }
}

// The names of old FTP servers aren't UTF-8.
TEST(SubtitleChoice, TellsNamesInOldAlphabetsApart) {
    const QString folder = "ftp://nas/Caf%C3%A9/", peace = folder + "%CC%E8%F0", cat = folder + "%CA%EE%F2";
    const QStringList films{peace + ".mkv", cat + ".mkv"}, files{peace + ".srt", cat + ".en.srt"};
    for (const int i : {0, 1}) {
        const QList<FilmSubtitle> found = subtitlesOf(films[i], films, files);
        ASSERT_EQ(found.size(), 1);
        EXPECT_EQ(found[0].file, files[i]);
        // When it has come, only its own name is known.
        const auto label = subtitleLabel(films[i], remoteFileName(files[i]));
        EXPECT_TRUE(label && label->language == found[0].label.language) << i;
    }
}

TEST(SubtitleChoice, OffersFullTracksFirst) {
    PlayerTracks offered = tracks("", "Forced [ger], SDH [ger], ger, Film.en.sdh.srt, Film.en.srt");
    offered.addTextSubTrack(PlayerTracks::unreadable, "Film.srt");
    offered.addSubTrack(9, "fre");
    QStringList names;
    for (qsizetype i = 1; i < offered.subtitleTracks.size(); i += 2) names << offered.subtitleTracks[i];
    EXPECT_EQ(names.join(", "),
              "Disabled, German, French, Forced (German), SDH (German), Film.en.srt, Film.srt, Film.en.sdh.srt");

    PlayerTracks asTheyCome;
    for (const int id : {1, 0, 2}) asTheyCome.addSubTrack(id, {});
    EXPECT_EQ(asTheyCome.subtitleTracks.join(' '), "-1 Disabled 0 0 1 1 2 2");
}

TEST(SubtitleChoice, BeginsInALanguageThatIsUnderstood) {
    const struct {
        const char *sounds, *subtitles, *begins;
    } cases[] = {
        {"*eng, fre, ger", "", "German / "},
        {"*jpn, eng", "fre, eng, ger", "English / German"},
        {"*jpn, fre", "*fre, eng", "Japanese / English"},
        {"*fre, jpn", "*jpn", "French / Japanese"},
        {"*fre, Kommentar [ger]", "Forced [ger], SDH [ger], ger", "French / German"},
        {"Kommentar [ger], *ger", "ger, fre", "German / Disabled"},
        {"*ger, eng", "*Forced [ger], ger", "German / Forced (German)"},
        {"*ger", "ger, Forced [fre], Forced [ger]", "German / Forced (German)"},
        {"*eng, ger", "*eng, ger", "German / Disabled"},  // they belong to the other sound
        {"*und", "eng", "und / English"},
        {"*ger", "ger, Film.fr.srt", "German / Film.fr.srt"},  // somebody has put it there
        {"*fre", "ger, Film.srt", "French / Film.srt"},
        {"*fre", "ger, Film.fr.srt", "French / German"},
        {"*ger", "*~fre, ~eng", "German / English"},
        {"*ger", "fre, ~ita, *~fre", "German / French 2"},
        {"*ger", "~ger, Film.srt", "German / Film.srt"},
        {"*fre", "French (CA), English (UK)", "French / English (UK)"},
        {"*fre", "French (CA), English (HI)", "French / English (HI)"},  // not in Hindi
        {"*fre", "SDH [de-AT], de-AT", "French / German AT"},
        {"*fre", "DE SDH (German), DE (German)", "French / DE (German)"},
    };
    for (const auto& [sounds, subtitles, begins] : cases)
        EXPECT_EQ(chosen({}, tracks(sounds, subtitles), "/Films/Film.mkv"), begins) << sounds << " / " << subtitles;
}

// From one episode to the next.
TEST(SubtitleChoice, FindsTheSameTrackAgain) {
    const struct {
        const char *sounds, *subtitles, *nextSounds, *nextSubtitles, *begins;
    } cases[] = {
        {"ger, *eng", "ger, *eng", "*ger, fre, eng", "fre, *ger, eng", "English / English"},
        {"ger, *Commentary [eng]", "eng, *eng", "*ger, eng, Commentary [eng]", "eng, eng, eng",
         "Commentary (English) / English 2"},
        {"ger, *eng", "eng, *Forced [eng]", "*ger, Commentary [eng]", "eng, ger", "German / Disabled"},
        {"ger, *Commentary [eng]", "*eng", "*ger, eng", "Forced [eng], SDH [eng]", "English / SDH (English)"},
        {"", "*por, pt-BR", "", "pt-BR, por", "/ Portuguese"},
        {"", "por, *pt-BR", "", "por", "/ Portuguese"},
        {"", "por, *pt-BR", "", "por, pt-BR", "/ Portuguese BR"},
        {"", "pt-BR, *pt-BR", "", "por, pt-BR, pt-BR", "/ Portuguese BR 2"},
        {"", "*sr-Cyrl", "", "sr-Latn, sr-Cyrl", "/ Serbian Cyrl"},
        {"", "Portuguese (Brazil), *Portuguese (Portugal)", "",
         "Portuguese (Brazil) [por], Portuguese (Portugal) [por]", "/ Portuguese (Portugal)"},
        {"", "*Spanish (Latin America)", "", "es-ES, spa, es-MX", "/ Spanish MX"},
        {"", "Japanese (TV), *Japanese (BD)", "", "Japanese (TV), Japanese (BD)", "/ Japanese (BD)"},
        {"", "ger, 1.de.srt, *1.en.srt", "", "ger, 2.de.srt, 2.en.sdh.srt, 2.en.srt", "/ 2.en.srt"},
        {"", "ger, *1.en.srt", "", "ger, eng", "/ English"},
        {"", "*eng, 1.en.srt", "", "2.en.srt, eng", "/ English"},
        {"Surround, *Stereo", "ger", "*Surround, Mono, Stereo", "ger", "Stereo / Disabled"},
        {"", "-, *-", "ger, fre", "-, -", "German / 3"},  // by its place
    };
    for (const auto& [sounds, subtitles, nextSounds, nextSubtitles, begins] : cases) {
        TrackChoice choice;
        for (const TrackKind kind : {TrackKind::audio, TrackKind::subtitles})
            if (!tracks(sounds, subtitles).of(kind).isEmpty()) choice.take(kind, tracks(sounds, subtitles), "/1.mkv");
        EXPECT_EQ(chosen(choice, tracks(nextSounds, nextSubtitles), "/2.mkv").trimmed(), begins)
            << nextSounds << " / " << nextSubtitles;
    }
    // As earlier versions stored them
    const PlayerTracks next = tracks("*eng, Director [ger], Commentary [ger]", "ger, 2.en.srt, 2.fr.srt");
    EXPECT_EQ(chosen({"Commentary (German)", "file:French"}, next, "/2.mkv"), "Commentary (German) / 2.fr.srt");
    EXPECT_EQ(chosen({"English", "none:"}, next, "/2.mkv"), "English / Disabled");
}

TEST(SubtitleChoice, HoldsForASeries) {
    const auto isKept = [](const QString& film, const QString& next) {
        SeriesTracks::keep(film, {"[fr]", film});
        return SeriesTracks::of(next).subtitles == film;
    };
    const struct {
        const char *film, *next;
    } alike[] =
        {
            {"/S/Abc S01E02 The End.mkv", "/S/abc.s02e11.mp4"},
            {"/S/Abc 1x02.mkv", "/S/Abc 1x03 - 7.mkv"},
            {"/S/24 - 1x01.mkv", "/S/24 - 1x02.mkv"},
            {"/S/01 - Pilot.mkv", "/S/02 - More.mkv"},
            {"/S/Film.mkv", "/S/Film 2.mkv"},
            {"smb://ann@nas/S/A%20b%201.mkv", "smb://nas/S/A b 2.mkv"},
        },
      others[] = {
          {"/S/1999 - Alpha.mkv", "/S/2001 - Beta.mkv"},        {"/S/Abc S01E02.mkv", "/S/Abd S01E02.mkv"},
          {"/S/Abc S01E02.mkv", "/T/Abc S01E02.mkv"},           {"/S/Alpha.2019.1080p.mkv", "/S/Alpha.2020.1080p.mkv"},
          {"smb://nas/S/Abc 1.mkv", "smb://other/S/Abc 1.mkv"},
      };
    for (const auto& [film, next] : alike) EXPECT_TRUE(isKept(film, next)) << film << ", " << next;
    for (const auto& [film, next] : others) EXPECT_FALSE(isKept(film, next)) << film << ", " << next;
    EXPECT_EQ(SeriesTracks::of("/S/Abc S03E01.mkv").subtitles, "/S/Abc S01E02.mkv") << "still, beside all others";

    uiState().setValues(
        {{"ChosenInFolderKey", "/Old"}, {"ChosenSoundKey", "German"}, {"ChosenSubtitlesKey", "none:A "}});
    EXPECT_EQ(SeriesTracks::of("/Old/A 2.mkv").subtitles, "none:A ");
    EXPECT_EQ(SeriesTracks::of("/Old/B 2.mkv").sound, "German");
    EXPECT_EQ(SeriesTracks::of("/Old/B 2.mkv").subtitles, "");
}
