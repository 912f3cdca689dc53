#include "base/services/cmd.h"
#include "base/archive/file.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include <bit>

static constexpr u32 ACCESS_KEY = 0x00636D64;  // "cmd"

#define TOKEN_SEPARATORS u" \"\t\r\n\x1A"
static constexpr const char16_t * SWITCH_SEPARATORS = TOKEN_SEPARATORS u"-/=:+";

static constexpr u32 FILE_NESTING_MAX = 16;  // files that name further files

namespace {
struct Arg {
    CmdDef def;
    u32 nameLength;
    uptr value;
    char16_t * text;  // the parser's copy of a string value

    u32 Type() const { return def.flags & CMD_TYPE_MASK; }
    u32 Kind() const { return def.flags & CMD_KIND_MASK; }
    bool Equals(const char16_t * a, const char16_t * b, u32 chars) const {
        return !(def.flags & CMD_CASE_SENSITIVE ? StrCmp(a, b, chars) : StrCmpI(a, b, chars));
    }
};

struct ParseRun {  // what one parse knows besides the values
    CmdExtraProc extraProc;
    CmdErrorProc errorProc;
    void * user;
    Arg * waiting = nullptr;  // a switch whose value is the next token
    u32 positionals = 0;      // how many have their value
    u32 nesting = 0;

    void Report(CmdError code, const char16_t * first = u"", const char16_t * second = u"") const;
};

class CCmdParser : public CHandleObject {
public:
    CCmdParser(const CmdDef * defs, u32 count);
    ~CCmdParser() override {
        for (const Arg & arg : m_args) MemFree(arg.text);
    }
    const Arg * Find(u32 id) const {
        for (const Arg & arg : m_args)
            if (arg.def.id == id) return &arg;
        return nullptr;
    }
    bool Parse(ParseRun * run, const char16_t * commandLine);

private:
    bool ParseTokens(ParseRun * run, const char16_t * text);
    bool ParseFile(ParseRun * run, const char16_t * name);
    bool ParseSwitches(ParseRun * run, const char16_t * token);
    Arg * MatchSwitch(const char16_t ** name, const Arg * before);
    Arg * MatchLevel(const char16_t * name, const Arg * before, u32 shared);
    void SetValue(const ParseRun & run, Arg * arg, const char16_t * text);

    TArray<Arg> m_args;
    TArray<u32> m_positionals;  // first the required ones
    u32 m_required = 0;
};
}  // namespace

void ParseRun::Report(CmdError code, const char16_t * first, const char16_t * second) const {
    static constexpr const char16_t * MESSAGES[] = {u"Invalid argument: %s", u"Invalid file: %s",
                                                    u"Argument %s invalid value: %s", u"Too few arguments",
                                                    u"Too many arguments: %s"};
    if (!errorProc) return;
    TArray<char16_t> message;
    StrArrayPrintfRaw(&message, MESSAGES[code], first, second);
    errorProc(message.Data(), code, first, second, user);
}

CCmdParser::CCmdParser(const CmdDef * defs, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        Arg arg = {defs[i], 0, 0, nullptr};
        ASSERT((arg.Kind() == CMD_KIND_SWITCH) == (arg.def.name != nullptr));
        if (arg.def.name) arg.nameLength = StrLen(arg.def.name);
        switch (arg.Type()) {
        case CMD_TYPE_BOOL: arg.value = (arg.def.flags & CMD_DEFAULT_ON) != 0; break;
        case CMD_TYPE_STRING: arg.value = reinterpret_cast<uptr>(u""); break;
        case CMD_TYPE_FLOAT:
        case CMD_TYPE_INT:
        case CMD_TYPE_UNSIGNED: break;
        default: ASSERT_NO_CASE(argType);
        }
        if (arg.Kind() == CMD_KIND_REQUIRED)
            m_positionals.Insert(m_required++, i);
        else if (arg.Kind() != CMD_KIND_SWITCH)
            m_positionals.Add(i);
        m_args.Add(arg);
    }
}

// --- Tokens

bool CCmdParser::Parse(ParseRun * run, const char16_t * commandLine) {
    if (!ParseTokens(run, commandLine)) return false;
    if (run->positionals >= m_required) return true;
    run->Report(CMD_ERROR_TOO_FEW);
    return false;
}

bool CCmdParser::ParseTokens(ParseRun * run, const char16_t * text) {
    for (TArray<char16_t> token; StrTokenArray(&text, &token, TOKEN_SEPARATORS); token.Clear()) {
        const char16_t * value = token.Data();
        if (run->waiting) {
            SetValue(*run, std::exchange(run->waiting, nullptr), value);
        } else if ((value[0] == '-' || value[0] == '/') && ParseSwitches(run, value)) {
            continue;
        } else if (value[0] == '@') {
            if (!ParseFile(run, value + 1)) return false;
        } else if (run->positionals < m_positionals.Count()) {
            SetValue(*run, &m_args[m_positionals[run->positionals++]], value);
        } else if (!run->extraProc || !run->extraProc(value, run->user)) {
            run->Report(CMD_ERROR_TOO_MANY, value);
            return false;
        }
    }
    return true;
}

static bool ReadText(const char16_t * name, TArray<char16_t> * text) {
    char16_t path[MAX_PATH];  // in full: a short name could be taken for a file id
    if (!PathFromString(path, name, ArrayLength(path))) return false;
    const HandleOwner<HFile> file = FileOpen(path, FILE_OPEN_READ);
    if (!file) return false;
    u32 bytes;
    const char16_t * content = FileLockText(file, &bytes);
    text->AddArray(content + 1, bytes / sizeof(char16_t) - 1);  // behind the byte-order mark
    text->Add(0);                                               // the file may end in half a character
    FileUnlock(file, content);
    return true;
}

bool CCmdParser::ParseFile(ParseRun * run, const char16_t * name) {
    TArray<char16_t> text;
    if (run->nesting == FILE_NESTING_MAX || !ReadText(name, &text)) {
        run->Report(CMD_ERROR_INVALID_FILE, name);
        return false;
    }
    ++run->nesting;
    const bool isParsed = ParseTokens(run, text.Data());
    --run->nesting;
    return isParsed;
}

// --- Switches

// One token can hold several: names that run together, or each with its own '-' or '/'.
bool CCmdParser::ParseSwitches(ParseRun * run, const char16_t * token) {
    const Arg * before = nullptr;
    for (TArray<char16_t> name; StrTokenArray(&token, &name, SWITCH_SEPARATORS); name.Clear()) {
        const char16_t * rest = name.Data();
        Arg * arg;
        for (;;) {
            arg = MatchSwitch(&rest, before);
            if (!arg) {
                run->Report(CMD_ERROR_INVALID_ARGUMENT, rest);
                return false;
            }
            before = arg;
            if (!*rest || arg->Type() != CMD_TYPE_BOOL) break;
            SetValue(*run, arg, u"");
        }

        if (*token == '=' || *token == ':') {  // also behind a longer word: "-fpslimit=30"
            SetValue(*run, arg, token + 1);
            return true;
        }
        if (*rest) {  // the value follows the name at once, and runs to the token's end
            SetValue(*run, arg, token - StrLen(rest));
            return true;
        }
        if (arg->Type() != CMD_TYPE_BOOL) {
            run->waiting = arg;
            return true;
        }
        const char16_t sign[] = {*token, 0};
        const bool hasSign = *token == '+' || *token == '-';
        SetValue(*run, arg, hasSign ? sign : u"");
        token += hasSign;
    }
    return true;
}

// The switch that the name begins with; moves the name behind it. Behind another switch of the same token a
// name may leave out what both have in common: "dx" and then "y" means "dy", if there is one.
Arg * CCmdParser::MatchSwitch(const char16_t ** name, const Arg * before) {
    for (u32 shared = before ? before->nameLength : 0;; --shared) {
        Arg * arg = MatchLevel(*name, before, shared);
        if (arg) *name += arg->nameLength - shared;
        if (arg || !shared) return arg;
    }
}

// The first switch that takes the whole name wins; otherwise the longest, and of equal ones the last.
Arg * CCmdParser::MatchLevel(const char16_t * name, const Arg * before, u32 shared) {
    Arg * best = nullptr;
    for (Arg & arg : m_args) {
        if (arg.Kind() != CMD_KIND_SWITCH || arg.nameLength <= shared) continue;
        if (best && arg.nameLength < best->nameLength) continue;
        if (shared && !arg.Equals(arg.def.name, before->def.name, shared)) continue;
        if (!arg.Equals(arg.def.name + shared, name, arg.nameLength - shared)) continue;
        best = &arg;
        if (!name[arg.nameLength - shared]) break;
    }
    return best;
}

// --- Values

void CCmdParser::SetValue(const ParseRun & run, Arg * arg, const char16_t * text) {
    const char16_t * end = text;
    switch (arg->Type()) {
    case CMD_TYPE_BOOL:
        if (!text[0])
            arg->value = !(arg->def.flags & CMD_DEFAULT_ON);
        else if ((text[0] == '+' || text[0] == '-') && !text[1])
            arg->value = text[0] == '+';
        else
            break;
        return;
    case CMD_TYPE_STRING:
        MemFree(std::exchange(arg->text, StrDup(text)));
        arg->value = reinterpret_cast<uptr>(arg->text);
        return;
    case CMD_TYPE_FLOAT: arg->value = std::bit_cast<u32>(StrToFloat(text, &end)); break;
    case CMD_TYPE_INT: arg->value = static_cast<u32>(StrToInt(text, &end, 0)); break;
    case CMD_TYPE_UNSIGNED: arg->value = StrToUnsigned(text, &end, 0); break;
    }
    if (*end) run.Report(CMD_ERROR_INVALID_VALUE, arg->def.name ? arg->def.name : u"", text);
}

// --- The interface

static CCmdParser * GetParser(HCmdParser parser) {
    auto * ptr = HandleGetObject<CCmdParser>(parser, ACCESS_KEY);
    ASSERT(ptr);
    return ptr;
}

HCmdParser CmdParserCreate(const CmdDef * defs, u32 count) {
    return HandleCreate<HCmdParser>(new CCmdParser(defs, count), ACCESS_KEY);
}

bool CmdParserParse(HCmdParser parser, CmdExtraProc extraProc, CmdErrorProc errorProc,
                    const char16_t * commandLine, void * user) {
    if (!commandLine) {
        commandLine = OsGetCommandLine();
        StrToken(&commandLine, nullptr, 0, TOKEN_SEPARATORS);  // the program
    }
    ParseRun run = {extraProc, errorProc, user};
    return GetParser(parser)->Parse(&run, commandLine);
}

uptr CmdParserGetValue(HCmdParser parser, u32 id) {
    const Arg * arg = GetParser(parser)->Find(id);
    ASSERT(arg);
    return arg->value;
}
