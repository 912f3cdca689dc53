// uipregame.h - the scene before the game: where the player logs in, and chooses or makes a character.
//
// One frame draws the scene and hosts the screens over it, one at a time. Its parent, the game frame (uigame.h),
// decides what comes next: it hears of everything by the notifications below, and steers by the calls behind them.
// While a character is made, its screen steers the figure in the scene by them, too.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uipgcamera.h"
#include "qv/ui/uiapi.h"

void UiPregameProc(const FrameMsg & msg);  // createParam: the account's name, to log in with; null: he is
                                           // logged in, and chooses a character

enum UiPregameChild : u32 {
    UI_PREGAME_LOGIN,
    UI_PREGAME_SELECT,
    UI_PREGAME_KIND,  // of the character to be made
    UI_PREGAME_STATUS,
};

// The scene tells its parent what its screens tell and it has no use for itself: these, and those of account.h and
// uichkind.h. Whoever opens the shop lets it tell a StoreRequest.
struct LogOutRequested {};
struct AccountEditRequested {};
struct UiPlayerCharacter {  // whom the player enters the world with
    NetKey key;
    char16_t name[CHARACTER_NAME_CHARS];
    u32 summaryBytes;  // 0: none is known
    u8 summary[CHARACTER_SUMMARY_BYTES];
    u32 friendStatus;  // how friends see him; 4: as they usually do
};

// --- What the scene is told. Where it is gone, nothing happens.

void UiPregameLogin(FrameId scene,
                    const char16_t * password);         // at once, as the program was told at its start
void UiPregameLoginDone(FrameId scene);                 // on to the characters
void UiPregameShowScreen(FrameId scene, bool isShown);  // hidden while something else is in its place
UiState UiPregameGetState(FrameId scene);

void UiPregameBeginCreation(FrameId scene);  // shows the figure that the player forms
void UiPregameEndCreation(FrameId scene);    // the screen that made a character is gone
void UiPregameShowCreation(FrameId scene, bool isShown);
void UiPregameSetCamera(FrameId scene, UiPregameView view);
void UiPregameSetAppearance(FrameId scene, u32 appearance);  // CharAppearance
void UiPregameSetItem(FrameId scene, u32 item, u32 slot);    // 0: none; a CpsSlot
u32 UiPregameGetCreationSlot(FrameId scene);                 // ~0u: none

// Where that figure's head would be at the least and at the greatest height: on the screen, -1 to 1. Both 0: nowhere.
struct UiPregameHeadRange {
    f32 lower = 0;
    f32 upper = 0;
};
UiPregameHeadRange UiPregameGetHeadRange(FrameId scene);
