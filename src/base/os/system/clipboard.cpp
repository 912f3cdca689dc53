#include "base/os/system/clipboard.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/window/window.h"

const char16_t * OsClipboardGetText(u32 maxChars, TArray<char16_t> * text) {
    ASSERT(maxChars);
    ASSERT(text);
    ASSERT(!text->Count());
    u32 length = HostClipboardGetText(nullptr, 0), room;
    do {  // another program may put a longer text there between two calls
        room = std::min(length, maxChars - 1);
        text->SetCount(room + 1);
        length = HostClipboardGetText(text->Data(), text->Count());
    } while (length > room && room < maxChars - 1);
    text->SetCount(StrLen(text->Data()) + 1);  // no half character is given
    return text->Data();
}

void OsClipboardSetText(const char16_t * text) {
    ASSERT(text);
    HostClipboardSetText(text);
}
