// The windows to command a hero or a pet: combat mode, locked target, skills, health and effects.
#include "engine/agent/agent.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/agent/gmeffects.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/hero/gmcommander.h"
#include "qv/ui/game/hero/heroart.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>

static const CodedChar * GetNameOrUnknown(u32 agent) {
    constexpr TextId TEXT_NO_NAME{704};
    const CodedChar * const name = AvValidate(agent) ? CharCliAgentGetName(agent) : nullptr;
    return name ? name : TextEncode(TEXT_NO_NAME);
}
static bool IsEnemy(u32 agent) {
    const CharAllegiance allegiance = AvValidate(agent) ? AvGetAllegiance(agent) : CHAR_NEUTRAL;
    return allegiance == CHAR_ANIMAL || allegiance == CHAR_ENEMY;
}

// The tip of the target lock button, for heroes and pets.
static const CodedChar * GetTargetTip(u32 agent, u32 lockedTarget) {
    constexpr TextId TEXT_LOCK_TARGET{56285}, TEXT_LOCKED{56286}, TEXT_NO_ENEMY{56287};
    const u32 target = AvSelectGetTarget();
    if (lockedTarget)
        return TextEncode(TEXT_LOCKED, {{TEXT_CODED1, GetNameOrUnknown(agent)},
                                        {TEXT_CODED2, GetNameOrUnknown(lockedTarget)}});
    if (IsEnemy(target))
        return TextEncode(TEXT_LOCK_TARGET,
                          {{TEXT_CODED1, GetNameOrUnknown(agent)}, {TEXT_CODED2, GetNameOrUnknown(target)}});
    return TextEncode(TEXT_NO_ENEMY, {{TEXT_CODED1, GetNameOrUnknown(agent)}});
}

namespace {

constexpr TextId MODE_TEXTS[CHAR_AI_MODES] = {TextId{44156}, TextId{44157}, TextId{44158}};

class CModeBtn final : public GmIconBtn<HERO_ART_MODES> {
    void OnCreate(FrameParam mode) override {
        if (!VERIFY(mode.Is<u32>())) return;
        m_mode = *mode.As<u32>();
        UiTipSet(Id(), TextEncode(MODE_TEXTS[m_mode]));
        Handle<GmSetAgent>(&CModeBtn::OnSetAgent);
        Listen<HeroModeChanged>(&CModeBtn::OnModeChanged);
    }
    void OnSetAgent(const GmSetAgent & msg) { m_agent = msg.agent, Refresh(); }
    void OnModeChanged(const HeroModeChanged & changed) {
        if (changed.agent == m_agent) Refresh();
    }
    u32 GetCell() override {
        const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
        constexpr u32 CELLS_PER_MODE = 2;  // inactive, active
        return CELLS_PER_MODE * m_mode + (hero && hero->aiMode == m_mode);
    }
    void Press() override {
        if (CharCliHeroGetByAgent(m_agent)) CharCliHeroSetAiMode(m_agent, m_mode);
    }

    u32 m_mode = 0, m_agent = 0;
};

class CTargetLockBtn final : public GmIconBtn<HERO_ART_FLAG> {
    void OnCreate(FrameParam) override {
        Handle<GmSetAgent>(&CTargetLockBtn::OnSetAgent);
        Listen<AgentViewCreated>(&CTargetLockBtn::UpdateState);
        Listen<TargetChanged>(&CTargetLockBtn::UpdateState);
        Listen<BundlePickedUp>(&CTargetLockBtn::UpdateState);
        Listen<BundleDropped>(&CTargetLockBtn::UpdateState);
        Listen<HeroTargetLocked>(&CTargetLockBtn::UpdateState);
    }
    void OnSetAgent(const GmSetAgent & msg) { m_agent = msg.agent, UpdateState(); }

    u32 GetLockedTarget() const {
        const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
        return hero ? hero->target : 0;
    }

    void UpdateState() {
        const bool isInMission = MissionCliGetMap() == MISSION_MAP_GAME;
        FrameEnable(
            Id(), isInMission && CharCliHeroGetByAgent(m_agent) &&
                      (CharCliAgentGetBundle(m_agent) || GetLockedTarget() || IsEnemy(AvSelectGetTarget())));
        UiTipSet(Id(), GetTip());
        Refresh();
    }
    const CodedChar * GetTip() const {
        constexpr TextId TEXT_DROP_BUNDLE{57912}, TEXT_IN_OUTPOST{56288};
        if (!CharCliHeroGetByAgent(m_agent)) return nullptr;
        if (const u32 bundle = CharCliAgentGetBundle(m_agent))
            return TextEncode(
                TEXT_DROP_BUNDLE,
                {{TEXT_CODED1, GetNameOrUnknown(m_agent)},
                 {TEXT_CODED2, ItemCliValidate(bundle) ? ItemCliGetName(bundle) : TextEncode(TEXT_UNKNOWN)}});
        if (MissionCliGetMap() == MISSION_MAP_OUTPOST)
            return TextEncode(TEXT_IN_OUTPOST, {{TEXT_CODED1, GetNameOrUnknown(m_agent)}});
        return GetTargetTip(m_agent, GetLockedTarget());
    }
    u32 GetCell() override {
        if (!FrameIsEnabled(Id())) return HERO_FLAG_DISABLED;
        return CharCliAgentGetBundle(m_agent) ? HERO_FLAG_BUNDLE
               : GetLockedTarget()            ? HERO_FLAG_LOCKED
                                              : HERO_FLAG_UNLOCKED;
    }
    void Press() override {
        if (CharCliAgentGetBundle(m_agent))
            CharCliHeroDropBundle(m_agent);
        else
            CharCliHeroLockTarget(m_agent, GetLockedTarget() ? 0 : AvSelectGetTarget());
    }

    u32 m_agent = 0;
};

// --- base class of both windows

class CCommander : public UiCtlInstance {
protected:
    enum ChildCode : u32 {
        CHILD_MODES,  // three
        CHILD_DOLL = CHAR_AI_MODES,
        CHILD_EFFECTS,
        CHILD_SKILLS,
        CHILD_ENERGY,
        CHILD_HEALTH,
        CHILD_TARGET_LOCK,
        CHILD_UPKEEP,
    };
    static constexpr u32 RELAYOUT = FRAME_STYLE_RELAYOUT_PARENT;

    void CreateCommonChildren(FrameProc modeBtn) {
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            FrameCreate(Id(), RELAYOUT, CHILD_MODES + mode, modeBtn, &mode);
        const FrameId doll = FrameCreate(Id(), GM_AGENT_DOLL_BUTTON, CHILD_DOLL, GmAgentDollProc);
        GmAgentDollSetZoomView(doll, DOLL_VIEW_BODY);
        GmAgentDollSetPortraitView(doll, DOLL_VIEW_FITTED);
        FrameCreate(Id(), GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_NUMBERS, CHILD_HEALTH, GmAgentStatusProc);
        // The effects are drawn below the window.
        FrameCreate(Id(), RELAYOUT | GM_EFFECTS_COMPACT, CHILD_EFFECTS, GmEffectsProc);
        FrameCreate(Id(), RELAYOUT | GM_EFFECTS_COMPACT | GM_EFFECTS_UPKEEP, CHILD_UPKEEP, GmEffectsProc);
    }
    void SetAgentOfCommonChildren(u32 agent) {
        for (const u32 child : {CHILD_EFFECTS, CHILD_UPKEEP}) FrameSend(Child(child), GmSetAgent{agent});
        GmAgentStatusSetAgent(Child(CHILD_HEALTH), agent);
        GmAgentDollSetAgent(Child(CHILD_DOLL), agent);
    }
    void LayOutEffects(f32 width, f32 iconSize) {
        constexpr f32 TOP_MARGIN = 9, GAP = 3, MAX_UPKEEP_SIZE = 26;
        f32 y = -TOP_MARGIN;
        for (const u32 child : {CHILD_UPKEEP, CHILD_EFFECTS}) {
            GmEffectsSetIconSize(Child(child),
                                 child == CHILD_UPKEEP ? std::min(iconSize, MAX_UPKEEP_SIZE) : iconSize);
            const Coord2f size = FrameCalcSize(Child(child), {width, 0});
            y -= size.y;
            FrameSetRect(Child(child), {0, y}, {width, size.y});
            y -= size.y > 0 ? GAP : 0;
        }
    }
};

// --- hero

class CHeroCommander final : public CCommander {
    void OnCreate(FrameParam) override {
        const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
        CreateCommonChildren(UiCtlInstanceProc<CModeBtn>);
        FrameCreate(Id(), RELAYOUT, CHILD_TARGET_LOCK, UiCtlInstanceProc<CTargetLockBtn>);
        FrameCreate(Id(),
                    RELAYOUT | GM_SKILL_BAR_ONE_ROW |
                        (isOutpost ? GM_SKILL_BAR_OPENS_DECK : GM_SKILL_BAR_USES_SKILLS),
                    CHILD_SKILLS, GmSkillBarProc);
        FrameCreate(Id(), GM_AGENT_STATUS_ENERGY | GM_AGENT_STATUS_NUMBERS, CHILD_ENERGY, GmAgentStatusProc);
        Handle<GmSetAgent>(&CHeroCommander::OnSetAgent);
        Listen<CommanderOpenQuery>(&CHeroCommander::OnIsOpenQuery);
        Listen<AgentLevelChanged>(&CHeroCommander::OnAgentChanged<AgentLevelChanged>);
        Listen<AgentProfessionsShown>(&CHeroCommander::OnAgentChanged<AgentProfessionsShown>);
        Listen<AgentNameChanged>(&CHeroCommander::OnAgentChanged<AgentNameChanged>);
        Listen<CommanderRenumbered>(&CHeroCommander::OnAgentChanged<CommanderRenumbered>);
    }
    void OnDestroy() override {
        if (m_agent) FrameBroadcast(CommanderClosed{m_agent});
    }
    void OnSetAgent(const GmSetAgent & msg) {
        if (std::exchange(m_agent, msg.agent) == msg.agent) return;
        SetAgentOfCommonChildren(m_agent);
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode) FrameSend(Child(CHILD_MODES + mode), msg);
        FrameSend(Child(CHILD_TARGET_LOCK), msg);
        GmSkillBarSetAgent(Child(CHILD_SKILLS), m_agent);
        GmAgentStatusSetAgent(Child(CHILD_ENERGY), m_agent);
        UpdateTitle();
        FrameBroadcast(CommanderOpened{m_agent});
    }
    void OnIsOpenQuery(CommanderOpenQuery & query) {
        if (query.agent == m_agent) query.isOpen = true;
    }
    template <class Event>
    void OnAgentChanged(const Event & event) {
        if (event.agent == m_agent) UpdateTitle();
    }
    void UpdateTitle() {
        constexpr TextId TEXT_NUMBERED{50497}, TEXT_PLAIN_TITLE{44155};
        const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
        const GmCommander * const commander = hero ? GmHeroCommanderFind(hero->heroId) : nullptr;
        const CodedChar * const professions = GmAgentGetProfessionText(m_agent);
        const CodedChar * const name = GetNameOrUnknown(m_agent);
        FrameSetTitle(
            Id(),
            commander
                ? TextEncode(TEXT_NUMBERED, {{TEXT_NUM1, static_cast<u32>(commander->rosterPosition + 1)},
                                             {TEXT_CODED1, professions},
                                             {TEXT_CODED2, name}})
                : TextEncode(TEXT_PLAIN_TITLE, {{TEXT_CODED1, professions}, {TEXT_CODED2, name}}));
    }

    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {290, 86}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 LOCK_SIZE = 32, LOCK_SPACING = 2, ROW_GAP = 3, DOLL_LEFT = 3, INSET = 2, STATUS_GAP = 4,
                      MIN_TOP_HEIGHT = 8, BUTTON_MARGINS = 4;
        const f32 width = msg.size.x, height = msg.size.y, skillsLeft = LOCK_SIZE + LOCK_SPACING;
        const Coord2f skillsSize =
            FrameCalcSize(Child(CHILD_SKILLS), {std::max(width - skillsLeft, 1.0f), 0});
        const f32 bottomHeight = std::max(LOCK_SIZE, skillsSize.y),
                  topHeight = std::max(height - bottomHeight - ROW_GAP, MIN_TOP_HEIGHT);
        FrameSetRect(Child(CHILD_TARGET_LOCK), {0, (bottomHeight - LOCK_SIZE) / 2}, {LOCK_SIZE, LOCK_SIZE});
        FrameSetRect(Child(CHILD_SKILLS), {skillsLeft, (bottomHeight - skillsSize.y) / 2},
                     {width - skillsLeft, skillsSize.y});
        FrameSetRect(Child(CHILD_DOLL), {DOLL_LEFT, height - topHeight}, {topHeight, topHeight});
        const f32 innerHeight = topHeight - 2 * INSET,
                  buttonSize = std::max(innerHeight - BUTTON_MARGINS, 1.0f);
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            FrameSetRect(Child(CHILD_MODES + mode),
                         {width - buttonSize * static_cast<f32>(CHAR_AI_MODES - mode),
                          height - (topHeight + buttonSize) / 2},
                         {buttonSize, buttonSize});
        const f32 statusLeft = DOLL_LEFT + topHeight + STATUS_GAP,
                  statusWidth = std::max(width - statusLeft - buttonSize * CHAR_AI_MODES - INSET, 1.0f);
        FrameSetRect(Child(CHILD_HEALTH), {statusLeft, height - topHeight / 2},
                     {statusWidth, innerHeight / 2});
        FrameSetRect(Child(CHILD_ENERGY), {statusLeft, height - topHeight + INSET},
                     {statusWidth, innerHeight / 2});
        LayOutEffects(width, bottomHeight);
    }

    u32 m_agent = 0;
};

// --- pet

class CPetModeBtn final : public GmIconBtn<HERO_ART_PET_MODES> {
public:
    void SetPet(u32 pet) { m_pet = pet, UpdateState(); }

private:
    void OnCreate(FrameParam mode) override {
        if (!VERIFY(mode.Is<u32>())) return;
        m_mode = *mode.As<u32>();
        Listen<PetModeChanged>(&CPetModeBtn::UpdateState);
        Listen<PetTargetLocked>(&CPetModeBtn::UpdateState);
        if (LocksTarget()) Listen<TargetChanged>(&CPetModeBtn::UpdateState);
    }
    bool LocksTarget() const { return m_mode == 0; }  // the first button also locks and unlocks the target
    void UpdateState() {
        constexpr TextId PET_MODE_TEXTS[CHAR_AI_MODES] = {TextId{58774}, TextId{58775}, TextId{58776}};
        const PetData * const pet = CharCliPetGet(m_pet);
        const u32 lockedTarget = pet ? pet->target : 0;
        if (LocksTarget()) FrameEnable(Id(), pet && (lockedTarget || IsEnemy(AvSelectGetTarget())));
        UiTipSet(Id(), !pet             ? nullptr
                       : !LocksTarget() ? TextEncode(PET_MODE_TEXTS[m_mode])
                                        : GetTargetTip(m_pet, lockedTarget));
        Refresh();
    }
    u32 GetCell() override {
        const PetData * const pet = CharCliPetGet(m_pet);
        constexpr u32 CELLS_PER_MODE = 2;  // inactive, active
        return CELLS_PER_MODE * m_mode + (pet && (pet->target ? 0 : pet->aiMode) == m_mode);
    }
    void Press() override {
        const PetData * const pet = CharCliPetGet(m_pet);
        if (!pet) return;
        const u32 lockedTarget = pet->target, currentMode = pet->aiMode,
                  target = !LocksTarget() ? 0 : AvSelectGetTarget();
        const bool removesLock = LocksTarget() && (!target || target == lockedTarget);
        CharCliHeroLockTarget(m_pet, removesLock ? 0 : target);
        CharCliHeroSetAiMode(m_pet, removesLock ? currentMode : m_mode);
    }

    u32 m_mode = 0, m_pet = 0;
};

class CPetCommander final : public CCommander {
public:
    u32 GetPet() const { return m_pet; }

private:
    void OnCreate(FrameParam pet) override {
        if (!VERIFY(pet.Is<u32>())) return;
        m_pet = *pet.As<u32>();
        CreateCommonChildren(UiCtlInstanceProc<CPetModeBtn>);
        SetAgentOfCommonChildren(m_pet);
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            CtlCall(Child(CHILD_MODES + mode), &CPetModeBtn::SetPet, m_pet);
        Listen<PetCommanderOpenQuery>(&CPetCommander::OnIsOpenQuery);
        Listen<PetChanged>(&CPetCommander::OnPetChanged);
        Listen<PetRemoved>(&CPetCommander::OnPetRemoved);
        // The pet's number can change.
        Listen(UiEvents<HeroActivated, HeroDeactivated>(), &CPetCommander::UpdateTitle);
        UpdateTitle();
        FrameBroadcast(PetCommanderOpened{m_pet});
    }
    void OnDestroy() override { FrameBroadcast(PetCommanderClosed{m_pet}); }
    void OnIsOpenQuery(PetCommanderOpenQuery & query) {
        if (query.pet == m_pet) query.isOpen = true;
    }
    void OnPetRemoved(const PetRemoved & removed) {
        removed.pet == m_pet ? FrameDestroy(Id()) : UpdateTitle();
    }
    void OnPetChanged(const PetChanged & changed) {
        if (changed.pet == m_pet) UpdateTitle();
    }
    void UpdateTitle() {
        constexpr TextId TEXT_TITLE{63271}, TEXT_NO_NAME{704};
        const PetData * const pet = CharCliPetGet(m_pet);
        TextBuffer name;
        TextBufferSet(&name, pet && pet->name ? pet->name : TextEncode(TEXT_NO_NAME));
        FrameSetTitle(Id(), TextEncode(TEXT_TITLE, {{TEXT_NUM1, FrameQueryAll(PetNumberQuery{m_pet}).number},
                                                    {TEXT_CODED1, name.Data()}}));
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {170, 54}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 GAP = 3, HEALTH_HEIGHT = 20, HEALTH_GAP = 2, MAX_BUTTON_SIZE = 32, EFFECT_SIZE = 26;
        const f32 height = msg.size.y,
                  buttonSize = std::clamp(height - HEALTH_HEIGHT - HEALTH_GAP, 1.0f, MAX_BUTTON_SIZE),
                  statusLeft = height + 2 * GAP;
        FrameSetRect(Child(CHILD_DOLL), {GAP, 0}, {height, height});
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            FrameSetRect(Child(CHILD_MODES + mode),
                         {statusLeft + buttonSize * static_cast<f32>(mode), height - buttonSize},
                         {buttonSize, buttonSize});
        FrameSetRect(Child(CHILD_HEALTH), {statusLeft, 0},
                     {std::max(msg.size.x - statusLeft, 1.0f), HEALTH_HEIGHT});
        LayOutEffects(msg.size.x, EFFECT_SIZE);
    }

    u32 m_pet = 0;
};

}  // namespace

void GmAgentCommanderProc(const FrameMsg & msg) { UiCtlInstanceProc<CHeroCommander>(msg); }
void GmPetCommanderProc(const FrameMsg & msg) { UiCtlInstanceProc<CPetCommander>(msg); }
u32 GmPetCommanderGetPet(FrameId window) { return CtlCall(window, &CPetCommander::GetPet); }
