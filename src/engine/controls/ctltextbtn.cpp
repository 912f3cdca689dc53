#include "engine/controls/ctltextbtn.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/gr/fnt/grfont.h"

namespace {

struct Literal {
    const char16_t * text;
    u32 chars;
};

class CtlTextBtn;
using Click = CtlMsg<CtlTextBtn, 70, u32>;
using GetColor = CtlMsg<CtlTextBtn, 71, u32>;
using GetHoverColor = CtlMsg<CtlTextBtn, 72, u32>;
using GetText = CtlMsg<CtlTextBtn, 73, const char16_t *>;
using SetColor = CtlMsg<CtlTextBtn, 75, u32>;
using SetTextFlags = CtlMsg<CtlTextBtn, 76, u32>;
using SetHoverColor = CtlMsg<CtlTextBtn, 77, u32>;
using SetModelColor = CtlMsg<CtlTextBtn, 78, u32>;
using SetCodedText = CtlMsg<CtlTextBtn, 79, const CodedChar *>;
using SetText = CtlMsg<CtlTextBtn, 80, Literal>;

class CtlTextBtn : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

private:
    void OnCreate(FrameParam codedText);
    bool OnControlMessage(const FrameMsg & msg);  // false: it is none
    bool OnKey(const FrameMsg & msg);             // false: not one of its keys
    void OnMouse(const FrameMsg & msg);
    void OnText(const FrameMsgText & msg);
    void Draw(const FrameMsgDraw & draw);
    void Refresh();
    bool ActsOnPress() const { return FrameTestStyles(Id(), CTLTEXTBTN_STYLE_ON_PRESS) != 0; }

    CtlCaption m_caption;
    bool m_isPushed = false;
    u32 m_color = 0xFF64BEEB;
    u32 m_hoverColor = 0xFF78D2FF;
    u32 m_fontFlags = GR_FONT_UNDERLINE;
    CtlTextModels m_models;
};

}  // namespace

void CtlTextBtn::OnCreate(FrameParam codedText) {
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameSetCursor(Id(), FRAME_CURSOR_HAND);
    if (codedText) m_caption.SetCoded(Id(), codedText.As<CodedChar>());
}

void CtlTextBtn::Refresh() {
    FrameContentClear(Id());
    FrameRecalcSize(Id());
}

void CtlTextBtn::OnText(const FrameMsgText & msg) {
    if (!m_caption.OnText(msg)) return;
    const bool isByKey = CtlCaption::IsByKey(msg);
    Refresh();
    if (!IsGone()) Notify(TextDecoded{isByKey});
}

// --- what it looks like -------------------------------------------------------------------------------

void CtlTextBtn::Draw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    m_models.Paint(Id(),
                   {.text = m_caption.Text(),
                    .rect = draw.client,
                    .layout = FRAME_TEXT_MIDDLE,
                    .fontFlags = m_fontFlags,
                    .color = FrameHasMouseFocus(Id()) ? m_hoverColor : m_color},
                   FrameTestStyles(Id(), CTLTEXTBTN_STYLE_MODEL) != 0);
}

// --- being pressed ------------------------------------------------------------------------------------

bool CtlTextBtn::OnKey(const FrameMsg & msg) {
    const bool isDown = msg.id == FrameMsgKeyDown::ID;
    const FrameKey & key = isDown ? msg.Data<FrameMsgKeyDown>().key : msg.Data<FrameMsgKeyUp>().key;
    if (key.key != OS_KEY_ENTER && key.key != OS_KEY_PAD_ENTER && key.key != OS_KEY_SPACE) return false;
    const bool wasPushed = m_isPushed;
    m_isPushed = isDown;
    if (isDown ? ActsOnPress() && !key.isRepeat : wasPushed && !ActsOnPress()) Notify(BtnClicked{});
    return true;
}

void CtlTextBtn::OnMouse(const FrameMsg & msg) {
    constexpr u32 LEFT = 1u << FRAME_BUTTON_LEFT;
    if (msg.id == FrameMsgMouseDown::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseDown>();
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        m_isPushed = true;
        if (ActsOnPress()) Notify(BtnClicked{mouse.isDouble});
    } else if (msg.id == FrameMsgMouseMove::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseMove>();
        if (mouse.buttons & LEFT) m_isPushed = mouse.isInside;
    } else {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseUp>();
        if (mouse.button != FRAME_BUTTON_LEFT || !m_isPushed) return;
        m_isPushed = false;
        if (mouse.isInside && !ActsOnPress()) Notify(BtnClicked{});
    }
}

// --- messages -----------------------------------------------------------------------------------------

bool CtlTextBtn::OnControlMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case Click::ID:
        if (!m_isPushed) Notify(BtnClicked{});
        return true;
    case GetColor::ID: msg.Data<GetColor>().value = m_color; return true;
    case GetHoverColor::ID: msg.Data<GetHoverColor>().value = m_hoverColor; return true;
    case GetText::ID: msg.Data<GetText>().value = m_caption.Text(); return true;
    case SetColor::ID:
        if (CtlChange(&m_color, msg.Data<SetColor>().value)) FrameContentClear(Id());
        return true;
    case SetHoverColor::ID:
        if (CtlChange(&m_hoverColor, msg.Data<SetHoverColor>().value)) FrameContentClear(Id());
        return true;
    case SetTextFlags::ID:
        if (CtlChange(&m_fontFlags, msg.Data<SetTextFlags>().value)) Refresh();
        return true;
    case SetModelColor::ID: m_models.SetColor(msg.Data<SetModelColor>().value); return true;
    case SetCodedText::ID:
        if (m_caption.SetCoded(Id(), msg.Data<SetCodedText>().value)) Refresh();
        return true;
    case SetText::ID: {
        const Literal literal = msg.Data<SetText>().value;
        m_caption.SetText(Id(), literal.text, literal.chars);
        Refresh();
        return true;
    }
    }
    return false;
}

void CtlTextBtn::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        measure.size = FrameMeasureText(Id(), {.text = m_caption.Text(),
                                               .rect = {0, 0, measure.limit.x, measure.limit.y},
                                               .fontFlags = m_fontFlags});
        break;
    }
    case FrameMsgKeyDown::ID:
    case FrameMsgKeyUp::ID:
        if (OnKey(msg)) return;
        break;
    case FrameMsgFocus::ID: FrameContentClear(Id()); break;
    case FrameMsgMouseFocus::ID:
        FrameContentClear(Id());
        Notify(HoverChanged{msg.Data<FrameMsgMouseFocus>().hasFocus});
        break;
    case FrameMsgMouseDown::ID:
    case FrameMsgMouseMove::ID:
    case FrameMsgMouseUp::ID: OnMouse(msg); break;
    case FrameMsgTextStyle::ID: Refresh(); break;
    case FrameMsgText::ID: OnText(msg.Data<FrameMsgText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;
    default:
        if (OnControlMessage(msg)) return;
    }
    FrameCallBaseProc(msg);
}

void CtlTextBtnProc(const FrameMsg & msg) { CtlInstanceProc<CtlTextBtn>(msg); }

void CtlTextBtnClick(FrameId btn) { FrameSend(btn, Click{}); }
void CtlTextBtnSetCodedText(FrameId btn, const CodedChar * codedText) {
    FrameSend(btn, SetCodedText{codedText});
}
void CtlTextBtnSetText(FrameId btn, const char16_t * literal, u32 chars) {
    FrameSend(btn, SetText{{literal, chars}});
}
const char16_t * CtlTextBtnGetText(FrameId btn) {
    const char16_t * text = FrameAsk<GetText>(btn).value;
    return text ? text : u"";
}
void CtlTextBtnSetColor(FrameId btn, u32 color) { FrameSend(btn, SetColor{color}); }
void CtlTextBtnSetHoverColor(FrameId btn, u32 color) { FrameSend(btn, SetHoverColor{color}); }
u32 CtlTextBtnGetColor(FrameId btn) { return FrameAsk<GetColor>(btn).value; }
u32 CtlTextBtnGetHoverColor(FrameId btn) { return FrameAsk<GetHoverColor>(btn).value; }
void CtlTextBtnSetTextFlags(FrameId btn, u32 fontFlags) { FrameSend(btn, SetTextFlags{fontFlags}); }
void CtlTextBtnSetModelColor(FrameId btn, u32 color) { FrameSend(btn, SetModelColor{color}); }
