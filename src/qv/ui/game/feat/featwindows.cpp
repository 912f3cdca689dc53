// The feat board: the best players in three lists. Entries with several participants have a tip that names them.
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/feat/featart.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <vector>

namespace {

constexpr struct {
    TextId tab, header;
} LIST_TEXTS[FEAT_LISTS] = {
    {TextId{31715}, TextId{32232}}, {TextId{31843}, TextId{32233}}, {TextId{58890}, TextId{58891}}};

// Title of each board: the feat and its location.
constexpr u32 BOARD_TEXTS[FEAT_BOARDS] = {100298, 27470, 27471, 27472, 27473, 27474, 27475,
                                          27476,  27477, 27478, 27479, 27480, 27481};

// Names an entry by its place instead of by pointer, so each user looks it up anew. The rank
// counts from 0.
struct FeatEntryKey {  // createParam of an entry and of its tip
    u32 board, list, rank;
};
// Returns null if there is no entry of that rank. The loops in CFeatList::Refresh use this to find
// the end of a list.
const FeatEntry * FindEntry(const FeatEntryKey & entryKey) {
    return MissionCliFeatGetEntry(entryKey.board, entryKey.list, entryKey.rank);
}

// Players see ranks from 1, so rank 0 becomes 1.
const CodedChar * FormatRank(u32 rank) {
    constexpr TextId TEXT_RANK{27505};
    return TextEncode(TEXT_RANK, {{TEXT_NUM1, rank + 1}});
}
const CodedChar * EncodeLiteral(const std::u16string & text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}});
}

// --- tip: the medal and the other players

class CFeatTip final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }
    static void OnClassInit() { s_medals.Open(); }
    static void OnClassShutdown() { s_medals.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_RANK_AND_SCORE,
        CHILD_MAP,
        CHILD_OTHER_PLAYERS,  // MAX_FEAT_PARTICIPANTS codes
        // A bullet before each player except the first.
        CHILD_BULLETS = CHILD_OTHER_PLAYERS + MAX_FEAT_PARTICIPANTS,
    };
    static constexpr Coord2f MEDAL_SIZE = {64, 96};
    static constexpr f32 GAP = 4, WIDTH = 224;
    // Static, so all tips share one list, which is opened and closed with the class and not with
    // each tip.
    static inline UiArtList s_medals{FEAT_ART_MEDALS};

    void OnCreate(FrameParam param) override;
    void AddText(u32 code, const CodedChar * text, u32 textStyle) {
        const FrameId line =
            FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE, code, CtlTextProc, text);
        FrameSetTextStyle(line, textStyle);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        // The art has four cells. Ranks 0, 1 and 2 use the cell of their own number, and rank 7,
        // for example, is cut to 3, the cell for all others.
        constexpr u32 OTHER_RANKS_MEDAL = 3;
        // The y axis points up, so this is the top left corner: in a tip 120 high the medal spans
        // y 24 to 120.
        const Rect2f rect = {0, draw.size.y - MEDAL_SIZE.y, MEDAL_SIZE.x, draw.size.y};
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_medals.Draw(Id(), rect, std::min(m_rank, OTHER_RANKS_MEDAL), FRAME_LAYER_IMAGE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // The text column widens for a long map name, which therefore stays whole. Long lists of
        // players wrap at this width instead of widening the tip.
        const f32 width = std::max(WIDTH, FrameCalcSize(Child(CHILD_MAP)).x);
        msg.size = {MEDAL_SIZE.x + GAP + width,
                    std::max(MEDAL_SIZE.y, LayOutChildren(width, 0, FRAME_MEASURE))};
    }
    void OnSize(const FrameMsgSize & msg) override {
        // Takes off what OnMeasure added for the medal and the gap, so that the rows break at the
        // same places as when the height was measured.
        LayOutChildren(msg.size.x - MEDAL_SIZE.x - GAP, msg.size.y, FRAME_PLACE);
    }
    f32 LayOutChildren(f32 width, f32 top, FrameLayoutMode mode);

    u32 m_rank = 0;
    // Also the index of the next player's text and bullet while OnCreate adds them.
    u32 m_otherPlayerCount = 0;
};

void CFeatTip::OnCreate(FrameParam param) {
    constexpr TextId TEXT_RANK_AND_SCORE{34034};
    if (!VERIFY(param.Is<FeatEntryKey>())) return;
    const FeatEntryKey & entryKey = *param.As<FeatEntryKey>();
    // The key is resolved when the tip is created, not when its entry was, so the lookup can fail.
    // The tip then has no texts, and LayOutChildren skips the missing ones.
    const FeatEntry * const entry = FindEntry(entryKey);
    if (!entry) return;
    m_rank = entryKey.rank;
    AddText(CHILD_MAP, TextEncode(ConstMissionGet(MissionCliGetMapId()).nameText), CONST_STYLE_HEADER_2);
    AddText(CHILD_RANK_AND_SCORE,
            TextEncode(TEXT_RANK_AND_SCORE, {{TEXT_CODED1, TextEncode(LIST_TEXTS[entryKey.list].tab)},
                                             {TEXT_CODED2, FormatRank(entryKey.rank)},
                                             {TEXT_NUM1, entry->score}}),
            CONST_STYLE_HEADER_1);
    for (const std::u16string & otherPlayer : entry->otherPlayers) {
        // The bullet must be created before the count rises in the call below, so that both
        // children of a player get the same index. Player 0 has no bullet, and its code stays
        // unused.
        if (m_otherPlayerCount)
            UiCtlBulletSetDone(
                FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_BULLETS + m_otherPlayerCount, UiCtlBulletProc),
                false);  // a plain bullet
        AddText(CHILD_OTHER_PLAYERS + m_otherPlayerCount++, EncodeLiteral(otherPlayer), CONST_STYLE_BODY);
    }
}

// Layout: the map, the rank, then the other players in as few rows as possible. Returns the height.
f32 CFeatTip::LayOutChildren(f32 width, f32 top, FrameLayoutMode mode) {
    // Runs once to measure and once to place, with the same arithmetic for both. Only FRAME_PLACE
    // moves frames. The top falls as rows are added, so measuring can start from 0 and go
    // negative.
    constexpr f32 LINE_SPACING = 2, NAME_SPACING = 14, BULLET_SIZE = 10;
    const f32 initialTop = top, textX = MEDAL_SIZE.x + GAP;
    f32 x = 0, rowHeight = 0;
    const auto addToRow = [&](FrameId child, FrameId bullet = FRAME_NONE) {
        const Coord2f size = FrameCalcSize(child);
        // The test of x keeps a name wider than the whole column in the row it starts, without an
        // empty row before it. With width 224 and names of 100, the second starts at 114 and ends
        // at 214, and the third would start at 228, so it wraps.
        if (x > 0 && x + size.x > width) {
            top -= rowHeight + LINE_SPACING;
            x = rowHeight = 0;
        }
        // The bullet sits in the space before the name. Of the 14 units between two names it takes
        // the last 10, which leaves 4 after the previous name. It is centred on the height of the
        // name. Since a new width can move a name to another row, its visibility is set each time.
        if (mode == FRAME_PLACE && bullet) {  // not at the start of a row
            FrameShow(bullet, x > 0);
            FrameSetRect(bullet, {textX + x - BULLET_SIZE, top - (size.y + BULLET_SIZE) / 2},
                         {BULLET_SIZE, BULLET_SIZE});
        }
        if (mode == FRAME_PLACE) FrameSetRect(child, {textX + x, top - size.y}, size);
        x += size.x + NAME_SPACING;
        rowHeight = std::max(rowHeight, size.y);
    };
    for (const u32 code : {CHILD_MAP, CHILD_RANK_AND_SCORE}) {
        if (!Child(code)) continue;
        addToRow(Child(code));
        // Ends the row after each of these two texts, so they never share one, however short they
        // are.
        top -= rowHeight + LINE_SPACING;
        x = rowHeight = 0;
    }
    // An empty line separates the heading from the players.
    top -= FrameGetFontHeight(Id());
    for (u32 i = 0; i < m_otherPlayerCount; ++i)
        addToRow(Child(CHILD_OTHER_PLAYERS + i), Child(CHILD_BULLETS + i));
    // The last row has not been ended, so its height is still missing from top. With a start of 0,
    // top at -50 and a row of 16, the result is 66.
    return initialTop - (top - rowHeight);
}

// --- entry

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
    // Must not exceed the number of cells in FEAT_ART_ICONS, as the rank is used as the cell.
    // Ranks below this get no rank text, because the icon takes its place.
    static constexpr u32 RANKS_WITH_ICON = 3;
    static constexpr f32 RANK_WIDTH = 44, SCORE_WIDTH = 90, GAP = 4;
    static inline UiArtList s_icons{FEAT_ART_ICONS};

    void OnCreate(FrameParam param) override;
    void AddText(u32 code, const CodedChar * text) {
        constexpr u32 STYLES = CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_CENTRE;
        const FrameId child = FrameCreate(Id(), STYLES, code, CtlTextProc, text);
        // Reads the rank from m_entryKey, so OnCreate must set the key before it adds texts. There
        // are three steps: the first rank, the other ranks with an icon, and the rest.
        FrameSetTextStyle(child, !m_entryKey.rank                    ? CONST_STYLE_HEADER_2
                                 : m_entryKey.rank < RANKS_WITH_ICON ? CONST_STYLE_HEADER_1
                                                                     : CONST_STYLE_BODY);
        CtlTextSetColor(child, UI_OFF_WHITE);
        // The tip belongs to the entry, so the texts on top of it must not take the mouse.
        FrameIgnoreMouse(child);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {20, 4, 20, 4}; }
    // The tip is placed relative to the entry and has to follow when the entry moves.
    void OnMoved(const FrameMsgMoved &) override { GmTipPlaceBeside(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 minHeight = FrameTextStyleGetFontHeight(CONST_STYLE_BANNER_SUB);
        // Takes the whole width on offer. The minimum height keeps rows even where the text style
        // of the rank is small.
        msg.size = {msg.limit.x, std::max(minHeight, FrameCalcSize(Child(CHILD_NAME)).y)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        // The name starts at 44 + 90 + 8 = 142. The rank text is missing for ranks with an icon,
        // and the name keeps a width of at least 1 if the entry is narrower than that.
        const f32 height = msg.size.y, nameX = RANK_WIDTH + SCORE_WIDTH + 2 * GAP;
        if (Child(CHILD_RANK)) FrameSetRect(Child(CHILD_RANK), {0, 0}, {RANK_WIDTH - GAP, height});
        FrameSetRect(Child(CHILD_SCORE), {RANK_WIDTH + GAP, 0}, {SCORE_WIDTH, height});
        FrameSetRect(Child(CHILD_NAME), {nameX, 0}, {std::max(msg.size.x - nameX, 1.0f), height});
    }

    FeatEntryKey m_entryKey = {};
};

void CFeatEntry::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<FeatEntryKey>())) return;
    m_entryKey = *param.As<FeatEntryKey>();
    const FeatEntry * const entry = FindEntry(m_entryKey);
    if (!entry) return;
    if (m_entryKey.rank >= RANKS_WITH_ICON) AddText(CHILD_RANK, FormatRank(m_entryKey.rank));
    AddText(CHILD_SCORE, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, entry->score}}));
    AddText(CHILD_NAME, EncodeLiteral(entry->name));
    if (!entry->otherPlayers.empty())
        FrameSetTip(Id(), FRAME_STYLE_NONE, UiCtlInstanceProc<CFeatTip>, &m_entryKey, sizeof m_entryKey);
}

void CFeatEntry::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 STRIPE_COLOR = 0x20FFFFFF;
    constexpr f32 FIRST_ICON_SIZE = 32, ICON_SIZE = 24;
    // Every second entry is striped, starting with the first: ranks 0, 2, 4 and so on.
    if (draw.Has(FRAME_LAYER_BACKGROUND) && !(m_entryKey.rank & 1))
        FrameContentAddColor(Id(), draw.outerRect, STRIPE_COLOR, FRAME_LAYER_BACKGROUND);
    if (!draw.Has(FRAME_LAYER_IMAGE) || m_entryKey.rank >= RANKS_WITH_ICON) return;
    // Centres the icon in the rank column of 44: the first rank's icon of 32 starts at x 6, the
    // others of 24 at x 10.
    const f32 iconSize = m_entryKey.rank ? ICON_SIZE : FIRST_ICON_SIZE, x = (RANK_WIDTH - iconSize) / 2,
              y = (draw.size.y - iconSize) / 2;
    s_icons.Draw(Id(), {x, y, x + iconSize, y + iconSize}, m_entryKey.rank, FRAME_LAYER_IMAGE);
}

// --- list

class CFeatList final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    void Refresh(u32 board) {
        // Copies of the entries, not pointers, so that the next call can compare their contents
        // with the new ones.
        std::vector<FeatEntry> entries;
        for (FeatEntryKey entryKey = {.board = board, .list = m_list, .rank = 0};
             const FeatEntry * entry = FindEntry(entryKey); ++entryKey.rank)
            entries.push_back(*entry);
        // Has a statement of its own because the && below could skip it, which would leave m_board
        // at the old value. A new board forces a rebuild even if the entries are equal, as the
        // keys held by the rows name the board.
        const bool isOtherBoard = CtlSetIfChanged(&m_board, board);
        if (!CtlSetIfChanged(&m_entries, entries) && !isOtherBoard)
            return;  // keeps the list and its open tips
        CtlFrameListClear(Child(CHILD_ENTRIES));
        // The rank is also the code of the item. Each entry copies the key in its OnCreate, so the
        // loop variable can be handed over and then changed.
        for (FeatEntryKey entryKey = {.board = board, .list = m_list, .rank = 0}; FindEntry(entryKey);
             ++entryKey.rank)
            CtlFrameListAddItem(Child(CHILD_ENTRIES), FRAME_STYLE_NONE, entryKey.rank,
                                UiCtlInstanceProc<CFeatEntry>, &entryKey);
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
                    UiCtlLabelProc, TextEncode(LIST_TEXTS[m_list].header));
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ENTRIES, CtlFrameListProc);
    }
    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_HEADER), GM_DOCK_TOP_ROW);
        // A row of its own height instead of the remaining space, since the view around the page
        // does the scrolling.
        layout.Add(Child(CHILD_ENTRIES), GM_DOCK_TOP_ROW);
    }

    u32 m_list = 0;
    // FEAT_BOARDS is no valid board, so the first Refresh always counts as a change.
    u32 m_board = FEAT_BOARDS;
    std::vector<FeatEntry> m_entries;
};

// --- board. It requests the visible list periodically.

class CFeatBoard final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_LISTS,
    };

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_CENTRE, CHILD_TITLE, CtlTextProc);
        FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LISTS, UiCtlPageProc);
        // The list number is both the parameter of the page and its code, so RequestList and
        // OnListReady can convert between page and list with a cast.
        for (u32 list = 0; list < FEAT_LISTS; ++list) {
            const CtlViewPage page = {
                .styles = FRAME_STYLE_NONE, .proc = UiCtlInstanceProc<CFeatList>, .param = &list};
            CtlPageAddPage(Child(CHILD_LISTS), TextEncode(LIST_TEXTS[list].tab), CTLVIEW_STYLE_SCROLL_RIGHT,
                           static_cast<i32>(list), UiCtlViewProc, &page);
        }
        // A newly selected tab is requested at once instead of at the next timer tick.
        HandleChild<PageSelected>(CHILD_LISTS, &CFeatBoard::RequestList);
        Listen<FeatBoardOpened>(&CFeatBoard::OnBoardOpened);
        Listen<FeatListReady>(&CFeatBoard::OnListReady);
    }
    void OnBoardOpened(const FeatBoardOpened & opened) {
        if (!VERIFY(opened.board < FEAT_BOARDS)) return;
        // Must be set before RequestList, which asks for this board, and before the answer
        // arrives, as OnListReady compares with it.
        m_board = opened.board;
        if (const CodedChar * name = CharCliAgentGetName(opened.agent)) FrameSetTitle(Id(), name);
        CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(TextId{BOARD_TEXTS[m_board]}));
        RequestList();
    }
    void OnListReady(const FeatListReady & ready) {
        // Drops a late answer for a board that the player has since left. An answer for a list
        // that is not visible still updates its page.
        if (ready.board != m_board) return;
        const FrameId page = CtlPageGetPageFrame(Child(CHILD_LISTS), static_cast<i32>(ready.list));
        if (page) CtlCall(page, &CFeatList::Refresh, m_board);
    }
    void OnTimer(const FrameMsgTimer &) override { RequestList(); }
    void RequestList() {
        constexpr f32 REFRESH_SECONDS = 30;
        const i32 list = CtlPageGetCurrent(Child(CHILD_LISTS));
        constexpr u32 TIMER_REFRESH = 0;
        // Set on each call, even if nothing can be requested yet, so the refresh keeps going. A
        // tab change 20 seconds after the last request moves the next refresh to 30 seconds after
        // the change.
        FrameSetTimer(Id(), TIMER_REFRESH, REFRESH_SECONDS);
        // Before a board is opened m_board equals FEAT_BOARDS, and a negative list means that no
        // page is current. Nothing is requested in either case.
        if (m_board < FEAT_BOARDS && list >= 0) MissionCliFeatRequest(m_board, static_cast<u32>(list));
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_LISTS), GM_DOCK_FILL);
    }

    u32 m_board = FEAT_BOARDS;
};

}  // namespace

void FeatBoardProc(const FrameMsg & msg) { UiCtlInstanceProc<CFeatBoard>(msg); }
