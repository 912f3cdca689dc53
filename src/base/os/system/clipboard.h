// clipboard.h - the system clipboard.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

// Fills an empty array with the text and a terminator, and returns it. Longer text is cut off at maxChars, which
// includes the terminator: other programs can put any amount there.
const char16_t * OsClipboardGetText(u32 maxChars, TArray<char16_t> * text);
void OsClipboardSetText(const char16_t * text);
