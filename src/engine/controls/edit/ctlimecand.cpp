// The candidates window: a horizontal or vertical list of candidates, and controls to change the page.
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/edit/ctlime.h"
#include "engine/gr/core/grdev.h"
#include <algorithm>
#include <array>

namespace {

// Frames for this many entries are created once in OnCreated. SetList limits the page size to it,
// so an entry index below pageSize has a frame behind it.
constexpr u32 MAX_PAGE_SIZE = 10;
constexpr u32 FIRST_LIST = 0;  // input methods can have several candidate lists

// Entries take the codes from CHILD_ENTRIES on, one per row: row 0 is 2 and row 9 is 11. OnNotify
// subtracts CHILD_ENTRIES to get back to the row, so the entry codes must stay contiguous.
enum Child : u32 {
    CHILD_NEXT,
    CHILD_BACK,
    CHILD_ENTRIES,
    CHILD_SCROLL = CHILD_ENTRIES + MAX_PAGE_SIZE + 1,
    CHILD_PAGE,
};

class CtlImeCand : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);
    void SetList(const ImeCandidateList & list);

private:
    static constexpr i32 NO_ENTRY = -1;
    // The defaults describe an empty list with a page size of 1, because layout and measuring can
    // run before the first SetList and the page size is also used as a divisor.
    struct List {  // from the input method, with all values clamped
        bool isVertical = false;
        u32 totalCount = 0;
        u32 firstIndex = 0;
        u32 pageSize = 1;
        u32 entryCount = 0;
        // Counts from the start of the whole list, not of the page; -1 if the input method reports
        // no selection.
        i32 selectedIndex = -1;
    };
    struct PageControl {  // at the right side; gap: space to its left
        u32 child;
        f32 gap;
    };
    using PageControls = std::array<PageControl, 4>;

    CtlImeCandMsgParts QueryParts() const;
    // Shared by LayOutChildren and Measure, so that both reserve the same space.
    static PageControls GetPageControls(const CtlImeCandMsgParts & parts);

    void OnCreated();
    void UpdateEntries(u32 firstNumber, const char16_t * texts, const char16_t * end);
    void UpdatePageControls();
    void SelectEntry(i32 entry);
    void OnNotify(const FrameNotifyMsg & notify);
    void RequestPage(i32 firstIndex) const;
    void LayOutChildren(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit) const;
    FrameId GetChild(u32 child) const { return FrameGetChild(Id(), child); }

    List m_list;
    // Row on the current page, unlike m_list.selectedIndex. It remembers which frame has to be
    // deselected.
    i32 m_selectedEntry = NO_ENTRY;
};

}  // namespace

// Sends the default classes and sizes to the window itself, where a skin can replace them. If none
// does, OnMessage returns without touching them and the defaults come back. The classes are only
// used in OnCreated; the sizes are queried again for each update, layout and measurement.
CtlImeCandMsgParts CtlImeCand::QueryParts() const {
    return FrameQuery(Id(), CtlImeCandMsgParts{CtlImeCandNextBtnProc, CtlImeCandBackBtnProc,
                                               CtlImeCandEntryProc, CtlScrollProc, CtlTextProc});
}

CtlImeCand::PageControls CtlImeCand::GetPageControls(const CtlImeCandMsgParts & parts) {
    // The order runs from the right edge to the left. A horizontal list therefore ends in back,
    // next and page number, with next directly beside back because its gap is 0.
    return {{{CHILD_PAGE, parts.pageGap},
             {CHILD_NEXT, 0},
             {CHILD_BACK, parts.backGap},
             {CHILD_SCROLL, parts.scrollGap}}};
}

// Creates all children hidden. SetList later only shows, hides and fills them, so changing the
// page neither creates nor destroys a frame.
void CtlImeCand::OnCreated() {
    constexpr u32 ENTRY_STYLES = CTLTEXTSELECTABLE_STYLE_SINGLE_LINE | FRAME_STYLE_RELAYOUT_PARENT |
                                 FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_HIDDEN;
    constexpr u32 PAGE_STYLES = CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_BOTTOM | FRAME_STYLE_HIDDEN;
    const CtlImeCandMsgParts parts = QueryParts();
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_HIDDEN, CHILD_NEXT, parts.next);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_HIDDEN, CHILD_BACK, parts.back);
    for (u32 i = 0; i < MAX_PAGE_SIZE; ++i) FrameCreate(Id(), ENTRY_STYLES, CHILD_ENTRIES + i, parts.entry);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_SCROLL, parts.scroll);
    FrameCreate(Id(), PAGE_STYLES, CHILD_PAGE, parts.page);
}

// --- the list -----------------------------------------------------------------------------------------

void CtlImeCand::SetList(const ImeCandidateList & list) {
    // The header and its texts must lie in one contiguous block. The field bytes is the size of
    // the texts alone and sets the end that the search for strings is given.
    const auto * texts = reinterpret_cast<const char16_t *>(&list + 1);  // they follow the header
    m_list.isVertical = list.isVertical;
    // Positions are later converted to i32 for the scroll bar and for the selected row, so the
    // count has to fit into one.
    m_list.totalCount = std::min(list.total, u32{INT32_MAX});
    m_list.firstIndex = std::min(list.first, m_list.totalCount);
    // At least 1, because UpdatePageControls divides by it, and at most the number of entry
    // frames: 0 becomes 1 and 15 becomes 10.
    m_list.pageSize = std::clamp(list.pageSize, 1u, MAX_PAGE_SIZE);
    m_list.entryCount = std::min(list.strings, m_list.pageSize);  // number of texts
    // For an empty list the upper limit is also -1, so each value the input method gives becomes
    // "no selection".
    m_list.selectedIndex = std::clamp(list.selected, -1, static_cast<i32>(m_list.totalCount) - 1);
    // Takes the highlight off the old row first. If the new page does not contain the selected
    // candidate, no row is selected again below, and the old one would otherwise stay highlighted.
    SelectEntry(NO_ENTRY);
    // The layout also tells whether the numbers of the entries begin with 0 or 1.
    UpdateEntries(list.layout, texts, texts + list.bytes / sizeof(char16_t));
    UpdatePageControls();
    // Converts the list index to a row: with a first index of 10, candidate 12 is row 2. If the
    // page begins at 20, the result is -8 and no row is selected.
    const i32 entry = m_list.selectedIndex - static_cast<i32>(m_list.firstIndex);
    if (m_list.selectedIndex >= 0 && entry >= 0 && entry < static_cast<i32>(m_list.entryCount))
        SelectEntry(entry);
    FrameRelayout(Id());
}

// Moves the highlight from the previous row to this one. NO_ENTRY only removes it.
void CtlImeCand::SelectEntry(i32 entry) {
    if (m_selectedEntry >= 0)
        CtlTextSelectableDeselect(GetChild(CHILD_ENTRIES + static_cast<u32>(m_selectedEntry)));
    m_selectedEntry = entry;
    if (m_selectedEntry >= 0)
        CtlTextSelectableSelect(GetChild(CHILD_ENTRIES + static_cast<u32>(m_selectedEntry)));
}

// Fills the rows of the page from the text block. Rows past the page size are hidden; rows of the
// page without a text stay visible, but disabled and empty, and still take part in the layout.
void CtlImeCand::UpdateEntries(u32 firstNumber, const char16_t * texts, const char16_t * end) {
    const CtlImeCandMsgParts parts = QueryParts();
    const f32 width = m_list.isVertical ? parts.columnNumberWidth : parts.rowNumberWidth;
    for (u32 i = 0; i < MAX_PAGE_SIZE; ++i) {
        const FrameId entry = GetChild(CHILD_ENTRIES + i);
        FrameShow(entry, i < m_list.pageSize);
        if (i >= m_list.pageSize) continue;
        // Advances texts to the following string with each call, so it must run once per row and
        // in order. It returns null when the block holds no further string, which leaves the row
        // empty even if the header promised more.
        const char16_t * text = i < m_list.entryCount ? StrNextInBlock(&texts, end) : nullptr;
        FrameEnable(entry, text);
        CtlTextSelectableSetSelectable(entry, m_list.selectedIndex >= 0);
        // Keeps the number to one digit. If counting begins with 1, the rows are labelled 1 to 9
        // and the tenth gets 10 % 10 = 0.
        CtlTextSelectableSetNumber(entry, {static_cast<i32>((firstNumber + i) % MAX_PAGE_SIZE), width});
        CtlTextSelectableSetText(entry, text ? text : u"");
    }
}

// Horizontal lists have buttons and a page number, vertical ones a scroll bar. Buttons and scroll
// bar only appear while a candidate is selected.
void CtlImeCand::UpdatePageControls() {
    constexpr u32 MAX_CHARS = 32;
    const bool hasSelection = m_list.selectedIndex >= 0;
    // Rounded up: 23 candidates with 9 per page give (23 + 8) / 9 = 3 pages. The sum cannot
    // overflow, because the total was limited to INT32_MAX.
    const u32 pageCount = (m_list.totalCount + m_list.pageSize - 1) / m_list.pageSize;
    FrameShow(GetChild(CHILD_NEXT), hasSelection && !m_list.isVertical);
    FrameShow(GetChild(CHILD_BACK), hasSelection && !m_list.isVertical);
    FrameShow(GetChild(CHILD_SCROLL), hasSelection && m_list.isVertical);
    FrameShow(GetChild(CHILD_PAGE), !m_list.isVertical);
    FrameEnable(GetChild(CHILD_NEXT), m_list.firstIndex + m_list.entryCount < m_list.totalCount);
    FrameEnable(GetChild(CHILD_BACK), m_list.firstIndex != 0);
    // Positions count candidates, not pages, so the last one is the total minus 1. The outer
    // maximum keeps the range at {0, 0} for an empty list.
    CtlScrollSetRange(GetChild(CHILD_SCROLL), {0, std::max(static_cast<i32>(m_list.totalCount) - 1, 0)});
    CtlScrollSetPage(GetChild(CHILD_SCROLL), m_list.pageSize);
    CtlScrollSetPos(GetChild(CHILD_SCROLL), static_cast<i32>(m_list.firstIndex));
    char16_t pageText[MAX_CHARS];
    // With a selection the text tells the candidate's position among all, e.g. "19/23" for index
    // 18. Without one it tells the page: a first index of 18 with 9 per page gives "3/3".
    if (hasSelection)
        StrPrintf(pageText, MAX_CHARS, u"%u/%u", static_cast<u32>(m_list.selectedIndex) + 1,
                  m_list.totalCount);
    else
        StrPrintf(pageText, MAX_CHARS, u"%u/%u", m_list.firstIndex / m_list.pageSize + 1, pageCount);
    CtlTextSetText(GetChild(CHILD_PAGE), pageText);
}

// --- input ----------------------------------------------------------------------------------------------

void CtlImeCand::RequestPage(i32 firstIndex) const {
    const FrameId scroll = GetChild(CHILD_SCROLL);
    // The requested index can lie outside of the list, e.g. 3 - 9 = -6 when paging up near the
    // start. The position is therefore read back from the scroll bar, which knows the range, and
    // that value is sent.
    CtlScrollSetPos(scroll, firstIndex);
    GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_SELECT_PAGE, FIRST_LIST,
                       static_cast<u32>(CtlScrollGetPos(scroll)));
}

void CtlImeCand::OnNotify(const FrameNotifyMsg & notify) {
    // A page step is one less than the page, so that one candidate of the old page stays visible:
    // from 20 with 10 per page, the next page begins at 29.
    const i32 first = static_cast<i32>(m_list.firstIndex), pageStep = static_cast<i32>(m_list.pageSize) - 1;
    if (notify.Is<ItemActivated>()) {
        // The child code gives the row, and the first index makes it a list index: code 4 is row
        // 2, which is candidate 12 on a page that begins at 10.
        const u32 entry = notify.childCode - CHILD_ENTRIES;
        GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_SELECT_CANDIDATE, FIRST_LIST, m_list.firstIndex + entry);
        GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_CLOSE_CANDIDATES);
    }
    // The buttons compute no index. They act like the Page Down and Page Up keys, and the input
    // method turns the page itself.
    if (notify.Is<BtnClicked>()) notify.childCode == CHILD_NEXT ? OsSendPageDown() : OsSendPageUp();
    if (const auto * step = notify.As<ScrollStepped>())
        RequestPage(first + step->lines + step->pages * pageStep);
    if (const auto * moved = notify.As<ScrollMoved>()) RequestPage(moved->pos);
}

// --- layout -------------------------------------------------------------------------------------------

void CtlImeCand::LayOutChildren(const Coord2f & size) {
    f32 right = size.x;
    for (const auto & [child, gap] : GetPageControls(QueryParts())) {
        if (!FrameIsShown(GetChild(child))) continue;
        const f32 width = FrameCalcSize(GetChild(child), {right, size.y}).x;
        right = std::max(0.0f, right - width);
        FrameSetRect(GetChild(child), {right, 0}, {width, size.y});
        right = std::max(0.0f, right - gap);
    }
    // The y axis points upwards, so a vertical list starts at size.y and subtracts each row's
    // height to have the first candidate at the top.
    f32 left = 0, top = size.y;
    for (u32 i = 0; i < m_list.pageSize; ++i) {
        const FrameId entry = GetChild(CHILD_ENTRIES + i);
        const Coord2f entrySize = FrameCalcSize(entry, {.x = right});
        if (m_list.isVertical) {
            top = std::max(0.0f, top - entrySize.y);
            FrameSetRect(entry, {0, top}, {right, entrySize.y});
        } else {
            FrameSetRect(entry, {left, 0}, {entrySize.x, size.y});
            left = std::min(right, left + entrySize.x);
        }
    }
}

// Mirrors LayOutChildren: rows add up their heights in a vertical list and their widths in a
// horizontal one. Three rows of 80 x 16 with a scroll bar of 12 and no gap give 92 x 48. A change
// to one of the two methods needs the same change in the other.
Coord2f CtlImeCand::Measure(const Coord2f & limit) const {
    const CtlImeCandMsgParts parts = QueryParts();
    Coord2f size = {m_list.isVertical ? parts.minWidth : 0, 0};
    for (u32 i = 0; i < m_list.pageSize; ++i) {
        const Coord2f entry = FrameCalcSize(GetChild(CHILD_ENTRIES + i), {.x = limit.x});
        if (m_list.isVertical)
            size = {std::max(size.x, entry.x), size.y + entry.y};
        else
            size = {size.x + entry.x, std::max(size.y, entry.y)};
    }
    // Measured after the entries, because the controls are given the height that the entries need.
    for (const auto & [child, gap] : GetPageControls(parts)) {
        if (FrameIsShown(GetChild(child)))
            size.x += gap + FrameCalcSize(GetChild(child), {limit.x, size.y}).x;
    }
    return size;
}

// --- messages -----------------------------------------------------------------------------------------

void CtlImeCand::OnMessage(const FrameMsg & msg) {
    constexpr u32 BACKGROUND_COLOR = 0x80000000;
    switch (msg.id) {
    case FrameMsgCreated::ID: OnCreated(); break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(Id(), msg.Data<FrameMsgDraw>().outerRect, BACKGROUND_COLOR,
                                 FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgSize::ID: LayOutChildren(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgChildNotify::ID: OnNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    // Answers the query of QueryParts with the defaults it already contains.
    case CtlImeCandMsgParts::ID: return;
    }
    FrameCallBaseProc(msg);
}

void CtlImeCandProc(const FrameMsg & msg) { CtlInstanceProc<CtlImeCand>(msg); }
void CtlImeCandSet(FrameId window, const ImeCandidateList & list) {
    CtlCall(window, &CtlImeCand::SetList, list);
}

// --- child classes ------------------------------------------------------------------------------------

static void HandleBtnMessage(const FrameMsg & msg, const char16_t * caption) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc;
        return;
    }
    if (msg.id == FrameMsgCreated::ID) CtlBtnSetText(msg.frame, caption);
    FrameCallBaseProc(msg);
}
void CtlImeCandNextBtnProc(const FrameMsg & msg) { HandleBtnMessage(msg, u">"); }
void CtlImeCandBackBtnProc(const FrameMsg & msg) { HandleBtnMessage(msg, u"<"); }

void CtlImeCandEntryProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextSelectableProc;
        return;
    }
    // Message numbers repeat between controls: both messages in ctlime.h have the number 71. The
    // type is therefore checked as well before the data is used.
    if (msg.id == CtlTextSelectableMsgNumber::ID && msg.Is<CtlTextSelectableMsgNumber>()) {
        FrameText & text = msg.Data<CtlTextSelectableMsgNumber>().text;
        // Only the layout of the number is changed. The base class draws it, so the message must
        // still be passed on afterwards.
        text.layout = text.layout | FRAME_TEXT_CENTRE;
    }
    FrameCallBaseProc(msg);
}
