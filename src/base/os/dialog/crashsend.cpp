/*
 * Carries an error from the failing process to a second one, which shows it and can send it by
 * mail. CrashSend fills a CrashTransfer and starts the program again with a special argument; at
 * start-up, CrashSendRunIfRequested recognises that argument and reads the structure back. It
 * travels as raw bytes, so both processes must use the same layout. The dialog then works through
 * three callbacks that share s_transfer and s_mail, and start must run before poll and stop.
 */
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

static constexpr char PROGRAM_NAME[] = "Qv.exe";
static constexpr char REPORT_ARGUMENT[] = "-crashreport";

// Data passed from the crashed process to the one that shows the report; all strings are zero-terminated.
struct CrashTransfer {
    u32 line;
    char title[64];
    char file[256];  // empty: the text is a plain message
    char replyAddress[128];
    char text[CrashReport::CAPACITY + 1];
};

// Converted ahead of time, so that CrashSend only has to copy it. Empty until an address is set.
static char s_replyAddress[128];

void CrashMailSetReplyAddress(const char16_t * address) {
    StrWideToAnsi(s_replyAddress, address, sizeof(s_replyAddress));
}

static bool IsStartedForReport() {
    // The count includes the program name, so exactly one argument may follow it.
    return HostProcessArgCount() == 2 && !StrCmpA(HostProcessArg(1), REPORT_ARGUMENT);
}

// --- in the crashed process ---

void CrashSend(const ErrorLocation & location, const char * text, u32 bytes) {
    // If this process fails, too, another one would fail in the same way, endlessly.
    if (IsStartedForReport()) return;
    static const char * const ARGUMENTS[] = {PROGRAM_NAME, REPORT_ARGUMENT, nullptr};
    CrashTransfer * const transfer = static_cast<CrashTransfer *>(HostPagesAlloc(sizeof(CrashTransfer)));
    if (!transfer) return;
    transfer->line = location.line;
    StrCopyA(transfer->title, location.title, sizeof(transfer->title));
    // Without a file name the field is not written, so the test for a plain message relies on the
    // new pages being zeroed.
    if (location.file) StrCopyA(transfer->file, location.file, sizeof(transfer->file));
    StrCopyA(transfer->replyAddress, s_replyAddress, sizeof(transfer->replyAddress));
    // For 100 bytes the limit is 101, including the terminator. Longer reports are cut to the size
    // of the field.
    StrCopyA(transfer->text, text, std::min<u32>(bytes + 1, sizeof(transfer->text)));
    HostCrashRelaunch(ARGUMENTS, transfer, sizeof(*transfer));
    HostPagesFree(transfer, sizeof(*transfer));
}

// --- in the process that shows the report ---

static const char * GetFileName(const char * path) {
    // "src/a.cpp" gives "a.cpp"; a path without '/' is returned whole.
    const char * const separator = StrRChrA(path, '/');
    return separator ? separator + 1 : path;
}

MailSend * CrashMailStart(const ProductMail & product, const ErrorLocation & location, const char * report,
                          const char * notes, const char * replyAddress) {
    char subject[512];
    TArray<char> body;
    StrPrintfA(subject, sizeof(subject), "Error:%s %s (%s:%u)%s", location.title, PROGRAM_NAME,
               GetFileName(location.file), location.line, *notes ? " (notes)" : "");
    // If the user gave no reply address, the product's sender takes its place.
    StrArrayPrintfA(&body, "%s\r\n*--> Email from <--*\r\n%s\r\n\r\n", report,
                    *replyAddress ? replyAddress : product.sender);
    if (*notes) StrArrayPrintfA(&body, "User notes:\r\n%s\r\n", notes);
    return MailStart(
        {product.relay, product.domain, product.sender, product.recipients, subject, body.Data()});
}

static std::unique_ptr<CrashTransfer> s_transfer;
// Set by MailStartReport; the other two callbacks use it.
static MailSend * s_mail;

static void MailStartReport(const char * notes, bool includeAddress) {
    s_mail = CrashMailStart(ProductGetMail(), {s_transfer->title, s_transfer->file, s_transfer->line},
                            s_transfer->text, notes, includeAddress ? s_transfer->replyAddress : "");
}

static CrashMailState MailPollReport() {
    switch (MailPoll(s_mail)) {
    case MAIL_SENDING: return CRASH_MAIL_SENDING;
    case MAIL_ACCEPTED: return CRASH_MAIL_ACCEPTED;
    case MAIL_FAILED: return CRASH_MAIL_FAILED;
    }
    // Reached only by a value outside the cases above, which counts as a failure.
    return CRASH_MAIL_FAILED;
}

static void MailStopReport() { MailStop(s_mail); }

static bool ReadTransfer() {
    s_transfer = std::make_unique<CrashTransfer>();
    // A shorter input means that the transfer is incomplete, so nothing of it is shown.
    if (HostProcessReadInput(s_transfer.get(), sizeof(CrashTransfer)) != sizeof(CrashTransfer)) return false;
    // Ends each string within its field, whatever bytes arrived, so that reading one cannot run
    // into the next.
    for (char * textEnd : {std::end(s_transfer->title), std::end(s_transfer->file),
                           std::end(s_transfer->replyAddress), std::end(s_transfer->text)})
        textEnd[-1] = 0;
    return true;
}

bool CrashSendRunIfRequested() {
    if (!IsStartedForReport()) return false;
    // True even though nothing was shown: this process was started for a report and must not go on
    // as the normal program.
    if (!ReadTransfer()) return true;
    if (!*s_transfer->file) {  // a plain message, no crash report
        OsMessageBox(s_transfer->title, s_transfer->text);
        return true;
    }
    if (!HostScreenExists()) return true;
    CrashDialogShow({PROGRAM_NAME, s_transfer->text, {MailStartReport, MailPollReport, MailStopReport}});
    return true;
}
