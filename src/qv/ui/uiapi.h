// uiapi.h - services of the interface as a whole, for start-up and for all windows.
//
// Start-up calls UiInitialize once, which opens the window and applies the player's settings to every subsystem, then
// UiCreateRoot, which shows the first screen. From then on everything happens in frames. The root frame (uiroot.h)
// exists as long as the program; its child, the game frame (uigame.h), leads from the login to the world and back.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/param/startrecord.h"
#include "qv/pref/prlist.h"

struct UiDistrict;  // qv/ui/controls/menu/uidistrict.h

// --- Start and end ------------------------------------------------------------------------------------

bool UiInitialize(const StartRecord & record);  // false: it has shown the reason and requested to quit
void UiCreateRoot();
void UiShutdown();  // may be called after a failed start, or without one
const StartRecord & UiGetStartRecord();
void UiForgetPassword();  // deletes the password of the command line, which is used only once

// Applies the limit that results from `framesPerSecond` and the settings. Call it again when either changes.
// framesPerSecond: for an inactive window; 0: no limit but the settings.
void UiSetFrameRateLimit(u32 framesPerSecond);
u32 UiCalcFrameRate(u32 requestedRate);  // the resulting limit; 0: vertical sync limits the rate
void UiAdaptToMonitor();                 // the full-screen size and frame rate of the monitor with the window

// --- State of the interface ---------------------------------------------------------------------------

enum UiState : u32 {
    UI_STATE_ACCOUNT_EDIT,
    UI_STATE_LOGIN,
    UI_STATE_CHAR_SELECT,
    UI_STATE_CHAR_CREATE_PREPARE,  // the player chooses between PvE and PvP
    UI_STATE_CHAR_CREATE,
    UI_STATE_PREGAME,  // the pre-game scene without a screen
    UI_STATE_STORE,
    UI_STATE_LOADING,
    UI_STATE_GAME,
    UI_STATE_GAME_LEAVING,
    UI_STATE_NONE,
};
UiState UiGetState();

// --- Languages of texts and voices --------------------------------------------------------------------

enum UiLanguageUse : u32 {
    UI_LANGUAGE_TEXT,
    UI_LANGUAGE_AUDIO,
    UI_LANGUAGE_USES,
};
enum UiLanguageReason : u32 {  // why a language cannot be chosen
    UI_LANGUAGE_REASON_NONE,
    UI_LANGUAGE_REASON_TERRITORY,     // simplified Chinese outside of its territories
    UI_LANGUAGE_REASON_UNAVAILABLE,   // the content has no complete texts or no voices in it
    UI_LANGUAGE_REASON_STORE,         // the store is not translated into it
    UI_LANGUAGE_REASON_CHINESE_ONLY,  // the account's territory allows only simplified Chinese
};
constexpr i32 UI_LANGUAGE_NONE = -1;

i32 UiLanguageGet(UiLanguageUse use);           // the player's choice; UI_LANGUAGE_NONE before the start
i32 UiLanguageGetEffective(UiLanguageUse use);  // the one in use now, which may be the alternate language
bool UiLanguageIsAllowed(u32 language, UiLanguageUse use, UiLanguageReason * reason = nullptr);
bool UiLanguageTrySet(u32 language, UiLanguageUse use, UiLanguageReason * reason = nullptr);
u32 UiLanguageGetDefault();
void UiLanguageResetToDefault();  // texts and voices
// Switches to the alternate language, or back to the primary one if the alternate is already in use.
void UiLanguageSetAlternate(u32 primary, u32 alternate, UiLanguageUse use);
void UiLanguageShowDefault();
bool UiLanguageIsSimplifiedChinese(u32 language);
void UiLanguageAlternateKeyDown();  // called by the root frame
void UiLanguageAlternateKeyUp();    // called by the root frame
void UiLanguageInitText();          // registers the text files of all languages

// --- Web pages: the root frame opens them, after a confirmation if the player has not disabled it -----

struct UiOpenUrlRequest {  // broadcast
    const char * url;
};
void UiOpenUrl(const char * url);
void UiOpenUrlW(const char16_t * url);
void UiOpenUrlId(u32 urlId);         // a URL_ID_... of base/services/url.h
bool UiUrlIsWiki(const char * url);  // the official wiki of the game

// --- Other services -----------------------------------------------------------------------------------

void UiPlaySound(u32 fileId, bool isUnique = false);  // isUnique: does nothing while this sound is playing

void UiApplyPlacement(FrameId frame, PrefWindow window);  // moves the frame to the player's saved placement
// The edges that a window keeps its distance to: the nearest ones, or none in a direction where the centre is nearer.
FrameAnchors UiCalcPlacementAnchor(const Coord2f & position, const Coord2f & size, const Coord2f & container,
                                   bool neverCentred = false);

UiDistrict UiGetPreferredDistrict(u32 map);
TextId UiTerritoryGetTextId(i32 territory);  // TEXT_NONE: the territory has no name
// Prepends what the player loses by leaving this map, if anything: the party, or a match.
const CodedChar * UiPrependLossWarning(const CodedChar * text, bool wouldLeaveParty);
u32 UiSkillGetIconFileId(u32 skill);  // 0: none

// --- Events

struct UrlRefused {
    const char * url;
};
struct UrlOpened {
    const char * url;
};
