/*
 * Builds the scrolling list and lays out the rows that several pages share. A page creates the
 * list, fills it with rows derived from AttribRow, and has AttribListUpdateSeparators tell each
 * row whether it is the first or last one shown. That position decides whether a row has padding
 * above and a separator below, and so its height. Measuring and placing use the same text height
 * calculation and must stay in step.
 */
#include "qv/ui/game/attributes/attribpages.h"
#include "engine/controls/ctltext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include <algorithm>

static constexpr f32 SEPARATOR_SPACING = 6;
static constexpr f32 ICON_SPACING = 4;

FrameId AttribListCreate(FrameId page, u32 childCode, CtlFrameListSortProc sort) {
    static constexpr CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    const FrameId list = FrameCreate(page, CTLVIEW_STYLE_SCROLL_RIGHT | FRAME_STYLE_FILL_PARENT, childCode,
                                     UiCtlViewProc, &PAGE);
    FrameSubclass(list, UiCtlPanelSkinProc);
    if (sort) CtlFrameListSetSortHandler(list, sort);
    return list;
}

// Finds the ends among the shown items but visits hidden ones too, so a row that was hidden loses
// its old position. Every item must be an AttribRow, as the call relies on it.
void AttribListUpdateSeparators(FrameId list) {
    const FrameId first = CtlFrameListGetShownItem(list, CTLFRAMELIST_FIRST).frame;
    const FrameId last = CtlFrameListGetShownItem(list, CTLFRAMELIST_LAST).frame;
    for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); item.frame;
         item = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, item.code))
        CtlCall(item.frame, &AttribRow::SetPositionInList, item.frame == first, item.frame == last);
}

void AttribRow::OnCreate(FrameParam) {
    const FrameId bar = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_BAR, UiCtlProgressStatProc);
    UiCtlProgressStatSetSkin(bar, UI_STAT_TITLE);
    FrameIgnoreMouse(bar);
    CtlTextSetColor(FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc),
                    UI_CREAM);
}

void AttribRow::SetPositionInList(bool isFirst, bool isLast) {
    constexpr f32 SEPARATOR_OPACITY = 0.5f;
    // Rows whose position is unchanged skip the new layout.
    if (isFirst == m_isFirst && isLast == m_isLast) return;
    // The separator exists exactly while the row is not the last. Creating it on this change alone
    // avoids a second child with the same code.
    if (m_isLast && !isLast)
        FrameSetOpacity(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SEPARATOR, UiCtlSeparatorProc),
                        SEPARATOR_OPACITY);
    if (!m_isLast && isLast) DestroyChild(CHILD_SEPARATOR);
    m_isFirst = isFirst;
    m_isLast = isLast;
    FrameRelayout(Id());
}

f32 AttribRow::CalcTextHeight(f32 width) const {
    return FrameCalcSize(Child(CHILD_NAME), {width, 0}).y + FrameCalcSize(Child(CHILD_BAR), {width, 0}).y;
}

void AttribRow::OnMeasure(FrameMsgMeasure & msg) {
    const Coord2f iconSize = FrameCalcSize(Child(CHILD_ICON));
    const f32 separatorHeight =
        m_isLast ? 0 : SEPARATOR_SPACING + FrameCalcSize(Child(CHILD_SEPARATOR), {msg.limit.x, 0}).y;
    // The width is kept at 1 or more, since 0 would mean no limit and give the height of unwrapped
    // text.
    const f32 textHeight = CalcTextHeight(std::max(msg.limit.x - iconSize.x - ICON_SPACING, 1.0f));
    // A middle row with an icon of 32, text of 40 and a separator of 2 is 6 + 40 + 6 + 2 = 54
    // high.
    msg.size = {msg.limit.x,
                (m_isFirst ? 0 : SEPARATOR_SPACING) + std::max(iconSize.y, textHeight) + separatorHeight};
}

// Positions count upwards from the bottom edge. In the 54 high row, top is 48, the text ends at 8,
// and the separator fills 0 to 2, which leaves the spacing of 6.
void AttribRow::OnSize(const FrameMsgSize & msg) {
    const Coord2f iconSize = FrameCalcSize(Child(CHILD_ICON));
    const f32 left = iconSize.x + ICON_SPACING, width = std::max(msg.size.x - left, 1.0f);
    const f32 nameHeight = FrameCalcSize(Child(CHILD_NAME), {width, 0}).y, textHeight = CalcTextHeight(width);
    const f32 top = msg.size.y - (m_isFirst ? 0 : SEPARATOR_SPACING);
    FrameSetRect(Child(CHILD_ICON), {0, top - iconSize.y}, iconSize);
    FrameSetRect(Child(CHILD_NAME), {left, top - nameHeight}, {width, nameHeight});
    FrameSetRect(Child(CHILD_BAR), {left, top - textHeight}, {width, textHeight - nameHeight});
    if (!m_isLast)
        FrameSetRect(Child(CHILD_SEPARATOR), {0, 0},
                     {msg.size.x, FrameCalcSize(Child(CHILD_SEPARATOR), {msg.size.x, 0}).y});
}
