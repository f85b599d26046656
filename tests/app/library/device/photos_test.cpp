#include <signal.h>

#include <QImageWriter>
#include <QProcess>
#include <QScopeGuard>
#include <QSignalSpy>
#include <QStorageInfo>
#include <QTcpServer>
#include <QTcpSocket>
#include <filesystem>

#include "app/data/passcodes.h"
#include "app/data/passwords.h"
#include "app/library/photos/photo_view_controller.h"
#include "platform/foundation/disk_names.h"
#include "platform/media/pictures/picture_file.h"
#include "tests/app/library/device/device_test_screen.h"
#include "tests/support/disk.h"
#include "tests/support/local_server.h"

namespace {

constexpr int patience = 30'000;

class PhotosTest : public DeviceTestScreen {
  protected:
    void open(const char* name) {
        app->window()->resize(800, 768);
        openMenu("Sources");
        tapRow(top<LibraryFolderViewController>()->table(), name);
        viewer = qobject_cast<PhotoViewController*>(qobject_cast<NavigationController*>(screens().presented())->top());
        pager = viewer->pager();
    }
    void TearDown() override {
        if (screens().presented()) screens().dismiss();
        DeviceTestScreen::TearDown();
    }
    QImage shown() const {
        EXPECT_TRUE(touch::waitFor([&] { return pager->centerImage().has_value(); }, patience));
        return pager->centerImage().value_or(QImage());
    }
    static QByteArray bytesOf(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    static void answerWithFlag(QTcpServer& server) {
        const QByteArray picture = bytesOf(sample("flag.png"));
        QTcpSocket* socket = server.nextPendingConnection();
        socket->write("HTTP/1.0 200 OK\r\nContent-Length: " + QByteArray::number(picture.size()) + "\r\n\r\n" +
                      picture);
        socket->disconnectFromHost();
    }

    PhotoViewController* viewer = nullptr;
    PhotoPager* pager = nullptr;
};

TEST_F(PhotosTest, AreReadAtTheSizeShownAndUpright) {
    for (const char* name : {"flag.jpg", "flag.png", "flag.tiff", "flag.webp", "flag.avif"}) {
        const QImage picture = readPicture(sample(name), {100, 100});
        ASSERT_EQ(picture.size(), QSize(100, 75)) << name;
        EXPECT_TRUE(isRed(picture.pixelColor(10, 70)) && !isRed(picture.pixelColor(90, 5))) << name;
        EXPECT_EQ(readPicture(sample(name), {900, 900}).size(), QSize(320, 240)) << name;
    }
    {
        QImageWriter writer(root + "/turned.jpg");
        writer.setTransformation(QImageIOHandler::TransformationRotate90);
        ASSERT_TRUE(writer.write(QImage(sample("flag.png"))));
    }
    const QByteArray old = root.toUtf8() + "/Zo\xEB.png";
    std::filesystem::copy(sample("flag.png").toStdString(), old.toStdString());
    EXPECT_EQ(readPicture(DiskNames::pathAsText(old), {900, 900}).size(), QSize(320, 240));
    std::filesystem::remove(old.toStdString());
    const QImage turned = readPicture(root + "/turned.jpg", {200, 100});
    ASSERT_EQ(turned.size(), QSize(75, 100));
    EXPECT_TRUE(isRed(turned.pixelColor(70, 10)));
}

TEST_F(PhotosTest, OfTwoColoursHaveShadesWhenTheyAreSmall) {
    QImage page(400, 400, QImage::Format_Mono);
    page.setColorTable({0xFFFF0000, 0xFFFFFFFF});
    for (int y = 0; y < page.height(); y++)
        for (int x = 0; x < page.width(); x++) page.setPixel(x, y, x % 2);
    page.save(root + "/page.png");
    const QImage shrunk = readPicture(root + "/page.png", {100, 200});
    ASSERT_EQ(shrunk.size(), QSize(100, 100));
    EXPECT_NEAR(shrunk.pixelColor(50, 50).green(), 128, 2);
}

TEST_F(PhotosTest, OfPhonesComeWithAThumbnail) {
    const QByteArray heic = QByteArray::fromBase64(  // the flag, and a copy that is 128 pixels wide
        "AAAAKGZ0eXBoZWljAAAAAG1pZjFoZWljbWlhZm1pZjFoZWljbWlhZgAAAh1tZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAA"
        "AAAAAAAAAA5waXRtAAAAAAABAAAANGlsb2MAAAAAREAAAgABAAAAAAJNAAEAAAAAAAAASgACAAAAAAKXAAEAAAAAAAAAJAAAADhpaW5mAAAA"
        "AAACAAAAFWluZmUCAAAAAAEAAGh2YzEAAAAAFWluZmUCAAAAAAIAAGh2YzEAAAABXGlwcnAAAAE4aXBjbwAAAHRodmNDAQNwAAAAAAAAAAAA"
        "PPAA/P34+AAADwMgAAEAGEABDAH//wNwAAADAJAAAAMAAAMAPLoCQCEAAQAoQgEBA3AAAAMAkAAAAwAAAwA8oAoIDxZbpOSkubAgAAADACAA"
        "AAMAISIAAQAGRAHAcYMSAAAAFGlzcGUAAAAAAAABQAAAAPAAAAAQcGl4aQAAAAADCAgIAAAAdGh2Y0MBA3AAAAAAAAAAAAAe8AD8/fj4AAAP"
        "AyAAAQAYQAEMAf//A3AAAAMAkAAAAwAAAwAeugJAIQABAChCAQEDcAAAAwCQAAADAAADAB6gECBhZbpOSkubAgAAAwACAAADAAIQIgABAAZE"
        "AcBxgRIAAAAUaXNwZQAAAAAAAACAAAAAYAAAABBwaXhpAAAAAAMICAgAAAAcaXBtYQAAAAAAAAACAAEDgQKDAAIDhAWGAAAAGmlyZWYAAAAA"
        "AAAADnRobWIAAgABAAEAAAB2bWRhdAAAAEYoAaxkhnySIJWK/7f8/H3B2LynUdeJaCz4//frK8sFfp2yykdAAAn4Co4AAIx0IACUgAAAAwKl"
        "1QDtgAAAAwAFOzWAAMqAAAAAICgBrGaViv+3/Px9wdi8p1Hakv+/WV5YK/TtkE7rCTux");
    write("flag.heic", heic);
    for (const auto& [version, width] : {std::pair{PictureVersion::whole, 320}, {PictureVersion::thumbnail, 128}}) {
        const QImage picture = readPicture(root + "/flag.heic", {900, 900}, version);
        ASSERT_EQ(picture.size(), QSize(width, width * 3 / 4));
        EXPECT_TRUE(isRed(picture.pixelColor(10, 70)) && !isRed(picture.pixelColor(width - 10, 5))) << width;
    }
    EXPECT_TRUE(readPicture(sample("flag.jpg"), {900, 900}, PictureVersion::thumbnail).isNull());
    EXPECT_EQ(readPicture({"from a server", heic}, {900, 900}).width(), 320);
    for (qsizetype place = heic.indexOf("mdat") + 4; place < heic.size(); place += 7) {
        write("flag.heic", QByteArray(heic).replace(place, 1, "\xff"));
        EXPECT_LE(readPicture(root + "/flag.heic", {900, 900}).width(), 320);
    }
}

TEST_F(PhotosTest, ThatAreDamagedOrGiganticAreNotRead) {
    QByteArray gigantic = bytesOf(sample("flag.jpg"));
    gigantic.replace(gigantic.indexOf("\xff\xc0") + 5, 4, "\xf0\x01\xf0\x01");  // height and width
    for (const QByteArray& bytes : {QByteArray(), QByteArray("no picture"), bytesOf(sample("flag.png")).left(90),
                                    bytesOf(sample("flag.avif")).left(200), gigantic}) {
        write("bad.jpg", bytes);
        EXPECT_TRUE(readPicture(root + "/bad.jpg", {100, 100}).isNull()) << bytes.size();
    }
}

TEST_F(PhotosTest, ArePagedThroughAndZoomedInto) {
    QImage(sample("flag.png")).scaled(2048, 1536).save(root + "/2.jpg");
    for (const char* name : {"1.jpg", "4.jpg"}) put("flag.jpg", root + '/' + name);
    write("3.jpg", "damaged");
    write("2b.avi");
    open("2.jpg");
    EXPECT_EQ(viewer->title(), "2 of 4");
    EXPECT_EQ(shown().width(), pager->width());

    touch::pinch(pager, {200, 300}, 40, 300);
    EXPECT_GT(pager->zoom(), 2);
    EXPECT_TRUE(touch::waitFor([&] { return shown().width() == 2048; }, patience));
    EXPECT_TRUE(isRed(pager->grab().toImage().pixelColor(700, 300)));  // the left half, where the fingers were
    touch::drag(pager, {750, 300}, {100, 300});
    EXPECT_EQ(viewer->title(), "2 of 4");
    EXPECT_FALSE(touch::button(sheet(), "Close"));
    const double before = pager->zoom();
    touch::pinch(pager, {200, 300}, 300, 200, 50);
    EXPECT_LT(pager->zoom(), before);
    touch::doubleTap(pager, {200, 300});
    EXPECT_EQ(pager->zoom(), 1);

    touch::drag(pager, {750, 300}, {100, 300});
    EXPECT_EQ(viewer->title(), "3 of 4");
    EXPECT_TRUE(shown().isNull());
    const QSize size = app->window()->size();
    app->window()->resize(360, 720);
    touch::settle();
    EXPECT_EQ(pager->offset().x(), 2 * 360);
    app->window()->resize(size);
    touch::tap(pager);
    ASSERT_TRUE(touch::waitFor([] { return touch::button(sheet(), "Close"); }, patience));
    tap(sheet(), "Next photo");
    EXPECT_EQ(viewer->title(), "4 of 4");
    EXPECT_FALSE(touch::button(sheet(), "Next photo")->isEnabled());
    tap(sheet(), "Close");
    EXPECT_FALSE(screens().presented());
}

TEST_F(PhotosTest, StayUnderTheFingersUntilTheLastOneLeaves) {
    for (const char* name : {"1.jpg", "2.jpg"}) put("flag.jpg", root + '/' + name);
    open("1.jpg");
    shown();
    const auto endOfRed = [&] {
        const QImage seen = pager->grab().toImage();
        int x = 0;
        while (x < seen.width() && isRed(seen.pixelColor(x, 400))) x++;
        return x;
    };
    const int before = endOfRed();
    QPointingDevice* screen = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(pager->window()->windowHandle(), screen); };
    const auto at = [&](int x) { return touch::inWindow(pager, {x, 400}); };
    fingers().press(0, at(before - 100));
    fingers().stationary(0).press(1, at(before + 100));
    fingers().move(0, at(before - 200)).move(1, at(before + 200));
    EXPECT_NEAR(pager->zoom(), 2, 0.01);
    EXPECT_NEAR(endOfRed(), before, 2);
    fingers().move(0, at(before - 100)).move(1, at(before + 300));
    EXPECT_NEAR(endOfRed(), before + 100, 2);

    fingers().stationary(0).release(1, at(before + 300));
    EXPECT_NEAR(endOfRed(), before + 100, 2) << "no jump";
    for (const int way : {20, 100, 200}) fingers().move(0, at(before - 100 - way));
    EXPECT_NEAR(endOfRed(), before - 100, touchSlop + 2);
    fingers().stationary(0).press(1, at(before + 200));
    fingers().move(0, at(before - 100)).move(1, at(before));
    fingers().release(0, at(before - 100)).stationary(1);
    EXPECT_EQ(pager->zoom(), 1);
    {
        touch::StoppedTime time;
        for (const int way : {20, 200, 350}) {
            time.pass(20);  // it takes a throw
            fingers().move(1, at(before - way));
        }
        fingers().release(1, at(before - 350));
    }
    touch::settle();
    EXPECT_EQ(viewer->title(), "2 of 2") << "what fits again turns like a page";

    const auto turnWheel = [&](int steps) {
        for (int step = 0; step < steps; step++) {
            const QPointF centre = pager->rect().center();
            QWheelEvent event(centre, pager->mapToGlobal(centre), {}, {0, 30}, {}, Qt::ControlModifier,
                              Qt::NoScrollPhase, false);
            QCoreApplication::sendEvent(pager, &event);
        }
    };
    shown();
    turnWheel(2);
    EXPECT_TRUE(touch::waitFor([&] { return pager->zoom() == 1; })) << "it all but fits";
    turnWheel(20);
    EXPECT_GT(pager->zoom(), 1.5);
}

TEST_F(PhotosTest, TurnByOneForEachFlick) {
    for (int i = 1; i <= 5; i++) put("flag.jpg", root + QString("/%1.jpg").arg(i));
    open("1.jpg");
    const auto drag = [&](int way, int milliseconds) {
        touch::drag(pager, {400 - way / 2, 300}, {400 + way / 2, 300}, milliseconds);
    };
    const auto drawBack = [&](const QList<int>& places) {
        touch::StoppedTime time;
        QWindow* window = pager->window()->windowHandle();
        QTest::mousePress(window, Qt::LeftButton, {}, touch::inWindow(pager, {places.first(), 300}));
        for (const int x : places) {
            time.pass(40);
            QTest::mouseMove(window, touch::inWindow(pager, {x, 300}));
            touch::settle();
        }
        QTest::mouseRelease(window, Qt::LeftButton, {}, touch::inWindow(pager, {places.last(), 300}));
    };
    drawBack({400, 500, 600, 700, 600, 500, 440});
    ASSERT_TRUE(touch::waitFor([&] { return !pager->isMoving(); }));
    EXPECT_EQ(viewer->title(), "1 of 5") << "there is none before it";

    for (int i = 0; i < 3; i++) drag(-120, 80);  // the last photo is still on its way
    ASSERT_TRUE(touch::waitFor([&] { return !pager->isMoving(); }));
    EXPECT_EQ(viewer->title(), "4 of 5");
    drag(120, 80);
    drag(-300, 2000);
    ASSERT_TRUE(touch::waitFor([&] { return !pager->isMoving(); }));
    EXPECT_EQ(viewer->title(), "3 of 5");

    drawBack({600, 500, 400, 300, 400, 500, 620});
    ASSERT_TRUE(touch::waitFor([&] { return !pager->isMoving(); }));
    EXPECT_EQ(viewer->title(), "3 of 5") << "the next one was only looked at";
}

TEST_F(PhotosTest, TurnByTheNotchAndByTheSwipe) {
    for (int i = 1; i <= 9; i++) put("flag.jpg", root + QString("/%1.jpg").arg(i));
    open("1.jpg");
    const struct {
        const char* hand;
        Qt::ScrollPhase phase;
        QPoint pixels, angle;
        int times, photo;  // that it leads to
    } cases[] = {
        {"two notches", Qt::NoScrollPhase, {}, {0, -120}, 2, 3},
        {"as X11 tells them", Qt::NoScrollPhase, {0, -120}, {0, -120}, 2, 5},
        {"one of a fine wheel", Qt::NoScrollPhase, {}, {0, -30}, 4, 6},
        {"two fingers under Wayland", Qt::ScrollUpdate, {-5, 0}, {-60, 0}, 20, 7},
        {"their momentum", Qt::ScrollMomentum, {-5, 0}, {-60, 0}, 20, 7},
        {"back again", Qt::ScrollUpdate, {5, 0}, {60, 0}, 20, 6},
        {"under X11", Qt::NoScrollPhase, {-40, 0}, {-40, 0}, 20, 7},
        {"once more", Qt::NoScrollPhase, {-40, 0}, {-40, 0}, 20, 8},
    };
    const QPointF centre = pager->rect().center();
    quint64 now = 1000;
    const auto turn = [&](QPoint pixels, QPoint angle, Qt::ScrollPhase phase) {
        QWheelEvent event(centre, pager->mapToGlobal(centre), pixels, angle, {}, {}, phase, false);
        event.setTimestamp(now += 10);
        QCoreApplication::sendEvent(pager, &event);
    };
    for (const auto& [hand, phase, pixels, angle, times, photo] : cases) {
        now += 200;
        if (phase == Qt::ScrollUpdate) turn({}, {}, Qt::ScrollBegin);
        for (int i = 0; i < times; i++) turn(pixels, angle, phase);
        if (phase == Qt::ScrollUpdate) turn({}, {}, Qt::ScrollEnd);
        EXPECT_EQ(pager->centerIndex() + 1, photo) << hand;
    }
}

TEST_F(PhotosTest, CanBeReadHoweverLongTheyAre) {
    QImage(300, 9000, QImage::Format_Grayscale8).save(root + "/chat.png");
    open("chat.png");
    EXPECT_LT(shown().width(), 40);
    touch::doubleTap(pager, {400, 300});
    EXPECT_TRUE(touch::waitFor([&] { return shown().width() == 300; }, patience));
    EXPECT_NEAR(pager->zoom() * pager->height() / 9000 * 300, pager->width(), 20);
}

TEST_F(PhotosTest, ShowDrawingsThatAreBlackOnNothing) {
    for (const QColor color : {Qt::black, Qt::white}) {
        QImage drawing(200, 200, QImage::Format_ARGB32);
        drawing.fill(Qt::transparent);
        for (int x = 0; x < 200; x++) drawing.setPixelColor(x, 20, color);
        drawing.save(root + "/drawing.png");
        open("drawing.png");
        const bool isOnBlack = shown().pixelColor(100, 100).alpha() == 0;
        EXPECT_EQ(isOnBlack, color == Qt::white);
        screens().dismiss();
    }
}

TEST_F(PhotosTest, GoRoundInASlideShowUntilAStep) {
    for (const char* name : {"1.jpg", "2.jpg", "3.jpg"}) put("flag.jpg", root + '/' + name);
    SettingsStore::set("PhotoSlideTime", 1);
    open("3.jpg");
    QStringList titles;
    QObject::connect(viewer, &ViewController::titleChanged, pager, [&](const QString& title) { titles.append(title); });
    tap(sheet(), "Slide show");
    ASSERT_TRUE(touch::waitFor([&] { return !titles.isEmpty(); }, patience));
    EXPECT_EQ(titles.first(), "1 of 3");
    const auto enlarge = [&] {
        touch::pinch(pager, {400, 300}, 40, 300);
        return pager->zoom() > 1;  // unless the next photo has come just now
    };
    ASSERT_TRUE(touch::waitFor(enlarge, patience));
    EXPECT_FALSE(touch::waitFor([&] { return pager->zoom() == 1; }, 1500)) << "it stays while somebody looks closely";
    tap(sheet(), "Next photo");
    EXPECT_TRUE(touch::button(sheet(), "Slide show"));
    viewer->disconnect(pager);

    const QWindow* window = app->window()->windowHandle();
    EXPECT_TRUE(touch::waitFor([&] { return window->cursor().shape() == Qt::BlankCursor; })) << "it lies over each";
    screens().dismiss();
    EXPECT_NE(window->cursor().shape(), Qt::BlankCursor);
}

TEST_F(PhotosTest, AreSavedWholeOrNotAtAll) {
    put("flag.tiff", root + "/a.tiff");
    put("flag.png", pictures + "/a.tiff");
    open("a.tiff");
    EXPECT_EQ(viewer->title(), "Photos");
    tap(sheet(), "Save");
    finishWork();
    EXPECT_FALSE(answer("OK"));
    EXPECT_EQ(bytesOf(pictures + "/a.tiff"), bytesOf(sample("flag.png")));
    EXPECT_EQ(bytesOf(pictures + "/a 2.tiff"), bytesOf(sample("flag.tiff")));
    put("flag.png", root + "/b");
    EXPECT_TRUE(saveToPhotoAlbum(root + "/b") && saveToPhotoAlbum(root + "/b"));
    EXPECT_TRUE(QFile::exists(pictures + "/b 2"));

    const SmallDisk disk(4);
    if (!disk.isMounted()) GTEST_SKIP() << "no disk can be mounted here";
    QDir(pictures).removeRecursively();
    QFile::link(disk.path(), pictures);
    const auto unlink = qScopeGuard([&] { QFile::remove(pictures); });
    write("a.tiff", QByteArray(100'000, 'x'));
    tap(sheet(), "Save");
    finishWork();
    EXPECT_TRUE(answer("OK"));
    EXPECT_TRUE(QDir(disk.path()).isEmpty(QDir::Files | QDir::Hidden));
}

TEST_F(PhotosTest, OfLockedFoldersAreLeftOut) {
    QDir().mkpath(root + "/Secret");
    PhotoList::Photos photos;
    for (const char* name : {"/Secret/0.png", "/1.png", "/Secret/2.png", "/3.png"}) {
        put("flag.png", root + name);
        photos.append(PhotoItem{PhotoCache::addressOf(root + name)});
    }
    Passcodes::set(PasscodeOf::folders, "1234");
    Passcodes::setLocked(root + "/Secret", true);
    const auto unlock = qScopeGuard([] { Passcodes::set(PasscodeOf::folders, {}); });
    PhotoList source(PhotoList::normal, {}, photos);
    PhotoPager all(source, {}, app->window());
    all.setGeometry(0, 0, 320, 240);
    all.show();
    all.moveTo(2);
    EXPECT_FALSE(all.centerImage() || all.centerFile()) << "the disk hasn't told yet";
    EXPECT_TRUE(touch::waitFor([&] { return source.photoCount() == 2; }));
    EXPECT_TRUE(touch::waitFor([&] { return all.centerImage().has_value(); }, patience));
    EXPECT_EQ(all.centerFile()->path, root + "/3.png");
}

TEST_F(PhotosTest, StayInMemoryFiveAtATime) {
    PhotoCache cache;
    const auto address = [&](int number) { return PhotoCache::addressOf(root + QString("/%1.png").arg(number)); };
    for (const int number : {1, 2, 3, 4, 5, 1, 6}) {
        put("flag.png", root + QString("/%1.png").arg(number));
        cache.want({address(number)}, {32, 32});
        ASSERT_TRUE(touch::waitFor([&] { return cache.image(address(number)).has_value(); }, patience));
    }
    EXPECT_FALSE(cache.image(address(1)));
    EXPECT_EQ(cache.image(address(2)).value_or(QImage()).width(), 32);
}

TEST_F(PhotosTest, WhoseServerIsAwaySayWhyAndComeWhenItIsBack) {
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    const quint16 port = server.serverPort();
    server.close();
    QObject::connect(&server, &QTcpServer::newConnection, &server, [&] { answerWithFlag(server); });
    const QString address = QString("http://127.0.0.1:%1/flag.png").arg(port);
    PhotoCache cache;
    cache.want({address}, {320, 240});
    ASSERT_TRUE(touch::waitFor([&] { return cache.image(address).has_value(); }, patience));
    EXPECT_EQ(cache.failure(address).code, FailureCode::connectionRefused);
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost, port));
    EXPECT_TRUE(touch::waitFor([&] { return !cache.image(address).value_or(QImage()).isNull(); }, patience));
}

TEST_F(PhotosTest, AreAwaitedByASlideShow) {
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    put("flag.png", root + "/here.png");
    SettingsStore::set("PhotoSlideTime", 1);
    const QString late = QString("http://127.0.0.1:%1/flag.png").arg(server.serverPort());
    PhotoViewController::present({late, root + "/here.png"}, 0);
    viewer = qobject_cast<PhotoViewController*>(qobject_cast<NavigationController*>(screens().presented())->top());
    pager = viewer->pager();
    tap(sheet(), "Slide show");
    ASSERT_TRUE(touch::waitFor([&] { return server.hasPendingConnections(); }, patience));
    EXPECT_FALSE(touch::waitFor([&] { return pager->centerIndex() == 1; }, 1500));
    answerWithFlag(server);
    EXPECT_FALSE(shown().isNull());
    EXPECT_EQ(pager->centerIndex(), 0);
    EXPECT_TRUE(touch::waitFor([&] { return pager->centerIndex() == 1; }, patience));
}

TEST_F(PhotosTest, InPlaylistsComeWithThePasswordThatIsKept) {
    const local_server server("ftp", QFileInfo(sample("flag.png")).path().toStdString());
    const QString address = QString::fromStdString(server.url("flag.png", "anna"));
    const Credentials::Account account = Passwords::accountOf(address);
    for (const char* password : {"wrong", "geheim"}) {
        Passwords::keep(account, password);
        PhotoCache cache;
        cache.want({address}, {320, 240});
        ASSERT_TRUE(touch::waitFor([&] { return cache.image(address).has_value(); }, patience));
        EXPECT_EQ(cache.image(address)->isNull(), Passwords::isRefused(account, address)) << password;
    }
    EXPECT_FALSE(Passwords::isRefused(account, address));
}

TEST_F(PhotosTest, OfAServerThatHasRefusedUsComeAfterAQuestion) {
    const local_server server("ftp", QFileInfo(sample("flag.png")).path().toStdString());
    const QString address = QString::fromStdString(server.url("flag.png", "guest"));
    Passwords::noteRefusal(Passwords::accountOf(address));
    PhotoViewController::present({address}, 0);
    EXPECT_FALSE(screens().presented());
    tap(app->window(), "Connect");  // without a password, as the server's list has it
    const auto* navigation = qobject_cast<NavigationController*>(screens().presented());
    ASSERT_TRUE(navigation);
    pager = qobject_cast<PhotoViewController*>(navigation->top())->pager();
    EXPECT_FALSE(shown().isNull());
}

TEST_F(PhotosTest, ZoomedIntoAreSharpOnceTheirDiskHasAwoken) {
    const QString disk = root + "/disk", image = root + "/image", photo = root + "/photo.png";
    QDir().mkpath(disk);
    const QString make = "PATH=$PATH:/usr/sbin; truncate -s 8M '%1' && mkntfs -FQ '%1' >/dev/null 2>&1";
    ASSERT_EQ(system(qPrintable(make.arg(image))), 0);
    QProcess server;
    server.start("sh", {"-c", "PATH=$PATH:/usr/sbin; exec ntfs-3g -o no_detach \"$0\" \"$1\"", image, disk});
    const auto unmount = qScopeGuard([&] {
        kill(pid_t(server.processId()), SIGCONT);
        server.terminate();  // which unmounts it
        server.waitForFinished();
    });
    const auto device = [](const QString& path) { return QStorageInfo(path).device(); };
    const auto hasEnded = [&] { return server.state() == QProcess::NotRunning; };
    ASSERT_TRUE(touch::waitFor([&] { return hasEnded() || device(disk) != device(root); }, patience));
    if (hasEnded()) GTEST_SKIP() << "no disk can be mounted";

    const QImage large = QImage(sample("flag.png")).scaled(1280, 960);
    for (const QString& path : {root + "/large.png", disk + "/large.png"}) ASSERT_TRUE(large.save(path));
    QFile::link(root + "/large.png", photo);
    const QString address = PhotoCache::addressOf(photo);
    const auto width = [&](const PhotoCache& cache) { return cache.image(address).value_or(QImage()).width(); };
    PhotoCache cache;
    cache.want({address}, {320, 240});
    ASSERT_TRUE(touch::waitFor([&] { return width(cache) == 320; }, patience));

    kill(pid_t(server.processId()), SIGSTOP);
    QFile::remove(photo);
    QFile::link(disk + "/large.png", photo);
    QSignalSpy answers(&cache, &PhotoCache::loaded);
    cache.want({address}, {320, 240}, true);
    ASSERT_TRUE(touch::waitFor([&] { return !answers.isEmpty(); }, patience));
    EXPECT_EQ(width(cache), 320);
    kill(pid_t(server.processId()), SIGCONT);
    EXPECT_TRUE(touch::waitFor([&] { return width(cache) == 1280; }, patience));
}

TEST(PhotoSourceTest, DeliversASecondPartInPlaceOfEmptySlots) {
    PhotoList source(PhotoList::variableCount, {}, {std::nullopt, PhotoItem{"a"}},
                     PhotoList::Photos{PhotoItem{"b"}, PhotoItem{"c"}});
    EXPECT_EQ(source.photoCount(), 2);
    EXPECT_FALSE(source.photoAt(0));
    source.deliverPhotos();
    ASSERT_EQ(source.photoCount(), 3);
    EXPECT_EQ(source.photoAt(1)->url, "b");
    EXPECT_EQ(source.photoAt(1)->index, 1);
    EXPECT_FALSE(source.photoAt(3));
}

}  // namespace
