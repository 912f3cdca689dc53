// Teaches a skill from a tome.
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>

namespace {

// Lists the skills that a tome can teach and uses the tome on the selected one. The offer is
// copied into m_tome, which then determines the content of the list, the item to use and when the
// window has lost its purpose. RefillList builds the list from the account's chapters and unlocks
// and the character's skills, and runs again when one of the watched skill or unlock events
// arrives. The window goes away after learning or cancelling, when the item is removed, or when
// the player no longer has the tome's profession. Cancelling sends nothing to the server.
class CTome final : public UiCtlInstance {
    enum : u32 {
        CHILD_LEARN,
        CHILD_CANCEL,
        CHILD_SKILLS,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;

    void RefillList();
    void RefreshLearnButton() {
        const GmSkillEntry selected = GmSkillListGetSelection(Child(CHILD_SKILLS));
        // Known skills stay in the list, dimmed, and can be selected, so the button has to test
        // for them.
        FrameEnable(Child(CHILD_LEARN), selected.skill && !(selected.flags & GM_SKILL_IS_KNOWN));
    }
    void LearnSelectedSkill() {
        const u32 skill = GmSkillListGetSelection(Child(CHILD_SKILLS)).skill;
        if (!skill) return;
        ItemCliUseTome(m_tome.item, skill);
        FrameDestroy(Id());
    }
    void Cancel() { FrameDestroy(Id()); }
    void OnProfessionsChanged(const ProfessionsChanged & event) {  // The tome may have become useless.
        // The tome is still of use if its profession is either the primary or the secondary one,
        // so both must differ before the window closes.
        if (event.agent == CharCliAgentGetControlled() && m_tome.profession != event.primary &&
            m_tome.profession != event.secondary)
            FrameDestroy(Id());
    }
    void OnItemRemoved(const ItemRemoved & event) {
        if (event.item == m_tome.item) FrameDestroy(Id());
    }

    // A copy, because the handlers need the offer long after OnCreate has returned.
    TomeOffered m_tome = {};
};

}  // namespace

void LearnTomeProc(const FrameMsg & msg) { UiCtlInstanceProc<CTome>(msg); }

void CTome::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LEARN{58763}, TEXT_EXPLANATION{58764}, TEXT_ELITE{58898}, TEXT_NORMAL{58899};
    constexpr u32 BUTTON_STYLES = CTLBTN_STYLE_PLAIN | FRAME_STYLE_RELAYOUT_PARENT;
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_LEARN, u"BtnLearn", UiCtlBtnProc, TEXT_LEARN, BUTTON_STYLES},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, BUTTON_STYLES},
        {CHILD_SKILLS, u"LstSkills", GmSkillListProc},
        {CHILD_TEXT, u"TxtExplains", CtlTextMlProc, TEXT_EXPLANATION, FRAME_STYLE_RELAYOUT_PARENT},
    };
    if (!VERIFY(param.Is<TomeOffered>())) return;
    m_tome = *param.As<TomeOffered>();
    // The profession is used for a name lookup below, so it must be in range. Without an item
    // there would be nothing to use.
    if (!VERIFY(m_tome.item && m_tome.profession < CHAR_PROFESSIONS) || !CreateChildren(children)) return;
    const FrameId list = Child(CHILD_SKILLS);
    GmSkillListSetAgent(list, CharCliAgentGetControlled());
    GmSkillListSetKind(list, GM_SKILL_LIST_TOME);
    GmSkillListSetTitle(
        list, TextEncode(m_tome.isElite ? TEXT_ELITE : TEXT_NORMAL,
                         {{TEXT_CODED1, TextEncode(ConstCharGetProfessionName(m_tome.profession))}}));
    HandleChild(CHILD_LEARN, &CTome::LearnSelectedSkill);
    HandleChild(CHILD_CANCEL, &CTome::Cancel);
    HandleChild<ListSelected>(CHILD_SKILLS, &CTome::RefreshLearnButton);
    Listen<ProfessionsChanged>(&CTome::OnProfessionsChanged);
    // What the list shows depends on both known and unlocked skills, so changes to either rebuild
    // it, whether they concern one skill or replace the whole set.
    Listen<SkillLearned>(&CTome::RefillList);
    Listen<SkillForgotten>(&CTome::RefillList);
    Listen<SkillsReplaced>(&CTome::RefillList);
    Listen<SkillUnlocked>(&CTome::RefillList);
    Listen<SkillUnlocksReplaced>(&CTome::RefillList);
    Listen<ItemRemoved>(&CTome::OnItemRemoved);
    RefillList();
    // The button is created enabled, so its state must be set once here, after the list is filled.
    RefreshLearnButton();
}

// Offers the unlocked skills of the tome's profession and kind, from chapters that the account owns.
void CTome::RefillList() {
    const FrameId list = Child(CHILD_SKILLS);
    // Must be read before the list is cleared, so that a refill caused by an event does not lose
    // the player's choice.
    const u32 selected = GmSkillListGetSelection(list).skill;
    GmSkillListClear(list);
    // Starts at 1 because skill 0 stands for no selection.
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & skillData = ConstSkillGet(skill);
        const bool isElite = skillData.flags & SKILL_ELITE;
        // An elite tome lists elite skills only, and a normal one leaves them out.
        if (skillData.profession != m_tome.profession || isElite != m_tome.isElite) continue;
        // The chapters are a bit mask: with mask 0b011, a skill of chapter 1 passes and one of
        // chapter 2 is skipped.
        if (!(MissionCliGetPvmChapters() >> skillData.chapter & 1) || !AcctCliIsSkillUnlocked(skill))
            continue;
        const bool isKnown = CharCliSkillGetInventoryCount(skill);
        GmSkillListAdd(list, {skill, isKnown ? u32{GM_SKILL_DIMMED_KNOWN} : u32{GM_SKILL_PLAIN}});
    }
    if (selected) GmSkillListSelect(list, selected);
}

void CTome::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MIN_BUTTON_WIDTH = 100, BUTTON_SPACING = 4;
    const f32 lineHeight = FrameGetFontHeight(Id());
    GmDockLayout buttons(msg);
    // Cancel is added first and takes the right corner; Learn follows to its left.
    for (const u32 button : {CHILD_CANCEL, CHILD_LEARN}) {
        buttons.Add(Child(button), GM_DOCK_RIGHT_BOTTOM, GmDockLayout::MinWidth(MIN_BUTTON_WIDTH));
        buttons.AddSpace(BUTTON_SPACING, FRAME_MARGIN_RIGHT);
    }
    GmDockLayout layout(msg);
    // The buttons belong to a separate layout, so their height must be kept free here.
    layout.AddSpace(FrameCalcSize(Child(CHILD_LEARN)).y, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    // Leaves half a line both between the text and the list and between the list and the buttons.
    // It must come before the list, which fills what is left.
    layout.AddSpace(lineHeight / 2, FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_SKILLS), GM_DOCK_FILL);
}
