// uiapi.h - what the program and windows all over the client call of the interface as a whole.
//
// Start-up calls UiInitialize once, which opens the window and gives every part of the interface what the player
// chose, then UiCreateRoot, which shows the first screen. From then on everything happens in frames: the root
// (uiroot.h) lives as long as the program, and in it the game frame (uigame.h), which goes from the login to the world
// and back.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/param/startrecord.h"
#include "qv/pref/prlist.h"

struct UiDistrict;  // qv/ui/controls/menu/uidistrict.h

// --- Life -------------------------------------------------------------------------------------------

bool UiInitialize(const StartRecord & record);  // false: it has shown why, and asked to quit
void UiCreateRoot();
void UiShutdown();  // also after a failure, and without a start
const StartRecord & UiGetStartRecord();
void UiForgetPassword();  // that the program was started with: once is enough

// As the settings cap it; 0: as many as they allow. To be called again when they change. A number is for a window that is
// not the active one.
void UiSetFrameRateLimit(u32 framesPerSecond);
u32 UiGetFrameRate(u32 framesPerSecond);  // that it sets; 0: the display's own
void UiFitMonitor();                      // to the one that shows the window

// --- Where the player is ------------------------------------------------------------------------------

enum UiState : u32 {
    UI_STATE_ACCOUNT_EDIT,
    UI_STATE_LOGIN,
    UI_STATE_CHAR_SELECT,
    UI_STATE_CHAR_CREATE_PREPARE,  // which kind of character?
    UI_STATE_CHAR_CREATE,
    UI_STATE_PREGAME,  // the scene alone
    UI_STATE_STORE,
    UI_STATE_LOADING,
    UI_STATE_GAME,
    UI_STATE_GAME_LEAVING,
    UI_STATE_NONE,
};
UiState UiGetState();

// --- Languages: of the texts, and of what is spoken -----------------------------------------------------

enum UiLanguageUse : u32 {
    UI_LANGUAGE_TEXT,
    UI_LANGUAGE_AUDIO,
    UI_LANGUAGE_USES,
};
enum UiLanguageReason : u32 {  // why one is refused
    UI_LANGUAGE_REASON_NONE,
    UI_LANGUAGE_REASON_TERRITORY,     // simplified Chinese has its own territories,
    UI_LANGUAGE_REASON_NOT_THERE,     // nothing is written or spoken in it
    UI_LANGUAGE_REASON_STORE,         // the shop does not speak it
    UI_LANGUAGE_REASON_CHINESE_ONLY,  // and these territories have no other
};
constexpr i32 UI_LANGUAGE_NONE = -1;

i32 UiLanguageGet(UiLanguageUse use);           // what the player chose; UI_LANGUAGE_NONE before the start
i32 UiLanguageGetEffective(UiLanguageUse use);  // what is shown now, while he holds a key also another one
bool UiLanguageIsAllowed(u32 language, UiLanguageUse use, UiLanguageReason * reason = nullptr);
bool UiLanguageTrySet(u32 language, UiLanguageUse use, UiLanguageReason * reason = nullptr);
u32 UiLanguageGetDefault();
void UiLanguageResetToDefault();                                             // both uses
void UiLanguageSetAlternate(u32 primary, u32 alternate, UiLanguageUse use);  // a second call switches back
void UiLanguageShowDefault();
bool UiLanguageIsSimplifiedChinese(u32 language);
void UiLanguageAlternateKeyDown();  // these two: the root's
void UiLanguageAlternateKeyUp();
void UiLanguageInitText();  // makes the files of all languages known

// --- Pages of the web. The root frame asks the player, as he likes it, and opens them. ------------------

struct UiOpenUrlRequest {  // broadcast
    const char * url;
};
void UiOpenUrl(const char * url);
void UiOpenUrlW(const char16_t * url);
void UiOpenUrlId(u32 urlId);         // of base/services/url.h
bool UiUrlIsWiki(const char * url);  // of the game's own

// --- Small things ---------------------------------------------------------------------------------------

void UiPlaySound(u32 file, bool onlyOne = false);  // of the interface. onlyOne: not while it plays already

void UiApplyPlacement(FrameId frame, PrefWindow window);  // where the player has it
// Which edges a window keeps to: the nearest ones, or the middle when that is nearer still.
FrameAnchors UiCalcPlacementAnchor(const Coord2f & position, const Coord2f & size, const Coord2f & container,
                                   bool noCentre);

UiDistrict UiGetPreferredDistrict(u32 map);  // where the player would go
TextId UiTerritoryGetTextId(i32 territory);  // TEXT_NONE: it has no name
// The text; before it stands what he gives up who leaves this map now, if it is anything: his friends, or a match.
const CodedChar * UiPrependLossWarning(const CodedChar * text, bool losesParty);
u32 UiSkillGetIconFileId(u32 skill);  // 0: there is none

// --- Events

struct UrlRefused {
    const char * url;
};
struct UrlOpened {
    const char * url;
};
