#include <QDesktopServices>

#include "app/network/dropbox/dropbox_accounts.h"
#include "app/network/dropbox/dropbox_folder.h"
#include "app/network/servers/server_lists.h"
#include "tests/app/network/served_folder_test_screen.h"

// Stands for the desktop's web browser and its user, who agrees.
class AgreeingBrowser : public QObject {
    Q_OBJECT
  public:
    AgreeingBrowser() { QDesktopServices::setUrlHandler("http", this, "open"); }
    ~AgreeingBrowser() override { QDesktopServices::unsetUrlHandler("http"); }
    Q_INVOKABLE void open(const QUrl& page) { code = HttpClient::ask({page}, {}).body; }

    QString code;
};

namespace {

class DropboxTest : public ServedFolderTestScreen {
  protected:
    DropboxTest() : ServedFolderTestScreen("dropbox") {}
    void SetUp() override {
        ServedFolderTestScreen::SetUp();
        SettingsStore::set("DropboxServer", QString("http://127.0.0.1:%1").arg(server.port()));
        SettingsStore::set("DropboxAppKey", "key");
        openSources();
    }
    void openEditor() {
        tap(sources->navigationController()->view(), "Add");
        tapRow(sheet()->findChild<TableView*>(), "Dropbox");
    }
    void signIn(const QString& mistake = {}) {
        tapRow(sheet()->findChildren<TableView*>().last(), "Sign In");
        ASSERT_TRUE(alert());
        type(alert(), webBrowser.code + mistake);
        tap(alert(), "Connect");
        ASSERT_TRUE(waitFor([] { return alert() || touch::button(sheet(), "Save")->isEnabled(); }));
    }

    AgreeingBrowser webBrowser;
};

TEST_F(DropboxTest, AnAccountIsLinkedBrowsedDownloadedFromAndUnlinked) {
    for (const char* name : {"b", "A", "Ep10", "Ep2"}) serve(name, "text");
    serve("Я/\"🎬\".avi", film);
    openEditor();
    signIn("x");
    EXPECT_EQ(closeAlert(), "Warning | Dropbox doesn't accept this code.");
    signIn();
    tap(sheet(), "Save");
    EXPECT_EQ(ServerLists::saved().value(0), (ServerRecord{"DROPBOX", "", "4711", "", "Anna Berg"}));

    tapRow(sources->table(), "Dropbox");
    ASSERT_EQ(listing(), "File Listing Successful: Я, A, b, Ep2, Ep10, film.avi");
    tapRow(browser()->table(), "Я");
    ASSERT_EQ(listing(), "File Listing Successful: \"🎬\".avi");
    tap(row(browser()->table(), "\"🎬\".avi"), "Download");
    EXPECT_EQ(outcome(), "whole");
    EXPECT_FALSE(stores().contains("geheim"));

    openEditor();
    signIn();
    EXPECT_EQ(closeAlert(), "Warning | This account has been added.");
    EXPECT_FALSE(touch::button(sheet(), "Save")->isEnabled());
    screens().dismiss();

    const DropboxFolder top("4711", "/");
    serve("short.avi", "new");
    const struct {
        const char* path;
        qint64 formerSize;
        int age;  // in seconds
        const char* outcome;
    } resumed[] = {
        {"/film.avi", film.size(), 0, "begun and the rest"},
        {"/film.avi", film.size(), 1'000'000'000, "whole"},  // it has changed since
        {"/film.avi", 5000, 0, "whole"},
        {"/short.avi", 5000, 0, "new"},
    };
    for (const auto& [path, formerSize, age, expected] : resumed) {
        resumeWith(top.downloadOf({path, "film.avi", quint64(formerSize)}), "begun", age);
        outcome();
        QByteArray content = contentOf(queue().rows().last().localFile());
        if (content == film) content = "whole";
        if (content == "begun" + film.mid(5)) content = "begun and the rest";
        EXPECT_EQ(content, expected) << path << ' ' << formerSize << ' ' << age;
    }
    queue().add(top.downloadOf({"/gone.avi", "gone.avi"}));
    EXPECT_EQ(outcome(), "There is no such file on the server.");
    DropboxAccounts::unlink("4711");
    queue().add(top.downloadOf({"/film.avi", "film.avi"}));
    EXPECT_TRUE(outcome().starts_with("This account is no longer linked."));
}

}  // namespace

#include "dropbox_test.moc"
