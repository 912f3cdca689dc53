// ctlcaption.h - the text that a control shows: a coded string and what it reads in the player's language, or a text as
// it stands.
//
// The control hands FrameMsgDecodedText and FrameMsgLanguage to its caption, and paints anew when the answer says so:
//
//     case FrameMsgDecodedText::ID:
//         if (m_caption.OnText(msg.Data<FrameMsgDecodedText>())) Refresh();
//     ...
//     if (m_caption.SetCoded(Id(), text)) Refresh();
//
// A decoded text may arrive while it is being asked for, so a control puts its other state in order first.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

class CtlCaption {
public:
    // slot: tells the captions of one frame apart.
    explicit CtlCaption(u32 slot = 0) : m_slot(slot) {}

    // Each takes the place of what was there, and of what is on its way. Null: nothing.
    bool SetCoded(FrameId frame, const CodedChar * text);  // true: there is no text to wait for
    void SetText(FrameId frame, const char16_t * text, u32 chars = ~0u);

    bool OnText(const FrameMsgDecodedText & msg);             // true: it is there now
    void Rewrite(const char16_t * text) { Keep(text, ~0u); }  // what it reads, until it is decoded anew
    void OnLanguage(FrameId frame, const FrameMsgLanguage & msg);

    bool IsShown() const { return m_isShown; }  // false while it is decoded
    const char16_t * Text() const { return m_isShown ? m_text.Data() : u""; }
    u32 Chars() const { return m_isShown ? m_text.Count() - 1 : 0; }
    const CodedChar * Coded() const { return m_coded.IsEmpty() ? nullptr : m_coded.Data(); }

    // What a control tells its parent of a text that arrived: it is shown only while the player holds a key.
    static bool IsTemporary(const FrameMsgDecodedText & msg) { return (msg.param & 1) != 0; }

private:
    void Cancel(FrameId frame);
    void Keep(const char16_t * text, u32 chars);

    TextBuffer m_coded;
    TArray<char16_t> m_text;
    u32 m_slot;
    bool m_isShown = false;
};

// The models of a text whose colour changes without painting anew.
class CtlTextModels {
public:
    ~CtlTextModels() { Forget(); }

    void Paint(FrameId frame, const FrameText & text, bool areKept);
    void Forget();
    void SetColor(u32 color);  // over the text's own

private:
    TArray<HGrModel> m_models;
    u32 m_color = 0xFFFFFFFF;
};
