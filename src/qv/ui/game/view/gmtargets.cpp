// Whom the player means, what he does with that one, and whose names he sees. A frame without a picture: windows tell it by
// events whom he has chosen, and the view hands it his keys.
#include "engine/frame/input/frheld.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclicall.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmviewint.h"

namespace {

class CGmTargets final : public UiCtlInstance {
public:
    bool ConsumeKey(const FrameKey & key);
    void ShowNames();

private:
    void OnCreate(FrameParam) override;
    void OnTime(const FrameMsgTime & time) override {
        m_outpostActions = std::max(m_outpostActions - time.seconds, 0.0f);
    }
    void OnPref(const PrefMsgFlag & pref);

    void OnSelect(const AgentSelect & select);
    void OnSelectPlayer(const PlayerSelect & select);
    void Select(u32 agent, PlayerId player, u32 flags);
    void Interact(u32 agent, bool calls, u32 flags);
    void WarnOfOutpost();

    void ChooseAny();
    void CycleParty(bool isForward);
    AvMask Foes() const {
        return m_isGameMap ? AvAllegianceMask(CHAR_ENEMY) | AvMaskNoDead(CHAR_ENEMY)
                           : AvAllegianceMask(CHAR_SELF) | AV_MASK_NO_FOCUS;
    }
    AvMask NotHimself() const { return m_isObserver ? 0 : AV_MASK_NO_FOCUS; }
    void ShowNamesNear();

    const bool m_isObserver = MissionCliIsObserver();
    const bool m_isGameMap = MissionCliGetMap() == MISSION_MAP_GAME;
    f32 m_outpostActions = 0;
};

}  // namespace

void GmTargetsProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmTargets>(msg); }
bool GmTargetsTakeKey(FrameId targets, const FrameKey & key) {
    return CtlCall(targets, &CGmTargets::ConsumeKey, key);
}
void GmTargetsShowNames(FrameId targets) { CtlCall(targets, &CGmTargets::ShowNames); }

void CGmTargets::OnCreate(FrameParam) {
    AvSelectSetAutoScore(PrefGetFlag(PREF_FLAG_AUTO_TARGET_COMBAT));
    AvSelectSetAutoNearest(PrefGetFlag(PREF_FLAG_AUTO_TARGET_PEACE));
    ShowNames();
    ShowNamesNear();
    FrameSubscribe<FrameMsgTime>(Id());
    Listen<PrefMsgFlag>(&CGmTargets::OnPref);
    Listen<AgentSelect>(&CGmTargets::OnSelect);
    Listen<PlayerSelect>(&CGmTargets::OnSelectPlayer);
}

void CGmTargets::OnPref(const PrefMsgFlag & pref) {
    const bool isOn = pref.value != 0;
    switch (pref.pref) {
    case PREF_FLAG_AUTO_TARGET_COMBAT: return AvSelectSetAutoScore(isOn);
    case PREF_FLAG_AUTO_TARGET_PEACE: return AvSelectSetAutoNearest(isOn);
    case PREF_FLAG_TARGET_HIGHLIGHT: return ShowNamesNear();
    case PREF_FLAG_PLATES_OF_OTHERS:
    case PREF_FLAG_PLATES_OF_TARGETS: return ShowNames();
    default: return;
    }
}

// --- whose names are shown ------------------------------------------------------------------------------

// As he has chosen in the options, or the other way while a key is down.
void CGmTargets::ShowNames() {
    constexpr AvMask OTHERS = 0x6A0, OTHERS_IN_GAME = 0x693 | AV_MASK_NEUTRAL_LAST;
    const auto isHeld = [this](u32 action) { return FrameOwnsKeyPress(FrameGetParent(Id()), action); };
    const auto areShown = [&](PrefFlag pref, u32 action) {
        return isHeld(CONST_KEY_SHOW_ALL) || isHeld(action) != (PrefGetFlag(pref) != 0);
    };
    AvMask mask = areShown(PREF_FLAG_PLATES_OF_TARGETS, CONST_KEY_CALL) ? Foes() : 0;
    if (areShown(PREF_FLAG_PLATES_OF_OTHERS, CONST_KEY_SHOW_FOES))
        mask |= m_isGameMap ? OTHERS_IN_GAME | NotHimself() : OTHERS;
    AvSetNameMask(mask);
}

void CGmTargets::ShowNamesNear() {
    constexpr AvMask USUAL = 0x404, MATCH = 0x249F | AV_MASK_NEUTRAL_LAST;
    const bool isMatch = m_isGameMap && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP &&
                         PrefGetFlag(PREF_FLAG_TARGET_HIGHLIGHT);
    AvSetDetailMask(isMatch ? MATCH | NotHimself() : USUAL);
}

// --- keys -----------------------------------------------------------------------------------------------

static void SelectMember(const PartySlot & member) {
    if (member.isPlayer)
        FrameBroadcast(PlayerSelect{SELECT_NO_ACTION, PlayerId{member.id}});
    else
        FrameBroadcast(AgentSelect{SELECT_NO_ACTION, member.id});
}

static void SelectSlot(u32 slot) {
    PartySlot member;
    if (PartyCliGetSlot(0, slot, &member)) SelectMember(member);
}

void CGmTargets::ChooseAny() {  // the next one, or else whoever is there
    if (AvFilter(AvSelectGetManualTarget(), Foes()))
        AvTargetNext(Foes());
    else if (AvFilter(AvSelectGetAutoTarget(), Foes()))
        AvSelectSetTarget(AvSelectGetAutoTarget());
    else
        AvTargetNearest(Foes());
}

void CGmTargets::CycleParty(bool isForward) {
    const u32 count = PartyCliGetPlayerCount() + PartyCliGetHenchmanCount() + PartyCliGetHeroCount() +
                      PartyCliGetExtraCount();
    const u32 own = CharCliAgentGetControlled();
    // The dead look at whoever is far away, too.
    const bool takesAny = !own || (AvGetCharFlags(own) & CHAR_STATUS_DEAD);
    const u32 from = takesAny ? AvGetFocusAgent() : AvSelectGetTarget();
    const PlayerId player = AvGetPlayerId(from);
    u32 slot = 0;
    const bool isFound =
        player ? PartyCliFindSlotOfPlayer(player, &slot) : PartyCliFindSlotOfAgent(from, &slot);
    if (!isFound) slot = isForward ? count - 1 : 0;
    for (u32 i = 0; i < count; ++i) {
        slot = (slot + (isForward ? 1 : count - 1)) % count;
        PartySlot member;
        if (!PartyCliGetSlot(0, slot, &member)) continue;
        const u32 agent = member.isPlayer ? CharCliPlayerGetAgent(PlayerId{member.id}) : member.id;
        if (takesAny || AvValidate(agent)) return SelectMember(member);
    }
}

bool CGmTargets::ConsumeKey(const FrameKey & key) {
    constexpr AvMask FRIENDS_IN_TOWN = 0xA0, FRIENDS = 0x93 | AV_MASK_NEUTRAL_LAST;
    constexpr AvMask THINGS = AV_TYPE_GADGET | AV_TYPE_ITEM | AV_MASK_NO_FOREIGN_ITEMS;
    const bool isForward = !(key.modifiers & FRAME_MODIFIER_SHIFT);
    const auto Cycle = [](AvMask mask, bool isNext) { isNext ? AvTargetNext(mask) : AvTargetPrevious(mask); };
    if (key.key >= CONST_KEY_TARGET_PARTY1 && key.key <= CONST_KEY_TARGET_PARTY8)
        return SelectSlot(key.key - CONST_KEY_TARGET_PARTY1), true;
    if (key.key >= CONST_KEY_TARGET_PARTY9 && key.key <= CONST_KEY_TARGET_PARTY12)
        return SelectSlot(key.key - CONST_KEY_TARGET_PARTY9 + 8), true;
    switch (key.key) {
    case CONST_KEY_INTERACT: Interact(AvSelectGetTarget(), false, 0); return true;
    case CONST_KEY_INTERACT_AND_CALL: Interact(AvSelectGetTarget(), true, 0); return true;
    case CONST_KEY_TARGET_NEAREST_FOE: AvTargetNearest(Foes()); return true;
    case CONST_KEY_TARGET_NEXT_FOE: Cycle(Foes(), isForward); return true;
    case CONST_KEY_TARGET_PREVIOUS_FOE: Cycle(Foes(), !isForward); return true;
    case CONST_KEY_TARGET_NEAREST_FRIEND:
        AvTargetNearest(m_isGameMap ? FRIENDS | NotHimself() : FRIENDS_IN_TOWN);
        return true;
    case CONST_KEY_TARGET_NEAREST_ITEM: AvTargetNearest(THINGS); return true;
    case CONST_KEY_TARGET_NEXT_ITEM: Cycle(THINGS, isForward); return true;
    case CONST_KEY_TARGET_PREVIOUS_ITEM: Cycle(THINGS, !isForward); return true;
    case CONST_KEY_TARGET_CALLED:
        if (const u32 called = PartyCliGetCalledTarget())
            FrameBroadcast(AgentSelect{SELECT_NO_ACTION, called});
        return true;
    case CONST_KEY_TARGET_SELF: AvSelectSetTarget(CharCliAgentGetControlled()); return true;
    case CONST_KEY_TARGET_CLEAR: AvSelectSetTarget(0); return true;
    case CONST_KEY_TARGET_PARTY_NEXT: CycleParty(isForward); return true;
    case CONST_KEY_TARGET_PARTY_PREVIOUS: CycleParty(!isForward); return true;
    case CONST_KEY_TARGET_RIGHT: AvTargetRight(Foes()); return true;
    case CONST_KEY_TARGET_LEFT: AvTargetLeft(Foes()); return true;
    case CONST_KEY_TARGET_OR_NEXT: ChooseAny(); return true;
    case CONST_KEY_CAMERA_LOOK_AT:
        if (!AvSelectGetManualTarget()) AvSelectSetTarget(AvSelectGetAutoTarget());
        CamSetLookAtAgent(AvSelectGetManualTarget());
        return true;
    case CONST_KEY_SHOW_FOES:
    case CONST_KEY_CALL:
    case CONST_KEY_SHOW_ALL: ShowNames(); return true;
    default: return false;
    }
}

// --- what he does with somebody -------------------------------------------------------------------------

void CGmTargets::OnSelect(const AgentSelect & select) {
    Select(select.agent, AvGetPlayerId(select.agent), select.flags);
}

void CGmTargets::OnSelectPlayer(const PlayerSelect & select) {
    Select(CharCliPlayerGetAgent(select.player), select.player, select.flags);
}

void CGmTargets::Select(u32 agent, PlayerId player, u32 flags) {
    if (AvValidate(agent)) AvSelectSetTarget(agent);
    if (!GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION)) {  // observers and the dead see what he sees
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

void CGmTargets::Interact(u32 agent, bool calls, u32 flags) {
    if (!VERIFY(!(flags & SELECT_NO_ACTION)) || !AvValidate(agent) || m_isObserver) return;
    const u32 own = CharCliAgentGetControlled();
    const bool isSingleClick = (flags & (SELECT_BY_CLICK | SELECT_DOUBLE_CLICK)) == SELECT_BY_CLICK;
    const bool isIdle = GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION) || !own || agent == own ||
                        (AvGetCharFlags(own) & CHAR_STATUS_DEAD) ||
                        (isSingleClick && (!PrefGetFlag(PREF_FLAG_MOUSE_ACTION) || IsPeaceful(agent)));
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
    GmAgentPerformAction(action, agent);
}

// Who tries again and again to fight in a town is told where one can.
void CGmTargets::WarnOfOutpost() {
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
