#include "engine/controls/ctltext.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlinstance.h"

namespace {

class CtlText;
using GetCodedText = CtlMsg<CtlText, 70, const CodedChar *>;
using GetColor = CtlMsg<CtlText, 71, u32>;
using GetDecodedText = CtlMsg<CtlText, 72, const char16_t *>;
using SetModelColor = CtlMsg<CtlText, 73, u32>;
using SetColor = CtlMsg<CtlText, 74, u32>;
using SetTextFlags = CtlMsg<CtlText, 75, u32>;
using SetCodedText = CtlMsg<CtlText, 76, const CodedChar *>;
using SetText = CtlMsg<CtlText, 77, const char16_t *>;

class CtlText : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

private:
    void OnCreate(FrameParam codedText);
    void OnText(const FrameMsgText & msg);
    void Draw(const FrameMsgDraw & draw);
    Coord2f Measure(const Coord2f & limit) const;
    FrameText Text(const Coord2f & size) const;
    void Refresh();  // its text has another size

    CtlCaption m_caption;
    u32 m_color = 0;
    u32 m_fontFlags = 0;
    CtlTextModels m_models;
};

}  // namespace

void CtlText::OnCreate(FrameParam codedText) {
    FrameIgnoreMouse(Id());
    FrameSubscribe<FrameMsgLanguage>(Id());
    m_caption.SetCoded(Id(), codedText.As<CodedChar>());
}

void CtlText::Refresh() {
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
    FrameRecalcSize(Id());
}

void CtlText::OnText(const FrameMsgText & msg) {
    if (!m_caption.OnText(msg)) return;
    const bool isByKey = CtlCaption::IsByKey(msg);
    Refresh();
    if (!IsGone()) Notify(TextDecoded{isByKey});
}

FrameText CtlText::Text(const Coord2f & size) const {
    static constexpr struct {
        u32 style;
        FrameTextLayoutFlags layout;
    } LAYOUTS[] = {{CTLTEXT_STYLE_CENTRE, FRAME_TEXT_CENTRE},
                   {CTLTEXT_STYLE_RIGHT, FRAME_TEXT_RIGHT},
                   {CTLTEXT_STYLE_MIDDLE, FRAME_TEXT_MIDDLE},
                   {CTLTEXT_STYLE_BOTTOM, FRAME_TEXT_BOTTOM},
                   {CTLTEXT_STYLE_SINGLE_LINE, FRAME_TEXT_SINGLE_LINE}};
    const u32 styles = FrameTestStyles(Id(), ~0u);
    FrameTextLayoutFlags layout = FRAME_TEXT_PLAIN;
    for (const auto & each : LAYOUTS) {
        if (styles & each.style) layout = layout | each.layout;
    }
    return {.text = m_caption.Text(),
            .rect = {0, 0, size.x, size.y},
            .layout = layout,
            .fontFlags = m_fontFlags,
            .color = m_color};
}

void CtlText::Draw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    m_models.Paint(Id(), Text(draw.size), FrameTestStyles(Id(), CTLTEXT_STYLE_MODEL) != 0);
}

Coord2f CtlText::Measure(const Coord2f & limit) const {
    const Coord2f size = m_caption.Chars() ? FrameMeasureText(Id(), Text(limit)) : Coord2f{0, 0};
    const bool isLine = !size.y && FrameTestStyles(Id(), CTLTEXT_STYLE_SINGLE_LINE);
    return isLine ? Coord2f{0, FrameGetFontHeight(Id())} : size;
}

void CtlText::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgTextStyle::ID: Refresh(); break;
    case FrameMsgText::ID: OnText(msg.Data<FrameMsgText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;

    case GetCodedText::ID: msg.Data<GetCodedText>().value = m_caption.Coded(); return;
    case GetColor::ID: msg.Data<GetColor>().value = m_color; return;
    case GetDecodedText::ID: msg.Data<GetDecodedText>().value = m_caption.Text(); return;
    case SetModelColor::ID:
        if (VERIFY(msg.styles & CTLTEXT_STYLE_MODEL)) m_models.SetColor(msg.Data<SetModelColor>().value);
        return;
    case SetColor::ID:
        if (CtlChange(&m_color, msg.Data<SetColor>().value))
            FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
        return;
    case SetTextFlags::ID:
        if (CtlChange(&m_fontFlags, msg.Data<SetTextFlags>().value)) Refresh();
        return;
    case SetCodedText::ID:
        if (m_caption.SetCoded(Id(), msg.Data<SetCodedText>().value)) Refresh();
        return;
    case SetText::ID: m_caption.SetText(Id(), msg.Data<SetText>().value); return Refresh();
    }
    FrameCallBaseProc(msg);
}

void CtlTextProc(const FrameMsg & msg) { CtlInstanceProc<CtlText>(msg); }

void CtlTextSetCodedText(FrameId text, const CodedChar * codedText) {
    FrameSend(text, SetCodedText{codedText});
}
void CtlTextSetText(FrameId text, const char16_t * literal) { FrameSend(text, SetText{literal}); }
void CtlTextSetColor(FrameId text, u32 color) { FrameSend(text, SetColor{color}); }
void CtlTextSetTextFlags(FrameId text, u32 fontFlags) { FrameSend(text, SetTextFlags{fontFlags}); }
void CtlTextSetModelColor(FrameId text, u32 color) { FrameSend(text, SetModelColor{color}); }
u32 CtlTextGetColor(FrameId text) { return FrameAsk<GetColor>(text).value; }

const CodedChar * CtlTextGetCodedText(FrameId text) { return FrameAsk<GetCodedText>(text).value; }
const char16_t * CtlTextGetDecodedText(FrameId text) {
    const char16_t * decoded = FrameAsk<GetDecodedText>(text).value;
    return decoded ? decoded : u"";
}
