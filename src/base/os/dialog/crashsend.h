// crashsend.h - shows a crash report to the user, and sends it by e-mail if the user agrees.
//
// The crashed process cannot do this: the crash may have happened on its window thread, and it must end soon. So it
// starts the program again. That process reads the report from standard input, shows it, and exits.
#pragma once
#include "base/os/exe/error.h"

struct MailSend;
struct ProductMail;

// The procedure for ErrorInstall. Runs in the crashed process.
void CrashSend(const ErrorLocation & location, const char * text, u32 bytes);

// Call it at start-up. True: this process was started only to show a report, which is done, so it must exit.
bool CrashSendRunIfRequested();

void CrashMailSetReplyAddress(const char16_t * address);  // the player's e-mail address, for a reply

// Sends the report to the publisher (mail.h). Notes and reply address may be empty.
MailSend * CrashMailStart(const ProductMail & product, const ErrorLocation & location, const char * report,
                          const char * notes, const char * replyAddress);
