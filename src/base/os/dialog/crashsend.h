// crashsend.h - shows a crash report to the user, and mails it when he wants that.
//
// The process that failed cannot do this: its window thread may be the one that died, and it ends at once.
// So it starts the program a second time, which finds the report at its standard input, and does nothing but
// this.
#pragma once
#include "base/os/exe/error.h"

struct MailSend;
struct ProductMail;

// In the process that failed: the procedure for ErrorInstall.
void CrashSend(const ErrorLocation & place, const char * text, u32 bytes);

// At the start of the program. True: this process was started for a report, which the user has seen now; it ends.
bool CrashSendRunIfRequested();

void CrashMailSetReplyAddress(const char16_t * address);  // the player's, where he may get an answer

// What the send button does: the report goes to the maker (mail.h). Notes and address may be empty.
MailSend * CrashMailStart(const ProductMail & product, const ErrorLocation & place, const char * report,
                          const char * notes, const char * replyAddress);
