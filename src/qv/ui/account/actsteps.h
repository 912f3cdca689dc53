// actsteps.h - the dialogs that a login may need, in order. The login screen (actlogin.cpp) creates and destroys
// them. All of them notify it with DlgCancel if the player cancels the login.
#pragma once
#include "engine/controls/view/dlgmsg.h"
#include "qv/net/cli/gcevent.h"

struct LoginStepDone {};  // continue with the next step

// The first dialog. If the server asks for a game account, it pauses until ResumeWaiting; if it asks for a security
// code, until the login has ended.
struct ActLoginDone {
    LoginReply reply;
    u32 mailStatus;  // NetMailStatus
};
struct LoginAccountCreateRequested {};
struct LoginNeedsAccount {};  // the player has several game accounts and must choose one
struct LoginNeedsCode {
    u32 kind;
};
void ActDlgLoginProc(const FrameMsg & msg);  // no createParam
void ActDlgLoginSubmit(FrameId dialog, const char16_t * password);
void ActDlgLoginSetAccount(FrameId dialog, const char16_t * name);
void ActDlgLoginResumeWaiting(FrameId dialog);                     // after the player has chosen an account
void ActDlgLoginShowText(FrameId dialog, const CodedChar * text);  // in a message box

struct AccountChosen {
    const char16_t * name;
};
void ActDlgChooseProc(const FrameMsg & msg);
// Sends the security code, and stays open until the login has ended. createParam: const u32 *, the kind of the code
void ActDlgCodeProc(const FrameMsg & msg);

// --- after the login

struct ActMailProblem {  // createParam
    const LoginReply * reply;
    u32 status;
};
struct MailChangeRequested {};  // the player wants to change the address
struct MailSent {};             // the mail was sent again
void ActDlgMailProc(const FrameMsg & msg);
void ActDlgChangeMailProc(const FrameMsg & msg);  // no createParam. Notifies: GcEmailChanged

struct EulaAccepted {
    u32 version;
};
void ActDlgEulaProc(const FrameMsg & msg);    // createParam: const u32 *, the territory
void ActDlgMatrixProc(const FrameMsg & msg);  // createParam: const u32[3], the requested cells

// --- the message of the day, shown beside the login dialog

void ActMotdProc(const FrameMsg & msg);  // no createParam
