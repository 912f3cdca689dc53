// The offer to capture a skill from a defeated boss. The window sends one answer and closes; it also closes when the
// server withdraws the offer. A fight may start while it is open, so Escape first cancels a spell, and declines the
// offer only if none is being cast (see the game view).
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uitip.h"

namespace {

// Lets the player pick one of the skills offered by defeated bosses and sends the choice, or a
// refusal, to the server. OnCreate reads the offer from the creation parameter, lists the bosses
// and the skills, and marks the skills already known. After that the window is driven by events: a
// new selection or a learned skill leads to RefreshCaptureButton, which decides from the list's
// selection whether capturing is possible. The list holds the selection, so no copy of it is kept
// here. Both buttons send their answer before they destroy the frame, while the end of the offer
// destroys it without sending one.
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
    // A close request counts as a refusal, so the server gets an answer even when neither button
    // was pressed.
    void OnClose(FrameMsgClose &) override { CharCliSkillCaptureCancel(); }
    void OnSize(const FrameMsgSize & msg) override;

    // Reads the selection at the moment of the press. Without a selection nothing is sent and the
    // window stays open.
    void CaptureSelectedSkill() {
        const u32 skill = GmSkillListGetSelection(Child(CHILD_SKILLS)).skill;
        if (!skill) return;
        CharCliSkillCapture(skill);
        FrameDestroy(Id());
    }
    void DeclineOffer() {
        CharCliSkillCaptureCancel();
        FrameDestroy(Id());
    }
    void OnOfferEnded() { FrameDestroy(Id()); }
    // The list has no call to change an entry's flags, so the entry is removed and added again as
    // known. Skills that are not on offer are ignored, otherwise they would be added to the list
    // here. The button is refreshed last because the learned skill may be the selected one, which
    // can then no longer be captured.
    void OnSkillLearned(const SkillLearned & event) {
        const FrameId list = Child(CHILD_SKILLS);
        if (!GmSkillListContains(list, event.skill)) return;
        GmSkillListRemove(list, event.skill);
        GmSkillListAdd(list, {event.skill, GM_SKILL_DIMMED_KNOWN});
        RefreshCaptureButton();
    }
    void RefreshCaptureButton();
    void SetTitle();
};

}  // namespace

void LearnCaptureProc(const FrameMsg & msg) { UiCtlInstanceProc<CCapture>(msg); }

void CCapture::OnCreate(FrameParam param) {
    constexpr TextId TEXT_QUESTION{861}, TEXT_CAPTURE{863}, TEXT_DECLINE{864}, TEXT_CHOOSE{865},
        TEXT_ALL_KNOWN{866}, TEXT_NOTHING{867};
    constexpr u32 BUTTON_STYLES = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER;
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_CAPTURE, u"BtnCapture", UiCtlBtnProc, TEXT_CAPTURE, BUTTON_STYLES},
        {CHILD_DECLINE, u"BtnDecline", UiCtlBtnProc, TEXT_DECLINE, BUTTON_STYLES},
        {CHILD_BOSSES, u"LstBosses", CtlFrameListProc},
        {CHILD_SKILLS, u"LstSkills", GmSkillListProc},
        {CHILD_QUESTION, u"TxtQuestion", CtlTextMlProc, TEXT_QUESTION},
        {CHILD_STATUS, u"TxtStatus", CtlTextMlProc},
    };
    // The type is checked before the parameter is read below. If either step fails, no handlers
    // are attached and the window stays without function.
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
    u32 unknownCount = 0;
    for (u32 i = 0; i < offered.skillCount; ++i) {
        const u32 skill = offered.skills[i];
        // Turns the number of copies into yes or no, so that two copies still count as one known
        // skill in the sum below.
        const bool isKnown = CharCliSkillGetInventoryCount(skill);
        GmSkillListAdd(list, {skill, isKnown ? u32{GM_SKILL_DIMMED_KNOWN} : u32{GM_SKILL_PLAIN}});
        unknownCount += !isKnown;
    }
    // The empty offer must be tested first, because unknownCount is 0 there too and would give the
    // text for all known. With 3 skills of which 3 are known, unknownCount is 0 and TEXT_ALL_KNOWN
    // is shown; with 2 known it is 1 and TEXT_CHOOSE is shown.
    CtlTextMlSetCodedText(Child(CHILD_STATUS), TextEncode(!offered.skillCount ? TEXT_NOTHING
                                                          : !unknownCount     ? TEXT_ALL_KNOWN
                                                                              : TEXT_CHOOSE));
    HandleChild(CHILD_CAPTURE, &CCapture::CaptureSelectedSkill);
    HandleChild(CHILD_DECLINE, &CCapture::DeclineOffer);
    HandleChild<ListSelected>(CHILD_SKILLS, &CCapture::RefreshCaptureButton);
    Listen<SkillLearned>(&CCapture::OnSkillLearned);
    Listen<SkillCaptureEnded>(&CCapture::OnOfferEnded);
    // The button is created enabled, so its first state must be set here, after the list is
    // filled.
    RefreshCaptureButton();
}

// Names the player's professions above the list. It reads them once, when the window is created.
void CCapture::SetTitle() {
    constexpr TextId TEXT_TWO_PROFESSIONS{868}, TEXT_ONE_PROFESSION{869};
    const u32 player = CharCliAgentGetControlled(), primary = CharCliAgentGetProfessionPrimary(player),
              secondary = CharCliAgentGetProfessionSecondary(player);
    const auto encodeName = [](u32 profession) { return TextEncode(ConstCharGetProfessionName(profession)); };
    // A secondary profession of 0 means that there is none. The upper bound keeps an invalid
    // number away from the name lookup.
    const bool hasSecondary = secondary && secondary < CHAR_PROFESSIONS;
    // With an invalid primary profession the list keeps the title it had, since there is no name
    // to insert.
    if (primary >= CHAR_PROFESSIONS) return;
    GmSkillListSetTitle(Child(CHILD_SKILLS),
                        hasSecondary
                            ? TextEncode(TEXT_TWO_PROFESSIONS, {{TEXT_CODED1, encodeName(primary)},
                                                                {TEXT_CODED2, encodeName(secondary)}})
                            : TextEncode(TEXT_ONE_PROFESSION, {{TEXT_CODED1, encodeName(primary)}}));
}

// Only an unknown skill can be captured, and only if the account owns its chapter.
void CCapture::RefreshCaptureButton() {
    constexpr TextId TEXT_NEEDS_CHAPTER{71304};  // %str1%: the skill, %str2%: the chapter
    const GmSkillEntry selected = GmSkillListGetSelection(Child(CHILD_SKILLS));
    // Known skills were added with GM_SKILL_DIMMED_KNOWN, 0x3, which contains the bit 0x1 tested
    // here.
    const bool isNew = selected.skill && !(selected.flags & GM_SKILL_DIMMED);
    // Without a selection this reads the entry of skill 0. Its chapter then has no effect, because
    // isNew is false.
    const u32 chapter = ConstSkillGet(selected.skill).chapter;
    // The chapters are a bit mask, and the shift binds tighter than the &. With mask 0b101,
    // chapter 2 gives 1 and is owned, while chapter 1 gives 0b10 & 1 = 0 and is not.
    const bool ownsChapter = MissionCliGetPvmChapters() >> chapter & 1;
    const FrameId button = Child(CHILD_CAPTURE);
    FrameEnable(button, isNew && ownsChapter);
    // The tip explains one case, a new skill whose chapter is missing. In the other cases a tip
    // left from an earlier selection must go.
    if (!isNew || ownsChapter) return FrameClearTip(button);
    UiTipSet(button, TextEncode(TEXT_NEEDS_CHAPTER,
                                {{TEXT_CODED1, TextEncode(ConstSkillGet(selected.skill).nameText)},
                                 {TEXT_CODED2, TextEncode(ConstChapterGetName(chapter))}}));
}

// Places the buttons at the bottom and stacks status, question, bosses and skills from the top
// down. Here y grows upward, so a height is subtracted to get from a top edge to a bottom edge.
void CCapture::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MIN_BUTTON_WIDTH = 120, BUTTON_SPACING = 4, INDENT = 20;
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    const f32 lineHeight = FrameGetFontHeight(Id());
    GmDockLayout buttons(msg);
    // The first button added takes the corner, so Decline ends up at the far right and Capture to
    // its left.
    for (const u32 button : {CHILD_DECLINE, CHILD_CAPTURE}) {
        buttons.Add(Child(button), GM_DOCK_RIGHT_BOTTOM, GmDockLayout::MinWidth(MIN_BUTTON_WIDTH));
        buttons.AddSpace(BUTTON_SPACING, FRAME_MARGIN_RIGHT);
    }
    // This second layout starts again from the whole window and knows nothing of the buttons, so
    // the next line must reserve their height.
    GmDockLayout layout(msg);
    layout.AddSpace(FrameCalcSize(Child(CHILD_CAPTURE)).y + BUTTON_SPACING, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_STATUS), GM_DOCK_TOP_LEFT);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_QUESTION), GM_DOCK_TOP_LEFT);
    const f32 top = layout.FreeArea().y1;
    const Coord2f bossesSize = FrameCalcSize(Child(CHILD_BOSSES), {msg.size.x - INDENT, 0});
    // The boss list is placed by hand to indent it. In a window 400 wide it is measured and set at
    // a width of 380, starting at x = 20. The height is at least 1, so the rectangle is not empty
    // even if the list measures 0.
    FrameSetRect(Child(CHILD_BOSSES), {INDENT, top - bossesSize.y},
                 {msg.size.x - INDENT, std::max(bossesSize.y, 1.0f)});
    // The layout did not place the boss list, so its height has to be taken off here. With a list
    // 48 high and lines of 16, that is 48 + 8 = 56.
    layout.AddSpace(bossesSize.y + lineHeight / 2, FRAME_MARGIN_TOP);
    // Takes all the space that is left, so it must be added last.
    layout.Add(Child(CHILD_SKILLS), GM_DOCK_FILL);
}
