/*
 * Keeps the command line's flags, texts and numbers in three static tables and gives access to
 * them by id. ParamParse walks the switch table once and stores each result through the same small
 * accessors that the getters and setters use. The three kinds share one numbering of ids, so the
 * accessors for texts and numbers subtract the first id of their kind to get an index. Nothing
 * here takes a lock.
 */
#include "qv/param/param.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "base/services/cmd.h"

static constexpr CmdDef SWITCHES[] = {
    {CMD_TYPE_STRING, u"authsrv", PARAM_STRING_AUTH_SRV},
    {CMD_TYPE_BOOL, u"bmp", PARAM_FLAG_BMP},
    {CMD_TYPE_STRING, u"character", PARAM_STRING_CHARACTER},
    {CMD_TYPE_BOOL, u"diag", PARAM_FLAG_DIAG},
    {CMD_TYPE_BOOL, u"dsound", PARAM_FLAG_DSOUND},
    {CMD_TYPE_BOOL, u"dx8", PARAM_FLAG_DX8},
    {CMD_TYPE_STRING, u"email", PARAM_STRING_EMAIL},
    {CMD_TYPE_BOOL, u"exit", PARAM_FLAG_EXIT},
    {CMD_TYPE_UNSIGNED, u"fps", PARAM_VALUE_FPS},
    {CMD_TYPE_BOOL, u"fqdn", PARAM_FLAG_FQDN},
    {CMD_TYPE_BOOL, u"lodfull", PARAM_FLAG_LOD_FULL},
    {CMD_TYPE_BOOL, u"image", PARAM_FLAG_IMAGE},
    {CMD_TYPE_STRING, u"map", PARAM_STRING_MAP},
    {CMD_TYPE_BOOL, u"mce", PARAM_FLAG_MCE},
    {CMD_TYPE_BOOL, u"mute", PARAM_FLAG_MUTE},
    {CMD_TYPE_BOOL, u"newauth", PARAM_FLAG_NEW_AUTH},
    {CMD_TYPE_BOOL, u"oldauth", PARAM_FLAG_OLD_AUTH},
    {CMD_TYPE_BOOL, u"oldfov", PARAM_FLAG_OLD_FOV},
    {CMD_TYPE_STRING, u"password", PARAM_STRING_PASSWORD},
    {CMD_TYPE_BOOL, u"perf", PARAM_FLAG_PERF},
    {CMD_TYPE_UNSIGNED, u"port", PARAM_VALUE_PORT},
    {CMD_TYPE_STRING, u"portal", PARAM_STRING_PORTAL},
    {CMD_TYPE_STRING, u"portaldll", PARAM_STRING_PORTAL_DLL},
    {CMD_TYPE_BOOL, u"repair", PARAM_FLAG_REPAIR},
    {CMD_TYPE_BOOL, u"resetmap", PARAM_FLAG_RESET_MAP},
    {CMD_TYPE_BOOL, u"nofqdn", PARAM_FLAG_NO_FQDN},
    {CMD_TYPE_BOOL, u"noshaders", PARAM_FLAG_NO_SHADERS},
    {CMD_TYPE_BOOL, u"nosound", PARAM_FLAG_NO_SOUND},
    {CMD_TYPE_BOOL, u"noui", PARAM_FLAG_NO_UI},
    {CMD_TYPE_BOOL, u"sndasio", PARAM_FLAG_SND_ASIO},
    {CMD_TYPE_BOOL, u"sndfastbuf", PARAM_FLAG_SND_FAST_BUF},
    {CMD_TYPE_BOOL, u"sndwinmm", PARAM_FLAG_SND_WINMM},
    {CMD_TYPE_BOOL, u"uninstall", PARAM_FLAG_UNINSTALL},
    {CMD_TYPE_BOOL, u"update", PARAM_FLAG_UPDATE},
    {CMD_TYPE_BOOL, u"windowed", PARAM_FLAG_WINDOWED},
    {CMD_TYPE_BOOL, u"prefresetlocal", PARAM_FLAG_PREF_RESET_LOCAL},
};

static bool s_isParsed;
static u32 s_flags[PARAM_FLAG_END];
static char16_t s_strings[PARAM_STRING_END - PARAM_STRING_FIRST][PARAM_STRING_CHARS];
static u32 s_values[PARAM_VALUE_END - PARAM_VALUE_FIRST];

static u32 & FlagRef(u32 id) {
    ASSERT(id < ArrayLength(s_flags));
    return s_flags[id];
}
static char16_t * StringBuffer(u32 id) {
    // The subtraction is unsigned, so one comparison checks both ends: id 45 gives index 6, while
    // id 38 wraps to 4294967295 and fails.
    ASSERT(id - PARAM_STRING_FIRST < ArrayLength(s_strings));
    return s_strings[id - PARAM_STRING_FIRST];
}
static u32 & ValueRef(u32 id) {
    ASSERT(id - PARAM_VALUE_FIRST < ArrayLength(s_values));
    return s_values[id - PARAM_VALUE_FIRST];
}

void ParamParse() {
    if (s_isParsed) return;
    // Later calls return above, so a second parse can't overwrite what the setters have changed
    // since.
    s_isParsed = true;
    const HCmdParser parser = CmdParserCreate(SWITCHES, ArrayLength(SWITCHES));
    CmdParserParse(parser);
    for (const CmdDef & def : SWITCHES) {
        const uptr value = CmdParserGetValue(parser, def.id);
        switch (def.flags & CMD_TYPE_MASK) {
        case CMD_TYPE_BOOL: FlagRef(def.id) = static_cast<u32>(value); break;
        // The text is copied into the static buffer here, so it outlives the parser, which is
        // closed after the loop.
        case CMD_TYPE_STRING: ParamSetString(def.id, CmdParserGetString(parser, def.id)); break;
        case CMD_TYPE_UNSIGNED: ValueRef(def.id) = static_cast<u32>(value); break;
        default: ASSERT_NO_CASE(def.flags & CMD_TYPE_MASK);
        }
    }
    HandleClose(parser);
}

u32 ParamGetFlag(u32 id) { return FlagRef(id); }
// Returns the live buffer, not a copy: a later ParamSetString for the same id changes the text
// that the caller holds.
const char16_t * ParamGetString(u32 id) { return StringBuffer(id); }
u32 ParamGetValue(u32 id) { return ValueRef(id); }
void ParamSetFlag(u32 id, u32 value) { FlagRef(id) = value; }
// text must not point into the buffer of the same id, because the wipe comes before the copy.
void ParamSetString(u32 id, const char16_t * text) {
    MemWipe(StringBuffer(id), PARAM_STRING_CHARS * sizeof(char16_t));  // the old text may be a longer secret
    StrCopy(StringBuffer(id), text, PARAM_STRING_CHARS);
}
