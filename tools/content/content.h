// content.h - what ./content can do: one source file a group of commands.
//
//     CONTENT_COMMAND(list, "FILE", "names the streams of an archive") {
//         const std::u16string path = ContentPath(args[0]);
//         ...
//         return ContentFail("'%s' is no archive", args[0].c_str());
//     }
//
// A command gets as many arguments as it names, and gives true when all is well. When not, it has said why in
// one line.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

using ContentArgs = std::vector<std::string>;

struct ContentCommand {
    const char * name;
    const char * arguments;  // "FOLDER FILE"
    const char * help;
    bool (*run)(const ContentArgs & args);
};

bool ContentAddCommand(const ContentCommand & command);

[[gnu::format(printf, 1, 2)]] bool ContentFail(const char * format, ...);  // gives false

// As the program writes paths, from what the shell passed.
std::u16string ContentPath(const std::string & argument);
std::string ContentText(const std::u16string & text);
std::string ContentName(const std::u16string & path);  // as the shell knows it, for messages

// Whole files; both say why when they fail.
bool ContentReadFile(const std::u16string & path, std::vector<u8> * data);
bool ContentWriteFile(const std::u16string & path, const void * data, usize bytes);

#define CONTENT_COMMAND(name, arguments, help)                                                               \
    static bool Command##name(const ContentArgs & args);                                                     \
    static const bool s_command##name = ContentAddCommand({#name, arguments, help, Command##name});          \
    static bool Command##name(const ContentArgs & args)
