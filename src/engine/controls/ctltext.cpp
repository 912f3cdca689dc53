/*
 * Shows a line or block of text, plain or as models. CtlCaption holds the coded and the decoded
 * text; newly decoded text can arrive later as a message, and the parent then gets TextDecoded.
 * Draw and Measure build the same FrameText, so the measured layout matches the drawn one. Changes
 * that can affect the size go through Refresh, while a new colour only clears the text layer.
 */
#include "engine/controls/ctltext.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlinstance.h"

namespace {

class CtlText : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    const CodedChar * Coded() const { return m_caption.Coded(); }
    const char16_t * Decoded() const { return m_caption.Text(); }
    u32 Color() const { return m_color; }
    void SetCodedText(const CodedChar * text) {
        if (m_caption.SetCoded(Id(), text)) Refresh();
    }
    // Unlike the other setters this one does not compare, so each call costs a redraw and a new
    // size calculation.
    void SetText(const char16_t * literal) {
        m_caption.SetText(Id(), literal);
        Refresh();
    }
    void SetColor(u32 color) {
        // A colour cannot change the size, so the layout is left alone.
        if (CtlSetIfChanged(&m_color, color)) FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
    }
    void SetTextFlags(u32 fontFlags) {
        // The font flags are part of what is measured, so this needs the full refresh.
        if (CtlSetIfChanged(&m_fontFlags, fontFlags)) Refresh();
    }
    // Valid only with CTLTEXT_STYLE_MODEL; otherwise VERIFY fails and the colour is not stored.
    void SetModelColor(u32 color) {
        if (VERIFY(FrameTestStyles(Id(), CTLTEXT_STYLE_MODEL))) m_models.SetColor(color);
    }

private:
    void OnCreate(FrameParam codedText);
    void OnDecodedText(const FrameMsgDecodedText & msg);
    void Draw(const FrameMsgDraw & draw);
    Coord2f Measure(const Coord2f & limit) const;
    FrameText ToFrameText(const Coord2f & size) const;
    void Refresh();  // also recalculates the size

    CtlCaption m_caption;
    u32 m_color = 0;
    u32 m_fontFlags = 0;
    CtlTextModels m_models;
};

}  // namespace

void CtlText::OnCreate(FrameParam codedText) {
    FrameIgnoreMouse(Id());
    // The subscription brings the language messages that OnMessage hands to the caption.
    FrameSubscribe<FrameMsgLanguage>(Id());
    m_caption.SetCoded(Id(), codedText.As<CodedChar>());
}

void CtlText::Refresh() {
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
    FrameRecalcSize(Id());
}

void CtlText::OnDecodedText(const FrameMsgDecodedText & msg) {
    // A message that the caption does not accept causes neither a redraw nor a notification.
    if (!m_caption.OnDecodedText(msg)) return;
    const bool isTemporary = CtlCaption::IsTemporaryLanguage(msg);
    Refresh();
    // Checked after Refresh, since the control may be gone by then. The notification comes last,
    // so nothing uses members after the parent's handler has run.
    if (!IsDestroyed()) Notify(TextDecoded{isTemporary});
}

// For drawing, size is the size of the frame; for measuring, it is the limit, so lines break at
// the same width if the frame gets that width.
FrameText CtlText::ToFrameText(const Coord2f & size) const {
    static constexpr struct {
        u32 style;
        FrameTextLayoutFlags layout;
    } LAYOUTS[] = {{CTLTEXT_STYLE_CENTRE, FRAME_TEXT_CENTRE},
                   {CTLTEXT_STYLE_RIGHT, FRAME_TEXT_RIGHT},
                   {CTLTEXT_STYLE_MIDDLE, FRAME_TEXT_MIDDLE},
                   {CTLTEXT_STYLE_BOTTOM, FRAME_TEXT_BOTTOM},
                   {CTLTEXT_STYLE_SINGLE_LINE, FRAME_TEXT_SINGLE_LINE}};
    // The styles are read on each call, so no copy of them can become outdated. Several can apply:
    // CTLTEXT_STYLE_CENTRE with CTLTEXT_STYLE_MIDDLE sets both layout flags.
    const u32 styles = FrameTestStyles(Id(), FRAME_ALL_STYLES);
    FrameTextLayoutFlags layout = FRAME_TEXT_PLAIN;
    for (const auto & option : LAYOUTS) {
        if (styles & option.style) layout = layout | option.layout;
    }
    return {.text = m_caption.Text(),
            .rect = {0, 0, size.x, size.y},
            .layout = layout,
            .fontFlags = m_fontFlags,
            .color = m_color};
}

void CtlText::Draw(const FrameMsgDraw & draw) {
    // All the content is on the text layer, so draws of other layers need nothing from here.
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    m_models.Draw(Id(), ToFrameText(draw.size), FrameTestStyles(Id(), CTLTEXT_STYLE_MODEL) != 0);
}

Coord2f CtlText::Measure(const Coord2f & limit) const {
    const Coord2f size = m_caption.Chars() ? FrameMeasureText(Id(), ToFrameText(limit)) : Coord2f{0, 0};
    // An empty single line keeps the height of the font, so the layout around it does not jump
    // when the text arrives. Other empty texts take no space.
    const bool isEmptyLine = !size.y && FrameTestStyles(Id(), CTLTEXT_STYLE_SINGLE_LINE);
    return isEmptyLine ? Coord2f{0, FrameGetFontHeight(Id())} : size;
}

void CtlText::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    // A new text style can change the measured size, so a redraw alone would not do.
    case FrameMsgTextStyle::ID: Refresh(); break;
    case FrameMsgDecodedText::ID: OnDecodedText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;
    }
    FrameCallBaseProc(msg);
}

void CtlTextProc(const FrameMsg & msg) { CtlInstanceProc<CtlText>(msg); }

void CtlTextSetCodedText(FrameId text, const CodedChar * codedText) {
    CtlCall(text, &CtlText::SetCodedText, codedText);
}
void CtlTextSetText(FrameId text, const char16_t * literal) { CtlCall(text, &CtlText::SetText, literal); }
void CtlTextSetColor(FrameId text, u32 color) { CtlCall(text, &CtlText::SetColor, color); }
void CtlTextSetTextFlags(FrameId text, u32 fontFlags) { CtlCall(text, &CtlText::SetTextFlags, fontFlags); }
void CtlTextSetModelColor(FrameId text, u32 color) { CtlCall(text, &CtlText::SetModelColor, color); }
u32 CtlTextGetColor(FrameId text) { return CtlCall(text, &CtlText::Color); }
const CodedChar * CtlTextGetCodedText(FrameId text) { return CtlCall(text, &CtlText::Coded); }
// Unlike the other getters, this one passes a fallback result of its own.
const char16_t * CtlTextGetDecodedText(FrameId text) { return CtlCallOr(u"", text, &CtlText::Decoded); }
