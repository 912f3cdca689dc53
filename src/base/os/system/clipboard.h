// clipboard.h - text between this program and others.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

// Fills an empty array, with a terminator, and gives its text. Other programs put there what they like:
// at most maxChars characters are taken, the terminator among them.
const char16_t * OsClipboardGetText(u32 maxChars, TArray<char16_t> * text);
void OsClipboardSetText(const char16_t * text);
