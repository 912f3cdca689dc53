/*
 * Draws the frame around a window and tells the engine which part of it lies under the mouse.
 * UiCtlDlgProc receives the messages and passes them to static helpers, which decide by the class
 * flags and by the tint in the frame's parameter. All windows share one list of close images,
 * which is opened on class init and has to be open before the first draw. The title bar's height
 * and the close button's rectangle serve drawing and hit testing alike, so that what is seen
 * matches what is clicked. Coordinates have their origin at the lower left, and y grows upwards.
 */
#include "qv/ui/controls/uictldlg.h"
#include "base/rtl/str.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/model/grmodel.h"
#include "qv/const/constkey.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiart.h"
#include <cmath>

// TITLE_HEIGHT and CLOSE_SIZE also enter the insets, so a change here moves the window's content
// as well.
static constexpr f32 TITLE_HEIGHT = 20, CLOSE_SIZE = 16, GRIP_WIDTH = 28, GRIP_HEIGHT = 24;

static UiArtList s_closeImages(SKIN_CLOSE);

// Either resize flag is enough for a title bar, even without UI_DLG_TITLE.
static bool HasTitle(const FrameMsg & msg) { return msg.classFlags & (UI_DLG_TITLE | UI_DLG_RESIZE); }

// corner: the window's upper right corner. Without a title bar, the close button extends beyond the edge.
static Rect2f GetCloseRect(const FrameMsg & msg, const Coord2f & corner) {
    // For the corner (200, 100), a titled window gets x 176 to 192 and y 82 to 98, inside the
    // title bar. Without a title it is x 174 to 190 and y 86 to 102, two units above the edge.
    const f32 right = corner.x - (HasTitle(msg) ? 8 : 10), top = corner.y + (HasTitle(msg) ? -2 : 2);
    return {right - CLOSE_SIZE, top - CLOSE_SIZE, right, top};
}

// The lower bounds belong to the rectangle and the upper bounds do not, so that rectangles which
// share an edge never both contain a point.
static bool IsPointInRect(const Rect2f & rect, const Coord2f & point) {
    return point.x >= rect.x0 && point.x < rect.x1 && point.y >= rect.y0 && point.y < rect.y1;
}

// --- tint

void UiCtlHandleTintMsg(const FrameMsg & msg) {
    // Null for every other message, so a class can pass all of its messages through here.
    const auto * tint = msg.As<UiMsgSetTint>();
    if (!tint || *msg.param == tint->color) return;  // the frame's parameter stores its tint
    *msg.param = tint->color;
    FrameContentClear(msg.frame);  // causes a redraw
}

// --- art

static const SkinArt & GetBodyArt(const FrameMsg & msg) {
    // The masked value is 0, one of the two resize bits, or both, which is the default case. A
    // tinted window that can be resized gets the same art for all three kinds of grip.
    switch (msg.classFlags & UI_DLG_RESIZE) {
    case 0: return SKIN_WINDOW_BODY;
    case UI_DLG_RESIZE_WIDTH:
        return UiCtlHasTint(msg) ? SKIN_WINDOW_BODY_TINTED : SKIN_WINDOW_BODY_GRIP_WIDTH;
    case UI_DLG_RESIZE_HEIGHT:
        return UiCtlHasTint(msg) ? SKIN_WINDOW_BODY_TINTED : SKIN_WINDOW_BODY_GRIP_HEIGHT;
    default: return UiCtlHasTint(msg) ? SKIN_WINDOW_BODY_TINTED : SKIN_WINDOW_BODY_GRIP;
    }
}

static void DrawTitledWindow(const FrameMsg & msg, const FrameMsgDraw & draw, const Rect2f & artRect) {
    // The art rectangle is split at 32 units below its top: the title art goes above, the body art
    // below.
    constexpr f32 TITLE_ART_HEIGHT = 32, BORDER_X = 10, BORDER_BOTTOM = 14;
    const Rect2f body = {artRect.x0, artRect.y0, artRect.x1, artRect.y1 - TITLE_ART_HEIGHT};
    // The tint lies one layer below the skin's art and is drawn only when that layer is requested.
    // It is inset by 10 units at the sides and 14 at the bottom, so that it stays within the art's
    // border.
    if (draw.Has(FRAME_LAYER_BACKGROUND) && UiCtlHasTint(msg))
        FrameContentAddColor(msg.frame,
                             {body.x0 + BORDER_X, body.y0 + BORDER_BOTTOM, body.x1 - BORDER_X, body.y1},
                             UiCtlGetTint(msg), FRAME_LAYER_BACKGROUND);
    if (!draw.Has(FRAME_LAYER_BACKGROUND_2)) return;
    UiArtDraw(msg.frame, {artRect.x0, body.y1, artRect.x1, artRect.y1}, SKIN_WINDOW_TITLE,
              FRAME_LAYER_BACKGROUND_2);
    UiArtDraw(msg.frame, body, GetBodyArt(msg), FRAME_LAYER_BACKGROUND_2);
}

static void DrawUntitledWindow(const FrameMsg & msg, const Rect2f & artRect) {
    constexpr u32 TRANSPARENT_WHITE = 0x50FFFFFF;
    // UiArtDraw hands out a handle to the model, which is needed to recolour it and has to be
    // closed here. It stays empty if there is no model.
    HGrModel model;
    UiArtDraw(msg.frame, artRect, SKIN_WINDOW_NO_TITLE, FRAME_LAYER_BACKGROUND_2, UI_ART_BLEND, &model);
    if (!model) return;
    if (msg.classFlags & UI_DLG_TRANSPARENT) GrModelSetColor(model, TRANSPARENT_WHITE);
    HandleClose(model);
}

// m_text can point into the object's own m_textWithKey, so a copied Title would still refer to the
// buffer of the first one. Create it where it is needed, as the callers do.
class Title {  // the window's title with its hotkey
public:
    explicit Title(FrameId frame) : m_frame(frame), m_text(FrameGetTitle(frame)) {
        const char16_t * const hotkey = FrameGetHotkey(frame);
        // Without a title there is nothing to put a key after, and without a key the title is used
        // as it is, without the 64 character buffer.
        if (!*m_text || !*hotkey) return;
        StrPrintf(m_textWithKey, ArrayLength(m_textWithKey), u"%s  [%s]", m_text, hotkey);
        m_text = m_textWithKey;
    }
    f32 MeasureWidth() const {
        // Practically no limit, so that the measured width is that of the whole line.
        constexpr f32 UNLIMITED = 1e6f;
        return FrameMeasureText(m_frame, MakeText({0, 0, UNLIMITED, TITLE_HEIGHT})).x;
    }
    void Draw(const Rect2f & rect) const {
        if (*m_text) FrameContentAddText(m_frame, MakeText(rect), FRAME_LAYER_TITLE);
    }

private:
    FrameText MakeText(const Rect2f & rect) const {
        constexpr u32 TITLE_COLOR = 0xFFDCDCDC;
        return {.text = m_text,
                .rect = rect,
                .layout = FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
                .style = CONST_STYLE_EMPHASIS,
                .fontFlags = GR_FONT_GLOW,
                .color = TITLE_COLOR};
    }

    FrameId m_frame;
    const char16_t * m_text;
    char16_t m_textWithKey[64];
};

void UiDlgShowActionKey(FrameId dlg, u32 action) {
    u32 keyIndex = 0, key = 0;
    // Asks for one key only, so an action with several keys shows just one of them.
    const bool hasKey = FrameKeyRemapEnum(action, &keyIndex, &key);
    FrameSetHotkey(dlg, hasKey ? ConstKeyGetName(key) : TextEncode(TEXT_NONE));
}

static constexpr f32 TITLE_PADDING = 16, TITLE_PADDING_WITH_CLOSE = 28;

// Rounds the text up and adds both paddings: a text of 130.2 units gives 131 + 16 + 28 = 175. The
// room for a close button is included even if the window has none, because only the frame is known
// here, not its class flags.
f32 UiDlgGetTitleWidth(FrameId dlg) {
    return std::ceil(Title(dlg).MeasureWidth()) + TITLE_PADDING + TITLE_PADDING_WITH_CLOSE;
}

static void DrawWindow(const FrameMsg & msg, const FrameMsgDraw & draw) {
    const Rect2f & outer = draw.outerRect;
    constexpr auto OVERHANG = SKIN_WINDOW_OVERHANG;
    // The art is larger than the window by the skin's overhang on each side. Title and close
    // button are placed relative to the window itself.
    const Rect2f artRect =
        MathRectAdd(outer, {-OVERHANG.left, -OVERHANG.bottom, OVERHANG.right, OVERHANG.top});
    if (HasTitle(msg))
        DrawTitledWindow(msg, draw, artRect);
    else if (draw.Has(FRAME_LAYER_BACKGROUND_2))
        DrawUntitledWindow(msg, artRect);
    if (draw.Has(FRAME_LAYER_TITLE) && HasTitle(msg)) {
        const f32 right =
            outer.x1 - (msg.classFlags & UI_DLG_CLOSE ? TITLE_PADDING_WITH_CLOSE : TITLE_PADDING);
        Title(msg.frame).Draw({outer.x0 + TITLE_PADDING, outer.y1 - TITLE_HEIGHT, right, outer.y1});
    }
    // The close button has a layer to itself, so that a change of its state redraws nothing else.
    if (draw.Has(FRAME_LAYER_BACKGROUND_3) && msg.classFlags & UI_DLG_CLOSE)
        s_closeImages.Draw(msg.frame, GetCloseRect(msg, {outer.x1, outer.y1}), UiArtGetCloseCell(draw),
                           FRAME_LAYER_BACKGROUND_3);
}

// --- layout and input

static FrameInsets GetInsets(const FrameMsg & msg) {
    FrameInsets insets = {.left = 9, .bottom = 10, .right = 9, .top = 3};
    // With a normal border and a title, the insets are 14 at the sides, 16 at the bottom and 3 + 7
    // + 20 = 30 at the top.
    if (!(msg.classFlags & UI_DLG_THIN_BORDER))
        insets = {.left = insets.left + 5,
                  .bottom = insets.bottom + 6,
                  .right = insets.right + 5,
                  .top = insets.top + 7};
    if (HasTitle(msg))
        insets.top += TITLE_HEIGHT;
    else if (msg.classFlags & UI_DLG_CLOSE)
        insets.top = CLOSE_SIZE;
    return insets;
}

static FrameElement HitTestElement(const FrameMsg & msg, const FrameMsgHitTest & hit) {
    // The order matters: the close button lies inside the title bar, so it has to be tested before
    // the caption, or a click on it would count as one on the caption. Points outside all of these
    // areas keep the element that the engine has found.
    const u32 resizeFlags = msg.classFlags & UI_DLG_RESIZE;
    if (resizeFlags && IsPointInRect({hit.size.x - GRIP_WIDTH, 0, hit.size.x, GRIP_HEIGHT}, hit.point))
        return resizeFlags == UI_DLG_RESIZE         ? FRAME_ELEMENT_BOTTOM_RIGHT
               : resizeFlags == UI_DLG_RESIZE_WIDTH ? FRAME_ELEMENT_RIGHT
                                                    : FRAME_ELEMENT_BOTTOM;
    if (msg.classFlags & UI_DLG_CLOSE && IsPointInRect(GetCloseRect(msg, hit.size), hit.point))
        return FRAME_ELEMENT_CLOSE;
    if (HasTitle(msg) && IsPointInRect({0, hit.size.y - TITLE_HEIGHT, hit.size.x, hit.size.y}, hit.point))
        return FRAME_ELEMENT_CAPTION;
    return hit.element;
}

static void UpdateEscapeKey(const FrameMsg & msg) {
    // True only if the close flag is set and the flag against Escape is not.
    const bool closesOnEscape = (msg.classFlags & (UI_DLG_CLOSE | UI_DLG_NO_ESCAPE)) == UI_DLG_CLOSE;
    if (closesOnEscape && !PrefGetFlag(PREF_FLAG_ESCAPE_KEEPS_WINDOWS))
        FrameRegisterKey(msg.frame, OS_KEY_ESCAPE);
    else
        FrameUnregisterKey(msg.frame, OS_KEY_ESCAPE);
}

void UiCtlDlgProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassInit::ID: s_closeImages.Open(); return;
    case FrameMsgClassShutdown::ID: s_closeImages.Close(); return;
    case FrameMsgCreate::ID:
        UpdateEscapeKey(msg);
        FrameSubscribe<PrefMsgFlag>(msg.frame);
        return;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = GetInsets(msg); return;
    case FrameMsgHitTest::ID: {
        auto & hit = msg.Data<FrameMsgHitTest>();
        hit.element = HitTestElement(msg, hit);
        return;
    }
    case FrameMsgDraw::ID: DrawWindow(msg, msg.Data<FrameMsgDraw>()); break;
    case FrameMsgElementState::ID:
        // `changed` has one bit for each element. Only the close button looks different when its
        // state changes.
        if (msg.Data<FrameMsgElementState>().changed & 1 << FRAME_ELEMENT_CLOSE)
            FrameContentClearLayers(msg.frame, FrameLayerBit(FRAME_LAYER_BACKGROUND_3));
        break;
    case FrameMsgKeyDown::ID:
        if (msg.Data<FrameMsgKeyDown>().key.key == OS_KEY_ESCAPE) FrameClose(msg.frame);
        break;
    case FrameMsgMoveEnd::ID:
    case FrameMsgResizeEnd::ID:
        if (!(msg.classFlags & UI_DLG_NO_PLACEMENT_EVENT)) FrameBroadcast(UiDlgPlacementChanged{msg.frame});
        break;
    case FRAME_MSG_EVENT:
        // Other events arrive under the same message id, and other preferences in the same struct,
        // so both are checked.
        if (msg.Is<PrefMsgFlag>() && msg.Data<PrefMsgFlag>().pref == PREF_FLAG_ESCAPE_KEEPS_WINDOWS)
            UpdateEscapeKey(msg);
        break;
    }
    // Reached by the cases that break and by messages without a case. Those that return above,
    // such as create, insets and hit test, do not get to the base class.
    UiCtlHandleTintMsg(msg);
    FrameCallBaseProc(msg);
}
