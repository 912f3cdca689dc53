/*
 * Mirrors the focused edit field as UTF-16 text plus selection, caret and composition range,
 * shared by the field and an input processor. The field writes through the SetField functions
 * while no lock is held. The processor works inside OnLockGranted, which RequestLock calls and
 * Unlock follows up. Edits pass through ReplaceSelection, and PostText then sends the complete
 * state back to the field. Positions from outside are either clamped to the text or rejected, and
 * the selection start never exceeds its end.
 */
#include "base/os/input/textstore.h"
#include "base/os/system/splice.h"

// --- updates from the field ---

// While a processor holds a lock, the field's updates are outdated and ignored. The field also reports back changes
// made by the processor: only real changes are forwarded, which prevents an endless exchange.
void CTextStore::SetFieldText(const char16_t * text, u32 chars) {
    // The counts are compared first, so std::equal never reads past the end of m_text.
    const bool isSame = chars == m_text.Count() && std::equal(text, text + chars, m_text.begin());
    if (m_grantedLock || isSame) return;
    // The whole text counts as changed. This must be built before m_text is replaced, because
    // Length() still gives the old end here: "abc" becoming "abcd" yields {0, 3, 4}.
    const TextChange change = {0, Length(), static_cast<i32>(chars)};
    m_text.Clear();
    m_text.AddArray(text, chars);
    // A shorter text may leave the old positions behind its end: position 5 becomes 3 in a text of
    // three units.
    m_selectionStart = Clamp(m_selectionStart);
    m_selectionEnd = Clamp(m_selectionEnd);
    m_caret = Clamp(m_caret);
    // The sink is told last, so if it requests a lock from within the call, it already reads the
    // new text.
    if (m_sink && m_sinkMask & TEXT_SINK_TEXT) m_sink->OnTextChange(change);
}

// The ends may come in either order: 7 and 3 are stored as 3 and 7. They are clamped to the
// current text, so a new text must be set before its selection. A move of the caret alone is
// stored without notifying the sink.
void CTextStore::SetFieldSelection(u32 caret, u32 start, u32 end) {
    if (m_grantedLock) return;
    const i32 newStart = Clamp(std::min(start, end)), newEnd = Clamp(std::max(start, end));
    const bool isSelectionChanged = newStart != m_selectionStart || newEnd != m_selectionEnd;
    m_caret = Clamp(caret);
    m_selectionStart = newStart;
    m_selectionEnd = newEnd;
    if (isSelectionChanged && m_sink && m_sinkMask & TEXT_SINK_SELECTION) m_sink->OnSelectionChange();
}

// --- sinks and locks ---

u32 CTextStore::AdviseSink(ITextSink * sink, u32 mask) {
    if (!sink) return TEXT_E_ARGUMENT;
    if (m_sink && m_sink != sink) return TEXT_E_SINK_LIMIT;
    // The store keeps only the pointer, so the sink must stay alive until UnadviseSink.
    m_sink = sink;
    m_sinkMask = mask;
    return TEXT_SUCCESS;
}

u32 CTextStore::UnadviseSink(ITextSink * sink) {
    if (!sink || m_sink != sink) return TEXT_E_NO_SINK;
    m_sink = nullptr;
    m_sinkMask = 0;
    return TEXT_SUCCESS;
}

// The return value tells whether the request was handled; the outcome of the lock itself,
// including what OnLockGranted returned, is in result.
u32 CTextStore::RequestLock(u32 lock, u32 * result) {
    if (!m_sink) return TEXT_E_UNEXPECTED;
    if (!result) return TEXT_E_ARGUMENT;
    *result = TEXT_E_FAIL;
    // Drops the synchronous flag, so that m_grantedLock holds only access bits: a request of 7
    // becomes 6, and 3 becomes 2.
    const u32 requestedLock = lock & TEXT_LOCK_WRITE;
    if (!m_grantedLock) {
        // The lock lasts exactly as long as the callback. Requests made from inside it find
        // m_grantedLock set and take the branches below.
        m_grantedLock = requestedLock;
        *result = m_sink->OnLockGranted(lock);
        Unlock();
        return TEXT_SUCCESS;
    }
    // A nested request cannot be granted until the outer callback returns, which is too late for a
    // synchronous one.
    if (lock & TEXT_LOCK_SYNC) {
        *result = TEXT_E_SYNCHRONOUS;
        return TEXT_SUCCESS;
    }
    // The only request that can wait is one for writing while a read lock is held. It is
    // remembered in a single flag, so several such requests lead to one later lock.
    if (requestedLock != TEXT_LOCK_WRITE || m_grantedLock == TEXT_LOCK_WRITE) return TEXT_E_FAIL;
    m_isWriteLockPending = true;
    *result = TEXT_ASYNC;
    return TEXT_SUCCESS;
}

// The order matters: m_grantedLock must be 0 before RequestLock is called, or the pending request
// would count as nested. Each flag is cleared before its call, so the inner Unlock does not grant
// the lock again. If the inner Unlock has already reported a layout change, the outer one finds
// the flag cleared.
void CTextStore::Unlock() {
    m_grantedLock = 0;
    u32 result;
    // If the sink was removed during the callback, RequestLock returns early and the pending lock
    // lapses.
    if (std::exchange(m_isWriteLockPending, false)) RequestLock(TEXT_LOCK_WRITE, &result);
    if (std::exchange(m_layoutChanged, false) && m_sink) m_sink->OnLayoutChange();
}

// --- reading ---

u32 CTextStore::GetText(i32 start, i32 end, char16_t * dest, u32 chars, u32 * copied, i32 * next) const {
    if (!copied || !next || (chars && !dest)) return TEXT_E_ARGUMENT;
    *copied = 0;
    *next = start;
    if (!(m_grantedLock & TEXT_LOCK_READ)) return TEXT_E_NO_LOCK;
    if (start < 0 || start > Length()) return TEXT_E_POSITION;
    // An end before start, such as -1, means the end of the text. For "hello" with start 1, end -1
    // and room for 3 units, length is 4, copied 3 and next 4, where the caller can continue.
    const u32 length = static_cast<u32>(ResolveEnd(start, end) - start);
    *copied = chars ? std::min(length, chars) : length;
    if (!chars) return TEXT_SUCCESS;  // without a buffer: returns only the length
    MemCopy(dest, m_text.Data() + start, *copied * sizeof(*dest));
    *next = start + static_cast<i32>(*copied);
    return TEXT_SUCCESS;
}

u32 CTextStore::GetEnd(i32 * end) const {
    if (!end) return TEXT_E_ARGUMENT;
    *end = Length();
    return m_grantedLock ? TEXT_SUCCESS : TEXT_E_NO_LOCK;
}

u32 CTextStore::GetSelection(TextSelection * selection) const {
    if (!selection) return TEXT_E_ARGUMENT;
    if (!(m_grantedLock & TEXT_LOCK_READ)) return TEXT_E_NO_LOCK;
    // An interim selection has no active end. An empty selection with the caret on it reports its
    // start, since that comparison comes first.
    const TextActiveEnd active = m_isInterim                   ? TEXT_ACTIVE_END_NONE
                                 : m_caret == m_selectionStart ? TEXT_ACTIVE_END_START
                                                               : TEXT_ACTIVE_END_END;
    *selection = {m_selectionStart, m_selectionEnd, active, m_isInterim};
    return TEXT_SUCCESS;
}

namespace {

// Owns its copy of the text, so it stays valid after the lock has ended and the store has changed.
class CTextData final : public ITextData {
public:
    CTextData(const char16_t * text, u32 chars) {
        m_text.AddArray(text, chars);
        // The terminator is part of the data and of GetByteCount: "abc" takes 8 bytes.
        m_text.Add(0);
    }
    u32 QueryGetData(const TextFormat & format) const override {
        if (!(format.aspect & TEXT_FORMAT.aspect)) return TEXT_E_ASPECT;
        // The format must match exactly, while the medium is a bit mask that may offer others as
        // well.
        const bool isSupported = format.format == TEXT_FORMAT.format && format.medium & TEXT_FORMAT.medium;
        return isSupported ? TEXT_SUCCESS : TEXT_E_MEDIUM;
    }
    u32 GetCanonicalFormat(const TextFormat & format, TextFormat * canonical) const override {
        *canonical = format;
        return TEXT_SAME_FORMAT;
    }
    u32 GetData(const TextFormat & format, TArray<u8> * block) const override {
        if (format.format != TEXT_FORMAT.format) return TEXT_E_ARGUMENT;
        block->SetCount(GetByteCount());
        // Passes TEXT_FORMAT and a block of the exact size, so the checks in GetDataHere succeed.
        return GetDataHere(TEXT_FORMAT, block->Data(), GetByteCount());
    }
    u32 GetDataHere(const TextFormat & format, void * block, usize bytes) const override {
        if (format.format != TEXT_FORMAT.format) return TEXT_E_FORMAT;
        if (!(format.medium & TEXT_FORMAT.medium)) return TEXT_E_MEDIUM;
        if (!block) return TEXT_E_FAIL;
        if (bytes < GetByteCount()) return TEXT_E_MEDIUM_FULL;
        MemCopy(block, m_text.Data(), GetByteCount());
        return TEXT_SUCCESS;
    }

private:
    u32 GetByteCount() const { return m_text.Count() * static_cast<u32>(sizeof(char16_t)); }

    TArray<char16_t> m_text;
};

}  // namespace

u32 CTextStore::GetFormattedText(i32 start, i32 end, std::unique_ptr<ITextData> * data) const {
    if (!data) return TEXT_E_ARGUMENT;
    if (!(m_grantedLock & TEXT_LOCK_READ)) return TEXT_E_NO_LOCK;
    if (start < 0 || start > Length()) return TEXT_E_POSITION;
    *data =
        std::make_unique<CTextData>(m_text.Data() + start, static_cast<u32>(ResolveEnd(start, end) - start));
    return TEXT_SUCCESS;
}

// --- changing ---

u32 CTextStore::SetSelection(const TextSelection & selection) {
    if (!m_grantedLock) return TEXT_E_NO_LOCK;
    // Reversed or outlying ends are accepted: 9 and 2 in a text of five units select 2 to 5.
    const i32 start = Clamp(selection.start), end = Clamp(selection.end);
    m_selectionStart = std::min(start, end);
    m_selectionEnd = std::max(start, end);
    m_isInterim = selection.isInterim;
    m_caret =
        !m_isInterim && selection.activeEnd == TEXT_ACTIVE_END_START ? m_selectionStart : m_selectionEnd;
    // During a composition the selection is not posted on its own, because PostText sends it along
    // with the text.
    if (!m_isComposing && m_postsSelection)
        OsInputPostEvent({.type = OS_INPUT_IME_SELECTION,
                          .x = m_caret,
                          .code = static_cast<u32>(m_selectionStart),
                          .flag = static_cast<u32>(m_selectionEnd)});
    return TEXT_SUCCESS;
}

// Needs no lock and changes nothing: an insertion may replace exactly the range asked for. Ranges
// outside the text are rejected, not clamped.
u32 CTextStore::QueryInsert(i32 start, i32 end, i32 * resultStart, i32 * resultEnd) const {
    if (!resultStart || !resultEnd || start < 0 || end < start || end > Length()) return TEXT_E_ARGUMENT;
    *resultStart = start;
    *resultEnd = end;
    return TEXT_SUCCESS;
}

// Callers check the lock and the size first. Afterwards the selection covers the inserted text:
// replacing 1 to 3 in "hello" with four units gives the change {1, 3, 5} and the selection 1 to 5.
void CTextStore::ReplaceSelection(const char16_t * text, u32 chars, TextChange * change) {
    ArraySplice(&m_text, static_cast<u32>(m_selectionStart),
                static_cast<u32>(m_selectionEnd - m_selectionStart), text, chars);
    const i32 newEnd = m_selectionStart + static_cast<i32>(chars);
    // Must precede the next assignment, which overwrites the old end.
    if (change) *change = {m_selectionStart, m_selectionEnd, newEnd};
    m_selectionEnd = newEnd;
    m_caret = Clamp(m_caret);
    // Only noted here, because the sink is told in Unlock, once the lock is released.
    m_layoutChanged = true;
}

static constexpr u32 MAX_INSERT_CHARS = 1 << 20;

u32 CTextStore::SetText(i32 start, i32 end, const char16_t * text, u32 chars, TextChange * change) {
    if (!m_grantedLock) return TEXT_E_NO_LOCK;
    if ((chars && !text) || chars > MAX_INSERT_CHARS || end < start) return TEXT_E_ARGUMENT;
    // The range to replace becomes the selection, so that ReplaceSelection can do the work.
    m_selectionStart = Clamp(start);
    m_selectionEnd = Clamp(end);
    m_isInterim = false;
    ReplaceSelection(text, chars, change);
    return TEXT_SUCCESS;
}

u32 CTextStore::InsertTextAtSelection(u32 flags, const char16_t * text, u32 chars, i32 * start, i32 * end,
                                      TextChange * change) {
    const bool isQueryOnly = flags & TEXT_INSERT_QUERY_ONLY, isNoQuery = flags & TEXT_INSERT_NO_QUERY;
    if ((isQueryOnly && isNoQuery) || (!isQueryOnly && !text) || chars > MAX_INSERT_CHARS)
        return TEXT_E_ARGUMENT;
    // Checked before the edit, so a rejected call leaves the text as it was.
    if (!isNoQuery && (!start || !end)) return TEXT_E_ARGUMENT;
    if (!m_grantedLock) return TEXT_E_NO_LOCK;
    // Afterwards the selection is the inserted range; for a query it is still the range that would
    // be replaced. The code below returns it in both cases.
    if (!isQueryOnly) ReplaceSelection(text, chars, change);
    if (isNoQuery) return TEXT_SUCCESS;
    *start = m_selectionStart;
    *end = m_selectionEnd;
    return TEXT_SUCCESS;
}

// --- attributes of the field ---

// GUIDs of the attributes that input processors query: mode bias (none), text orientation (upright), vertical writing
// (no).
static constexpr TextAttribute ATTRIBUTES[] = {
    {{0x372E0716, 0x974F, 0x40AC, {0xA0, 0x88, 0x08, 0xCD, 0xC9, 0x2E, 0xBF, 0xBC}}, 0},
    {{0x6BAB707F, 0x8785, 0x4C39, {0x8B, 0x52, 0x96, 0xF8, 0x78, 0x30, 0x3F, 0xFB}}, 0},
    {{0x6BBA8195, 0x046F, 0x4EA9, {0xB3, 0x11, 0x97, 0xFD, 0x66, 0xC4, 0x27, 0x4B}}, 0},
};

u32 CTextStore::RequestSupportedAttributes(const TextGuid * ids, u32 count) {
    if (count && !ids) return TEXT_E_ARGUMENT;
    // Each request replaces the previous one. Bits are indices into ATTRIBUTES, so asking for the
    // first and third gives 5; unknown ids are ignored.
    m_requestedAttributes = 0;
    for (u32 i = 0; i < ArrayLength(ATTRIBUTES); ++i)
        if (std::find(ids, ids + count, ATTRIBUTES[i].id) != ids + count) m_requestedAttributes |= 1u << i;
    return TEXT_SUCCESS;
}

u32 CTextStore::RequestAttributesAt(i32 position, const TextGuid * ids, u32 count) {
    if (position < 0 || position > Length()) return TEXT_E_POSITION;
    return RequestSupportedAttributes(ids, count);
}

u32 CTextStore::RetrieveRequestedAttributes(TextAttribute * attributes, u32 count) {
    u32 returnedCount = 0;
    // Attributes come in the order of the table, not of the request. Those that do not fit are
    // dropped, since the mask is cleared afterwards.
    for (u32 i = 0; i < ArrayLength(ATTRIBUTES) && returnedCount < count; ++i)
        if (m_requestedAttributes & 1u << i) attributes[returnedCount++] = ATTRIBUTES[i];
    m_requestedAttributes = 0;
    return returnedCount;
}

// --- screen coordinates ---

u32 CTextStore::GetScreenExtent(HostRect * rect) const {
    if (!rect) return TEXT_E_ARGUMENT;
    if (!HostWindowExists(m_window)) return TEXT_E_NO_LAYOUT;
    *rect = HostWindowGetClient(m_window);
    return TEXT_SUCCESS;
}

// The field reports a single rectangle for all of its text.
u32 CTextStore::GetTextExtent(i32, i32, HostRect * rect, bool * isClipped) const {
    if (!rect || !isClipped) return TEXT_E_ARGUMENT;
    HostRect client;
    if (const u32 error = GetScreenExtent(&client)) return error;
    if (!(m_grantedLock & TEXT_LOCK_READ)) return TEXT_E_NO_LOCK;
    *rect = {client.left + m_rect.left, client.top + m_rect.top, client.left + m_rect.right,
             client.top + m_rect.bottom};
    *isClipped =
        m_rect.left < 0 || m_rect.top < 0 || m_rect.right > client.Width() || m_rect.bottom > client.Height();
    return TEXT_SUCCESS;
}

// --- compositions ---

bool CTextStore::OnStartComposition() {
    if (m_isComposing) return true;
    m_isComposing = true;
    // Attributes of the previous composition must not colour the new one.
    m_hasAttributes = m_isInterim = false;
    return true;
}

void CTextStore::OnUpdateComposition(const TextExtent & previous, const TextExtent & current) {
    // An unknown range, {-1, -1}, keeps the last known one.
    if (current.start < 0 || current.length < 0) return;
    // Characters at the start were committed, so the caret moves after them.
    if (previous.start < current.start && current.length < previous.length)
        m_caret = Clamp(std::max(m_caret, current.start));
    // The limit keeps every index within m_attributes: {10, 300} in a long text becomes 10 to 265.
    const i32 length = std::min(current.length, static_cast<i32>(MAX_COMPOSITION_CHARS));
    m_compositionStart = Clamp(current.start);
    m_compositionEnd = Clamp(i64{m_compositionStart} + length);
}

void CTextStore::OnEndComposition(const TextExtent & last) {
    if (last.length > 0) m_caret = m_selectionEnd;
    m_isComposing = m_hasAttributes = m_isInterim = false;
    // The sum is 64-bit, so large values cannot overflow before clamping; {-1, -1} gives 0.
    m_compositionStart = m_compositionEnd = Clamp(i64{last.start} + last.length);
}

void CTextStore::ReadAttributes(const TextRange * changed, u32 count) {
    for (const TextRange * range = changed; range < changed + count; ++range) {
        // Skipping ranges that pass the composition's end keeps the writes below within the array.
        // A range that begins too early is only cut: with a composition of 10 to 14, the range 8
        // to 12 sets elements 0 and 1.
        if (range->end > m_compositionEnd || range->start >= range->end) continue;
        const bool isKnown = range->attribute >= 0 && range->attribute < i32{ATTR_OTHER};
        for (i32 i = std::max(range->start, m_compositionStart); i < range->end; ++i)
            m_attributes[i - m_compositionStart] = static_cast<u8>(isKnown ? range->attribute : ATTR_OTHER);
        m_hasAttributes = true;
    }
}

void CTextStore::PostText() const {
    TArray<ImeRun> runs;
    // Clamped again, because edits since the last OnUpdateComposition may have shortened the text.
    // Without attributes, no runs are made.
    const i32 end = m_hasAttributes ? Clamp(m_compositionEnd) : 0;
    for (i32 i = m_compositionStart; i < end; ++i) {
        const u32 position = static_cast<u32>(i), attribute = m_attributes[i - m_compositionStart];
        // Neighbours with equal attributes share a run: 1, 1, 0 from position 10 gives {10, 12, 1}
        // and {12, 13, 0}.
        if (!runs.IsEmpty() && runs.Top().attribute == attribute)
            runs.Top().end = position + 1;
        else
            runs.Add({position, position + 1, attribute});
    }
    ImePostComposition({m_text.Data(), m_text.Count(), static_cast<u32>(m_selectionStart),
                        static_cast<u32>(m_selectionEnd), static_cast<u32>(m_caret), m_isComposing,
                        m_isInterim, runs.Data(), runs.Count()});
}
