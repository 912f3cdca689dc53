// Parties that search for members, grouped by category. Those with pending requests are first.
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/partysearch/psart.h"
#include "qv/ui/game/partysearch/pssearch.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"

enum RequestFlags : u32 {
    REQUEST_RECEIVED = 1,
    REQUEST_SENT = 2,
};
static u32 GetRequestFlags(u32 listing) {  // RequestFlags
    return (PartyCliSearchRequestedUs(listing) ? REQUEST_RECEIVED : 0) |
           (PartyCliSearchWeRequested(listing) ? REQUEST_SENT : 0);
}
static bool IsHiddenByLanguage(const PartyListing & listing) {
    return PtSearchFiltersLanguage() && !GetRequestFlags(listing.id) &&
           !PrefGetFlag(PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES) &&
           listing.language != MissionCliGetDistrictLanguage();
}

// --- texts

enum TextVariant : bool {
    SHORT_TEXT,
    LONG_TEXT
};

// The number of members, in a colour for a party that both could form: with free places, full, or too large.
static const CodedChar * FormatMembers(const PartyListing & listing, TextVariant variant) {
    // [size of the combined party: below, equal to or above the maximum][no henchmen, long text, short text]
    constexpr TextId TEXTS[3][3] = {{TextId{52271}, TextId{57787}, TextId{57788}},
                                    {TextId{52272}, TextId{57789}, TextId{57790}},
                                    {TextId{52273}, TextId{57791}, TextId{57792}}};
    const u32 maxSize = PtGetMaxPartySize(), combinedSize = PtGetPartySize(OWN_PARTY) + listing.partySize;
    const bool isOwn = listing.id == PartyCliGetOwnSearchId();
    const u32 sizeRow = isOwn || combinedSize < maxSize ? 0 : combinedSize == maxSize ? 1 : 2;
    return TextEncode(
        TEXTS[sizeRow][!listing.henchmanCount ? 0
                       : variant == LONG_TEXT ? 1
                                              : 2],
        {{TEXT_NUM1, listing.partySize}, {TEXT_NUM2, maxSize}, {TEXT_NUM3, listing.henchmanCount}});
}
static const CodedChar * FormatDistrict(const PartyListing & listing, TextVariant variant) {
    constexpr TextId TEXT_SAME_DISTRICT{52270}, TEXT_SAME_DISTRICT_LANGUAGE{57762}, TEXT_DISTRICT{52269},
        TEXT_DISTRICT_LANGUAGE{57761};
    const bool hasLanguages = GcGetTerritory() == TERRITORY_EUROPE;
    const bool isSameDistrict = listing.id != PartyCliGetOwnSearchId() &&
                                listing.district == static_cast<u32>(MissionCliGetDistrict()) &&
                                listing.language == MissionCliGetDistrictLanguage();
    const TextId language =
        variant == LONG_TEXT ? LangGetNameTextId(listing.language) : LangGetShortNameTextId(listing.language);
    return TextEncode(isSameDistrict ? (hasLanguages ? TEXT_SAME_DISTRICT_LANGUAGE : TEXT_SAME_DISTRICT)
                      : hasLanguages ? TEXT_DISTRICT_LANGUAGE
                                     : TEXT_DISTRICT,
                      {{TEXT_CODED1, TextEncode(language)}, {TEXT_NUM1, listing.district}});
}
// Text of other players: without markup, and with the player's chat filter applied.
static const CodedChar * FormatDescription(const PartyListing & listing) {
    constexpr TextId TEXT_HARD_MODE{64056}, TEXT_HARD_MODE_LIKE_US{64057}, TEXT_HARD_MODE_OWN_LISTING{64898};
    decltype(listing.description) text;
    std::copy(std::begin(listing.description), std::end(listing.description), text);
    ChatFilterApply(text, PrefGetChatFilter());
    const CodedChar * const description = *text ? GmEscapeMarkup(text) : nullptr;
    if (!(listing.flags & PARTY_LISTING_HARD)) return description;
    const TextId modeText = listing.id == PartyCliGetOwnSearchId() ? TEXT_HARD_MODE_OWN_LISTING
                            : PartyCliGetModeFlag()                ? TEXT_HARD_MODE_LIKE_US
                                                                   : TEXT_HARD_MODE;
    return TextEncode(modeText, {{TEXT_CODED1, description ? description : TextEncode(TEXT_EMPTY)}});
}
static const CodedChar * FormatLeader(const PartyListing & listing) {
    return PtFormatMember(GmAgentFormatProfessions(listing.primary, listing.secondary, listing.leaderLevel),
                          GmEscapeMarkup(listing.leader));
}

namespace {

class CListingTip final : public GmDockPanel {  // createParam: const u32 *
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

private:
    enum ChildCode : u32 {
        CHILD_LEADER,
        CHILD_REQUESTS,
        CHILD_MEMBERS,
        CHILD_DISTRICT,
        CHILD_DESCRIPTION,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_listing = *param.As<u32>();
        Listen(UiEvents<ListingChanged, ListingRequestedUs, ListingWeRequested, ListingRequestsCleared,
                        OwnListingChanged>(),
               &CListingTip::Refresh);
        Refresh();
    }
    void Refresh() {
        constexpr TextId REQUEST_TEXTS[] = {TEXT_EMPTY, TextId{57770}, TextId{57771}, TextId{57772}};
        constexpr TextId TEXT_MEMBERS{57778}, TEXT_DISTRICT{57776}, TEXT_DESCRIPTION{57775};
        const PartyListing * const listing = PartyCliGetSearchParty(m_listing);
        if (!listing) return;
        const u32 requestFlags = GetRequestFlags(m_listing);
        ShowLine(CHILD_LEADER, FormatLeader(*listing));
        FrameSetTextStyle(Child(CHILD_LEADER), CONST_STYLE_HEADER_2);
        ShowLine(CHILD_REQUESTS, requestFlags ? TextEncode(REQUEST_TEXTS[requestFlags],
                                                           {{TEXT_CODED1, GmEscapeMarkup(listing->leader)}})
                                              : nullptr);
        ShowLine(CHILD_MEMBERS,
                 TextEncode(TEXT_MEMBERS, {{TEXT_CODED1, FormatMembers(*listing, LONG_TEXT)}}));
        ShowLine(CHILD_DISTRICT,
                 TextEncode(TEXT_DISTRICT, {{TEXT_CODED1, FormatDistrict(*listing, LONG_TEXT)}}));
        const CodedChar * const description = FormatDescription(*listing);
        ShowLine(CHILD_DESCRIPTION,
                 description ? TextEncode(TEXT_DESCRIPTION, {{TEXT_CODED1, description}}) : nullptr);
    }
    void ShowLine(u32 child, const CodedChar * text) {  // null: hides the line
        if (!Child(child)) FrameCreate(Id(), FRAME_STYLE_SIZED, child, CtlTextMlProc);
        FrameShow(Child(child), text != nullptr);
        CtlTextMlSetCodedText(Child(child), text);
    }
    void OnLayout(GmDockLayout & layout) override {
        for (const u32 child : {CHILD_LEADER, CHILD_REQUESTS}) layout.Add(Child(child), GM_DOCK_TOP_LEFT);
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        for (const u32 child : {CHILD_MEMBERS, CHILD_DISTRICT, CHILD_DESCRIPTION})
            layout.Add(Child(child), GM_DOCK_TOP_LEFT);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MAX_WIDTH = 400;
        msg.limit.x = MAX_WIDTH;
        GmDockPanel::OnMeasure(msg);
    }

    u32 m_listing = 0;
};

// --- columns from left to right, also child codes of the header and the rows

enum Column : u32 {
    COLUMN_LEADER,
    COLUMN_MEMBERS,
    COLUMN_DISTRICT,
    COLUMN_DESCRIPTION,
    COLUMNS,
};

// Members and district are centred. The description takes the remaining width.
void LayOutColumns(FrameId row, const Coord2f & size) {
    constexpr f32 WIDTHS[COLUMNS] = {186, 64, 60, 0}, REQUESTS_WIDTH = 42, GAP = 2, MARGIN_RIGHT = 4;
    f32 x = REQUESTS_WIDTH;
    for (u32 column = 0; column < COLUMNS; ++column) {
        const FrameId cell = FrameGetChild(row, column);
        const bool isLast = column == COLUMN_DESCRIPTION,
                   isCentred = column == COLUMN_MEMBERS || column == COLUMN_DISTRICT;
        const f32 columnWidth = isLast ? std::max(size.x - x - MARGIN_RIGHT, 1.0f) : WIDTHS[column];
        const Coord2f cellSize = FrameCalcSize(cell, {columnWidth, 0});
        const f32 width = isCentred ? std::clamp(cellSize.x, 1.0f, columnWidth) : columnWidth;
        FrameSetRect(cell, {x + (columnWidth - width) / 2, (size.y - cellSize.y) / 2}, {width, cellSize.y});
        x += columnWidth + GAP;
    }
}

// --- row of a party

class CListing final : public GmRow {  // createParam: const u32 *
public:
    static void OnClassInit() { s_requestIcons.Open(); }
    static void OnClassShutdown() { s_requestIcons.Close(); }

    void Refresh() {
        const PartyListing * const listing = PartyCliGetSearchParty(m_listing);
        if (!listing) return;
        CtlTextMlSetCodedText(Child(COLUMN_LEADER), FormatLeader(*listing));
        CtlTextMlSetCodedText(Child(COLUMN_MEMBERS), FormatMembers(*listing, SHORT_TEXT));
        CtlTextMlSetCodedText(Child(COLUMN_DISTRICT), FormatDistrict(*listing, SHORT_TEXT));
        CtlTextMlSetCodedText(Child(COLUMN_DESCRIPTION), FormatDescription(*listing));
        ShowColors();
        FrameContentClear(Id());
    }

private:
    static constexpr u32 LINE_STYLES = FRAME_STYLE_RELAYOUT_PARENT | CTLTEXTML_STYLE_SINGLE_LINE;

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        m_listing = *param.As<u32>();
        for (u32 column = 0; column < COLUMNS; ++column)
            FrameIgnoreMouse(FrameCreate(Id(), LINE_STYLES, column, CtlTextMlProc));
        FrameSetTip(Id(), FRAME_STYLE_NONE, UiCtlInstanceProc<CListingTip>, &m_listing, sizeof m_listing);
        Refresh();
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, 24}; }
    void OnSize(const FrameMsgSize & msg) override { LayOutColumns(Id(), msg.size); }
    void OnMoved(const FrameMsgMoved &) override { GmTipPlaceBeside(Id()); }
    void OnSelected(bool) override { ShowColors(); }
    void ShowColors() {
        constexpr u32 LIGHT_GREY = 0xFFB4B4B4;
        // [isOwnListing][isSelected]
        constexpr u32 COLORS[2][2] = {{UI_OFF_WHITE, UI_CREAM}, {UI_GREY, LIGHT_GREY}};
        const u32 color = COLORS[m_listing == PartyCliGetOwnSearchId()][IsSelected()];
        for (u32 column = 0; column < COLUMNS; ++column) CtlTextMlSetColor(Child(column), color);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 WIDTH = 32, HEIGHT = 16, ICON_X = 4;
        const u32 requestFlags = GetRequestFlags(m_listing);
        const f32 y = (draw.size.y - HEIGHT) / 2;
        if (requestFlags && draw.Has(FRAME_LAYER_IMAGE))
            s_requestIcons.Draw(Id(), {ICON_X, y, ICON_X + WIDTH, y + HEIGHT}, requestFlags - 1,
                                FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_requestIcons{PS_ART_REQUESTS};

    u32 m_listing = 0;
};

// --- header

class CHeader final : public UiCtlInstance {
    static constexpr u32 CHILD_SEPARATOR = COLUMNS;

    void OnCreate(FrameParam) override {
        constexpr TextId NAMES[COLUMNS] = {TextId{47766}, TextId{47767}, TextId{47768}, TextId{47769}};
        for (u32 column = 0; column < COLUMNS; ++column)
            FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE,
                                          column, CtlTextProc, TextEncode(NAMES[column])),
                              CONST_STYLE_LABEL);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SEPARATOR, UiCtlSeparatorProc);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 PADDING = 6;
        msg.size = {msg.limit.x, FrameGetFontHeight(Id()) + PADDING};
    }
    void OnSize(const FrameMsgSize & msg) override {
        LayOutColumns(Id(), msg.size);
        FrameSetRect(Child(CHILD_SEPARATOR), {0, 0},
                     {msg.size.x, FrameCalcSize(Child(CHILD_SEPARATOR), {msg.size.x, 0}).y});
    }
};

// --- sorting

u32 GetListingId(FrameId row) { return FrameGetChildId(row); }

bool IsListingSortedAfter(FrameId a, FrameId b) {  // both requests, sent, received, none; then by age
    constexpr u32 SORT_ORDER[] = {3, 2, 1, 0};
    const PartyListing * const listing = PartyCliGetSearchParty(GetListingId(a));
    const PartyListing * const otherListing = PartyCliGetSearchParty(GetListingId(b));
    if (!listing || !otherListing) return false;
    const u32 order = SORT_ORDER[GetRequestFlags(listing->id)],
              otherOrder = SORT_ORDER[GetRequestFlags(otherListing->id)];
    return order != otherOrder ? order > otherOrder : listing->arrivalIndex > otherListing->arrivalIndex;
}
bool IsCategorySortedAfter(FrameId a, FrameId b) {
    return PtGetSearchCategoryIndex(FrameGetChildId(a)) > PtGetSearchCategoryIndex(FrameGetChildId(b));
}

// --- page

class CParties final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_HEADER,
        CHILD_LIST,
    };
    static constexpr PrefFlag CLOSED_PREFS[PT_SEARCH_CATEGORIES] = {
        PREF_FLAG_PARTY_SEARCH_CLOSED0, PREF_FLAG_PARTY_SEARCH_CLOSED1, PREF_FLAG_PARTY_SEARCH_CLOSED2,
        PREF_FLAG_PARTY_SEARCH_CLOSED3, PREF_FLAG_PARTY_SEARCH_CLOSED4};

    void OnCreate(FrameParam) override {
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_HEADER, UiCtlInstanceProc<CHeader>);
        constexpr CtlFrameListSortProc SORT = IsCategorySortedAfter;
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LIST, GmGroupListProc, &SORT);
        HandleChild(CHILD_LIST, &CParties::OnSelected);
        HandleChild(CHILD_LIST, &CParties::OnActivated);
        HandleChild(CHILD_LIST, &CParties::OnGroupOpened);
        Handle<PsSelectionQuery>(&CParties::OnSelectionQuery);
        Listen<ListingAdded>(&CParties::OnListingAdded);
        Listen<ListingRemoved>(&CParties::OnListingRemoved);
        Listen<ListingChanged>(&CParties::OnListingChanged);
        Listen<ListingRequestedUs>(&CParties::OnRequestsChanged<ListingRequestedUs>);
        Listen<ListingWeRequested>(&CParties::OnRequestsChanged<ListingWeRequested>);
        Listen<ListingRequestsCleared>(&CParties::OnRequestsChanged<ListingRequestsCleared>);
        Listen<OwnListingChanged>(&CParties::OnOwnListingChanged);
        Listen<PartyModeChanged>(&CParties::RefreshAllRows);
        Listen<DistrictChanged>(&CParties::RefreshAllRows);
        Listen<ChatFilterChanged>(&CParties::RefreshAllRows);
        Listen(PT_SIZE_EVENTS, &CParties::RefreshAllRows);
        Listen<PrefMsgFlag>(&CParties::OnPrefFlag);
        u32 cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor)) AddListing(*listing);
        UpdateCategoryNames();
        SelectFirstListing();
    }
    void SelectFirstListing() {  // in the order of category ids, not of the list
        const FrameId list = Child(CHILD_LIST);
        for (u32 category = 0; category < PT_SEARCH_CATEGORIES; ++category) {
            const FrameId group = GmGroupListGetGroup(list, category);
            if (!group) continue;
            const u32 firstListing = CtlFrameListGetShownItem(GmGroupGetList(group), CTLFRAMELIST_FIRST).code;
            if (firstListing) return GmGroupListSelect(list, firstListing);
        }
    }
    void AddListing(const PartyListing & listing) {
        const u32 id = listing.id, category = listing.category;
        const GmGroup group = {.name = TextEncode(PtGetSearchCategoryText(category)),
                               .isOpen = !PrefGetFlag(CLOSED_PREFS[category]),
                               .sortProc = IsListingSortedAfter};
        GmGroupListAddItem(Child(CHILD_LIST), {category, group}, id, UiCtlInstanceProc<CListing>, &id);
        UpdateListingVisibility(listing);
    }
    void UpdateListingVisibility(const PartyListing & listing) {
        GmGroupListShowItem(Child(CHILD_LIST), listing.id, !IsHiddenByLanguage(listing));
    }
    void UpdateCategoryNames() {
        for (u32 i = 0; i < PT_SEARCH_CATEGORIES; ++i) UpdateCategoryName(PtGetSearchCategory(i));
    }
    // With the number of parties, and how many of them are visible.
    const CodedChar * FormatCategoryName(u32 category) const {
        constexpr TextId TEXT_ALL_SHOWN{57884}, TEXT_SOME_SHOWN{57885};
        u32 totalCount = 0, shownCount = 0, cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor))
            if (listing->category == category) ++totalCount, shownCount += !IsHiddenByLanguage(*listing);
        const CodedChar * const name = TextEncode(PtGetSearchCategoryText(category));
        return shownCount < totalCount
                   ? TextEncode(TEXT_SOME_SHOWN,
                                {{TEXT_CODED1, name}, {TEXT_NUM1, shownCount}, {TEXT_NUM2, totalCount}})
                   : TextEncode(TEXT_ALL_SHOWN, {{TEXT_CODED1, name}, {TEXT_NUM1, totalCount}});
    }
    void UpdateCategoryName(u32 category) {
        if (const FrameId group = GmGroupListGetGroup(Child(CHILD_LIST), category))
            GmGroupSetName(group, FormatCategoryName(category));
    }

    void OnListingAdded(const ListingAdded & added) {
        AddListing(*added.listing);
        UpdateCategoryName(added.listing->category);
        if (GmGroupListGetSelection(Child(CHILD_LIST))) return;
        SelectFirstListing();
        NotifySelection();
    }
    void NotifySelection() { Notify(ListSelected{GmGroupListGetSelection(Child(CHILD_LIST))}); }
    void OnListingRemoved(const ListingRemoved & removed) {
        const u32 category = GmGroupListGetItemGroup(Child(CHILD_LIST), removed.listing);
        GmGroupListRemoveItem(Child(CHILD_LIST), removed.listing);
        if (!IsDestroyed()) UpdateCategoryName(category);
    }
    void OnListingChanged(const ListingChanged & changed) {
        const PartyListing listing = *changed.listing;
        if (changed.changedFields & PARTY_LISTING_CHANGED_CATEGORY) {
            const bool wasSelected = GmGroupListGetSelection(Child(CHILD_LIST)) == listing.id;
            OnListingRemoved({listing.id});
            if (IsDestroyed()) return;
            AddListing(listing);
            UpdateCategoryName(listing.category);
            if (!wasSelected) return;
            GmGroupListSelect(Child(CHILD_LIST), listing.id);
            return NotifySelection();
        }
        RefreshRow(listing.id);
    }
    template <class Event>
    void OnRequestsChanged(const Event & event) {
        const PartyListing * const listing = PartyCliGetSearchParty(event.listing);
        if (!listing) return;
        RefreshRow(event.listing);
        GmGroupListResortItem(Child(CHILD_LIST), event.listing);
        UpdateListingVisibility(*listing);
        UpdateCategoryName(listing->category);
    }
    void RefreshRow(u32 listing) {
        if (const FrameId row = GmGroupListGetItem(Child(CHILD_LIST), listing))
            CtlCall(row, &CListing::Refresh);
    }
    void OnOwnListingChanged() {  // requests for the previous listing are void
        u32 cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor)) {
            GmGroupListResortItem(Child(CHILD_LIST), listing->id);
            UpdateListingVisibility(*listing);
        }
        UpdateCategoryNames();
        RefreshAllRows();
    }
    void RefreshAllRows() {
        GmGroupListForEach(
            Child(CHILD_LIST), [](u32, u32, FrameId row, void *) { CtlCall(row, &CListing::Refresh); },
            nullptr);
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref != PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES) return;
        u32 cursor = 0;
        while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor))
            UpdateListingVisibility(*listing);
        UpdateCategoryNames();
    }

    void OnSelectionQuery(PsSelectionQuery & query) {
        query.selection = GmGroupListGetSelection(Child(CHILD_LIST));
    }
    void OnSelected(const ListSelected & selected) { Notify(selected); }
    void OnActivated(const ListActivated & activated) { Notify(activated); }
    void OnGroupOpened(const ListGroupOpened & opened) {
        if (VERIFY(opened.group < PT_SEARCH_CATEGORIES))
            PrefSetFlag(CLOSED_PREFS[opened.group], !opened.isOpen);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 LIST_BORDER = 6;  // aligns the header with the rows
        const f32 headerHeight = FrameCalcSize(Child(CHILD_HEADER), msg.size).y;
        FrameSetRect(Child(CHILD_HEADER), {LIST_BORDER, msg.size.y - headerHeight},
                     {std::max(msg.size.x - LIST_BORDER, 1.0f), headerHeight});
        FrameSetRect(Child(CHILD_LIST), {0, 0}, {msg.size.x, std::max(msg.size.y - headerHeight, 1.0f)});
    }
};

}  // namespace

void PsPartiesProc(const FrameMsg & msg) { UiCtlInstanceProc<CParties>(msg); }
