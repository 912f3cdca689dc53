// account.h - the screens and dialogs of the account: logging in, making one, changing it.
//
// The game frame and the scene before the game create them, and hear of them by notifications.
#pragma once
#include "engine/frame/frame.h"

// --- the screen on which he logs in, with every dialog that may come before he is

enum ActLoginNotify : u32 {
    ACT_LOGIN_NOTIFY_DONE = FRAME_NOTIFY_EX,  // param1: a const LoginReply *. The screen is disabled
    ACT_LOGIN_NOTIFY_CREATE,                  // he wants an account. param1: a const i32 *, the region
    ACT_LOGIN_NOTIFY_STORE,
};
void ActFrLoginProc(const FrameMsg & msg);  // no createParam

struct ActLoginNow {  // with the account that stands there
    static constexpr u32 ID = 70;
    const char16_t * password;
};

// --- what follows

enum ActNotify : u32 {
    ACT_NOTIFY_DONE = FRAME_NOTIFY_EX,       // the screen has closed, or he is logged in again
    ACT_NOTIFY_STORE,                        // of ActFrEditProc: he wants to buy something
    ACT_NOTIFY_DECLINED = ACT_NOTIFY_STORE,  // of ActDlgAuthProc: he does not want to
};

void ActFrCreateProc(const FrameMsg & msg);  // createParam: const i32 *, the region; null: none is known

constexpr u32 ACT_EDIT_STYLE_PASSWORD = 0x2000;  // which page comes first; without one the menu
constexpr u32 ACT_EDIT_STYLE_CONTENT = 0x4000;   // what the account owns
void ActFrEditProc(const FrameMsg & msg);

void ActDlgAuthProc(const FrameMsg & msg);  // asks who is logged in for his password again

// Offers shorter descriptions of skills, once.
void ActSkillOfferProc(const FrameMsg & msg);
