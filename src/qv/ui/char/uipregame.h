// uipregame.h - the scene before the game: where the player logs in, and chooses or makes a character.
//
// One frame draws the scene and hosts the screens over it, one at a time. Its parent, the game frame (uigame.h),
// decides what comes next: it hears of everything by the notifications below, and steers by the messages. While a
// character is made, its screen steers the figure in the scene by them, too.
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
struct LogOutWanted {};
struct AccountEditWanted {};
struct UiPlayRecord {  // whom the player enters the world with
    NetKey key;
    char16_t name[CHARACTER_NAME_CHARS];
    u32 summaryBytes;  // 0: none is known
    u8 summary[SUMMARY_BYTES];
    u32 friendStatus;  // how friends see him; 4: as they usually do
};

// --- Messages to the scene

struct UiPregameEndCreation {  // the screen that made a character is gone
    static constexpr u32 ID = 70;
};
struct UiPregameBeginCreation {  // shows the figure that the player forms
    static constexpr u32 ID = 71;
};
struct UiPregameGetHeight {  // of that figure; 0: there is none
    static constexpr u32 ID = 72;
    f32 height = 0;
};
// Where its head would be at the least and at the greatest height: on the screen, -1 to 1. Both 0: nowhere.
struct UiPregameGetSpan {
    static constexpr u32 ID = 73;
    f32 lower = 0;
    f32 upper = 0;
};
struct UiPregameSetAppearance {
    static constexpr u32 ID = 74;
    u32 appearance;  // CharAppearance
};
struct UiPregameSetItem {
    static constexpr u32 ID = 75;
    u32 item;  // 0: none
    u32 slot;  // CpsSlot
};
struct UiPregameShowCreation {
    static constexpr u32 ID = 76;
    bool isShown;
};
struct UiPregameGetCreationSlot {
    static constexpr u32 ID = 77;
    u32 slot = ~0u;  // none
};
struct UiPregameGetState {
    static constexpr u32 ID = 78;
    UiState state = UI_STATE_PREGAME;
};
struct UiPregameLogin {  // at once, as the program was told at its start
    static constexpr u32 ID = 79;
    const char16_t * account;
    const char16_t * password;
    const char16_t * character;
};
struct UiPregameLoginDone {  // on to the characters
    static constexpr u32 ID = 80;
    const LoginReply * reply;
};
struct UiPregameSetCamera {
    static constexpr u32 ID = 81;
    UiPregameView view;
};
struct UiPregameStoreClosed {
    static constexpr u32 ID = 82;
};
struct UiPregameShowScreen {  // hidden while something else is in its place
    static constexpr u32 ID = 83;
    bool isShown;
};
