/*
 * Runs a clickable text: it keeps a caption, two colours and font flags, draws them, and turns
 * mouse and key input into BtnClicked notifications. Messages arrive in OnMessage and then go on
 * to CtlDefProc, except for the keys that press the button. The exported functions reach the same
 * instance through CtlCall. A change that can alter the size ends in Refresh, while a new colour
 * only clears the drawn content. Mouse and keys share m_isPushed, which carries a press over to
 * its release, and CTLTEXTBTN_STYLE_ON_PRESS decides which of the two notifies.
 */
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/gr/fnt/grfont.h"

namespace {

class CtlTextBtn : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    // Does nothing while the user holds the button down, so a click from code is not added to the
    // user's own.
    void Click() {
        if (!m_isPushed) Notify(BtnClicked{});
    }
    u32 Color() const { return m_color; }
    u32 HoverColor() const { return m_hoverColor; }
    const char16_t * Text() const { return m_caption.Text(); }
    void SetColor(u32 color) {
        if (CtlSetIfChanged(&m_color, color)) FrameContentClear(Id());
    }
    void SetHoverColor(u32 color) {
        if (CtlSetIfChanged(&m_hoverColor, color)) FrameContentClear(Id());
    }
    // The flags are used for measuring as well as drawing, so the size must be recalculated too; a
    // colour needs only the redraw.
    void SetTextFlags(u32 fontFlags) {
        if (CtlSetIfChanged(&m_fontFlags, fontFlags)) Refresh();
    }
    void SetModelColor(u32 color) { m_models.SetColor(color); }
    void SetCodedText(const CodedChar * text) {
        if (m_caption.SetCoded(Id(), text)) Refresh();
    }
    // Unlike SetCodedText, this refreshes on each call, even if the text is the same.
    void SetText(const char16_t * literal, u32 chars) {
        m_caption.SetText(Id(), literal, chars);
        Refresh();
    }

private:
    void OnCreate(FrameParam codedText);
    bool OnKey(const FrameMsg & msg);  // returns false for keys that do not press the button
    void OnMouse(const FrameMsg & msg);
    void OnDecodedText(const FrameMsgDecodedText & msg);
    void Draw(const FrameMsgDraw & draw);
    void Refresh();
    bool ClicksOnPress() const { return FrameTestStyles(Id(), CTLTEXTBTN_STYLE_ON_PRESS) != 0; }

    CtlCaption m_caption;
    // Set by a press and cleared by its release. While the left button is held, it also follows
    // whether the pointer is inside.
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

// Stops if the caption does not take the message. Recalculating the size can lead to the control's
// destruction, hence the test before Notify.
void CtlTextBtn::OnDecodedText(const FrameMsgDecodedText & msg) {
    if (!m_caption.OnDecodedText(msg)) return;
    const bool isTemporary = CtlCaption::IsTemporaryLanguage(msg);
    Refresh();
    if (!IsDestroyed()) Notify(TextDecoded{isTemporary});
}

// --- appearance ---------------------------------------------------------------------------------------

void CtlTextBtn::Draw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    // The colour is chosen at drawing time from the mouse focus, so OnMessage has to clear the
    // content whenever that focus changes.
    m_models.Draw(Id(),
                  {.text = m_caption.Text(),
                   .rect = draw.clientRect,
                   .layout = FRAME_TEXT_MIDDLE,
                   .fontFlags = m_fontFlags,
                   .color = FrameHasMouseFocus(Id()) ? m_hoverColor : m_color},
                  FrameTestStyles(Id(), CTLTEXTBTN_STYLE_MODEL) != 0);
}

// --- activation ---------------------------------------------------------------------------------------

bool CtlTextBtn::OnKey(const FrameMsg & msg) {
    const bool isDown = msg.id == FrameMsgKeyDown::ID;
    const FrameKey & key = isDown ? msg.Data<FrameMsgKeyDown>().key : msg.Data<FrameMsgKeyUp>().key;
    if (key.key != OS_KEY_ENTER && key.key != OS_KEY_PAD_ENTER && key.key != OS_KEY_SPACE) return false;
    // Kept because the next line overwrites the state that tells whether a key up belongs to a
    // press seen here.
    const bool wasPushed = m_isPushed;
    m_isPushed = isDown;
    // With CTLTEXTBTN_STYLE_ON_PRESS, the first key down clicks and the repeats of a held key do
    // not. Otherwise the key up clicks, but only after a press: if Enter went down in another
    // control and comes up here, wasPushed is false and nothing happens.
    if (isDown ? ClicksOnPress() && !key.isRepeat : wasPushed && !ClicksOnPress()) Notify(BtnClicked{});
    return true;
}

void CtlTextBtn::OnMouse(const FrameMsg & msg) {
    constexpr u32 LEFT_BUTTON_BIT = 1u << FRAME_BUTTON_LEFT;
    if (msg.id == FrameMsgMouseDown::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseDown>();
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        m_isPushed = true;
        if (ClicksOnPress()) Notify(BtnClicked{mouse.isDoubleClick});
    } else if (msg.id == FrameMsgMouseMove::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseMove>();
        // Dragging out of the text with the button held cancels the press, and dragging back in
        // restores it. A release outside then ends at the m_isPushed test below.
        if (mouse.buttons & LEFT_BUTTON_BIT) m_isPushed = mouse.isInside;
    } else {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseUp>();
        if (mouse.button != FRAME_BUTTON_LEFT || !m_isPushed) return;
        // Cleared before Notify, because the handler may destroy the control, and because Click
        // ignores calls while this is set.
        m_isPushed = false;
        if (mouse.isInside && !ClicksOnPress()) Notify(BtnClicked{});
    }
}

// --- messages -----------------------------------------------------------------------------------------

void CtlTextBtn::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        // Uses the same text and font flags as Draw, so that the size fits what is drawn.
        measure.size = FrameMeasureText(Id(), {.text = m_caption.Text(),
                                               .rect = {0, 0, measure.limit.x, measure.limit.y},
                                               .fontFlags = m_fontFlags});
        break;
    }
    case FrameMsgKeyDown::ID:
    case FrameMsgKeyUp::ID:
        // A key that presses the button is used up here; other keys go on to CtlDefProc.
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
    case FrameMsgDecodedText::ID: OnDecodedText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;
    }
    FrameCallBaseProc(msg);
}

void CtlTextBtnProc(const FrameMsg & msg) { CtlInstanceProc<CtlTextBtn>(msg); }

void CtlTextBtnClick(FrameId btn) { CtlCall(btn, &CtlTextBtn::Click); }
void CtlTextBtnSetCodedText(FrameId btn, const CodedChar * codedText) {
    CtlCall(btn, &CtlTextBtn::SetCodedText, codedText);
}
void CtlTextBtnSetText(FrameId btn, const char16_t * literal, u32 chars) {
    CtlCall(btn, &CtlTextBtn::SetText, literal, chars);
}
// The fallback is an empty string and not null, so callers can read the result without a test.
const char16_t * CtlTextBtnGetText(FrameId btn) { return CtlCallOr(u"", btn, &CtlTextBtn::Text); }
void CtlTextBtnSetColor(FrameId btn, u32 color) { CtlCall(btn, &CtlTextBtn::SetColor, color); }
void CtlTextBtnSetHoverColor(FrameId btn, u32 color) { CtlCall(btn, &CtlTextBtn::SetHoverColor, color); }
u32 CtlTextBtnGetColor(FrameId btn) { return CtlCall(btn, &CtlTextBtn::Color); }
u32 CtlTextBtnGetHoverColor(FrameId btn) { return CtlCall(btn, &CtlTextBtn::HoverColor); }
void CtlTextBtnSetTextFlags(FrameId btn, u32 fontFlags) {
    CtlCall(btn, &CtlTextBtn::SetTextFlags, fontFlags);
}
void CtlTextBtnSetModelColor(FrameId btn, u32 color) { CtlCall(btn, &CtlTextBtn::SetModelColor, color); }
