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
    ~CtlBtn() { HandleCloseSafe(m_imageList); }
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
    void SetText(const char16_t * text) {
        m_caption.SetText(Id(), text);
        RegisterHotKey();
        RefreshCaption();
    }
    void SetImageList(HFrameImageList imageList);
    void SetImageIndex(u32 image) {
        m_imageIndex = image;
        FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_FACE));  // causes a redraw
    }
    void SetBlinkInterval(f32 intervalSeconds);
    void RestartEarlyClickTimer() { m_stableSinceMs = TimeGetMs(); }

private:
    void OnCreate(FrameParam codedText);
    void OnDecodedText(const FrameMsgDecodedText & msg);
    bool OnContentRequest(const FrameMsgContentRequest & request);
    void OnKey(const FrameKey & key);
    void OnMouse(const FrameMsg & msg);
    void OnMoved() {  // also sent if only the layout was invalidated
        if (CtlSetIfChanged(&m_screenPosition, FrameMapPoint(Id(), {}, FRAME_ROOT))) RestartEarlyClickTimer();
    }

    bool IsLateEnough(u32 ignoreEarlyStyle, u32 pressedMs) const;
    void Activate(bool isDoubleClick = false);
    void UncheckOthersInGroup();
    void SetPushed(bool isPushed);
    void ToggleBlinkingCaption();

    void Draw(const FrameMsgDraw & draw);
    void DrawCaption(const CtlBtnMsgText & caption) const;
    Coord2f Measure(const Coord2f & limit) const;
    CtlBtnMsgCheckMark QueryCheckMark() const;
    bool HasCheckMark() const;  // true if the button looks like a check box

    void RegisterHotKey();
    void UnregisterHotKey();
    void RefreshCaption();
    void Refresh();  // redraws everything and invalidates the layout
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    CtlCaption m_caption;
    HFrameImageList m_imageList = nullptr;
    u32 m_imageIndex = 0;
    u32 m_hotKey = 0;  // key code; 0: none
    f32 m_blinkIntervalSeconds = 0;
    Coord2f m_screenPosition = {0, 0};
    u32 m_stableSinceMs = 0;  // when the button last appeared, moved or changed its meaning
    u32 m_pressedMs = 0;      // time of the last mouse press
    bool m_isChecked = false;
    bool m_isPushed = false;
    bool m_isDoubleClick = false;    // the last press was the second of a double click
    bool m_isCaptionHidden = false;  // true in the dark phase of a blinking caption
};

}  // namespace

// --- appearance ---------------------------------------------------------------------------------------

void CtlBtn::Refresh() {
    FrameContentClear(Id());
    FrameInvalidateLayout(Id());
}

void CtlBtn::RefreshCaption() {
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));
    FrameRecalcSize(Id());
}

bool CtlBtn::HasCheckMark() const {
    return Has(CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_RADIO) && !Has(CTLBTN_STYLE_PLAIN);
}

CtlBtnMsgCheckMark CtlBtn::QueryCheckMark() const { return FrameQuery<CtlBtnMsgCheckMark>(Id()); }

static Coord2f GetImageSize(HFrameImageList imageList) {
    const Coord2u dims = FrameImageListGetDims(imageList);
    return {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
}

void CtlBtn::Draw(const FrameMsgDraw & draw) {
    const CtlBtnMsgCheckMark mark = QueryCheckMark();
    const bool hasCheckMark = HasCheckMark();
    const Coord2f iconSize = m_imageList    ? GetImageSize(m_imageList)
                             : hasCheckMark ? mark.size
                                            : Coord2f{0, 0};
    const f32 bottom = (draw.size.y - iconSize.y) / 2;
    const Rect2f iconRect = {0, bottom, iconSize.x, bottom + iconSize.y};
    if (draw.Has(FRAME_LAYER_FACE)) {
        if (m_imageList)
            FrameContentAddImage(Id(), iconRect, m_imageList, m_imageIndex, FRAME_LAYER_FACE);
        else if (hasCheckMark)
            FrameContentRequest(Id(), CTLBTN_PART_CHECK_MARK, iconRect, FRAME_LAYER_FACE);
    }
    if (!draw.Has(FRAME_LAYER_TEXT) || !m_caption.HasText()) return;
    const f32 left = iconRect.x1 + (hasCheckMark ? mark.gap : 0);
    const bool isSingleLine = draw.size.y < 2 * FrameGetFontHeight(Id());  // a second line would be cut off
    const FrameTextLayoutFlags layout = FRAME_TEXT_MIDDLE |
                                        (hasCheckMark ? FRAME_TEXT_PLAIN : FRAME_TEXT_CENTRE) |
                                        (isSingleLine ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN);
    FrameSend(Id(), CtlBtnMsgText{{.text = m_caption.Text(),
                                   .rect = {left, 0, std::max(left, draw.size.x), draw.size.y},
                                   .layout = layout,
                                   .fontFlags = CAPTION_FLAGS},
                                  m_isCaptionHidden});
}

void CtlBtn::DrawCaption(const CtlBtnMsgText & caption) const {
    constexpr u32 HOVERED_COLOR = 0xFFFFFFFF, NORMAL_COLOR = 0xFFDCDCDC;
    if (caption.isHidden) return;
    FrameText text = caption.text;
    text.color = !FrameIsEnabled(Id())      ? CTL_COLOR_DISABLED
                 : FrameHasMouseFocus(Id()) ? HOVERED_COLOR
                                            : NORMAL_COLOR;
    FrameContentAddText(Id(), text);
}

bool CtlBtn::OnContentRequest(const FrameMsgContentRequest & request) {
    constexpr u32 PRESSED_COLOR = 0xFF8080FF, HOVERED_COLOR = 0xFF808080, NORMAL_COLOR = 0xFF404040;
    constexpr f32 BORDER_WIDTH = 1;
    if (request.part != CTLBTN_PART_FACE) return false;
    const u32 color = m_isChecked || m_isPushed  ? PRESSED_COLOR
                      : FrameHasMouseFocus(Id()) ? HOVERED_COLOR
                                                 : NORMAL_COLOR;
    const Rect2f face = MathRectAdd(request.rect, {BORDER_WIDTH, BORDER_WIDTH, -BORDER_WIDTH, -BORDER_WIDTH});
    if (!MathRectIsEmpty(face)) FrameContentAddColor(Id(), face, color, request.layer, request.model);
    return true;
}

Coord2f CtlBtn::Measure(const Coord2f & limit) const {
    const bool hasCheckMark = HasCheckMark();
    const CtlBtnMsgCheckMark mark = QueryCheckMark();
    const f32 markWidth = hasCheckMark ? mark.size.x + mark.gap : 0;
    const f32 lineHeight = FrameGetFontHeight(Id());
    Coord2f size = m_imageList ? GetImageSize(m_imageList) : Coord2f{lineHeight, lineHeight};
    if (m_caption.HasText())
        size = FrameMeasureText(Id(), {.text = m_caption.Text(),
                                       .rect = {markWidth, 0, std::max(markWidth, limit.x), limit.y},
                                       .layout = hasCheckMark ? FRAME_TEXT_PLAIN : FRAME_TEXT_SINGLE_LINE,
                                       .fontFlags = CAPTION_FLAGS});
    static constexpr f32 WIDTH_FACTORS[] = {1, 3, 4.5f, 6};
    // The bits of the width styles are a number from 0 to 3.
    const u32 widthStyle = FrameTestStyles(Id(), CTLBTN_STYLE_WIDEST) / CTLBTN_STYLE_WIDE;
    size.x = std::max(size.x, size.y * WIDTH_FACTORS[widthStyle]);
    if (hasCheckMark) size = {size.x + markWidth, std::max(size.y, mark.size.y)};
    return size;
}

void CtlBtn::SetImageList(HFrameImageList imageList) {
    const HFrameImageList oldList = m_imageList;
    m_imageList = imageList ? HandleDuplicate(imageList) : nullptr;
    HandleCloseSafe(oldList);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_FACE));  // causes a redraw
    FrameRecalcSize(Id());
}

void CtlBtn::SetBlinkInterval(f32 intervalSeconds) {
    const bool wasBlinking = m_blinkIntervalSeconds > 0, isBlinking = intervalSeconds > 0;
    m_blinkIntervalSeconds = intervalSeconds;
    if (wasBlinking != isBlinking) m_isCaptionHidden = isBlinking;
    if (isBlinking && !wasBlinking) FrameSetTimer(Id(), BLINK_TIMER, intervalSeconds);
    if (wasBlinking && !isBlinking) FrameKillTimer(Id(), BLINK_TIMER);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));  // causes a redraw
}

void CtlBtn::ToggleBlinkingCaption() {
    m_isCaptionHidden = !m_isCaptionHidden;
    FrameSetTimer(Id(), BLINK_TIMER, m_blinkIntervalSeconds);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));  // causes a redraw
}

// --- activation ---------------------------------------------------------------------------------------

void CtlBtn::SetPushed(bool isPushed) {
    if (CtlSetIfChanged(&m_isPushed, isPushed)) Refresh();
}

// False if the button changed shortly before the press: the player may have aimed at what was there before.
bool CtlBtn::IsLateEnough(u32 ignoreEarlyStyle, u32 pressedMs) const {
    constexpr u32 EARLY_CLICK_MS = 500;
    return !Has(ignoreEarlyStyle) || !TimeIsBefore(pressedMs, m_stableSinceMs + EARLY_CLICK_MS);
}

void CtlBtn::Activate(bool isDoubleClick) {
    if (!FrameIsEnabled(Id())) return;
    if (Has(CTLBTN_STYLE_TOGGLE)) {
        SetChecked(!m_isChecked);
        if (!Notify(BtnChecked{m_isChecked})) return;  // the control was destroyed
    } else if (Has(CTLBTN_STYLE_RADIO)) {
        if (!m_isChecked) {
            SetChecked(true);
            if (!Notify(BtnChecked{.isChecked = true})) return;  // the control was destroyed
        }
        UncheckOthersInGroup();
        if (IsDestroyed()) return;
    }
    Notify(BtnClicked{isDoubleClick});
}

// Returns the next or previous button, or FRAME_NONE.
static FrameId GetSiblingButton(FrameId btn, FrameRelative relative) {
    const FrameId sibling = FrameGetRelative(FrameGetParent(btn), relative, btn);
    return sibling && FrameHasClass(sibling, CtlBtnProc) ? sibling : FRAME_NONE;
}

// A group begins at a button with CTLBTN_STYLE_GROUP. It ends at the next one, or at a sibling that is not a button.
void CtlBtn::UncheckOthersInGroup() {
    std::vector<FrameId> others;
    for (FrameId btn = Id(); !FrameTestStyles(btn, CTLBTN_STYLE_GROUP);) {
        btn = GetSiblingButton(btn, FRAME_PREV);
        if (!btn) break;
        others.push_back(btn);
    }
    for (FrameId btn = GetSiblingButton(Id(), FRAME_NEXT); btn && !FrameTestStyles(btn, CTLBTN_STYLE_GROUP);
         btn = GetSiblingButton(btn, FRAME_NEXT))
        others.push_back(btn);
    for (const FrameId btn : others) {
        if (FrameIsValid(btn) && FrameTestStyles(btn, CTLBTN_STYLE_RADIO)) CtlBtnSetChecked(btn, false);
    }
}

void CtlBtn::OnMouse(const FrameMsg & msg) {
    constexpr u32 LEFT_BUTTON_BIT = 1u << FRAME_BUTTON_LEFT;
    if (msg.id == FrameMsgMouseDown::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseDown>();
        if (mouse.button != FRAME_BUTTON_LEFT || !FrameIsEnabled(Id())) return;
        m_isDoubleClick = mouse.isDoubleClick;
        m_pressedMs = TimeGetMs();
        SetPushed(true);
        if (Has(CTLBTN_STYLE_ON_PRESS)) Activate(m_isDoubleClick);
    } else if (msg.id == FrameMsgMouseMove::ID) {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseMove>();
        if (mouse.buttons & LEFT_BUTTON_BIT) SetPushed(mouse.isInside && FrameIsEnabled(Id()));
    } else {
        const FrameMouse & mouse = msg.Data<FrameMsgMouseUp>();
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        SetPushed(false);
        if (mouse.isInside && !Has(CTLBTN_STYLE_ON_PRESS) &&
            IsLateEnough(CTLBTN_STYLE_IGNORE_EARLY_CLICKS, m_pressedMs))
            Activate(m_isDoubleClick);
    }
}

// --- keys ---------------------------------------------------------------------------------------------

static constexpr FrameKeyBits ALT_KEY_FLAGS = FRAME_KEY_PRIORITY | FRAME_KEY_ALT;

// Returns the letter or digit after the first single underscore. Two underscores are displayed as one.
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
    FrameRegisterKey(Id(), m_hotKey, ALT_KEY_FLAGS);
}

void CtlBtn::UnregisterHotKey() {
    if (!m_hotKey) return;
    FrameUnregisterKey(Id(), m_hotKey);
    FrameUnregisterKey(Id(), m_hotKey, ALT_KEY_FLAGS);
    m_hotKey = 0;
}

// With the focus, the button receives all keys; without it, only registered ones.
void CtlBtn::OnKey(const FrameKey & key) {
    const bool isOwnKey = key.key == m_hotKey || (key.key == OS_KEY_ESCAPE && Has(CTLBTN_STYLE_CANCEL));
    const bool isPressKey = key.key == OS_KEY_ENTER || key.key == OS_KEY_PAD_ENTER || key.key == OS_KEY_SPACE;
    if (FrameHasFocus(Id()) && !isOwnKey && !isPressKey) return FrameForwardKey(Id(), key);
    const bool isLateEnough =
        key.key == OS_KEY_ESCAPE || IsLateEnough(CTLBTN_STYLE_IGNORE_EARLY_KEYS, TimeGetMs());
    if (!key.isRepeat && isLateEnough) Activate();
}

static void RegisterStyleKeys(FrameId btn) {
    const auto registerKeys = [btn](std::initializer_list<u32> keys, FrameKeyBits flags) {
        for (const u32 key : keys) FrameRegisterKey(btn, key, flags);
    };
    if (FrameTestStyles(btn, CTLBTN_STYLE_CANCEL)) registerKeys({OS_KEY_ESCAPE}, FRAME_KEY_PRIORITY);
    if (FrameTestStyles(btn, CTLBTN_STYLE_DEFAULT)) {
        registerKeys({OS_KEY_ENTER, OS_KEY_PAD_ENTER}, FRAME_KEY_PRIORITY);
        registerKeys({OS_KEY_SPACE}, FRAME_KEY_PLAIN);
    }
    if (FrameTestStyles(btn, CTLBTN_STYLE_DEFAULT_LAST))
        registerKeys({OS_KEY_ENTER, OS_KEY_PAD_ENTER, OS_KEY_SPACE}, FRAME_KEY_PLAIN);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlBtn::OnCreate(FrameParam codedText) {
    RestartEarlyClickTimer();
    FrameSubscribe<FrameMsgLanguage>(Id());
    RegisterStyleKeys(Id());
    if (codedText) m_caption.SetCoded(Id(), codedText.As<CodedChar>());
}

void CtlBtn::OnDecodedText(const FrameMsgDecodedText & msg) {
    if (!m_caption.OnDecodedText(msg)) return;
    RegisterHotKey();
    RefreshCaption();
}

void CtlBtn::OnMessage(const FrameMsg & msg) {
    constexpr f32 INSET = 4;
    switch (msg.id) {
    case FrameMsgContentRequest::ID:
        if (OnContentRequest(msg.Data<FrameMsgContentRequest>())) return;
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
    case FrameMsgDecodedText::ID: OnDecodedText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;
    case FrameMsgTimer::ID:
        if (msg.Data<FrameMsgTimer>().code == BLINK_TIMER) ToggleBlinkingCaption();
        break;
    case CtlBtnMsgText::ID: return DrawCaption(msg.Data<CtlBtnMsgText>());
    case CtlBtnMsgCheckMark::ID: return;  // the default size is 0: only skins draw a check mark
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
void CtlBtnSetText(FrameId btn, const char16_t * text) { CtlCall(btn, &CtlBtn::SetText, text); }
const char16_t * CtlBtnGetText(FrameId btn) { return CtlCallOr(u"", btn, &CtlBtn::Text); }
void CtlBtnSetImageList(FrameId btn, HFrameImageList list) { CtlCall(btn, &CtlBtn::SetImageList, list); }
void CtlBtnSetImageIndex(FrameId btn, u32 image) { CtlCall(btn, &CtlBtn::SetImageIndex, image); }
void CtlBtnSetBlink(FrameId btn, f32 seconds) { CtlCall(btn, &CtlBtn::SetBlinkInterval, seconds); }
