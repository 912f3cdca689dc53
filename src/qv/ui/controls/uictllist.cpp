/*
 * Puts the game's skin on the engine's list and drop list. Each procedure names its base at the
 * class query, answers the messages about art, spacing and text itself, and hands the others to
 * FrameCallBaseProc. The popup of a drop list is based on the skinned list, which is based on the
 * engine's, so its rows look like those of any skinned list. Whether a case ends in return or
 * break decides if the base sees the message as well.
 */
#include "qv/ui/controls/uictllist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/uiart.h"

static constexpr u32 COLOR_ENABLED = 0xFFFFFFFF;

// --- list

void UiCtlListProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlListProc; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        if (request.part != CTLLIST_PART_SELECTION) break;
        // Added to the corners, so a row of {0, 0, 100, 20} is highlighted over {-3, -1, 105, 21}.
        constexpr Rect2f OVERHANG = {-3, -1, 5, 1};  // beyond the row
        UiArtDrawHighlight(msg.frame, MathRectAdd(request.rect, OVERHANG), request.layer,
                           {.isSelected = true}, request.model);
        return;
    }
    }
    if (auto * metrics = msg.As<CtlListMsgMetrics>()) {
        *metrics = {.scrollClass = UiCtlScrollProc,
                    .borders = {.left = 4, .bottom = 2, .right = 4, .top = 2},
                    .rowSpacing = 2,
                    .columnSpacing = 2};
        return;
    }
    if (const auto * cell = msg.As<CtlListMsgText>()) {
        FrameText text = cell->text;
        // A colour that came with the text is kept; 0 means none. Disabled is tested before
        // selected, so a selected row that is disabled stays grey.
        if (!text.color) text.color = cell->isDisabled ? UI_GREY : cell->isSelected ? UI_CREAM : UI_OFF_WHITE;
        text.fontFlags |= GR_FONT_SHADOW;
        return FrameContentAddText(msg.frame, text);
    }
    FrameCallBaseProc(msg);
}

// --- drop list

static void DrawDropListBox(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    constexpr f32 BORDER = 3;
    // Open is tested first, so an open box shows the open art whether or not it is enabled.
    const SkinArt & art = CtlDropListIsOpen(msg.frame) ? SKIN_DROP_LIST_OPEN
                          : FrameIsEnabled(msg.frame)  ? SKIN_DROP_LIST
                                                       : SKIN_DROP_LIST_DISABLED;
    UiArtDraw(msg.frame, request.rect, art, request.layer, UI_ART_BLEND, request.model);
    // Drawn after the box so that it lies over it, 3 units inside each edge.
    if (FrameHasMouseFocus(msg.frame))
        UiArtDraw(msg.frame, MathRectAdd(request.rect, {BORDER, BORDER, -BORDER, -BORDER}), SKIN_HOVER,
                  request.layer, UI_ART_MODULATE);
}

void UiCtlDropListProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlDropListProc; return;
    case FrameMsgContentRequest::ID:
        if (msg.Data<FrameMsgContentRequest>().part != CTLDROPLIST_PART_BOX) break;
        return DrawDropListBox(msg, msg.Data<FrameMsgContentRequest>());
    case FrameMsgEnable::ID:
    // The box art depends on both states, so the content is dropped to be drawn anew. The break
    // lets the base handle the message too.
    case FrameMsgMouseFocus::ID: FrameContentClear(msg.frame); break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 14, .bottom = 9, .right = 36, .top = 11};
        return;
    }
    if (auto * popup = msg.As<CtlDropListMsgPopup>())
        *popup = {.proc = UiCtlDropListPopupProc, .left = 4, .right = -4, .below = 5, .above = -5};
    if (const auto * choice = msg.As<CtlDropListMsgText>()) {
        FrameText text = choice->text;
        // Unlike in the list, this replaces any colour that came with the text.
        text.color = FrameIsEnabled(msg.frame) ? COLOR_ENABLED : UI_GREY;
        text.layout = text.layout | FRAME_TEXT_MIDDLE;
        text.fontFlags |= GR_FONT_SHADOW;
        return FrameContentAddText(msg.frame, text);
    }
    FrameCallBaseProc(msg);
}

void UiCtlDropListPopupProc(const FrameMsg & msg) {
    constexpr u32 PART_BACKGROUND = 0;
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlListProc; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        // Only the background is the popup's own. Requests for other parts go on to UiCtlListProc,
        // which draws the selection.
        if (request.part != PART_BACKGROUND) break;
        UiArtDraw(msg.frame, request.rect, SKIN_DROP_LIST_POPUP, request.layer, UI_ART_BLEND, request.model);
        return;
    }
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 4, .bottom = 4, .right = 4, .top = 2};
        return;
    }
    FrameCallBaseProc(msg);
}
