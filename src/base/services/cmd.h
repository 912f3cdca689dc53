// cmd.h - turns a command line into the values that a table of definitions asks for.
//
// Switches begin with '-' or '/' and are known by their names; what remains are positional arguments.
//
//     -windowed  /windowed+        a boolean; '-' behind it switches it off
//     -fps 30  -fps=30  -fps:30  -fps30
//     -ab                          the booleans a and b in one
//     "-email=two words"
//     @more.txt                    goes on with the text of that file
//
// Every problem goes to the caller's error procedure. A malformed value leaves its switch at what could be
// read of it, and the parse goes on.
#pragma once
#include "base/rtl/handle.h"

// A definition's flags: a kind, a type, and for booleans the default.
constexpr u32 CMD_KIND_MASK = 0xFF;
constexpr u32 CMD_KIND_SWITCH = 0;
constexpr u32 CMD_KIND_REQUIRED = 2;  // positional; every other kind is an optional one
constexpr u32 CMD_KIND_OPTIONAL = 1;

constexpr u32 CMD_TYPE_MASK = 0xFF00;
constexpr u32 CMD_TYPE_BOOL = 0x000;
constexpr u32 CMD_TYPE_FLOAT = 0x100;
constexpr u32 CMD_TYPE_INT = 0x200;
constexpr u32 CMD_TYPE_STRING = 0x300;
constexpr u32 CMD_TYPE_UNSIGNED = 0x400;

constexpr u32 CMD_DEFAULT_ON = 0x20000;
constexpr u32 CMD_CASE_SENSITIVE = 0x1000000;

struct CmdDef {
    u32 flags;
    const char16_t * name;  // of a switch; null for positional arguments
    u32 id;                 // asks for the value later
};

enum CmdError : u32 {
    CMD_ERROR_INVALID_ARGUMENT,
    CMD_ERROR_INVALID_FILE,
    CMD_ERROR_INVALID_VALUE,
    CMD_ERROR_TOO_FEW,
    CMD_ERROR_TOO_MANY,
};

HANDLE_TYPE(HCmdParser);

// The texts live only during the call; both are empty where the error has none.
using CmdErrorProc = void (*)(const char16_t * message, u32 code, const char16_t * first,
                              const char16_t * second, void * user);
using CmdExtraProc = bool (*)(const char16_t * token, void * user);  // takes what no definition takes

HCmdParser CmdParserCreate(const CmdDef * defs, u32 count);  // the names outlive it

// False when an argument is unknown, missing or too many, or a file cannot be read. Either procedure may be
// null. Without a command line, that of this process is parsed.
bool CmdParserParse(HCmdParser parser, CmdExtraProc extraProc = nullptr, CmdErrorProc errorProc = nullptr,
                    const char16_t * commandLine = nullptr, void * user = nullptr);

// The value of a definition: 0 or 1, a number, the bits of a float, or a pointer to text that lives as
// long as the parser.
uptr CmdParserGetValue(HCmdParser parser, u32 id);
inline const char16_t * CmdParserGetString(HCmdParser parser, u32 id) {
    return reinterpret_cast<const char16_t *>(CmdParserGetValue(parser, id));
}
