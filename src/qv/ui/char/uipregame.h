// uipregame.h - the pre-game scene, in which the player logs in, and selects or creates a character.
//
// One frame renders the scene, and contains the screens over it, one at a time. Its parent, the game frame
// (uigame.h), receives the notifications below, and controls the scene by the functions below. The character creation
// uses them, too, to change the character.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/char/uipgcamera.h"
#include "qv/ui/uiapi.h"

// createParam: const char16_t *, the account's name for the login; null: already logged in, opens the character
// selection
void UiPregameProc(const FrameMsg & msg);

enum UiPregameChild : u32 {
    UI_PREGAME_LOGIN,
    UI_PREGAME_CHAR_SELECT,
    UI_PREGAME_KIND_CHOICE,  // choice between PvE and PvP
    UI_PREGAME_DOWNLOAD_STATUS,
};

// The scene forwards the notifications of its screens that it does not handle itself: these, those of account.h and
// uichkind.h, and StoreRequest.
struct LogOutRequested {};
struct AccountEditRequested {};
constexpr u32 FRIEND_STATUS_UNSET = 4;  // the player has chosen none
struct UiPlayerCharacter {              // notification: enter the world with this character
    NetKey key;
    char16_t name[CHARACTER_NAME_CHARS];
    u32 summaryBytes;  // 0: no summary
    u8 summary[CHARACTER_SUMMARY_BYTES];
    u32 friendStatus;  // FriendStatus, or FRIEND_STATUS_UNSET
};

// --- Control of the scene. These functions do nothing if it no longer exists.

void UiPregameSubmitLogin(FrameId scene, const char16_t * password);
void UiPregameOpenCharSelect(FrameId scene);  // after the login
// Hides the current screen while another one covers the scene.
void UiPregameShowScreen(FrameId scene, bool isShown);
UiState UiPregameGetState(FrameId scene);

void UiPregameBeginCreation(FrameId scene);  // creates the model of the new character
void UiPregameEndCreation(FrameId scene);
void UiPregameShowCreation(FrameId scene, bool isShown);
void UiPregameSetCamera(FrameId scene, UiPregameView view);
void UiPregameSetAppearance(FrameId scene, u32 appearance);  // CharAppearance
void UiPregameSetItem(FrameId scene, u32 item, u32 slot);    // item = 0: none; slot: CpsSlot
u32 UiPregameGetCreationSlot(FrameId scene);                 // ~0u: none

// The vertical positions of the character's head at its minimum and maximum height, on the screen from -1 to 1.
// Both 0: no character.
struct UiPregameHeadRange {
    f32 lower = 0;
    f32 upper = 0;
};
UiPregameHeadRange UiPregameGetHeadRange(FrameId scene);
