// What happens to what the player chooses: targets, items, trade.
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

void CGmView::Select(u32 agent, u32 player, u32 flags) {
    if (AvValidate(agent)) AvSelectSetTarget(agent);
    if (!m_isSuppressing) {  // observers and the dead see what he sees
        if (GmCanFocusPlayer(player))
            CharCliFocusPlayer(player);
        else if (GmCanFocusAgent(agent))
            CharCliFocusAgent(agent);
    }
    if (flags & SELECT_BY_CLICK) CamResetSelectTimer();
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
    const bool isIdle = m_isSuppressing || !own || agent == own || (AvGetCharFlags(own) & CHAR_STATUS_DEAD) ||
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
    GmAgentAct(action, agent, isSingleClick);
}

// Who tries again and again to fight in a town is told where one can.
void CGmView::WarnOfOutpost() {
    constexpr f32 OFTEN = 5;
    constexpr u32 HINT = 0x10000000, SHOWN_MS = 15000, KIND = 18;
    constexpr u32 PEACEFUL_REGIONS[] = {7, 11};
    constexpr TextId TEXT_NO_FIGHTS_HERE{2243};
    const u32 region = ConstMissionGet(MissionCliGetMapId()).region;
    if (MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP || !std::ranges::count(PEACEFUL_REGIONS, region))
        return;
    if (++m_outpostActions < OFTEN) return;
    m_outpostActions = 0;
    FrameBroadcast(HintShow{HINT, TextEncode(TEXT_NO_FIGHTS_HERE), 0, SHOWN_MS, KIND});
}

// --- items --------------------------------------------------------------------------------------------

void CGmView::ListenToItems() {
    Listen<AgentSelect>(&CGmView::OnSelect);
    Listen<PlayerSelect>(&CGmView::OnSelectPlayer);
    Listen<ItemEquip>(&CGmView::OnItemEquip);
    Listen<ItemMove>(&CGmView::OnItemMove);
    Listen<ItemPickedUp>(&CGmView::OnPickedUp);
    Listen<BagPlaced>(&CGmView::OnBagPlaced);
    Listen<ItemRemoved>(&CGmView::OnItemRemoved);
    Listen<ItemUnequipped>(&CGmView::OnItemUnequipped);
    Listen<ItemTaken>(&CGmView::OnItemTaken);
    Listen<ItemChanged>(&CGmView::OnItemChanged);
    Listen<ItemLookChanged>(&CGmView::OnItemLook);
    Listen<SalvageRemember>(&CGmView::OnSalvageRemember);
    Listen<SalvageOffered>(&CGmView::OnSalvageOffered);
    Listen<SalvageEnded>(&CGmView::CloseShown<GM_WINDOW_SALVAGE>);
    Listen<SalvageAccepted>(&CGmView::OnSalvageAccepted);
    Listen<SalvageAcceptedWhole>(&CGmView::OnSalvageAccepted);
    Listen<ItemUpgrade>(&CGmView::OnUpgrade);
    Listen<UpgradeStarted>(&CGmView::OnUpgradeStarted);
    Listen<UpgradeReady>(&CGmView::OnUpgradeReady);
    Listen<UpgradeEnded>(&CGmView::CloseShown<GM_WINDOW_UPGRADE>);
    Listen<ServiceOffered>(&CGmView::OnService);
    Listen<TradeAsk>(&CGmView::OnTradeAsk);
    Listen<TradeAsked>(&CGmView::OnTradeAsked);
    Listen<ExamineTarget>(&CGmView::Examine);
    Listen<ExamineToggle>(&CGmView::ToggleExamine);
}

void CGmView::OnItemEquip(const ItemEquip & equip) {
    if (VERIFY(equip.item && equip.agent)) GmItemEquipOnAgent(equip.item, equip.agent);
}

// The first thing that a new player picks up shows him where his things are.
void CGmView::OnPickedUp(const ItemPickedUp & picked) {
    constexpr u32 FIRST_WORLD = 1, TYPE_KEY = 6, TYPE_GOLD = 20;
    if (!PrefGetFlag(PREF_FLAG_OPEN_FIRST_BAG)) return;
    if (MissionCliGetMapWorld() == FIRST_WORLD) {
        const u32 type = ItemCliGetData(picked.item).type;
        if (type == TYPE_KEY || type == TYPE_GOLD) return;
        if (const FrameId inventory = OpenWindow(GM_WINDOW_INVENTORY, nullptr))
            FrameSend(inventory, GmInventoryOpenBag{0});
    }
    PrefSetFlag(PREF_FLAG_OPEN_FIRST_BAG, 0);
}

void CGmView::OnBagPlaced(const BagPlaced & placed) {
    if (const PrefFlag flag = VnBagPrefFlag(placed.bag); flag < PREF_FLAGS) PrefSetFlag(flag, 1);
}

void CGmView::OnItemRemoved(const ItemRemoved & removed) {
    UiIconForgetItem(removed.item);
    CloseAskDrop(removed.item);
}
void CGmView::OnItemUnequipped(const ItemUnequipped & removed) { CloseAskDrop(removed.item); }
void CGmView::CloseAskDrop(u32 item) {  // something else may get its number, and would be dropped
    const FrameId question = Living(GM_CHILD_ASK_DROP);
    if (question && FrameGetUserData(question) == item) FrameDestroy(question);
}
void CGmView::OnItemTaken(const ItemTaken & taken) { UiIconForgetItem(taken.item); }
void CGmView::OnItemChanged(const ItemChanged & changed) { UiIconInvalidateItem(changed.item); }
void CGmView::OnItemLook(const ItemLookChanged & changed) { UiIconInvalidateItem(changed.item); }

constexpr u32 SPLIT_STYLES = FRAME_STYLE_POPUP | FRAME_STYLE_MODAL;  // in the middle of the screen

static FrameId MakeSplit(FrameId frame) {
    if (frame) FrameSubclass(frame, UiCtlDlgProc);
    return frame;
}

void CGmView::OnItemMove(const ItemMove & move) {
    constexpr TextId TEXT_HOW_MANY{32942}, TEXT_MOVE{32945};
    if (!move.asksHowMany)
        return GmItemMoveToBag(move.item, ItemCliGetQuantity(move.item), move.bag, move.slot);
    const GmSplit split = {move.item, TextEncode(TEXT_HOW_MANY), TextEncode(TEXT_MOVE)};
    Drop(GM_CHILD_SPLIT_MOVE);
    if (const FrameId frame = MakeSplit(Make(GmItemSplitProc, GM_CHILD_SPLIT_MOVE, SPLIT_STYLES, &split)))
        FrameSend(frame, GmSplitSetPlace{move.bag, move.slot});
}

static void DropOne(u32 item, u32 quantity) {
    if (ItemCliValidate(item) && MissionCliGetMap() == MISSION_MAP_GAME) CharCliDropItem(item, quantity);
}

void CGmView::DropItem(u32 item) {
    constexpr TextId TEXT_HOW_MANY{806}, TEXT_DROP{807}, TEXT_WHILE_TRADING{1111}, TEXT_AFTER_TRADE{1112};
    constexpr u32 A_MINUTE_MS = 60000;
    if (!ItemCliValidate(item)) return;
    if (ItemCliGetQuantity(item) > 1) {
        const GmSplit split = {item, TextEncode(TEXT_HOW_MANY), TextEncode(TEXT_DROP)};
        Drop(GM_CHILD_SPLIT_DROP);
        MakeSplit(Make(GmItemSplitProc, GM_CHILD_SPLIT_DROP, SPLIT_STYLES, &split));
        return;
    }
    GmTradeIsBusy ask;  // one may be talked into dropping what one meant to trade
    Tell(GmWindowCode(GM_WINDOW_TRADE), ask);
    const bool isAfterTrade = TimeGetMs() - m_lastTrade < A_MINUTE_MS;
    if (!ask.answer && !isAfterTrade) return DropOne(item, 1);
    const CodedChar * text =
        TextEncode(ask.answer ? TEXT_WHILE_TRADING : TEXT_AFTER_TRADE, {{TEXT_CODED1, ItemCliGetName(item)}});
    if (const FrameId question = Ask(GM_CHILD_ASK_DROP, DLGMSG_STYLE_NOTICE, text))
        FrameSetUserData(question, item);
}

void CGmView::DropGold() {
    constexpr TextId TEXT_HOW_MUCH{809}, TEXT_DROP{808};
    if (ItemCliGetGold() < 2) {  // there is nothing to ask
        CharCliDropGold(1);
        return;
    }
    const GmSplit split = {0, TextEncode(TEXT_HOW_MUCH), TextEncode(TEXT_DROP)};
    Drop(GM_CHILD_SPLIT_GOLD);
    MakeSplit(Make(GmGoldSplitProc, GM_CHILD_SPLIT_GOLD, SPLIT_STYLES, &split));
}

// --- salvage and upgrades -------------------------------------------------------------------------------

void CGmView::OnSalvageRemember(const SalvageRemember & remember) {
    m_salvage = {remember.item, remember.tool, 0, 0};
}
void CGmView::OnSalvageAccepted() { ItemCliSalvageAccept(); }

void CGmView::OnSalvageOffered(const SalvageOffered & offered) {
    constexpr u32 NEVER = 0x1100, HAS_UPGRADES = 0x4110000, IS_CUSTOM = 0x800000, IS_WORTHY = 0x420000,
                  EXPERT = 3;
    constexpr TextId TEXT_CANNOT{2516}, TEXT_LOSES_ALL{31618}, TEXT_IS_LOST{44178};
    if (!ItemCliValidate(offered.item)) return;
    const u32 flags = ItemCliGetData(offered.item).flags;
    const bool isMaterial = ItemCliGetFormula(offered.item) != ITEM_NO_FORMULA && !(flags & NEVER);
    if (!isMaterial && !(flags & HAS_UPGRADES)) {
        CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_CANNOT));
        ItemCliSalvageCancel();
        return;
    }
    const CodedChar * name = ItemCliGetName(offered.item);
    if (ItemCliGetGrip(m_salvage.tool) == EXPERT) {
        if (!(flags & IS_WORTHY))
            ItemCliSalvageMaterials();
        else
            Ask(GM_CHILD_ASK_SALVAGE, DLGMSG_STYLE_QUESTION,
                TextEncode(TEXT_LOSES_ALL, {{TEXT_CODED1, name}}));
        return;
    }
    if (isMaterial && !(flags & (HAS_UPGRADES | IS_CUSTOM | IS_WORTHY))) {
        ItemCliSalvageMaterials();
        return;
    }
    if (flags & IS_CUSTOM) {
        Ask(GM_CHILD_ASK_SALVAGE_WHOLE, DLGMSG_STYLE_QUESTION,
            TextEncode(TEXT_IS_LOST, {{TEXT_CODED1, name}}));
        return;
    }
    const GmSalvage salvage = {offered.item,
                               {offered.components[0], offered.components[1], offered.components[2]},
                               m_salvage.item,
                               m_salvage.tool};
    // A window that cannot be shown would leave the server waiting.
    if (!OpenWindow(GM_WINDOW_SALVAGE, &salvage)) ItemCliSalvageCancel();
}

void CGmView::OnUpgrade(const ItemUpgrade & upgrade) {
    m_upgrade = {upgrade.item, upgrade.component, upgrade.kind, 0};
    if (ItemCliValidate(upgrade.item)) ItemCliUpgradeStart(ItemCliGetInventoryId(upgrade.item), upgrade.item);
}

void CGmView::OnUpgradeStarted(const UpgradeStarted & started) {
    m_upgrade.present = started.presentUpgrade;
    ItemCliUpgradeApply(m_upgrade.kind, m_upgrade.tool);
}

void CGmView::OnUpgradeReady() {
    const GmUpgrade upgrade = {m_upgrade.item, m_upgrade.tool, m_upgrade.present, m_upgrade.kind};
    OpenWindow(GM_WINDOW_UPGRADE, &upgrade);
}

void CGmView::OnSplit(const FrameNotifyMsg & notify, const SplitDone & split) {
    if (notify.childCode == GM_CHILD_SPLIT_GOLD) CharCliDropGold(split.number);
    if (notify.childCode == GM_CHILD_SPLIT_DROP) DropOne(split.item, split.number);
    if (notify.childCode != GM_CHILD_SPLIT_MOVE) return;
    const auto place = FrameAsk<GmSplitGetPlace>(notify.frame);
    GmItemMoveToBag(split.item, split.number, place.bag, place.slot);
}

void CGmView::OnAnswer(const FrameNotifyMsg & notify, bool isYes) {
    const u32 code = notify.childCode;
    if (!isYes && (code == GM_CHILD_ASK_SALVAGE || code == GM_CHILD_ASK_SALVAGE_WHOLE))
        ItemCliSalvageCancel();
    if (!isYes) return;
    switch (code) {
    case GM_CHILD_ASK_SALVAGE: ItemCliSalvageMaterials(); return;
    case GM_CHILD_ASK_SALVAGE_WHOLE: ItemCliSalvageAccept(); return;
    case GM_CHILD_ASK_DROP: return DropOne(static_cast<u32>(FrameGetUserData(notify.frame)), 1);
    case GM_CHILD_ASK_LEAVE: return FrameBroadcast(TravelToOwnMap{});
    case GM_CHILD_NOTICES: return EventQuit();
    }
}

// --- merchants and trade --------------------------------------------------------------------------------

void CGmView::OnService(const ServiceOffered & offered) {
    constexpr u32 ADJUST_FACTION = 6, UNLOCK_FIRST = 8, UNLOCK_LAST = 9;
    const ServiceOffer * offer = offered.offer;
    if (!VERIFY(offer)) return;
    const bool isLarge = offer->service >= UNLOCK_FIRST && offer->service <= UNLOCK_LAST;
    const GmWindow window = offer->service == ADJUST_FACTION ? GM_WINDOW_FACTION_VENDOR : GM_WINDOW_VENDOR;
    if (offer->isNew) {
        m_npc = offer->agent;
        CloseNpcWindows();
        CloseWindow(window);
    }
    FrameId frame = Window(window);
    const bool isThere = frame;
    if (!isThere) frame = OpenWindow(window, nullptr);
    if (!frame) return;
    if (window == GM_WINDOW_VENDOR && (!isThere || (isLarge && !FrameGetUserData(frame)))) {
        FrameSetUserData(frame, isLarge);
        FrameSetForm(Id(), isLarge ? u"GmView-Vendor-Big" : u"GmView-Vendor");
        if (isLarge) {
            FrameSubclassFlags(frame, UiCtlDlgProc, UI_DLG_KEEPS_QUIET, 0);
        } else {
            PrefPlace place;
            FramePlacement placement;
            PrefGetWindow(PREF_WINDOW_VENDOR, &place);
            PrefWindowToPlacement(place, &placement);
            FrameSetPosition(frame, placement);
        }
    }
    if (!isThere) {
        const CodedChar * name = AvValidate(offer->agent) ? CharCliAgentGetName(offer->agent) : nullptr;
        FrameSetTitle(frame, name ? name : TextEncode(TEXT_UNKNOWN));
    }
    FrameSend(frame, GmVendorOffer{offer});
}

static bool IsTradePartner(u32 agent) {
    const u32 player = AvValidate(agent) ? AvGetPlayerId(agent) : 0;
    return player && player != MissionCliGetPlayerId() && AvGetAllegiance(agent) != CHAR_ENEMY;
}

void CGmView::RefreshTradeButton() {
    if (!Living(GM_CHILD_TRADE_BUTTON)) return;
    GmTradeIsBusy ask;
    Tell(GmWindowCode(GM_WINDOW_TRADE), ask);
    ShowChild(GM_CHILD_TRADE_BUTTON, !ask.answer && IsTradePartner(AvSelectGetTarget()), GM_HIDE_OWN);
}

void CGmView::OnTradeAsk(const TradeAsk & ask) {
    if (!IsTradePartner(ask.agent)) return;
    if (Window(GM_WINDOW_TRADE)) {
        GmTradeGetPartner partner;
        Tell(GmWindowCode(GM_WINDOW_TRADE), partner);
        if (partner.player == AvGetPlayerId(ask.agent))
            return Tell(GmWindowCode(GM_WINDOW_TRADE), GmTradeShow{});
        CloseWindow(GM_WINDOW_TRADE);
        TradeCliCancel();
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
