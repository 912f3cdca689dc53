// imeevent.h - posts the events of the input method layer. Each has a heap block with a record, followed by the text
// and arrays that it describes.
//
// Used both with text services and without them (see ime.h). The game receives the events through the input queue.
#pragma once
#include "base/os/input/ime.h"
#include "base/os/input/osinput.h"
#include "base/rtl/array.h"

void ImePostStatus(bool isOpen, ImeLanguage language);
void ImePostClose(OsInputType type);  // OS_INPUT_IME_CANDIDATES_CLOSE or _READING_CLOSE

struct ImeText {
    const char16_t * text;  // the complete text of the field
    u32 chars;
    u32 start;  // start of the composition, or of the selection if there is none
    u32 end;
    u32 caret;
    bool isComposing;
    bool isInterim;
    const ImeRun * runs;
    u32 runCount;
};
void ImePostComposition(const ImeText & text);

// The characters are sent separately, each with a terminator.
void ImePostReading(const char16_t * text, u32 chars, i32 error, bool isHorizontal);

// The current page of the candidate list. Invisible characters are removed from the candidates.
constexpr u32 IME_MAX_PAGE_SIZE = 10;

struct ImePage {
    bool isVertical;
    bool isPlainLayout;
    u32 totalCandidates;
    i32 selected;  // -1: none
    u32 firstCandidate;
    u32 pageSize;                     // distance to the next page; the last page may have fewer candidates
    TArray<char16_t> candidateTexts;  // zero-terminated, consecutive
    u32 candidateCount = 0;           // on this page

    void Add(const char16_t * candidate, u32 chars);
};
void ImePostCandidates(OsInputType type, const ImePage & page);
