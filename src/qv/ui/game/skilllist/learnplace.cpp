// The place on the bar for a skill that was just learned.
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

// On top of a skill's picture: under the pointer it grows, and comes to the front.
static void PlaceIconProc(const FrameMsg & msg) {
    constexpr f32 GROWTH = 0.1f;  // on each side
    if (msg.Is<FrameMsgMouseFocus>()) {
        FrameSetDepth(msg.frame, msg.Data<FrameMsgMouseFocus>().hasFocus);
        FrameContentClear(msg.frame);
    } else if (msg.Is<FrameMsgDraw>() && FrameHasMouseFocus(msg.frame)) {
        FrameMsgDraw & draw = msg.Data<FrameMsgDraw>();
        const f32 x = GROWTH * draw.size.x, y = GROWTH * draw.size.y;
        draw.client = {-x, -y, draw.size.x + x, draw.size.y + y};
    }
    FrameCallBaseProc(msg);
}

namespace {

class CPlace final : public UiCtlInstance {
    enum : u32 {
        CHILD_TITLE,
        CHILD_LEARNED,
        CHILD_CARD,
        CHILD_NO_ROOM,
        CHILD_LATER,
        CHILD_PLACE,
        CHILD_CANCEL,
        CHILD_BORDER,
        CHILD_NEW,   // hovers over the slot that it will take
        CHILD_SLOT,  // SKILL_SLOTS of them
    };

    void OnCreate(FrameParam param) override;
    void OnClose(FrameMsgClose &) override { CharCliSkillPlaceLearned(SKILL_PLACE_LATER); }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.Is<ChildPressed>() && notify.childCode >= CHILD_SLOT)
            Choose(notify.childCode - CHILD_SLOT);
    }
    void Choose(u32 slot);
    void Put() {
        CharCliSkillPlaceLearned(m_slot);
        FrameDestroy(Id());
    }
    void Cancel() { Close(); }
    void OnBar(const SkillBarChanged & event) {
        if (event.agent == CharCliAgentGetControlled()) ShowSlots();
    }
    void ShowSlots();

    u32 m_slot = SKILL_SLOTS;  // none yet
};

}  // namespace

void LearnPlaceProc(const FrameMsg & msg) { UiCtlInstanceProc<CPlace>(msg); }

void CPlace::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<SkillPlacementOffered>())) return;
    const SkillPlacementOffered offered = *param.As<SkillPlacementOffered>();
    const bool isOwned = offered.isOwned;  // else it is only lent to him
    const auto text = [=](u32 owned, u32 lent) { return TextId{isOwned ? owned : lent}; };
    const UiChild children[] = {
        {CHILD_TITLE, u"TxtTitle", CtlTextProc, TextId{870}},
        {CHILD_LEARNED, u"TxtLearned", CtlTextProc, text(871, 56176)},
        {CHILD_CARD, u"SkillInfo", GmSkillCardProc},
        {CHILD_NO_ROOM, u"TxtNoRoom", CtlTextProc, text(872, 56177)},
        {CHILD_PLACE, u"BtnEquip", UiCtlBtnProc, text(874, 56175), CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, text(875, 24), CTLBTN_STYLE_PLAIN},
        {CHILD_BORDER, u"IconBorder", UiCtlPanelSkinProc},
        {CHILD_NEW, nullptr, GmSkillImageProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
    };
    if (!CreateChildren(children)) return;
    if (isOwned) FrameCreate(Id(), 0, CHILD_LATER, CtlTextProc, TextEncode(TextId{873}), u"TxtLater");
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const std::u16string name = u"SkillIcon" + std::u16string(1, static_cast<char16_t>(u'1' + slot));
        const FrameId icon = FrameCreate(Id(), 0, CHILD_SLOT + slot, GmSkillImageProc, nullptr, name.c_str());
        FrameSubclass(icon, PlaceIconProc);
        FrameSetTipPlacement(icon, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                             {-4, -4});
    }
    FrameSetForm(Id(), isOwned ? u"GmSkillPlace" : u"GmSkillPlace-NotOwned");
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    FrameSubclass(Child(CHILD_CARD), UiCtlPanelSkinProc, UI_PANEL_RAISED);
    GmSkillCardSetAgent(Child(CHILD_CARD), CharCliAgentGetControlled());
    GmSkillCardSetEntry(Child(CHILD_CARD), {offered.skill});
    for (const u32 child : {CHILD_BORDER, CHILD_NEW}) FrameIgnoreMouse(Child(child));
    GmSkillImageSetSkill(Child(CHILD_NEW), offered.skill);
    FrameSetDepth(Child(CHILD_NEW), 2);
    HandleChild(CHILD_PLACE, &CPlace::Put);
    HandleChild(CHILD_CANCEL, &CPlace::Cancel);
    Listen<SkillBarChanged>(&CPlace::OnBar);
    ShowSlots();
}

void CPlace::ShowSlots() {
    const u32 own = CharCliAgentGetControlled();
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copy = 0;
        CharCliSkillGetHotKey(own, slot, &skill, &copy);
        const FrameId icon = Child(CHILD_SLOT + slot);
        GmSkillImageSetSkill(icon, skill);
        const GmSkillTip tip = {.skill = skill, .agent = own};
        if (skill)
            FrameSetTip(icon, 0, GmSkillTipProc, &tip, sizeof(tip));
        else
            FrameClearTip(icon);
    }
}

void CPlace::Choose(u32 slot) {
    constexpr f32 GAP = 2;
    if (slot == m_slot) return;
    if (m_slot < SKILL_SLOTS) GmSkillImageSetOutline(Child(CHILD_SLOT + m_slot), false);
    m_slot = slot;
    const FrameId icon = Child(CHILD_SLOT + slot);
    const FrameGeometry place = FrameGetGeometry(icon);
    GmSkillImageSetOutline(icon, true);
    FrameSetRect(Child(CHILD_NEW), {place.position.x, place.position.y + place.size.y + GAP}, place.size);
    FrameShow(Child(CHILD_NEW), true);
    FrameEnable(Child(CHILD_PLACE), true);
}
