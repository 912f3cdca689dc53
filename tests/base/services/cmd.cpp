/*
 * Checks the command line parser by turning each outcome into one line of text. Parse builds a
 * parser from the shared switches and a test's positional arguments, runs it, and lists changed
 * values, recorded errors and failure in that order. The tests compare this text with the expected
 * one. Callbacks and argument files get tests of their own, and the fuzz target reuses Parse for
 * arbitrary lines.
 */
#include "base/services/cmd.h"
#include "host/system/file.h"
#include "testlib/fuzz.h"
#include "testlib/path.h"
#include <bit>
#include <filesystem>

// Positional arguments have no name, so Parse prints their number: ID_FILE appears as 13 and
// ID_TARGET as 14.
enum Id : u32 {
    ID_WINDOWED = 1,
    ID_A,
    ID_B,
    ID_DX,
    ID_DY,
    ID_ON,
    ID_FPS,
    ID_SCALE,
    ID_SHIFT,
    ID_MAP,
    ID_MAPX,
    ID_EMAIL,
    ID_FILE,
    ID_TARGET,
};
// The order matters twice: Parse lists values in it, and it decides between names that match
// equally well.
static constexpr CmdDef SWITCHES[] = {
    {CMD_TYPE_BOOL, u"windowed", ID_WINDOWED},
    {CMD_TYPE_BOOL, u"a", ID_A},
    {CMD_TYPE_BOOL | CMD_CASE_SENSITIVE, u"b", ID_B},
    {CMD_TYPE_BOOL, u"dx", ID_DX},
    {CMD_TYPE_BOOL, u"dy", ID_DY},
    {CMD_TYPE_BOOL | CMD_DEFAULT_ON, u"on", ID_ON},
    {CMD_TYPE_UNSIGNED, u"fps", ID_FPS},
    {CMD_TYPE_FLOAT, u"scale", ID_SCALE},
    {CMD_TYPE_INT, u"shift", ID_SHIFT},
    {CMD_TYPE_STRING, u"map", ID_MAP},
    {CMD_TYPE_STRING, u"mapx", ID_MAPX},
    {CMD_TYPE_STRING, u"email", ID_EMAIL},
};

// Writes the code as one digit, which works for codes 0 to 9. An unknown switch "none" becomes "
// !0none,", with nothing after the comma because the second text is empty.
static void RecordError(const char16_t *, u32 code, const char16_t * first, const char16_t * second,
                        void * user) {
    *static_cast<std::u16string *>(user) +=
        u" !" + std::u16string(1, static_cast<char16_t>('0' + code)) + first + u"," + second;
}

// Returns all values that differ from their defaults, then the errors, then whether parsing failed.
static std::u16string Parse(const char16_t * line, std::initializer_list<CmdDef> positionals = {}) {
    std::vector<CmdDef> defs(std::begin(SWITCHES), std::end(SWITCHES));
    defs.insert(defs.end(), positionals.begin(), positionals.end());
    const HCmdParser parser = CmdParserCreate(defs.data(), static_cast<u32>(defs.size()));
    std::u16string errors, result;
    const bool isParsed = CmdParserParse(parser, nullptr, RecordError, line, &errors);
    for (const CmdDef & def : defs) {
        const uptr value = CmdParserGetValue(parser, def.id);
        const std::string name =
            def.name ? std::string(def.name, def.name + std::char_traits<char16_t>::length(def.name))
                     : std::to_string(def.id);
        std::string text;
        switch (def.flags & CMD_TYPE_MASK) {
        case CMD_TYPE_STRING: {
            const std::u16string wide = CmdParserGetString(parser, def.id);
            // An empty string counts as the default and is left out, just as the number 0 is.
            text = wide.empty() ? "" : "'" + std::string(wide.begin(), wide.end()) + "'";
            break;
        }
        case CMD_TYPE_FLOAT:
            // The value holds the bits of an f32 in its low half. Four characters are kept, so 2.5
            // prints as 2.50.
            text = value ? std::to_string(std::bit_cast<f32>(static_cast<u32>(value))).substr(0, 4) : "";
            break;
        case CMD_TYPE_INT: text = value ? std::to_string(static_cast<i32>(value)) : ""; break;
        // A switch that is on by default shows up only when turned off, as on=0.
        default: text = value != ((def.flags & CMD_DEFAULT_ON) != 0) ? std::to_string(value) : "";
        }
        if (!text.empty())
            result += u" " + std::u16string(name.begin(), name.end()) + u"=" +
                      std::u16string(text.begin(), text.end());
    }
    HandleClose(parser);
    return result + errors + (isParsed ? u"" : u" failed");
}

TEST(Cmd, Switches) {
    // Some lines need a trace. In "-a-b" the second minus turns a off, and b follows as another
    // switch. In "-fpslimit=30" the rest of the name up to the equals sign is passed over. The
    // quote in -email="a b" ends the token, so email stays empty and "a b" is one argument too
    // many. Values follow C notation: 036 and 0x1E are both 30.
    const struct {
        const char16_t * line;
        const char16_t * expected;
    } CASES[] = {
        {u"", u""},
        {u"-windowed", u" windowed=1"},
        {u"/WINDOWED+ -on", u" windowed=1 on=0"},
        {u"-windowed -windowed-", u""},
        {u"-windowed=x", u" !2windowed,x"},
        {u"-ab", u" a=1 b=1"},
        {u"/a/b", u" a=1 b=1"},
        {u"-a-b", u" b=1"},
        {u"-aB", u" a=1 !0B, !4-aB, failed"},
        {u"-dxy", u" dx=1 dy=1"},  // the common start of both names may be omitted
        {u"-fps 30", u" fps=30"},
        {u"-fps=0x1E", u" fps=30"},
        {u"-fps:036", u" fps=30"},
        {u"-fps30", u" fps=30"},
        {u"-fpslimit=30", u" fps=30"},
        {u"-fps 30x", u" fps=30 !2fps,30x"},
        {u"-scale 2.5 -shift=-3", u" scale=2.50 shift=-3"},
        {u"-mapx", u""},  // a missing value is ignored
        {u"-mapx 1", u" mapx='1'"},
        {u"-mapy", u" map='y'"},
        {u"-email me@host-1.invalid", u" email='me@host-1.invalid'"},
        {u"-emailme@host-1:25", u" email='me@host-1:25'"},
        {u"\"-email=a b\" -a", u" a=1 email='a b'"},
        {u"-email=\"a b\"", u" !4a b, failed"},
        {u"-none", u" !0none, !4-none, failed"},
        {u"word", u" !4word, failed"},
    };
    for (const auto & test : CASES)
        EXPECT_EQ(Parse(test.line), test.expected)
            << std::string(test.line, test.line + std::char_traits<char16_t>::length(test.line));
}

TEST(Cmd, PositionalArguments) {
    const CmdDef optional = {CMD_KIND_OPTIONAL | CMD_TYPE_STRING, nullptr, ID_TARGET};
    const CmdDef required = {CMD_KIND_REQUIRED | CMD_TYPE_STRING, nullptr, ID_FILE};
    // The required argument is filled first even though the optional one is defined before it. The
    // output still follows the definitions, so 14 precedes 13 in the next line.
    EXPECT_EQ(Parse(u"one -a", {optional, required}), u" a=1 13='one'");
    EXPECT_EQ(Parse(u"one two", {optional, required}), u" 14='two' 13='one'");
    EXPECT_EQ(Parse(u"-a", {optional, required}), u" a=1 !3, failed");
    EXPECT_EQ(Parse(u"one two three", {optional, required}), u" 14='two' 13='one' !4three, failed");
    // A positional argument must not have a name.
    EXPECT_ASSERT(Parse(u"", {{CMD_KIND_REQUIRED, u"name", ID_FILE}}));
}

TEST(Cmd, FirstExactMatchWins) {
    const CmdDef capital = {CMD_TYPE_BOOL, u"B", ID_TARGET};
    // The added B ignores case and so matches too, but the earlier b wins. In "-ba" no name
    // matches the whole token, and there the later definition is chosen.
    EXPECT_EQ(Parse(u"-b", {capital}), u" b=1");
    EXPECT_EQ(Parse(u"-ba", {capital}), u" a=1 B=1");
}

TEST(Cmd, ExtraArgumentsAndErrorsReachCaller) {
    const CmdExtraProc take = [](const char16_t * token, void * user) {
        *static_cast<std::u16string *>(user) += u"offered " + std::u16string(token) + u"|";
        // False refuses the token, which makes it an error and ends the parse.
        return token[0] != 'x';
    };
    const CmdErrorProc report = [](const char16_t * message, u32, const char16_t *, const char16_t *,
                                   void * user) {
        *static_cast<std::u16string *>(user) += std::u16string(message) + u"|";
    };
    const HCmdParser parser = CmdParserCreate(SWITCHES, ArrayLength(SWITCHES));
    std::u16string reported;
    // A bad value does not stop the parse, and neither does the unknown switch, because the
    // callback accepts it after the error. The %s must come out unchanged: user text is never used
    // as a format.
    EXPECT_FALSE(CmdParserParse(parser, take, report, u"-fps=%s -none x -a", &reported));
    EXPECT_EQ(reported, u"Argument fps invalid value: %s|Invalid argument: none|offered -none|offered x|"
                        u"Too many arguments: x|");
    EXPECT_FALSE(CmdParserGetValue(parser, ID_A)) << "the parse ends at the token that nobody takes";
    HandleClose(parser);
}

TEST(Cmd, ArgumentFiles) {
    const TestFolder folder;
    const auto argument = [&](const char * name) { return u" @" + ToProgramPath(folder.File(name)); };
    // Both line endings separate arguments, and quotes group them as on the command line.
    const std::string narrow = "-fps 30\r\n\"-email=a b\"\n-map";
    // A byte order mark makes the parser read UTF-16; the narrow file goes without one.
    const std::u16string wide = u"\uFEFF-a", itself = u"\uFEFF-b" + argument("itself");
    TestWriteFile(folder.File("narrow"), narrow.data(), narrow.size());
    // Sizes are in bytes, two per unit, and leave out the terminator.
    TestWriteFile(folder.File("wide"), wide.data(), wide.size() * 2);
    TestWriteFile(folder.File("itself"), itself.data(), itself.size() * 2);

    // A switch at the end of the file takes the value that follows the file.
    EXPECT_EQ(Parse((argument("narrow") + u" x -on" + argument("wide")).c_str()),
              u" a=1 on=0 fps=30 map='x' email='a b'");
    TestWriteFile(folder.File("empty"), "", 0);
    EXPECT_EQ(Parse((argument("empty") + u" -a").c_str()), u" a=1");
    EXPECT_TRUE(std::u16string(Parse((argument("missing") + u" -a").c_str())).starts_with(u" !1"));
    // A file that names itself must not recurse forever: its switch takes effect, and then reading
    // ends with the file error.
    EXPECT_TRUE(std::u16string(Parse(argument("itself").c_str())).starts_with(u" b=1 !1"));

    // The text has 5 units or 10 bytes, so 9 bytes cut the x in half. Taken as a character, it
    // would be reported as an extra argument.
    TestWriteFile(folder.File("odd"), u"\uFEFF-a x", 9);
    EXPECT_EQ(Parse(argument("odd").c_str()), u" a=1") << "half a character is none";

    TestWriteFile(folder.File("\u8A2D\u5B9A"), "-a", 2);
    // The name has to follow the @ directly, without a folder, so the file is reached through the
    // current directory.
    std::filesystem::current_path(folder.Path());
    EXPECT_EQ(Parse(u"@\u8A2D\u5B9A"), u" a=1") << "a name that looks like a file id";
}

FUZZ_TARGET(CmdParserParse) {
    std::u16string line;
    // A zero would end the line early, and @ would make the parser open files.
    for (usize i = 0; i < bytes; ++i)
        if (data[i] && data[i] != '@') line += static_cast<char16_t>(data[i]);
    Parse(line.c_str(), {{CMD_KIND_OPTIONAL | CMD_TYPE_FLOAT, nullptr, ID_TARGET},
                         {CMD_KIND_REQUIRED | CMD_TYPE_STRING, nullptr, ID_FILE}});
}
