// actsteps.h - the dialogs that a login may need, in the order in which they can come. The login screen (actlogin.cpp)
// makes one after the other, and ends them.
#pragma once
#include "engine/frame/frame.h"
#include "qv/net/cli/gcevent.h"

enum ActStepNotify : u32 {
    ACT_STEP_DONE = FRAME_NOTIFY_EX,
    ACT_STEP_CANCEL,  // he does not want to log in any more
    ACT_STEP_OTHER,   // from here on the step's own
};

// The login itself. While it is under way, the server may ask for more: the dialog then waits until the answer is sent.
struct ActLoginDone {
    LoginReply reply;
    u32 mailStatus;  // NetMailStatus
};
enum ActDlgLoginNotify : u32 {  // ACT_STEP_DONE: a const ActLoginDone *
    ACT_DLG_LOGIN_CREATE = ACT_STEP_OTHER,
    ACT_DLG_LOGIN_CHOOSE,  // one of several accounts
    ACT_DLG_LOGIN_CODE,    // param1: its kind
};
void ActDlgLoginProc(const FrameMsg & msg);                    // no createParam; takes ActLoginNow
void ActDlgLoginWait(FrameId dialog);                          // the answer is sent
void ActDlgLoginTell(FrameId dialog, const CodedChar * text);  // in a box; then he goes on typing

void ActDlgChooseProc(const FrameMsg & msg);  // ACT_STEP_DONE: a const char16_t *
void ActDlgCodeProc(const FrameMsg & msg);    // createParam: the code's kind, as a word. It sends the code

// After the login.
struct ActMailProblem {  // createParam
    const LoginReply * reply;
    u32 status;
};
enum ActDlgMailNotify : u32 {  // ACT_STEP_DONE: he goes on as it is
    ACT_DLG_MAIL_CHANGE = ACT_STEP_OTHER,
    ACT_DLG_MAIL_SENT,  // he will answer the mail first
};
void ActDlgMailProc(const FrameMsg & msg);
void ActDlgChangeMailProc(const FrameMsg & msg);  // no createParam. ACT_STEP_DONE: a const GcEmailChanged *

void ActDlgEulaProc(
    const FrameMsg & msg);  // createParam: the territory, as a word. ACT_STEP_DONE: the version
void ActDlgMatrixProc(const FrameMsg & msg);  // createParam: const u32[3], the cells that are asked for

// What is new: beside the login.
void ActMotdProc(const FrameMsg & msg);  // no createParam
