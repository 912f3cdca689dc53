/*
 * Runs one command of a command-line tool, picked by its name and its number of arguments, and
 * gives the commands shared helpers for paths, files and error lines. Commands register themselves
 * from static initializers in one vector, which main then searches. A command that fails prints
 * its cause through ContentFail, whose false result travels up as the command's own, and main
 * turns it into exit status 1. Without a match, main prints the list of commands.
 */
#include "content.h"
#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/owner.h"
#include <algorithm>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstring>

// Constructed on first use, so that registrations find the vector ready in whatever order the
// files' static variables are initialized.
static std::vector<ContentCommand> & Commands() {
    static std::vector<ContentCommand> commands;
    return commands;
}

bool ContentAddCommand(const ContentCommand & command) {
    Commands().push_back(command);
    return true;
}

bool ContentFail(const char * format, ...) {
    va_list args;
    va_start(args, format);
    std::fputs("content: ", stderr);
    std::vfprintf(stderr, format, args);
    std::fputs("\n", stderr);
    va_end(args);
    return false;
}

std::u16string ContentPath(const std::string & argument) {
    char16_t path[MAX_PATH];
    if (!HostPathFromSystem(path, MAX_PATH, argument.c_str()) || !PathFromString(path, path, MAX_PATH))
        return {};
    return path;
}

std::string ContentText(const std::u16string & text) {
    // UTF-8 needs at most three bytes per UTF-16 unit; the resize then cuts the string to the
    // length that the conversion returns.
    std::string narrow(text.size() * 3 + 1, 0);
    narrow.resize(StrWideToAnsi(narrow.data(), text.c_str(), static_cast<u32>(narrow.size())));
    return narrow;
}

std::string ContentName(const std::u16string & path) {
    char name[MAX_PATH * 3];
    return HostPathToSystem(name, sizeof(name), path.c_str()) ? name : ContentText(path);
}

static bool FailFile(const std::u16string & path) {
    char reason[256] = {};
    HostErrorText(HostError(), reason, sizeof(reason));
    return ContentFail("%s: %s", ContentName(path).c_str(), reason);
}

bool ContentReadFile(const std::u16string & path, std::vector<u8> * data) {
    const HostFileOwner file = HostFileOpen(path.c_str(), HOST_FILE_READ | HOST_FILE_SHARE_READ);
    u64 bytes;
    if (!file || !HostFileGetSize(file, &bytes)) return FailFile(path);
    data->resize(bytes);
    // A short read is a failure too, so true means that the whole file is in `data`.
    return HostFileRead(file, 0, data->data(), bytes) == bytes || FailFile(path);
}

bool ContentWriteFile(const std::u16string & path, const void * data, usize bytes) {
    const HostFileOwner file =
        HostFileOpen(path.c_str(), HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE);
    return (file && HostFileWrite(file, 0, data, bytes)) || FailFile(path);
}

static u32 CountWords(const char * text) {
    // Counts spaces: "FILE OUT.png" has one and gives 2, so `arguments` must have exactly one
    // space between words.
    return 1 + static_cast<u32>(std::count(text, text + std::strlen(text), ' '));
}

static int Usage() {
    std::puts("usage: ./content COMMAND ARGUMENTS\n");
    std::sort(Commands().begin(), Commands().end(),
              [](const auto & a, const auto & b) { return std::strcmp(a.name, b.name) < 0; });
    for (const ContentCommand & command : Commands())
        std::printf("  %-8s %-22s %s\n", command.name, command.arguments, command.help);
    return 1;
}

static bool FlushOutput() {
    // Output is buffered, so a full disk may show only at the flush; ferror also finds errors of
    // earlier writes.
    return (!std::fflush(stdout) && !std::ferror(stdout)) || ContentFail("the output cannot be written");
}

int main(int argc, char ** argv) {
    std::signal(SIGXFSZ, SIG_IGN);  // a write beyond the file size limit then fails, and is reported
    // Without a command, argc is 1 and both ends are argv + 1, which gives an empty list.
    const ContentArgs args(argv + std::min(argc, 2), argv + argc);
    for (const ContentCommand & command : Commands())
        if (argc > 1 && !std::strcmp(command.name, argv[1]) && args.size() == CountWords(command.arguments))
            return command.run(args) && FlushOutput() ? 0 : 1;
    return Usage();
}
