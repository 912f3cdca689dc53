// crashdialog.h - shows a crash report, and lets the user send it with notes.
//
// It runs in a separate process, on the calling thread. Sending runs in the background: the dialog starts it, polls
// its state, and stops it after a minute or when the user closes the dialog.
#pragma once
#include "host/types.h"

enum CrashMailState : u32 {
    CRASH_MAIL_SENDING,
    CRASH_MAIL_ACCEPTED,
    CRASH_MAIL_FAILED,
};
struct CrashMail {
    // Notes: UTF-8, valid until stop; lines end with '\n'.
    void (*start)(const char * notes, bool includeAddress);
    CrashMailState (*poll)();
    void (*stop)();  // called once for each start
};

struct CrashDialog {
    const char * program;  // title of the dialog
    const char * report;
    CrashMail mail;
};
void CrashDialogShow(const CrashDialog & dialog);  // returns when the dialog was closed
