#pragma once

#include <QHash>
#include <QString>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/foundation/background.h"
#include "platform/foundation/disk_answer.h"

// Questions that a silent disk may never answer, by what they are about. Each is asked on a thread of its own, and once
// for all who want to know it meanwhile, so that they are held up for a moment and not for as long as the disk is. Any
// thread that may wait. It lives as long as the process.
template <class T>
class PatientQuestions {
  public:
    // `told` hears of answers that have come too late for somebody, on any thread.
    explicit PatientQuestions(std::function<void(const T& answer)> told = [](const T&) {}) : told_(std::move(told)) {}

    // Waits until `patience` after the first one has asked.
    DiskAnswer<T> ask(const QString& about, const std::function<T()>& find, std::chrono::milliseconds patience) {
        std::unique_lock lock(mutex_);
        std::shared_ptr<Question>& known = underWay_[about];
        if (!known) {
            known = std::make_shared<Question>();
            runInBackground([this, about, find, question = known] {
                const T answer = find();
                std::unique_lock lock(mutex_);
                question->answer = answer;
                underWay_.remove(about);
                answered_.notify_all();
                const bool isLate = question->isLate;
                lock.unlock();
                if (isLate) told_(answer);
            });
        }
        const std::shared_ptr<Question> question = known;
        const auto isKnown = [&] { return question->answer.isKnown(); };
        question->isLate |= !answered_.wait_until(lock, question->began + patience, isKnown);
        return question->answer;
    }

  private:
    struct Question {
        const std::chrono::steady_clock::time_point began = std::chrono::steady_clock::now();
        DiskAnswer<T> answer = DiskAnswer<T>::notYet();
        bool isLate = false;
    };

    const std::function<void(const T& answer)> told_;
    std::mutex mutex_;
    std::condition_variable answered_;
    QHash<QString, std::shared_ptr<Question>> underWay_;
};
