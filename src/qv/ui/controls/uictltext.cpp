/*
 * Text controls in the game's skin, built on the engine's text, selectable text and image list
 * controls. The plain ones are procedures that name a base class, set style, colour or insets and
 * pass the rest on. The fading text and the pair of name and value are classes run by
 * UiCtlInstanceProc, because they have state or layout of their own. The pair creates two child
 * texts, and its setters find them again by child code. The bullets share one image list, which is
 * open from class init to class shutdown.
 */
#include "qv/ui/controls/uictltext.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- labels

void UiCtlLabelProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc; return;
    case FrameMsgCreate::ID: FrameSetTextStyle(msg.frame, CONST_STYLE_HEADER_2); return;
    case FrameMsgInsets::ID: {
        // Half a line above and half a line below: with a font height of 16, a label of one line
        // becomes 32 high. The base procedure still runs after this and finds the insets filled
        // in.
        const f32 padding = msg.styles & CTLTEXT_STYLE_MIDDLE ? FrameGetFontHeight(msg.frame) / 2 : 0;
        msg.Data<FrameMsgInsets>().insets = {.bottom = padding, .top = padding};
        break;
    }
    }
    FrameCallBaseProc(msg);
}

void UiCtlSmallLabelProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc;
    else if (msg.id == FrameMsgCreate::ID)
        FrameSetTextStyle(msg.frame, CONST_STYLE_LABEL);
    else
        FrameCallBaseProc(msg);
}

void UiCtlTitleProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc; return;
    case FrameMsgCreate::ID:
        CtlTextSetColor(msg.frame, UI_WHITE);
        CtlTextSetTextFlags(msg.frame, GR_FONT_SHADOW);
        FrameSetTextStyle(msg.frame, CONST_STYLE_HEADER_2);
        return;
    case FrameMsgDraw::ID:
        // The banner covers the outer rectangle, so it reaches under the insets. The draw message
        // then goes on to the base class.
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND_3))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().outerRect, SKIN_BANNER, FRAME_LAYER_BACKGROUND_3);
        break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 12, .bottom = 8, .right = 12, .top = 8};
        return;
    }
    FrameCallBaseProc(msg);
}

// --- selectable lines

static void DrawSelectableText(FrameId item, FrameText text, u32 fontFlags) {
    // Being disabled comes first: a line that is both selected and disabled is grey.
    text.color = !FrameIsEnabled(item)               ? UI_GREY
                 : CtlTextSelectableIsSelected(item) ? UI_CREAM
                                                     : UI_OFF_WHITE;
    // The text was passed by value, so the message's own copy stays as it was. The flags are added
    // to those already set, which keeps the alignment that came with the message.
    text.layout = text.layout | FRAME_TEXT_MIDDLE;
    text.fontFlags |= fontFlags;
    FrameContentAddText(item, text);
}

void UiCtlTextSelectableProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlTextSelectableProc; return;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {.left = 1, .right = 1, .top = 2}; return;
    }
    // A line's text and its number come as separate messages and share the colour rule; the number
    // is also bold. Returning here keeps the base class from handling the same text again.
    if (const auto * line = msg.As<CtlTextSelectableMsgText>())
        return DrawSelectableText(msg.frame, line->text, GR_FONT_SHADOW);
    if (const auto * number = msg.As<CtlTextSelectableMsgNumber>())
        return DrawSelectableText(msg.frame, number->text, GR_FONT_SHADOW | GR_FONT_BOLD);
    if (const auto * background = msg.As<CtlTextSelectableMsgBackground>()) {
        // A line that can't be selected shows no hover highlight, but it is still marked if it is
        // selected.
        if (background->draw.Has(FRAME_LAYER_IMAGE))
            UiArtDrawHighlight(
                msg.frame, background->draw.clientRect, FRAME_LAYER_IMAGE,
                {.isSelected = CtlTextSelectableIsSelected(msg.frame),
                 .isHovered = CtlTextSelectableIsSelectable(msg.frame) && FrameHasMouseFocus(msg.frame)});
        return;
    }
    FrameCallBaseProc(msg);
}

// --- text that fades out

namespace {

// Keeps no record of a running fade. It compares the hover state before and after an event and
// starts a fade only if the two differ.
class CTextShy final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlTextProc; }

    void SetWatchedChild(u32 childCode) {
        if (childCode == m_watchedChild) return;
        const FrameId hoveredFrame = FrameGetMouseFocus();
        // A new watched child can change the hover state without any mouse movement, so the old
        // and the new child are compared for the same hovered frame. m_watchedChild must still
        // hold the old code here.
        FadeOnHoverChange(IsHovered(m_watchedChild, hoveredFrame), IsHovered(childCode, hoveredFrame));
        m_watchedChild = childCode;
    }

private:
    // The watched child is a sibling, not a child of this text, so the text has to listen for the
    // mouse's moves.
    void OnCreate(FrameParam) override { Listen<FrameMsgMouseFocusMoved>(&CTextShy::OnFocusMoved); }
    void OnFocusMoved(const FrameMsgMouseFocusMoved & moved) {
        FadeOnHoverChange(IsHovered(m_watchedChild, moved.oldFrame),
                          IsHovered(m_watchedChild, moved.newFrame));
    }
    // The child is looked up by its code at each call, so it may be created later or be missing,
    // which counts as not hovered. The frame that the mouse has left may no longer exist, hence
    // the test for validity before the one for descent.
    bool IsHovered(u32 childCode, FrameId hoveredFrame) const {
        const FrameId parent = FrameGetParent(Id());
        const FrameId watched =
            parent && childCode != NO_CHILD ? FrameGetChild(parent, childCode) : FRAME_NONE;
        return watched && hoveredFrame && FrameIsValid(hoveredFrame) &&
               FrameIsDescendant(watched, hoveredFrame);
    }
    // If both flags agree, nothing happens, as when the mouse moves between two frames inside the
    // watched child. The text stays faintly visible at 0.2.
    void FadeOnHoverChange(bool wasHovered, bool isHovered) {
        constexpr f32 FADED_OPACITY = 0.2f, FADE_OUT_SECONDS = 0.2f, FADE_IN_SECONDS = 0.6f;
        if (!wasHovered && isHovered) FrameFadeOpacity(Id(), 1, FADED_OPACITY, FADE_OUT_SECONDS);
        if (wasHovered && !isHovered) FrameFadeOpacity(Id(), FADED_OPACITY, 1, FADE_IN_SECONDS);
    }

    // No real child can be watched under this code. Setting it ends the watching and, if the
    // watched child is hovered, fades the text in again.
    static constexpr u32 NO_CHILD = ~0u;
    u32 m_watchedChild = NO_CHILD;
};

}  // namespace

void UiCtlTextShyProc(const FrameMsg & msg) { UiCtlInstanceProc<CTextShy>(msg); }
void UiCtlTextShySetWatched(FrameId text, u32 childCode) {
    CtlCall(text, &CTextShy::SetWatchedChild, childCode);
}

// --- name and value

void UiCtlStatValueProc(const FrameMsg & msg) {
    constexpr f32 MIN_WIDTH = 23;
    switch (msg.id) {
    case FrameMsgClassQuery::ID: {
        // The styles are added to those given by the creator, so a value is centred and on a
        // single line in any case.
        auto & query = msg.Data<FrameMsgClassQuery>();
        *query.styles |= CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE;
        query.baseProc = CtlTextProc;
        return;
    }
    case FrameMsgCreate::ID:
        CtlTextSetColor(msg.frame, UI_OFF_WHITE);
        CtlTextSetTextFlags(msg.frame, GR_FONT_GLOW);
        // The panel skin is laid over the text as a subclass. It doesn't get the class query, so
        // it can't answer that in place of the case above. The bottom inset is reduced after the
        // skin's call because it builds on the value found there.
        FrameSubclass(msg.frame, [](const FrameMsg & panel) {
            if (panel.id != FrameMsgClassQuery::ID) UiCtlPanelSkinProc(panel);
            if (panel.id == FrameMsgInsets::ID) panel.Data<FrameMsgInsets>().insets.bottom -= 2;
        });
        return;
    case FrameMsgMeasure::ID: {
        // The base class measures the text first, and only then is the width raised: 9 becomes 23,
        // while 40 stays 40. Short values thus get boxes of the same width.
        FrameCallBaseProc(msg);
        f32 & width = msg.Data<FrameMsgMeasure>().size.x;
        width = std::max(width, MIN_WIDTH);
        return;
    }
    }
    FrameCallBaseProc(msg);
}

namespace {

enum StatChild : u32 {
    CHILD_NAME,
    CHILD_VALUE,
};

class CStat final : public UiCtlInstance {
    // Consuming the width takes a placed child out of the free rectangle, so the order of the
    // calls counts: the value comes first, and the name gets what is left.
    static constexpr FrameMargins VALUE_MARGINS =
        FRAME_MARGIN_RIGHT | FRAME_MARGIN_CENTRE | FRAME_MARGIN_CONSUME_WIDTH;
    static constexpr FrameMargins NAME_MARGINS =
        FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE | FRAME_MARGIN_CONSUME_WIDTH;

    void OnCreate(FrameParam) override {
        const FrameId name =
            FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE | FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc);
        CtlTextSetColor(name, UI_CREAM);
        const FrameId value = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_VALUE, UiCtlStatValueProc);
        // The mouse then meets the stat as a whole and not its two texts.
        for (const FrameId frame : {name, value}) FrameIgnoreMouse(frame);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {.bottom = 2, .top = 2}; }
    void OnSize(const FrameMsgSize & msg) override {
        Rect2f freeRect = {0, 0, msg.size.x, msg.size.y};
        FrameMarginsPlace(Child(CHILD_VALUE), VALUE_MARGINS, &freeRect);
        FrameMarginsPlace(Child(CHILD_NAME), NAME_MARGINS, &freeRect);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 GAP = 5;
        constexpr f32 UNLIMITED = 100000;
        // A limit of 0 means none. It is replaced by a large number because a free rectangle of
        // size 0 would leave the children no room.
        Rect2f freeRect = {0, 0, msg.limit.x ? msg.limit.x : UNLIMITED,
                           msg.limit.y ? msg.limit.y : UNLIMITED};
        msg.size = {0, 0};
        // Uses the same margins and order as OnSize, so that both agree. OnSize adds no gap of its
        // own: at the measured width, the 5 units remain free between the name at the left and the
        // value at the right.
        FrameMarginsMeasure(Child(CHILD_VALUE), VALUE_MARGINS, &freeRect, &msg.size);
        FrameMarginsAddSpace(GAP, FRAME_MARGIN_RIGHT, &freeRect, &msg.size);
        FrameMarginsMeasure(Child(CHILD_NAME), NAME_MARGINS, &freeRect, &msg.size);
    }
};

}  // namespace

void UiCtlStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CStat>(msg); }
void UiCtlStatSetName(FrameId stat, const CodedChar * text) {
    CtlTextSetCodedText(FrameGetChild(stat, CHILD_NAME), text);
}
void UiCtlStatSetText(FrameId stat, const CodedChar * text) {
    CtlTextSetCodedText(FrameGetChild(stat, CHILD_VALUE), text);
}
void UiCtlStatSetNumber(FrameId stat, i32 number) {
    // The sign is removed in unsigned arithmetic because the lowest i32 has no positive
    // counterpart: -5 gives 5, and -2147483648 gives 2147483648 without overflow. The minus sign
    // comes from the text TEXT_NEGATIVE.
    const u32 magnitude = number < 0 ? 0 - static_cast<u32>(number) : static_cast<u32>(number);
    UiCtlStatSetText(stat, TextEncode(number < 0 ? TEXT_NEGATIVE : TEXT_NUMBER, {{TEXT_NUM1, magnitude}}));
}

// --- bullets

static UiArtList s_bullets(SKIN_BULLET);

void UiCtlBulletProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlImageListProc; return;
    case FrameMsgClassInit::ID: s_bullets.Open(); return;
    case FrameMsgClassShutdown::ID: s_bullets.Close(); return;
    // Needs the list to be open, which the class init has done. The break passes the message on to
    // the base class as well.
    case FrameMsgCreated::ID: CtlImageListSetImage(msg.frame, s_bullets.Get(), 0); break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {.right = 2}; return;
    // A fixed size, whatever the size of the image; the base class isn't asked.
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {10, 10}; return;
    }
    FrameCallBaseProc(msg);
}

// Cell 0 of the image is the finished objective, cell 1 the open one.
void UiCtlBulletSetDone(FrameId bullet, bool isDone) { CtlImageListSetIndex(bullet, isDone ? 0 : 1); }
