// A trainer: a skill for gold and one skill point. It is learned when it is there (SkillLearned).
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/service/vnunlock.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/game/skill/gmskillneeds.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/uiapi.h"

namespace {

class CLearnSkill final : public VnTab {
    enum : u32 {
        CHILD_LEARN,
        CHILD_EXIT,
        CHILD_SKILLS,
        CHILD_COST,
    };

public:
    CLearnSkill() : VnTab(SERVICE_LEARN_SKILL) {}

private:
    static constexpr UiChild CHILDREN[] = {
        {CHILD_LEARN, u"BtnAccept", UiCtlBtnProc, TextId{1039}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
        {CHILD_EXIT, u"BtnCancel", UiCtlBtnProc, TextId{967}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
        {CHILD_SKILLS, u"ListStock", GmSkillListProc},
        {CHILD_COST, u"TxtCost", CtlTextMlProc}};

    void OnCreate(FrameParam param) override;
    void AddSkills(const ServiceOffer & offer);
    void ShowTitle();
    void ShowCost();
    void OnLearn();
    void OnLearned(const SkillLearned & learned);
    void OnProfessions(const ProfessionsChanged & changed) {
        if (changed.agent == CharCliAgentGetControlled()) Exit();  // others can be learned now
    }
    bool HandlesRefusals() const override { return true; }  // also one that comes late
    void OnAnswer() override {
        m_asked = 0;
        ShowCost();
    }

    static u32 Price() {
        const u32 all = CharCliStatGet(CHAR_STAT_SKILL_POINTS_TOTAL),
                  left = CharCliStatGet(CHAR_STAT_SKILL_POINTS);
        return CharCliSkillPrice(all > left ? all - left : 0);
    }

    u32 m_asked = 0;  // a skill
};

void CLearnSkill::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    VnTab::OnCreate(param);
    if (!CreateChildren(CHILDREN, u"VnLearnSkill")) return;
    GmSkillListSetKind(Child(CHILD_SKILLS), GM_SKILL_LIST_LEARN);
    GmSkillListSetAgent(Child(CHILD_SKILLS), CharCliAgentGetControlled());
    AddSkills(*param.As<ServiceOffer>());
    ShowTitle();
    ShowCost();
    HandleChild(CHILD_LEARN, &CLearnSkill::OnLearn);
    HandleChild(CHILD_EXIT, &CLearnSkill::Exit);
    HandleChild<ListSelected>(CHILD_SKILLS, &CLearnSkill::ShowCost);
    Listen<SkillLearned>(&CLearnSkill::OnLearned);
    Listen<ProfessionsChanged>(&CLearnSkill::OnProfessions);
    Listen<StatChanged>(&CLearnSkill::ShowCost);
    Listen<GoldChanged>(&CLearnSkill::ShowCost);
}

void CLearnSkill::AddSkills(const ServiceOffer & offer) {
    for (u32 i = 0; i < offer.count; ++i) {
        const u32 skill = offer.skills[i].skill;
        const bool isKnown =
            CharCliSkillGetInventoryCount(skill) && !(ConstSkillGet(skill).flags & SKILL_MULTIPLE_COPIES);
        GmSkillListAdd(Child(CHILD_SKILLS),
                       {GmSkillToMapVersion(skill), (offer.skills[i].flags ? GM_SKILL_IS_UNLOCKED : 0u) |
                                                        (isKnown ? u32{GM_SKILL_DIMMED_KNOWN} : 0)});
    }
}

void CLearnSkill::ShowTitle() {
    constexpr TextId TEXT_OF_BOTH{58900}, TEXT_OF_ONE{58901};
    const u32 own = CharCliAgentGetControlled(), second = CharCliAgentGetProfessionSecondary(own);
    const auto nameOf = [](u32 profession) {
        return TextEncode(ConstCharGetProfessionName(profession < CHAR_PROFESSIONS ? profession : 0));
    };
    const CodedChar * first = nameOf(CharCliAgentGetProfessionPrimary(own));
    GmSkillListSetTitle(Child(CHILD_SKILLS),
                        second && second < CHAR_PROFESSIONS
                            ? TextEncode(TEXT_OF_BOTH, {{TEXT_CODED1, first}, {TEXT_CODED2, nameOf(second)}})
                            : TextEncode(TEXT_OF_ONE, {{TEXT_CODED1, first}}));
}

void CLearnSkill::ShowCost() {
    constexpr TextId TEXT_COST{1047}, TEXT_MISSING{1088};
    const GmSkillEntry chosen = GmSkillListGetSelection(Child(CHILD_SKILLS));
    CtlTextMlSetCodedText(Child(CHILD_COST),
                          TextEncode(TEXT_COST, {{TEXT_CODED1, VnCostGetText(Price(), 1)}}));
    const CodedChar * whyNot = GetTooExpensiveText(TextEncode(ConstSkillGet(chosen.skill).nameText), Price());
    if (!whyNot && !CharCliStatGet(CHAR_STAT_SKILL_POINTS)) whyNot = TextEncode(TEXT_MISSING);
    SetButtonState(CHILD_LEARN, chosen.skill && !m_asked && !(chosen.flags & GM_SKILL_DIMMED), whyNot);
}

void CLearnSkill::OnLearn() {
    const u32 skill = ConstSkillGetBaseVersion(GmSkillListGetSelection(Child(CHILD_SKILLS)).skill);
    if (!skill || m_asked || !CharCliSendDialog(SERVICE_ANSWER_LEARN | skill)) return;
    Ask(true);
    m_asked = skill;
    ShowCost();
}

void CLearnSkill::OnLearned(const SkillLearned & learned) {
    const u32 shown = GmSkillToMapVersion(learned.skill);
    const bool isOnce = !(ConstSkillGet(learned.skill).flags & SKILL_MULTIPLE_COPIES);
    if (isOnce && GmSkillListCount(Child(CHILD_SKILLS), shown)) {
        const bool isChosen = GmSkillListGetSelection(Child(CHILD_SKILLS)).skill == shown;
        GmSkillListRemove(Child(CHILD_SKILLS), shown);
        GmSkillListAdd(Child(CHILD_SKILLS), {shown, GM_SKILL_DIMMED_KNOWN});
        if (isChosen) GmSkillListSelect(Child(CHILD_SKILLS), shown);
    }
    if (learned.skill != m_asked) return;
    Answered();
    m_asked = 0;
    UiPlaySound(VN_SOUND_BUY);
    ShowCost();
}

}  // namespace

void VnLearnSkillProc(const FrameMsg & msg) { UiCtlInstanceProc<CLearnSkill>(msg); }
