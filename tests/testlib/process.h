// process.h - runs a program, or a function of the test, in another process.
//
//     TestProcess program("./Qv.exe -mute", {"HOME=" + home.Path(), "DISPLAY"});   // without DISPLAY
//     EXPECT_TRUE(TestUntil([&] { return program.HasPrinted("ready"); }));
//     EXPECT_EQ(program.Wait(), 0) << program.Output();
//
// The destructor kills the process and all that it has started. The test's own environment is never changed, because other
// threads may be reading it.
#pragma once
#include "testlib/test.h"

class TestProcess {
public:
    // Runs a shell command. environment: changes to the test's environment. "NAME=value" sets a variable, "NAME" removes
    // it.
    explicit TestProcess(const std::string & command, const std::vector<std::string> & environment = {});

    // Runs a function in a copy of the test's process. Its result is the exit code, or 1 if a check has failed. The test
    // must have no other threads: the copy could wait forever for a lock that one of them holds.
    explicit TestProcess(const std::function<int()> & function);

    ~TestProcess() { Kill(); }
    TestProcess(const TestProcess &) = delete;
    TestProcess & operator=(const TestProcess &) = delete;

    // Returns the exit code, or -N if signal N has ended the process. Kills it after the time limit of TestUntil, and
    // returns HUNG.
    static constexpr int HUNG = -1000;
    int Wait();
    bool HasEnded();
    void Signal(int signal) const;
    void Kill();  // returns when the process has ended
    int Id() const { return m_process; }

    std::string Output() const;  // of a command: standard output and errors until now
    bool HasPrinted(const std::string & text) const { return Output().find(text) != std::string::npos; }

private:
    TestFolder m_folder;
    int m_process = 0;  // 0: not started, or has ended
    int m_result = HUNG;
};
