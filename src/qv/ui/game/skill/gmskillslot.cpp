#include "qv/ui/game/skill/gmskillslot.h"
#include "base/rtl/rtlmath.h"
#include "engine/frame/input/frdrag.h"
#include "qv/account/acctcliunlock.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chclicall.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliskill.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constdeck.h"
#include "qv/const/constkey.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <limits>

namespace {

class CSkillSlot final : public UiCtlInstance {
public:
    void SetAgent(u32 agent);
    void SetTips(const GmSkillTips & tips) { FrameSetTipPlacement(Id(), tips.owner, tips.tip, tips.offset); }

private:
    enum ChildCode : u32 {
        CHILD_SHADE,  // while skills of somebody are chosen
        CHILD_IMAGE = 2,
    };

    void OnCreate(FrameParam slot) override;
    void OnKeyRemap() override { ShowKey(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override;

    // What is there
    void Show();
    void ShowAdrenaline();
    void ShowKey();
    void ShowTip();
    void SetShade(bool isOn);

    // What the player does
    bool IsOwn() const { return m_agent && m_agent == CharCliAgentGetControlled(); }
    bool IsHeros() const { return CharCliHeroGetByAgent(m_agent); }
    void Drag();
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag);
    void OnDragTarget(const FrameMsgDragTarget & target);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(FrameMsgDrop & drag);
    void OnPointerMoved(const FrameMsgMouseFocusMoved & focus);
    void Place(u32 skill);
    u32 AllowedCopies(u32 skill) const;

    // What the state tells
    void OnBarChanged(const SkillBarChanged & event);
    void OnAdrenaline(const AdrenalineChanged & event) {
        if (event.agent == m_agent) ShowAdrenaline();
    }
    void OnGain(const AdrenalineGained & event) {
        if (event.agent == m_agent) GmSkillImageSetChargeTimer(Image(), event.seconds);
    }
    void OnDisabled(const SkillSlotDisabled & event);
    void OnPending(const SkillPending & event) {
        if (IsOf(event)) GmSkillImageSetPending(Image(), event.isPending);
    }
    void OnCasting(const SkillCasting & event) {
        if (IsOf(event)) GmSkillImageSetCasting(Image(), event.isCasting);
    }
    void OnRecharge(const SkillRecharging & event) {
        if (IsOf(event)) GmSkillImageSetRecharge(Image(), {event.seconds, event.total});
    }
    void OnFlag(const PrefMsgFlag & event) {
        if (event.pref == PREF_FLAG_NO_SKILL_BAR_TIPS) ShowTip();
    }
    void OnDeckBuilder(const DeckBuilderAgentChanged & event) { SetShade(event.agent); }
    void OnHint(const HintPointsAt & event) {
        constexpr u32 FIRST_SLOT = 6;
        if (event.kind == FIRST_SLOT + m_slot && IsOwn()) GmSkillImagePlayCapture(Image());
    }

    template <class M>
    bool IsOf(const M & event) const {
        return m_skill && event.agent == m_agent && event.skill == m_skill && event.copy == m_copy;
    }
    FrameId Image() const { return Child(CHILD_IMAGE); }

    u32 m_agent = 0;
    u32 m_slot = 0;
    u32 m_skill = 0;
    u32 m_copy = 0;
};

}  // namespace

void GmSkillSlotProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillSlot>(msg); }
void GmSkillSlotSetAgent(FrameId slot, u32 agent) { CtlCall(slot, &CSkillSlot::SetAgent, agent); }
void GmSkillSlotSetTips(FrameId slot, const GmSkillTips & tips) { CtlCall(slot, &CSkillSlot::SetTips, tips); }

void CSkillSlot::OnCreate(FrameParam slot) {
    if (VERIFY(slot.Is<u32>())) m_slot = *slot.As<u32>();
    const FrameId image = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | GM_SKILL_IMAGE_ONLY_UNMET_NEEDS,
                                      CHILD_IMAGE, GmSkillImageProc);
    FrameIgnoreMouse(image);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    Handle<FrameMsgDragMove>(&CSkillSlot::OnDragMove);
    Handle<FrameMsgDragEnd>(&CSkillSlot::OnDragEnd);
    Handle<FrameMsgDragTarget>(&CSkillSlot::OnDragTarget);
    Handle<FrameMsgDragOver>(&CSkillSlot::OnDragOver);
    Handle<FrameMsgDrop>(&CSkillSlot::OnDrop);
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    if (FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK))
        Listen<FrameMsgMouseFocusMoved>(&CSkillSlot::OnPointerMoved);
    Listen<SkillBarChanged>(&CSkillSlot::OnBarChanged);
    Listen<AdrenalineChanged>(&CSkillSlot::OnAdrenaline);
    Listen<AdrenalineGained>(&CSkillSlot::OnGain);
    Listen<SkillSlotDisabled>(&CSkillSlot::OnDisabled);
    Listen<SkillPending>(&CSkillSlot::OnPending);
    Listen<SkillCasting>(&CSkillSlot::OnCasting);
    Listen<SkillRecharging>(&CSkillSlot::OnRecharge);
    Listen<PrefMsgFlag>(&CSkillSlot::OnFlag);
    Listen<DeckBuilderAgentChanged>(&CSkillSlot::OnDeckBuilder);
    Listen<HintPointsAt>(&CSkillSlot::OnHint);
    Show();
    ShowKey();
}

// --- what is there --------------------------------------------------------------------------------------

void CSkillSlot::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    GmSkillImageSetAgent(Image(), m_agent);
    CharCliSkillGetHotKey(m_agent, m_slot, &m_skill, &m_copy);
    Show();
    ShowKey();
    const auto ask = FrameQueryAll<DeckBuilderQuery>();
    if (!IsDestroyed()) SetShade(ask.agent);
}

void CSkillSlot::OnBarChanged(const SkillBarChanged & event) {
    if (event.agent != m_agent) return;
    const u32 before = m_skill;
    CharCliSkillGetHotKey(m_agent, m_slot, &m_skill, &m_copy);
    Show();
    if (m_skill && m_skill != before && MissionCliGetMap() == MISSION_MAP_GAME)
        GmSkillImagePlayCapture(Image());
}

static GmSkillImageTimes RechargeOf(u32 agent, u32 slot, u32 skill) {
    constexpr f32 ENDLESS = std::numeric_limits<f32>::infinity();
    const u32 ms = CharCliSkillGetRechargeMs(agent, slot), usual = ConstSkillGet(skill).recharge;
    if (ms == SKILL_RECHARGE_ENDLESS) return {ENDLESS, ENDLESS};
    const f32 left = static_cast<f32>(ms) / 1000;
    return {left, usual == SKILL_RECHARGE_NEVER ? left : std::max(left, static_cast<f32>(usual))};
}

void CSkillSlot::Show() {
    const bool isGame = MissionCliGetMap() == MISSION_MAP_GAME;
    GmSkillImageSetSkill(Image(), m_skill);
    ShowAdrenaline();
    GmSkillImageSetCrossed(Image(), m_skill && CharCliSkillIsHotKeyDisabled(m_agent, m_slot));
    GmSkillImageSetPending(Image(), m_skill && CharCliSkillIsPending(m_agent, m_slot));
    GmSkillImageSetCasting(Image(), m_skill && CharCliSkillIsCasting(m_agent, m_slot));
    GmSkillImageSetRecharge(Image(),
                            m_skill ? RechargeOf(m_agent, m_slot, m_skill) : GmSkillImageTimes{0, 0});
    GmSkillImageSetDimmed(Image(), !GmSkillIsAvailable(m_skill));
    GmSkillImageSetShowReady(Image(), m_skill && isGame && FrameTestStyles(Id(), GM_SKILL_BAR_USES_SKILLS));
    ShowTip();
}

void CSkillSlot::ShowAdrenaline() {
    const bool isShown = m_skill && MissionCliGetMap() == MISSION_MAP_GAME;
    GmSkillImageSetCharge(Image(), isShown ? CharCliSkillGetAdrenaline(m_agent, m_slot) : 0,
                          isShown ? ConstSkillGet(m_skill).adrenaline : 0);
}

void CSkillSlot::ShowKey() {
    const bool isShown = FrameTestStyles(Id(), GM_SKILL_BAR_USES_SKILLS) && IsOwn();
    GmSkillImageSetKey(Image(), isShown ? GmGetActionKey(CONST_KEY_SKILL1 + m_slot) : u32{OS_KEYS});
}

void CSkillSlot::ShowTip() {
    const bool isWanted =
        FrameTestStyles(Id(), GM_SKILL_BAR_ALWAYS_TIPS) || !PrefGetFlag(PREF_FLAG_NO_SKILL_BAR_TIPS);
    if (!m_skill || !isWanted) return FrameClearTip(Id());
    const GmSkillTip::Hint hint = !IsHeros() ? GmSkillTip::HINT_NONE
                                  : CharCliSkillIsHotKeyDisabled(m_agent, m_slot)
                                      ? GmSkillTip::HINT_LET_HERO
                                      : GmSkillTip::HINT_KEEP_HERO_FROM;
    const GmSkillTip tip = {.skill = m_skill, .hint = hint, .agent = m_agent};
    FrameSetTip(Id(), 0, GmSkillTipProc, &tip, sizeof(tip));
}

void CSkillSlot::OnDisabled(const SkillSlotDisabled & event) {
    if (event.agent != m_agent || event.slot != m_slot) return;
    GmSkillImageSetCrossed(Image(), event.isDisabled);
    ShowTip();
}

// Dark and grey: now skills are chosen in their window.
void CSkillSlot::SetShade(bool isOn) {
    constexpr u32 DARK = 0xA0000000;
    isOn = isOn && FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK);
    GmSkillImageSetGrey(Image(), isOn);
    const FrameId shade = Child(CHILD_SHADE);
    if (isOn == (shade != FRAME_NONE)) return;
    if (!isOn) return FrameDestroy(shade);
    const FrameId made = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SHADE, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().client, DARK, FRAME_LAYER_BACKGROUND);
        FrameCallBaseProc(msg);
    });
    FrameIgnoreMouse(made);
    FrameSetDepth(made, 2);
}

// --- the pointer ------------------------------------------------------------------------------------------

void CSkillSlot::OnMouseFocus(const FrameMsgMouseFocus & focus) {
    if (!FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK))
        GmSkillImageSetHovered(Image(), focus.hasFocus && m_skill);
}

// Where one click opens the window for all, all light up together.
void CSkillSlot::OnPointerMoved(const FrameMsgMouseFocusMoved & focus) {
    GmSkillImageSetHovered(Image(), focus.now && FrameIsDescendant(FrameGetParent(Id()), focus.now));
}

void CSkillSlot::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    // The second half of a double click would call off, cross out or close what the first one has begun.
    if (mouse.isDouble && (IsHeros() || FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK))) return;
    const MissionMap map = MissionCliGetMap();
    if (m_skill && IsHeros() && GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION)) {
        CharCliHeroToggleSkill(m_agent, m_slot);
        return;
    }
    if (map == MISSION_MAP_OUTPOST && GmChatIsCallKeyDown()) {
        if (GmChatIsCallClick(mouse)) CharCliCallTarget(CHAR_CALL_SKILL, m_agent);
        return;
    }
    if (FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK)) return FrameBroadcast(DeckBuilderToggle{m_agent});
    if (FrameTestStyles(Id(), GM_SKILL_BAR_USES_SKILLS) && (!m_skill || map == MISSION_MAP_GAME)) {
        if (!m_skill) return;
        if (!IsHeros())
            GmSkillUseHotKey(m_agent, m_slot);
        else if (CharCliSkillIsCasting(m_agent, m_slot))
            CharCliHeroCancelSkill(m_agent, m_slot);
        else
            CharCliHeroUseSkill(m_agent, m_slot, AvSelectGetTarget());
        return;
    }
    if (m_skill) Drag();
}

// --- drags ------------------------------------------------------------------------------------------------

void CSkillSlot::Drag() {
    const GmDragSkill dragged = {.skill = m_skill, .agent = m_agent, .slot = m_slot};
    const Coord2f size = FrameGetGeometry(Child(CHILD_IMAGE)).size;
    const FrameId image = FrameDragImageCreate(0, GmSkillImageProc, nullptr, size, {size.x / 2, size.y / 2});
    GmSkillImageSetSkill(image, m_skill);
    FrameDragStart(Id(), {.type = GM_DRAG_SKILL, .data = &dragged, .bytes = sizeof(dragged)});
    FrameDragIgnoreWindows();
}

void CSkillSlot::OnDragEnd(const FrameMsgDragEnd & drag) {
    if (drag.result == GM_DROP_TAKE) CharCliSkillSetHotKey(m_agent, m_slot, 0, 0);
    GmDragEnd(Id());
}

void CSkillSlot::OnDragTarget(const FrameMsgDragTarget & target) {
    if (!target.isTarget) GmSkillImageSetSelected(Image(), false);
}

static const GmDragSkill & DraggedSkill(const FrameDrag & drag) {
    return *reinterpret_cast<const GmDragSkill *>(drag.data);
}

void CSkillSlot::OnDragOver(FrameMsgDragOver & drag) {
    if (drag.type != GM_DRAG_SKILL) return;
    const GmDragSkill & dragged = DraggedSkill(drag);
    const bool isTaken = m_agent && dragged.agent == m_agent && dragged.skill != m_skill &&
                         (dragged.slot < SKILL_SLOTS || MissionCliGetMap() == MISSION_MAP_OUTPOST);
    GmSkillImageSetSelected(Image(), isTaken);
    drag.result = isTaken ? GM_DROP_PLACE : GM_DROP_REFUSED;
}

void CSkillSlot::OnDrop(FrameMsgDrop & drag) {
    if (drag.type != GM_DRAG_SKILL) return;
    const GmDragSkill dragged = DraggedSkill(drag);
    GmSkillImageSetSelected(Image(), false);
    if (!m_agent || dragged.agent != m_agent || !dragged.skill) return;
    if (dragged.slot == GM_DRAG_FROM_LIST) return Place(dragged.skill);
    u32 skill = 0, copy = 0;
    if (VERIFY(dragged.slot < SKILL_SLOTS)) CharCliSkillGetHotKey(m_agent, dragged.slot, &skill, &copy);
    if (skill == dragged.skill) CharCliSkillSwapHotKeys(m_agent, dragged.slot, m_slot);
}

// --- a skill comes from a list ------------------------------------------------------------------------------

u32 CSkillSlot::AllowedCopies(u32 skill) const {
    if (!IsOwn()) return IsHeros() && AcctCliIsSkillUnlocked(skill);
    const u32 map = MissionCliGetMapId(), seed = PrefGetValue(PREF_VALUE_SEALED_SEED);
    const ConstSkill & row = ConstSkillGet(skill);
    const bool isElite = row.flags & SKILL_ELITE;
    const bool isGiven = ConstSealedDeckIsMap(map) && seed
                             ? ConstSealedDeckHasSkill(skill, seed, row.profession, isElite) ||
                                   ConstSealedDeckHasSkill(skill, seed, PROFESSION_NONE, isElite)
                             : ConstIsFreeSkillMap(map);
    return isGiven ? 1 : CharCliSkillGetInventoryCount(skill);
}

void CSkillSlot::Place(u32 skill) {
    constexpr TextId TEXT_AT_MOST{72196};  // %num1% of them, %str1% is taken off
    constexpr u32 CAPTURED = 3068, CAPTURE = 411, MOST = 3;
    const u32 agent = m_agent, slot = m_slot;
    const ConstSkill & asked = ConstSkillGet(skill);
    if (asked.flags & SKILL_IS_PVP_VERSION && asked.otherVersion < SKILLS) skill = asked.otherVersion;
    if (skill == CAPTURED) skill = CAPTURE;
    const u32 allowed = std::min(AllowedCopies(skill), SKILL_SLOTS);
    if (!allowed) return;

    u32 bar[SKILL_SLOTS], used = 0, first = SKILL_SLOTS;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        u32 copy = 0;
        CharCliSkillGetHotKey(agent, i, &bar[i], &copy);
        if (bar[i] != skill) continue;
        used |= 1u << copy;
        if (!copy) first = i;
    }
    u32 copy = 0;
    while (used >> copy & 1) ++copy;
    if (copy >= allowed) {  // the one that is there moves
        copy = 0;
        if (first < SKILL_SLOTS) CharCliSkillSetHotKey(agent, first, 0, 0);
    } else {
        const u32 conflicts = ConstSkillGetHotKeyConflicts(skill, slot, bar);
        for (u32 i = 0; i < SKILL_SLOTS; ++i) {
            if (!(conflicts >> i & 1)) continue;
            CharCliSkillSetHotKey(agent, i, 0, 0);
            const ConstSkill & removed = ConstSkillGet(bar[i]);
            if (removed.flags & SKILL_MAX_THREE_PER_BAR)
                CommPostCodedText(CHAT_NOTICE,
                                  TextEncode(TEXT_AT_MOST, {{TEXT_NUM1, MOST},
                                                            {TEXT_CODED1, TextEncode(removed.nameText)}}));
        }
    }
    CharCliSkillSetHotKey(agent, slot, skill, copy);
}
