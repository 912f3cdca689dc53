// cmd.h - parses a command line, using a table of argument definitions.
//
// Switches begin with '-' or '/', and are identified by name. All other arguments are positional.
//
//     -windowed  /windowed+        a boolean; a '-' after it switches it off
//     -fps 30  -fps=30  -fps:30  -fps30
//     -ab                          the booleans a and b in one token
//     "-email=two words"
//     @more.txt                    continues with the content of that file
//
// All errors are reported to the caller's error procedure. After an invalid value, the switch has the part that could
// be parsed, and parsing continues.
#pragma once
#include "base/rtl/handle.h"

// A definition's flags are a kind, a type, and the default of a boolean.
constexpr u32 CMD_KIND_MASK = 0xFF;
constexpr u32 CMD_KIND_SWITCH = 0;
constexpr u32 CMD_KIND_REQUIRED = 2;  // positional; all kinds except these two are optional arguments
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
    const char16_t * name;  // name of a switch; null for positional arguments
    u32 id;                 // for CmdParserGetValue
};

enum CmdError : u32 {
    CMD_ERROR_INVALID_ARGUMENT,
    CMD_ERROR_INVALID_FILE,
    CMD_ERROR_INVALID_VALUE,
    CMD_ERROR_TOO_FEW,
    CMD_ERROR_TOO_MANY,
};

HANDLE_TYPE(HCmdParser);

// The strings are valid only during the call. `first` and `second` are empty if the error has no such argument.
using CmdErrorProc = void (*)(const char16_t * message, u32 code, const char16_t * first,
                              const char16_t * second, void * userData);
// Receives tokens that match no definition; false: reject it.
using CmdExtraProc = bool (*)(const char16_t * token, void * userData);

HCmdParser CmdParserCreate(const CmdDef * defs, u32 count);  // the names must outlive the parser

// Returns false if an argument is unknown, missing or superfluous, or if a file cannot be read. Both procedures may
// be null. If commandLine is null, the command line of this process is parsed.
bool CmdParserParse(HCmdParser parser, CmdExtraProc extraProc = nullptr, CmdErrorProc errorProc = nullptr,
                    const char16_t * commandLine = nullptr, void * userData = nullptr);

// Returns 0 or 1 for a boolean, a number, the bits of a float, or a pointer to a string, which is valid as long as
// the parser.
uptr CmdParserGetValue(HCmdParser parser, u32 id);
inline const char16_t * CmdParserGetString(HCmdParser parser, u32 id) {
    return reinterpret_cast<const char16_t *>(CmdParserGetValue(parser, id));
}
