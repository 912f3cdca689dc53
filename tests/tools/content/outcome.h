// outcome.h - runs the content tool that was built beside this test program.
#pragma once
#include <cstdio>
#include <filesystem>
#include <string>
#include <sys/wait.h>

struct Outcome {
    int status;
    std::string output;  // errors too
};

inline std::string ContentProgram() {  // for a shell
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    return "'" + (build / "content").string() + "'";
}

inline Outcome Content(const std::string & arguments) {
    const auto command = ContentProgram() + " " + arguments + " 2>&1";
    std::FILE * pipe = popen(command.c_str(), "r");
    Outcome outcome;
    char text[256];
    while (std::fgets(text, sizeof(text), pipe)) outcome.output += text;
    outcome.status = WEXITSTATUS(pclose(pipe));
    return outcome;
}
