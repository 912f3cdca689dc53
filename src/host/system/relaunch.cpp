#include "host/system/relaunch.h"
#include "host/system/file.h"
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <elf.h>
#include <fstream>
#include <iterator>
#include <spawn.h>
#include <string>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

static constexpr char ARGS_VARIABLE[] = "QV_ARGS_FILE";  // its value is the file descriptor

// Created before main and never destroyed, because initialisers and exit procedures may read the arguments.
static std::vector<std::string> * s_args;
static char ** s_visibleArgs;

static std::vector<std::string> ReadArgsFile(int file) {
    std::string text;
    char block[4096];
    for (ssize_t bytesRead; (bytesRead = read(file, block, sizeof(block))) > 0;)
        text.append(block, static_cast<usize>(bytesRead));
    std::vector<std::string> args;
    for (usize offset = 0; offset < text.size(); offset += args.back().size() + 1)
        args.emplace_back(text.c_str() + offset);
    return args;
}

static void StoreArgs(int, char ** args, char **) {
    s_visibleArgs = args;
    s_args = new std::vector<std::string>;
    if (const char * inheritedFile = std::getenv(ARGS_VARIABLE)) {
        const int descriptor = std::atoi(inheritedFile);
        unsetenv(ARGS_VARIABLE);
        *s_args = ReadArgsFile(descriptor);
        close(descriptor);
        if (!s_args->empty()) s_args->front() = args[0];
    }
    if (s_args->empty())
        for (char ** arg = args; *arg; ++arg) s_args->emplace_back(*arg);
}

// The system passes the arguments to initialisers, too. This one must be in .init_array itself: the compiler may
// merge functions marked as constructors, and then call them without arguments.
__attribute__((section(".init_array"), used)) static auto * s_initialiser = StoreArgs;

u32 HostProcessArgCount() { return static_cast<u32>(s_args->size()); }
const char * HostProcessArg(u32 index) { return (*s_args)[index].c_str(); }

// Length of `text` at the start of the visible argument, or 0 if it does not match. The value of a switch was parsed
// without its quotes, but the visible argument still has them.
static usize MatchVisibleArg(const char * visibleArg, const char * text) {
    const char * end = visibleArg;
    for (; *text; ++end) {
        if (*end == *text)
            ++text;
        else if (*end != '"')  // quotes were removed from `text`
            return 0;
    }
    return static_cast<usize>(end - visibleArg);
}

void HostProcessHideArg(const char * text) {
    for (char ** arg = s_visibleArgs; *arg; ++arg)
        for (char * cursor = *arg; *cursor; ++cursor)
            if (const usize length = MatchVisibleArg(cursor, text)) {
                std::memset(cursor, '*', length);
                cursor += length - 1;
            }
}

// An incomplete download has a valid header, but lacks segments.
static bool HasAllSegments(const Elf64_Ehdr & header, const u8 * data, usize bytes) {
    const u64 tableBytes = u64{header.e_phnum} * sizeof(Elf64_Phdr);
    if (header.e_phentsize != sizeof(Elf64_Phdr) || tableBytes > bytes || header.e_phoff > bytes - tableBytes)
        return false;
    for (u32 i = 0; i < header.e_phnum; ++i) {
        Elf64_Phdr segment;
        std::memcpy(&segment, data + header.e_phoff + i * sizeof(segment), sizeof(segment));
        if (segment.p_filesz > bytes || segment.p_offset > bytes - segment.p_filesz) return false;
    }
    return header.e_phnum;
}

bool HostIsExecutable(const void * data, usize bytes) {
    Elf64_Ehdr header;
    if (bytes < sizeof(header)) return false;
    std::memcpy(&header, data, sizeof(header));
    return !std::memcmp(header.e_ident, ELFMAG, SELFMAG) && header.e_ident[EI_CLASS] == ELFCLASS64 &&
           header.e_ident[EI_DATA] == ELFDATA2LSB && header.e_machine == EM_X86_64 &&
           (header.e_type == ET_EXEC || header.e_type == ET_DYN) &&
           HasAllSegments(header, static_cast<const u8 *>(data), bytes);
}

static std::string ReadFile(const char * path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator(file), {}};
}

// Compares contents, not inodes: on file systems with unstable inode numbers, the program would restart itself
// forever.
bool HostExecutableIsReplaced(const char16_t * path) {
    static constexpr char RUNNING_PATH[] = "/proc/self/exe";
    char installedPath[4096];
    struct stat runningFile, installedFile;
    if (!HostPathToSystem(installedPath, sizeof(installedPath), path) || stat(RUNNING_PATH, &runningFile) ||
        stat(installedPath, &installedFile) ||
        (runningFile.st_dev == installedFile.st_dev && runningFile.st_ino == installedFile.st_ino))
        return false;
    const std::string image = ReadFile(installedPath);
    return HostIsExecutable(image.data(), image.size()) && image != ReadFile(RUNNING_PATH);
}

bool HostMakeExecutable(const char16_t * path) {
    char systemPath[4096];
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path)) return false;
    if (!chmod(systemPath, 0755)) return true;
    HostSetError(HostErrorFromSystem(errno));
    return false;
}

static int WriteArgsFile(const char * program, const char * extraArg) {
    std::string text = program;
    text += '\0';
    for (usize i = 1; i < s_args->size(); ++i) text.append((*s_args)[i].c_str(), (*s_args)[i].size() + 1);
    if (extraArg) text.append(extraArg, std::strlen(extraArg) + 1);
    const int file = memfd_create("arguments", MFD_CLOEXEC);
    if (file >= 0 && (write(file, text.data(), text.size()) != static_cast<ssize_t>(text.size()) ||
                      lseek(file, 0, SEEK_SET))) {
        close(file);
        return -1;
    }
    return file;
}

static int SpawnProcess(pid_t * process, const char * program, const posix_spawn_file_actions_t * fileActions,
                        char * const * args, char * const * environment) {
    constexpr u32 MAX_ATTEMPTS = 100;  // a child of another thread may still have the file open for writing
    int error = ETXTBSY;
    for (u32 i = 0; i < MAX_ATTEMPTS && error == ETXTBSY; ++i) {
        if (i) usleep(10000);
        error = posix_spawn(process, program, fileActions, nullptr, args, environment);
    }
    return error;
}

bool HostExecutableTestRun(const char16_t * path, const char * arg) {
    constexpr u32 POLL_INTERVAL_MS = 10, TIMEOUT_MS = 30000;
    char program[4096];
    std::string argCopy = arg;
    char * const args[] = {program, argCopy.data(), nullptr};
    pid_t process;
    if (!HostPathToSystem(program, sizeof(program), path) ||
        SpawnProcess(&process, program, nullptr, args, environ))
        return false;
    int status = 0;
    for (u32 ms = 0; ms < TIMEOUT_MS; ms += POLL_INTERVAL_MS) {
        const pid_t exitedProcess = waitpid(process, &status, WNOHANG);
        // -1: SIGCHLD is ignored, so there is no exit status; assume success.
        if (exitedProcess) return exitedProcess != process || !status;
        usleep(POLL_INTERVAL_MS * 1000);
    }
    kill(process, SIGKILL);
    waitpid(process, &status, 0);
    return false;
}

bool HostProcessRelaunch(const char16_t * path, const char * extraArg) {
    char program[4096];
    if (!HostPathToSystem(program, sizeof(program), path)) return false;
    const int file = WriteArgsFile(program, extraArg);
    if (file < 0) {
        HostSetError(HostErrorFromSystem(errno));
        return false;
    }
    std::string variable = std::string(ARGS_VARIABLE) + "=" + std::to_string(file);
    std::vector<char *> environment = {variable.data()};
    for (char ** entry = environ; *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);
    char * const args[] = {program, nullptr};

    posix_spawn_file_actions_t fileActions;
    posix_spawn_file_actions_init(&fileActions);
    // The only descriptor that the child inherits.
    posix_spawn_file_actions_adddup2(&fileActions, file, file);
    pid_t process;
    const int error = SpawnProcess(&process, program, &fileActions, args, environment.data());
    posix_spawn_file_actions_destroy(&fileActions);
    close(file);
    if (error) HostSetError(HostErrorFromSystem(error));
    return !error;
}
