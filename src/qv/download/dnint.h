// dnint.h - shared by the files of this folder.
#pragma once
#include "base/os/dialog/oswindow.h"

constexpr u32 DN_FILE_OF_FORMS = 96337;  // belongs to the start set, and is checked at every start

bool DnArchiveWasEmpty();  // there was no content when the program started
void DnArchiveClose();
void DnArchiveDiscard();  // deletes the archive when it is closed: the game was installed to another folder

// A window with a progress bar, which appears only after a short delay.
class DnWindow final : public OsWindow {
public:
    enum CloseButton {
        NOT_CLOSABLE,
        CLOSABLE
    };
    explicit DnWindow(const char * text, CloseButton closeButton = NOT_CLOSABLE)
        : m_text(text), m_isClosable(closeButton == CLOSABLE) {}
    bool ShowProgress(f32 progress);  // progress: 0 to 1; returns false if the player has closed the window
    bool IsShown() const { return m_isShown; }

private:
    static constexpr i32 WIDTH = 320, HEIGHT = 72;

    void OnPaint(u8 * bits, u32 width) override;

    const char * m_text;
    bool m_isClosable;
    bool m_hasStarted = false;
    bool m_isShown = false;
    bool m_wasEverOpen = false;
    bool m_hasFont = false;
    u32 m_startMs = 0;
    f32 m_progress = 0;
};
