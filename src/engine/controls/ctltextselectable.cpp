/*
 * Implements a list item that shows a text with an optional number column, and compares such items
 * for sorting. Input does not change the selection directly: the item notifies ItemSelecting or
 * ItemDeselecting, and the parent answers with a select or deselect message that ends in
 * SetSelected. Drawing takes a similar detour, as Draw sends the item its own number, text and
 * background messages, and DrawText and DrawBackground are the default handling, which a skin can
 * replace. Changes to the text or number go through Refresh, which redraws and measures again. The
 * natural comparison at the end works on the decoded texts alone.
 */
#include "engine/controls/ctltextselectable.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/list/ctlframelist.h"
#include <algorithm>

namespace {

class CtlTextSelectable : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    CtlTextNumber Number() const { return m_numberColumn; }
    // Both the number and the column width are compared, so a new width alone also causes a
    // refresh.
    void SetNumber(const CtlTextNumber & number) {
        if (CtlSetIfChanged(&m_numberColumn, number)) Refresh();
    }
    bool IsSelected() const { return m_isSelected; }
    bool IsSelectable() const { return m_isSelectable; }
    void SetSelectable(bool isSelectable);
    const char16_t * Text() const { return m_caption.Text(); }
    void SetCodedText(const CodedChar * codedText);
    void SetText(const char16_t * literal);

private:
    void OnCreate(FrameParam codedText);
    void OnDecodedText(const FrameMsgDecodedText & msg);
    void OnEnable(bool isEnabled);
    void OnPress(const FrameMouse & mouse);
    void OnRelease(const FrameMouse & mouse);

    void Draw(const FrameMsgDraw & draw) const;
    void DrawText(FrameText text) const;
    void DrawBackground(const FrameMsgDraw & draw) const;
    Coord2f Measure(const Coord2f & limit) const;

    void SetSelected(bool isSelected);
    void Refresh();  // also recalculates the size
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    // Only the default value, -1, means that there is no number; 0 and other negative values are
    // shown.
    bool HasNumber() const { return m_numberColumn.number != CtlTextNumber().number; }

    CtlCaption m_caption;
    CtlTextNumber m_numberColumn;
    bool m_isSelected = false;
    bool m_isSelectable = true;
};

}  // namespace

void CtlTextSelectable::Refresh() {
    FrameContentClear(Id());
    FrameRecalcSize(Id());
}

// --- appearance ---------------------------------------------------------------------------------------

void CtlTextSelectable::Draw(const FrameMsgDraw & draw) const {
    // Enough for any i32: the longest, -2147483648, takes 11 characters and a terminator.
    constexpr u32 MAX_CHARS = 16;
    if (draw.Has(FRAME_LAYER_TEXT)) {
        Rect2f rect = draw.clientRect;
        if (HasNumber()) {
            char16_t number[MAX_CHARS];
            StrPrintf(number, MAX_CHARS, u"%i", m_numberColumn.number);
            // The column is kept inside the item. In a rectangle from 0 to 100, a width of 30 puts
            // the number in 0 to 30 and the text in 30 to 100; a width of 150 ends at 100 and
            // leaves the text no room.
            const f32 end = std::clamp(rect.x0 + m_numberColumn.width, rect.x0, rect.x1);
            // The message points to the local buffer, so a handler must not keep the text pointer
            // after it returns.
            FrameSend(Id(),
                      CtlTextSelectableMsgNumber{{.text = number, .rect = {rect.x0, rect.y0, end, rect.y1}}});
            rect.x0 = end;
        }
        const bool isSingleLine = Has(CTLTEXTSELECTABLE_STYLE_SINGLE_LINE);
        if (m_caption.Chars())
            FrameSend(Id(), CtlTextSelectableMsgText{
                                {.text = m_caption.Text(),
                                 .rect = rect,
                                 .layout = isSingleLine ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN}});
    }
    FrameSend(Id(), CtlTextSelectableMsgBackground{draw});
}

// The text is taken by value, so the disabled colour replaces the caller's colour without changing
// the message.
void CtlTextSelectable::DrawText(FrameText text) const {
    if (!FrameIsEnabled(Id())) text.color = CTL_COLOR_DISABLED;
    FrameContentAddText(Id(), text);
}

void CtlTextSelectable::DrawBackground(const FrameMsgDraw & draw) const {
    constexpr u32 SELECTED_COLOR = 0xFF808080, SELECTED_HOVERED_COLOR = 0xFF969696,
                  HOVERED_COLOR = 0xFF404040;
    const bool isHovered = FrameHasMouseFocus(Id());
    // An item that cannot be selected gets no background, even under the pointer, and neither does
    // one that is neither selected nor hovered.
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || !m_isSelectable || (!m_isSelected && !isHovered)) return;
    const u32 color = !m_isSelected ? HOVERED_COLOR : isHovered ? SELECTED_HOVERED_COLOR : SELECTED_COLOR;
    FrameContentAddColor(Id(), draw.clientRect, color, FRAME_LAYER_BACKGROUND);
}

Coord2f CtlTextSelectable::Measure(const Coord2f & limit) const {
    const bool isSingleLine = Has(CTLTEXTSELECTABLE_STYLE_SINGLE_LINE);
    const f32 lineHeight = FrameGetFontHeight(Id());
    // This is the size without a text: nothing, or one line of height with
    // CTLTEXTSELECTABLE_STYLE_SINGLE_LINE. A text replaces it with its measured size.
    Coord2f size = {0, isSingleLine ? std::min(lineHeight, limit.y) : 0};
    if (m_caption.Chars())
        size = FrameMeasureText(Id(), {.text = m_caption.Text(),
                                       .rect = {0, 0, limit.x, limit.y},
                                       .layout = isSingleLine ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN});
    // A number makes the item at least one line high and adds its column to the width. With a line
    // height of 12, a column of 30 and no text, the size is 30 by 12, unless the limit is smaller.
    if (HasNumber())
        size = {std::min(m_numberColumn.width + size.x, limit.x),
                std::min(std::max(lineHeight, size.y), limit.y)};
    return size;
}

// --- selection ----------------------------------------------------------------------------------------

void CtlTextSelectable::SetSelected(bool isSelected) {
    // The parent must not repeat a state the item already has, nor select an unselectable item.
    // Deselecting an unselectable item is allowed, because SetSelectable clears its flag before it
    // asks to be deselected.
    if (!VERIFY(m_isSelected != isSelected) || !VERIFY(!isSelected || m_isSelectable)) return;
    m_isSelected = isSelected;
    FrameContentClear(Id());  // causes a redraw
}

void CtlTextSelectable::SetSelectable(bool isSelectable) {
    if (!CtlSetIfChanged(&m_isSelectable, isSelectable)) return;
    FrameContentClear(Id());  // causes a redraw
    // The item stays selected until the parent answers. Notify comes last because the handler may
    // destroy the control.
    if (m_isSelected && !isSelectable) Notify(ItemDeselecting{});
}

void CtlTextSelectable::OnEnable(bool isEnabled) {
    // Being enabled only affects the colour that DrawText uses, so the background layer can stay.
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT));  // causes a redraw
    if (m_isSelected && !isEnabled) Notify(ItemDeselecting{});
}

void CtlTextSelectable::OnPress(const FrameMouse & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT || !m_isSelectable) return;
    // An item that is already selected skips this request, since selecting it again would fail the
    // check in SetSelected. During the call the parent normally selects the item, so the
    // activation below follows the selection.
    if (!m_isSelected && !Notify(ItemSelecting{})) return;  // the control was destroyed
    // With CTLTEXTSELECTABLE_STYLE_ON_RELEASE, the press still selects, but the activation is left
    // to OnRelease.
    if (!Has(CTLTEXTSELECTABLE_STYLE_ON_RELEASE)) Notify(ItemActivated{mouse.isDoubleClick});
}

void CtlTextSelectable::OnRelease(const FrameMouse & mouse) {
    if (mouse.button == FRAME_BUTTON_LEFT && mouse.isInside && m_isSelectable &&
        Has(CTLTEXTSELECTABLE_STYLE_ON_RELEASE))
        Notify(ItemActivated{mouse.isDoubleClick});
}

// --- text ---------------------------------------------------------------------------------------------

void CtlTextSelectable::SetCodedText(const CodedChar * codedText) {
    // The same coded text is not set again, which saves decoding and measuring it. Null always
    // goes on and removes the text.
    if (codedText && m_caption.Coded() && TextIsSame(codedText, m_caption.Coded())) return;
    if (m_caption.SetCoded(Id(), codedText)) Refresh();
}

void CtlTextSelectable::SetText(const char16_t * literal) {
    // A literal equal to the present literal changes nothing. If the caption holds a coded text,
    // the literal is set even if both read the same, so that it takes the coded text's place.
    if (literal && !m_caption.Coded() && m_caption.HasText() && !StrCmp(literal, m_caption.Text())) return;
    m_caption.SetText(Id(), literal);
    Refresh();
}

void CtlTextSelectable::OnDecodedText(const FrameMsgDecodedText & msg) {
    if (!m_caption.OnDecodedText(msg)) return;
    const bool isTemporary = CtlCaption::IsTemporaryLanguage(msg);
    Refresh();
    if (!IsDestroyed()) Notify(TextDecoded{isTemporary});
}

// --- messages -----------------------------------------------------------------------------------------

void CtlTextSelectable::OnCreate(FrameParam codedText) {
    FrameSubscribe<FrameMsgLanguage>(Id());
    if (codedText) m_caption.SetCoded(Id(), codedText.As<CodedChar>());
}

void CtlTextSelectable::OnMessage(const FrameMsg & msg) {
    constexpr FrameInsets INSETS = {.left = 1, .right = 1, .top = 2};
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = INSETS; return;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgEnable::ID: OnEnable(msg.Data<FrameMsgEnable>().isEnabled); break;
    case FrameMsgTextStyle::ID: Refresh(); break;
    case FrameMsgDecodedText::ID: OnDecodedText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;
    case FrameMsgMouseDown::ID: OnPress(msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseUp::ID: OnRelease(msg.Data<FrameMsgMouseUp>()); break;
    case FrameMsgMouseFocus::ID:
        // The pointer only changes the background of selectable items, so the others need no
        // redraw.
        if (m_isSelectable) FrameContentClear(Id());
        break;
    case FrameMsgMouseMove::ID:
        // Asks on each move until the parent has selected the item; m_isSelected then stops
        // further requests.
        if (Has(CTLTEXTSELECTABLE_STYLE_HOVER) && m_isSelectable && !m_isSelected) Notify(ItemSelecting{});
        break;
    // The item's own messages return here and are not passed on to CtlDefProc.
    case CtlItemMsgDeselect::ID: return SetSelected(false);
    case CtlItemMsgSelect::ID: return SetSelected(true);
    case CtlTextSelectableMsgText::ID: return DrawText(msg.Data<CtlTextSelectableMsgText>().text);
    case CtlTextSelectableMsgNumber::ID: return DrawText(msg.Data<CtlTextSelectableMsgNumber>().text);
    case CtlTextSelectableMsgBackground::ID:
        return DrawBackground(msg.Data<CtlTextSelectableMsgBackground>().draw);
    }
    FrameCallBaseProc(msg);
}

void CtlTextSelectableProc(const FrameMsg & msg) { CtlInstanceProc<CtlTextSelectable>(msg); }

// Sent as a message and not through CtlCall, so a procedure that subclasses the item can see the
// change too.
void CtlTextSelectableSelect(FrameId item) { FrameSend(item, CtlItemMsgSelect{}); }
void CtlTextSelectableDeselect(FrameId item) { FrameSend(item, CtlItemMsgDeselect{}); }
bool CtlTextSelectableIsSelected(FrameId item) { return CtlCall(item, &CtlTextSelectable::IsSelected); }
bool CtlTextSelectableIsSelectable(FrameId item) { return CtlCall(item, &CtlTextSelectable::IsSelectable); }
void CtlTextSelectableSetSelectable(FrameId item, bool isSelectable) {
    CtlCall(item, &CtlTextSelectable::SetSelectable, isSelectable);
}
void CtlTextSelectableSetCodedText(FrameId item, const CodedChar * codedText) {
    CtlCall(item, &CtlTextSelectable::SetCodedText, codedText);
}
void CtlTextSelectableSetText(FrameId item, const char16_t * literal) {
    CtlCall(item, &CtlTextSelectable::SetText, literal);
}
const char16_t * CtlTextSelectableGetText(FrameId item) {
    return CtlCallOr(u"", item, &CtlTextSelectable::Text);
}
void CtlTextSelectableSetNumber(FrameId item, const CtlTextNumber & number) {
    CtlCall(item, &CtlTextSelectable::SetNumber, number);
}
CtlTextNumber CtlTextSelectableGetNumber(FrameId item) { return CtlCall(item, &CtlTextSelectable::Number); }

// --- sort order ---------------------------------------------------------------------------------------

// The values of two numbers are only compared if the texts between them and the next numbers are equal.
i32 CtlTextSelectableCompareNatural(const char16_t * a, const char16_t * b) {
    const auto isDigit = [](char16_t c) { return c >= '0' && c <= '9'; };
    // Compares and does not subtract, as a difference of two u32 values would wrap around: 9 - 10
    // would be a huge number.
    const auto compare = [](u32 x, u32 y) { return x > y ? 1 : x < y ? -1 : 0; };
    u32 numberA = 0, numberB = 0;
    for (;;) {
        if (isDigit(*a) && isDigit(*b)) {
            // The texts since the last pair of numbers were equal, so that pair now decides. For
            // "1.5" and "2.3", 1 and 2 are compared when 5 and 3 are reached, which gives -1.
            if (const i32 order = compare(numberA, numberB)) return order;
            numberA = StrToUnsigned(a, &a);
            numberB = StrToUnsigned(b, &b);
            continue;
        }
        // A difference in the text outweighs the numbers before it: "v1b" comes after "v2a". The
        // terminator is the smallest character, so "Build" comes before "Build 2".
        if (*a != *b) return *a > *b ? 1 : -1;
        // Both texts have ended, so the last pair decides: 9 against 10 gives -1. "07" and "7"
        // give 0, since only their values count.
        if (!*a) return compare(numberA, numberB);
        ++a, ++b;
    }
}

bool CtlTextSelectableSortProc(FrameId a, FrameId b) {
    // Equal texts return false in both directions, so neither item belongs after the other.
    return CtlTextSelectableCompareNatural(CtlTextSelectableGetText(a), CtlTextSelectableGetText(b)) > 0;
}
