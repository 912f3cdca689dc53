// imeevent.h - the input method's events: one block each, its record and what the record counts behind it.
//
// Used by both roads of the input method layer (ime.h, textservice.h); they reach the game by the input queue.
#pragma once
#include "base/os/input/ime.h"
#include "base/os/input/osinput.h"
#include "base/rtl/array.h"

void ImePostStatus(bool isOpen, ImeLanguage language);
void ImePostClose(OsInputType type);  // OS_INPUT_IME_CANDIDATES_CLOSE or _READING_CLOSE

struct ImeText {
    const char16_t * text;  // the whole field's
    u32 chars;
    u32 start;  // the composition's, or the selection's
    u32 end;
    u32 caret;
    bool isComposing;
    bool isInterim;
    const ImeRun * runs;
    u32 runCount;
};
void ImePostComposition(const ImeText & text);

// A reading's characters come apart, each with a terminator.
void ImePostReading(const char16_t * text, u32 chars, i32 error, bool isHorizontal);

// The page of candidates that is shown. Characters that cannot be seen are left out of them.
constexpr u32 IME_PAGE = 10;  // at most so many

struct ImePage {
    bool isVertical;
    bool isPlainLayout;
    u32 total;
    i32 selected;  // -1: none
    u32 first;
    u32 pageSize;              // where the next page begins, though fewer may follow
    TArray<char16_t> strings;  // one behind the other, each with its terminator
    u32 count = 0;

    void Add(const char16_t * candidate, u32 chars);
};
void ImePostCandidates(OsInputType type, const ImePage & page);
