// Chooses the slot on the skill bar for a skill that was just learned.
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/game/skilllist/gmskillcard.h"
#include "qv/ui/game/view/gmwindows.h"
#include <string>

// Subclass of a skill icon: enlarges it under the pointer and draws it in front.
static void SlotIconProc(const FrameMsg & msg) {
    constexpr f32 GROWTH_FRACTION = 0.1f;  // of the icon's size, on each side
    if (msg.Is<FrameMsgMouseFocus>()) {
        // The flag serves as the depth: 1 under the pointer, 0 otherwise. The content is cleared
        // both when focus comes and when it goes, since the drawn size depends on it.
        FrameSetDepth(msg.frame, msg.Data<FrameMsgMouseFocus>().hasFocus);
        FrameContentClear(msg.frame);
    } else if (msg.Is<FrameMsgDraw>() && FrameHasMouseFocus(msg.frame)) {
        FrameMsgDraw & draw = msg.Data<FrameMsgDraw>();
        const f32 growthX = GROWTH_FRACTION * draw.size.x, growthY = GROWTH_FRACTION * draw.size.y;
        // Changes the message itself, so that the base procedure below draws into the larger
        // rectangle. An icon of 50 by 50 gets -5 to 55 on both axes, which is 60 by 60.
        draw.clientRect = {-growthX, -growthY, draw.size.x + growthX, draw.size.y + growthY};
    }
    // Must come last, after the rectangle was changed, and runs for each message so that the icon
    // keeps its normal behavior.
    FrameCallBaseProc(msg);
}

namespace {

// Shows the learned skill with its card and a copy of the skill bar, and asks for the slot that
// should take it. A press on a slot icon arrives in OnNotify and goes to SelectSlot, which records
// the slot, shows the new skill above it and enables the equip button. That button sends the slot
// number; cancelling or closing sends SKILL_PLACE_LATER instead. While the window is open,
// RefreshSlots follows changes of the player's bar.
class CSlotChooser final : public UiCtlInstance {
    enum : u32 {
        CHILD_TITLE,
        CHILD_LEARNED,
        CHILD_CARD,
        CHILD_NO_SPACE,
        CHILD_LATER,
        CHILD_EQUIP,
        CHILD_CANCEL,
        CHILD_BORDER,
        CHILD_NEW_SKILL,   // the new skill's icon, above the selected slot
        // Must stay the last code: slot n has the code CHILD_FIRST_SLOT + n, and OnNotify takes
        // each code from here up for a slot.
        CHILD_FIRST_SLOT,  // SKILL_SLOTS codes
    };

    void OnCreate(FrameParam param) override;
    void OnClose(FrameMsgClose &) override { CharCliSkillPlaceLearned(SKILL_PLACE_LATER); }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.Is<ChildPressed>() && notify.childCode >= CHILD_FIRST_SLOT)
            SelectSlot(notify.childCode - CHILD_FIRST_SLOT);
    }
    void SelectSlot(u32 slot);
    // Needs no check for a missing selection: the button is created disabled, and SelectSlot
    // enables it after storing a valid slot.
    void EquipInSelectedSlot() {
        CharCliSkillPlaceLearned(m_selectedSlot);
        FrameDestroy(Id());
    }
    // Uses Close instead of FrameDestroy, so that the answer for "later" is sent in one place,
    // OnClose.
    void Cancel() { Close(); }
    // Changes to the bars of other agents are ignored. The selected slot stays selected, even if
    // another skill is in it now.
    void OnBarChanged(const SkillBarChanged & event) {
        if (event.agent == CharCliAgentGetControlled()) RefreshSlots();
    }
    void RefreshSlots();

    u32 m_selectedSlot = SKILL_SLOTS;  // SKILL_SLOTS: none selected
};

}  // namespace

void LearnPlaceProc(const FrameMsg & msg) { UiCtlInstanceProc<CSlotChooser>(msg); }

void CSlotChooser::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<SkillPlacementOffered>())) return;
    const SkillPlacementOffered offered = *param.As<SkillPlacementOffered>();
    const bool isOwned = offered.isOwned;  // false: the skill is only borrowed
    // Picks one text of each pair, the first for an owned skill and the second for a borrowed one.
    const auto chooseText = [=](u32 owned, u32 borrowed) { return TextId{isOwned ? owned : borrowed}; };
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_TITLE, u"TxtTitle", CtlTextProc, TextId{870}},
        {CHILD_LEARNED, u"TxtLearned", CtlTextProc, chooseText(871, 56176)},
        {CHILD_CARD, u"SkillInfo", GmSkillCardProc},
        {CHILD_NO_SPACE, u"TxtNoRoom", CtlTextProc, chooseText(872, 56177)},
        {CHILD_EQUIP, u"BtnEquip", UiCtlBtnProc, chooseText(874, 56175),
         CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, chooseText(875, 24), CTLBTN_STYLE_PLAIN},
        {CHILD_BORDER, u"IconBorder", UiCtlPanelSkinProc},
        {CHILD_NEW_SKILL, nullptr, GmSkillImageProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
    };
    if (!CreateChildren(children)) return;
    // This child exists for owned skills only, so code that uses CHILD_LATER must allow for its
    // absence.
    if (isOwned)
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LATER, CtlTextProc, TextEncode(TextId{873}), u"TxtLater");
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        // Slot 0 is named SkillIcon1, slot 1 SkillIcon2 and so on. The number is a single
        // character, so this works for up to nine slots.
        const std::u16string name = u"SkillIcon" + std::u16string(1, static_cast<char16_t>(u'1' + slot));
        const FrameId icon = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_FIRST_SLOT + slot, GmSkillImageProc,
                                         nullptr, name.c_str());
        FrameSubclass(icon, SlotIconProc);
        FrameSetTipPlacement(icon, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                             {-4, -4});
    }
    FrameSetForm(Id(), isOwned ? u"GmSkillPlace" : u"GmSkillPlace-NotOwned");
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    FrameSubclass(Child(CHILD_CARD), UiCtlPanelSkinProc, UI_PANEL_RAISED);
    GmSkillCardSetAgent(Child(CHILD_CARD), CharCliAgentGetControlled());
    GmSkillCardSetEntry(Child(CHILD_CARD), {offered.skill});
    // Both can lie over the slot icons and would otherwise take the pointer and the clicks meant
    // for them.
    for (const u32 child : {CHILD_BORDER, CHILD_NEW_SKILL}) FrameIgnoreMouse(Child(child));
    GmSkillImageSetSkill(Child(CHILD_NEW_SKILL), offered.skill);
    // SlotIconProc raises the icon under the pointer to depth 1, so 2 keeps the new skill in front
    // of it.
    constexpr i32 ABOVE_HOVERED_ICONS = 2;
    FrameSetDepth(Child(CHILD_NEW_SKILL), ABOVE_HOVERED_ICONS);
    HandleChild(CHILD_EQUIP, &CSlotChooser::EquipInSelectedSlot);
    HandleChild(CHILD_CANCEL, &CSlotChooser::Cancel);
    Listen<SkillBarChanged>(&CSlotChooser::OnBarChanged);
    RefreshSlots();
}

// Reads the whole bar again, both when the window is created and after each change.
void CSlotChooser::RefreshSlots() {
    const u32 player = CharCliAgentGetControlled();
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        // Starting from 0 makes a slot count as empty if nothing is written to it. The copy index
        // is required by the call but not used.
        u32 skill = 0, copyIndex = 0;
        CharCliSkillGetHotKey(player, slot, &skill, &copyIndex);
        const FrameId icon = Child(CHILD_FIRST_SLOT + slot);
        GmSkillImageSetSkill(icon, skill);
        const GmSkillTip tip = {.skill = skill, .agent = player};
        // An empty slot has to lose its tip, or it would go on describing the skill that was there
        // before.
        if (skill)
            FrameSetTip(icon, FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
        else
            FrameClearTip(icon);
    }
}

void CSlotChooser::SelectSlot(u32 slot) {
    constexpr f32 GAP = 2;
    if (slot == m_selectedSlot) return;
    // Before the first choice m_selectedSlot is SKILL_SLOTS, which has no icon to take the outline
    // from.
    if (m_selectedSlot < SKILL_SLOTS) GmSkillImageSetOutline(Child(CHILD_FIRST_SLOT + m_selectedSlot), false);
    m_selectedSlot = slot;
    const FrameId icon = Child(CHILD_FIRST_SLOT + slot);
    const FrameGeometry geometry = FrameGetGeometry(icon);
    GmSkillImageSetOutline(icon, true);
    // Here y grows upward, so the new skill stands above the slot and has the same size. For an
    // icon at y = 10 with a height of 50, it starts at 10 + 50 + 2 = 62.
    FrameSetRect(Child(CHILD_NEW_SKILL), {geometry.position.x, geometry.position.y + geometry.size.y + GAP},
                 geometry.size);
    FrameShow(Child(CHILD_NEW_SKILL), true);
    // Once a slot is chosen the button stays enabled, because a choice can be changed but not
    // undone.
    FrameEnable(Child(CHILD_EQUIP), true);
}
