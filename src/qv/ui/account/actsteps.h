// actsteps.h - the dialogs that a login may need, in the order in which they can come. The login screen
// (actlogin.cpp) makes one after the other, and ends them. Each tells DlgCancel when he does not want to log in any
// more.
#pragma once
#include "engine/controls/view/dlgmsg.h"
#include "qv/net/cli/gcevent.h"

struct StepDone {};  // he goes on

// The login itself. While it is under way, the server may ask for more: the dialog then waits until the answer is
// sent.
struct ActLoginDone {
    LoginReply reply;
    u32 mailStatus;  // NetMailStatus
};
struct LoginWantsAccount {};  // a new one
struct LoginAsksAccount {};   // which of several?
struct LoginAsksCode {
    u32 kind;
};
void ActDlgLoginProc(const FrameMsg & msg);  // no createParam
void ActDlgLoginNow(FrameId dialog, const char16_t * password);
void ActDlgLoginSetAccount(FrameId dialog, const char16_t * name);
void ActDlgLoginWait(FrameId dialog);                          // the answer is sent
void ActDlgLoginTell(FrameId dialog, const CodedChar * text);  // in a box; then he goes on typing

struct AccountChosen {
    const char16_t * name;
};
void ActDlgChooseProc(const FrameMsg & msg);
// Sends the code, and stays open until the login has a result. createParam: the code's kind, as a word.
void ActDlgCodeProc(const FrameMsg & msg);

// After the login.
struct ActMailProblem {  // createParam
    const LoginReply * reply;
    u32 status;
};
struct MailChange {};  // he wants another address
struct MailSent {};    // once more; then he goes on
void ActDlgMailProc(const FrameMsg & msg);
void ActDlgChangeMailProc(const FrameMsg & msg);  // no createParam. Tells GcEmailChanged

struct EulaAccepted {
    u32 version;
};
void ActDlgEulaProc(const FrameMsg & msg);    // createParam: the territory, as a word
void ActDlgMatrixProc(const FrameMsg & msg);  // createParam: const u32[3], the cells that are asked for

// What is new: beside the login.
void ActMotdProc(const FrameMsg & msg);  // no createParam
