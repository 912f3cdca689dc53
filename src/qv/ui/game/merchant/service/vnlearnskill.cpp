// A skill trainer: teaches skills for gold and a skill point each. SkillLearned confirms a purchase.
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
#include "qv/ui/game/skill/gmskillrequirements.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/uiapi.h"

namespace {

// One skill can be bought at a time. m_requestedSkill blocks the button from the moment the
// request is sent until SkillLearned or the answer to the request clears it.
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
    void OnLearnClicked();
    void OnSkillLearned(const SkillLearned & learned);
    void OnProfessionsChanged(const ProfessionsChanged & changed) {
        // The offered skills depend on the professions.
        if (changed.agent == CharCliAgentGetControlled()) CloseVendor();
    }
    bool HandlesRefusals() const override { return true; }  // also after SkillLearned
    void OnRequestAnswered() override {
        // Has to be cleared before ShowCost, which would otherwise leave the button disabled.
        m_requestedSkill = 0;
        ShowCost();
    }

    // The price depends on the skill points spent so far: 30 in total with 4 unspent means 26
    // spent. The comparison guards the unsigned subtraction; if the unspent points exceeded the
    // total, it would wrap to a huge number, so 0 is used.
    static u32 GetPrice() {
        const u32 totalPoints = CharCliStatGet(CHAR_STAT_SKILL_POINTS_TOTAL),
                  unspentPoints = CharCliStatGet(CHAR_STAT_SKILL_POINTS);
        return CharCliSkillPrice(totalPoints > unspentPoints ? totalPoints - unspentPoints : 0);
    }

    // The base version of the skill, as it was sent; 0 if no purchase is under way.
    u32 m_requestedSkill = 0;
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
    HandleChild(CHILD_LEARN, &CLearnSkill::OnLearnClicked);
    HandleChild(CHILD_EXIT, &CLearnSkill::CloseVendor);
    HandleChild<ListSelected>(CHILD_SKILLS, &CLearnSkill::ShowCost);
    Listen<SkillLearned>(&CLearnSkill::OnSkillLearned);
    Listen<ProfessionsChanged>(&CLearnSkill::OnProfessionsChanged);
    // Stat changes matter twice here: the spent points set the price and the unspent ones decide
    // whether another skill can be paid for.
    Listen<StatChanged>(&CLearnSkill::ShowCost);
    Listen<GoldChanged>(&CLearnSkill::ShowCost);
}

void CLearnSkill::AddSkills(const ServiceOffer & offer) {
    for (u32 i = 0; i < offer.count; ++i) {
        const u32 skill = offer.skills[i].skill;
        // Owning a copy makes a skill known, except for skills that may be owned several times;
        // those stay available.
        const bool isKnown =
            CharCliSkillGetInventoryCount(skill) && !(ConstSkillGet(skill).flags & SKILL_MULTIPLE_COPIES);
        // The list holds the version of the skill that applies to the current map. OnLearnClicked
        // therefore converts the selection back to the base version before it asks for it.
        GmSkillListAdd(Child(CHILD_SKILLS), {GmSkillGetVersionForMap(skill),
                                             (offer.skills[i].isUnlocked ? GM_SKILL_IS_UNLOCKED : 0u) |
                                                 (isKnown ? u32{GM_SKILL_DIMMED_KNOWN} : 0)});
    }
}

void CLearnSkill::ShowTitle() {
    constexpr TextId TEXT_TWO_PROFESSIONS{58900}, TEXT_ONE_PROFESSION{58901};
    const u32 playerAgent = CharCliAgentGetControlled(),
              secondaryProfession = CharCliAgentGetProfessionSecondary(playerAgent);
    // A profession outside the table falls back to the name of entry 0. A secondary profession of
    // 0 or out of range leads to the title with one name.
    const auto getProfessionName = [](u32 profession) {
        return TextEncode(ConstCharGetProfessionName(profession < CHAR_PROFESSIONS ? profession : 0));
    };
    const CodedChar * primaryName = getProfessionName(CharCliAgentGetProfessionPrimary(playerAgent));
    GmSkillListSetTitle(
        Child(CHILD_SKILLS),
        secondaryProfession && secondaryProfession < CHAR_PROFESSIONS
            ? TextEncode(TEXT_TWO_PROFESSIONS,
                         {{TEXT_CODED1, primaryName}, {TEXT_CODED2, getProfessionName(secondaryProfession)}})
            : TextEncode(TEXT_ONE_PROFESSION, {{TEXT_CODED1, primaryName}}));
}

// Works out the price and the state of the button from scratch, so every event that affects either
// can simply call it. With nothing selected the skill is 0, which disables the button while the
// price remains visible.
void CLearnSkill::ShowCost() {
    constexpr TextId TEXT_COST{1047}, TEXT_MISSING{1088};
    constexpr u32 SKILL_POINT_COST = 1;
    const GmSkillEntry selected = GmSkillListGetSelection(Child(CHILD_SKILLS));
    CtlTextMlSetCodedText(Child(CHILD_COST),
                          TextEncode(TEXT_COST, {{TEXT_CODED1, VnFormatCost(GetPrice(), SKILL_POINT_COST)}}));
    const CodedChar * refusalText =
        GetTooExpensiveText(TextEncode(ConstSkillGet(selected.skill).nameText), GetPrice());
    // A lack of gold takes precedence; the missing skill point is mentioned only if the gold
    // suffices.
    if (!refusalText && !CharCliStatGet(CHAR_STAT_SKILL_POINTS)) refusalText = TextEncode(TEXT_MISSING);
    // Dimmed entries, such as skills the player already knows, can be selected but not bought.
    SetButtonState(CHILD_LEARN, selected.skill && !m_requestedSkill && !(selected.flags & GM_SKILL_DIMMED),
                   refusalText);
}

void CLearnSkill::OnLearnClicked() {
    const u32 skill = ConstSkillGetBaseVersion(GmSkillListGetSelection(Child(CHILD_SKILLS)).skill);
    // The skill number is combined with the answer code into a single dialog value. If sending
    // fails, nothing is tracked and the player can try again.
    if (!skill || m_requestedSkill || !CharCliSendDialog(SERVICE_ANSWER_LEARN | skill)) return;
    TrackRequest();
    m_requestedSkill = skill;
    ShowCost();
}

// Handles two things separately: the list is updated for any skill learned while the tab is open,
// whereas the pending purchase ends only if it was for this very skill.
void CLearnSkill::OnSkillLearned(const SkillLearned & learned) {
    const u32 listedSkill = GmSkillGetVersionForMap(learned.skill);
    const bool isUnique = !(ConstSkillGet(learned.skill).flags & SKILL_MULTIPLE_COPIES);
    // Skills that allow several copies keep their entry unchanged, as they can be bought again.
    if (isUnique && GmSkillListContains(Child(CHILD_SKILLS), listedSkill)) {
        const bool wasSelected = GmSkillListGetSelection(Child(CHILD_SKILLS)).skill == listedSkill;
        // The entry is replaced by a dimmed one to change its flags. Removing it loses the
        // selection, which is why that was noted before and is restored afterwards.
        GmSkillListRemove(Child(CHILD_SKILLS), listedSkill);
        GmSkillListAdd(Child(CHILD_SKILLS), {listedSkill, GM_SKILL_DIMMED_KNOWN});
        if (wasSelected) GmSkillListSelect(Child(CHILD_SKILLS), listedSkill);
    }
    // The comparison uses the number from the event and not the listed version, because
    // m_requestedSkill holds a base version.
    if (learned.skill != m_requestedSkill) return;
    UntrackRequest();
    m_requestedSkill = 0;
    UiPlaySound(VN_SOUND_BUY);
    ShowCost();
}

}  // namespace

void VnLearnSkillProc(const FrameMsg & msg) { UiCtlInstanceProc<CLearnSkill>(msg); }
