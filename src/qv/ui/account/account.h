// account.h - the screens and dialogs for accounts: logging in, creating and changing an account.
//
// The game frame and the pre-game scene create them, and receive their notifications.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "qv/net/cli/gcevent.h"

// --- login screen, with all dialogs that a login may need

struct LoggedIn {  // the screen is disabled now
    const LoginReply & reply;
};
struct AccountCreateRequested {  // the player has no account yet
    i32 region;
};
struct PasswordForgotten {};
void ActFrLoginProc(const FrameMsg & msg);                         // no createParam
void ActFrLoginSubmit(FrameId screen, const char16_t * password);  // for the account in the form

// --- screens for creating and changing an account, dialogs

struct AccountScreenDone {};   // the screen has closed, or the player has logged in again
struct StoreOpenRequested {};  // by ActFrEditProc

void ActFrCreateProc(const FrameMsg & msg);  // createParam: const i32 *, the region; null: unknown

constexpr u32 ACT_EDIT_STYLE_PASSWORD =
    0x2000;                                     // opens the page for a forgotten password instead of the menu
constexpr u32 ACT_EDIT_STYLE_CONTENT = 0x4000;  // opens the list of what the account owns
void ActFrEditProc(const FrameMsg & msg);

// Prompts the player to log in again. Notifies: AccountScreenDone, DlgCancel
void ActDlgAuthProc(const FrameMsg & msg);

// Offers concise skill descriptions, once per account.
void ActSkillTextOfferProc(const FrameMsg & msg);
