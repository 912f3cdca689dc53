// Parties that look for others, by what they look for. Those that one deals with already stand first.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "net/gamelib/gmchat.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/consttext.h"
#include "qv/lang/lang.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/partysearch/psart.h"
#include "qv/ui/game/partysearch/pssearch.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"

static u32 AsksOf(u32 listing) {  // 1 they, 2 we
    return (PartyCliSearchRequestedUs(listing) ? 1 : 0) | (PartyCliSearchWeRequested(listing) ? 2 : 0);
}
static bool IsForeign(const PartyListing & listing) {
    return PtSearchFiltersLanguage() && !AsksOf(listing.id) &&
           !PrefGetFlag(PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES) &&
           listing.language != MissionCliGetDistrictLanguage();
}

// --- what is said of one

// How many they are, and whether all of us would fit: green, just so, too many.
static const CodedChar * MembersText(const PartyListing & listing, bool isLong) {
    constexpr TextId TEXTS[3][3] = {{TextId{52271}, TextId{57787}, TextId{57788}},
                                    {TextId{52272}, TextId{57789}, TextId{57790}},
                                    {TextId{52273}, TextId{57791}, TextId{57792}}};
    const u32 most = PtGetMaxPartySize(), together = PtGetPartySize(0) + listing.size;
    const bool isOwn = listing.id == PartyCliGetOwnSearchId();
    const u32 row = isOwn || together < most ? 0 : together == most ? 1 : 2;
    return TextEncode(TEXTS[row][!listing.henchmen ? 0
                                 : isLong          ? 1
                                                   : 2],
                      {{TEXT_NUM1, listing.size}, {TEXT_NUM2, most}, {TEXT_NUM3, listing.henchmen}});
}
static const CodedChar * DistrictText(const PartyListing & listing, bool isLong) {
    constexpr TextId HERE{52270}, HERE_LANGUAGE{57762}, THERE{52269}, THERE_LANGUAGE{57761};
    const bool hasLanguages = GcGetTerritory() == TERRITORY_EUROPE;
    const bool isHere = listing.id != PartyCliGetOwnSearchId() &&
                        listing.district == static_cast<u32>(MissionCliGetDistrict()) &&
                        listing.language == MissionCliGetDistrictLanguage();
    const TextId language =
        isLong ? LangGetNameTextId(listing.language) : LangGetShortNameTextId(listing.language);
    return TextEncode(isHere         ? (hasLanguages ? HERE_LANGUAGE : HERE)
                      : hasLanguages ? THERE_LANGUAGE
                                     : THERE,
                      {{TEXT_CODED1, TextEncode(language)}, {TEXT_NUM1, listing.district}});
}
// What others wrote is shown as they wrote it, but for what the player does not want to read.
static const CodedChar * DescriptionText(const PartyListing & listing) {
    constexpr TextId HARD{64056}, HARD_AS_WE{64057}, HARD_OWN{64898};
    decltype(listing.description) text;
    std::copy(std::begin(listing.description), std::end(listing.description), text);
    ChatFilterApply(text, PrefGetChatFilter());
    const CodedChar * const written = *text ? GmEscapeMarkup(text) : nullptr;
    if (!(listing.flags & PARTY_LISTING_HARD)) return written;
    const TextId mark = listing.id == PartyCliGetOwnSearchId() ? HARD_OWN
                        : PartyCliGetModeFlag()                ? HARD_AS_WE
                                                               : HARD;
    return TextEncode(mark, {{TEXT_CODED1, written ? written : TextEncode(TEXT_EMPTY)}});
}
static const CodedChar * LeaderText(const PartyListing & listing) {
    return PtMemberLine(GmAgentProfessionText(listing.primary, listing.secondary, listing.level),
                        GmEscapeMarkup(listing.leader));
}

namespace {

class CListingTip final : public GmDockPanel {  // createParam: const u32 *
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

private:
    enum ChildCode : u32 {
        CHILD_LEADER,
        CHILD_ASKS,
        CHILD_MEMBERS,
        CHILD_DISTRICT,
        CHILD_DESCRIPTION,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_listing = *param.As<u32>();
        Listen(UiEvents<ListingChanged, ListingRequestedUs, ListingWeRequested, ListingRequestsCleared,
                        OwnListingChanged>(),
               &CListingTip::Show);
        Show();
    }
    void Show() {
        constexpr TextId ASKS[] = {TEXT_EMPTY, TextId{57770}, TextId{57771}, TextId{57772}};
        constexpr TextId MEMBERS{57778}, DISTRICT{57776}, DESCRIPTION{57775};
        const PartyListing * const listing = PartyCliGetSearchParty(m_listing);
        if (!listing) return;
        const u32 asks = AsksOf(m_listing);
        ShowLine(CHILD_LEADER, LeaderText(*listing));
        FrameSetTextStyle(Child(CHILD_LEADER), CONST_STYLE_HEADER_2);
        ShowLine(CHILD_ASKS,
                 asks ? TextEncode(ASKS[asks], {{TEXT_CODED1, GmEscapeMarkup(listing->leader)}}) : nullptr);
        ShowLine(CHILD_MEMBERS, TextEncode(MEMBERS, {{TEXT_CODED1, MembersText(*listing, true)}}));
        ShowLine(CHILD_DISTRICT, TextEncode(DISTRICT, {{TEXT_CODED1, DistrictText(*listing, true)}}));
        const CodedChar * const what = DescriptionText(*listing);
        ShowLine(CHILD_DESCRIPTION, what ? TextEncode(DESCRIPTION, {{TEXT_CODED1, what}}) : nullptr);
    }
    void ShowLine(u32 child, const CodedChar * text) {  // null: there is none
        if (!Child(child)) FrameCreate(Id(), FRAME_STYLE_SIZED, child, CtlTextMlProc);
        FrameShow(Child(child), text != nullptr);
        CtlTextMlSetCodedText(Child(child), text);
    }
    void Place(GmDockLayout & place) override {
        for (const u32 child : {CHILD_LEADER, CHILD_ASKS}) place.Add(Child(child), GM_DOCK_TOP_LEFT);
        place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        for (const u32 child : {CHILD_MEMBERS, CHILD_DISTRICT, CHILD_DESCRIPTION})
            place.Add(Child(child), GM_DOCK_TOP_LEFT);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDEST = 400;
        msg.limit.x = WIDEST;
        GmDockPanel::OnMeasure(msg);
    }

    u32 m_listing = 0;
};

// --- the columns, from the left: the children of the heads, and of each row

enum Column : u32 {
    COLUMN_LEADER,
    COLUMN_MEMBERS,
    COLUMN_DISTRICT,
    COLUMN_DESCRIPTION,
    COLUMNS,
};

// How many and where stand in the middle of their columns. What for has the rest.
void PlaceColumns(FrameId row, const Coord2f & size) {
    constexpr f32 WIDTHS[COLUMNS] = {186, 64, 60, 0}, ASKS = 42, GAP = 2, END = 4;
    f32 x = ASKS;
    for (u32 column = 0; column < COLUMNS; ++column) {
        const FrameId cell = FrameGetChild(row, column);
        const bool isLast = column == COLUMN_DESCRIPTION,
                   isCentred = column == COLUMN_MEMBERS || column == COLUMN_DISTRICT;
        const f32 room = isLast ? std::max(size.x - x - END, 1.0f) : WIDTHS[column];
        const Coord2f own = FrameCalcSize(cell, {room, 0});
        const f32 width = isCentred ? std::clamp(own.x, 1.0f, room) : room;
        FrameSetRect(cell, {x + (room - width) / 2, (size.y - own.y) / 2}, {width, own.y});
        x += room + GAP;
    }
}

// --- a row: who asks whom, the leader, how many, where, and what for

class CListing final : public GmRow {  // createParam: const u32 *
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    void Show() {
        const PartyListing * const listing = PartyCliGetSearchParty(m_listing);
        if (!listing) return;
        CtlTextMlSetCodedText(Child(COLUMN_LEADER), LeaderText(*listing));
        CtlTextMlSetCodedText(Child(COLUMN_MEMBERS), MembersText(*listing, false));
        CtlTextMlSetCodedText(Child(COLUMN_DISTRICT), DistrictText(*listing, false));
        CtlTextMlSetCodedText(Child(COLUMN_DESCRIPTION), DescriptionText(*listing));
        ShowColors();
        FrameContentClear(Id());
    }

private:
    static constexpr u32 LINE = FRAME_STYLE_RELAYOUT_PARENT | CTLTEXTML_STYLE_SINGLE_LINE;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        m_listing = *param.As<u32>();
        for (u32 column = 0; column < COLUMNS; ++column)
            FrameIgnoreMouse(FrameCreate(Id(), LINE, column, CtlTextMlProc));
        FrameSetTip(Id(), 0, UiCtlInstanceProc<CListingTip>, &m_listing, sizeof m_listing);
        Show();
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, 24}; }
    void OnSize(const FrameMsgSize & msg) override { PlaceColumns(Id(), msg.size); }
    void OnMoved(const FrameMsgMoved &) override { GmTipPlaceBeside(Id()); }
    void OnSelected(bool) override { ShowColors(); }
    void ShowColors() {
        constexpr u32 COLORS[2][2] = {{UI_OFF_WHITE, UI_CREAM}, {UI_GREY, 0xFFB4B4B4}};
        const u32 color = COLORS[m_listing == PartyCliGetOwnSearchId()][IsSelected()];
        for (u32 column = 0; column < COLUMNS; ++column) CtlTextMlSetColor(Child(column), color);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 WIDTH = 32, HEIGHT = 16, LEFT = 4;
        const u32 asks = AsksOf(m_listing);
        const f32 y = (draw.size.y - HEIGHT) / 2;
        if (asks && draw.Has(FRAME_LAYER_IMAGE))
            s_art.Draw(Id(), {LEFT, y, LEFT + WIDTH, y + HEIGHT}, asks - 1, FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_art{PS_ART_REQUESTS};

    u32 m_listing = 0;
};

// --- the names of the columns

class CHeads final : public UiCtlInstance {
    static constexpr u32 CHILD_LINE = COLUMNS;

    void OnCreate(FrameParam) override {
        constexpr TextId NAMES[COLUMNS] = {TextId{47766}, TextId{47767}, TextId{47768}, TextId{47769}};
        for (u32 column = 0; column < COLUMNS; ++column)
            FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE,
                                          column, CtlTextProc, TextEncode(NAMES[column])),
                              CONST_STYLE_LABEL);
        FrameCreate(Id(), 0, CHILD_LINE, UiCtlSeparatorProc);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 AIR = 6;
        msg.size = {msg.limit.x, FrameGetFontHeight(Id()) + AIR};
    }
    void OnSize(const FrameMsgSize & msg) override {
        PlaceColumns(Id(), msg.size);
        FrameSetRect(Child(CHILD_LINE), {0, 0},
                     {msg.size.x, FrameCalcSize(Child(CHILD_LINE), {msg.size.x, 0}).y});
    }
};

// --- the order

u32 ListingOf(FrameId row) { return FrameGetChildId(row); }

bool SortListings(FrameId a, FrameId b) {  // both ask, we, they, nobody; then by age
    constexpr u32 RANK[] = {3, 2, 1, 0};
    const PartyListing *const one = PartyCliGetSearchParty(ListingOf(a)), *const other =
                                                                              PartyCliGetSearchParty(
                                                                                  ListingOf(b));
    if (!one || !other) return false;
    const u32 rank = RANK[AsksOf(one->id)], otherRank = RANK[AsksOf(other->id)];
    return rank != otherRank ? rank > otherRank : one->order > other->order;
}
bool SortCategories(FrameId a, FrameId b) {
    return PtSearchCategoryIndex(FrameGetChildId(a)) > PtSearchCategoryIndex(FrameGetChildId(b));
}

// --- the page

class CParties final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_HEAD,
        CHILD_LIST,
    };
    static constexpr PrefFlag PREFS[PT_SEARCH_CATEGORIES] = {
        PREF_FLAG_PARTY_SEARCH_CLOSED0, PREF_FLAG_PARTY_SEARCH_CLOSED1, PREF_FLAG_PARTY_SEARCH_CLOSED2,
        PREF_FLAG_PARTY_SEARCH_CLOSED3, PREF_FLAG_PARTY_SEARCH_CLOSED4};

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_HEAD, UiCtlInstanceProc<CHeads>);
        constexpr CtlFrameListSortProc SORT = SortCategories;
        FrameCreate(Id(), 0, CHILD_LIST, GmGroupListProc, &SORT);
        HandleChild(CHILD_LIST, &CParties::OnSelected);
        HandleChild(CHILD_LIST, &CParties::OnActed);
        HandleChild(CHILD_LIST, &CParties::OnOpened);
        Handle<PsGetSelection>(&CParties::TellSelection);
        Listen<ListingAdded>(&CParties::OnAdded);
        Listen<ListingRemoved>(&CParties::OnRemoved);
        Listen<ListingChanged>(&CParties::OnChanged);
        Listen<ListingRequestedUs>(&CParties::OnAsks<ListingRequestedUs>);
        Listen<ListingWeRequested>(&CParties::OnAsks<ListingWeRequested>);
        Listen<ListingRequestsCleared>(&CParties::OnAsks<ListingRequestsCleared>);
        Listen<OwnListingChanged>(&CParties::OnOwn);
        Listen<PartyModeChanged>(&CParties::RefreshAll);
        Listen<DistrictChanged>(&CParties::RefreshAll);
        Listen<ChatFilterChanged>(&CParties::RefreshAll);
        Listen(PT_SIZE_EVENTS, &CParties::RefreshAll);
        Listen<PrefMsgFlag>(&CParties::OnPref);
        u32 cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor)) Add(*listing);
        ShowNames();
        SelectFirst();
    }
    void SelectFirst() {  // by the categories' codes, whatever their order
        const FrameId list = Child(CHILD_LIST);
        for (u32 category = 0; category < PT_SEARCH_CATEGORIES; ++category) {
            const FrameId group = GmGroupListGetGroup(list, category);
            if (!group) continue;
            const u32 first = CtlFrameListGetShownItem(GmGroupGetList(group), CTLFRAMELIST_FIRST).code;
            if (first) return GmGroupListSelect(list, first);
        }
    }
    void Add(const PartyListing & listing) {
        const u32 id = listing.id, category = listing.category;
        const GmGroup group = {TextEncode(PtSearchCategoryText(category)), !PrefGetFlag(PREFS[category]),
                               SortListings};
        GmGroupListAddItem(Child(CHILD_LIST), {category, group}, id, UiCtlInstanceProc<CListing>, &id);
        Filter(listing);
    }
    void Filter(const PartyListing & listing) {
        GmGroupListShowItem(Child(CHILD_LIST), listing.id, !IsForeign(listing));
    }
    void ShowNames() {  // of all groups: each walks over all listings
        for (u32 i = 0; i < PT_SEARCH_CATEGORIES; ++i) ShowName(PtSearchCategoryAt(i));
    }
    // With how many there are, and how many of them are seen.
    const CodedChar * CategoryName(u32 category) const {
        constexpr TextId TEXT_ALL{57884}, TEXT_SOME{57885};
        u32 total = 0, shown = 0, cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor))
            if (listing->category == category) ++total, shown += !IsForeign(*listing);
        const CodedChar * const name = TextEncode(PtSearchCategoryText(category));
        return shown < total
                   ? TextEncode(TEXT_SOME, {{TEXT_CODED1, name}, {TEXT_NUM1, shown}, {TEXT_NUM2, total}})
                   : TextEncode(TEXT_ALL, {{TEXT_CODED1, name}, {TEXT_NUM1, total}});
    }
    void ShowName(u32 category) {
        if (const FrameId group = GmGroupListGetGroup(Child(CHILD_LIST), category))
            GmGroupSetName(group, CategoryName(category));
    }

    void OnAdded(const ListingAdded & added) {
        Add(*added.listing);
        ShowName(added.listing->category);
        if (GmGroupListGetSelection(Child(CHILD_LIST))) return;
        SelectFirst();  // as for who opens the window later
        TellChosen();
    }
    void TellChosen() { Notify(ListSelected{GmGroupListGetSelection(Child(CHILD_LIST))}); }
    void OnRemoved(const ListingRemoved & removed) {
        const u32 category = GmGroupListGetItemGroup(Child(CHILD_LIST), removed.listing);
        GmGroupListRemoveItem(Child(CHILD_LIST), removed.listing);
        if (!IsDestroyed()) ShowName(category);
    }
    void OnChanged(const ListingChanged & changed) {
        const PartyListing listing = *changed.listing;
        if (changed.changed & PARTY_LISTING_CHANGED_CATEGORY) {
            const bool wasSelected = GmGroupListGetSelection(Child(CHILD_LIST)) == listing.id;
            OnRemoved({listing.id});
            if (IsDestroyed()) return;
            Add(listing);
            ShowName(listing.category);
            if (!wasSelected) return;
            GmGroupListSelect(Child(CHILD_LIST), listing.id);
            return TellChosen();
        }
        Tell(listing.id);
    }
    template <class Event>
    void OnAsks(const Event & event) {
        const PartyListing * const listing = PartyCliGetSearchParty(event.listing);
        if (!listing) return;
        Tell(event.listing);
        GmGroupListResortItem(Child(CHILD_LIST), event.listing);
        Filter(*listing);
        ShowName(listing->category);
    }
    void Tell(u32 listing) {
        if (const FrameId row = GmGroupListGetItem(Child(CHILD_LIST), listing)) CtlCall(row, &CListing::Show);
    }
    void OnOwn() {  // who asked the previous one asks no more
        u32 cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor)) {
            GmGroupListResortItem(Child(CHILD_LIST), listing->id);
            Filter(*listing);
        }
        ShowNames();
        RefreshAll();
    }
    void RefreshAll() {
        GmGroupListForEach(
            Child(CHILD_LIST), [](u32, u32, FrameId row, void *) { CtlCall(row, &CListing::Show); }, nullptr);
    }
    void OnPref(const PrefMsgFlag & changed) {
        if (changed.pref != PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES) return;
        u32 cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor)) Filter(*listing);
        ShowNames();
    }

    void TellSelection(PsGetSelection & ask) { ask.selection = GmGroupListGetSelection(Child(CHILD_LIST)); }
    void OnSelected(const ListSelected & selected) { Notify(selected); }
    void OnActed(const ListActivated & acted) { Notify(acted); }
    void OnOpened(const ListGroupOpened & opened) {
        if (VERIFY(opened.group < PT_SEARCH_CATEGORIES)) PrefSetFlag(PREFS[opened.group], !opened.isOpen);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 LIST_RIM = 6;  // rows begin behind it
        const f32 head = FrameCalcSize(Child(CHILD_HEAD), msg.size).y;
        FrameSetRect(Child(CHILD_HEAD), {LIST_RIM, msg.size.y - head},
                     {std::max(msg.size.x - LIST_RIM, 1.0f), head});
        FrameSetRect(Child(CHILD_LIST), {0, 0}, {msg.size.x, std::max(msg.size.y - head, 1.0f)});
    }
};

}  // namespace

void PsPartiesProc(const FrameMsg & msg) { UiCtlInstanceProc<CParties>(msg); }
