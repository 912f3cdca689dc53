// mail.h - hands one text to a mail relay.
//
// The relay speaks the simple mail protocol over TCP; one at another port than 25 expects a byte of 0x08
// before anything else. The text is sent as it is: lines that begin with a dot arrive with their dot, and no
// line of it can be taken for a command. Accepted means that the relay has said so after the last line.
#pragma once
#include "host/types.h"

struct MailSend;

enum MailState : u32 {
    MAIL_SENDING,
    MAIL_ACCEPTED,
    MAIL_FAILED,
};

struct MailText {
    const char * relay;       // "host" or "host:port"
    const char * domain;      // ours, as the relay is told
    const char * sender;      //
    const char * recipients;  // separated by ';'
    const char * subject;
    const char * body;
};

MailSend * MailStart(const MailText & text);  // copies it
MailState MailPoll(const MailSend * send);
void MailStop(MailSend * send);  // does not wait, whatever the state
