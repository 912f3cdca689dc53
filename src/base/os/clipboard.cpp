/*
 * Copies text between the host's clipboard and zero-terminated UTF-16 strings; reading asks for
 * the length first, then fills the caller's empty array.
 */
#include "base/os/clipboard.h"
#include "base/rtl/array.h"
#include "host/window.h"

const char16_t * OsClipboardGetText(u32 maxChars, TArray<char16_t> * text) {
    ASSERT(maxChars);
    ASSERT(text);
    ASSERT(!text->Count());
    const u32 length = HostClipboardGetText(nullptr, 0);
    // With maxChars 5 and a length of 10, the array gets min(10, 4) + 1 = 5 elements, including
    // the terminator.
    text->SetCount(std::min(length, maxChars - 1) + 1);
    const u32 now = HostClipboardGetText(text->Data(), text->Count());  // another program may have changed it
    text->SetCount(std::min(now + 1, text->Count()));
    text->Top() = 0;
    return text->Data();
}

void OsClipboardSetText(const char16_t * text) {
    ASSERT(text);
    HostClipboardSetText(text);
}
