// The candidates: a page of them in a row or one below the other, and what turns the pages.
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

constexpr u32 PAGE_MAX = 10;

enum Child : u32 {
    CHILD_NEXT,
    CHILD_BACK,
    CHILD_ENTRIES,
    CHILD_SCROLL = CHILD_ENTRIES + PAGE_MAX + 1,
    CHILD_PAGE,
};

class CtlImeCand : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);
    void Set(const ImeCandidateList & list);

private:
    struct List {  // as the input method gave it, but within its bounds
        bool isVertical = false;
        u32 total = 0;
        u32 first = 0;
        u32 pageSize = 1;
        u32 shown = 0;
        i32 selected = -1;
    };
    struct Turner {  // what stands at the right, with what is free at its left
        u32 child;
        f32 gap;
    };
    using Turners = std::array<Turner, 4>;

    CtlImeCandMsgParts AskParts() const;
    static Turners GetTurners(const CtlImeCandMsgParts & parts);

    void OnCreated();
    void ShowEntries(u32 firstNumber, const char16_t * strings, const char16_t * end);
    void ShowTurners();
    void SelectEntry(i32 entry);
    void OnNotify(const FrameNotifyMsg & notify);
    void TurnTo(i32 first) const;
    void Place(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit) const;
    FrameId Part(u32 child) const { return FrameGetChild(Id(), child); }

    List m_list;
    i32 m_entry = -1;  // that is selected
};

}  // namespace

CtlImeCandMsgParts CtlImeCand::AskParts() const {
    return FrameQuery(Id(), CtlImeCandMsgParts{CtlImeCandNextBtnProc, CtlImeCandBackBtnProc,
                                               CtlImeCandEntryProc, CtlScrollProc, CtlTextProc});
}

CtlImeCand::Turners CtlImeCand::GetTurners(const CtlImeCandMsgParts & parts) {
    return {{{CHILD_PAGE, parts.pageGap},
             {CHILD_NEXT, 0},
             {CHILD_BACK, parts.backGap},
             {CHILD_SCROLL, parts.scrollGap}}};
}

void CtlImeCand::OnCreated() {
    constexpr u32 ENTRY = CTLTEXTSELECTABLE_STYLE_SINGLE_LINE | FRAME_STYLE_RELAYOUT_PARENT |
                          FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_HIDDEN;
    constexpr u32 PAGE = CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_BOTTOM | FRAME_STYLE_HIDDEN;
    const CtlImeCandMsgParts parts = AskParts();
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_HIDDEN, CHILD_NEXT, parts.next);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_HIDDEN, CHILD_BACK, parts.back);
    for (u32 i = 0; i < PAGE_MAX; ++i) FrameCreate(Id(), ENTRY, CHILD_ENTRIES + i, parts.entry);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_SCROLL, parts.scroll);
    FrameCreate(Id(), PAGE, CHILD_PAGE, parts.page);
}

// --- the list -----------------------------------------------------------------------------------------

void CtlImeCand::Set(const ImeCandidateList & list) {
    const auto * strings = reinterpret_cast<const char16_t *>(&list + 1);
    m_list.isVertical = list.isVertical;
    m_list.total = std::min(list.total, u32{INT32_MAX});
    m_list.first = std::min(list.first, m_list.total);
    m_list.pageSize = std::clamp(list.pageSize, 1u, PAGE_MAX);
    m_list.shown = std::min(list.strings, m_list.pageSize);
    m_list.selected = std::clamp(list.selected, -1, static_cast<i32>(m_list.total) - 1);
    SelectEntry(-1);
    ShowEntries(list.layout, strings, strings + list.bytes / sizeof(char16_t));
    ShowTurners();
    const i32 entry = m_list.selected - static_cast<i32>(m_list.first);
    if (m_list.selected >= 0 && entry >= 0 && entry < static_cast<i32>(m_list.shown)) SelectEntry(entry);
    FrameRelayout(Id());
}

void CtlImeCand::SelectEntry(i32 entry) {
    if (m_entry >= 0) CtlTextSelectableDeselect(Part(CHILD_ENTRIES + static_cast<u32>(m_entry)));
    m_entry = entry;
    if (m_entry >= 0) CtlTextSelectableSelect(Part(CHILD_ENTRIES + static_cast<u32>(m_entry)));
}

void CtlImeCand::ShowEntries(u32 firstNumber, const char16_t * strings, const char16_t * end) {
    const CtlImeCandMsgParts parts = AskParts();
    const f32 width = m_list.isVertical ? parts.columnNumber : parts.rowNumber;
    for (u32 i = 0; i < PAGE_MAX; ++i) {
        const FrameId entry = Part(CHILD_ENTRIES + i);
        FrameShow(entry, i < m_list.pageSize);
        if (i >= m_list.pageSize) continue;
        const char16_t * text = i < m_list.shown ? StrNextInBlock(&strings, end) : nullptr;
        FrameEnable(entry, text);
        CtlTextSelectableSetSelectable(entry, m_list.selected >= 0);
        CtlTextSelectableSetNumber(entry, {static_cast<i32>((firstNumber + i) % PAGE_MAX), width});
        CtlTextSelectableSetText(entry, text ? text : u"");
    }
}

void CtlImeCand::ShowTurners() {
    constexpr u32 CHARS = 32;
    const bool isSelected = m_list.selected >= 0;
    const u32 pages = (m_list.total + m_list.pageSize - 1) / m_list.pageSize;
    FrameShow(Part(CHILD_NEXT), isSelected && !m_list.isVertical);
    FrameShow(Part(CHILD_BACK), isSelected && !m_list.isVertical);
    FrameShow(Part(CHILD_SCROLL), isSelected && m_list.isVertical);
    FrameShow(Part(CHILD_PAGE), !m_list.isVertical);
    FrameEnable(Part(CHILD_NEXT), m_list.first + m_list.shown < m_list.total);
    FrameEnable(Part(CHILD_BACK), m_list.first != 0);
    CtlScrollSetRange(Part(CHILD_SCROLL), {0, std::max(static_cast<i32>(m_list.total) - 1, 0)});
    CtlScrollSetPage(Part(CHILD_SCROLL), m_list.pageSize);
    CtlScrollSetPos(Part(CHILD_SCROLL), static_cast<i32>(m_list.first));
    char16_t page[CHARS];
    if (isSelected)
        StrPrintf(page, CHARS, u"%u/%u", static_cast<u32>(m_list.selected) + 1, m_list.total);
    else
        StrPrintf(page, CHARS, u"%u/%u", m_list.first / m_list.pageSize + 1, pages);
    CtlTextSetText(Part(CHILD_PAGE), page);
}

// --- what the player does -------------------------------------------------------------------------------

void CtlImeCand::TurnTo(i32 first) const {
    const FrameId scroll = Part(CHILD_SCROLL);
    CtlScrollSetPos(scroll, first);
    GrDeviceImeCommand(nullptr, GR_IME_SELECT_PAGE, 0, static_cast<u32>(CtlScrollGetPos(scroll)));
}

void CtlImeCand::OnNotify(const FrameNotifyMsg & notify) {
    const i32 first = static_cast<i32>(m_list.first), page = static_cast<i32>(m_list.pageSize) - 1;
    if (notify.Is<ItemActivated>()) {
        const u32 entry = notify.childCode - CHILD_ENTRIES;
        GrDeviceImeCommand(nullptr, GR_IME_SELECT_CANDIDATE, 0, m_list.first + entry);
        GrDeviceImeCommand(nullptr, GR_IME_CLOSE_CANDIDATES, 0, 0);
    }
    if (notify.Is<BtnClicked>()) notify.childCode == CHILD_NEXT ? OsSendPageDown() : OsSendPageUp();
    if (const auto * step = notify.As<ScrollStepped>()) TurnTo(first + step->lines + step->pages * page);
    if (const auto * moved = notify.As<ScrollMoved>()) TurnTo(moved->pos);
}

// --- places -------------------------------------------------------------------------------------------

void CtlImeCand::Place(const Coord2f & size) {
    f32 right = size.x;
    for (const auto & [child, gap] : GetTurners(AskParts())) {
        if (!FrameIsShown(Part(child))) continue;
        const f32 width = FrameCalcSize(Part(child), {right, size.y}).x;
        right = std::max(0.0f, right - width);
        FrameSetRect(Part(child), {right, 0}, {width, size.y});
        right = std::max(0.0f, right - gap);
    }
    f32 left = 0, top = size.y;
    for (u32 i = 0; i < m_list.pageSize; ++i) {
        const FrameId entry = Part(CHILD_ENTRIES + i);
        const Coord2f wanted = FrameCalcSize(entry, {right, 0});
        if (m_list.isVertical) {
            top = std::max(0.0f, top - wanted.y);
            FrameSetRect(entry, {0, top}, {right, wanted.y});
        } else {
            FrameSetRect(entry, {left, 0}, {wanted.x, size.y});
            left = std::min(right, left + wanted.x);
        }
    }
}

Coord2f CtlImeCand::Measure(const Coord2f & limit) const {
    const CtlImeCandMsgParts parts = AskParts();
    Coord2f size = {m_list.isVertical ? parts.minWidth : 0, 0};
    for (u32 i = 0; i < m_list.pageSize; ++i) {
        const Coord2f entry = FrameCalcSize(Part(CHILD_ENTRIES + i), {limit.x, 0});
        if (m_list.isVertical)
            size = {std::max(size.x, entry.x), size.y + entry.y};
        else
            size = {size.x + entry.x, std::max(size.y, entry.y)};
    }
    for (const auto & [child, gap] : GetTurners(parts)) {
        if (FrameIsShown(Part(child))) size.x += gap + FrameCalcSize(Part(child), {limit.x, size.y}).x;
    }
    return size;
}

// --- messages -----------------------------------------------------------------------------------------

void CtlImeCand::OnMessage(const FrameMsg & msg) {
    constexpr u32 GROUND = 0x80000000;
    switch (msg.id) {
    case FrameMsgCreated::ID: OnCreated(); break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(Id(), msg.Data<FrameMsgDraw>().outer, GROUND, FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgSize::ID: Place(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgChildNotify::ID: OnNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case CtlImeCandMsgParts::ID: return;
    }
    FrameCallBaseProc(msg);
}

void CtlImeCandProc(const FrameMsg & msg) { CtlInstanceProc<CtlImeCand>(msg); }
void CtlImeCandSet(FrameId window, const ImeCandidateList & list) { CtlCall(window, &CtlImeCand::Set, list); }

// --- its children -------------------------------------------------------------------------------------

static void OnBtn(const FrameMsg & msg, const char16_t * caption) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc;
        return;
    }
    if (msg.id == FrameMsgCreated::ID) CtlBtnSetText(msg.frame, caption);
    FrameCallBaseProc(msg);
}
void CtlImeCandNextBtnProc(const FrameMsg & msg) { OnBtn(msg, u">"); }
void CtlImeCandBackBtnProc(const FrameMsg & msg) { OnBtn(msg, u"<"); }

void CtlImeCandEntryProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextSelectableProc;
        return;
    }
    if (msg.id == CtlTextSelectableMsgNumber::ID && msg.Is<CtlTextSelectableMsgNumber>()) {
        FrameText & text = msg.Data<CtlTextSelectableMsgNumber>().text;
        text.layout = text.layout | FRAME_TEXT_CENTRE;
    }
    FrameCallBaseProc(msg);
}
