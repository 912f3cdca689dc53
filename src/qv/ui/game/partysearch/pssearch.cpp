/*
 * Runs the party search window: three pages of parties, heroes and henchmen, a row of command
 * buttons for the selected entry, and the fields for the player's own listing. Pages report
 * selection and activation upwards, and the window asks the current page for its selected id
 * whenever it needs one. Shown and enabled buttons are worked out from that id and the client's
 * party state, and clicks go out as client calls or broadcasts. Party events lead back to Refresh,
 * which redraws from client state. A page has to be chosen before any command can find a
 * selection.
 */
#include "qv/ui/game/partysearch/pssearch.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclihero.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptutil.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <string_view>

namespace {

class CSearch final : public UiCtlInstance {
    enum ChildCode : u32 {
        // The codes from here up to COMMAND_COUNT double as bit numbers in Commands, so they have
        // to start at 0, have no gaps and stay below 32.
        CHILD_ACCEPT,  // this and the following ones are commands for the selected entry
        CHILD_ADD_HERO,
        CHILD_ADD_HENCHMAN,
        CHILD_DECLINE,
        CHILD_REQUEST,
        CHILD_KICK,
        CHILD_WITHDRAW,
        CHILD_WHISPER,
        CHILD_VOTE,
        COMMAND_COUNT,
        // Takes the value of COMMAND_COUNT so that the child codes go on without a gap;
        // RefreshCommands stops just before it.
        CHILD_CLOSE = COMMAND_COUNT,
        CHILD_ALL_LANGUAGES,
        CHILD_LIST_US,
        CHILD_DESCRIPTION,
        CHILD_CATEGORY,
        CHILD_PAGES,
        CHILD_HEADING,
    };
    struct Commands {  // bit n: the button with child code n
        u32 shownMask = 0;
        // A bit here matters only if the same bit is set in shownMask, so callers may disable a
        // button without checking that it is shown.
        u32 disabledMask = 0;
    };
    static constexpr u32 DESCRIPTION_CHARS = 32, DEFAULT_CATEGORY = 1, NO_LISTING = 0;

    void OnCreate(FrameParam) override;
    bool CreateControls();
    void HandleControls();
    void ListenToPartyEvents();
    void OnDestroy() override { FrameBroadcast(PartySearchClosed{}); }

    // --- pages
    bool IsPageUsable(PsPage page) const;
    void RefreshPages();
    void SelectPage(PsPage page);
    void OnPageSelected(const PageSelected & selected) { SelectPage(static_cast<PsPage>(selected.page)); }
    void OnPageNotified(const PageNotified & notify);

    // --- commands
    Commands GetListingCommands() const;
    Commands GetHeroCommands() const;
    Commands GetHenchmanCommands() const;
    void RefreshCommands();
    // Uses the state RefreshCommands left on the buttons, so activating a row can do no more than
    // a click on a visible, enabled button would. If none qualifies, nothing happens.
    void ClickFirstEnabled(std::initializer_list<u32> btns) {
        for (const u32 btn : btns)
            if (FrameIsShown(Child(btn)) && FrameIsEnabled(Child(btn))) return CtlBtnClick(Child(btn));
    }
    u32 GetSelectionOnPage(PsPage page) const {
        // A page that is not in front counts as having no selection, even if its list still has a
        // selected row. The command handlers depend on this.
        if (m_page != page) return 0;
        return FrameQuery<PsSelectionQuery>(CtlPageGetPageFrame(Child(CHILD_PAGES), page)).selection;
    }
    // Accepting is sending a request to a party that has already requested us, so it makes the
    // same call as RequestToJoin does with a listing.
    void AcceptSelectedParty() { PartyCliSearchRequest(GetSelectionOnPage(PS_PAGE_PARTIES)); }
    // Serves both Decline and Withdraw: the same call drops a request with the selected listing,
    // whichever side sent it.
    void DeclineSelectedParty() { PartyCliSearchWithdraw(GetSelectionOnPage(PS_PAGE_PARTIES)); }
    void AddSelectedHero() { CharCliHeroAddToParty(GetSelectionOnPage(PS_PAGE_HEROES)); }
    void AddSelectedHenchman() { PartyCliInviteAgent(GetSelectionOnPage(PS_PAGE_HENCHMEN)); }
    void RequestToJoin() {
        const u32 listing = GetSelectionOnPage(PS_PAGE_PARTIES);
        // Without an own search id, the request travels with a new listing made from the typed
        // fields. The cast gives both branches the type void.
        PartyCliGetOwnSearchId() ? static_cast<void>(PartyCliSearchRequest(listing)) : PostListing(listing);
    }
    void KickSelectedMember() {
        // At most one of the two queries returns an id, because GetSelectionOnPage gives 0 for the
        // page that is not current.
        if (const u32 hero = GetSelectionOnPage(PS_PAGE_HEROES)) CharCliHeroKickFromParty(hero);
        if (const u32 agent = GetSelectionOnPage(PS_PAGE_HENCHMEN)) PartyCliKickHenchman(agent);
    }
    void WhisperToSelectedLeader() {
        // The lookup can come back empty when nothing is selected or the listing is gone, and then
        // no whisper starts.
        if (const PartyListing * const listing = PartyCliGetSearchParty(GetSelectionOnPage(PS_PAGE_PARTIES)))
            FrameBroadcast(WhisperStart{listing->leader});
    }
    void OpenVote() {
        if (const PartyListing * const listing = PartyCliGetSearchParty(GetSelectionOnPage(PS_PAGE_PARTIES)))
            FrameBroadcast(VoteOpened{.canReportLeech = false, .player = listing->leader});
    }

    // --- the player's own listing
    static bool AllowsListings() {
        // Where a map's party size or player limit is 1 there is nobody to look for, and guild
        // halls are excluded as well. This controls both the parties page and the listing fields.
        const ConstMission & mission = ConstMissionGet(MissionCliGetMapId());
        return mission.type != MISSION_TYPE_GUILD_HALL && mission.partySize != 1 && mission.maxPlayers != 1;
    }
    static const PartyListing * GetOwnListing() { return PartyCliGetSearchParty(PartyCliGetOwnSearchId()); }
    enum FieldReset : bool {
        KEEP_FIELDS,
        CLEAR_FIELDS
    };
    void ShowOwnListing(FieldReset reset);
    void PostListing(u32 requestedListing);
    void OnListUsChecked(const BtnChecked & button) {
        if (button.isChecked)
            PostListing(NO_LISTING);
        else
            PartyCliRemoveListing();
    }
    void PostTypedListing() {
        // Pressing Enter in the description lists the party without a click on the check box, so
        // the box is ticked here to match.
        CtlBtnSetChecked(Child(CHILD_LIST_US), true);
        PostListing(NO_LISTING);
    }
    void OnCategorySelected() {
        // Choosing a category updates an existing listing, or creates one if a description has
        // been typed. With neither, it is just a choice for later and nothing is sent.
        if (GetOwnListing() || CtlEditGetTextLength(Child(CHILD_DESCRIPTION))) PostListing(NO_LISTING);
    }
    void OnRefused(const PartyRefused & refused) {
        // KEEP_FIELDS leaves typed text in place when there is no listing, so the player can
        // correct it. If an earlier listing still stands, the fields go back to its values.
        if (refused.code == PARTY_REFUSED_LISTING || refused.code == PARTY_REFUSED_DESCRIPTION)
            ShowOwnListing(KEEP_FIELDS);
        // Runs for all refusals, since the check box may have been ticked for a listing that does
        // not exist; Refresh sets it from the client state.
        Refresh();
    }

    const CodedChar * FormatHeading() const;
    void Refresh();
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES)
            CtlBtnSetChecked(Child(CHILD_ALL_LANGUAGES), PrefGetFlag(PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES));
    }
    void OnAllLanguagesChecked(const BtnChecked & button) {
        PrefSetFlag(PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES, button.isChecked);
    }

    void OnSize(const FrameMsgSize & msg) override;

    // PS_PAGES means that no page has been chosen yet; RefreshPages then takes the tab remembered
    // in the context.
    PsPage m_page = PS_PAGES;
};

void EmptyPageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }

}  // namespace

bool CSearch::CreateControls() {
    constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN;
    constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_HEADING, u"TxtHead", CtlTextMlProc},
        {CHILD_ALL_LANGUAGES, u"ChkLanguages", UiCtlBtnProc, TextId{57829}, CTLBTN_STYLE_TOGGLE},
        {CHILD_LIST_US, u"ChkList", UiCtlBtnProc, TextId{53637}, CTLBTN_STYLE_TOGGLE},
        {CHILD_CATEGORY, u"LstCategory", UiCtlDropListProc, TEXT_EMPTY, CTLDROPLIST_STYLE_SINGLE_LINE},
        {CHILD_DESCRIPTION, u"EdtWhat", GmEditProc, TEXT_EMPTY, CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, TextId{1219}, BTN_STYLES},
        {CHILD_ADD_HERO, u"BtnAddHero", UiCtlBtnProc, TextId{57768}, BTN_STYLES},
        {CHILD_ADD_HENCHMAN, u"BtnAddHenchman", UiCtlBtnProc, TextId{57765}, BTN_STYLES},
        {CHILD_DECLINE, u"BtnDecline", UiCtlBtnProc, TextId{1220}, BTN_STYLES},
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TextId{40}, BTN_STYLES},
        {CHILD_REQUEST, u"BtnAsk", UiCtlBtnProc, TextId{1210}, BTN_STYLES},
        {CHILD_KICK, u"BtnKick", UiCtlBtnProc, TextId{1209}, BTN_STYLES},
        {CHILD_WITHDRAW, u"BtnWithdraw", UiCtlBtnProc, TextId{1211}, BTN_STYLES},
        {CHILD_WHISPER, u"BtnWhisper", UiCtlBtnProc, TextId{39926}, BTN_STYLES},
        {CHILD_VOTE, u"BtnVote", UiCtlBtnProc, TextId{77606}, BTN_STYLES},
        {CHILD_PAGES, u"Pages", UiCtlPageProc},
    };
    constexpr struct {
        TextId name;
        FrameProc proc;
    } PAGES[PS_PAGES] = {
        {TextId{52140}, PsPartiesProc}, {TextId{52139}, PsHeroesProc}, {TextId{52138}, PsHenchmenProc}};
    constexpr TextId TEXT_DESCRIBE{57316};

    if (!CreateChildren(CHILDREN)) return false;
    CtlEditSetMaxChars(Child(CHILD_DESCRIPTION), DESCRIPTION_CHARS);
    CtlEditSetHintText(Child(CHILD_DESCRIPTION), TextEncode(TEXT_DESCRIBE));
    // Each item carries its category as data, because the position in the list need not equal the
    // category. PostListing reads the data back, and ShowOwnListing converts the other way with
    // PtGetSearchCategoryIndex.
    for (u32 i = 0; i < PT_SEARCH_CATEGORIES; ++i)
        CtlDropListAddItem(Child(CHILD_CATEGORY), TextEncode(PtGetSearchCategoryText(PtGetSearchCategory(i))),
                           PtGetSearchCategory(i));
    // Where listings are not allowed, the parties page is still added, with an empty proc, so that
    // page numbers keep matching PsPage. RefreshPages disables it.
    for (i32 page = 0; page < PS_PAGES; ++page)
        CtlPageAddPage(Child(CHILD_PAGES), TextEncode(PAGES[page].name), FRAME_STYLE_NONE, page,
                       page == PS_PAGE_PARTIES && !AllowsListings() ? EmptyPageProc : PAGES[page].proc);
    return true;
}

void CSearch::HandleControls() {
    HandleChild(CHILD_PAGES, &CSearch::OnPageSelected);
    HandleChild(CHILD_PAGES, &CSearch::OnPageNotified);
    constexpr struct {
        u32 btn;
        // These handlers take no message, so one table can hold them all. Handlers with a message
        // parameter are attached separately.
        void (CSearch::*handler)();
    } BUTTON_HANDLERS[] = {{CHILD_ACCEPT, &CSearch::AcceptSelectedParty},
                           {CHILD_ADD_HERO, &CSearch::AddSelectedHero},
                           {CHILD_ADD_HENCHMAN, &CSearch::AddSelectedHenchman},
                           {CHILD_DECLINE, &CSearch::DeclineSelectedParty},
                           {CHILD_REQUEST, &CSearch::RequestToJoin},
                           {CHILD_KICK, &CSearch::KickSelectedMember},
                           {CHILD_WITHDRAW, &CSearch::DeclineSelectedParty},
                           {CHILD_WHISPER, &CSearch::WhisperToSelectedLeader},
                           {CHILD_VOTE, &CSearch::OpenVote},
                           {CHILD_CLOSE, &CSearch::Close}};
    for (const auto & row : BUTTON_HANDLERS) HandleChild(row.btn, row.handler);
    HandleChild<EditEnter>(CHILD_DESCRIPTION, &CSearch::PostTypedListing);
    HandleChild<ListSelected>(CHILD_CATEGORY, &CSearch::OnCategorySelected);
    HandleChild(CHILD_LIST_US, &CSearch::OnListUsChecked);
    HandleChild(CHILD_ALL_LANGUAGES, &CSearch::OnAllLanguagesChecked);
}

void CSearch::ListenToPartyEvents() {
    // These events can change the heading, the buttons or the listing fields, but not which pages
    // are usable, so the cheaper Refresh is enough.
    Listen(PT_SIZE_EVENTS, &CSearch::Refresh);
    Listen(UiEvents<OwnPartyChanged, PartyLeaderChanged, HeroActivated, HeroDeactivated, OwnListingChanged,
                    ListingChanged, DistrictChanged, ListingRequestedUs, ListingWeRequested,
                    ListingRequestsCleared>(),
           &CSearch::Refresh);
    // These change the pools that IsPageUsable looks at. RefreshPages ends in Refresh by way of
    // SelectPage, so the buttons are updated too.
    Listen(UiEvents<HenchmanOffered, HenchmanWithdrawn, HeroAddedToPool>(), &CSearch::RefreshPages);
    Listen<PartyRefused>(&CSearch::OnRefused);
}

void CSearch::OnCreate(FrameParam) {
    // If a control is missing, nothing is attached, since the handlers and refreshes below address
    // the children by code.
    if (!CreateControls()) return;
    HandleControls();
    ListenToPartyEvents();
    Listen<PrefMsgFlag>(&CSearch::OnPrefFlag);
    CtlBtnSetChecked(Child(CHILD_ALL_LANGUAGES), PrefGetFlag(PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES));
    FrameShow(Child(CHILD_ALL_LANGUAGES), PtSearchFiltersLanguage());
    // Needed here because Refresh fills the fields only when the check box goes from hidden to
    // shown. RefreshPages follows and chooses the page the first Refresh works on.
    ShowOwnListing(CLEAR_FIELDS);
    RefreshPages();
    FrameBroadcast(PartySearchOpened{});
}

// --- pages ----------------------------------------------------------------------------------------------

bool CSearch::IsPageUsable(PsPage page) const {
    // A fresh cursor makes each enumeration return its first entry, so the result tells whether
    // the pool holds anyone at all.
    u32 cursor = 0;
    switch (page) {
    case PS_PAGE_PARTIES: return AllowsListings();
    case PS_PAGE_HEROES:
        return !(MissionCliGetMapFlags() & MISSION_HAS_NO_HEROES) && CharCliHeroPoolEnum(&cursor);
    case PS_PAGE_HENCHMEN: return CharCliHenchmanEnum(&cursor);
    default: return false;
    }
}

// Shows the last selected page, or the next one that is usable.
void CSearch::RefreshPages() {
    const GmContext * const context = GmContextGet();
    // A page already chosen in this window wins over the remembered tab; without a context the
    // search starts at page 0.
    u32 page = m_page != PS_PAGES ? m_page : context ? context->partySearchTab : 0;
    for (u32 i = 0; i < PS_PAGES; ++i)
        (IsPageUsable(static_cast<PsPage>(i)) ? CtlPageEnablePage : CtlPageDisablePage)(Child(CHILD_PAGES),
                                                                                        static_cast<i32>(i));
    // Continues with the next page that can be used.
    for (u32 i = 0; i < PS_PAGES && !IsPageUsable(static_cast<PsPage>(page % PS_PAGES)); ++i) ++page;
    page %= PS_PAGES;
    CtlPageSelectPage(Child(CHILD_PAGES), static_cast<i32>(page));
    // Called directly as well, so that m_page and the buttons are brought up to date even if the
    // control was already on this page.
    SelectPage(static_cast<PsPage>(page));
}

void CSearch::SelectPage(PsPage page) {
    if (!VERIFY(page < PS_PAGES)) return;
    // Has to be set before Refresh, because the heading, the command set and GetSelectionOnPage
    // all go by m_page.
    m_page = page;
    if (GmContext * const context = GmContextGet()) context->partySearchTab = page;
    Refresh();
}

void CSearch::OnPageNotified(const PageNotified & notify) {
    if (!VERIFY(notify.page >= 0 && notify.page < PS_PAGES)) return;
    // Messages from a page in the background are ignored, since the buttons belong to the current
    // one. A lost selection on the people pages arrives here as ListSelected with 0.
    if (notify.notification.Is<ListSelected>() && notify.page == m_page) RefreshCommands();
    if (!notify.notification.Is<ListActivated>() || notify.page != m_page) return;
    switch (m_page) {
    // Request and Accept are never shown together, so their order does not matter. On the other
    // two pages, activation adds a person who is outside the party and kicks one who is in it.
    case PS_PAGE_PARTIES: return ClickFirstEnabled({CHILD_REQUEST, CHILD_ACCEPT});
    case PS_PAGE_HEROES: return ClickFirstEnabled({CHILD_ADD_HERO, CHILD_KICK});
    case PS_PAGE_HENCHMEN: return ClickFirstEnabled({CHILD_ADD_HENCHMAN, CHILD_KICK});
    default: return;
    }
}

// --- commands -------------------------------------------------------------------------------------------

CSearch::Commands CSearch::GetListingCommands() const {
    const PartyListing * const listing = PartyCliGetSearchParty(GetSelectionOnPage(PS_PAGE_PARTIES));
    // An empty Commands hides every command button, which is the result for no selection or a
    // listing that is gone.
    if (!listing) return {};
    const bool isOwn = listing->id == PartyCliGetOwnSearchId();
    Commands commands = {.shownMask = 1u << CHILD_WHISPER, .disabledMask = 0};
    if (!isOwn) {
        commands.shownMask |= 1u << CHILD_VOTE;
        // Vote stays visible for a party in another district but cannot be clicked.
        if (listing->district != static_cast<u32>(MissionCliGetDistrict()))
            commands.disabledMask |= 1u << CHILD_VOTE;
    }
    // Members who do not lead get no further than Whisper and Vote; the request buttons are for
    // the leader.
    if (!PartyCliIsLeader()) return commands;
    if (isOwn) {
        // The leader of the own listing would be whispering to themselves. Other members can still
        // whisper to their leader through it.
        commands.disabledMask |= 1u << CHILD_WHISPER;
        return commands;
    }
    const bool wasRequestSent = PartyCliSearchWeRequested(listing->id),
               wasRequestReceived = PartyCliSearchRequestedUs(listing->id);
    // The three cases exclude each other: we asked, they asked, or nobody did. If both have asked,
    // none of these buttons is shown.
    if (wasRequestSent && !wasRequestReceived) commands.shownMask |= 1u << CHILD_WITHDRAW;
    if (wasRequestReceived && !wasRequestSent) commands.shownMask |= 1u << CHILD_ACCEPT | 1u << CHILD_DECLINE;
    if (!wasRequestSent && !wasRequestReceived) commands.shownMask |= 1u << CHILD_REQUEST;
    // With 3 members here, 6 in the listing and a maximum of 8, 9 > 8 disables both ways of
    // joining; 2 + 6 = 8 still fits. Decline and Withdraw stay enabled, as they add nobody.
    if (PtGetPartySize(OWN_PARTY) + listing->partySize > PtGetMaxPartySize())
        commands.disabledMask |= 1u << CHILD_ACCEPT | 1u << CHILD_REQUEST;
    return commands;
}
CSearch::Commands CSearch::GetHeroCommands() const {
    const HeroData * const hero = CharCliHeroDataGet(GetSelectionOnPage(PS_PAGE_HEROES));
    if (!hero) return {};
    // Both buttons are shown and exactly one is disabled, which is what lets ClickFirstEnabled
    // work as a toggle.
    return {.shownMask = 1u << CHILD_ADD_HERO | 1u << CHILD_KICK,
            .disabledMask = 1u << (hero->agent ? CHILD_ADD_HERO : CHILD_KICK)};
}
CSearch::Commands CSearch::GetHenchmanCommands() const {
    const u32 agent = GetSelectionOnPage(PS_PAGE_HENCHMEN);
    if (!agent || !PartyCliIsLeader()) return {};
    const bool isInParty = PartyCliFindHenchman(OWN_PARTY, agent, nullptr);
    return {.shownMask = 1u << CHILD_ADD_HENCHMAN | 1u << CHILD_KICK,
            .disabledMask = 1u << (isInParty ? CHILD_ADD_HENCHMAN : CHILD_KICK)};
}

void CSearch::RefreshCommands() {
    // Before a page is chosen, the last branch runs, finds no selection and hides all commands.
    const Commands commands = m_page == PS_PAGE_PARTIES  ? GetListingCommands()
                              : m_page == PS_PAGE_HEROES ? GetHeroCommands()
                                                         : GetHenchmanCommands();
    // For a hero in the party, shownMask is 2 | 32 = 34 and disabledMask is 2. Add Hero (bit 1)
    // and Kick (bit 5) are shown, and 34 & ~2 = 32 leaves only Kick enabled.
    for (u32 btn = 0; btn < COMMAND_COUNT; ++btn) {
        FrameShow(Child(btn), commands.shownMask >> btn & 1);
        FrameEnable(Child(btn), (commands.shownMask & ~commands.disabledMask) >> btn & 1);
    }
    FrameInvalidateLayout(Id());
}

// --- the player's own listing ---------------------------------------------------------------------------

void CSearch::ShowOwnListing(FieldReset reset) {
    const PartyListing * const ownListing = GetOwnListing();
    // An existing listing overwrites the text in either mode. Without one, CLEAR_FIELDS empties it
    // and KEEP_FIELDS leaves what was typed.
    if (ownListing || reset == CLEAR_FIELDS)
        CtlEditSetText(Child(CHILD_DESCRIPTION), ownListing ? ownListing->description : u"");
    if (ownListing || reset == CLEAR_FIELDS ||
        CtlDropListGetSelection(Child(CHILD_CATEGORY)) == CTLDROPLIST_NONE) {
        const i32 index = PtGetSearchCategoryIndex(ownListing ? ownListing->category : DEFAULT_CATEGORY);
        // A category that has no index leaves the current selection alone.
        if (index >= 0) CtlDropListSetSelection(Child(CHILD_CATEGORY), static_cast<u32>(index));
    }
}

void CSearch::PostListing(u32 requestedListing) {
    const u32 selectedIndex = CtlDropListGetSelection(Child(CHILD_CATEGORY));
    // The selection is a position, so it is translated into the category stored with the item;
    // with nothing selected the default is used.
    const u32 category = selectedIndex == CTLDROPLIST_NONE
                             ? DEFAULT_CATEGORY
                             : static_cast<u32>(CtlDropListGetItemData(Child(CHILD_CATEGORY), selectedIndex));
    char16_t description[DESCRIPTION_CHARS];
    CtlEditGetText(Child(CHILD_DESCRIPTION), description, DESCRIPTION_CHARS);
    const PartyListing * const ownListing = GetOwnListing();
    // The view compares the characters, where two plain arrays would compare addresses. A new or
    // changed description needs a full post, a changed category alone just the smaller call, and
    // with no change nothing is sent. requestedListing goes out only with a full post, which fits
    // RequestToJoin, as it passes one only when there is no own search id.
    if (!ownListing || std::u16string_view(ownListing->description) != description)
        PartyCliPostListing(category, description, requestedListing);
    else if (ownListing->category != category)
        PartyCliSetSearchMode(category);
}

// --- window ---------------------------------------------------------------------------------------------

const CodedChar * CSearch::FormatHeading() const {
    constexpr TextId TEXT_HEROES{57769}, TEXT_HENCHMEN{57766}, TEXT_HENCHMEN_OF_LEADER{57767},
        TEXT_PARTIES{52135}, TEXT_LISTED{57317}, TEXT_LISTED_AS{57764}, TEXT_ASK_LEADER{57318};
    // Only the leader can invite; for other members, the text names the leader.
    const CodedChar * const leader = GmEscapeMarkup(PtGetLeaderName(OWN_PARTY));
    if (m_page == PS_PAGE_HEROES) return TextEncode(TEXT_HEROES);
    if (m_page == PS_PAGE_HENCHMEN)
        return PartyCliIsLeader() ? TextEncode(TEXT_HENCHMEN)
                                  : TextEncode(TEXT_HENCHMEN_OF_LEADER, {{TEXT_CODED1, leader}});
    if (PartyCliIsLeader()) return TextEncode(TEXT_PARTIES);
    const PartyListing * const ownListing = GetOwnListing();
    if (!ownListing) return TextEncode(TEXT_ASK_LEADER, {{TEXT_CODED1, leader}});
    // A listing may have an empty description, and then a text without a place for it is used.
    return *ownListing->description
               ? TextEncode(TEXT_LISTED_AS, {{TEXT_CODED1, GmEscapeMarkup(ownListing->leader)},
                                             {TEXT_CODED2, GmEscapeMarkup(ownListing->description)}})
               : TextEncode(TEXT_LISTED, {{TEXT_CODED1, GmEscapeMarkup(ownListing->leader)}});
}

void CSearch::Refresh() {
    const bool canList = AllowsListings() && PartyCliIsLeader();
    CtlBtnSetChecked(Child(CHILD_LIST_US), GetOwnListing() != nullptr);
    // Has to come before the loop that shows the fields: a hidden box here means the player has
    // just gained the right to list, so leftovers are replaced. On later refreshes the box is
    // visible and typed text survives.
    if (canList && !FrameIsShown(Child(CHILD_LIST_US))) ShowOwnListing(CLEAR_FIELDS);
    for (const u32 child : {CHILD_LIST_US, CHILD_DESCRIPTION, CHILD_CATEGORY})
        FrameShow(Child(child), canList);
    CtlTextMlSetCodedText(Child(CHILD_HEADING), FormatHeading());
    // Comes last because it also invalidates the layout, so OnSize sees which listing fields are
    // now shown.
    RefreshCommands();
}

void CSearch::OnSize(const FrameMsgSize & msg) {
    constexpr f32 LISTING_WIDTH = 400, GAP = 4;
    const GmDockLayout::Params BTN_WIDTH = GmDockLayout::MinWidth(100);
    const f32 lineHeight = FrameGetFontHeight(Id());
    constexpr FrameMargins LEFT_BOTTOM = FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_BOTTOM;
    // Lays out the buttons in a layout of its own. The second one starts from the full area again
    // and sets aside the height of the Close button for them.
    GmDockLayout row(msg);
    for (const u32 btn : {CHILD_WHISPER, CHILD_VOTE}) row.Add(Child(btn), LEFT_BOTTOM, BTN_WIDTH);
    // Docked from the right edge inwards, so Close is the outermost and Accept the innermost.
    for (const u32 btn : {CHILD_CLOSE, CHILD_KICK, CHILD_ADD_HENCHMAN, CHILD_ADD_HERO, CHILD_REQUEST,
                          CHILD_WITHDRAW, CHILD_DECLINE, CHILD_ACCEPT})
        row.Add(Child(btn), GM_DOCK_RIGHT_BOTTOM, BTN_WIDTH);

    GmDockLayout layout(msg);
    layout.AddSpace(FrameCalcSize(Child(CHILD_CLOSE)).y + GAP, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_HEADING), GM_DOCK_TOP_ROW);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    if (FrameIsShown(Child(CHILD_LIST_US))) {
        const Coord2f checkSize = FrameCalcSize(Child(CHILD_LIST_US)),
                      categorySize = FrameCalcSize(Child(CHILD_CATEGORY));
        // The tallest of the three controls sets the row height and the others are centred on it.
        // With y1 = 300 and heights 20, 24 and 22, height is 24 and middle 288, so the check box
        // starts at 288 - 10 = 278.
        const f32 descriptionHeight = FrameCalcSize(Child(CHILD_DESCRIPTION)).y,
                  height = std::max({checkSize.y, categorySize.y, descriptionHeight}),
                  middle = layout.FreeArea().y1 - height / 2;
        // In a window 600 wide with a check box of 120, x is max(124, 200) = 200. At a width of
        // 360 it is max(124, -40) = 124, so the category does not slide under the check box.
        const f32 x = std::max(checkSize.x + GAP, msg.size.x - LISTING_WIDTH), x1 = x + categorySize.x + GAP;
        FrameSetRect(Child(CHILD_LIST_US), {0, middle - checkSize.y / 2}, checkSize);
        FrameSetRect(Child(CHILD_CATEGORY), {x, middle - categorySize.y / 2}, categorySize);
        // The description takes the rest of the width, and the minimum of 1 keeps it from turning
        // negative in a narrow window.
        FrameSetRect(Child(CHILD_DESCRIPTION), {x1, middle - descriptionHeight / 2},
                     {std::max(msg.size.x - x1, 1.0f), descriptionHeight});
        layout.AddSpace(height + GAP, FRAME_MARGIN_TOP);
    }
    layout.Add(Child(CHILD_ALL_LANGUAGES), GM_DOCK_TOP_LEFT);
    // The space is reserved just when the box is shown, so the pages move up where language
    // filtering does not apply.
    if (FrameIsShown(Child(CHILD_ALL_LANGUAGES))) layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    // Added last, because it fills whatever the rows above and the buttons below have left.
    layout.Add(Child(CHILD_PAGES), GM_DOCK_FILL);
}

void PsSearchProc(const FrameMsg & msg) { UiCtlInstanceProc<CSearch>(msg); }
