// account.h - the screens and dialogs of the account: logging in, making one, changing it.
//
// The game frame and the scene before the game create them, and hear of them by notifications.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/net/cli/gcevent.h"

// --- the screen on which he logs in, with every dialog that may come before he is

struct LoggedIn {  // the screen is disabled
    const LoginReply & reply;
};
struct AccountCreateRequested {  // he has none yet
    i32 region;
};
struct PasswordForgotten {};
void ActFrLoginProc(const FrameMsg & msg);                         // no createParam
void ActFrLoginSubmit(FrameId screen, const char16_t * password);  // with the account that stands there

// --- what follows

struct AccountScreenDone {};   // the screen has closed, or he is logged in again
struct StoreOpenRequested {};  // of ActFrEditProc: he wants to buy something

void ActFrCreateProc(const FrameMsg & msg);  // createParam: const i32 *, the region; null: none is known

constexpr u32 ACT_EDIT_STYLE_PASSWORD = 0x2000;  // which page comes first; without one the menu
constexpr u32 ACT_EDIT_STYLE_CONTENT = 0x4000;   // what the account owns
void ActFrEditProc(const FrameMsg & msg);

// Asks who is logged in for his password again. DlgCancel: he does not want to.
void ActDlgAuthProc(const FrameMsg & msg);

// Offers shorter descriptions of skills, once.
void ActSkillTextOfferProc(const FrameMsg & msg);
