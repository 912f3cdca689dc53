// mail.h - sends one e-mail through a relay.
//
// The relay uses SMTP over TCP. On ports other than 25 it expects a byte of 0x08 first. The text arrives unchanged:
// lines that begin with a dot are escaped, so no line can be mistaken for a command. MAIL_ACCEPTED means that the
// relay has confirmed the complete message.
#pragma once
#include "host/types.h"

struct MailSend;

enum MailState : u32 {
    MAIL_SENDING,
    MAIL_ACCEPTED,
    MAIL_FAILED,
};

struct MailText {
    const char * relay;   // "host" or "host:port"
    const char * domain;  // the client's name in the SMTP greeting
    const char * sender;
    const char * recipients;  // separated by ';'
    const char * subject;
    const char * body;
};

MailSend * MailStart(const MailText & text);  // copies the strings
MailState MailPoll(const MailSend * mail);
void MailStop(MailSend * mail);  // returns immediately in any state, and frees `mail`
