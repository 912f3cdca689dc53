#include "testlib/process.h"
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

static std::vector<std::string> MakeEnvironment(const std::vector<std::string> & changes) {
    std::vector<std::string> variables;
    const auto isChanged = [&](const std::string & variable) {
        const std::string name = variable.substr(0, variable.find('='));
        for (const std::string & change : changes)
            if (change.substr(0, change.find('=')) == name) return true;
        return false;
    };
    for (char ** variable = environ; *variable; ++variable)
        if (!isChanged(*variable)) variables.push_back(*variable);
    for (const std::string & change : changes)
        if (change.find('=') != std::string::npos) variables.push_back(change);
    return variables;
}

TestProcess::TestProcess(const std::string & command, const std::vector<std::string> & environment) {
    const std::string output = m_folder.File("output");
    const std::vector<std::string> variables = MakeEnvironment(environment);
    std::vector<char *> pointers;
    for (const std::string & variable : variables) pointers.push_back(const_cast<char *>(variable.c_str()));
    pointers.push_back(nullptr);
    const char * const arguments[] = {"sh", "-c", command.c_str(), nullptr};

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, output.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);  // lets Kill end the whole group
    const int error = posix_spawnp(&m_process, "sh", &actions, &attributes, const_cast<char **>(arguments),
                                   pointers.data());
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
    if (error) m_process = 0;
    EXPECT_EQ(error, 0) << command;
}

TestProcess::TestProcess(const std::function<int()> & function) {
    std::fflush(stdout);
    m_process = fork();
    if (m_process) {
        setpgid(m_process, m_process);  // both processes do this, since either may run first
        return;
    }
    setpgid(0, 0);
    const int result = function();
    std::fflush(stdout);
    _exit(testing::Test::HasFailure() ? 1 : result);
}

// WNOWAIT leaves the process a zombie until Kill, so that the system cannot reuse its id or that of its group.
bool TestProcess::HasEnded() {
    siginfo_t info = {};
    if (!m_process || waitid(P_PID, static_cast<id_t>(m_process), &info, WEXITED | WNOWAIT | WNOHANG) ||
        !info.si_pid)
        return !m_process;
    m_result = info.si_code == CLD_EXITED ? info.si_status : -info.si_status;
    return true;
}

int TestProcess::Wait() {
    if (!TestUntil([&] { return HasEnded(); })) Kill();
    return m_result;
}

void TestProcess::Signal(int signal) const {
    if (m_process) kill(m_process, signal);
}

void TestProcess::Kill() {
    if (!m_process) return;
    kill(-m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
    m_process = 0;
}

std::string TestProcess::Output() const {
    const std::vector<u8> text = TestReadFile(m_folder.File("output"));
    return {text.begin(), text.end()};
}
