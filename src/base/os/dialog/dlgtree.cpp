// A tree of names that is filled as it is opened.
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
    bool isOpen;
};

uptr DialogTreeGetValue(const DialogTreeItem * item) { return item->value; }

namespace {

constexpr i32 ROW = 20;
constexpr i32 INDENT = 16;

class CTree final : public CDialogControl {
public:
    using CDialogControl::CDialogControl;

    void Paint(const OsBitmap & picture, const State & state) override;
    bool OnKey(u32 key, u32 modifiers) override;
    void OnChar(char16_t character) override;
    void OnMouse(DialogMouse action, Coord2i at, u32 modifiers) override;
    void OnWheel(i32 lines) override { m_bar.ScrollTo(i64{m_bar.top} - lines); }

    DialogTreeItem * Add(DialogTreeItem * parent, const char16_t * text, uptr value, bool hasChildren);
    void SetOpen(DialogTreeItem * item, bool isOpen);
    void Select(DialogTreeItem * item);

private:
    void Layout();
    void SelectRow(i64 row);
    i64 RowOf(const DialogTreeItem * item) const;
    void PaintRow(const OsBitmap & picture, const DialogTreeItem & item, i32 y, const State & state) const;

    std::vector<std::unique_ptr<DialogTreeItem>> m_items;  // as they stand, closed ones too
    std::vector<DialogTreeItem *> m_rows;                  // those that can be seen
    DialogTreeItem * m_selected = nullptr;
    ScrollBar m_bar;
};

// Behind the parent and all that it holds already: children keep the order in which they come.
DialogTreeItem * CTree::Add(DialogTreeItem * parent, const char16_t * text, uptr value, bool hasChildren) {
    const u32 level = parent ? parent->level + 1 : 0;
    auto at = m_items.begin();
    while (parent && at->get() != parent) ++at;
    if (parent) ++at;
    while (at != m_items.end() && (*at)->level >= level) ++at;
    auto * added = new DialogTreeItem{parent, level, value, text, hasChildren, false, false};
    m_items.emplace(at, added);
    Layout();
    return added;
}

void CTree::Layout() {
    m_rows.clear();
    u32 shown = 0;  // deeper levels lie in a closed item
    for (const auto & item : m_items) {
        if (item->level > shown) continue;
        m_rows.push_back(item.get());
        shown = item->level + item->isOpen;
    }
    m_bar.total = static_cast<u32>(m_rows.size());
    m_bar.page = static_cast<u32>(std::max(1, (m_rect.Height() - 4) / ROW));
    m_bar.ScrollTo(m_bar.top);
}

void CTree::SetOpen(DialogTreeItem * item, bool isOpen) {
    if (!item->hasChildren || item->isOpen == isOpen) return;
    if (isOpen && !item->isLoaded) {
        item->isLoaded = true;
        const usize before = m_items.size();
        Report(DialogReport::EXPANDED, item);
        item->hasChildren = m_items.size() > before;
    }
    item->isOpen = isOpen && item->hasChildren;
    for (const DialogTreeItem * above = m_selected; above && !isOpen; above = above->parent)
        if (above->parent == item) Select(item);
    Layout();
}

i64 CTree::RowOf(const DialogTreeItem * item) const {
    return std::find(m_rows.begin(), m_rows.end(), item) - m_rows.begin();
}

void CTree::Select(DialogTreeItem * item) {
    if (m_selected == item) return;
    m_selected = item;
    const i64 row = RowOf(item);
    if (row < i64{m_bar.total}) m_bar.Show(static_cast<u32>(row));
    Report(DialogReport::SELECTED, item);
}

void CTree::SelectRow(i64 row) {
    if (!m_rows.empty()) Select(m_rows[static_cast<u32>(std::clamp(row, i64{0}, i64{m_bar.total} - 1))]);
}

bool CTree::OnKey(u32 key, u32 modifiers) {
    if (modifiers & (DIALOG_CTRL | DIALOG_ALT)) return false;
    if (!m_selected) {
        const bool isMove = key >= OS_KEY_END && key <= OS_KEY_UP;
        if (isMove) SelectRow(0);
        return isMove;
    }
    const i64 row = RowOf(m_selected), page = m_bar.page;
    switch (key) {
    case OS_KEY_UP: SelectRow(row - 1); return true;
    case OS_KEY_DOWN: SelectRow(row + 1); return true;
    case OS_KEY_PAGE_UP: SelectRow(row - page); return true;
    case OS_KEY_PAGE_DOWN: SelectRow(row + page); return true;
    case OS_KEY_HOME: SelectRow(0); return true;
    case OS_KEY_END: SelectRow(m_bar.total); return true;
    case OS_KEY_RIGHT:
        if (m_selected->isOpen)
            SelectRow(row + 1);
        else
            SetOpen(m_selected, true);
        return true;
    case OS_KEY_LEFT:
        if (m_selected->isOpen)
            SetOpen(m_selected, false);
        else if (m_selected->parent)
            Select(m_selected->parent);
        return true;
    default: return false;
    }
}

// A letter leads to the next name that begins with it.
void CTree::OnChar(char16_t character) {
    const i64 count = m_bar.total, row = RowOf(m_selected);
    for (i64 i = 1; i <= count; ++i) {
        DialogTreeItem * item = m_rows[static_cast<u32>((row + i) % count)];
        if (CharToLower(item->text[0]) == CharToLower(character)) return Select(item);
    }
}

void CTree::OnMouse(DialogMouse action, Coord2i at, u32) {
    if (m_bar.OnMouse(action, at, m_rect)) return;
    if (action == DialogMouse::DRAG || action == DialogMouse::UP || at.y < m_rect.top + 2) return;
    const u32 row = m_bar.top + static_cast<u32>(at.y - m_rect.top - 2) / ROW;
    if (row >= m_bar.total) return;
    DialogTreeItem * item = m_rows[row];
    const i32 arrow = m_rect.left + 4 + static_cast<i32>(item->level) * INDENT;
    const bool isArrow = item->hasChildren && at.x >= arrow && at.x < arrow + INDENT;
    if (!isArrow) Select(item);
    if (isArrow || action == DialogMouse::DOUBLE) SetOpen(item, !item->isOpen);
}

void PaintFolder(const OsBitmap & picture, i32 x, i32 y, bool isOpen) {
    constexpr u32 BACK = 0xD9A53A, FRONT = 0xF4CB69, FRONT_OPEN = 0xFADD94;
    OsDrawFill(picture, {x, y, x + 6, y + 3}, BACK);
    OsDrawFill(picture, {x, y + 2, x + 15, y + 12}, BACK);
    OsDrawFill(picture, {x + 1, y + (isOpen ? 5 : 4), x + 15, y + 12}, isOpen ? FRONT_OPEN : FRONT);
}

void CTree::PaintRow(const OsBitmap & picture, const DialogTreeItem & item, i32 y,
                     const State & state) const {
    constexpr u32 ARROW = 0x6A6A6A;
    if (&item == m_selected)
        OsDrawFill(picture, {m_rect.left + 2, y, m_rect.right - 2, y + ROW},
                   state.isFocused ? look::SELECTION : look::ACCENT_LIGHT);
    const i32 x = m_rect.left + 6 + static_cast<i32>(item.level) * INDENT, top = y + (ROW - look::LINE) / 2;
    if (item.hasChildren)
        OsDrawText(picture, look::FONT, x, top, item.isOpen ? u"\u25BE" : u"\u25B8", 1, ARROW);
    PaintFolder(picture, x + INDENT, y + 4, &item == m_selected);
    OsDrawText(picture, look::FONT, x + INDENT + 20, top, item.text.c_str(),
               static_cast<u32>(item.text.size()), look::TEXT);
}

void CTree::Paint(const OsBitmap & picture, const State & state) {
    DrawField(picture, m_rect, true, state.isFocused);
    OsBitmap rows = picture;
    rows.clip = RectIntersect(picture.clip, RectInset(m_rect, 2));
    const u32 end = std::min(m_bar.top + m_bar.page + 1, m_bar.total);
    for (u32 i = m_bar.top; i < end; ++i)
        PaintRow(rows, *m_rows[i], m_rect.top + 2 + static_cast<i32>(i - m_bar.top) * ROW, state);
    m_bar.Paint(picture, m_rect);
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
    static_cast<CTree *>(tree)->SetOpen(item, true);
}
void DialogTreeSelect(CDialogControl * tree, DialogTreeItem * item) {
    static_cast<CTree *>(tree)->Select(item);
}
