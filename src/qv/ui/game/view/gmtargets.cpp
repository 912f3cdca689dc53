// Targets: selection by keys and by events from windows, interaction with the target, and the choice of visible
// names. An invisible frame; the game view forwards keys to it.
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
    bool HandleKey(const FrameKey & key);
    void UpdateNameMask();

private:
    void OnCreate(FrameParam) override;
    void OnTime(const FrameMsgTime & time) override {
        m_recentOutpostAttacks = std::max(m_recentOutpostAttacks - time.seconds, 0.0f);
    }
    void OnPrefFlag(const PrefMsgFlag & pref);

    void OnAgentSelect(const AgentSelect & select);
    void OnPlayerSelect(const PlayerSelect & select);
    void SelectTarget(u32 agent, PlayerId player, u32 flags);
    enum CallMode : bool {
        WITHOUT_CALL,
        WITH_CALL
    };
    void InteractWith(u32 agent, CallMode callMode, u32 flags);
    void CountOutpostAttack();

    void SelectMainTarget();
    void CyclePartyMembers(bool isForward);
    // What the keys for enemies select: in an outpost, other players.
    AvMask GetMainTargetMask() const {
        return m_isInMission ? AvAllegianceMask(CHAR_ENEMY) | AvMaskExcludeDead(CHAR_ENEMY)
                             : AvAllegianceMask(CHAR_SELF) | AV_MASK_NO_FOCUS;
    }
    AvMask GetSelfExclusionMask() const { return m_isObserver ? 0 : AV_MASK_NO_FOCUS; }
    void UpdateDetailMask();

    const bool m_isObserver = MissionCliIsObserver();
    const bool m_isInMission = MissionCliGetMap() == MISSION_MAP_GAME;
    f32 m_recentOutpostAttacks = 0;
};

}  // namespace

void GmTargetsProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmTargets>(msg); }
bool GmTargetsHandleKey(FrameId targets, const FrameKey & key) {
    return CtlCall(targets, &CGmTargets::HandleKey, key);
}
void GmTargetsUpdateNames(FrameId targets) { CtlCall(targets, &CGmTargets::UpdateNameMask); }

void CGmTargets::OnCreate(FrameParam) {
    AvSelectSetAutoScore(PrefGetFlag(PREF_FLAG_AUTO_TARGET_COMBAT));
    AvSelectSetAutoNearest(PrefGetFlag(PREF_FLAG_AUTO_TARGET_PEACE));
    UpdateNameMask();
    UpdateDetailMask();
    FrameSubscribe<FrameMsgTime>(Id());
    Listen<PrefMsgFlag>(&CGmTargets::OnPrefFlag);
    Listen<AgentSelect>(&CGmTargets::OnAgentSelect);
    Listen<PlayerSelect>(&CGmTargets::OnPlayerSelect);
}

void CGmTargets::OnPrefFlag(const PrefMsgFlag & pref) {
    const bool isOn = pref.value != 0;
    switch (pref.pref) {
    case PREF_FLAG_AUTO_TARGET_COMBAT: return AvSelectSetAutoScore(isOn);
    case PREF_FLAG_AUTO_TARGET_PEACE: return AvSelectSetAutoNearest(isOn);
    case PREF_FLAG_TARGET_HIGHLIGHT: return UpdateDetailMask();
    case PREF_FLAG_PLATES_OF_OTHERS:
    case PREF_FLAG_PLATES_OF_TARGETS: return UpdateNameMask();
    default: return;
    }
}

// --- visible names --------------------------------------------------------------------------------------

// The options decide which names are visible; holding a key inverts them.
void CGmTargets::UpdateNameMask() {
    constexpr AvMask ITEMS_AND_GADGETS = AV_TYPE_ITEM | AV_TYPE_GADGET;
    constexpr AvMask OTHERS_IN_OUTPOST =
        ITEMS_AND_GADGETS | AvAllegianceMask(CHAR_NEUTRAL) | AV_MASK_HENCHMEN;
    constexpr AvMask OTHERS_IN_MISSION = ITEMS_AND_GADGETS | AvAllegianceMask(CHAR_SELF) |
                                         AvAllegianceMask(CHAR_ANIMAL) | AvAllegianceMask(CHAR_ALLY) |
                                         AvAllegianceMask(CHAR_NEUTRAL) | AV_MASK_NEUTRAL_LAST;
    const auto isKeyHeld = [this](u32 action) { return FrameOwnsKeyPress(FrameGetParent(Id()), action); };
    const auto areNamesShown = [&](PrefFlag namesPref, u32 action) {
        return isKeyHeld(CONST_KEY_SHOW_ALL) || isKeyHeld(action) != (PrefGetFlag(namesPref) != 0);
    };
    AvMask nameMask = areNamesShown(PREF_FLAG_PLATES_OF_TARGETS, CONST_KEY_CALL) ? GetMainTargetMask() : 0;
    if (areNamesShown(PREF_FLAG_PLATES_OF_OTHERS, CONST_KEY_SHOW_FOES))
        nameMask |= m_isInMission ? OTHERS_IN_MISSION | GetSelfExclusionMask() : OTHERS_IN_OUTPOST;
    AvSetNameMask(nameMask);
}

void CGmTargets::UpdateDetailMask() {
    constexpr AvMask DEFAULT_MASK = AV_TYPE_ITEM | AV_MASK_MARKED;
    constexpr AvMask MATCH_MASK = DEFAULT_MASK | AvAllegianceMask(CHAR_SELF) | AvAllegianceMask(CHAR_ANIMAL) |
                                  AvAllegianceMask(CHAR_ENEMY) | AvAllegianceMask(CHAR_ALLY) |
                                  AvAllegianceMask(CHAR_NEUTRAL) | AvMaskExcludeDead(CHAR_ENEMY) |
                                  AV_MASK_NEUTRAL_LAST;
    const bool highlightsMatch = m_isInMission && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP &&
                                 PrefGetFlag(PREF_FLAG_TARGET_HIGHLIGHT);
    AvSetDetailMask(highlightsMatch ? MATCH_MASK | GetSelfExclusionMask() : DEFAULT_MASK);
}

// --- keys -----------------------------------------------------------------------------------------------

static void SelectPartyMember(const PartySlot & member) {
    if (member.isPlayer)
        FrameBroadcast(PlayerSelect{SELECT_NO_INTERACTION, PlayerId{member.id}});
    else
        FrameBroadcast(AgentSelect{SELECT_NO_INTERACTION, member.id});
}

static void SelectPartySlot(u32 slot) {
    PartySlot member;
    if (PartyCliGetSlot(OWN_PARTY, slot, &member)) SelectPartyMember(member);
}

// If such a target is already selected, selects the next one; else the automatic target or the nearest one.
void CGmTargets::SelectMainTarget() {
    if (AvFilter(AvSelectGetManualTarget(), GetMainTargetMask()))
        AvTargetNext(GetMainTargetMask());
    else if (AvFilter(AvSelectGetAutoTarget(), GetMainTargetMask()))
        AvSelectSetTarget(AvSelectGetAutoTarget());
    else
        AvTargetNearest(GetMainTargetMask());
}

void CGmTargets::CyclePartyMembers(bool isForward) {
    const u32 slotCount = PartyCliGetPlayerCount() + PartyCliGetHenchmanCount() + PartyCliGetHeroCount() +
                          PartyCliGetExtraCount();
    const u32 ownAgent = CharCliAgentGetControlled();
    // Dead players watch party members, even those too far away to be a target.
    const bool canWatchOthers = !ownAgent || (AvGetCharFlags(ownAgent) & CHAR_STATUS_DEAD);
    const u32 currentAgent = canWatchOthers ? AvGetFocusAgent() : AvSelectGetTarget();
    const PlayerId player = AvGetPlayerId(currentAgent);
    u32 slot = 0;
    const bool isFound =
        player ? PartyCliFindSlotOfPlayer(player, &slot) : PartyCliFindSlotOfAgent(currentAgent, &slot);
    if (!isFound) slot = isForward ? slotCount - 1 : 0;
    for (u32 i = 0; i < slotCount; ++i) {
        slot = (slot + (isForward ? 1 : slotCount - 1)) % slotCount;
        PartySlot member;
        if (!PartyCliGetSlot(OWN_PARTY, slot, &member)) continue;
        const u32 agent = member.isPlayer ? CharCliPlayerGetAgent(PlayerId{member.id}) : member.id;
        if (canWatchOthers || AvValidate(agent)) return SelectPartyMember(member);
    }
}

bool CGmTargets::HandleKey(const FrameKey & key) {
    constexpr AvMask FRIENDS_IN_OUTPOST = AvAllegianceMask(CHAR_NEUTRAL) | AV_MASK_HENCHMEN;
    constexpr AvMask FRIENDS_IN_MISSION = AvAllegianceMask(CHAR_SELF) | AvAllegianceMask(CHAR_ANIMAL) |
                                          AvAllegianceMask(CHAR_ALLY) | AvAllegianceMask(CHAR_NEUTRAL) |
                                          AV_MASK_NEUTRAL_LAST;
    constexpr AvMask ITEMS = AV_TYPE_GADGET | AV_TYPE_ITEM | AV_MASK_NO_FOREIGN_ITEMS;
    const bool isForward = !(key.modifiers & FRAME_MODIFIER_SHIFT);
    const auto selectNext = [](AvMask mask, bool isNext) {
        isNext ? AvTargetNext(mask) : AvTargetPrevious(mask);
    };
    if (key.key >= CONST_KEY_TARGET_PARTY1 && key.key <= CONST_KEY_TARGET_PARTY8)
        return SelectPartySlot(key.key - CONST_KEY_TARGET_PARTY1), true;
    if (key.key >= CONST_KEY_TARGET_PARTY9 && key.key <= CONST_KEY_TARGET_PARTY12)
        return SelectPartySlot(key.key - CONST_KEY_TARGET_PARTY9 + 8), true;
    switch (key.key) {
    case CONST_KEY_INTERACT: InteractWith(AvSelectGetTarget(), WITHOUT_CALL, 0); return true;
    case CONST_KEY_INTERACT_AND_CALL: InteractWith(AvSelectGetTarget(), WITH_CALL, 0); return true;
    case CONST_KEY_TARGET_NEAREST_FOE: AvTargetNearest(GetMainTargetMask()); return true;
    case CONST_KEY_TARGET_NEXT_FOE: selectNext(GetMainTargetMask(), isForward); return true;
    case CONST_KEY_TARGET_PREVIOUS_FOE: selectNext(GetMainTargetMask(), !isForward); return true;
    case CONST_KEY_TARGET_NEAREST_FRIEND:
        AvTargetNearest(m_isInMission ? FRIENDS_IN_MISSION | GetSelfExclusionMask() : FRIENDS_IN_OUTPOST);
        return true;
    case CONST_KEY_TARGET_NEAREST_ITEM: AvTargetNearest(ITEMS); return true;
    case CONST_KEY_TARGET_NEXT_ITEM: selectNext(ITEMS, isForward); return true;
    case CONST_KEY_TARGET_PREVIOUS_ITEM: selectNext(ITEMS, !isForward); return true;
    case CONST_KEY_TARGET_CALLED:
        if (const u32 calledTarget = PartyCliGetCalledTarget())
            FrameBroadcast(AgentSelect{SELECT_NO_INTERACTION, calledTarget});
        return true;
    case CONST_KEY_TARGET_SELF: AvSelectSetTarget(CharCliAgentGetControlled()); return true;
    case CONST_KEY_TARGET_CLEAR: AvSelectSetTarget(0); return true;
    case CONST_KEY_TARGET_PARTY_NEXT: CyclePartyMembers(isForward); return true;
    case CONST_KEY_TARGET_PARTY_PREVIOUS: CyclePartyMembers(!isForward); return true;
    case CONST_KEY_TARGET_RIGHT: AvTargetRight(GetMainTargetMask()); return true;
    case CONST_KEY_TARGET_LEFT: AvTargetLeft(GetMainTargetMask()); return true;
    case CONST_KEY_TARGET_OR_NEXT: SelectMainTarget(); return true;
    case CONST_KEY_CAMERA_LOOK_AT:
        if (!AvSelectGetManualTarget()) AvSelectSetTarget(AvSelectGetAutoTarget());
        CamSetLookAtAgent(AvSelectGetManualTarget());
        return true;
    case CONST_KEY_SHOW_FOES:
    case CONST_KEY_CALL:
    case CONST_KEY_SHOW_ALL: UpdateNameMask(); return true;
    default: return false;
    }
}

// --- interaction ----------------------------------------------------------------------------------------

void CGmTargets::OnAgentSelect(const AgentSelect & select) {
    SelectTarget(select.agent, AvGetPlayerId(select.agent), select.flags);
}

void CGmTargets::OnPlayerSelect(const PlayerSelect & select) {
    SelectTarget(CharCliPlayerGetAgent(select.player), select.player, select.flags);
}

void CGmTargets::SelectTarget(u32 agent, PlayerId player, u32 flags) {
    if (AvValidate(agent)) AvSelectSetTarget(agent);
    // Observers and dead players watch whom they select.
    if (!GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION)) {
        if (GmCanFocusPlayer(player))
            CharCliFocusPlayer(player);
        else if (GmCanFocusAgent(agent))
            CharCliFocusAgent(agent);
    }
    if (flags & SELECT_BY_CLICK) {
        FrameSetFocus(FRAME_NONE);  // keys go to the game view again, not to a text field
        CamResetSelectTimer();
    }
    if (!(flags & SELECT_NO_INTERACTION)) InteractWith(agent, WITHOUT_CALL, flags);
}

// A single click only selects these agents.
static bool IsFriendlyCharacter(u32 agent) {
    return AvGetType(agent) == AV_TYPE_CHAR && AvGetAllegiance(agent) < CHAR_NEUTRAL &&
           AvGetAllegiance(agent) != CHAR_ENEMY;
}

void CGmTargets::InteractWith(u32 agent, CallMode callMode, u32 flags) {
    if (!VERIFY(!(flags & SELECT_NO_INTERACTION)) || !AvValidate(agent) || m_isObserver) return;
    const u32 ownAgent = CharCliAgentGetControlled();
    const bool isSingleClick = (flags & (SELECT_BY_CLICK | SELECT_DOUBLE_CLICK)) == SELECT_BY_CLICK;
    const bool canOnlyCall =
        GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION) || !ownAgent || agent == ownAgent ||
        (AvGetCharFlags(ownAgent) & CHAR_STATUS_DEAD) ||
        (isSingleClick && (!PrefGetFlag(PREF_FLAG_MOUSE_ACTION) || IsFriendlyCharacter(agent)));
    GmAction action = canOnlyCall ? GM_ACTION_NONE : GmAgentGetAction(agent);
    if (callMode == WITH_CALL && action != GM_ACTION_NONE && action != GM_ACTION_TRADE) action = GM_ACTION_GO;
    if (action == GM_ACTION_NONE) {
        if (isSingleClick || !GmChatIsCallKeyDown()) return;
        const bool isDead = AvIsCharKnown(agent) && AvGetCharFlags(agent) & CHAR_STATUS_DEAD;
        CharCliCallTarget(isDead ? CHAR_CALL_DEAD : CHAR_CALL_TARGET, agent);
        return;
    }
    if (action == GM_ACTION_ATTACK) CountOutpostAttack();
    if (flags & SELECT_BY_CLICK) CamResetClickTimer();
    GmAgentPerformAction(action, agent);
}

// Shows a hint when the player tries to attack in an outpost several times in a row.
void CGmTargets::CountOutpostAttack() {
    constexpr f32 ATTACKS_UNTIL_HINT = 5;
    constexpr u32 HINT_ID = 0x10000000, HINT_MS = 15000, HINT_KIND = 18;
    constexpr TextId TEXT_NO_COMBAT_HERE{2243};
    constexpr u32 PEACEFUL_REGIONS[] = {7, 11};
    const u32 region = ConstMissionGet(MissionCliGetMapId()).region;
    if (MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP || !std::ranges::count(PEACEFUL_REGIONS, region))
        return;
    if (++m_recentOutpostAttacks < ATTACKS_UNTIL_HINT) return;
    m_recentOutpostAttacks = 0;
    FrameBroadcast(HintShow{.hint = HINT_ID,
                            .text = TextEncode(TEXT_NO_COMBAT_HERE),
                            .imageFile = 0,
                            .displayMs = HINT_MS,
                            .kind = HINT_KIND});
}
