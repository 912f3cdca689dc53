// dnint.h - what the files of this folder share.
#pragma once
#include "base/os/dialog/oswindow.h"

constexpr u32 DN_FILE_OF_FORMS = 96337;  // of the start set: who has it has begun with all of it

bool DnArchiveWasEmpty();  // the program has never had content here
void DnArchiveClose();
void DnArchiveDiscard();  // it is empty, and the program goes to live elsewhere: it is deleted when it is closed

// Who waits for longer than a moment sees how far it is.
class DnWindow final : public OsWindow {
public:
    explicit DnWindow(const char * text, bool isClosable = false) : m_text(text), m_isClosable(isClosable) {}
    bool Show(f32 part);  // 0 to 1; false: the player has closed it
    bool IsShown() const { return m_isShown; }

private:
    static constexpr i32 WIDTH = 320, HEIGHT = 72;

    void OnPaint(u8 * bits, u32 width) override;

    const char * m_text;
    bool m_isClosable;
    bool m_isBegun = false;
    bool m_isShown = false;
    bool m_wasOpen = false;
    bool m_hasFont = false;
    u32 m_startMs = 0;
    f32 m_part = 0;
};
