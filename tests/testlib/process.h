// process.h - another process beside a test: a program, or this one's own code.
//
//     TestProcess program("./Qv.exe -mute", {"HOME=" + home.Path(), "DISPLAY"});   // without DISPLAY
//     EXPECT_TRUE(TestUntil([&] { return program.Says("ready"); }));
//     EXPECT_EQ(program.Wait(), 0) << program.Output();
//
// It ends with its object, and what it started with it. Its environment is its own: the test's is never changed,
// since other threads may be reading it.
#pragma once
#include "testlib/test.h"

class TestProcess {
public:
    // A command of the shell. The environment is the test's, with these changes: "NAME=value", or "NAME" alone to
    // take one out.
    explicit TestProcess(const std::string & command, const std::vector<std::string> & environment = {});

    // A copy of the test, which does only this; its result is the exit code, 1 when a check has failed. No other
    // thread may run here: the copy might wait for what that one holds, for good.
    explicit TestProcess(const std::function<int()> & life);

    ~TestProcess() { Kill(); }
    TestProcess(const TestProcess &) = delete;
    TestProcess & operator=(const TestProcess &) = delete;

    // Its exit code; -N when signal N ended it. The deadline is that of TestUntil: who has hung then is killed, and
    // gives HUNG.
    static constexpr int HUNG = -1000;
    int Wait();
    bool HasEnded();
    void Signal(int signal) const;
    void Kill();  // and waits until it is gone
    int Id() const { return m_process; }

    std::string Output() const;  // of a command, and its errors, up to now
    bool Says(const std::string & words) const { return Output().find(words) != std::string::npos; }

private:
    TestFolder m_folder;
    int m_process = 0;  // 0: it never started, or is gone
    int m_result = HUNG;
};
