// Unlocks skills for all characters of the account. Shows the skills of one profession at a time.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcli.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/service/vnunlock.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vnprofession.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include <algorithm>

namespace {

// The list is filled by messages rather than by return values: checking a profession button sends
// a dialog, and the ServiceSkills message that arrives later supplies the rows. What the player
// can do with the selected row is worked out again in Refresh(), so a handler that changes the
// list or the selection has to end there.
class CUnlockSkill final : public VnTab {
    enum : u32 {
        CHILD_UNUSED_UNLOCKS,
        CHILD_UNLOCK,
        CHILD_EXIT,
        CHILD_SKILLS,
        CHILD_POINTS,
        CHILD_COST,
        CHILD_HELP,
        // Stays last, because the profession buttons take consecutive child codes from here upward
        // and a constant after it would collide with them.
        CHILD_PROFESSIONS,
    };

public:
    CUnlockSkill() : VnTab(SERVICE_UNLOCK_SKILL, VN_SOUND_BUY) {}

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void ShowTitle(u32 profession);
    void RequestSkillsOfProfession(u32 profession);
    void Refresh();
    void OnSkillsOffered(const ServiceSkills & skills);
    void OnSkillUnlocked(const SkillUnlocked & unlocked);
    void OnUnlockClicked();
    // Refresh() reads IsWaiting(), so the unlock button can be enabled again once the answer is
    // in.
    void OnRequestAnswered() override { Refresh(); }
    void OnNotify(const FrameNotifyMsg & notify) override;

    // Tells what the row would unlock. VN_UNLOCK_NONE stands for an empty selection (skill 0) and
    // for dimmed rows, which are skills that are already unlocked.
    VnUnlock GetUnlockType(const GmSkillEntry & entry) const {
        if (!entry.skill || entry.flags & GM_SKILL_DIMMED) return VN_UNLOCK_NONE;
        return ConstSkillGet(entry.skill).flags & SKILL_ELITE ? VN_UNLOCK_ELITE : VN_UNLOCK_SKILL;
    }
    // Everything but an elite costs 1000, and that includes VN_UNLOCK_NONE. The price alone
    // therefore doesn't show whether there is something to buy, and callers pass the unlock type
    // along with it.
    static u32 GetCostPoints(VnUnlock unlock) {  // in reward points
        constexpr u32 ELITE_POINTS = 3000, NORMAL_POINTS = 1000;
        return unlock == VN_UNLOCK_ELITE ? ELITE_POINTS : NORMAL_POINTS;
    }
};

void CUnlockSkill::OnCreate(FrameParam param) {
    constexpr FrameFormBits TOP_FULL_WIDTH = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT;
    constexpr FrameFormBits BOTTOM_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM,
                            BOTTOM_FULL_WIDTH = BOTTOM_RIGHT | FRAME_FORM_LEFT;
    constexpr FrameFormBits TOP_LEFT = FRAME_FORM_LEFT | FRAME_FORM_TOP;
    constexpr Coord2u FORM_SIZE = {376, 456};
    // The skill list and the panel of unused unlocks have no row here because OnSize() places
    // them. The profession buttons are 36 apart, 32 wide plus a gap of 4, so button 3 is at 12 + 3
    // * 36 = 120.
    static constexpr FrameFormControl FORM[] = {// child, x, y, width, height, anchored edges
                                                {CHILD_HELP, 4, 2, 368, 40, TOP_FULL_WIDTH},
                                                {CHILD_POINTS, 4, 44, 368, 20, TOP_FULL_WIDTH},
                                                {CHILD_COST, 4, 396, 368, 22, BOTTOM_FULL_WIDTH},
                                                {CHILD_UNLOCK, 160, 426, 114, 28, BOTTOM_RIGHT},
                                                {CHILD_EXIT, 280, 426, 94, 28, BOTTOM_RIGHT},
                                                {CHILD_PROFESSIONS + 0, 12, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 1, 48, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 2, 84, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 3, 120, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 4, 156, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 5, 192, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 6, 228, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 7, 264, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 8, 300, 66, 32, 32, TOP_LEFT},
                                                {CHILD_PROFESSIONS + 9, 336, 66, 32, 32, TOP_LEFT}};
    std::vector<UiChild> children = {
        {CHILD_HELP, nullptr, CtlTextMlProc, TextId{1079}},
        {CHILD_POINTS, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_RIGHT},
        {CHILD_UNUSED_UNLOCKS, nullptr, CtlTextMlProc, TEXT_EMPTY, FRAME_STYLE_RELAYOUT_PARENT},
        {CHILD_COST, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_RIGHT},
        {CHILD_UNLOCK, nullptr, UiCtlBtnProc, TextId{1078}, CTLBTN_STYLE_PLAIN},
        {CHILD_EXIT, nullptr, UiCtlBtnProc, TextId{967}, CTLBTN_STYLE_PLAIN},
        {CHILD_SKILLS, nullptr, GmSkillListProc}};
    // Without the button "for all".
    VnProfessionBtnsAdd(&children, CHILD_PROFESSIONS, VN_PROFESSION_BTNS - 1);
    VnTab::OnCreate(param);
    // The calls below address the children, so nothing more is set up if they could not be
    // created.
    if (!CreateChildren(children.data(), children.size(), nullptr)) return;
    FrameSetFormFromTable(Id(), u"VnUnlockSkill", FORM_SIZE, static_cast<u32>(std::size(FORM)), FORM);
    FrameSubclass(Child(CHILD_UNUSED_UNLOCKS), UiCtlPanelSkinProc, UI_PANEL_GLOW);
    GmSkillListSetAgent(Child(CHILD_SKILLS), CharCliAgentGetControlled());
    GmSkillListSetKind(Child(CHILD_SKILLS), GM_SKILL_LIST_UNLOCK);
    Listen<ServiceSkills>(&CUnlockSkill::OnSkillsOffered);
    Listen<SkillUnlocked>(&CUnlockSkill::OnSkillUnlocked);
    // The points text and the check whether the player can pay are computed in Refresh(), so a
    // change of stats or account features has to run it again.
    Listen<StatChanged>(&CUnlockSkill::Refresh);
    Listen<AccountFeatureChanged>(&CUnlockSkill::Refresh);
    const u32 profession = CharCliAgentGetProfessionPrimary(CharCliAgentGetControlled());
    // The server sends the skills of this one first.
    VnProfessionBtnSelect(Id(), CHILD_PROFESSIONS, profession);
    ShowTitle(profession);
    Refresh();
}

// Heights count from the bottom edge. The list gets what is left between the controls above it
// (104) and the panel below it. At a height of 456, top is 352 and the panel is given 352 - 250 =
// 102 as its limit, which is meant to keep 250 for the list.
void CUnlockSkill::OnSize(const FrameMsgSize & msg) {
    constexpr f32 TOP_HEIGHT = 104, BOTTOM_HEIGHT = 65, MIN_SKILLS_HEIGHT = 250;
    const f32 top = msg.size.y - TOP_HEIGHT;
    const f32 bottom = VnUnlockLayOutUnusedPanel(Child(CHILD_UNUSED_UNLOCKS), msg.size.x, BOTTOM_HEIGHT,
                                                 top - MIN_SKILLS_HEIGHT);
    // In a very low window top can fall below bottom; the list then keeps a height of 1 instead of
    // a negative one.
    FrameSetRect(Child(CHILD_SKILLS), {0, bottom}, {msg.size.x, std::max(top - bottom, 1.0f)});
}

void CUnlockSkill::ShowTitle(u32 profession) {
    constexpr TextId TEXT_SKILLS_OF{58902};
    GmSkillListSetTitle(
        Child(CHILD_SKILLS),
        TextEncode(TEXT_SKILLS_OF, {{TEXT_CODED1, TextEncode(ConstCharGetProfessionName(profession))}}));
}

// Empties the list before asking, so that skills of the previous profession can't be picked under
// the new title while the answer is on its way. OnSkillsOffered() fills it again.
void CUnlockSkill::RequestSkillsOfProfession(u32 profession) {
    GmSkillListClear(Child(CHILD_SKILLS));
    CharCliSendDialog(ServiceAnswerListSkills(profession));
    ShowTitle(profession);
    Refresh();
}

// Derives the whole state of the controls from the selected row and keeps nothing between calls,
// so it can be called at any time after the children exist.
void CUnlockSkill::Refresh() {
    const VnUnlock unlock = GetUnlockType(GmSkillListGetSelection(Child(CHILD_SKILLS)));
    CtlTextSetCodedText(Child(CHILD_POINTS), VnUnlockGetPointsText());
    VnUnlockShowUnusedPanel(Child(CHILD_UNUSED_UNLOCKS), unlock);
    VnUnlockShowCost(Child(CHILD_COST), unlock, GetCostPoints(unlock));
    // The button stays disabled while a request is pending, which prevents a second purchase
    // before the first is answered.
    FrameEnable(Child(CHILD_UNLOCK), !IsWaiting() && VnUnlockCanPay(unlock, GetCostPoints(unlock)));
}

void CUnlockSkill::OnSkillsOffered(const ServiceSkills & skills) {
    // The dimmed flag is what makes GetUnlockType() refuse these rows; they are shown but can't be
    // bought.
    constexpr u32 UNLOCKED_FLAGS = GM_SKILL_DIMMED | GM_SKILL_IS_UNLOCKED;
    // The message names its service, and lists meant for another one must not replace the rows
    // here.
    if (skills.service != SERVICE_UNLOCK_SKILL) return;
    GmSkillListClear(Child(CHILD_SKILLS));
    // Rows hold the PvP version of a skill. OnSkillUnlocked() converts in the same way before it
    // searches, and OnUnlockClicked() converts back.
    for (u32 i = 0; i < skills.unlockedCount; ++i)
        GmSkillListAdd(Child(CHILD_SKILLS), {ConstSkillGetPvpVersion(skills.unlocked[i]), UNLOCKED_FLAGS});
    for (u32 i = 0; i < skills.lockedCount; ++i)
        GmSkillListAdd(Child(CHILD_SKILLS), {ConstSkillGetPvpVersion(skills.locked[i]), GM_SKILL_PLAIN});
    Refresh();
}

void CUnlockSkill::OnSkillUnlocked(const SkillUnlocked & unlocked) {
    const u32 skill = ConstSkillGetPvpVersion(unlocked.skill);
    // A skill that isn't in the list, such as one of another profession, must not be added to the
    // one on display.
    if (!GmSkillListContains(Child(CHILD_SKILLS), skill)) return;
    // The row is removed and added again to give it the flags of an unlocked skill.
    GmSkillListRemove(Child(CHILD_SKILLS), skill);
    GmSkillListAdd(Child(CHILD_SKILLS), {skill, GM_SKILL_DIMMED | GM_SKILL_IS_UNLOCKED});
    Refresh();
}

void CUnlockSkill::OnUnlockClicked() {
    // The dialog answer is built from the base version, while the row holds the PvP version. A
    // result of 0 means that there is nothing to request.
    const u32 skill = ConstSkillGetBaseVersion(GmSkillListGetSelection(Child(CHILD_SKILLS)).skill);
    if (skill) TrackRequestIfSent(CharCliSendDialog(SERVICE_ANSWER_UNLOCK_SKILL + skill));
    // Runs after the request is tracked, so that the button reflects the pending state at once.
    Refresh();
}

void CUnlockSkill::OnNotify(const FrameNotifyMsg & notify) {
    // Children can still notify while the window is being torn down, and the handlers below would
    // access them.
    if (FrameIsDestroying(Id())) return;
    // Only the button that becomes checked loads skills; the one that loses its check is ignored.
    // The child code minus CHILD_PROFESSIONS gives the button's index: code 10 is button 3, since
    // CHILD_PROFESSIONS is 7.
    if (const auto * button = notify.As<BtnChecked>(); button && button->isChecked)
        return RequestSkillsOfProfession(VnProfessionBtnGetProfession(notify.childCode - CHILD_PROFESSIONS));
    if (notify.Is<ListSelected>()) Refresh();
    if (!notify.Is<BtnClicked>()) return;
    if (notify.childCode == CHILD_UNLOCK) OnUnlockClicked();
    if (notify.childCode == CHILD_EXIT) CloseVendor();
}

}  // namespace

void VnUnlockSkillProc(const FrameMsg & msg) { UiCtlInstanceProc<CUnlockSkill>(msg); }
