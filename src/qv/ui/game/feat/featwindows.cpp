// The board of feats: who was best at something, in three lists. Who had others with him says so in a tip.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlpage.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclifeat.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/feat/featart.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <vector>

namespace {

constexpr struct {
    TextId tab, header;
} LISTS[FEAT_LISTS] = {
    {TextId{31715}, TextId{32232}}, {TextId{31843}, TextId{32233}}, {TextId{58890}, TextId{58891}}};

// What each board is about, and where that happens.
constexpr u32 BOARD_TEXTS[FEAT_BOARDS] = {100298, 27470, 27471, 27472, 27473, 27474, 27475,
                                          27476,  27477, 27478, 27479, 27480, 27481};

struct FeatPlace {  // on a board; createParam of an entry and of its tip
    u32 board, list, rank;
};
const FeatEntry * EntryOf(const FeatPlace & place) {
    return MissionCliFeatGetEntry(place.board, place.list, place.rank);
}

const CodedChar * RankText(u32 rank) {
    constexpr TextId TEXT_RANK{27505};
    return TextEncode(TEXT_RANK, {{TEXT_NUM1, rank + 1}});
}
const CodedChar * Literal(const std::u16string & text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}});
}

// --- the tip: the medal, and who was there

class CFeatTip final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }
    static void OnClassInit() { s_medals.Open(); }
    static void OnClassShutdown() { s_medals.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_LINE,
        CHILD_MAP,
        CHILD_OTHERS,                                          // from here on
        CHILD_BULLETS = CHILD_OTHERS + MAX_FEAT_PARTICIPANTS,  // before each of them but the first
    };
    static constexpr Coord2f MEDAL = {64, 96};
    static constexpr f32 GAP = 4, WIDTH = 224;
    static inline UiArtList s_medals{FEAT_ART_MEDALS};

    void OnCreate(FrameParam param) override;
    void AddLine(u32 code, const CodedChar * text, u32 textStyle) {
        const FrameId line =
            FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE, code, CtlTextProc, text);
        FrameSetTextStyle(line, textStyle);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr u32 OTHERS = 3;
        const Rect2f rect = {0, draw.size.y - MEDAL.y, MEDAL.x, draw.size.y};
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_medals.Draw(Id(), rect, std::min(m_rank, OTHERS), FRAME_LAYER_IMAGE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 width = std::max(WIDTH, FrameCalcSize(Child(CHILD_MAP), {0, 0}).x);
        msg.size = {MEDAL.x + GAP + width, std::max(MEDAL.y, Place(width, 0, false))};
    }
    void OnSize(const FrameMsgSize & msg) override { Place(msg.size.x - MEDAL.x - GAP, msg.size.y, true); }
    f32 Place(f32 width, f32 top, bool isMoved);

    u32 m_rank = 0;
    u32 m_others = 0;
};

void CFeatTip::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LINE{34034};
    if (!VERIFY(param.Is<FeatPlace>())) return;
    const FeatPlace & place = *param.As<FeatPlace>();
    const FeatEntry * const entry = EntryOf(place);
    if (!entry) return;
    m_rank = place.rank;
    AddLine(CHILD_MAP, TextEncode(ConstMissionGet(MissionCliGetMapId()).nameText), CONST_STYLE_HEADER_2);
    AddLine(CHILD_LINE,
            TextEncode(TEXT_LINE, {{TEXT_CODED1, TextEncode(LISTS[place.list].tab)},
                                   {TEXT_CODED2, RankText(place.rank)},
                                   {TEXT_NUM1, entry->score}}),
            CONST_STYLE_HEADER_1);
    for (const std::u16string & other : entry->others) {
        if (m_others)
            UiCtlBulletSetDone(FrameCreate(Id(), 0, CHILD_BULLETS + m_others, UiCtlBulletProc), false);
        AddLine(CHILD_OTHERS + m_others++, Literal(other), CONST_STYLE_BODY);
    }
}

// The map, the line, and the names one after the other, as many in a row as fit. Gives the height.
f32 CFeatTip::Place(f32 width, f32 top, bool isMoved) {
    constexpr f32 BETWEEN = 2, APART = 14, BULLET = 10;
    const f32 begin = top, left = MEDAL.x + GAP;
    f32 x = 0, row = 0;
    const auto put = [&](FrameId child, FrameId bullet = FRAME_NONE) {
        const Coord2f size = FrameCalcSize(child, {0, 0});
        if (x > 0 && x + size.x > width) {
            top -= row + BETWEEN;
            x = row = 0;
        }
        if (isMoved && bullet) {  // no row begins with one
            FrameShow(bullet, x > 0);
            FrameSetRect(bullet, {left + x - BULLET, top - (size.y + BULLET) / 2}, {BULLET, BULLET});
        }
        if (isMoved) FrameSetRect(child, {left + x, top - size.y}, size);
        x += size.x + APART;
        row = std::max(row, size.y);
    };
    for (const u32 code : {CHILD_MAP, CHILD_LINE}) {
        if (!Child(code)) continue;
        put(Child(code));
        top -= row + BETWEEN;
        x = row = 0;
    }
    top -= FrameGetFontHeight(Id());
    for (u32 i = 0; i < m_others; ++i) put(Child(CHILD_OTHERS + i), Child(CHILD_BULLETS + i));
    return begin - (top - row);
}

// --- an entry

class CFeatEntry final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_RANK,
        CHILD_SCORE,
        CHILD_NAME,
    };
    static constexpr u32 ICONS = 3;
    static constexpr f32 RANK_WIDTH = 44, SCORE_WIDTH = 90, GAP = 4;
    static inline UiArtList s_icons{FEAT_ART_ICONS};

    void OnCreate(FrameParam param) override;
    void AddText(u32 code, const CodedChar * text) {
        constexpr u32 STYLES = CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_CENTRE;
        const FrameId child = FrameCreate(Id(), STYLES, code, CtlTextProc, text);
        FrameSetTextStyle(child, !m_place.rank          ? CONST_STYLE_HEADER_2
                                 : m_place.rank < ICONS ? CONST_STYLE_HEADER_1
                                                        : CONST_STYLE_BODY);
        CtlTextSetColor(child, UI_OFF_WHITE);
        FrameIgnoreMouse(child);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {20, 4, 20, 4}; }
    void OnMoved(const FrameMsgMoved &) override { GmTipPlaceBeside(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 least = FrameTextStyleGetFontHeight(CONST_STYLE_BANNER_SUB);
        msg.size = {msg.limit.x, std::max(least, FrameCalcSize(Child(CHILD_NAME), {0, 0}).y)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 height = msg.size.y, name = RANK_WIDTH + SCORE_WIDTH + 2 * GAP;
        if (Child(CHILD_RANK)) FrameSetRect(Child(CHILD_RANK), {0, 0}, {RANK_WIDTH - GAP, height});
        FrameSetRect(Child(CHILD_SCORE), {RANK_WIDTH + GAP, 0}, {SCORE_WIDTH, height});
        FrameSetRect(Child(CHILD_NAME), {name, 0}, {std::max(msg.size.x - name, 1.0f), height});
    }

    FeatPlace m_place = {};
};

void CFeatEntry::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<FeatPlace>())) return;
    m_place = *param.As<FeatPlace>();
    const FeatEntry * const entry = EntryOf(m_place);
    if (!entry) return;
    if (m_place.rank >= ICONS) AddText(CHILD_RANK, RankText(m_place.rank));
    AddText(CHILD_SCORE, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, entry->score}}));
    AddText(CHILD_NAME, Literal(entry->name));
    if (!entry->others.empty()) FrameSetTip(Id(), 0, UiCtlInstanceProc<CFeatTip>, &m_place, sizeof m_place);
}

void CFeatEntry::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 BAND = 0x20FFFFFF;
    constexpr f32 FIRST = 32, OTHERS = 24;
    if (draw.Has(FRAME_LAYER_BACKGROUND) && !(m_place.rank & 1))
        FrameContentAddColor(Id(), draw.outer, BAND, FRAME_LAYER_BACKGROUND);
    if (!draw.Has(FRAME_LAYER_IMAGE) || m_place.rank >= ICONS) return;
    const f32 side = m_place.rank ? OTHERS : FIRST, x = (RANK_WIDTH - side) / 2, y = (draw.size.y - side) / 2;
    s_icons.Draw(Id(), {x, y, x + side, y + side}, m_place.rank, FRAME_LAYER_IMAGE);
}

// --- a list

class CFeatList final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    void Fill(u32 board) {
        std::vector<FeatEntry> entries;
        for (FeatPlace place = {board, m_list, 0}; const FeatEntry * entry = EntryOf(place); ++place.rank)
            entries.push_back(*entry);
        const bool isOther = CtlSetIfChanged(&m_board, board);
        if (!CtlSetIfChanged(&m_entries, entries) && !isOther) return;  // what is read on it stays
        CtlFrameListClear(Child(CHILD_ENTRIES));
        for (FeatPlace place = {board, m_list, 0}; EntryOf(place); ++place.rank)
            CtlFrameListAddItem(Child(CHILD_ENTRIES), 0, place.rank, UiCtlInstanceProc<CFeatEntry>, &place);
    }

private:
    enum ChildCode : u32 {
        CHILD_HEADER,
        CHILD_ENTRIES,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_list = *param.As<u32>();
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_HEADER,
                    UiCtlLabelProc, TextEncode(LISTS[m_list].header));
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ENTRIES, CtlFrameListProc);
    }
    void Place(GmDockLayout & place) override {
        place.Add(Child(CHILD_HEADER), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_ENTRIES), GM_DOCK_TOP_ROW);
    }

    u32 m_list = 0;
    u32 m_board = FEAT_BOARDS;
    std::vector<FeatEntry> m_entries;
};

// --- the board. While it is open, the shown list is asked for again and again

class CFeatBoard final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_LISTS,
    };

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_CENTRE, CHILD_TITLE, CtlTextProc);
        FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LISTS, UiCtlPageProc);
        for (u32 list = 0; list < FEAT_LISTS; ++list) {
            const CtlViewPage page = {0, UiCtlInstanceProc<CFeatList>, &list};
            CtlPageAddPage(Child(CHILD_LISTS), TextEncode(LISTS[list].tab), CTLVIEW_STYLE_SCROLL_RIGHT,
                           static_cast<i32>(list), UiCtlViewProc, &page);
        }
        HandleChild<PageSelected>(CHILD_LISTS, &CFeatBoard::Ask);
        Listen<FeatBoardOpened>(&CFeatBoard::OnBoard);
        Listen<FeatListReady>(&CFeatBoard::OnList);
    }
    void OnBoard(const FeatBoardOpened & opened) {
        if (!VERIFY(opened.board < FEAT_BOARDS)) return;
        m_board = opened.board;
        if (const CodedChar * name = CharCliAgentGetName(opened.agent)) FrameSetTitle(Id(), name);
        CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(TextId{BOARD_TEXTS[m_board]}));
        Ask();
    }
    void OnList(const FeatListReady & ready) {
        if (ready.board != m_board) return;
        const FrameId page = CtlPageGetPageFrame(Child(CHILD_LISTS), static_cast<i32>(ready.list));
        if (page) CtlCall(page, &CFeatList::Fill, m_board);
    }
    void OnTimer(const FrameMsgTimer &) override { Ask(); }
    void Ask() {
        constexpr f32 AGAIN = 30;
        const i32 list = CtlPageGetCurrent(Child(CHILD_LISTS));
        FrameSetTimer(Id(), 0, AGAIN);
        if (m_board < FEAT_BOARDS && list >= 0) MissionCliFeatRequest(m_board, static_cast<u32>(list));
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_LISTS), GM_DOCK_FILL);
    }

    u32 m_board = FEAT_BOARDS;
};

}  // namespace

void FeatBoardProc(const FrameMsg & msg) { UiCtlInstanceProc<CFeatBoard>(msg); }
