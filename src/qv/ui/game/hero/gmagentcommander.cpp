// The window of one hero: how he fights, whom, with what, and how he is.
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

static const CodedChar * NameOf(u32 agent) {
    constexpr TextId TEXT_NAMELESS{704};
    const CodedChar * const name = AvValidate(agent) ? CharCliAgentGetName(agent) : nullptr;
    return name ? name : TextEncode(TEXT_NAMELESS);
}
static bool IsFoe(u32 agent) {
    const CharAllegiance allegiance = AvValidate(agent) ? AvGetAllegiance(agent) : CHAR_NEUTRAL;
    return allegiance == CHAR_ANIMAL || allegiance == CHAR_ENEMY;
}

// What would happen to whom he has in mind. Of pets too.
static const CodedChar * TargetTip(u32 agent, u32 locked) {
    constexpr TextId TEXT_LOCK{56285}, TEXT_LOCKED{56286}, TEXT_NOBODY{56287};
    const u32 target = AvSelectGetTarget();
    if (locked) return TextEncode(TEXT_LOCKED, {{TEXT_CODED1, NameOf(agent)}, {TEXT_CODED2, NameOf(locked)}});
    if (IsFoe(target))
        return TextEncode(TEXT_LOCK, {{TEXT_CODED1, NameOf(agent)}, {TEXT_CODED2, NameOf(target)}});
    return TextEncode(TEXT_NOBODY, {{TEXT_CODED1, NameOf(agent)}});
}

namespace {

constexpr TextId TEXTS_MODE[CHAR_AI_MODES] = {TextId{44156}, TextId{44157}, TextId{44158}};

class CModeBtn final : public GmIconBtn<HERO_ART_MODES> {
    void OnCreate(FrameParam mode) override {
        if (!VERIFY(mode.Is<u32>())) return;
        m_mode = *mode.As<u32>();
        UiTipSet(Id(), TextEncode(TEXTS_MODE[m_mode]));
        Handle<GmSetAgent>(&CModeBtn::OnAgent);
        Listen<HeroModeChanged>(&CModeBtn::OnMode);
    }
    void OnAgent(const GmSetAgent & set) { m_agent = set.agent, Refresh(); }
    void OnMode(const HeroModeChanged & changed) {
        if (changed.agent == m_agent) Refresh();
    }
    u32 Cell() override {
        const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
        return 2 * m_mode + (hero && hero->mode == m_mode);
    }
    void Press() override {
        if (CharCliHeroGetByAgent(m_agent)) CharCliHeroSetAiMode(m_agent, m_mode);
    }

    u32 m_mode = 0, m_agent = 0;
};

class CFlagBtn final : public GmIconBtn<HERO_ART_FLAG> {
    void OnCreate(FrameParam) override {
        Handle<GmSetAgent>(&CFlagBtn::OnAgent);
        Listen<AgentViewCreated>(&CFlagBtn::Show);
        Listen<TargetChanged>(&CFlagBtn::Show);
        Listen<BundlePickedUp>(&CFlagBtn::Show);
        Listen<BundleDropped>(&CFlagBtn::Show);
        Listen<HeroTargetLocked>(&CFlagBtn::Show);
    }
    void OnAgent(const GmSetAgent & set) { m_agent = set.agent, Show(); }

    u32 Locked() const {
        const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
        return hero ? hero->target : 0;
    }

    void Show() {
        const bool isOutside = MissionCliGetMap() == MISSION_MAP_GAME;
        FrameEnable(Id(), isOutside && CharCliHeroGetByAgent(m_agent) &&
                              (CharCliAgentGetBundle(m_agent) || Locked() || IsFoe(AvSelectGetTarget())));
        UiTipSet(Id(), Tip());
        Refresh();
    }
    const CodedChar * Tip() const {
        constexpr TextId TEXT_PUT_DOWN{57912}, TEXT_IN_TOWN{56288};
        if (!CharCliHeroGetByAgent(m_agent)) return nullptr;
        if (const u32 bundle = CharCliAgentGetBundle(m_agent))
            return TextEncode(
                TEXT_PUT_DOWN,
                {{TEXT_CODED1, NameOf(m_agent)},
                 {TEXT_CODED2, ItemCliValidate(bundle) ? ItemCliGetName(bundle) : TextEncode(TEXT_UNKNOWN)}});
        if (MissionCliGetMap() == MISSION_MAP_OUTPOST)
            return TextEncode(TEXT_IN_TOWN, {{TEXT_CODED1, NameOf(m_agent)}});
        return TargetTip(m_agent, Locked());
    }
    u32 Cell() override {
        if (!FrameIsEnabled(Id())) return HERO_FLAG_DISABLED;
        return CharCliAgentGetBundle(m_agent) ? HERO_FLAG_BUNDLE : Locked() ? HERO_FLAG_LOCKED : HERO_FLAG;
    }
    void Press() override {
        if (CharCliAgentGetBundle(m_agent))
            CharCliHeroDropBundle(m_agent);
        else
            CharCliHeroLockTarget(m_agent, Locked() ? 0 : AvSelectGetTarget());
    }

    u32 m_agent = 0;
};

// --- what both windows have

class CCommander : public UiCtlInstance {
protected:
    enum ChildCode : u32 {
        CHILD_MODES,  // three of them
        CHILD_DOLL = CHAR_AI_MODES,
        CHILD_EFFECTS,
        CHILD_SKILLS,
        CHILD_ENERGY,
        CHILD_HEALTH,
        CHILD_FLAG,
        CHILD_UPKEEP,
    };
    static constexpr u32 LAID = FRAME_STYLE_RELAYOUT_PARENT;

    void MakeCommon(FrameProc modeBtn) {
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            FrameCreate(Id(), LAID, CHILD_MODES + mode, modeBtn, &mode);
        const FrameId doll = FrameCreate(Id(), GM_AGENT_DOLL_BUTTON, CHILD_DOLL, GmAgentDollProc);
        GmAgentDollSetView(doll, DOLL_VIEW_BODY);
        GmAgentDollSetCamera(doll, DOLL_VIEW_FITTED, true);
        FrameCreate(Id(), GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_NUMBERS, CHILD_HEALTH, GmAgentStatusProc);
        // These two hang below the window.
        FrameCreate(Id(), LAID | GM_EFFECTS_COMPACT, CHILD_EFFECTS, GmEffectsProc);
        FrameCreate(Id(), LAID | GM_EFFECTS_COMPACT | GM_EFFECTS_UPKEEP, CHILD_UPKEEP, GmEffectsProc);
    }
    void BindCommon(u32 agent) {
        for (const u32 child : {CHILD_EFFECTS, CHILD_UPKEEP}) FrameSend(Child(child), GmSetAgent{agent});
        GmAgentStatusSetAgent(Child(CHILD_HEALTH), agent);
        GmAgentDollSetAgent(Child(CHILD_DOLL), agent);
    }
    void PlaceEffects(f32 width, f32 iconSize) {
        constexpr f32 BELOW = 9, GAP = 3, MOST = 26;
        f32 y = -BELOW;
        for (const u32 child : {CHILD_UPKEEP, CHILD_EFFECTS}) {
            GmEffectsSetIconSize(Child(child), child == CHILD_UPKEEP ? std::min(iconSize, MOST) : iconSize);
            const Coord2f size = FrameCalcSize(Child(child), {width, 0});
            y -= size.y;
            FrameSetRect(Child(child), {0, y}, {width, size.y});
            y -= size.y > 0 ? GAP : 0;
        }
    }
};

// --- a hero's

class CHeroCommander final : public CCommander {
    void OnCreate(FrameParam) override {
        const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
        MakeCommon(UiCtlInstanceProc<CModeBtn>);
        FrameCreate(Id(), LAID, CHILD_FLAG, UiCtlInstanceProc<CFlagBtn>);
        FrameCreate(Id(),
                    LAID | GM_SKILL_BAR_ONE_ROW |
                        (isOutpost ? GM_SKILL_BAR_OPENS_DECK : GM_SKILL_BAR_USES_SKILLS),
                    CHILD_SKILLS, GmSkillBarProc);
        FrameCreate(Id(), GM_AGENT_STATUS_ENERGY | GM_AGENT_STATUS_NUMBERS, CHILD_ENERGY, GmAgentStatusProc);
        Handle<GmSetAgent>(&CHeroCommander::OnAgent);
        Listen<IsCommanderOpen>(&CHeroCommander::TellOpen);
        Listen<AgentLevelChanged>(&CHeroCommander::OnChanged<AgentLevelChanged>);
        Listen<AgentProfessionsShown>(&CHeroCommander::OnChanged<AgentProfessionsShown>);
        Listen<AgentNameChanged>(&CHeroCommander::OnChanged<AgentNameChanged>);
        Listen<CommanderRenumbered>(&CHeroCommander::OnChanged<CommanderRenumbered>);
    }
    void OnDestroy() override {
        if (m_agent) FrameBroadcast(CommanderClosed{m_agent});
    }
    void OnAgent(const GmSetAgent & set) {
        if (std::exchange(m_agent, set.agent) == set.agent) return;
        BindCommon(m_agent);
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode) FrameSend(Child(CHILD_MODES + mode), set);
        FrameSend(Child(CHILD_FLAG), set);
        GmSkillBarSetAgent(Child(CHILD_SKILLS), m_agent);
        GmAgentStatusSetAgent(Child(CHILD_ENERGY), m_agent);
        ShowTitle();
        FrameBroadcast(CommanderOpened{m_agent});
    }
    void TellOpen(IsCommanderOpen & ask) {
        if (ask.agent == m_agent) ask.answer = true;
    }
    template <class Event>
    void OnChanged(const Event & event) {
        if (event.agent == m_agent) ShowTitle();
    }
    void ShowTitle() {
        constexpr TextId TEXT_NUMBERED{50497}, TEXT_PLAIN_TITLE{44155};
        const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
        const GmCommander * const commander = hero ? GmHeroCommanderFind(hero->hero) : nullptr;
        const CodedChar *const line = GmAgentGetProfessionText(m_agent, true), *const name = NameOf(m_agent);
        FrameSetTitle(Id(), commander
                                ? TextEncode(TEXT_NUMBERED,
                                             {{TEXT_NUM1, static_cast<u32>(commander->rosterPosition + 1)},
                                              {TEXT_CODED1, line},
                                              {TEXT_CODED2, name}})
                                : TextEncode(TEXT_PLAIN_TITLE, {{TEXT_CODED1, line}, {TEXT_CODED2, name}}));
    }

    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {290, 86}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 FLAG = 32, FLAG_GAP = 2, ROW_GAP = 3, DOLL_LEFT = 3, INSET = 2, STATUS_GAP = 4;
        const f32 w = msg.size.x, h = msg.size.y, skillsLeft = FLAG + FLAG_GAP;
        const Coord2f skills = FrameCalcSize(Child(CHILD_SKILLS), {std::max(w - skillsLeft, 1.0f), 0});
        const f32 low = std::max(FLAG, skills.y), high = std::max(h - low - ROW_GAP, 8.0f);
        FrameSetRect(Child(CHILD_FLAG), {0, (low - FLAG) / 2}, {FLAG, FLAG});
        FrameSetRect(Child(CHILD_SKILLS), {skillsLeft, (low - skills.y) / 2}, {w - skillsLeft, skills.y});
        FrameSetRect(Child(CHILD_DOLL), {DOLL_LEFT, h - high}, {high, high});
        const f32 inner = high - 2 * INSET, side = std::max(inner - 4, 1.0f);
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            FrameSetRect(Child(CHILD_MODES + mode),
                         {w - side * static_cast<f32>(CHAR_AI_MODES - mode), h - (high + side) / 2},
                         {side, side});
        const f32 left = DOLL_LEFT + high + STATUS_GAP,
                  width = std::max(w - left - side * CHAR_AI_MODES - INSET, 1.0f);
        FrameSetRect(Child(CHILD_HEALTH), {left, h - high / 2}, {width, inner / 2});
        FrameSetRect(Child(CHILD_ENERGY), {left, h - high + INSET}, {width, inner / 2});
        PlaceEffects(w, low);
    }

    u32 m_agent = 0;
};

// --- a pet's. Its buttons know through the window whose they are

class CPetModeBtn final : public GmIconBtn<HERO_ART_PET_MODES> {
public:
    void SetPet(u32 pet) { m_pet = pet, Show(); }

private:
    void OnCreate(FrameParam mode) override {
        if (!VERIFY(mode.Is<u32>())) return;
        m_mode = *mode.As<u32>();
        Listen<PetModeChanged>(&CPetModeBtn::Show);
        Listen<PetTargetLocked>(&CPetModeBtn::Show);
        if (!m_mode) Listen<TargetChanged>(&CPetModeBtn::Show);
    }
    void Show() {
        constexpr TextId TEXTS[CHAR_AI_MODES] = {TextId{58774}, TextId{58775}, TextId{58776}};
        const PetData * const pet = CharCliPetGet(m_pet);
        const u32 locked = pet ? pet->target : 0, wanted = AvSelectGetTarget();
        const bool unlocks = !wanted || wanted == locked;  // as Press has it
        if (!m_mode) FrameEnable(Id(), pet && (locked || IsFoe(wanted)));
        UiTipSet(Id(), !pet     ? nullptr
                       : m_mode ? TextEncode(TEXTS[m_mode])
                                : TargetTip(m_pet, unlocks ? locked : 0));
        Refresh();
    }
    u32 Cell() override {
        const PetData * const pet = CharCliPetGet(m_pet);
        return 2 * m_mode + (pet && (pet->target ? 0 : pet->mode) == m_mode);
    }
    void Press() override {  // the first one also lets a locked target go
        const PetData * const pet = CharCliPetGet(m_pet);
        if (!pet) return;
        const u32 locked = pet->target, previous = pet->mode, wanted = m_mode ? 0 : AvSelectGetTarget();
        const bool unlocks = !m_mode && (!wanted || wanted == locked);
        CharCliHeroLockTarget(m_pet, unlocks ? 0 : wanted);
        CharCliHeroSetAiMode(m_pet, unlocks ? previous : m_mode);
    }

    u32 m_mode = 0, m_pet = 0;
};

class CPetCommander final : public CCommander {
public:
    u32 Pet() const { return m_pet; }

private:
    void OnCreate(FrameParam pet) override {
        if (!VERIFY(pet.Is<u32>())) return;
        m_pet = *pet.As<u32>();
        MakeCommon(UiCtlInstanceProc<CPetModeBtn>);
        BindCommon(m_pet);
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            CtlCall(Child(CHILD_MODES + mode), &CPetModeBtn::SetPet, m_pet);
        Listen<IsPetCommanderOpen>(&CPetCommander::TellOpen);
        Listen<PetChanged>(&CPetCommander::OnChanged);
        Listen<PetRemoved>(&CPetCommander::OnRemoved);
        Listen(UiEvents<HeroActivated, HeroDeactivated>(), &CPetCommander::ShowTitle);  // his number changes
        ShowTitle();
        FrameBroadcast(PetCommanderOpened{m_pet});
    }
    void OnDestroy() override { FrameBroadcast(PetCommanderClosed{m_pet}); }
    void TellOpen(IsPetCommanderOpen & ask) {
        if (ask.pet == m_pet) ask.answer = true;
    }
    void OnRemoved(const PetRemoved & removed) { removed.pet == m_pet ? FrameDestroy(Id()) : ShowTitle(); }
    void OnChanged(const PetChanged & changed) {
        if (changed.pet == m_pet) ShowTitle();
    }
    void ShowTitle() {
        constexpr TextId TEXT_TITLE{63271}, TEXT_NAMELESS{704};
        const PetData * const pet = CharCliPetGet(m_pet);
        TextBuffer name;
        TextBufferSet(&name, pet && pet->name ? pet->name : TextEncode(TEXT_NAMELESS));
        FrameSetTitle(Id(), TextEncode(TEXT_TITLE, {{TEXT_NUM1, FrameQueryAll(PetNumberQuery{m_pet}).number},
                                                    {TEXT_CODED1, name.Data()}}));
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {170, 54}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 GAP = 3, HEALTH = 20, EFFECTS = 26;
        const f32 h = msg.size.y, side = std::clamp(h - HEALTH - 2, 1.0f, 32.0f), left = h + 2 * GAP;
        FrameSetRect(Child(CHILD_DOLL), {GAP, 0}, {h, h});
        for (u32 mode = 0; mode < CHAR_AI_MODES; ++mode)
            FrameSetRect(Child(CHILD_MODES + mode), {left + side * static_cast<f32>(mode), h - side},
                         {side, side});
        FrameSetRect(Child(CHILD_HEALTH), {left, 0}, {std::max(msg.size.x - left, 1.0f), HEALTH});
        PlaceEffects(msg.size.x, EFFECTS);
    }

    u32 m_pet = 0;
};

}  // namespace

void GmAgentCommanderProc(const FrameMsg & msg) { UiCtlInstanceProc<CHeroCommander>(msg); }
void GmPetCommanderProc(const FrameMsg & msg) { UiCtlInstanceProc<CPetCommander>(msg); }
u32 GmPetCommanderGetPet(FrameId window) { return CtlCall(window, &CPetCommander::Pet); }
