// A tree view whose items are loaded when their parent is expanded.
#include "base/os/dialog/dlgcontrol.h"
#include "base/rtl/str.h"
#include <string>

struct DialogTreeItem {
    DialogTreeItem * parent;
    u32 level;
    uptr value;
    std::u16string text;
    bool hasChildren;
    bool isLoaded;
    bool isExpanded;
};

uptr DialogTreeGetValue(const DialogTreeItem * item) { return item->value; }

namespace {

constexpr i32 ROW_HEIGHT = 20;
constexpr i32 INDENT = 16;
constexpr i32 ARROW_LEFT = 6;     // of a top-level item
constexpr i32 FOLDER_WIDTH = 20;  // with the gap before the text
constexpr i32 BORDER = 2;

class CTree final : public CDialogControl {
public:
    using CDialogControl::CDialogControl;

    void Paint(const OsBitmap & bitmap, const State & state) override;
    bool OnKey(u32 key, u32 modifiers) override;
    void OnChar(char16_t character) override;
    void OnMouse(DialogMouse action, Coord2i point, u32 modifiers) override;
    void OnWheel(i32 lines) override { m_scrollBar.ScrollTo(i64{m_scrollBar.firstLine} - lines); }

    DialogTreeItem * Add(DialogTreeItem * parent, const char16_t * text, uptr value, bool hasChildren);
    void SetExpanded(DialogTreeItem * item, bool isExpanded);
    void Select(DialogTreeItem * item);

private:
    void UpdateRows();
    void SelectRow(i64 row);
    i64 GetRow(const DialogTreeItem * item) const;
    void PaintRow(const OsBitmap & bitmap, const DialogTreeItem & item, i32 y, const State & state) const;

    // All items in display order, including those in collapsed parents.
    std::vector<std::unique_ptr<DialogTreeItem>> m_items;
    std::vector<DialogTreeItem *> m_rows;  // the visible items
    DialogTreeItem * m_selected = nullptr;
    ScrollBar m_scrollBar;
};

// Inserts after the parent's existing children and their descendants, so children keep the order in which they were
// added.
DialogTreeItem * CTree::Add(DialogTreeItem * parent, const char16_t * text, uptr value, bool hasChildren) {
    const u32 level = parent ? parent->level + 1 : 0;
    auto position = m_items.begin();
    while (parent && position->get() != parent) ++position;
    if (parent) ++position;
    while (position != m_items.end() && (*position)->level >= level) ++position;
    auto * newItem = new DialogTreeItem{.parent = parent,
                                        .level = level,
                                        .value = value,
                                        .text = text,
                                        .hasChildren = hasChildren,
                                        .isLoaded = false,
                                        .isExpanded = false};
    m_items.emplace(position, newItem);
    UpdateRows();
    return newItem;
}

void CTree::UpdateRows() {
    m_rows.clear();
    u32 maxVisibleLevel = 0;  // items with a higher level have a collapsed ancestor
    for (const auto & item : m_items) {
        if (item->level > maxVisibleLevel) continue;
        m_rows.push_back(item.get());
        maxVisibleLevel = item->level + item->isExpanded;
    }
    m_scrollBar.lineCount = static_cast<u32>(m_rows.size());
    m_scrollBar.visibleLines = static_cast<u32>(std::max(1, (m_rect.Height() - 2 * BORDER) / ROW_HEIGHT));
    m_scrollBar.ScrollTo(m_scrollBar.firstLine);
}

void CTree::SetExpanded(DialogTreeItem * item, bool isExpanded) {
    if (!item->hasChildren || item->isExpanded == isExpanded) return;
    if (isExpanded && !item->isLoaded) {
        item->isLoaded = true;
        const usize previousCount = m_items.size();
        NotifyDialog(DialogReport::EXPANDED, item);
        item->hasChildren = m_items.size() > previousCount;
    }
    item->isExpanded = isExpanded && item->hasChildren;
    // A collapsed item is selected instead of its descendant.
    for (const DialogTreeItem * ancestor = m_selected; ancestor && !isExpanded; ancestor = ancestor->parent)
        if (ancestor->parent == item) Select(item);
    UpdateRows();
}

i64 CTree::GetRow(const DialogTreeItem * item) const {
    return std::find(m_rows.begin(), m_rows.end(), item) - m_rows.begin();
}

void CTree::Select(DialogTreeItem * item) {
    if (m_selected == item) return;
    m_selected = item;
    const i64 row = GetRow(item);
    if (row < i64{m_scrollBar.lineCount}) m_scrollBar.ScrollIntoView(static_cast<u32>(row));
    NotifyDialog(DialogReport::SELECTED, item);
}

void CTree::SelectRow(i64 row) {
    if (!m_rows.empty())
        Select(m_rows[static_cast<u32>(std::clamp(row, i64{0}, i64{m_scrollBar.lineCount} - 1))]);
}

bool CTree::OnKey(u32 key, u32 modifiers) {
    if (modifiers & (DIALOG_CTRL | DIALOG_ALT)) return false;
    if (!m_selected) {
        const bool isMove = key >= OS_KEY_END && key <= OS_KEY_UP;
        if (isMove) SelectRow(0);
        return isMove;
    }
    const i64 row = GetRow(m_selected), page = m_scrollBar.visibleLines;
    switch (key) {
    case OS_KEY_UP: SelectRow(row - 1); return true;
    case OS_KEY_DOWN: SelectRow(row + 1); return true;
    case OS_KEY_PAGE_UP: SelectRow(row - page); return true;
    case OS_KEY_PAGE_DOWN: SelectRow(row + page); return true;
    case OS_KEY_HOME: SelectRow(0); return true;
    case OS_KEY_END: SelectRow(m_scrollBar.lineCount); return true;
    case OS_KEY_RIGHT:
        if (m_selected->isExpanded)
            SelectRow(row + 1);
        else
            SetExpanded(m_selected, true);
        return true;
    case OS_KEY_LEFT:
        if (m_selected->isExpanded)
            SetExpanded(m_selected, false);
        else if (m_selected->parent)
            Select(m_selected->parent);
        return true;
    default: return false;
    }
}

// Typing a letter selects the next item that begins with it.
void CTree::OnChar(char16_t character) {
    const i64 count = m_scrollBar.lineCount, row = GetRow(m_selected);
    for (i64 i = 1; i <= count; ++i) {
        DialogTreeItem * item = m_rows[static_cast<u32>((row + i) % count)];
        if (CharToLower(item->text[0]) == CharToLower(character)) return Select(item);
    }
}

void CTree::OnMouse(DialogMouse action, Coord2i point, u32) {
    if (m_scrollBar.OnMouse(action, point, m_rect)) return;
    if (action == DialogMouse::DRAG || action == DialogMouse::UP || point.y < m_rect.top + BORDER) return;
    const u32 row = m_scrollBar.firstLine + static_cast<u32>(point.y - m_rect.top - BORDER) / ROW_HEIGHT;
    if (row >= m_scrollBar.lineCount) return;
    DialogTreeItem * item = m_rows[row];
    const i32 arrowX = m_rect.left + ARROW_LEFT - 2 + static_cast<i32>(item->level) * INDENT;
    const bool isOnArrow = item->hasChildren && point.x >= arrowX && point.x < arrowX + INDENT;
    if (!isOnArrow) Select(item);
    if (isOnArrow || action == DialogMouse::DOUBLE_CLICK) SetExpanded(item, !item->isExpanded);
}

void PaintFolder(const OsBitmap & bitmap, i32 x, i32 y, bool isOpen) {
    constexpr u32 BACK_COLOR = 0xD9A53A, FRONT_COLOR = 0xF4CB69, FRONT_COLOR_OPEN = 0xFADD94;
    // An icon of 15 x 12 pixels: the tab, the back and the front of the folder.
    OsDrawFill(bitmap, {x, y, x + 6, y + 3}, BACK_COLOR);
    OsDrawFill(bitmap, {x, y + 2, x + 15, y + 12}, BACK_COLOR);
    OsDrawFill(bitmap, {x + 1, y + (isOpen ? 5 : 4), x + 15, y + 12},
               isOpen ? FRONT_COLOR_OPEN : FRONT_COLOR);
}

void CTree::PaintRow(const OsBitmap & bitmap, const DialogTreeItem & item, i32 y, const State & state) const {
    constexpr u32 ARROW_COLOR = 0x6A6A6A;
    if (&item == m_selected)
        OsDrawFill(bitmap, {m_rect.left + BORDER, y, m_rect.right - BORDER, y + ROW_HEIGHT},
                   state.isFocused ? style::SELECTION : style::ACCENT_LIGHT);
    const i32 x = m_rect.left + ARROW_LEFT + static_cast<i32>(item.level) * INDENT,
              top = y + (ROW_HEIGHT - style::LINE_HEIGHT) / 2;
    if (item.hasChildren)
        OsDrawText(bitmap, style::FONT, x, top, item.isExpanded ? u"\u25BE" : u"\u25B8", 1, ARROW_COLOR);
    PaintFolder(bitmap, x + INDENT, y + 4, &item == m_selected);
    OsDrawText(bitmap, style::FONT, x + INDENT + FOLDER_WIDTH, top, item.text.c_str(),
               static_cast<u32>(item.text.size()), style::TEXT);
}

void CTree::Paint(const OsBitmap & bitmap, const State & state) {
    DrawField(bitmap, m_rect, state.isFocused);
    OsBitmap rowsBitmap = bitmap;
    rowsBitmap.clip = RectIntersect(bitmap.clip, RectInset(m_rect, BORDER));
    const u32 end = std::min(m_scrollBar.firstLine + m_scrollBar.visibleLines + 1, m_scrollBar.lineCount);
    for (u32 i = m_scrollBar.firstLine; i < end; ++i)
        PaintRow(rowsBitmap, *m_rows[i],
                 m_rect.top + BORDER + static_cast<i32>(i - m_scrollBar.firstLine) * ROW_HEIGHT, state);
    m_scrollBar.Paint(bitmap, m_rect);
}

}  // namespace

std::unique_ptr<CDialogControl> DialogCreateTree(OsDialog * dialog, const DialogControl & desc,
                                                 const HostRect & rect) {
    return std::make_unique<CTree>(dialog, desc, rect);
}

DialogTreeItem * DialogTreeAdd(CDialogControl * tree, DialogTreeItem * parent, const char16_t * text,
                               uptr value, bool hasChildren) {
    return static_cast<CTree *>(tree)->Add(parent, text, value, hasChildren);
}
void DialogTreeExpand(CDialogControl * tree, DialogTreeItem * item) {
    static_cast<CTree *>(tree)->SetExpanded(item, true);
}
void DialogTreeSelect(CDialogControl * tree, DialogTreeItem * item) {
    static_cast<CTree *>(tree)->Select(item);
}
