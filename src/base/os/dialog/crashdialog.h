// crashdialog.h - shows a finished crash report, and lets the user send it with notes.
//
// It runs in a process that is well, on the thread that calls. The mail is sent beside it: the dialog starts
// one attempt, asks how far it is, and stops it after a minute, or when the user has waited long enough.
#pragma once
#include "host/types.h"

enum CrashMailState : u32 {
    CRASH_MAIL_SENDING,
    CRASH_MAIL_ACCEPTED,
    CRASH_MAIL_FAILED,
};
struct CrashMail {
    void (*start)(const char * notes, bool includeAddress);  // UTF-8, valid until stop; lines end in '\n'
    CrashMailState (*poll)();
    void (*stop)();  // once for each start
};

struct CrashDialog {
    const char * program;  // the title
    const char * report;
    CrashMail mail;
};
void CrashDialogShow(const CrashDialog & dialog);  // returns when the user is done with it
