#include "base/os/dialog/crashsend.h"
#include "base/os/dialog/crashdialog.h"
#include "base/os/dialog/mail.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/exe/crashreport.h"
#include "base/os/exe/error.h"
#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/product.h"
#include "host/system/process.h"
#include "host/system/relaunch.h"
#include "host/window/window.h"
#include <memory>

static constexpr char PROGRAM[] = "Qv.exe";
static constexpr char ARGUMENT[] = "-crashreport";

struct CrashLetter {  // from the failed process to the one that shows it; every text is terminated
    u32 line;
    char title[64];
    char file[256];  // empty: the text is a plain message
    char replyAddress[128];
    char text[CrashReport::CAPACITY + 1];
};

static char s_replyAddress[128];

void CrashMailSetReplyAddress(const char16_t * address) {
    StrWideToAnsi(s_replyAddress, address, sizeof(s_replyAddress));
}

static bool IsStartedForReport() {
    return HostProcessArgCount() == 2 && !StrCmpA(HostProcessArg(1), ARGUMENT);
}

// --- in the process that failed ---

void CrashSend(const ErrorLocation & place, const char * text, u32 bytes) {
    if (IsStartedForReport()) return;  // what fails here would fail in the next one too, without end
    static const char * const ARGUMENTS[] = {PROGRAM, ARGUMENT, nullptr};
    CrashLetter * const letter = static_cast<CrashLetter *>(HostPagesAlloc(sizeof(CrashLetter)));
    if (!letter) return;
    letter->line = place.line;
    StrCopyA(letter->title, place.title, sizeof(letter->title));
    if (place.file) StrCopyA(letter->file, place.file, sizeof(letter->file));
    StrCopyA(letter->replyAddress, s_replyAddress, sizeof(letter->replyAddress));
    StrCopyA(letter->text, text, std::min<u32>(bytes + 1, sizeof(letter->text)));
    HostCrashRelaunch(ARGUMENTS, letter, sizeof(*letter));
    HostPagesFree(letter, sizeof(*letter));
}

// --- in the one that shows it ---

static const char * FileNameOf(const char * path) {
    const char * const separator = StrRChrA(path, '/');
    return separator ? separator + 1 : path;
}

MailSend * CrashMailStart(const ProductMail & product, const ErrorLocation & place, const char * report,
                          const char * notes, const char * replyAddress) {
    char subject[512];
    TArray<char> body;
    StrPrintfA(subject, sizeof(subject), "Error:%s %s (%s:%u)%s", place.title, PROGRAM,
               FileNameOf(place.file), place.line, *notes ? " (notes)" : "");
    StrArrayPrintfA(&body, "%s\r\n*--> Email from <--*\r\n%s\r\n\r\n", report,
                    *replyAddress ? replyAddress : product.sender);
    if (*notes) StrArrayPrintfA(&body, "User notes:\r\n%s\r\n", notes);
    return MailStart(
        {product.relay, product.domain, product.sender, product.recipients, subject, body.Data()});
}

static std::unique_ptr<CrashLetter> s_letter;
static MailSend * s_mail;

static void MailStartReport(const char * notes, bool includeAddress) {
    s_mail = CrashMailStart(ProductGetMail(), {s_letter->title, s_letter->file, s_letter->line},
                            s_letter->text, notes, includeAddress ? s_letter->replyAddress : "");
}

static CrashMailState MailPollReport() {
    switch (MailPoll(s_mail)) {
    case MAIL_SENDING: return CRASH_MAIL_SENDING;
    case MAIL_ACCEPTED: return CRASH_MAIL_ACCEPTED;
    case MAIL_FAILED: return CRASH_MAIL_FAILED;
    }
    return CRASH_MAIL_FAILED;
}

static void MailStopReport() { MailStop(s_mail); }

static bool ReadLetter() {
    s_letter = std::make_unique<CrashLetter>();
    if (HostProcessReadInput(s_letter.get(), sizeof(CrashLetter)) != sizeof(CrashLetter)) return false;
    for (char * last : {std::end(s_letter->title), std::end(s_letter->file), std::end(s_letter->replyAddress),
                        std::end(s_letter->text)})
        last[-1] = 0;
    return true;
}

bool CrashSendRunIfRequested() {
    if (!IsStartedForReport()) return false;
    if (!ReadLetter()) return true;
    if (!*s_letter->file) {
        OsMessageBox(s_letter->title, s_letter->text);
        return true;
    }
    if (!HostScreenExists()) return true;
    CrashDialogShow({PROGRAM, s_letter->text, {MailStartReport, MailPollReport, MailStopReport}});
    return true;
}
