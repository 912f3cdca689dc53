// The languages of texts and voices: the player's choice, and the alternate language while its key is held.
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

static constexpr u32 FALLBACK_LANGUAGE_COUNT =
    11;  // 0 to 10 are tried if the preferred language is not available

struct LanguageChoice {
    i32 primary = UI_LANGUAGE_NONE;
    i32 alternate = UI_LANGUAGE_NONE;

    i32 GetEffective() const { return alternate != UI_LANGUAGE_NONE ? alternate : primary; }
};
static LanguageChoice s_languages[UI_LANGUAGE_USES];

i32 UiLanguageGet(UiLanguageUse use) {
    return VERIFY(use < UI_LANGUAGE_USES) ? s_languages[use].primary : UI_LANGUAGE_NONE;
}

i32 UiLanguageGetEffective(UiLanguageUse use) {
    return VERIFY(use < UI_LANGUAGE_USES) ? s_languages[use].GetEffective() : UI_LANGUAGE_NONE;
}

bool UiLanguageIsSimplifiedChinese(u32 language) { return language == TEXT_CHINESE_SIMPLIFIED; }

// --- available languages ------------------------------------------------------------------------------

static std::vector<u8> s_completeLanguages;  // listed by the content; empty: no list, all count as complete

static bool IsLanguageComplete(u32 language) {
    return s_completeLanguages.empty() ||
           std::ranges::find(s_completeLanguages, language) != s_completeLanguages.end();
}

static void ReadCompleteLanguages() {
    s_completeLanguages.clear();
    if (!FileExists(nullptr, CONST_COMPLETE_LANGUAGES_FILE)) return;
    const HandleOwner<HFile> file(FileOpenId(CONST_COMPLETE_LANGUAGES_FILE, FILE_OPEN_READ));
    u32 bytes = 0;
    const auto * languages = static_cast<const u8 *>(file ? FileLock(file, &bytes) : nullptr);
    s_completeLanguages.assign(languages, languages + bytes);
    if (file) FileUnlock(file, languages);
}

static bool IsChineseTerritory(i32 territory) {
    return territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2;
}

static bool IsAllowedInChina(u32 language, UiLanguageUse use) {
    return UiLanguageIsSimplifiedChinese(language) || (use == UI_LANGUAGE_AUDIO && language == TEXT_ENGLISH);
}

static UiLanguageReason GetRefusalReason(u32 language, UiLanguageUse use) {
    const UiState state = UiGetState();
    if (state == UI_STATE_STORE &&
        (language == TEXT_CHINESE_TRADITIONAL || language >= FALLBACK_LANGUAGE_COUNT))
        return UI_LANGUAGE_REASON_STORE;
    if (IsChineseTerritory(GcGetAccountTerritory()))
        return IsAllowedInChina(language, use) ? UI_LANGUAGE_REASON_NONE : UI_LANGUAGE_REASON_CHINESE_ONLY;
    return UiLanguageIsSimplifiedChinese(language) ? UI_LANGUAGE_REASON_TERRITORY : UI_LANGUAGE_REASON_NONE;
}

bool UiLanguageIsAllowed(u32 language, UiLanguageUse use, UiLanguageReason * reason) {
    UiLanguageReason unused;
    UiLanguageReason & refusalReason = reason ? *reason : unused;
    refusalReason = UI_LANGUAGE_REASON_NONE;
    if (!VERIFY(use < UI_LANGUAGE_USES) || language >= TEXT_LANGUAGE_COUNT) return false;
    const bool isAvailable =
        use == UI_LANGUAGE_TEXT ? LangIsTextLanguage(language) : LangIsAudioLanguage(language);
    if (!isAvailable || !IsLanguageComplete(language)) {
        refusalReason = UI_LANGUAGE_REASON_UNAVAILABLE;
        return false;
    }
    const UiState state = UiGetState();
    if (state == UI_STATE_LOGIN || state == UI_STATE_NONE)  // without an account, the installation decides
        return !IsChineseTerritory(InGetTerritory()) || IsAllowedInChina(language, use);
    if (!MissionCliIsGameMaster()) refusalReason = GetRefusalReason(language, use);
    return refusalReason == UI_LANGUAGE_REASON_NONE;
}

u32 UiLanguageGetDefault() {
    const u32 systemLanguage = OsGetUserLanguage();
    if (UiLanguageIsAllowed(systemLanguage, UI_LANGUAGE_TEXT)) return systemLanguage;
    for (u32 language = 0; language < FALLBACK_LANGUAGE_COUNT; ++language)
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT)) return language;
    return LangIsTextLanguage(systemLanguage) && IsLanguageComplete(systemLanguage) ? systemLanguage
                                                                                    : u32{TEXT_ENGLISH};
}

// --- the player's choice ------------------------------------------------------------------------------

static void SetPrimaryLanguage(u32 language, UiLanguageUse use) {
    if (s_languages[use].primary == static_cast<i32>(language)) return;
    s_languages[use] = {.primary = static_cast<i32>(language)};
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
    SetPrimaryLanguage(language, use);
    return true;
}

void UiLanguageResetToDefault() {
    const u32 textLanguage = UiLanguageGetDefault();
    SetPrimaryLanguage(textLanguage, UI_LANGUAGE_TEXT);
    SetPrimaryLanguage(LangIsAudioLanguage(textLanguage) ? textLanguage : LangAudioFromText(textLanguage),
                       UI_LANGUAGE_AUDIO);
}

// --- alternate language -------------------------------------------------------------------------------

static void SetTextLanguageTemporarily(u32 language, u32 fontFlags = 0) {
    TextSetLanguage(static_cast<TextLanguage>(language));
    FrameSetLanguage(language, FRAME_LANGUAGE_TEMPORARY | fontFlags);
}

static void ShowAlternateLanguage(u32 language, UiLanguageUse use) {
    if (s_languages[use].GetEffective() == static_cast<i32>(language) || !UiLanguageIsAllowed(language, use))
        return;
    s_languages[use].alternate = static_cast<i32>(language);
    if (use == UI_LANGUAGE_TEXT)
        SetTextLanguageTemporarily(language, language == TEXT_ENGLISH ? FRAME_LANGUAGE_KEEP_FONTS : 0);
}

void UiLanguageSetAlternate(u32 primary, u32 alternate, UiLanguageUse use) {
    if (!VERIFY(use < UI_LANGUAGE_USES)) return;
    // Toggles between the two languages.
    const bool isPrimaryInUse = s_languages[use].GetEffective() == static_cast<i32>(primary);
    ShowAlternateLanguage(isPrimaryInUse ? alternate : primary, use);
}

void UiLanguageShowDefault() {
    const u32 language = UiLanguageGetDefault();
    UiLanguageSetAlternate(language, language, UI_LANGUAGE_TEXT);
}

void UiLanguageAlternateKeyDown() {
    const bool isEnglish = UiLanguageGetEffective(UI_LANGUAGE_TEXT) == TEXT_ENGLISH;
    ShowAlternateLanguage(isEnglish ? UiLanguageGetDefault() : u32{TEXT_ENGLISH}, UI_LANGUAGE_TEXT);
}

void UiLanguageAlternateKeyUp() {
    for (const UiLanguageUse use : {UI_LANGUAGE_TEXT, UI_LANGUAGE_AUDIO}) {
        LanguageChoice & choice = s_languages[use];
        const u32 primary = static_cast<u32>(choice.primary);
        if (choice.alternate == UI_LANGUAGE_NONE || !UiLanguageIsAllowed(primary, use)) continue;
        choice.alternate = UI_LANGUAGE_NONE;
        if (use == UI_LANGUAGE_TEXT) SetTextLanguageTemporarily(primary);
    }
}

// --- texts --------------------------------------------------------------------------------------------

void UiLanguageInitText() {
    UiTextRegisterFiles([](u32 fileId) { DnRequestFiles(1, &fileId, DN_REQUEST_HIGH_PRIORITY); });
    ReadCompleteLanguages();
}
