/*
 * Shows a crash report in a dialog and controls the sending of it through the callbacks in
 * CrashMail. The constructor fills the controls; OK leads to StartMail, after which OnTick polls
 * until there is a result or the deadline has passed. m_isSending links these methods: it decides
 * whether OK sends or cancels, and whether StopMail has anything to stop. Closing the dialog ends
 * Run, and the destructor then stops a mail that is still being sent.
 */
#include "base/os/dialog/crashdialog.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/exe/error.h"
#include "base/os/system/ansi.h"
#include "base/os/system/exetime.h"
#include <algorithm>

namespace {

enum : u16 {
    CONTROL_EXPLANATION = 1000,
    CONTROL_THANKS = 1001,
    CONTROL_NOTES_LABEL = 1002,
    CONTROL_REPORT = 1003,
    CONTROL_NOTES = 1004,
    CONTROL_INCLUDE_ADDRESS = 1005,
    CONTROL_DETAILS = 1006,
};
constexpr Coord2u WINDOW_SIZE = {420, 122};
constexpr i32 DETAILS_HEIGHT = 130;  // additional height when the report is shown
// The report field spans y 121 to 247, so it fits only after the window has grown from 122 to 252.
constexpr DialogControl CONTROLS[] = {
    {CONTROL_EXPLANATION, DIALOG_LABEL, 0, 10, 3, 399, 24},
    {CONTROL_THANKS, DIALOG_LABEL, 0, 10, 30, 399, 16},
    {CONTROL_DETAILS, DIALOG_BUTTON, 0, 10, 49, 120, 14},
    {DIALOG_OK, DIALOG_BUTTON, 0, 212, 49, 120, 14},
    {DIALOG_CANCEL, DIALOG_BUTTON, 0, 339, 49, 70, 14},
    {CONTROL_INCLUDE_ADDRESS, DIALOG_CHECK, 0, 212, 64, 185, 10},
    {CONTROL_NOTES_LABEL, DIALOG_LABEL, 0, 10, 73, 399, 8},
    {CONTROL_NOTES, DIALOG_EDIT, DIALOG_MULTILINE, 10, 84, 399, 33},
    {CONTROL_REPORT, DIALOG_EDIT, DIALOG_MULTILINE | DIALOG_READ_ONLY | DIALOG_FIXED_WIDTH | DIALOG_HIDDEN,
     10, 121, 399, 126},
};
struct TextRow {
    u16 control;
    ErrorText text;
};
constexpr TextRow TEXTS[] = {
    {DIALOG_OK, ERROR_TEXT_SEND},
    {DIALOG_CANCEL, ERROR_TEXT_DONT_SEND},
    {CONTROL_EXPLANATION, ERROR_TEXT_EXPLANATION},
    {CONTROL_THANKS, ERROR_TEXT_THANKS},
    {CONTROL_NOTES_LABEL, ERROR_TEXT_NOTES},
    {CONTROL_INCLUDE_ADDRESS, ERROR_TEXT_INCLUDE_ADDRESS},
    {CONTROL_DETAILS, ERROR_TEXT_DETAILS},
};

constexpr u32 NOTES_CHARS = 513;  // including the terminator
constexpr u32 SEND_TIMEOUT_MS = 60000;

class CCrashDialog final : public OsDialog {
public:
    explicit CCrashDialog(const CrashDialog & params) : m_params(params) {
        Create(params.program, WINDOW_SIZE, CONTROLS, ArrayLength(CONTROLS));
        for (const TextRow & row : TEXTS) SetText(row.control, ErrorGetText(row.text));
        SetText(CONTROL_REPORT, params.report);
        // The limit excludes the terminator: 512 characters and a zero just fill the buffer in
        // StartMail.
        SetMaxChars(CONTROL_NOTES, NOTES_CHARS - 1);
        SetChecked(CONTROL_INCLUDE_ADDRESS, true);
        FocusControl(CONTROL_NOTES);
        // In front of the game's window, which may still be open.
        HostWindowActivate(OsWindowGetHandle(this));
    }
    ~CCrashDialog() override { StopMail(); }

    void OnCommand(u32 id) override {
        if (id == CONTROL_DETAILS)
            ShowDetails();
        else if (id == DIALOG_OK && !m_isSending)
            StartMail();
        else if (id != CONTROL_INCLUDE_ADDRESS)
            End();  // also by DIALOG_OK, which cancels while the report is being sent
    }

    void OnTick() override {
        if (!m_isSending) return;
        ShowSecondsLeft();
        // The state is read before the time, so a mail found accepted at the last poll counts as
        // sent even if the deadline has passed.
        const CrashMailState state = m_params.mail.poll();
        const bool hasTimedOut = ExeTimeDiff(m_deadlineMs, ExeTimeGetMs()) <= 0;
        if (state == CRASH_MAIL_SENDING && !hasTimedOut) return;
        // Clears m_isSending before the message box, so that a further OnTick returns at once.
        StopMail();
        // By now this button carries the cancel text, which no longer applies.
        SetVisible(DIALOG_OK, false);
        const bool isSent = state == CRASH_MAIL_ACCEPTED;
        OsMessageBox(m_params.program, ErrorGetText(isSent ? ERROR_TEXT_SENT : ERROR_TEXT_NOT_SENT));
        if (isSent)
            End();
        else
            SetVisible(DIALOG_CANCEL, true);  // lets the user still read and copy the report
    }

private:
    void ShowDetails() {
        // The button hides itself, so the window grows only once.
        SetVisible(CONTROL_DETAILS, false);
        SetVisible(CONTROL_REPORT, true);
        GrowHeight(DETAILS_HEIGHT);
    }

    void StartMail() {
        SetVisible(CONTROL_INCLUDE_ADDRESS, false);
        SetVisible(DIALOG_CANCEL, false);
        char16_t notes[NOTES_CHARS];
        GetText(CONTROL_NOTES, notes, NOTES_CHARS);
        SetEnabled(CONTROL_NOTES, false);
        StrWideToAnsi(m_notes, notes, sizeof(m_notes));
        m_params.mail.start(m_notes, IsChecked(CONTROL_INCLUDE_ADDRESS));
        m_isSending = true;
        m_deadlineMs = ExeTimeGetMs() + SEND_TIMEOUT_MS;
        // Zero differs from the roughly 60 seconds now left, so ShowSecondsLeft relabels the
        // button at once.
        m_shownSeconds = 0;
        ShowSecondsLeft();
    }

    void StopMail() {
        // The check makes a repeated call harmless, as when the destructor runs after OnTick has
        // already stopped the mail.
        if (m_isSending) m_params.mail.stop();
        m_isSending = false;
    }

    void ShowSecondsLeft() {
        // Rounds down: 59999 ms show as 59. A passed deadline shows as 0.
        const u32 seconds = static_cast<u32>(std::max(0, ExeTimeDiff(m_deadlineMs, ExeTimeGetMs()) / 1000));
        if (seconds == m_shownSeconds) return;
        m_shownSeconds = seconds;
        char text[64];
        StrPrintfRawA(text, sizeof(text), ErrorGetText(ERROR_TEXT_CANCEL), seconds);
        SetText(DIALOG_OK, text);  // while the report is being sent, this button cancels
    }

    // Only a reference: the caller's structure must outlive the dialog.
    const CrashDialog & m_params;
    // A member, because the mail uses the notes until stop. A UTF-16 unit takes at most 3 bytes in
    // UTF-8, so 512 units and the terminator need at most 1537 of the 1539 bytes.
    char m_notes[NOTES_CHARS * 3];
    bool m_isSending = false;
    u32 m_deadlineMs = 0;
    u32 m_shownSeconds = 0;
};

}  // namespace

void CrashDialogShow(const CrashDialog & dialog) { CCrashDialog(dialog).Run(); }
