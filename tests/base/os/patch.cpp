#include "base/os/patch.h"
#include "base/os/namedlock.h"
#include "base/os/path.h"
#include "host/file.h"
#include "host/program.h"
#include "host/thread.h"
#include "testlib/test.h"
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <spawn.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

std::u16string Inside(const std::string & systemPath) {
    char16_t path[MAX_PATH] = {};
    HostPathFromSystem(path, MAX_PATH, systemPath.c_str());
    return path;
}

std::string ReadText(const std::string & path) {
    const std::vector<u8> bytes = TestReadFile(path);
    return {bytes.begin(), bytes.end()};
}

// The writer is killed at every system call in turn.
TEST(Patch, AKilledWriterLeavesAWholeProgram) {
    const TestFolder      folder;
    const std::string     file = folder.File("program.exe");
    const std::u16string  path = Inside(file);
    const std::vector<u8> former(100000, 1);
    const std::vector<u8> next(150000, 2);
    u32                   leftFormer = 0;
    for (u32 calls = 1;; ++calls) {
        TestWriteFile(file, former.data(), former.size());
        const pid_t writer = fork();
        if (!writer) {
            ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
            raise(SIGSTOP);
            _exit(!OsPatchWrite(path.c_str(), next.data(), static_cast<u32>(next.size())));
        }
        int status;
        for (u32 i = 0; waitpid(writer, &status, 0) == writer && WIFSTOPPED(status) && i < calls; ++i)
            ptrace(PTRACE_SYSCALL, writer, nullptr, nullptr);
        if (WIFSTOPPED(status)) {
            kill(writer, SIGKILL);
            waitpid(writer, &status, 0);
        }
        const std::vector<u8> left = TestReadFile(file);
        ASSERT_TRUE(left == former || left == next) << "killed at call " << calls;
        leftFormer += left == former;
        if (WIFEXITED(status)) {
            EXPECT_EQ(WEXITSTATUS(status), 0);
            EXPECT_EQ(left, next);
            break;
        }
    }
    EXPECT_GT(leftFormer, 10u);
    struct stat state;
    ASSERT_EQ(stat(file.c_str(), &state), 0);
    EXPECT_TRUE(state.st_mode & S_IXUSR);
}

TEST(Patch, RefusesWhatIsNoProgram) {
    const std::string text =
        "#!/bin/sh\nrm -rf everything; that is no program of ours; and it is longer than a header\n";
    EXPECT_FALSE(OsPatchAndRelaunch(text.data(), static_cast<u32>(text.size()), nullptr, false));
    const std::vector<u8> self = TestReadFile("/proc/self/exe");
    EXPECT_TRUE(HostProgramIsImage(self.data(), self.size()));
    EXPECT_FALSE(HostProgramIsImage(self.data(), 64)) << "cut";
}

// --- the whole chain, with this test program as the program ---

void Note(const std::string & line) {
    const std::string file = std::string(std::getenv("TEST_PATCH_FOLDER")) + "/notes";
    FILE *            notes = std::fopen(file.c_str(), "ae");
    std::fputs((line + "\n").c_str(), notes);
    std::fclose(notes);
}

TEST(Patch, Program) {  // what each process of the chain does
    if (!std::getenv("TEST_PATCH_FOLDER")) return;
    const std::string folder = std::getenv("TEST_PATCH_FOLDER");
    char              self[4096] = {};
    ASSERT_GT(readlink("/proc/self/exe", self, sizeof(self) - 1), 0);
    const std::string name = self + folder.size() + 1;
    const std::string secret = HostProgramArg(1);
    HostProgramHideArg("secret");
    if (ReadText("/proc/self/cmdline").find("secret") != std::string::npos) Note("the secret is visible");

    if (!OsPatchApply()) return Note(name + " starts the program");
    const std::vector<u8> image = TestReadFile(self);
    const bool            isNext = image.back() == 'N';
    Note(name + (isNext ? " runs the next one with " : " runs the former one with ") + secret + " " +
         HostProgramArg(HostProgramArgCount() - 1));
    if (isNext) return;
    std::vector<u8> next = image;
    next.push_back('N');
    EXPECT_TRUE(OsPatchAndRelaunch(next.data(), static_cast<u32>(next.size()), nullptr, true));
    usleep(100000);  // the image waits until this process has ended
    Note(name + " ends");
}

TEST(Patch, ReplacesTheRunningProgram) {
    const TestFolder      folder;
    const std::vector<u8> self = TestReadFile("/proc/self/exe");
    const std::string     program = folder.File("program.exe");
    TestWriteFile(program, self.data(), self.size());
    TestWriteFile(folder.File("program.000"), "left over", 9);
    chmod(program.c_str(), 0755);
    setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    setenv("TEST_PATCH_FOLDER", folder.Path().c_str(), 1);
    setenv("GTEST_FILTER", "Patch.Program", 1);
    char         argument[] = "secret";
    char * const args[] = {const_cast<char *>(program.c_str()), argument, nullptr};
    pid_t        first;
    ASSERT_EQ(posix_spawn(&first, program.c_str(), nullptr, nullptr, args, environ), 0);
    int status;
    waitpid(first, &status, 0);
    EXPECT_EQ(status, 0);

    static constexpr char EXPECTED[] = "program.exe runs the former one with secret secret\n"
                                       "program.exe ends\n"
                                       "program.tmp starts the program\n"
                                       "program.exe runs the next one with secret -image\n";
    std::string           notes;
    for (u32 i = 0; i < 3000 && notes.size() < sizeof(EXPECTED) - 1; ++i) {
        usleep(10000);
        notes = ReadText(folder.File("notes"));
    }
    EXPECT_EQ(notes, EXPECTED);
    EXPECT_EQ(TestReadFile(program).size(), self.size() + 1);
    EXPECT_EQ(TestReadFile(folder.File("program.tmp")).size(), 0u);
    EXPECT_NE(access(folder.File("program.000").c_str(), F_OK), 0);
}

TEST(NamedLock, EndsWithItsProcess) {
    const TestFolder folder;
    setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    const pid_t other = fork();
    if (!other) {
        const HNamedLock lock = NamedLockEnter(u"a name/with a slash", 0);
        const char       held = lock != nullptr;
        if (write(pipes[1], &held, 1) == 1) pause();
        _exit(0);
    }
    char held = 0;
    ASSERT_EQ(read(pipes[0], &held, 1), 1);
    EXPECT_TRUE(held);
    EXPECT_EQ(NamedLockEnter(u"a name/with a slash", 30), nullptr);
    EXPECT_EQ(HostError(), HOST_ERROR_SHARED);
    std::thread      killer([&] {
        usleep(50000);
        kill(other, SIGKILL);
        waitpid(other, nullptr, 0);
    });
    const HNamedLock lock = NamedLockEnter(u"a name/with a slash", HOST_FOREVER);
    killer.join();
    ASSERT_NE(lock, nullptr);
    NamedLockLeave(lock);
    close(pipes[0]);
    close(pipes[1]);
}

}  // namespace
