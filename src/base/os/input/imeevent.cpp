/*
 * Turns input method state into events for the input queue. Status and close events carry
 * everything in the event itself. Compositions, readings and candidate lists are packed into one
 * block, a fixed record followed by its variable data, which is handed over in `extra` and not
 * freed here. A candidate page is filled through ImePage::Add before it is posted.
 */
#include "base/os/input/imeevent.h"
#include "base/rtl/mem.h"

void ImePostStatus(bool isOpen, ImeLanguage language) {
    // Value of OsInputEvent::x: input methods here do not draw into the device's frame.
    constexpr i32 NEEDS_NO_DIALOG_MODE = 1;
    OsInputPostEvent(
        {.type = OS_INPUT_IME_STATUS, .x = NEEDS_NO_DIALOG_MODE, .code = isOpen, .flag = language});
}

void ImePostClose(OsInputType type) { OsInputPostEvent({.type = type}); }

void ImePostComposition(const ImeText & text) {
    constexpr u32 CHAR_BYTES = sizeof(char16_t);
    // Includes a terminator, which the zeroed block supplies. With 2 characters and one run, the
    // text takes 6 bytes and the run's 12 bytes start at payload + 6.
    const u32 textBytes = (text.chars + 1) * CHAR_BYTES;
    const u32 runBytes = text.runCount * static_cast<u32>(sizeof(ImeRun));
    const ImeComposition record = {text.start,     text.end,      text.caret, text.isComposing,
                                   text.isInterim, text.runCount, textBytes,  runBytes};
    auto * block = static_cast<u8 *>(MemAlloc(sizeof(record) + textBytes + runBytes, MEM_FLAG_ZERO));
    u8 * payload = block + sizeof(record);
    MemCopy(block, &record, sizeof(record));
    MemCopy(payload, text.text, text.chars * CHAR_BYTES);
    MemCopy(payload + textBytes, text.runs, runBytes);
    OsInputPostEvent({.type = OS_INPUT_IME_COMPOSITION, .extra = block});
}

void ImePostReading(const char16_t * text, u32 chars, i32 error, bool isHorizontal) {
    constexpr u32 CHARS_PER_CELL = 2;  // the character and its terminator
    const u32 bytes = chars * CHARS_PER_CELL * static_cast<u32>(sizeof(char16_t));
    const ImeReadingString record = {isHorizontal, chars, error, bytes};
    auto * block = static_cast<u8 *>(MemAlloc(sizeof(record) + bytes, MEM_FLAG_ZERO));
    MemCopy(block, &record, sizeof(record));
    // Each character becomes a string of its own: "xy" is stored as x, 0, y, 0, in 8 bytes.
    for (u32 i = 0; i < chars; ++i)
        MemStore(block + sizeof(record) + i * CHARS_PER_CELL * sizeof(char16_t), text[i]);
    OsInputPostEvent({.type = OS_INPUT_IME_READING, .extra = block});
}

void ImePage::Add(const char16_t * candidate, u32 chars) {
    constexpr u32 MAX_CANDIDATE_CHARS = 255;
    // The limit counts characters before spaces and control characters are dropped.
    for (u32 i = 0; i < std::min(chars, MAX_CANDIDATE_CHARS); ++i)
        if (candidate[i] > ' ') candidateTexts.Add(candidate[i]);
    // Added even if nothing was kept, so that the number of strings matches candidateCount.
    candidateTexts.Add(0);
    ++candidateCount;
}

void ImePostCandidates(OsInputType type, const ImePage & page) {
    const u32 bytes = page.candidateTexts.Count() * static_cast<u32>(sizeof(char16_t));
    const ImeCandidateList record = {
        page.isVertical,     page.totalCandidates, page.isPlainLayout,  page.selected,
        page.firstCandidate, page.pageSize,        page.candidateCount, bytes};
    // Needs no zeroing, since the two copies fill the whole block and the texts contain their
    // terminators.
    auto * block = static_cast<u8 *>(MemAlloc(sizeof(record) + bytes));
    MemCopy(block, &record, sizeof(record));
    MemCopy(block + sizeof(record), page.candidateTexts.Data(), bytes);
    OsInputPostEvent({.type = type, .extra = block});
}
