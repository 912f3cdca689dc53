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

// --- what is possible -------------------------------------------------------------------------------------

namespace {

struct Choice {
    u32 allowed;  // a bit for each GmAction
    GmAction first;
};

constexpr u32 Bit(GmAction action) { return 1u << action; }
constexpr Choice GO_ONLY = {Bit(GM_ACTION_GO), GM_ACTION_NONE};

bool IsDead(u32 agent) { return AvIsCharKnown(agent) && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD); }

// With a weapon in the hand, and nothing else.
bool CanAttack() {
    bool isShown = false;
    const u32 weapon = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), EQUIP_MAIN_HAND, &isShown);
    return weapon && !CharCliAgentGetBundle(CharCliAgentGetControlled()) &&
           (ItemCliGetData(weapon).flags & ITEM_IS_WEAPON);
}

Choice OfCharacter(u32 agent) {
    constexpr Choice GO = {Bit(GM_ACTION_GO), GM_ACTION_GO};
    constexpr Choice TALK = {Bit(GM_ACTION_GO) | Bit(GM_ACTION_TALK), GM_ACTION_TALK};
    constexpr Choice ATTACK = {Bit(GM_ACTION_GO) | Bit(GM_ACTION_ATTACK), GM_ACTION_ATTACK};
    if (IsDead(agent)) return GO;
    switch (AvGetAllegiance(agent)) {
    case CHAR_ANIMAL:
    case CHAR_ENEMY: return CanAttack() ? ATTACK : GO;
    case CHAR_NEUTRAL: return TALK;
    case CHAR_SELF:
    case CHAR_ALLY:
    case CHAR_MINION: return MissionCliGetMap() == MISSION_MAP_OUTPOST && AvIsHenchman(agent) ? TALK : GO;
    default: return GO_ONLY;
    }
}

Choice ChoiceOf(u32 agent) {
    const u32 own = CharCliAgentGetControlled();
    if (!AvValidate(agent) || MissionCliIsObserver() || agent == own || IsDead(own))
        return {0, GM_ACTION_NONE};
    switch (AvGetType(agent)) {
    case AV_TYPE_CHAR: break;
    case AV_TYPE_GADGET: return {Bit(GM_ACTION_GO) | Bit(GM_ACTION_USE), GM_ACTION_USE};
    case AV_TYPE_ITEM: return {Bit(GM_ACTION_GO) | Bit(GM_ACTION_PICK_UP), GM_ACTION_PICK_UP};
    default: return GO_ONLY;
    }
    Choice choice = OfCharacter(agent);
    if (AvGetPlayerId(agent) && AvGetAllegiance(agent) != CHAR_ENEMY) choice.allowed |= Bit(GM_ACTION_TRADE);
    return choice;
}

}  // namespace

GmAction GmAgentGetAction(u32 agent) { return ChoiceOf(agent).first; }

// --- doing it ---------------------------------------------------------------------------------------------

static void CallTarget(u32 agent) {
    CharCliCallTarget(IsDead(agent) ? CHAR_CALL_DEAD : CHAR_CALL_TARGET, agent);
}

static void Attack(u32 agent, bool calls) {
    CharCliAttack(agent, calls);
    if (agent == AvSelectGetAutoTarget()) AvSelectSetTarget(agent);
}

static void Go(u32 agent, bool calls) {
    if (AvGetType(agent) == AV_TYPE_CHAR && !IsDead(agent)) {
        CharCliFollow(agent);
        if (calls) CharCliCallTarget(CHAR_CALL_FOLLOW, agent);
        return;
    }
    const MapPos point = AgentGetPoint(agent);
    GmWalkApproach({point.x, point.y, point.plane});
}

void GmAgentAct(GmAction action, u32 agent) {
    if (!AvValidate(agent)) return;
    const bool calls = GmChatIsCallKeyDown();
    switch (action) {
    case GM_ACTION_ATTACK: return Attack(agent, calls);
    case GM_ACTION_GO: return Go(agent, calls);
    case GM_ACTION_TALK: CharCliTalkTo(agent, calls); return;
    case GM_ACTION_PICK_UP: CharCliPickUp(agent, calls); return;
    case GM_ACTION_TRADE: return FrameBroadcast(TradeStart{agent});
    case GM_ACTION_USE: CharCliUseGadget(agent, calls); return;
    case GM_ACTION_NONE: return;
    }
}

// --- the menu ---------------------------------------------------------------------------------------------

namespace {

constexpr uptr MENU_CALL = 3, MENU_NOTHING = 31, MENU_FIRST = 24;  // values of its entries

class CAgentAction final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        if (std::exchange(m_agent, agent) != agent && agent) UiCtlDropMenuRefill(Child(CHILD_MENU));
    }

private:
    enum : u32 {
        CHILD_MENU,
    };

    void OnCreate(FrameParam) override {
        const UiDropMenuIcon icon = {UiCtlDropMenuBtnProc, 0};
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_MENU, UiCtlDropMenuProc, &icon);
        HandleChild<MenuOpened>(CHILD_MENU, &CAgentAction::Fill);
        HandleChild(CHILD_MENU, &CAgentAction::Choose);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = FrameCalcSize(Child(CHILD_MENU), msg.limit); }

    void Fill();
    void Choose(const MenuChosen & chosen) {
        if (!AvValidate(m_agent) || chosen.value == MENU_NOTHING) return;  // it has gone meanwhile
        if (chosen.value == MENU_CALL) return CallTarget(m_agent);
        GmAgentAct(static_cast<GmAction>(chosen.value - MENU_FIRST), m_agent);
    }

    u32 m_agent = 0;
};

}  // namespace

void GmAgentActionProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentAction>(msg); }
void GmAgentActionSetAgent(FrameId menu, u32 agent) { CtlCall(menu, &CAgentAction::SetAgent, agent); }

void CAgentAction::Fill() {
    constexpr TextId TEXT_NOTHING{38889}, TEXT_CALL{38888}, TEXT_WALK_TO{38891};
    constexpr TextId TEXTS[] = {TextId{38887}, TextId{38890}, TextId{38892},
                                TextId{38893}, TextId{38894}, TextId{38895}};  // of each GmAction
    constexpr GmAction ORDER[] = {GM_ACTION_ATTACK, GM_ACTION_PICK_UP, GM_ACTION_USE,
                                  GM_ACTION_GO,     GM_ACTION_TALK,    GM_ACTION_TRADE};
    const FrameId menu = Child(CHILD_MENU);
    if (!AvValidate(m_agent) || MissionCliIsObserver())
        return UiCtlDropMenuAddEntry(menu, {.value = MENU_NOTHING, .text = TextEncode(TEXT_NOTHING)}, false);
    const Choice choice = ChoiceOf(m_agent);
    const bool isAlive = AvGetType(m_agent) == AV_TYPE_CHAR && !IsDead(m_agent);
    const auto add = [&](GmAction action) {
        const TextId text = action == GM_ACTION_GO && !isAlive ? TEXT_WALK_TO : TEXTS[action];
        UiCtlDropMenuAddEntry(menu, {.value = MENU_FIRST + action, .text = TextEncode(text)});
    };
    if (choice.first != GM_ACTION_NONE) add(choice.first);
    for (const GmAction action : ORDER)
        if (action != choice.first && (choice.allowed & Bit(action))) add(action);
    UiCtlDropMenuAddEntry(menu, {.value = MENU_CALL, .text = TextEncode(TEXT_CALL)});
}
