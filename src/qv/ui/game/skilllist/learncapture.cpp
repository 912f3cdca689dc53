// A new skill from the fallen. It answers the server once and then closes; when the offer is over, it closes by itself.
// The next fight may begin below it: there Escape stops a spell first, and declines only when there is none (the game view).
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/char/chclilearn.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uitip.h"

namespace {

class CCapture final : public UiCtlInstance {
    enum : u32 {
        CHILD_CAPTURE,
        CHILD_DECLINE,
        CHILD_BOSSES,
        CHILD_SKILLS,
        CHILD_QUESTION,
        CHILD_STATUS,
    };

    void OnCreate(FrameParam param) override;
    void OnClose(FrameMsgClose &) override { CharCliSkillCaptureCancel(); }
    void OnSize(const FrameMsgSize & msg) override;

    void Capture() {
        const u32 skill = GmSkillListGetSelection(Child(CHILD_SKILLS)).skill;
        if (!skill) return;
        CharCliSkillCapture(skill);
        FrameDestroy(Id());
    }
    void Decline() {
        CharCliSkillCaptureCancel();
        FrameDestroy(Id());
    }
    void End() { FrameDestroy(Id()); }
    void OnLearned(const SkillLearned & event) {
        const FrameId list = Child(CHILD_SKILLS);
        if (!GmSkillListCount(list, event.skill)) return;
        GmSkillListRemove(list, event.skill);
        GmSkillListAdd(list, {event.skill, GM_SKILL_DIMMED_KNOWN});
        ShowButton();
    }
    void ShowButton();
    void SetTitle();
};

}  // namespace

void LearnCaptureProc(const FrameMsg & msg) { UiCtlInstanceProc<CCapture>(msg); }

void CCapture::OnCreate(FrameParam param) {
    constexpr TextId TEXT_QUESTION{861}, TEXT_CAPTURE{863}, TEXT_DECLINE{864}, TEXT_CHOOSE{865},
        TEXT_ALL_KNOWN{866}, TEXT_NOTHING{867};
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER;
    const UiChild children[] = {
        {CHILD_CAPTURE, u"BtnCapture", UiCtlBtnProc, TEXT_CAPTURE, BTN},
        {CHILD_DECLINE, u"BtnDecline", UiCtlBtnProc, TEXT_DECLINE, BTN},
        {CHILD_BOSSES, u"LstBosses", CtlFrameListProc},
        {CHILD_SKILLS, u"LstSkills", GmSkillListProc},
        {CHILD_QUESTION, u"TxtQuestion", CtlTextMlProc, TEXT_QUESTION},
        {CHILD_STATUS, u"TxtStatus", CtlTextMlProc},
    };
    if (!VERIFY(param.Is<SkillCaptureOffered>()) || !CreateChildren(children)) return;
    const auto & offered = *param.As<SkillCaptureOffered>();
    FrameSetTextStyle(Child(CHILD_QUESTION), CONST_STYLE_HEADER_2);
    for (u32 i = 0; i < offered.bossCount; ++i)
        CtlFrameListAddItem(Child(CHILD_BOSSES), CTLTEXTML_STYLE_SINGLE_LINE, i, CtlTextMlProc,
                            CharCliAgentGetName(offered.bosses[i]));
    const FrameId list = Child(CHILD_SKILLS);
    GmSkillListSetAgent(list, CharCliAgentGetControlled());
    GmSkillListSetKind(list, GM_SKILL_LIST_CAPTURE);
    SetTitle();
    u32 unknown = 0;
    for (u32 i = 0; i < offered.skillCount; ++i) {
        const u32 skill = offered.skills[i];
        const bool isKnown = CharCliSkillGetInventoryCount(skill);
        GmSkillListAdd(list, {skill, isKnown ? u32{GM_SKILL_DIMMED_KNOWN} : u32{GM_SKILL_PLAIN}});
        unknown += !isKnown;
    }
    CtlTextMlSetCodedText(Child(CHILD_STATUS), TextEncode(!offered.skillCount ? TEXT_NOTHING
                                                          : !unknown          ? TEXT_ALL_KNOWN
                                                                              : TEXT_CHOOSE));
    HandleChild(CHILD_CAPTURE, &CCapture::Capture);
    HandleChild(CHILD_DECLINE, &CCapture::Decline);
    HandleChild<ListSelected>(CHILD_SKILLS, &CCapture::ShowButton);
    Listen<SkillLearned>(&CCapture::OnLearned);
    Listen<SkillCaptureEnded>(&CCapture::End);
    ShowButton();
}

void CCapture::SetTitle() {
    constexpr TextId TEXT_BOTH{868}, TEXT_ONE{869};
    const u32 own = CharCliAgentGetControlled(), primary = CharCliAgentGetProfessionPrimary(own),
              secondary = CharCliAgentGetProfessionSecondary(own);
    const auto name = [](u32 one) { return TextEncode(ConstCharGetProfessionName(one)); };
    const bool hasSecond = secondary && secondary < CHAR_PROFESSIONS;
    if (primary >= CHAR_PROFESSIONS) return;
    GmSkillListSetTitle(
        Child(CHILD_SKILLS),
        hasSecond ? TextEncode(TEXT_BOTH, {{TEXT_CODED1, name(primary)}, {TEXT_CODED2, name(secondary)}})
                  : TextEncode(TEXT_ONE, {{TEXT_CODED1, name(primary)}}));
}

// Only what he does not know yet, of chapters that he has.
void CCapture::ShowButton() {
    constexpr TextId TEXT_NEEDS_CHAPTER{71304};  // %str1% the skill, %str2% the chapter
    const GmSkillEntry chosen = GmSkillListGetSelection(Child(CHILD_SKILLS));
    const bool isNew = chosen.skill && !(chosen.flags & GM_SKILL_DIMMED);
    const u32 chapter = ConstSkillGet(chosen.skill).chapter;
    const bool isOpen = MissionCliGetPvmChapters() >> chapter & 1;
    const FrameId button = Child(CHILD_CAPTURE);
    FrameEnable(button, isNew && isOpen);
    if (!isNew || isOpen) return FrameClearTip(button);
    UiTipSet(button,
             TextEncode(TEXT_NEEDS_CHAPTER, {{TEXT_CODED1, TextEncode(ConstSkillGet(chosen.skill).nameText)},
                                             {TEXT_CODED2, TextEncode(ConstChapterGetName(chapter))}}));
}

void CCapture::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BUTTON = 120, INDENT = 20;
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    const f32 line = FrameGetFontHeight(Id());
    GmDockLayout buttons(msg);
    for (const u32 button : {CHILD_DECLINE, CHILD_CAPTURE}) {
        buttons.Add(Child(button), GM_DOCK_RIGHT_BOTTOM, GmDockLayout::MinWidth(BUTTON));
        buttons.AddSpace(4, FRAME_MARGIN_RIGHT);
    }
    GmDockLayout place(msg);
    place.AddSpace(FrameCalcSize(Child(CHILD_CAPTURE), {0, 0}).y + 4, FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_STATUS), GM_DOCK_TOP_LEFT);
    place.AddSpace(line, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_QUESTION), GM_DOCK_TOP_LEFT);
    const f32 top = place.Free().y1;
    const Coord2f bosses = FrameCalcSize(Child(CHILD_BOSSES), {msg.size.x - INDENT, 0});
    FrameSetRect(Child(CHILD_BOSSES), {INDENT, top - bosses.y},
                 {msg.size.x - INDENT, std::max(bosses.y, 1.0f)});
    place.AddSpace(bosses.y + line / 2, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_SKILLS), GM_DOCK_FILL);
}
