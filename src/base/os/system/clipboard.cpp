#include "base/os/system/clipboard.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/window/window.h"

const char16_t * OsClipboardGetText(u32 maxChars, TArray<char16_t> * text) {
    ASSERT(maxChars);
    ASSERT(text);
    ASSERT(!text->Count());
    u32 length = HostClipboardGetText(nullptr, 0), capacity;
    do {  // repeats if another program has set a longer text between the two calls
        capacity = std::min(length, maxChars - 1);
        text->SetCount(capacity + 1);
        length = HostClipboardGetText(text->Data(), text->Count());
    } while (length > capacity && capacity < maxChars - 1);
    text->SetCount(StrLen(text->Data()) + 1);  // the host may have cut off before an incomplete character
    return text->Data();
}

void OsClipboardSetText(const char16_t * text) {
    ASSERT(text);
    HostClipboardSetText(text);
}
