// The languages of texts and voices: what the player chose, and what he sees while he holds a key.
#include "base/archive/file.h"
#include "base/os/install/install.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/owner.h"
#include "base/services/url.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/consttext.h"
#include "qv/download/dn.h"
#include "qv/lang/lang.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uitext.h"
#include <algorithm>
#include <vector>

static constexpr u32 LANGUAGES_OFFERED = 11;  // from 0 on: what is tried when the chosen one cannot be had

struct Language {
    i32 primary = UI_LANGUAGE_NONE;
    i32 alternate = UI_LANGUAGE_NONE;

    i32 Effective() const { return alternate != UI_LANGUAGE_NONE ? alternate : primary; }
};
static Language s_languages[UI_LANGUAGE_USES];

i32 UiLanguageGet(UiLanguageUse use) {
    return VERIFY(use < UI_LANGUAGE_USES) ? s_languages[use].primary : UI_LANGUAGE_NONE;
}

i32 UiLanguageGetEffective(UiLanguageUse use) {
    return VERIFY(use < UI_LANGUAGE_USES) ? s_languages[use].Effective() : UI_LANGUAGE_NONE;
}

bool UiLanguageIsSimplifiedChinese(u32 language) { return language == TEXT_CHINESE_SIMPLIFIED; }

// --- which one can be had -----------------------------------------------------------------------------

static std::vector<u8> s_whole;  // as the content names them; none: it does not say

static bool IsWhole(u32 language) {
    return s_whole.empty() || std::find(s_whole.begin(), s_whole.end(), language) != s_whole.end();
}

static void ReadWhole() {
    s_whole.clear();
    if (!FileExists(nullptr, CONST_COMPLETE_LANGUAGES_FILE)) return;
    const HandleOwner<HFile> file(FileOpenId(CONST_COMPLETE_LANGUAGES_FILE, FILE_OPEN_READ));
    u32 bytes = 0;
    const auto * languages = static_cast<const u8 *>(file ? FileLock(file, &bytes) : nullptr);
    s_whole.assign(languages, languages + bytes);
    if (file) FileUnlock(file, languages);
}

static bool HasOwnRules(i32 territory) {
    return territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2;
}

static bool IsOfChina(u32 language, UiLanguageUse use) {
    return UiLanguageIsSimplifiedChinese(language) || (use == UI_LANGUAGE_AUDIO && language == TEXT_ENGLISH);
}

static UiLanguageReason ReasonAgainst(u32 language, UiLanguageUse use) {
    const UiState state = UiGetState();
    if (state == UI_STATE_STORE && (language == TEXT_CHINESE_TRADITIONAL || language >= LANGUAGES_OFFERED))
        return UI_LANGUAGE_REASON_STORE;
    if (HasOwnRules(GcGetAccountTerritory()))
        return IsOfChina(language, use) ? UI_LANGUAGE_REASON_NONE : UI_LANGUAGE_REASON_CHINESE_ONLY;
    return UiLanguageIsSimplifiedChinese(language) ? UI_LANGUAGE_REASON_TERRITORY : UI_LANGUAGE_REASON_NONE;
}

bool UiLanguageIsAllowed(u32 language, UiLanguageUse use, UiLanguageReason * reason) {
    UiLanguageReason unused;
    UiLanguageReason & why = reason ? *reason : unused;
    why = UI_LANGUAGE_REASON_NONE;
    if (!VERIFY(use < UI_LANGUAGE_USES) || language >= TEXT_LANGUAGE_COUNT) return false;
    const bool isThere =
        use == UI_LANGUAGE_TEXT ? LangIsTextLanguage(language) : LangIsAudioLanguage(language);
    if (!isThere || !IsWhole(language)) {
        why = UI_LANGUAGE_REASON_NOT_THERE;
        return false;
    }
    const UiState state = UiGetState();
    if (state == UI_STATE_LOGIN || state == UI_STATE_NONE)  // no account says more than the installation
        return !HasOwnRules(InGetTerritory()) || IsOfChina(language, use);
    if (!MissionCliIsGameMaster()) why = ReasonAgainst(language, use);
    return why == UI_LANGUAGE_REASON_NONE;
}

u32 UiLanguageGetDefault() {
    const u32 users = OsGetUserLanguage();
    if (UiLanguageIsAllowed(users, UI_LANGUAGE_TEXT)) return users;
    for (u32 language = 0; language < LANGUAGES_OFFERED; ++language)
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT)) return language;
    return LangIsTextLanguage(users) && IsWhole(users) ? users : u32{TEXT_ENGLISH};
}

// --- the player's choice ------------------------------------------------------------------------------

static void SetPrimary(u32 language, UiLanguageUse use) {
    if (s_languages[use].primary == static_cast<i32>(language)) return;
    s_languages[use] = {static_cast<i32>(language)};
    if (use == UI_LANGUAGE_AUDIO) {
        MissionCliSetAudioLanguage(language);
        PrefSetValue(PREF_VALUE_LANGUAGE_AUDIO, language);
        return;
    }
    PrefSetValue(PREF_VALUE_LANGUAGE, language);
    TextSetLanguage(static_cast<TextLanguage>(language));
    GcSetLanguage(language);
    UrlSetLanguage(static_cast<i32>(language));
    MissionCliSetTextLanguage(language);
    FrameSetLanguage(language);
}

bool UiLanguageTrySet(u32 language, UiLanguageUse use, UiLanguageReason * reason) {
    if (!UiLanguageIsAllowed(language, use, reason)) return false;
    SetPrimary(language, use);
    return true;
}

void UiLanguageResetToDefault() {
    const u32 text = UiLanguageGetDefault();
    SetPrimary(text, UI_LANGUAGE_TEXT);
    SetPrimary(LangIsAudioLanguage(text) ? text : LangAudioFromText(text), UI_LANGUAGE_AUDIO);
}

// --- another one for a while --------------------------------------------------------------------------

static void ShowText(u32 language, u32 fonts) {  // 0: its own
    TextSetLanguage(static_cast<TextLanguage>(language));
    FrameSetLanguage(language, FRAME_LANGUAGE_TEMPORARY | fonts);
}

static void SetAlternate(u32 language, UiLanguageUse use) {
    if (s_languages[use].Effective() == static_cast<i32>(language) || !UiLanguageIsAllowed(language, use))
        return;
    s_languages[use].alternate = static_cast<i32>(language);
    if (use == UI_LANGUAGE_TEXT) ShowText(language, language == TEXT_ENGLISH ? FRAME_LANGUAGE_KEEP_FONTS : 0);
}

void UiLanguageSetAlternate(u32 primary, u32 alternate, UiLanguageUse use) {
    if (!VERIFY(use < UI_LANGUAGE_USES)) return;
    const bool isShown = s_languages[use].Effective() == static_cast<i32>(primary);
    SetAlternate(isShown ? alternate : primary, use);
}

void UiLanguageShowDefault() {
    const u32 language = UiLanguageGetDefault();
    UiLanguageSetAlternate(language, language, UI_LANGUAGE_TEXT);
}

void UiLanguageAlternateKeyDown() {
    const bool isEnglish = UiLanguageGetEffective(UI_LANGUAGE_TEXT) == TEXT_ENGLISH;
    SetAlternate(isEnglish ? UiLanguageGetDefault() : u32{TEXT_ENGLISH}, UI_LANGUAGE_TEXT);
}

void UiLanguageAlternateKeyUp() {
    for (const UiLanguageUse use : {UI_LANGUAGE_TEXT, UI_LANGUAGE_AUDIO}) {
        Language & language = s_languages[use];
        const u32 primary = static_cast<u32>(language.primary);
        if (language.alternate == UI_LANGUAGE_NONE || !UiLanguageIsAllowed(primary, use)) continue;
        language.alternate = UI_LANGUAGE_NONE;
        if (use == UI_LANGUAGE_TEXT) ShowText(primary, 0);
    }
}

// --- texts --------------------------------------------------------------------------------------------

void UiLanguageInitText() {
    UiTextRegisterFiles([](u32 fileId) { DnRequestFiles(1, &fileId, DN_REQUEST_HIGH_PRIORITY); });
    ReadWhole();
}
