// What happens to what the player chooses: targets, and whom he trades with.
#include "base/rtl/time.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclicall.h"
#include "qv/char/chclivendor.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclitool.h"
#include "qv/mission/mscli.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/vendor/vnbag.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uimessage.h"

// --- targets ------------------------------------------------------------------------------------------

void CGmView::OnSelect(const AgentSelect & select) {
    Select(select.agent, AvGetPlayerId(select.agent), select.flags);
}

void CGmView::OnSelectPlayer(const PlayerSelect & select) {
    Select(CharCliPlayerGetAgent(select.player), select.player, select.flags);
}

void CGmView::Select(u32 agent, PlayerId player, u32 flags) {
    if (AvValidate(agent)) AvSelectSetTarget(agent);
    if (!IsSuppressing()) {  // observers and the dead see what he sees
        if (GmCanFocusPlayer(player))
            CharCliFocusPlayer(player);
        else if (GmCanFocusAgent(agent))
            CharCliFocusAgent(agent);
    }
    if (flags & SELECT_BY_CLICK) {
        FrameSetFocus(FRAME_NONE);  // what he does with that one needs the keys
        CamResetSelectTimer();
    }
    if (!(flags & SELECT_NO_ACTION)) Interact(agent, false, flags);
}

static bool IsPeaceful(u32 agent) {  // somebody whom one click only selects
    return AvGetType(agent) == AV_TYPE_CHAR && AvGetAllegiance(agent) < CHAR_NEUTRAL &&
           AvGetAllegiance(agent) != CHAR_ENEMY;
}

void CGmView::Interact(u32 agent, bool calls, u32 flags) {
    if (!VERIFY(!(flags & SELECT_NO_ACTION)) || !AvValidate(agent) || m_isObserver) return;
    const u32 own = CharCliAgentGetControlled();
    const bool isSingleClick = (flags & (SELECT_BY_CLICK | SELECT_DOUBLE_CLICK)) == SELECT_BY_CLICK;
    const bool isIdle = IsSuppressing() || !own || agent == own || (AvGetCharFlags(own) & CHAR_STATUS_DEAD) ||
                        (isSingleClick && (m_clickOnlySelects || IsPeaceful(agent)));
    GmAction action = isIdle ? GM_ACTION_NONE : GmAgentGetAction(agent);
    if (calls && action != GM_ACTION_NONE && action != GM_ACTION_TRADE) action = GM_ACTION_GO;
    if (action == GM_ACTION_NONE) {
        if (isSingleClick || !GmChatIsCallKeyDown()) return;
        const bool isDead = AvIsCharKnown(agent) && AvGetCharFlags(agent) & CHAR_STATUS_DEAD;
        CharCliCallTarget(isDead ? CHAR_CALL_DEAD : CHAR_CALL_TARGET, agent);
        return;
    }
    if (action == GM_ACTION_ATTACK) WarnOfOutpost();
    if (flags & SELECT_BY_CLICK) CamResetClickTimer();
    GmAgentAct(action, agent);
}

// Who tries again and again to fight in a town is told where one can.
void CGmView::WarnOfOutpost() {
    constexpr f32 OFTEN = 5;
    constexpr u32 HINT = 0x10000000, SHOWN_MS = 15000, KIND = 18;
    constexpr u32 PEACEFUL_REGIONS[] = {7, 11};
    const u32 region = ConstMissionGet(MissionCliGetMapId()).region;
    if (MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP || !std::ranges::count(PEACEFUL_REGIONS, region))
        return;
    if (++m_outpostActions < OFTEN) return;
    m_outpostActions = 0;
    FrameBroadcast(HintShow{HINT, TextEncode(TEXT_NO_FIGHTS_HERE), 0, SHOWN_MS, KIND});
}

void CGmView::ListenToChoices() {
    Listen<AgentSelect>(&CGmView::OnSelect);
    Listen<PlayerSelect>(&CGmView::OnSelectPlayer);
    Listen<ServiceOffered>(&CGmView::OnService);
    Listen<TradeAsk>(&CGmView::OnTradeAsk);
    Listen<TradeAsked>(&CGmView::OnTradeAsked);
}

// --- merchants and trade --------------------------------------------------------------------------------

void CGmView::OnService(const ServiceOffered & offered) {
    const ServiceOffer * offer = offered.offer;
    if (!VERIFY(offer)) return;
    const bool isLarge = offer->service == SERVICE_GUILD_REGISTER || offer->service == SERVICE_GUILD_TABARD;
    const GmWindow window =
        offer->service == SERVICE_GUILD_FACTION ? GM_WINDOW_FACTION_VENDOR : GM_WINDOW_VENDOR;
    if (offer->isNew) {
        m_npc = offer->agent;
        CloseNpcWindows();
        for (const GmWindow former : {GM_WINDOW_VENDOR, GM_WINDOW_FACTION_VENDOR}) CloseWindow(former);
    }
    FrameId frame = Window(window);
    const bool isThere = frame;
    if (!isThere) frame = OpenWindow(window, nullptr);
    if (!frame) return;
    if (window == GM_WINDOW_VENDOR && (!isThere || (isLarge && !FrameGetUserData(frame)))) {
        FrameSetUserData(frame, isLarge);
        FrameSetForm(Id(), isLarge ? u"GmView-Vendor-Big" : u"GmView-Vendor");
        if (isLarge)
            FrameSubclassFlags(frame, UiCtlDlgProc, UI_DLG_KEEPS_QUIET, 0);
        else
            UiPlaceByPref(frame, PREF_WINDOW_VENDOR);
    }
    if (!isThere) {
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
    if (!Living(GM_CHILD_TRADE_BUTTON)) return;
    const FrameId trade = Window(GM_WINDOW_TRADE);
    ShowChild(GM_CHILD_TRADE_BUTTON, !(trade && GmTradeIsBusy(trade)) && IsTradePartner(AvSelectGetTarget()),
              GM_HIDE_OWN);
}

void CGmView::OnTradeAsk(const TradeAsk & ask) {
    if (!IsTradePartner(ask.agent)) return;
    if (const FrameId trade = Window(GM_WINDOW_TRADE)) {
        if (GmTradeGetPartner(trade) == AvGetPlayerId(ask.agent)) return GmTradeShow(trade);
        if (!TradeCliCancel()) return;  // the server is still busy with it
        CloseWindow(GM_WINDOW_TRADE);
    }
    CharCliTradeRequest(ask.agent);
}

void CGmView::OnTradeAsked(const TradeAsked & asked) {
    constexpr u32 SOUND_ASKED = 134899;
    if (!CharCliPlayerGetAgent(asked.player)) return;
    GmRecordPlayerMet(asked.player, FRIEND_TRADED);
    if (asked.prompt) {
        UiPlaySound(SOUND_ASKED);
    } else {
        OpenWindow(GM_WINDOW_INVENTORY, nullptr);
        ShowChild(GM_CHILD_TRADE_BUTTON, false, GM_HIDE_OWN);
    }
    OpenWindow(GM_WINDOW_TRADE, &asked);
    FrameSetForm(Id(), asked.prompt ? u"GmView-Trade-Prompt" : u"GmView-Trade");
}
