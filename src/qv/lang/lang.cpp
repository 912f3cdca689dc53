#include "qv/lang/lang.h"
#include "base/os/system/sysinfo.h"

// Text ids of the first slot; the other slots follow.
static constexpr TextId FIRST_NAME_TEXT{25660}, FIRST_SHORT_NAME_TEXT{25672};
static constexpr u32 SLOT_LANGUAGES[LANG_SLOTS] = {TEXT_ENGLISH,
                                                   TEXT_KOREAN,
                                                   TEXT_FRENCH,
                                                   TEXT_GERMAN,
                                                   TEXT_ITALIAN,
                                                   TEXT_SPANISH,
                                                   TEXT_CHINESE_TRADITIONAL,
                                                   TEXT_CHINESE_SIMPLIFIED,
                                                   TEXT_JAPANESE,
                                                   TEXT_POLISH,
                                                   TEXT_RUSSIAN,
                                                   TEXT_LANGUAGE_17};

bool LangIsTextLanguage(u32 language) {
    return LangGetNameTextId(language) != TEXT_UNKNOWN && language != TEXT_CHINESE_SIMPLIFIED;
}
bool LangIsAudioLanguage(u32 language) {
    return language <= TEXT_SPANISH || language == TEXT_CHINESE_SIMPLIFIED;
}

u32 LangDefaultAudioLanguage(u32 language) {
    if (LangIsAudioLanguage(language)) return language;
    const u32 userLanguage = OsGetUserLanguage();
    return LangIsAudioLanguage(userLanguage) ? userLanguage : u32{TEXT_ENGLISH};
}

u32 LangAudioFromText(u32 language) {
    if (language == TEXT_CHINESE_TRADITIONAL) return TEXT_CHINESE_SIMPLIFIED;  // one recording serves both
    return LangIsAudioLanguage(language) ? language : u32{TEXT_ENGLISH};
}

static TextId FindNameTextId(u32 language, TextId firstTextId) {
    for (u32 slot = 0; slot < LANG_SLOTS; ++slot)
        if (SLOT_LANGUAGES[slot] == language) return TextId{firstTextId + slot};
    return TEXT_UNKNOWN;
}

TextId LangGetNameTextId(u32 language) { return FindNameTextId(language, FIRST_NAME_TEXT); }
TextId LangGetShortNameTextId(u32 language) { return FindNameTextId(language, FIRST_SHORT_NAME_TEXT); }
u32 LangFromSlot(u32 slot) { return VERIFY(slot < LANG_SLOTS) ? SLOT_LANGUAGES[slot] : u32{TEXT_ENGLISH}; }
