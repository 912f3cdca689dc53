// runcontent.h - runs ./content, the tool for data archives.
#pragma once
#include <cstdio>
#include <filesystem>
#include <string>
#include <sys/wait.h>

struct ContentResult {
    int status;
    std::string output;  // also errors
};

// Starts from the test program's own path, so the current folder doesn't matter: build/tests/x
// leads to build/content.
inline std::string QuotedContentPath() {  // quoted for a shell
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    return "'" + (build / "content").string() + "'";
}

// The shell splits the arguments, so a path with spaces needs its own quotes.
inline ContentResult RunContent(const std::string & arguments) {
    const auto command = QuotedContentPath() + " " + arguments + " 2>&1";
    std::FILE * pipe = popen(command.c_str(), "r");
    ContentResult result;
    char text[256];
    while (std::fgets(text, sizeof(text), pipe)) result.output += text;
    // Waits for the tool to end, which gives its exit status.
    result.status = WEXITSTATUS(pclose(pipe));
    return result;
}
