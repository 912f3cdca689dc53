// textstore.h - the copy of the focused edit field that input processors read and change.
//
// Updates from the field are applied while no lock is held. Changes by a processor are sent to the field with the
// next composition event.
#pragma once
#include "base/os/input/imeevent.h"
#include "base/os/input/textservice.h"

class CTextStore final : public ITextStore {
public:
    explicit CTextStore(HWindow window) : m_window(window) {}

    // For the edit field.
    void SetFieldText(const char16_t * text, u32 chars);
    void SetFieldSelection(u32 caret, u32 start, u32 end);
    void SetFieldRect(const HostRect & rect) { m_rect = rect; }

    // For the text client.
    void ReadAttributes(const TextRange * changed, u32 count);
    void PostText() const;
    void StopComposing() { m_isComposing = false; }
    bool m_postsSelection = false;  // whether to post selections that a processor sets

    u32 AdviseSink(ITextSink * sink, u32 mask) override;
    u32 UnadviseSink(ITextSink * sink) override;
    u32 RequestLock(u32 lock, u32 * result) override;
    TextStatus GetStatus() const override { return {0, TEXT_HAS_REGIONS}; }
    u32 GetText(i32 start, i32 end, char16_t * dest, u32 chars, u32 * copied, i32 * next) const override;
    u32 GetEnd(i32 * end) const override;
    u32 GetFormattedText(i32 start, i32 end, std::unique_ptr<ITextData> * data) const override;
    u32 GetSelection(TextSelection * selection) const override;
    u32 SetSelection(const TextSelection & selection) override;
    u32 QueryInsert(i32 start, i32 end, i32 * resultStart, i32 * resultEnd) const override;
    u32 SetText(i32 start, i32 end, const char16_t * text, u32 chars, TextChange * change) override;
    u32 InsertTextAtSelection(u32 flags, const char16_t * text, u32 chars, i32 * start, i32 * end,
                              TextChange * change) override;
    u32 RequestSupportedAttributes(const TextGuid * ids, u32 count) override;
    u32 RequestAttributesAt(i32 position, const TextGuid * ids, u32 count) override;
    u32 RetrieveRequestedAttributes(TextAttribute * attributes, u32 count) override;
    HWindow GetWindow() const override { return m_window; }
    u32 GetScreenExtent(HostRect * rect) const override;
    u32 GetTextExtent(i32 start, i32 end, HostRect * rect, bool * isClipped) const override;
    bool OnStartComposition() override;
    void OnUpdateComposition(const TextExtent & previous, const TextExtent & current) override;
    void OnEndComposition(const TextExtent & last) override;

private:
    static constexpr u32 MAX_COMPOSITION_CHARS = 255;

    i32 Length() const { return static_cast<i32>(m_text.Count()); }
    i32 Clamp(i64 position) const { return static_cast<i32>(std::clamp<i64>(position, 0, Length())); }
    i32 ResolveEnd(i32 start, i32 end) const { return end < start ? Length() : Clamp(end); }
    void ReplaceSelection(const char16_t * text, u32 chars, TextChange * change);
    void Unlock();

    HWindow m_window;
    HostRect m_rect = {};     // in client coordinates
    TArray<char16_t> m_text;  // without a terminator
    i32 m_selectionStart = 0;
    i32 m_selectionEnd = 0;
    i32 m_caret = 0;
    bool m_isInterim = false;

    ITextSink * m_sink = nullptr;
    u32 m_sinkMask = 0;
    u32 m_grantedLock = 0;  // TextLock; 0: none
    bool m_isWriteLockPending = false;
    bool m_layoutChanged = false;
    u32 m_requestedAttributes = 0;  // bit mask of attributes

    bool m_isComposing = false;
    i32 m_compositionStart = 0;
    i32 m_compositionEnd = 0;
    bool m_hasAttributes = false;
    u8 m_attributes[MAX_COMPOSITION_CHARS] = {};  // an ImeAttribute for each character of the composition
};
