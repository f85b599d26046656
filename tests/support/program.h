// Runs another program to its end, while our own events go on.
#pragma once

#include <QProcess>
#include <QTest>

struct Ran {
    int code = -1;
    QByteArray output, complaints;
};

inline Ran runProgram(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.start(program, arguments);
    // After 150 seconds the result is empty with code -1, and the destructor of QProcess kills the
    // program.
    if (!QTest::qWaitFor([&] { return process.state() == QProcess::NotRunning; }, 150'000)) return {};
    // The exit code means nothing when the program crashed or never started.
    const int code = process.error() == QProcess::UnknownError ? process.exitCode() : -1;
    return {code, process.readAllStandardOutput(), process.readAllStandardError()};
}

inline Ran curl(const QStringList& arguments) {
    // curl heeds -q, which skips its configuration file, only as the first argument.
    return runProgram("curl", QStringList{"-q", "--silent", "--globoff", "--path-as-is", "--noproxy", "*"} + arguments);
}
