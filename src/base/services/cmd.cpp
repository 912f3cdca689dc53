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

static constexpr u32 MAX_FILE_DEPTH = 16;  // limit for argument files that refer to further files

namespace {
struct Arg {
    CmdDef def;
    u32 nameLength;
    uptr value;
    char16_t * text;  // owned copy of a string value

    u32 GetType() const { return def.flags & CMD_TYPE_MASK; }
    u32 GetKind() const { return def.flags & CMD_KIND_MASK; }
    bool Equals(const char16_t * a, const char16_t * b, u32 chars) const {
        return !(def.flags & CMD_CASE_SENSITIVE ? StrCmp(a, b, chars) : StrCmpI(a, b, chars));
    }
};

struct ParseState {  // the state of one parse, apart from the values
    CmdExtraProc extraProc;
    CmdErrorProc errorProc;
    void * userData;
    Arg * pendingSwitch = nullptr;  // a switch that takes the next token as its value
    u32 positionalCount = 0;        // number of positional arguments that were set
    u32 fileDepth = 0;

    void ReportError(CmdError code, const char16_t * first = u"", const char16_t * second = u"") const;
};

class CCmdParser : public CHandleObject {
public:
    CCmdParser(const CmdDef * defs, u32 count);
    ~CCmdParser() override {
        for (const Arg & arg : m_args) MemFree(arg.text);
    }
    const Arg * FindArg(u32 id) const {
        for (const Arg & arg : m_args)
            if (arg.def.id == id) return &arg;
        return nullptr;
    }
    bool Parse(ParseState * state, const char16_t * commandLine);

private:
    bool ParseTokens(ParseState * state, const char16_t * text);
    bool ParseFile(ParseState * state, const char16_t * name);
    bool ParseSwitches(ParseState * state, const char16_t * token);
    Arg * MatchSwitch(const char16_t ** name, const Arg * previous);
    Arg * MatchAfterPrefix(const char16_t * name, const Arg * previous, u32 sharedLength);
    void SetValue(const ParseState & state, Arg * arg, const char16_t * text);

    TArray<Arg> m_args;
    TArray<u32> m_positionals;  // indices into m_args; required ones first
    u32 m_requiredCount = 0;
};
}  // namespace

void ParseState::ReportError(CmdError code, const char16_t * first, const char16_t * second) const {
    static constexpr const char16_t * MESSAGES[] = {u"Invalid argument: %s", u"Invalid file: %s",
                                                    u"Argument %s invalid value: %s", u"Too few arguments",
                                                    u"Too many arguments: %s"};
    if (!errorProc) return;
    TArray<char16_t> message;
    StrArrayPrintfRaw(&message, MESSAGES[code], first, second);
    errorProc(message.Data(), code, first, second, userData);
}

CCmdParser::CCmdParser(const CmdDef * defs, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        Arg arg = {.def = defs[i], .nameLength = 0, .value = 0, .text = nullptr};
        ASSERT((arg.GetKind() == CMD_KIND_SWITCH) == (arg.def.name != nullptr));
        if (arg.def.name) arg.nameLength = StrLen(arg.def.name);
        switch (arg.GetType()) {
        case CMD_TYPE_BOOL: arg.value = (arg.def.flags & CMD_DEFAULT_ON) != 0; break;
        case CMD_TYPE_STRING: arg.value = reinterpret_cast<uptr>(u""); break;
        case CMD_TYPE_FLOAT:
        case CMD_TYPE_INT:
        case CMD_TYPE_UNSIGNED: break;
        default: ASSERT_NO_CASE(argType);
        }
        if (arg.GetKind() == CMD_KIND_REQUIRED)
            m_positionals.Insert(m_requiredCount++, i);
        else if (arg.GetKind() != CMD_KIND_SWITCH)
            m_positionals.Add(i);
        m_args.Add(arg);
    }
}

// --- Tokens

bool CCmdParser::Parse(ParseState * state, const char16_t * commandLine) {
    if (!ParseTokens(state, commandLine)) return false;
    if (state->positionalCount >= m_requiredCount) return true;
    state->ReportError(CMD_ERROR_TOO_FEW);
    return false;
}

bool CCmdParser::ParseTokens(ParseState * state, const char16_t * text) {
    for (TArray<char16_t> token; StrTokenArray(&text, &token, TOKEN_SEPARATORS); token.Clear()) {
        const char16_t * value = token.Data();
        if (state->pendingSwitch) {
            SetValue(*state, std::exchange(state->pendingSwitch, nullptr), value);
        } else if ((value[0] == '-' || value[0] == '/') && ParseSwitches(state, value)) {
            continue;
        } else if (value[0] == '@') {
            if (!ParseFile(state, value + 1)) return false;
        } else if (state->positionalCount < m_positionals.Count()) {
            SetValue(*state, &m_args[m_positionals[state->positionalCount++]], value);
        } else if (!state->extraProc || !state->extraProc(value, state->userData)) {
            state->ReportError(CMD_ERROR_TOO_MANY, value);
            return false;
        }
    }
    return true;
}

static bool ReadTextFile(const char16_t * name, TArray<char16_t> * text) {
    char16_t path[MAX_PATH];  // a full path, because a short name could be an encoded file id
    if (!PathFromString(path, name, ArrayLength(path))) return false;
    const HandleOwner<HFile> file = FileOpen(path, FILE_OPEN_READ);
    if (!file) return false;
    u32 bytes;
    const char16_t * content = FileLockText(file, &bytes);
    text->AddArray(content + 1, bytes / sizeof(char16_t) - 1);  // without the byte-order mark
    text->Add(0);
    FileUnlock(file, content);
    return true;
}

bool CCmdParser::ParseFile(ParseState * state, const char16_t * name) {
    TArray<char16_t> text;
    if (state->fileDepth == MAX_FILE_DEPTH || !ReadTextFile(name, &text)) {
        state->ReportError(CMD_ERROR_INVALID_FILE, name);
        return false;
    }
    ++state->fileDepth;
    const bool isParsed = ParseTokens(state, text.Data());
    --state->fileDepth;
    return isParsed;
}

// --- Switches

// A token can contain several switches, written together or each with its own '-' or '/'.
bool CCmdParser::ParseSwitches(ParseState * state, const char16_t * token) {
    const Arg * previous = nullptr;
    for (TArray<char16_t> name; StrTokenArray(&token, &name, SWITCH_SEPARATORS); name.Clear()) {
        const char16_t * remaining = name.Data();
        Arg * arg;
        for (;;) {
            arg = MatchSwitch(&remaining, previous);
            if (!arg) {
                state->ReportError(CMD_ERROR_INVALID_ARGUMENT, remaining);
                return false;
            }
            previous = arg;
            if (!*remaining || arg->GetType() != CMD_TYPE_BOOL) break;
            SetValue(*state, arg, u"");
        }

        if (*token == '=' || *token == ':') {  // also if the token continues: "-fpslimit=30"
            SetValue(*state, arg, token + 1);
            return true;
        }
        if (*remaining) {  // the value follows the name directly, up to the end of the token
            SetValue(*state, arg, token - StrLen(remaining));
            return true;
        }
        if (arg->GetType() != CMD_TYPE_BOOL) {
            state->pendingSwitch = arg;
            return true;
        }
        const char16_t sign[] = {*token, 0};
        const bool hasSign = *token == '+' || *token == '-';
        SetValue(*state, arg, hasSign ? sign : u"");
        token += hasSign;
    }
    return true;
}

// Returns the switch whose name starts at the cursor, and advances the cursor.
Arg * CCmdParser::MatchSwitch(const char16_t ** name, const Arg * previous) {
    // After another switch in the same token, the prefix that both names share may be left out: "dx" followed by "y"
    // means "dy", if that exists.
    for (u32 sharedLength = previous ? previous->nameLength : 0;; --sharedLength) {
        Arg * arg = MatchAfterPrefix(*name, previous, sharedLength);
        if (arg) *name += arg->nameLength - sharedLength;
        if (arg || !sharedLength) return arg;
    }
}

// Prefers the first switch that matches the whole name; otherwise the longest match, and the last one of equal
// length.
Arg * CCmdParser::MatchAfterPrefix(const char16_t * name, const Arg * previous, u32 sharedLength) {
    Arg * bestMatch = nullptr;
    for (Arg & arg : m_args) {
        if (arg.GetKind() != CMD_KIND_SWITCH || arg.nameLength <= sharedLength) continue;
        if (bestMatch && arg.nameLength < bestMatch->nameLength) continue;
        if (sharedLength && !arg.Equals(arg.def.name, previous->def.name, sharedLength)) continue;
        if (!arg.Equals(arg.def.name + sharedLength, name, arg.nameLength - sharedLength)) continue;
        bestMatch = &arg;
        if (!name[arg.nameLength - sharedLength]) break;
    }
    return bestMatch;
}

// --- Values

void CCmdParser::SetValue(const ParseState & state, Arg * arg, const char16_t * text) {
    const char16_t * end = text;
    switch (arg->GetType()) {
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
    case CMD_TYPE_INT: arg->value = static_cast<u32>(StrToInt(text, &end, STR_BASE_FROM_PREFIX)); break;
    case CMD_TYPE_UNSIGNED: arg->value = StrToUnsigned(text, &end, STR_BASE_FROM_PREFIX); break;
    }
    if (*end) state.ReportError(CMD_ERROR_INVALID_VALUE, arg->def.name ? arg->def.name : u"", text);
}

// --- The public functions

static CCmdParser * GetParser(HCmdParser parser) {
    auto * ptr = HandleGetObject<CCmdParser>(parser, ACCESS_KEY);
    ASSERT(ptr);
    return ptr;
}

HCmdParser CmdParserCreate(const CmdDef * defs, u32 count) {
    return HandleCreate<HCmdParser>(new CCmdParser(defs, count), ACCESS_KEY);
}

bool CmdParserParse(HCmdParser parser, CmdExtraProc extraProc, CmdErrorProc errorProc,
                    const char16_t * commandLine, void * userData) {
    if (!commandLine) {
        commandLine = OsGetCommandLine();
        StrToken(&commandLine, nullptr, 0, TOKEN_SEPARATORS);  // skips the name of the program
    }
    ParseState state = {extraProc, errorProc, userData};
    return GetParser(parser)->Parse(&state, commandLine);
}

uptr CmdParserGetValue(HCmdParser parser, u32 id) {
    const Arg * arg = GetParser(parser)->FindArg(id);
    ASSERT(arg);
    return arg->value;
}
