// ctlcaption.h - the text of a control: a coded text and its translation, or a literal text.
//
// The control passes FrameMsgDecodedText and FrameMsgLanguage to its caption, and redraws if the result is true:
//
//     case FrameMsgDecodedText::ID:
//         if (m_caption.OnDecodedText(msg.Data<FrameMsgDecodedText>())) Refresh();
//     ...
//     if (m_caption.SetCoded(Id(), text)) Refresh();
//
// SetCoded may decode the text immediately, and so call the control's handler. Update the control's other state
// first.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

class CtlCaption {
public:
    static constexpr u32 ALL_CHARS = ~0u;

    // captionId: distinguishes several captions in one frame.
    explicit CtlCaption(u32 captionId = 0) : m_captionId(captionId) {}

    // Both replace the text, and cancel a pending decoding. null: no text.
    bool SetCoded(FrameId frame, const CodedChar * text);  // returns true if nothing needs decoding
    void SetText(FrameId frame, const char16_t * text, u32 maxChars = ALL_CHARS);

    bool OnDecodedText(const FrameMsgDecodedText & msg);  // returns true if the caption has changed
    // Replaces the decoded text until the next decoding.
    void Rewrite(const char16_t * text) { StoreText(text, ALL_CHARS); }
    void OnLanguage(FrameId frame, const FrameMsgLanguage & msg);

    bool HasText() const { return m_hasText; }  // false until the text is decoded
    const char16_t * Text() const { return m_hasText ? m_text.Data() : u""; }
    u32 Chars() const { return m_hasText ? m_text.Count() - 1 : 0; }
    const CodedChar * Coded() const { return m_coded.IsEmpty() ? nullptr : m_coded.Data(); }

    // For TextDecoded::isTemporary.
    static bool IsTemporaryLanguage(const FrameMsgDecodedText & msg) { return (msg.param & 1) != 0; }

private:
    // FrameMsgDecodedText::param: the caption's id times this, and 1 more for a temporary text.
    static constexpr u32 PARAMS_PER_CAPTION = 2;

    void CancelDecode(FrameId frame);
    void StoreText(const char16_t * text, u32 maxChars);

    TextBuffer m_coded;
    TArray<char16_t> m_text;
    u32 m_captionId;
    bool m_hasText = false;
};

// Keeps the models of a text, so that its colour can change without a redraw.
class CtlTextModels {
public:
    ~CtlTextModels() { Release(); }

    void Draw(FrameId frame, const FrameText & text, bool keepModels);
    void Release();
    void SetColor(u32 color);  // multiplied with the colour of the text

private:
    TArray<HGrModel> m_models;
    u32 m_color = 0xFFFFFFFF;
};
