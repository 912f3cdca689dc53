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
static const GmWindowRow & GetRowWithKey(GmWindow window) {
    for (const u32 first : {GM_WINDOW_COMMANDER1, GM_WINDOW_HERO_PET1}) {
        const GmCommander * commander = window >= first ? GmHeroCommanderGetBySlot(window - first) : nullptr;
        if (commander && commander->rosterPosition >= 0)
            return GmWindowGetRow(static_cast<GmWindow>(first + static_cast<u32>(commander->rosterPosition)));
    }
    return GmWindowGetRow(window);
}

static void ShowHotkey(FrameId frame, GmWindow window) {
    const GmWindowRow & row = GetRowWithKey(window);
    UiDlgShowActionKey(frame, row.item < START_MENU_ITEMS ? StartMenuItemGetAction(row.item) : row.action);
}

static void SavePlacement(FrameId frame, PrefWindow pref) {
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
    const u32 code = GmWindowCode(window);
    if (const FrameId openFrame = LiveChild(code)) {
        if (!param) {
            FrameActivate(openFrame);
            return openFrame;
        }
        FrameDestroy(openFrame);
    }
    const FrameId frame = CreateChild(row.proc, code, row.styles, param, row.name);
    if (!frame) return FRAME_NONE;
    if (m_hideReasons[code]) FrameShow(frame, false);
    FrameSubclass(frame, UiCtlDlgProc, row.dialogFlags);
    if (row.title != TEXT_NONE) FrameSetTitle(frame, TextEncode(row.title));
    ShowHotkey(frame, window);
    FrameSetForm(Id(), u"GmView-Dialog");
    if (row.pref != PREF_WINDOWS) {
        UiApplyPlacement(frame, row.pref);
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
    if (Window(window))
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
        if (const FrameId frame = Window(static_cast<GmWindow>(window)); frame && window != GM_WINDOW_TRADE)
            FrameClose(frame);
    CallChild(GM_CHILD_CHAT, GmChatClose);
}

void CGmView::OnKeyRemap() {
    for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
        if (const FrameId frame = Window(static_cast<GmWindow>(window)))
            ShowHotkey(frame, static_cast<GmWindow>(window));
}

// --- placement ----------------------------------------------------------------------------------------

void CGmView::OnWindowPlaced(const UiDlgPlacementChanged & placed) {
    if (!FrameIsValid(placed.frame) || FrameGetParent(placed.frame) != Id()) return;
    const u32 code = FrameGetChildId(placed.frame);
    if (code == GM_CHILD_PARTY) return SavePlacement(placed.frame, PREF_WINDOW_PARTY);
    if (code < GM_CHILD_WINDOWS || code >= GmWindowCode(GM_WINDOW_COUNT)) return;
    const GmWindow window = static_cast<GmWindow>(code - GM_CHILD_WINDOWS);
    const PrefWindow pref = window == GM_WINDOW_VENDOR ? PREF_WINDOW_VENDOR : GmWindowGetRow(window).pref;
    if (pref != PREF_WINDOWS) SavePlacement(placed.frame, pref);
}

void CGmView::ApplyLayout(const InterfaceWindow & window) {
    const FrameId frame = LiveChild(window.code);
    if (!frame) return;
    UiApplyPlacement(frame, window.pref);
    ShowChild(window.code, window.isAlwaysShown || PrefGetWindowVisible(window.pref), GM_HIDE_PREFERENCE);
}

void CGmView::OnLayoutQuery(InterfaceLayoutQuery & query) {
    static InterfaceLayout s_layout;
    s_layout = GmGetLayout(m_isObserver);
    s_layout.parent = Id();
    query.layout = &s_layout;
}

void CGmView::OnPrefWindow(const PrefMsgWindow & pref) {
    const InterfaceLayout & layout = GmGetLayout(m_isObserver);
    for (u32 i = layout.count; i--;)
        if (layout.windows[i].pref == pref.pref) return ApplyLayout(layout.windows[i]);
}

// --- the start menu -----------------------------------------------------------------------------------

void CGmView::CreateStartIcons() {
    for (u32 i = START_MENU_ITEMS; i--;) {
        const StartMenuItem item = static_cast<StartMenuItem>(i);
        const u32 code = GmStartIconCode(item);
        if (StartMenuItemExists(item) && StartMenuIconIsPlaced(item) && !LiveChild(code))
            StartMenuIconCreate(item, Id(), code);
    }
}

void CGmView::ActivateStartMenuItem(StartMenuItem item) {
    if (item >= START_MENU_ITEMS || !StartMenuItemIsUsable(item)) return;
    switch (item) {
    case START_MENU_CHARACTERS: return FrameBroadcast(QuitRequest{});
    case START_MENU_WORLD_MAP: return ToggleWorldMap();
    case START_MENU_OBSERVE_STOP: return ConfirmLeave();
    case START_MENU_OPTIONS: return FrameBroadcast(OptionsOpen{});
    case START_MENU_PARTY: return TogglePartyWindow();
    default:
        for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
            if (GmWindowGetRow(static_cast<GmWindow>(window)).item == item)
                return ToggleWindow(static_cast<GmWindow>(window));
    }
}

void CGmView::ConfirmLeave() {
    constexpr TextId TEXT_STOP_WATCHING{830};
    UiMessageCreate(Id(), GM_CHILD_CONFIRM_LEAVE, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_STOP_WATCHING));
}

// --- party windows ------------------------------------------------------------------------------------

void CGmView::OpenPartyWindow() {
    if (const FrameId openFrame = LiveChild(GM_CHILD_PARTY)) return FrameActivate(openFrame);
    if (!(m_isObserver ? PartyCliIsObservedParty() : PartyCliGetPartyId() != 0)) return;
    const FrameId frame = CreateChild(PtFrameProc, GM_CHILD_PARTY, FRAME_STYLE_POPUP, nullptr, u"Party");
    if (!frame) return;
    if (m_hideReasons[GM_CHILD_PARTY]) FrameShow(frame, false);
    if (Window(GM_WINDOW_MISSIONS)) GmPartyMissionsOpen(frame, true);
    FrameSetForm(Id(), m_isGameMap ? u"GmView-Party" : u"GmView-Party-Town");
    UiApplyPlacement(frame, PREF_WINDOW_PARTY);
    FrameSetHeight(frame, 0);
}

void CGmView::TogglePartyWindow() {
    const bool isOpen = LiveChild(GM_CHILD_PARTY);
    if (!m_isObserver) {
        if (m_isGameMap && isOpen) return DestroyChild(GM_CHILD_PARTY);
        if (m_isGameMap || isOpen) OpenPartyWindow();
        return;
    }
    const bool mustShow = IsHiddenBy(GM_CHILD_PARTY, GM_HIDE_NOT_NEEDED);
    ShowChild(GM_CHILD_PARTY, mustShow, GM_HIDE_NOT_NEEDED);
    for (const FrameId child : FrameGetChildren(Id()))
        if (FrameGetChildId(child) == GM_CHILD_EXTRA_PARTY) FrameShow(child, mustShow);
    PrefSetFlag(PREF_FLAG_OBSERVE_PARTY, mustShow);
    if (mustShow && !isOpen) OpenPartyWindow();
}

// Observers can watch several parties: each new window opens above the button that requested it.
void CGmView::OpenExtraPartyWindow(const GmPartyWindowRequest & request, FrameId requester) {
    const bool isMainShown = LiveChild(GM_CHILD_PARTY) && !m_hideReasons[GM_CHILD_PARTY];
    if (!m_isObserver || m_extraPartyWindows + isMainShown >= MissionCliGetTeamCount()) return;
    const FrameId frame = CreateChild(PtFrameProc, GM_CHILD_EXTRA_PARTY, FRAME_STYLE_POPUP);
    if (!frame) return;
    ++m_extraPartyWindows;
    GmPartyObserve(frame, request.party);
    const f32 width = FrameGetGeometry(requester).size.x;  // a party window has no preferred width
    const Coord2f size = {width, FrameCalcSize(frame, {width, 0}).y};
    const Coord2f anchor =
        FrameMapPoint(requester, {(request.beside.x0 + request.beside.x1) / 2, request.beside.y1}, Id());
    FrameSetRect(frame, {anchor.x - size.x / 2, anchor.y}, size);
}

// An observer's main party window is hidden instead of closed.
void CGmView::OnPartyClosing(u32 code, ChildClosing & closing) {
    if (!m_isObserver) return;
    if (code == GM_CHILD_PARTY) {
        ShowChild(GM_CHILD_PARTY, false, GM_HIDE_NOT_NEEDED);
        closing.isRefused = true;
    } else if (m_extraPartyWindows) {
        --m_extraPartyWindows;
    }
    if (!m_extraPartyWindows && m_hideReasons[GM_CHILD_PARTY]) PrefSetFlag(PREF_FLAG_OBSERVE_PARTY, 0);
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
        m_npcAgent = offer->agent;
        CloseNpcWindows();
        for (const GmWindow previous : {GM_WINDOW_VENDOR, GM_WINDOW_FACTION_VENDOR}) CloseWindow(previous);
    }
    FrameId frame = Window(window);
    const bool wasOpen = frame;
    if (!wasOpen) frame = OpenWindow(window, nullptr);
    if (!frame) return;
    if (window == GM_WINDOW_VENDOR && (!wasOpen || (isLargeWindow && !FrameGetUserData(frame)))) {
        FrameSetUserData(frame, isLargeWindow);
        FrameSetForm(Id(), isLargeWindow ? u"GmView-Vendor-Big" : u"GmView-Vendor");
        if (isLargeWindow)
            FrameSubclassFlags(frame, UiCtlDlgProc, UI_DLG_NO_PLACEMENT_EVENT, 0);
        else
            UiApplyPlacement(frame, PREF_WINDOW_VENDOR);
    }
    if (!wasOpen) {
        const CodedChar * name = AvValidate(offer->agent) ? CharCliAgentGetName(offer->agent) : nullptr;
        FrameSetTitle(frame, name ? name : TextEncode(TEXT_UNKNOWN));
    }
    GmVendorOffer(frame, *offer);
}

static bool IsTradePartner(u32 agent) {
    const PlayerId player = AvValidate(agent) ? AvGetPlayerId(agent) : PlayerId{};
    return player && player != MissionCliGetPlayerId() && AvGetAllegiance(agent) != CHAR_ENEMY;
}

void CGmView::RefreshTradeButton() {
    if (!LiveChild(GM_CHILD_TRADE_BUTTON)) return;
    const FrameId tradeWindow = Window(GM_WINDOW_TRADE);
    ShowChild(GM_CHILD_TRADE_BUTTON,
              !(tradeWindow && GmTradeIsBusy(tradeWindow)) && IsTradePartner(AvSelectGetTarget()),
              GM_HIDE_NOT_NEEDED);
}

void CGmView::OnTradeStart(const TradeStart & start) {
    if (!IsTradePartner(start.agent)) return;
    if (const FrameId tradeWindow = Window(GM_WINDOW_TRADE)) {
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
    if (request.prompt) {
        UiPlaySound(TRADE_REQUEST_SOUND);
    } else {
        OpenWindow(GM_WINDOW_INVENTORY, nullptr);
        ShowChild(GM_CHILD_TRADE_BUTTON, false, GM_HIDE_NOT_NEEDED);
    }
    OpenWindow(GM_WINDOW_TRADE, &request);
    FrameSetForm(Id(), request.prompt ? u"GmView-Trade-Prompt" : u"GmView-Trade");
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
void CGmView::OnTemplateQuery(IsTemplateOpen & query) {
    query.answer = query.dialog < GM_TEMPLATE_WINDOWS && Window(GetTemplateWindow(query.dialog));
}
void CGmView::OnTemplateLoad(const TemplateLoad & load) {
    const GmWindow window = GetTemplateWindow(GM_WINDOW_TEMPLATE_LOAD_EQUIPMENT, load.type);
    if (!m_isGameMap && !Window(window)) OpenWindow(window, &load);
}
void CGmView::OnTemplateManage(const TemplateManage & manage) {
    if (!Window(GM_WINDOW_TEMPLATE_MANAGE)) OpenWindow(GM_WINDOW_TEMPLATE_MANAGE, &manage);
}
void CGmView::OnTemplateSave(const TemplateSave & save) {
    const GmWindow window = GetTemplateWindow(GM_WINDOW_TEMPLATE_SAVE_EQUIPMENT, save.type);
    if (!Window(window)) OpenWindow(window, &save);
}
void CGmView::OnTemplateCode(const TemplateCode & code) {
    OpenWindow(GetTemplateWindow(GM_WINDOW_TEMPLATE_CODE_EQUIPMENT, code.type), &code);
}

// --- notifications ------------------------------------------------------------------------------------

void CGmView::OnWindowNotify(GmWindow window, const FrameNotifyMsg & notify) {
    const bool isOpened = notify.Is<ChildCreated>(), isClosed = notify.Is<ChildDestroying>();
    const GmWindowRow & row = GmWindowGetRow(window);
    if (notify.Is<ChildClosing>()) SaveOpenState(row, false);
    if (window == GM_WINDOW_MISSIONS && isClosed) CallChild(GM_CHILD_PARTY, GmPartyMissionsOpen, false);
    if (window == GM_WINDOW_TRADE && isClosed) RefreshTradeButton();
    if (window == GM_WINDOW_ALL_BAGS && isOpened)
        CallChild(GmWindowCode(GM_WINDOW_INVENTORY), GmInventoryAllBagsOpened);
    if (window == GM_WINDOW_ALL_BAGS && isClosed)
        CallChild(GmWindowCode(GM_WINDOW_INVENTORY), GmInventoryAllBagsClosed);
}

void CGmView::OnStartIcon(StartMenuItem item, const FrameNotifyMsg & notify) {
    const u32 code = GmStartIconCode(item);
    if (const auto * click = notify.As<BtnClicked>()) {
        if (!click->isDouble)
            ActivateStartMenuItem(item);  // a second click would close the window that the first one opened
        return;
    }
    if (notify.Is<StartMenuIconRemoved>()) return StartMenuIconRemove(item, Id(), code);
    if (const auto * moved = notify.As<StartMenuIconMoved>())
        StartMenuIconDrop(item, Id(), code, FrameMapPoint(FRAME_ROOT, moved->point, Id()));
}

void CGmView::OnChildClicked(u32 code) {
    switch (code) {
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
        return OnStartIcon(static_cast<StartMenuItem>(code - GM_CHILD_START_ICONS), notify);
    if (notify.Is<BtnClicked>()) return OnChildClicked(code);
    if (notify.Is<DlgYes>() && code == GM_CHILD_CONFIRM_LEAVE) return FrameBroadcast(TravelToOwnMap{});
    if (notify.Is<DlgYes>() && code == GM_CHILD_NOTICES) return EventQuit();

    if (const auto * chosen = notify.As<StartMenuChosen>()) return ActivateStartMenuItem(chosen->item);
    if (const auto * drop = notify.As<StartMenuDropped>())
        return StartMenuIconDrop(drop->item, Id(), GmStartIconCode(drop->item), drop->point);

    if (notify.Is<GmInventoryBagRequested>()) return CloseWindow(GM_WINDOW_ALL_BAGS);
    if (auto * query = notify.As<IsAllBagsWindowOpen>())
        query->answer = Window(GM_WINDOW_ALL_BAGS) != FRAME_NONE;
    if (notify.Is<WeaponSetsRequested>()) return ToggleWindow(GM_WINDOW_WEAPON_SETS);
    if (notify.Is<PvpItemsRequested>() && !m_isGameMap && CharCliPlayerIsPvp())
        ToggleWindow(GM_WINDOW_PVP_ITEMS);

    if (notify.Is<GmTradeBegan>()) {
        OpenWindow(GM_WINDOW_INVENTORY, nullptr);
        FrameSetForm(Id(), u"GmView-Trade");
        ShowChild(GM_CHILD_TRADE_BUTTON, false, GM_HIDE_NOT_NEEDED);
    }

    if (const auto * mission = notify.As<GmMissionChosen>())
        CallChild(GM_CHILD_PARTY, GmPartyStart, *mission);
    if (const auto * choice = notify.As<MissionChoice>()) OpenWindow(GM_WINDOW_MISSIONS, choice);
    if (const auto * party = notify.As<GmPartyWindowRequest>()) OpenExtraPartyWindow(*party, notify.frame);
    if (auto * closing = notify.As<ChildClosing>(); code == GM_CHILD_PARTY || code == GM_CHILD_EXTRA_PARTY)
        if (closing) OnPartyClosing(code, *closing);
    if (const auto * flag = notify.As<GmMapFlagDropped>())
        CallChild(GM_CHILD_COMPASS, CompassPlaceFlag, flag->position);
}
