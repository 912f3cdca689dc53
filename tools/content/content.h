// content.h - defines the commands of ./content, and has their shared functions.
//
//     CONTENT_COMMAND(list, "FILE", "lists the streams of an archive") {
//         const std::u16string path = ContentPath(args[0]);
//         ...
//         return ContentFail("'%s' is not a data archive", args[0].c_str());
//     }
//
// A command receives as many arguments as it declares, and returns true on success. Otherwise it prints the cause in one line.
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

[[gnu::format(printf, 1, 2)]] bool ContentFail(const char * format, ...);  // returns false

std::u16string ContentPath(const std::string & argument);  // converts a system path to the program's form
std::string ContentText(const std::u16string & text);
std::string ContentName(const std::u16string & path);  // converts it back, for messages

// Both print the cause of a failure.
bool ContentReadFile(const std::u16string & path, std::vector<u8> * data);
bool ContentWriteFile(const std::u16string & path, const void * data, usize bytes);

#define CONTENT_COMMAND(name, arguments, help)                                                               \
    static bool Command##name(const ContentArgs & args);                                                     \
    static const bool s_command##name = ContentAddCommand({#name, arguments, help, Command##name});          \
    static bool Command##name(const ContentArgs & args)
