/*
 * Decides what the player can do with an agent and carries it out. GetActions derives a mask of
 * allowed actions and a default one from the agent's type, allegiance and state; both the default
 * action of a click and the menu are built from it. The menu is filled again when it opens, and a
 * chosen entry is turned back into a GmAction for GmAgentPerformAction, which checks that the
 * agent still exists and passes the request to the game client. Nothing is cached but the menu's
 * agent id, so results follow the current state.
 */
#include "qv/ui/game/agent/gmagentaction.h"
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclicall.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/uievents.h"
#include <vector>

// --- possible actions

namespace {

// defaultAction is either GM_ACTION_NONE or an action whose bit is also in allowedMask. FillMenu
// relies on this, because it adds the default entry without looking at the mask.
struct Actions {
    u32 allowedMask;  // a bit for each GmAction
    GmAction defaultAction;
};

constexpr u32 ActionBit(GmAction action) { return 1u << action; }
constexpr Actions GO_WITHOUT_DEFAULT = {ActionBit(GM_ACTION_GO), GM_ACTION_NONE};

// An agent that is not a known character counts as not dead; its flags are not read.
bool IsDead(u32 agent) { return AvIsCharKnown(agent) && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD); }

// Needs an equipped weapon, and both hands free of a bundle.
bool CanAttack() {
    bool unusedIsActive = false;
    const u32 weapon =
        ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), EQUIP_MAIN_HAND, &unusedIsActive);
    return weapon && !CharCliAgentGetBundle(CharCliAgentGetControlled()) &&
           (ItemCliGetData(weapon).flags & ITEM_IS_WEAPON);
}

// The dead can only be walked to, whatever their allegiance. An enemy has the mask 3 (attack 1, go
// 2) if the player can attack, otherwise just 2 with walking as the default.
Actions GetCharacterActions(u32 agent) {
    constexpr Actions GO = {ActionBit(GM_ACTION_GO), GM_ACTION_GO};
    constexpr Actions TALK = {ActionBit(GM_ACTION_GO) | ActionBit(GM_ACTION_TALK), GM_ACTION_TALK};
    constexpr Actions ATTACK = {ActionBit(GM_ACTION_GO) | ActionBit(GM_ACTION_ATTACK), GM_ACTION_ATTACK};
    if (IsDead(agent)) return GO;
    switch (AvGetAllegiance(agent)) {
    case CHAR_ANIMAL:
    case CHAR_ENEMY: return CanAttack() ? ATTACK : GO;
    case CHAR_NEUTRAL: return TALK;
    case CHAR_SELF:
    case CHAR_ALLY:
    // Henchmen are talked to in an outpost; elsewhere they are followed like other allies.
    case CHAR_MINION: return MissionCliGetMap() == MISSION_MAP_OUTPOST && AvIsHenchman(agent) ? TALK : GO;
    default: return GO_WITHOUT_DEFAULT;
    }
}

// Nothing is allowed for an agent that is gone, for an observer, for the player's own agent or
// while the player is dead. The checks by type come after that.
Actions GetActions(u32 agent) {
    const u32 player = CharCliAgentGetControlled();
    if (!AvValidate(agent) || MissionCliIsObserver() || agent == player || IsDead(player))
        return {0, GM_ACTION_NONE};
    switch (AvGetType(agent)) {
    case AV_TYPE_CHAR: break;
    case AV_TYPE_GADGET: return {ActionBit(GM_ACTION_GO) | ActionBit(GM_ACTION_USE), GM_ACTION_USE};
    case AV_TYPE_ITEM: return {ActionBit(GM_ACTION_GO) | ActionBit(GM_ACTION_PICK_UP), GM_ACTION_PICK_UP};
    default: return GO_WITHOUT_DEFAULT;
    }
    Actions actions = GetCharacterActions(agent);
    // Trade is added to the mask but never becomes the default: an allied player has mask 2 | 16 =
    // 18, and a click still follows.
    if (AvGetPlayerId(agent) && AvGetAllegiance(agent) != CHAR_ENEMY)
        actions.allowedMask |= ActionBit(GM_ACTION_TRADE);
    return actions;
}

}  // namespace

GmAction GmAgentGetAction(u32 agent) { return GetActions(agent).defaultAction; }

// --- performing actions

static void AnnounceTarget(u32 agent) {
    CharCliCallTarget(IsDead(agent) ? CHAR_CALL_DEAD : CHAR_CALL_TARGET, agent);
}

static void AttackAgent(u32 agent, bool isAnnounced) {
    CharCliAttack(agent, isAnnounced);
    // An agent that was the automatic target is set as the target once it is attacked.
    if (agent == AvSelectGetAutoTarget()) AvSelectSetTarget(agent);
}

// A living character is followed as it moves. Anything else is approached at the point where it is
// now, and that walk is not announced.
static void GoToAgent(u32 agent, bool isAnnounced) {
    if (AvGetType(agent) == AV_TYPE_CHAR && !IsDead(agent)) {
        CharCliFollow(agent);
        if (isAnnounced) CharCliCallTarget(CHAR_CALL_FOLLOW, agent);
        return;
    }
    const MapPos point = AgentGetPoint(agent);
    GmWalkApproach({point.x, point.y, point.plane});
}

// The agent is validated again because time may have passed since the action was offered. The call
// key is read once, here, and handed to the actions that can be announced; trade is not one of
// them.
void GmAgentPerformAction(GmAction action, u32 agent) {
    if (!AvValidate(agent)) return;
    const bool isAnnounced = GmChatIsCallKeyDown();
    switch (action) {
    case GM_ACTION_ATTACK: return AttackAgent(agent, isAnnounced);
    case GM_ACTION_GO: return GoToAgent(agent, isAnnounced);
    case GM_ACTION_TALK: CharCliTalkTo(agent, isAnnounced); return;
    case GM_ACTION_PICK_UP: CharCliPickUp(agent, isAnnounced); return;
    case GM_ACTION_TRADE: return FrameBroadcast(TradeStart{agent});
    case GM_ACTION_USE: CharCliUseGadget(agent, isAnnounced); return;
    case GM_ACTION_NONE: return;
    }
}

// --- menu

namespace {

// values of menu entries; actions start at MENU_FIRST_ACTION
constexpr uptr MENU_CALL_TARGET = 3, MENU_NO_ACTIONS = 31, MENU_FIRST_ACTION = 24;

class CAgentAction final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        // The new id is stored before the refill, so FillMenu already sees it. Setting the same
        // agent again or 0 causes no refill.
        if (std::exchange(m_agent, agent) != agent && agent) UiCtlDropMenuRefill(Child(CHILD_MENU));
    }

private:
    enum : u32 {
        CHILD_MENU,
    };

    void OnCreate(FrameParam) override {
        const UiDropMenuIcon icon = {.proc = UiCtlDropMenuBtnProc, .value = 0};
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_MENU, UiCtlDropMenuProc, &icon);
        // Filling on opening lets the entries reflect changes since the agent was set, such as its
        // death or another weapon in the player's hand.
        HandleChild<MenuOpened>(CHILD_MENU, &CAgentAction::FillMenu);
        HandleChild(CHILD_MENU, &CAgentAction::OnEntryChosen);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = FrameCalcSize(Child(CHILD_MENU), msg.limit); }

    void FillMenu();
    void OnEntryChosen(const MenuChosen & chosen) {
        // The agent may have disappeared while the menu was open.
        if (!AvValidate(m_agent) || chosen.value == MENU_NO_ACTIONS) return;
        if (chosen.value == MENU_CALL_TARGET) return AnnounceTarget(m_agent);
        // Undoes the offset added in FillMenu: 28 - 24 = 4 is GM_ACTION_TRADE. Actions use 24 to
        // 29, so they don't collide with the two special values 3 and 31.
        GmAgentPerformAction(static_cast<GmAction>(chosen.value - MENU_FIRST_ACTION), m_agent);
    }

    u32 m_agent = 0;
};

}  // namespace

void GmAgentActionProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentAction>(msg); }
void GmAgentActionSetAgent(FrameId menu, u32 agent) { CtlCall(menu, &CAgentAction::SetAgent, agent); }

void CAgentAction::FillMenu() {
    constexpr TextId TEXT_NO_ACTIONS{38889}, TEXT_CALL_TARGET{38888}, TEXT_WALK_TO{38891};
    // The order must match GmAction. There is no text for GM_ACTION_NONE, so addEntry must not be
    // called with it.
    constexpr TextId ACTION_TEXTS[] = {TextId{38887}, TextId{38890}, TextId{38892},
                                       TextId{38893}, TextId{38894}, TextId{38895}};  // indexed by GmAction
    constexpr GmAction MENU_ORDER[] = {GM_ACTION_ATTACK, GM_ACTION_PICK_UP, GM_ACTION_USE,
                                       GM_ACTION_GO,     GM_ACTION_TALK,    GM_ACTION_TRADE};
    const FrameId menu = Child(CHILD_MENU);
    if (!AvValidate(m_agent) || MissionCliIsObserver())
        return UiCtlDropMenuAddEntry(
            menu, {.value = MENU_NO_ACTIONS, .text = TextEncode(TEXT_NO_ACTIONS), .isEnabled = false});
    const Actions actions = GetActions(m_agent);
    // The same distinction as in GoToAgent, so that the entry says whether the player will walk to
    // the agent or follow it.
    const bool isLivingCharacter = AvGetType(m_agent) == AV_TYPE_CHAR && !IsDead(m_agent);
    const auto addEntry = [&](GmAction action) {
        const TextId text =
            action == GM_ACTION_GO && !isLivingCharacter ? TEXT_WALK_TO : ACTION_TEXTS[action];
        UiCtlDropMenuAddEntry(menu, {.value = MENU_FIRST_ACTION + action, .text = TextEncode(text)});
    };
    // The default action comes first and is skipped in the loop, so it appears once. For an allied
    // player this gives go, trade and then the call entry.
    if (actions.defaultAction != GM_ACTION_NONE) addEntry(actions.defaultAction);
    for (const GmAction action : MENU_ORDER)
        if (action != actions.defaultAction && (actions.allowedMask & ActionBit(action))) addEntry(action);
    UiCtlDropMenuAddEntry(menu, {.value = MENU_CALL_TARGET, .text = TextEncode(TEXT_CALL_TARGET)});
}
