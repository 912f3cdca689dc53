// A new skill from a tome.
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/char/chclilearn.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>

namespace {

class CTome final : public UiCtlInstance {
    enum : u32 {
        CHILD_LEARN,
        CHILD_CANCEL,
        CHILD_SKILLS,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;

    void Fill();
    void ShowButton() {
        const GmSkillEntry chosen = GmSkillListGetSelection(Child(CHILD_SKILLS));
        FrameEnable(Child(CHILD_LEARN), chosen.skill && !(chosen.flags & GM_SKILL_IS_KNOWN));
    }
    void Learn() {
        const u32 skill = GmSkillListGetSelection(Child(CHILD_SKILLS)).skill;
        if (!skill) return;
        ItemCliUseTome(m_tome.item, skill);
        FrameDestroy(Id());
    }
    void Cancel() { FrameDestroy(Id()); }
    void OnProfessions(const ProfessionsChanged & event) {  // it is of no use any more
        if (event.agent == CharCliAgentGetControlled() && m_tome.profession != event.primary &&
            m_tome.profession != event.secondary)
            FrameDestroy(Id());
    }
    void OnRemoved(const ItemRemoved & event) {
        if (event.item == m_tome.item) FrameDestroy(Id());
    }

    TomeOffered m_tome = {};
};

}  // namespace

void LearnTomeProc(const FrameMsg & msg) { UiCtlInstanceProc<CTome>(msg); }

void CTome::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LEARN{58763}, TEXT_EXPLAINS{58764}, TEXT_ELITE{58898}, TEXT_NORMAL{58899};
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN | FRAME_STYLE_RELAYOUT_PARENT;
    const UiChild children[] = {
        {CHILD_LEARN, u"BtnLearn", UiCtlBtnProc, TEXT_LEARN, BTN},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, BTN},
        {CHILD_SKILLS, u"LstSkills", GmSkillListProc},
        {CHILD_TEXT, u"TxtExplains", CtlTextMlProc, TEXT_EXPLAINS, FRAME_STYLE_RELAYOUT_PARENT},
    };
    if (!VERIFY(param.Is<TomeOffered>())) return;
    m_tome = *param.As<TomeOffered>();
    if (!VERIFY(m_tome.item && m_tome.profession < CHAR_PROFESSIONS) || !CreateChildren(children)) return;
    const FrameId list = Child(CHILD_SKILLS);
    GmSkillListSetAgent(list, CharCliAgentGetControlled());
    GmSkillListSetKind(list, GM_SKILL_LIST_TOME);
    GmSkillListSetTitle(
        list, TextEncode(m_tome.isElite ? TEXT_ELITE : TEXT_NORMAL,
                         {{TEXT_CODED1, TextEncode(ConstCharGetProfessionName(m_tome.profession))}}));
    HandleChild(CHILD_LEARN, &CTome::Learn);
    HandleChild(CHILD_CANCEL, &CTome::Cancel);
    HandleChild<ListSelected>(CHILD_SKILLS, &CTome::ShowButton);
    Listen<ProfessionsChanged>(&CTome::OnProfessions);
    Listen<SkillLearned>(&CTome::Fill);
    Listen<SkillForgotten>(&CTome::Fill);
    Listen<SkillsReplaced>(&CTome::Fill);
    Listen<SkillUnlocked>(&CTome::Fill);
    Listen<SkillUnlocksReplaced>(&CTome::Fill);
    Listen<ItemRemoved>(&CTome::OnRemoved);
    Fill();
    ShowButton();
}

// What the account has unlocked, of the tome's kind and the chapters that it may play.
void CTome::Fill() {
    const FrameId list = Child(CHILD_SKILLS);
    const u32 selected = GmSkillListGetSelection(list).skill;
    GmSkillListClear(list);
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        const bool isElite = row.flags & SKILL_ELITE;
        if (row.profession != m_tome.profession || isElite != m_tome.isElite) continue;
        if (!(MissionCliGetPvmChapters() >> row.chapter & 1) || !AcctCliIsSkillUnlocked(skill)) continue;
        const bool isKnown = CharCliSkillGetInventoryCount(skill);
        GmSkillListAdd(list, {skill, isKnown ? u32{GM_SKILL_DIMMED_KNOWN} : u32{GM_SKILL_PLAIN}});
    }
    if (selected) GmSkillListSelect(list, selected);
}

void CTome::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BUTTON = 100;
    const f32 line = FrameGetFontHeight(Id());
    GmDockLayout buttons(msg);
    for (const u32 button : {CHILD_CANCEL, CHILD_LEARN}) {
        buttons.Add(Child(button), GM_DOCK_RIGHT_BOTTOM, GmDockLayout::MinWidth(BUTTON));
        buttons.AddSpace(4, FRAME_MARGIN_RIGHT);
    }
    GmDockLayout place(msg);
    place.AddSpace(FrameCalcSize(Child(CHILD_LEARN), {0, 0}).y, FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    place.AddSpace(line / 2, FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_SKILLS), GM_DOCK_FILL);
}
