#include "qv/lang/lang.h"
#include "base/os/system/sysinfo.h"

static constexpr TextId NAME_FIRST{25660}, SHORT_NAME_FIRST{25672};  // twelve each, by slot
static constexpr u32 SLOTS[LANG_SLOTS] = {TEXT_ENGLISH,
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
    const u32 users = OsGetUserLanguage();
    return LangIsAudioLanguage(users) ? users : u32{TEXT_ENGLISH};
}

u32 LangAudioFromText(u32 language) {
    if (language == TEXT_CHINESE_TRADITIONAL) return TEXT_CHINESE_SIMPLIFIED;  // one recording serves both
    return LangIsAudioLanguage(language) ? language : u32{TEXT_ENGLISH};
}

static TextId NameOf(u32 language, TextId first) {
    for (u32 slot = 0; slot < LANG_SLOTS; ++slot)
        if (SLOTS[slot] == language) return TextId{first + slot};
    return TEXT_UNKNOWN;
}

TextId LangGetNameTextId(u32 language) { return NameOf(language, NAME_FIRST); }
TextId LangGetShortNameTextId(u32 language) { return NameOf(language, SHORT_NAME_FIRST); }
u32 LangFromSlot(u32 slot) { return VERIFY(slot < LANG_SLOTS) ? SLOTS[slot] : u32{TEXT_ENGLISH}; }
