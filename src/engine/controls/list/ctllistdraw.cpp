#include "engine/controls/list/ctllistint.h"

void CtlList::DrawText(const CtlListMsgText & msg) const {
    FrameText text = msg.text;
    if (msg.isDisabled) text.color = CTL_COLOR_DISABLED;
    FrameContentAddText(Id(), text);
}

void CtlList::DrawCell(u32 row, u32 column, const Rect2f & rect, const FrameMsgDraw & draw) {
    constexpr u32 SEPARATOR_COLOR = 0xFF000000;
    if (Has(CTLLIST_STYLE_OWNER_CELLS)) {
        Notify(CtlListOwnerDraw{row, column, rect, draw.layers});
        return;
    }
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    const Cell & cell = m_rows[row].cells[column];
    const f32 lineHeight = FrameGetFontHeight(Id());
    if (!cell.caption.Coded())  // a cell without text is a separator line
        FrameContentAddColor(Id(), {rect.x0, rect.y0 + 1, rect.x1, rect.y0 + 2}, SEPARATOR_COLOR,
                             FRAME_LAYER_TEXT);
    f32 x = rect.x0;
    for (const u32 image : cell.images) {
        if (!m_imageList || x + lineHeight > rect.x1) break;
        FrameContentAddImage(Id(), {x, rect.y1 - lineHeight, x + lineHeight, rect.y1}, m_imageList, image,
                             FRAME_LAYER_TEXT);
        x += lineHeight;
    }
    if (!cell.caption.Chars()) return;
    CtlListMsgText msg = {.text = cell.ToFrameText(lineHeight, rect),
                          .isDisabled = !IsSelectable(row),
                          .isSelected = row == m_selection};
    msg.text.color = cell.color;
    msg.text.fontFlags = cell.fontFlags;
    if (cell.color || cell.fontFlags)
        FrameContentAddText(Id(), msg.text);
    else
        FrameSend(Id(), msg);
}

void CtlList::Draw(const FrameMsgDraw & draw) {
    const u32 columnCount = static_cast<u32>(m_columnWidths.size());
    for (const auto & [row, rect] : GetVisibleRows()) {
        const Rect2f rowRect = {rect.x0, rect.y0, CellRect(rect, columnCount - 1).x1, rect.y1};
        if (row == m_selection && draw.Has(FRAME_LAYER_FACE))
            FrameContentRequest(Id(), CTLLIST_PART_SELECTION, rowRect, FRAME_LAYER_FACE);
        // While it draws a cell, the owner may remove rows or destroy the list.
        for (u32 column = 0; column < columnCount && !IsDestroyed() && row < RowCount(); ++column)
            DrawCell(row, column, CellRect(rect, column), draw);
        if (IsDestroyed()) return;
    }
}
