// Windows of the game view: opening and closing, saved placement, and their notifications.
#include "engine/event/event.h"
#include "qv/agentview/avchar.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliteam.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/hero/gmcommander.h"
#include "qv/ui/game/party/ptwindows.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/shared/uistartmenuicon.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"

// --- opening and closing ------------------------------------------------------------------------------

// The key of a hero's window depends on the hero's position in the party, which can change while the window is open.
static const GmWindowRow & GetRowOfActionKey(GmWindow window) {
    for (const u32 firstWindow : {GM_WINDOW_COMMANDER1, GM_WINDOW_HERO_PET1}) {
        const GmCommander * commander =
            window >= firstWindow ? GmHeroCommanderGetBySlot(window - firstWindow) : nullptr;
        if (commander && commander->rosterPosition >= 0)
            return GmWindowGetRow(
                static_cast<GmWindow>(firstWindow + static_cast<u32>(commander->rosterPosition)));
    }
    return GmWindowGetRow(window);
}

static void ShowActionKeyInTitle(FrameId frame, GmWindow window) {
    const GmWindowRow & row = GetRowOfActionKey(window);
    UiDlgShowActionKey(frame, row.item < START_MENU_ITEMS ? StartMenuItemGetAction(row.item) : row.action);
}

static void SaveWindowPlacement(FrameId frame, PrefWindow pref) {
    PrefPlacement placement;
    PrefGetWindow(pref, &placement);
    PrefWindowFromPlacement(pref, FrameGetPosition(frame), &placement);
    PrefSetWindow(pref, placement);
}

// Observers have their own set of windows, which must not affect the windows that reopen for players.
void CGmView::SaveOpenState(const GmWindowRow & row, bool isOpen) const {
    if (row.isReopened && !m_isObserver) PrefSetWindowVisible(row.pref, isOpen);
}

FrameId CGmView::OpenWindow(GmWindow window, FrameParam param) {
    if (!VERIFY(window < GM_WINDOW_COUNT)) return FRAME_NONE;
    const GmWindowRow & row = GmWindowGetRow(window);
    SaveOpenState(row, true);
    const u32 childCode = GmWindowCode(window);
    if (const FrameId openFrame = LiveChild(childCode)) {
        if (!param) {
            FrameActivate(openFrame);
            return openFrame;
        }
        FrameDestroy(openFrame);
    }
    const FrameId frame = CreateChild(row.proc, childCode, row.styles, param, row.name);
    if (!frame) return FRAME_NONE;
    if (m_hideReasons[childCode]) FrameShow(frame, false);
    FrameSubclass(frame, UiCtlDlgProc, row.dialogFlags);
    if (row.title != TEXT_NONE) FrameSetTitle(frame, TextEncode(row.title));
    ShowActionKeyInTitle(frame, window);
    FrameSetForm(Id(), u"GmView-Dialog");
    FrameSetForm(Id(), m_isInMission ? u"GmView-Dialog-Mission" : u"GmView-Dialog-Town");
    if (row.pref != PREF_WINDOWS) {
        UiApplyPlacement(frame, row.pref);
        // Sizes that the player cannot change are reset: 0 is raised to the minimum.
        if (!(row.dialogFlags & UI_DLG_RESIZE_WIDTH)) FrameSetWidth(frame, 0);
        if (!(row.dialogFlags & UI_DLG_RESIZE_HEIGHT)) FrameSetHeight(frame, 0);
    }
    return FrameIsValid(frame) ? frame : FRAME_NONE;
}

void CGmView::CloseWindow(GmWindow window) {
    if (!VERIFY(window < GM_WINDOW_COUNT)) return;
    const GmWindowRow & row = GmWindowGetRow(window);
    SaveOpenState(row, false);
    DestroyChild(GmWindowCode(window));
}

void CGmView::ToggleWindow(GmWindow window, FrameParam param) {
    if (GetWindow(window))
        CloseWindow(window);
    else
        OpenWindow(window, param);
}

void CGmView::CloseNpcWindows() {
    CloseWindow(GM_WINDOW_TALK);
    CloseWindow(GM_WINDOW_FACTION_VENDOR);
}

void CGmView::CloseAllWindows() {
    for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
        if (const FrameId openWindow = GetWindow(static_cast<GmWindow>(window));
            openWindow && window != GM_WINDOW_TRADE)
            FrameClose(openWindow);
    CallChild(GM_CHILD_CHAT, GmChatClose);
}

void CGmView::OnKeyRemap() {
    for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
        if (const FrameId openWindow = GetWindow(static_cast<GmWindow>(window)))
            ShowActionKeyInTitle(openWindow, static_cast<GmWindow>(window));
}

// --- placement ----------------------------------------------------------------------------------------

void CGmView::OnWindowPlacementChanged(const UiDlgPlacementChanged & placed) {
    if (!FrameIsValid(placed.frame) || FrameGetParent(placed.frame) != Id()) return;
    const u32 childCode = FrameGetChildId(placed.frame);
    if (childCode == GM_CHILD_PARTY) return SaveWindowPlacement(placed.frame, PREF_WINDOW_PARTY);
    if (childCode < GM_CHILD_WINDOWS || childCode >= GmWindowCode(GM_WINDOW_COUNT)) return;
    const GmWindow window = static_cast<GmWindow>(childCode - GM_CHILD_WINDOWS);
    const PrefWindow pref = window == GM_WINDOW_VENDOR ? PREF_WINDOW_VENDOR : GmWindowGetRow(window).pref;
    if (pref != PREF_WINDOWS) SaveWindowPlacement(placed.frame, pref);
}

void CGmView::ApplyWindowPrefs(const InterfaceWindow & window) {
    const FrameId frame = LiveChild(window.childCode);
    if (!frame) return;
    UiApplyPlacement(frame, window.pref);
    SetChildVisible(window.childCode, window.isAlwaysShown || PrefGetWindowVisible(window.pref),
                    GM_HIDE_PREFERENCE);
}

void CGmView::OnInterfaceLayoutQuery(InterfaceLayoutQuery & query) {
    static InterfaceLayout s_layout;
    s_layout = GmGetInterfaceLayout(m_isObserver);
    s_layout.parent = Id();
    query.layout = &s_layout;
}

void CGmView::OnWindowPrefChanged(const PrefMsgWindow & pref) {
    const InterfaceLayout & layout = GmGetInterfaceLayout(m_isObserver);
    for (u32 i = layout.windowCount; i--;)
        if (layout.windows[i].pref == pref.pref) return ApplyWindowPrefs(layout.windows[i]);
}

// --- the start menu -----------------------------------------------------------------------------------

void CGmView::CreateStartMenuIcons() {
    for (u32 i = START_MENU_ITEMS; i--;) {
        const StartMenuItem item = static_cast<StartMenuItem>(i);
        const u32 childCode = GmStartIconCode(item);
        if (StartMenuItemExists(item) && StartMenuIconIsPlaced(item) && !LiveChild(childCode))
            StartMenuIconCreate(item, Id(), childCode);
    }
}

void CGmView::ActivateStartMenuItem(StartMenuItem item) {
    if (item >= START_MENU_ITEMS || !StartMenuItemIsUsable(item)) return;
    switch (item) {
    case START_MENU_CHARACTERS: return FrameBroadcast(QuitRequest{});
    case START_MENU_WORLD_MAP: return ToggleWorldMap();
    case START_MENU_OBSERVE_STOP: return ConfirmStopObserving();
    case START_MENU_OPTIONS: return FrameBroadcast(OptionsOpen{});
    case START_MENU_PARTY: return TogglePartyWindow();
    default:
        for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
            if (GmWindowGetRow(static_cast<GmWindow>(window)).item == item)
                return ToggleWindow(static_cast<GmWindow>(window));
    }
}

void CGmView::ConfirmStopObserving() {
    constexpr TextId TEXT_STOP_WATCHING{830};
    UiMessageCreate(Id(), GM_CHILD_STOP_OBSERVING, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_STOP_WATCHING));
}

// --- party windows ------------------------------------------------------------------------------------

void CGmView::OpenPartyWindow() {
    if (const FrameId openWindow = LiveChild(GM_CHILD_PARTY)) return FrameActivate(openWindow);
    if (!(m_isObserver ? PartyCliIsObservedParty() : PartyCliGetPartyId() != 0)) return;
    const FrameId partyWindow =
        CreateChild(PtFrameProc, GM_CHILD_PARTY, FRAME_STYLE_POPUP, nullptr, u"Party");
    if (!partyWindow) return;
    if (m_hideReasons[GM_CHILD_PARTY]) FrameShow(partyWindow, false);
    if (GetWindow(GM_WINDOW_MISSIONS)) GmPartySetMissionsOpen(partyWindow, true);
    FrameSetForm(Id(), u"GmView-Party");
    UiApplyPlacement(partyWindow, PREF_WINDOW_PARTY);
    FrameSetHeight(partyWindow, 0);  // raised to the minimum
}

void CGmView::TogglePartyWindow() {
    const bool isOpen = LiveChild(GM_CHILD_PARTY);
    if (!m_isObserver) {
        if (m_isInMission && isOpen) return DestroyChild(GM_CHILD_PARTY);
        if (m_isInMission || isOpen) OpenPartyWindow();
        return;
    }
    const bool mustShow = IsHiddenBy(GM_CHILD_PARTY, GM_HIDE_NOT_NEEDED);
    SetChildVisible(GM_CHILD_PARTY, mustShow, GM_HIDE_NOT_NEEDED);
    for (const FrameId child : FrameGetChildren(Id()))
        if (FrameGetChildId(child) == GM_CHILD_EXTRA_PARTY) FrameShow(child, mustShow);
    PrefSetFlag(PREF_FLAG_OBSERVE_PARTY, mustShow);
    if (mustShow && !isOpen) OpenPartyWindow();
}

// Observers can watch several parties: each new window opens above the button that requested it.
void CGmView::OpenExtraPartyWindow(const GmPartyWindowRequest & request, FrameId requester) {
    const bool isMainShown = LiveChild(GM_CHILD_PARTY) && !m_hideReasons[GM_CHILD_PARTY];
    if (!m_isObserver || m_extraPartyWindowCount + isMainShown >= MissionCliGetTeamCount()) return;
    const FrameId frame = CreateChild(PtFrameProc, GM_CHILD_EXTRA_PARTY, FRAME_STYLE_POPUP);
    if (!frame) return;
    ++m_extraPartyWindowCount;
    GmPartyShowObservedParty(frame, request.party);
    const f32 width = FrameGetGeometry(requester).size.x;  // a party window has no preferred width
    const Coord2f size = {width, FrameCalcSize(frame, {width, 0}).y};
    const Coord2f anchor =
        FrameMapPoint(requester, {(request.beside.x0 + request.beside.x1) / 2, request.beside.y1}, Id());
    FrameSetRect(frame, {anchor.x - size.x / 2, anchor.y}, size);
}

// An observer's main party window is hidden instead of closed.
void CGmView::OnPartyClosing(u32 childCode, ChildClosing & closing) {
    if (!m_isObserver) return;
    if (childCode == GM_CHILD_PARTY) {
        SetChildVisible(GM_CHILD_PARTY, false, GM_HIDE_NOT_NEEDED);
        closing.isRefused = true;
    } else if (m_extraPartyWindowCount) {
        --m_extraPartyWindowCount;
    }
    if (!m_extraPartyWindowCount && m_hideReasons[GM_CHILD_PARTY]) PrefSetFlag(PREF_FLAG_OBSERVE_PARTY, 0);
}

// --- merchants and trade --------------------------------------------------------------------------------

void CGmView::OnServiceOffered(const ServiceOffered & offered) {
    const ServiceOffer * offer = offered.offer;
    if (!VERIFY(offer)) return;
    const bool isLargeWindow =
        offer->service == SERVICE_GUILD_REGISTER || offer->service == SERVICE_GUILD_TABARD;
    const GmWindow window =
        offer->service == SERVICE_GUILD_FACTION ? GM_WINDOW_FACTION_VENDOR : GM_WINDOW_VENDOR;
    if (offer->isNew) {
        SetSpeaker(offer->agent);
        CloseNpcWindows();
        for (const GmWindow previous : {GM_WINDOW_VENDOR, GM_WINDOW_FACTION_VENDOR}) CloseWindow(previous);
    }
    FrameId frame = GetWindow(window);
    const bool wasOpen = frame;
    if (!wasOpen) frame = OpenWindow(window, nullptr);
    if (!frame) return;
    if (window == GM_WINDOW_VENDOR && (!wasOpen || (isLargeWindow && !FrameGetUserData(frame)))) {
        FrameSetUserData(frame, isLargeWindow);
        FrameSetForm(Id(), isLargeWindow ? u"GmView-Vendor-Big" : u"GmView-Vendor");
        if (isLargeWindow)
            FrameSubclassFlags(frame, UiCtlDlgProc, UI_DLG_NO_PLACEMENT_EVENT);
        else
            UiApplyPlacement(frame, PREF_WINDOW_VENDOR);
    }
    if (!wasOpen) {
        if (window == GM_WINDOW_FACTION_VENDOR) PlaceBesideSpeaker();
        const CodedChar * name = AvValidate(offer->agent) ? CharCliAgentGetName(offer->agent) : nullptr;
        FrameSetTitle(frame, name ? name : TextEncode(TEXT_UNKNOWN));
    }
    GmVendorAddService(frame, *offer);
}

static bool IsTradePartner(u32 agent) {
    const PlayerId player = AvValidate(agent) ? AvGetPlayerId(agent) : PlayerId{};
    return player && player != MissionCliGetPlayerId() && AvGetAllegiance(agent) != CHAR_ENEMY;
}

void CGmView::RefreshTradeButton() {
    if (!LiveChild(GM_CHILD_TRADE_BUTTON)) return;
    const FrameId tradeWindow = GetWindow(GM_WINDOW_TRADE);
    SetChildVisible(GM_CHILD_TRADE_BUTTON,
                    !(tradeWindow && GmTradeIsBusy(tradeWindow)) && IsTradePartner(AvSelectGetTarget()),
                    GM_HIDE_NOT_NEEDED);
}

void CGmView::OnTradeStart(const TradeStart & start) {
    if (!IsTradePartner(start.agent)) return;
    if (const FrameId tradeWindow = GetWindow(GM_WINDOW_TRADE)) {
        if (GmTradeGetPartner(tradeWindow) == AvGetPlayerId(start.agent)) return GmTradeShow(tradeWindow);
        if (!TradeCliCancel()) return;  // an earlier request to the server is still pending
        CloseWindow(GM_WINDOW_TRADE);
    }
    CharCliTradeRequest(start.agent);
}

void CGmView::OnTradeRequested(const TradeRequested & request) {
    constexpr u32 TRADE_REQUEST_SOUND = 134899;
    if (!CharCliPlayerGetAgent(request.player)) return;
    GmRecordPlayerMet(request.player, FRIEND_TRADED);
    if (request.isInvited) {
        UiPlaySound(TRADE_REQUEST_SOUND);
    } else {
        OpenWindow(GM_WINDOW_INVENTORY, nullptr);
        SetChildVisible(GM_CHILD_TRADE_BUTTON, false, GM_HIDE_NOT_NEEDED);
    }
    OpenWindow(GM_WINDOW_TRADE, &request);
    FrameSetForm(Id(), request.isInvited ? u"GmView-Trade-Prompt" : u"GmView-Trade");
}

// --- templates ----------------------------------------------------------------------------------------

static GmWindow GetTemplateWindow(u32 dialog) {
    return static_cast<GmWindow>(GM_WINDOW_TEMPLATE_CODE_EQUIPMENT +
                                 (VERIFY(dialog < GM_TEMPLATE_WINDOWS) ? dialog : 0));
}
// equipmentWindow: followed by the same window for skills. type: 1 equipment, 0 skills.
static GmWindow GetTemplateWindow(GmWindow equipmentWindow, u32 type) {
    return static_cast<GmWindow>(equipmentWindow + (type ? 0 : 1));
}

void CGmView::OnTemplateClose(const TemplateClose & close) {
    if (close.dialog < GM_TEMPLATE_WINDOWS) CloseWindow(GetTemplateWindow(close.dialog));
}
void CGmView::OnIsTemplateOpen(IsTemplateOpen & query) {
    query.isOpen = query.dialog < GM_TEMPLATE_WINDOWS && GetWindow(GetTemplateWindow(query.dialog));
}
void CGmView::OnTemplateLoad(const TemplateLoad & load) {
    const GmWindow window = GetTemplateWindow(GM_WINDOW_TEMPLATE_LOAD_EQUIPMENT, load.type);
    if (!m_isInMission && !GetWindow(window)) OpenWindow(window, &load);
}
void CGmView::OnTemplateManage(const TemplateManage & manage) {
    if (!GetWindow(GM_WINDOW_TEMPLATE_MANAGE)) OpenWindow(GM_WINDOW_TEMPLATE_MANAGE, &manage);
}
void CGmView::OnTemplateSave(const TemplateSave & save) {
    const GmWindow window = GetTemplateWindow(GM_WINDOW_TEMPLATE_SAVE_EQUIPMENT, save.type);
    if (!GetWindow(window)) OpenWindow(window, &save);
}
void CGmView::OnTemplateCode(const TemplateCode & code) {
    OpenWindow(GetTemplateWindow(GM_WINDOW_TEMPLATE_CODE_EQUIPMENT, code.type), &code);
}

// --- notifications ------------------------------------------------------------------------------------

void CGmView::OnWindowNotify(GmWindow window, const FrameNotifyMsg & notify) {
    const bool isOpened = notify.Is<ChildCreated>(), isClosed = notify.Is<ChildDestroying>();
    const GmWindowRow & row = GmWindowGetRow(window);
    if (notify.Is<ChildClosing>()) SaveOpenState(row, false);
    if (window == GM_WINDOW_MISSIONS && isClosed) CallChild(GM_CHILD_PARTY, GmPartySetMissionsOpen, false);
    if (window == GM_WINDOW_TRADE && isClosed) RefreshTradeButton();
    if (window == GM_WINDOW_ALL_BAGS && isOpened)
        CallChild(GmWindowCode(GM_WINDOW_INVENTORY), GmInventoryAllBagsOpened);
    if (window == GM_WINDOW_ALL_BAGS && isClosed)
        CallChild(GmWindowCode(GM_WINDOW_INVENTORY), GmInventoryAllBagsClosed);
}

void CGmView::OnStartIconNotify(StartMenuItem item, const FrameNotifyMsg & notify) {
    const u32 childCode = GmStartIconCode(item);
    if (const auto * click = notify.As<BtnClicked>()) {
        if (!click->isDoubleClick)
            ActivateStartMenuItem(item);  // a second click would close the window that the first one opened
        return;
    }
    if (notify.Is<StartMenuIconRemoved>()) return StartMenuIconRemove(item, Id(), childCode);
    if (const auto * moved = notify.As<StartMenuIconMoved>())
        StartMenuIconDrop(item, Id(), childCode, FrameMapPoint(FRAME_ROOT, moved->point, Id()));
}

void CGmView::OnChildClicked(u32 childCode) {
    switch (childCode) {
    case GM_CHILD_LEVEL_PROGRESS: OpenWindow(GM_WINDOW_DECK_BUILDER, nullptr); return;
    case GM_CHILD_TRADE_BUTTON: return FrameBroadcast(TradeStart{AvSelectGetTarget()});
    case GM_CHILD_WORLD_MAP: return CloseWorldMap();
    }
}

// Only generic notifications need their sender's code; the type of the others identifies the sender.
void CGmView::OnNotify(const FrameNotifyMsg & notify) {
    const u32 code = notify.childCode;
    if (code >= GM_CHILD_WINDOWS && code < GmWindowCode(GM_WINDOW_COUNT))
        OnWindowNotify(static_cast<GmWindow>(code - GM_CHILD_WINDOWS), notify);
    if (code >= GM_CHILD_START_ICONS && code < GmStartIconCode(START_MENU_ITEMS))
        return OnStartIconNotify(static_cast<StartMenuItem>(code - GM_CHILD_START_ICONS), notify);
    if (notify.Is<BtnClicked>()) return OnChildClicked(code);
    if (notify.Is<DlgYes>() && code == GM_CHILD_STOP_OBSERVING) return FrameBroadcast(TravelToOwnMap{});
    if (notify.Is<DlgYes>() && code == GM_CHILD_NOTICES) return EventQuit();

    if (const auto * chosen = notify.As<StartMenuChosen>()) return ActivateStartMenuItem(chosen->item);
    if (const auto * drop = notify.As<StartMenuDropped>())
        return StartMenuIconDrop(drop->item, Id(), GmStartIconCode(drop->item), drop->point);

    if (notify.Is<GmInventoryBagRequested>()) return CloseWindow(GM_WINDOW_ALL_BAGS);
    if (auto * query = notify.As<IsAllBagsWindowOpen>())
        query->isOpen = GetWindow(GM_WINDOW_ALL_BAGS) != FRAME_NONE;
    if (notify.Is<WeaponSetsRequested>()) return ToggleWindow(GM_WINDOW_WEAPON_SETS);
    if (notify.Is<PvpItemsRequested>() && !m_isInMission && CharCliPlayerIsPvp())
        ToggleWindow(GM_WINDOW_PVP_ITEMS);

    if (notify.Is<GmTradeBegan>()) {
        OpenWindow(GM_WINDOW_INVENTORY, nullptr);
        FrameSetForm(Id(), u"GmView-Trade");
        SetChildVisible(GM_CHILD_TRADE_BUTTON, false, GM_HIDE_NOT_NEEDED);
    }

    if (const auto * mission = notify.As<GmMissionChosen>())
        CallChild(GM_CHILD_PARTY, GmPartyStartMission, *mission);
    if (const auto * choice = notify.As<MissionChoice>()) OpenWindow(GM_WINDOW_MISSIONS, choice);
    if (const auto * party = notify.As<GmPartyWindowRequest>()) OpenExtraPartyWindow(*party, notify.frame);
    if (auto * closing = notify.As<ChildClosing>(); code == GM_CHILD_PARTY || code == GM_CHILD_EXTRA_PARTY)
        if (closing) OnPartyClosing(code, *closing);
    if (const auto * flag = notify.As<GmMapFlagDropped>())
        CallChild(GM_CHILD_COMPASS, CompassPlaceFlag, flag->position);
}
