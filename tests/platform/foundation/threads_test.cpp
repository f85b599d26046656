#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThreadPool>
#include <atomic>
#include <thread>

#include "platform/foundation/background.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/patient_questions.h"

namespace {

void turnLoopUntil(const std::function<bool()>& done) {
    QElapsedTimer time;
    for (time.start(); !done() && time.elapsed() < 60'000;) QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    ASSERT_TRUE(done());
}

TEST(BackgroundTest, JobsThatWaitHoldUpNeitherOthersNorPainting) {
    constexpr int jobs = 100;
    static std::atomic<int> begun, ended;
    static std::atomic<bool> painted, mayEnd;
    QThreadPool* pool = QThreadPool::globalInstance();
    pool->setMaxThreadCount(1);
    for (int i = 0; i < jobs; ++i) {
        runInBackground([] {
            ++begun;
            mayEnd.wait(false);
            ++ended;
        });
    }
    pool->start([] { painted = true; });
    turnLoopUntil([] { return painted && begun == jobs; });
    mayEnd = true;
    mayEnd.notify_all();
    pool->waitForDone();
    EXPECT_EQ(ended, jobs);
}

TEST(BackgroundTest, OfTheQuestionsThatWaitForASilentDiskOnlyTheNewestIsAsked) {
    QObject owner;
    LatestQuestion question;
    static std::atomic<bool> answers = false;  // whoever waits looks once more after it has been told
    std::vector<int> answered;
    for (int i = 0; i < 5; ++i) {
        const auto find = [i] {
            answers.wait(false);
            return i;
        };
        question.ask(&owner, find, [&](int answer) { answered.push_back(answer); });
    }
    answers = true;
    answers.notify_all();
    turnLoopUntil([&] { return answered.size() == 2; });
    std::ranges::sort(answered);  // where the first one was slow, the other has begun beside it
    EXPECT_EQ(answered, (std::vector{0, 4}));
}

TEST(BackgroundTest, AQuestionWaitsForNoneThatIsNeverAnswered) {
    QObject owner;
    LatestQuestion question;
    static std::atomic<bool> answers = false;  // whoever waits looks once more after it has been told
    bool isAnswered = false;
    const auto ofSilentDisk = [] {
        answers.wait(false);
        return 0;
    };
    question.ask(&owner, ofSilentDisk, [](int) {});
    question.ask(
        &owner, [] { return 0; }, [&](int) { isAnswered = true; });
    turnLoopUntil([&] { return isAnswered; });
    answers = true;
    answers.notify_all();
    QThreadPool::globalInstance()->waitForDone();
}

TEST(BackgroundTest, ASilentDiskIsAskedOnceForAll) {
    using namespace std::chrono_literals;
    static auto& questions = *new PatientQuestions<int>;
    static std::atomic<int> asked = 0;
    static std::atomic<bool> answers = false;
    const auto find = [] {
        ++asked;
        answers.wait(false);
        return 7;
    };
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(questions.ask("/nas", find, 10ms).isKnown());
    EXPECT_EQ(questions
                  .ask(
                      "/stick", [] { return 8; }, 60s)
                  .untilKnown(0),
              8);
    answers = true;
    answers.notify_all();
    EXPECT_EQ(questions.ask("/nas", find, 60s).untilKnown(0), 7);
    EXPECT_LE(asked, 2) << "the first one may have been answered before the last question";
}

TEST(MainThreadTest, KeepsTheOrderAndWaits) {
    std::vector<int> seen;
    std::atomic<bool> done = false;
    std::thread other([&] {
        for (int i = 0; i < 200; ++i) {
            if (i % 10 == 9) {
                EXPECT_TRUE(MainThread::callAndWait(nullptr, [&seen, i] { seen.push_back(i); }));
                EXPECT_EQ(seen.back(), i);
            } else {
                MainThread::post(nullptr, [&seen, i] { seen.push_back(i); });
            }
        }
        done = true;
    });
    turnLoopUntil([&] { return done.load(); });
    other.join();
    ASSERT_EQ(seen.size(), 200u);
    EXPECT_TRUE(std::is_sorted(seen.begin(), seen.end()));

    bool ran = false;
    EXPECT_TRUE(MainThread::callAndWait(nullptr, [&] { ran = true; }));  // at once, without the event loop
    EXPECT_TRUE(ran);
}

TEST(MainThreadTest, AClosingScreenLetsItsCallersGo) {
    int screen = 0, other = 0;
    std::atomic<int> answer = -1;
    bool otherRan = false;
    std::thread engine([&] { answer = MainThread::callAndWait(&screen, [] { FAIL() << "the screen is closed"; }); });
    MainThread::post(&other, [&] { otherRan = true; });
    while (answer < 0) MainThread::release(&screen);
    engine.join();
    EXPECT_EQ(answer, 0);
    turnLoopUntil([&] { return otherRan; });
}

TEST(NotificationCenterTest, DeliversOnThePostersThreadToThoseWhoStillListen) {
    NotificationCenter& center = NotificationCenter::defaultCenter();
    int first = 0, second = 0;
    std::thread::id thread;
    std::vector<QString> heard;
    center.addObserver(&first, "Played", [&](const Notification& notification) {
        thread = std::this_thread::get_id();
        heard.push_back("first " + notification.userInfo["index"].toString());
        center.removeObserver(&first);
        center.removeObserver(&second, "Played");
    });
    center.addObserver(&second, "Played", [&](const Notification&) { heard.push_back("second"); });
    center.addObserver(&second, "Stopped", [&](const Notification&) { heard.push_back("stopped"); });
    std::thread([&] {
        center.post("Played", {{"index", 7}});
        EXPECT_EQ(thread, std::this_thread::get_id());
        center.post("Played");
        center.post("Stopped");
    }).join();
    center.removeObserver(&second);
    center.post("Stopped");
    EXPECT_EQ(heard, (std::vector<QString>{"first 7", "stopped"}));
}

// An observer that goes away on the main thread waits for its running handler, even if that waits for the main thread.
TEST(NotificationCenterTest, RemovalWaitsForRunningHandlers) {
    NotificationCenter& center = NotificationCenter::defaultCenter();
    for (int round = 0; round < 50; ++round) {
        auto observer = std::make_unique<std::atomic<int>>(0);
        std::atomic<bool> begun = false;
        center.addObserver(observer.get(), "Progress", [&begun, value = observer.get()](const Notification&) {
            begun = true;
            MainThread::callAndWait(nullptr, [value] { ++*value; });
            ++*value;
        });
        std::thread poster([&] { center.post("Progress"); });
        while (!begun) std::this_thread::yield();
        center.removeObserver(observer.get());
        EXPECT_EQ(*observer, 2);
        observer.reset();
        poster.join();
    }
}

}  // namespace
