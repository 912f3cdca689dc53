#include "engine/controls/ctlbtn.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/input/frunused.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <vector>

namespace {

constexpr u32 CAPTION_FLAGS = GR_FONT_ACCELERATOR;
constexpr u32 BLINK_TIMER = 0;

class CtlBtn : public CtlInstance {
public:
    ~CtlBtn() { HandleCloseSafe(m_images); }
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    void Click() {
        if (!m_isPushed) Activate();
    }
    void SetChecked(bool isChecked) {
        if (CtlSetIfChanged(&m_isChecked, isChecked)) Refresh();
    }
    bool IsChecked() const { return m_isChecked; }
    bool IsPushed() const { return m_isPushed; }
    const char16_t * Text() const { return m_caption.Text(); }
    void SetCodedText(const CodedChar * text) {
        UnregisterHotKey();
        if (m_caption.SetCoded(Id(), text)) RefreshCaption();
    }
    void SetText(const char16_t * literal) {
        m_caption.SetText(Id(), literal);
        RegisterHotKey();
        RefreshCaption();
    }
    void SetImages(HFrameImageList images);
    void SetImage(u32 image) {
        m_image = image;
        FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_FACE));
    }
    void SetBlink(f32 seconds);
    void RestartEarlyClickTimer() { m_newMs = TimeGetMs(); }

private:
    void OnCreate(FrameParam codedText);
    void OnText(const FrameMsgDecodedText & msg);
    bool OnContent(const FrameMsgContentRequest & content);
    void OnKey(const FrameKey & key);
    void OnMouse(const FrameMsg & msg);
    void OnMoved() {  // also told where all is laid out anew, and stays
        if (CtlSetIfChanged(&m_corner, FrameMapPoint(Id(), {}, FRAME_ROOT))) RestartEarlyClickTimer();
    }

    bool IsMeant(u32 style, u32 pressedMs) const;
    void Activate(bool isDouble = false);
    void ReleaseOthers();
    void SetPush(bool isPushed);
    void Blink();

    void Draw(const FrameMsgDraw & draw);
    void DrawCaption(const CtlBtnMsgText & caption) const;
    Coord2f Measure(const Coord2f & limit) const;
    CtlBtnMsgCheckMark AskMark() const;
    bool HasMark() const;  // that of a check box

    void RegisterHotKey();
    void UnregisterHotKey();
    void RefreshCaption();
    void Refresh();  // all of it, and its insets
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    CtlCaption m_caption;
    HFrameImageList m_images = nullptr;
    u32 m_image = 0;
    u32 m_hotKey = 0;  // 0: none
    f32 m_blinkSeconds = 0;
    Coord2f m_corner = {0, 0};  // on the screen
    u32 m_newMs = 0;            // since when it is where it is, and means what it means
    u32 m_pressedMs = 0;        // by the mouse
    bool m_isChecked = false;
    bool m_isPushed = false;
    bool m_isDouble = false;  // the last press
    bool m_isHidden = false;  // the caption, while it blinks
};

}  // namespace

// --- what it looks like -------------------------------------------------------------------------------

void CtlBtn::Refresh() {
    FrameContentClear(Id());
    FrameInvalidateLayout(Id());
}

void CtlBtn::RefreshCaption() {
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
    FrameRecalcSize(Id());
}

bool CtlBtn::HasMark() const {
    return Has(CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_RADIO) && !Has(CTLBTN_STYLE_PLAIN);
}

CtlBtnMsgCheckMark CtlBtn::AskMark() const { return FrameQuery<CtlBtnMsgCheckMark>(Id()); }

static Coord2f ImageSize(HFrameImageList images) {
    const Coord2u dims = FrameImageListGetDims(images);
    return {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
}

void CtlBtn::Draw(const FrameMsgDraw & draw) {
    const CtlBtnMsgCheckMark mark = AskMark();
    const bool hasMark = HasMark();
    const Coord2f size = m_images ? ImageSize(m_images) : hasMark ? mark.size : Coord2f{0, 0};
    const f32 bottom = (draw.size.y - size.y) / 2;
    const Rect2f box = {0, bottom, size.x, bottom + size.y};
    if (draw.Has(FRAME_LAYER_FACE)) {
        if (m_images)
            FrameContentAddImage(Id(), box, m_images, m_image, FRAME_LAYER_FACE);
        else if (hasMark)
            FrameContentRequest(Id(), CTLBTN_PART_CHECK_MARK, 0, box, FRAME_LAYER_FACE);
    }
    if (!draw.Has(FRAME_LAYER_TEXT) || !m_caption.IsShown()) return;
    const f32 left = box.x1 + (hasMark ? mark.gap : 0);
    const bool isLow = draw.size.y < 2 * FrameGetFontHeight(Id());  // words of a second line would go
    const FrameTextLayoutFlags layout = FRAME_TEXT_MIDDLE | (hasMark ? FRAME_TEXT_PLAIN : FRAME_TEXT_CENTRE) |
                                        (isLow ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN);
    FrameSend(Id(), CtlBtnMsgText{{.text = m_caption.Text(),
                                   .rect = {left, 0, std::max(left, draw.size.x), draw.size.y},
                                   .layout = layout,
                                   .fontFlags = CAPTION_FLAGS},
                                  m_isHidden});
}

void CtlBtn::DrawCaption(const CtlBtnMsgText & caption) const {
    constexpr u32 HOT = 0xFFFFFFFF, NORMAL = 0xFFDCDCDC;
    if (caption.isHidden) return;
    FrameText text = caption.text;
    text.color = !FrameIsEnabled(Id()) ? CTL_COLOR_DISABLED : FrameHasMouseFocus(Id()) ? HOT : NORMAL;
    FrameContentAddText(Id(), text);
}

bool CtlBtn::OnContent(const FrameMsgContentRequest & content) {
    constexpr u32 DOWN = 0xFF8080FF, HOT = 0xFF808080, NORMAL = 0xFF404040;
    constexpr f32 RIM = 1;
    if (content.kind != CTLBTN_PART_FACE) return false;
    const u32 color = m_isChecked || m_isPushed ? DOWN : FrameHasMouseFocus(Id()) ? HOT : NORMAL;
    const Rect2f face = MathRectAdd(content.rect, {RIM, RIM, -RIM, -RIM});
    if (!MathRectIsEmpty(face)) FrameContentAddColor(Id(), face, color, content.layer, content.model);
    return true;
}

Coord2f CtlBtn::Measure(const Coord2f & limit) const {
    const bool hasMark = HasMark();
    const CtlBtnMsgCheckMark mark = AskMark();
    const f32 before = hasMark ? mark.size.x + mark.gap : 0;
    const f32 line = FrameGetFontHeight(Id());
    Coord2f size = m_images ? ImageSize(m_images) : Coord2f{line, line};
    if (m_caption.IsShown())
        size = FrameMeasureText(Id(), {.text = m_caption.Text(),
                                       .rect = {before, 0, std::max(before, limit.x), limit.y},
                                       .layout = hasMark ? FRAME_TEXT_PLAIN : FRAME_TEXT_SINGLE_LINE,
                                       .fontFlags = CAPTION_FLAGS});
    static constexpr f32 FACTORS[] = {1, 3, 4.5f, 6};
    const u32 width = FrameTestStyles(Id(), CTLBTN_STYLE_WIDEST) / CTLBTN_STYLE_WIDE;
    size.x = std::max(size.x, size.y * FACTORS[width]);
    if (hasMark) size = {size.x + before, std::max(size.y, mark.size.y)};
    return size;
}

void CtlBtn::SetImages(HFrameImageList images) {
    const HFrameImageList before = m_images;
    m_images = images ? HandleDuplicate(images) : nullptr;
    HandleCloseSafe(before);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_FACE));
    FrameRecalcSize(Id());
}

void CtlBtn::SetBlink(f32 seconds) {
    const bool wasOn = m_blinkSeconds > 0, isOn = seconds > 0;
    m_blinkSeconds = seconds;
    if (wasOn != isOn) m_isHidden = isOn;
    if (isOn && !wasOn) FrameSetTimer(Id(), BLINK_TIMER, seconds);
    if (wasOn && !isOn) FrameKillTimer(Id(), BLINK_TIMER);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
}

void CtlBtn::Blink() {
    m_isHidden = !m_isHidden;
    FrameSetTimer(Id(), BLINK_TIMER, m_blinkSeconds);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
}

// --- being pressed ------------------------------------------------------------------------------------

void CtlBtn::SetPush(bool isPushed) {
    if (CtlSetIfChanged(&m_isPushed, isPushed)) Refresh();
}

// He pressed, but perhaps what lay there before.
bool CtlBtn::IsMeant(u32 style, u32 pressedMs) const {
    constexpr u32 MOMENT_MS = 500;
    return !Has(style) || !TimeIsBefore(pressedMs, m_newMs + MOMENT_MS);
}

void CtlBtn::Activate(bool isDouble) {
    if (!FrameIsEnabled(Id())) return;
    if (Has(CTLBTN_STYLE_TOGGLE)) {
        SetChecked(!m_isChecked);
        if (!Notify(BtnChecked{m_isChecked})) return;
    } else if (Has(CTLBTN_STYLE_RADIO)) {
        if (!m_isChecked) {
            SetChecked(true);
            if (!Notify(BtnChecked{true})) return;
        }
        ReleaseOthers();
        if (IsDestroyed()) return;
    }
    Notify(BtnClicked{isDouble});
}

static FrameId Sibling(FrameId btn, FrameRelative relative) {  // another button, or none
    const FrameId sibling = FrameGetRelative(FrameGetParent(btn), relative, btn);
    return sibling && FrameHasClass(sibling, CtlBtnProc) ? sibling : FRAME_NONE;
}

// A group goes from a button that begins one to the next such button, or to a sibling that is no button.
void CtlBtn::ReleaseOthers() {
    std::vector<FrameId> others;
    for (FrameId btn = Id(); !FrameTestStyles(btn, CTLBTN_STYLE_GROUP);) {
        btn = Sibling(btn, FRAME_PREV);
        if (!btn) break;
        others.push_back(btn);
    }
    for (FrameId btn = Sibling(Id(), FRAME_NEXT); btn && !FrameTestStyles(btn, CTLBTN_STYLE_GROUP);
         btn = Sibling(btn, FRAME_NEXT))
        others.push_back(btn);
    for (const FrameId btn : others) {
        if (FrameIsValid(btn) && FrameTestStyles(btn, CTLBTN_STYLE_RADIO)) CtlBtnSetChecked(btn, false);
    }
}

void CtlBtn::OnMouse(const FrameMsg & msg) {
    constexpr u32 LEFT = 1u << FRAME_BUTTON_LEFT;
    if (msg.id == FrameMsgMouseDown::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseDown>();
        if (mouse.button != FRAME_BUTTON_LEFT || !FrameIsEnabled(Id())) return;
        m_isDouble = mouse.isDouble;
        m_pressedMs = TimeGetMs();
        SetPush(true);
        if (Has(CTLBTN_STYLE_ON_PRESS)) Activate(m_isDouble);
    } else if (msg.id == FrameMsgMouseMove::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseMove>();
        if (mouse.buttons & LEFT) SetPush(mouse.isInside && FrameIsEnabled(Id()));
    } else {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseUp>();
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        SetPush(false);
        if (mouse.isInside && !Has(CTLBTN_STYLE_ON_PRESS) &&
            IsMeant(CTLBTN_STYLE_IGNORE_EARLY_CLICKS, m_pressedMs))
            Activate(m_isDouble);
    }
}

// --- keys ---------------------------------------------------------------------------------------------

static constexpr FrameKeyBits BEFORE_OTHERS = FRAME_KEY_PRIORITY | FRAME_KEY_ALT;

// The letter or digit behind the first single underscore; two of them are one that is shown.
static u32 FindHotKey(const char16_t * caption) {
    for (; *caption; ++caption) {
        if (*caption != '_') continue;
        const char16_t key = CharToUpperAscii(*++caption);
        if (key == '_') continue;
        return (key >= 'A' && key <= 'Z') || (key >= '0' && key <= '9') ? key : 0;
    }
    return 0;
}

void CtlBtn::RegisterHotKey() {
    UnregisterHotKey();
    m_hotKey = FindHotKey(m_caption.Text());
    if (!m_hotKey) return;
    FrameRegisterKey(Id(), m_hotKey);
    FrameRegisterKey(Id(), m_hotKey, BEFORE_OTHERS);
}

void CtlBtn::UnregisterHotKey() {
    if (!m_hotKey) return;
    FrameUnregisterKey(Id(), m_hotKey);
    FrameUnregisterKey(Id(), m_hotKey, BEFORE_OTHERS);
    m_hotKey = 0;
}

// With the focus it hears every key; without it, only those that it asked for.
void CtlBtn::OnKey(const FrameKey & key) {
    const bool isOwn = key.key == m_hotKey || (key.key == OS_KEY_ESCAPE && Has(CTLBTN_STYLE_CANCEL));
    const bool presses = key.key == OS_KEY_ENTER || key.key == OS_KEY_PAD_ENTER || key.key == OS_KEY_SPACE;
    if (FrameHasFocus(Id()) && !isOwn && !presses) return FrameForwardKey(Id(), key);
    const bool isMeant = key.key == OS_KEY_ESCAPE || IsMeant(CTLBTN_STYLE_IGNORE_EARLY_KEYS, TimeGetMs());
    if (!key.isRepeat && isMeant) Activate();
}

static void RegisterStyleKeys(FrameId btn) {
    const auto add = [btn](std::initializer_list<u32> keys, FrameKeyBits flags) {
        for (const u32 key : keys) FrameRegisterKey(btn, key, flags);
    };
    if (FrameTestStyles(btn, CTLBTN_STYLE_CANCEL)) add({OS_KEY_ESCAPE}, FRAME_KEY_PRIORITY);
    if (FrameTestStyles(btn, CTLBTN_STYLE_DEFAULT)) {
        add({OS_KEY_ENTER, OS_KEY_PAD_ENTER}, FRAME_KEY_PRIORITY);
        add({OS_KEY_SPACE}, FRAME_KEY_PLAIN);
    }
    if (FrameTestStyles(btn, CTLBTN_STYLE_DEFAULT_LAST))
        add({OS_KEY_ENTER, OS_KEY_PAD_ENTER, OS_KEY_SPACE}, FRAME_KEY_PLAIN);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlBtn::OnCreate(FrameParam codedText) {
    RestartEarlyClickTimer();
    FrameSubscribe<FrameMsgLanguage>(Id());
    RegisterStyleKeys(Id());
    if (codedText) m_caption.SetCoded(Id(), codedText.As<CodedChar>());
}

void CtlBtn::OnText(const FrameMsgDecodedText & msg) {
    if (!m_caption.OnText(msg)) return;
    RegisterHotKey();
    RefreshCaption();
}

void CtlBtn::OnMessage(const FrameMsg & msg) {
    constexpr f32 INSET = 4;
    switch (msg.id) {
    case FrameMsgContentRequest::ID:
        if (OnContent(msg.Data<FrameMsgContentRequest>())) return;
        break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {INSET, INSET, INSET, INSET}; return;
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgEnable::ID:
    case FrameMsgFocus::ID:
    case FrameMsgMouseFocus::ID: FrameContentClear(Id()); break;
    case FrameMsgShow::ID:
        RestartEarlyClickTimer();
        FrameContentClear(Id());
        break;
    case FrameMsgMoved::ID: OnMoved(); break;
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key); break;
    case FrameMsgMouseDown::ID:
    case FrameMsgMouseMove::ID:
    case FrameMsgMouseUp::ID: OnMouse(msg); break;
    case FrameMsgTextStyle::ID:
        FrameContentClear(Id());
        FrameRecalcSize(Id());
        break;
    case FrameMsgDecodedText::ID: OnText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;
    case FrameMsgTimer::ID:
        if (msg.Data<FrameMsgTimer>().code == BLINK_TIMER) Blink();
        break;
    case CtlBtnMsgText::ID: return DrawCaption(msg.Data<CtlBtnMsgText>());
    case CtlBtnMsgCheckMark::ID: return;  // without a skin there is no room for a mark
    }
    FrameCallBaseProc(msg);
}

void CtlBtnProc(const FrameMsg & msg) { CtlInstanceProc<CtlBtn>(msg); }

void CtlBtnClick(FrameId btn) { CtlCall(btn, &CtlBtn::Click); }
void CtlBtnSetChecked(FrameId btn, bool isChecked) { CtlCall(btn, &CtlBtn::SetChecked, isChecked); }
bool CtlBtnIsChecked(FrameId btn) { return CtlCall(btn, &CtlBtn::IsChecked); }
bool CtlBtnIsPushed(FrameId btn) { return CtlCall(btn, &CtlBtn::IsPushed); }
void CtlBtnRestartEarlyClickTimer(FrameId btn) { CtlCall(btn, &CtlBtn::RestartEarlyClickTimer); }
void CtlBtnSetCodedText(FrameId btn, const CodedChar * codedText) {
    CtlCall(btn, &CtlBtn::SetCodedText, codedText);
}
void CtlBtnSetText(FrameId btn, const char16_t * literal) { CtlCall(btn, &CtlBtn::SetText, literal); }
const char16_t * CtlBtnGetText(FrameId btn) { return CtlCallOr(u"", btn, &CtlBtn::Text); }
void CtlBtnSetImageList(FrameId btn, HFrameImageList list) { CtlCall(btn, &CtlBtn::SetImages, list); }
void CtlBtnSetImageIndex(FrameId btn, u32 image) { CtlCall(btn, &CtlBtn::SetImage, image); }
void CtlBtnSetBlink(FrameId btn, f32 seconds) { CtlCall(btn, &CtlBtn::SetBlink, seconds); }
