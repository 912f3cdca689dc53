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

constexpr u32 NO_SKILL = 0, FIRST_COPY = 0;

class CSkillSlot final : public UiCtlInstance {
public:
    void SetAgent(u32 agent);
    void SetTipPlacement(const GmSkillTipPlacement & placement) {
        FrameSetTipPlacement(Id(), placement.slotAnchor, placement.tipAnchor, placement.offset);
    }

private:
    enum ChildCode : u32 {
        CHILD_SHADE,  // darkens the slot while the deck builder is open
        CHILD_IMAGE = 2,
    };

    void OnCreate(FrameParam slot) override;
    void OnKeyRemap() override { RefreshKey(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override;

    // --- display
    void Refresh();
    void RefreshAdrenaline();
    void RefreshKey();
    void RefreshTip();
    void SetShaded(bool isShaded);

    // --- player's actions
    bool IsPlayerSlot() const { return m_agent && m_agent == CharCliAgentGetControlled(); }
    bool IsHeroSlot() const { return CharCliHeroGetByAgent(m_agent); }
    void StartDrag();
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag);
    void OnDragTarget(const FrameMsgDragTarget & target);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(FrameMsgDrop & drag);
    void OnPointerMoved(const FrameMsgMouseFocusMoved & focus);
    void PlaceSkill(u32 skill);
    u32 CountAllowedCopies(u32 skill) const;

    // --- state events
    void OnBarChanged(const SkillBarChanged & event);
    void OnAdrenalineChanged(const AdrenalineChanged & event) {
        if (event.agent == m_agent) RefreshAdrenaline();
    }
    void OnAdrenalineGained(const AdrenalineGained & event) {
        if (event.agent == m_agent) GmSkillImageSetChargeTimer(GetImage(), event.secondsToDecay);
    }
    void OnSlotDisabled(const SkillSlotDisabled & event);
    void OnPending(const SkillPending & event) {
        if (IsForThisSkill(event)) GmSkillImageSetPending(GetImage(), event.isPending);
    }
    void OnCasting(const SkillCasting & event) {
        if (IsForThisSkill(event)) GmSkillImageSetCasting(GetImage(), event.isCasting);
    }
    void OnRecharging(const SkillRecharging & event) {
        if (IsForThisSkill(event))
            GmSkillImageSetRecharge(GetImage(), {event.remainingSeconds, event.totalSeconds});
    }
    void OnPrefFlag(const PrefMsgFlag & event) {
        if (event.pref == PREF_FLAG_NO_SKILL_BAR_TIPS) RefreshTip();
    }
    void OnDeckBuilderAgentChanged(const DeckBuilderAgentChanged & event) { SetShaded(event.agent != 0); }
    void OnHintShown(const HintDisplayed & event) {
        constexpr u32 FIRST_SLOT_HINT = 6;
        if (event.hintKind == FIRST_SLOT_HINT + m_slot && IsPlayerSlot()) GmSkillImagePlayCapture(GetImage());
    }

    template <class Event>
    bool IsForThisSkill(const Event & event) const {
        return m_skill && event.agent == m_agent && event.skill == m_skill && event.copyIndex == m_copyIndex;
    }
    FrameId GetImage() const { return Child(CHILD_IMAGE); }

    u32 m_agent = 0;
    u32 m_slot = 0;
    u32 m_skill = 0;
    u32 m_copyIndex = 0;
};

}  // namespace

void GmSkillSlotProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillSlot>(msg); }
void GmSkillSlotSetAgent(FrameId slot, u32 agent) { CtlCall(slot, &CSkillSlot::SetAgent, agent); }
void GmSkillSlotSetTipPlacement(FrameId slot, const GmSkillTipPlacement & placement) {
    CtlCall(slot, &CSkillSlot::SetTipPlacement, placement);
}

void CSkillSlot::OnCreate(FrameParam slot) {
    if (VERIFY(slot.Is<u32>())) m_slot = *slot.As<u32>();
    const FrameId image = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS,
                                      CHILD_IMAGE, GmSkillImageProc);
    FrameIgnoreMouse(image);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    Handle<FrameMsgDragMove>(&CSkillSlot::OnDragMove);
    Handle<FrameMsgDragEnd>(&CSkillSlot::OnDragEnd);
    Handle<FrameMsgDragTarget>(&CSkillSlot::OnDragTarget);
    Handle<FrameMsgDragOver>(&CSkillSlot::OnDragOver);
    Handle<FrameMsgDrop>(&CSkillSlot::OnDrop);
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    if (FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK))
        Listen<FrameMsgMouseFocusMoved>(&CSkillSlot::OnPointerMoved);
    Listen<SkillBarChanged>(&CSkillSlot::OnBarChanged);
    Listen<AdrenalineChanged>(&CSkillSlot::OnAdrenalineChanged);
    Listen<AdrenalineGained>(&CSkillSlot::OnAdrenalineGained);
    Listen<SkillSlotDisabled>(&CSkillSlot::OnSlotDisabled);
    Listen<SkillPending>(&CSkillSlot::OnPending);
    Listen<SkillCasting>(&CSkillSlot::OnCasting);
    Listen<SkillRecharging>(&CSkillSlot::OnRecharging);
    Listen<PrefMsgFlag>(&CSkillSlot::OnPrefFlag);
    Listen<DeckBuilderAgentChanged>(&CSkillSlot::OnDeckBuilderAgentChanged);
    Listen<HintDisplayed>(&CSkillSlot::OnHintShown);
    Refresh();
    RefreshKey();
}

// --- display

void CSkillSlot::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    GmSkillImageSetAgent(GetImage(), m_agent);
    CharCliSkillGetHotKey(m_agent, m_slot, &m_skill, &m_copyIndex);
    Refresh();
    RefreshKey();
    const auto query = FrameQueryAll<DeckBuilderQuery>();
    if (!IsDestroyed()) SetShaded(query.agent != 0);
}

void CSkillSlot::OnBarChanged(const SkillBarChanged & event) {
    if (event.agent != m_agent) return;
    const u32 previousSkill = m_skill;
    CharCliSkillGetHotKey(m_agent, m_slot, &m_skill, &m_copyIndex);
    Refresh();
    if (m_skill && m_skill != previousSkill && MissionCliGetMap() == MISSION_MAP_GAME)
        GmSkillImagePlayCapture(GetImage());
}

static GmSkillImageTimes GetRechargeTimes(u32 agent, u32 slot, u32 skill) {
    constexpr f32 ENDLESS_SECONDS = std::numeric_limits<f32>::infinity(), MS_PER_SECOND = 1000;
    const u32 remainingMs = CharCliSkillGetRechargeMs(agent, slot),
              defaultSeconds = ConstSkillGet(skill).recharge;
    if (remainingMs == SKILL_RECHARGE_ENDLESS) return {ENDLESS_SECONDS, ENDLESS_SECONDS};
    const f32 remainingSeconds = static_cast<f32>(remainingMs) / MS_PER_SECOND;
    return {remainingSeconds, defaultSeconds == SKILL_RECHARGE_NEVER
                                  ? remainingSeconds
                                  : std::max(remainingSeconds, static_cast<f32>(defaultSeconds))};
}

void CSkillSlot::Refresh() {
    const bool isInMission = MissionCliGetMap() == MISSION_MAP_GAME;
    GmSkillImageSetSkill(GetImage(), m_skill);
    RefreshAdrenaline();
    GmSkillImageSetDisabled(GetImage(), m_skill && CharCliSkillIsHotKeyDisabled(m_agent, m_slot));
    GmSkillImageSetPending(GetImage(), m_skill && CharCliSkillIsPending(m_agent, m_slot));
    GmSkillImageSetCasting(GetImage(), m_skill && CharCliSkillIsCasting(m_agent, m_slot));
    GmSkillImageSetRecharge(GetImage(),
                            m_skill ? GetRechargeTimes(m_agent, m_slot, m_skill) : GmSkillImageTimes{0, 0});
    GmSkillImageSetUnavailable(GetImage(), !GmSkillIsAvailable(m_skill));
    GmSkillImageSetShowReady(GetImage(),
                             m_skill && isInMission && FrameTestStyles(Id(), GM_SKILL_BAR_USES_SKILLS));
    RefreshTip();
}

void CSkillSlot::RefreshAdrenaline() {
    const bool isShown = m_skill && MissionCliGetMap() == MISSION_MAP_GAME;
    GmSkillImageSetCharge(GetImage(), isShown ? CharCliSkillGetAdrenaline(m_agent, m_slot) : 0,
                          isShown ? ConstSkillGet(m_skill).adrenaline : 0);
}

void CSkillSlot::RefreshKey() {
    const bool isShown = FrameTestStyles(Id(), GM_SKILL_BAR_USES_SKILLS) && IsPlayerSlot();
    GmSkillImageSetKey(GetImage(), isShown ? GmGetActionKey(CONST_KEY_SKILL1 + m_slot) : u32{OS_KEYS});
}

void CSkillSlot::RefreshTip() {
    const bool isEnabled =
        FrameTestStyles(Id(), GM_SKILL_BAR_ALWAYS_TIPS) || !PrefGetFlag(PREF_FLAG_NO_SKILL_BAR_TIPS);
    if (!m_skill || !isEnabled) return FrameClearTip(Id());
    const GmSkillTip::Hint hint = !IsHeroSlot() ? GmSkillTip::HINT_NONE
                                  : CharCliSkillIsHotKeyDisabled(m_agent, m_slot)
                                      ? GmSkillTip::HINT_ENABLE_FOR_HERO
                                      : GmSkillTip::HINT_DISABLE_FOR_HERO;
    const GmSkillTip tip = {.skill = m_skill, .hint = hint, .agent = m_agent};
    FrameSetTip(Id(), FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
}

void CSkillSlot::OnSlotDisabled(const SkillSlotDisabled & event) {
    if (event.agent != m_agent || event.slot != m_slot) return;
    GmSkillImageSetDisabled(GetImage(), event.isDisabled);
    RefreshTip();
}

// The deck builder is open: the bar itself cannot be used.
void CSkillSlot::SetShaded(bool isShaded) {
    constexpr u32 SHADE_COLOR = 0xA0000000;
    isShaded = isShaded && FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK);
    GmSkillImageSetGrey(GetImage(), isShaded);
    const FrameId shade = Child(CHILD_SHADE);
    if (isShaded == (shade != FRAME_NONE)) return;
    if (!isShaded) return FrameDestroy(shade);
    const FrameId newShade =
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SHADE, [](const FrameMsg & msg) {
            if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
                FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, SHADE_COLOR,
                                     FRAME_LAYER_BACKGROUND);
            FrameCallBaseProc(msg);
        });
    FrameIgnoreMouse(newShade);
    FrameSetDepth(newShade, 2);
}

// --- pointer

void CSkillSlot::OnMouseFocus(const FrameMsgMouseFocus & focus) {
    if (!FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK))
        GmSkillImageSetHovered(GetImage(), focus.hasFocus && m_skill);
}

// One click anywhere on the bar opens the deck builder, so all slots are highlighted together.
void CSkillSlot::OnPointerMoved(const FrameMsgMouseFocusMoved & focus) {
    GmSkillImageSetHovered(GetImage(),
                           focus.newFrame && FrameIsDescendant(FrameGetParent(Id()), focus.newFrame));
}

void CSkillSlot::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    // The second half of a double click would undo the first: cancel the skill, or close the deck builder.
    if (mouse.isDoubleClick && (IsHeroSlot() || FrameTestStyles(Id(), GM_SKILL_BAR_OPENS_DECK))) return;
    const MissionMap map = MissionCliGetMap();
    if (m_skill && IsHeroSlot() && GmIsActionHeld(CONST_KEY_SUPPRESS_ACTION)) {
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
        if (!IsHeroSlot())
            GmSkillUseHotKey(m_agent, m_slot);
        else if (CharCliSkillIsCasting(m_agent, m_slot))
            CharCliHeroCancelSkill(m_agent, m_slot);
        else
            CharCliHeroUseSkill(m_agent, m_slot, AvSelectGetTarget());
        return;
    }
    if (m_skill) StartDrag();
}

// --- drags

void CSkillSlot::StartDrag() {
    const GmDragSkill draggedSkill = {.skill = m_skill, .agent = m_agent, .slot = m_slot};
    const Coord2f size = FrameGetGeometry(Child(CHILD_IMAGE)).size;
    const FrameId image =
        FrameDragImageCreate(FRAME_STYLE_NONE, GmSkillImageProc, nullptr, size, {size.x / 2, size.y / 2});
    GmSkillImageSetSkill(image, m_skill);
    FrameDragStart(Id(), {.type = GM_DRAG_SKILL, .data = &draggedSkill, .bytes = sizeof(draggedSkill)});
    FrameDragIgnoreWindows();
}

void CSkillSlot::OnDragEnd(const FrameMsgDragEnd & drag) {
    if (drag.result == GM_DROP_TAKE) CharCliSkillSetHotKey(m_agent, m_slot, NO_SKILL, FIRST_COPY);
    GmDragEnd(Id());
}

void CSkillSlot::OnDragTarget(const FrameMsgDragTarget & target) {
    if (!target.isTarget) GmSkillImageSetSelected(GetImage(), false);
}

static const GmDragSkill & GetDraggedSkill(const FrameDrag & drag) {
    return *reinterpret_cast<const GmDragSkill *>(drag.data);
}

void CSkillSlot::OnDragOver(FrameMsgDragOver & drag) {
    if (drag.type != GM_DRAG_SKILL) return;
    const GmDragSkill & draggedSkill = GetDraggedSkill(drag);
    const bool isAccepted = m_agent && draggedSkill.agent == m_agent && draggedSkill.skill != m_skill &&
                            (draggedSkill.slot < SKILL_SLOTS || MissionCliGetMap() == MISSION_MAP_OUTPOST);
    GmSkillImageSetSelected(GetImage(), isAccepted);
    drag.result = isAccepted ? GM_DROP_PLACE : GM_DROP_REFUSED;
}

void CSkillSlot::OnDrop(FrameMsgDrop & drag) {
    if (drag.type != GM_DRAG_SKILL) return;
    const GmDragSkill draggedSkill = GetDraggedSkill(drag);
    GmSkillImageSetSelected(GetImage(), false);
    if (!m_agent || draggedSkill.agent != m_agent || !draggedSkill.skill) return;
    if (draggedSkill.slot == GM_DRAG_FROM_LIST) return PlaceSkill(draggedSkill.skill);
    u32 skill = 0, copyIndex = 0;
    if (VERIFY(draggedSkill.slot < SKILL_SLOTS))
        CharCliSkillGetHotKey(m_agent, draggedSkill.slot, &skill, &copyIndex);
    if (skill == draggedSkill.skill) CharCliSkillSwapHotKeys(m_agent, draggedSkill.slot, m_slot);
}

// --- skills from the deck builder

u32 CSkillSlot::CountAllowedCopies(u32 skill) const {
    if (!IsPlayerSlot()) return IsHeroSlot() && AcctCliIsSkillUnlocked(skill);
    const u32 map = MissionCliGetMapId(), sealedSeed = PrefGetValue(PREF_VALUE_SEALED_SEED);
    const ConstSkill & skillData = ConstSkillGet(skill);
    const bool isElite = skillData.flags & SKILL_ELITE;
    const bool isFreeOnMap =
        ConstSealedDeckIsMap(map) && sealedSeed
            ? ConstSealedDeckHasSkill(skill, sealedSeed, skillData.profession, isElite) ||
                  ConstSealedDeckHasSkill(skill, sealedSeed, PROFESSION_NONE, isElite)
            : ConstIsFreeSkillMap(map);
    return isFreeOnMap ? 1 : CharCliSkillGetInventoryCount(skill);
}

void CSkillSlot::PlaceSkill(u32 skill) {
    constexpr TextId TEXT_LIMIT_REACHED{72196};  // %num1%: the limit, %str1%: the skill that is removed
    constexpr u32 CAPTURED_SKILL = 3068, CAPTURE_SKILL = 411, MAX_COPIES = 3;
    const u32 agent = m_agent, slot = m_slot;
    const ConstSkill & requested = ConstSkillGet(skill);
    if (requested.flags & SKILL_IS_PVP_VERSION && requested.otherVersion < SKILLS)
        skill = requested.otherVersion;
    if (skill == CAPTURED_SKILL) skill = CAPTURE_SKILL;
    const u32 allowedCopies = std::min(CountAllowedCopies(skill), SKILL_SLOTS);
    if (!allowedCopies) return;

    u32 bar[SKILL_SLOTS], usedCopyMask = 0, firstCopySlot = SKILL_SLOTS;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        u32 copyIndex = 0;
        CharCliSkillGetHotKey(agent, i, &bar[i], &copyIndex);
        if (bar[i] != skill) continue;
        usedCopyMask |= 1u << copyIndex;
        if (!copyIndex) firstCopySlot = i;
    }
    u32 copyIndex = 0;
    while (usedCopyMask >> copyIndex & 1) ++copyIndex;
    if (copyIndex >= allowedCopies) {  // No copy is left: move the one that is on the bar.
        copyIndex = 0;
        if (firstCopySlot < SKILL_SLOTS) CharCliSkillSetHotKey(agent, firstCopySlot, NO_SKILL, FIRST_COPY);
    } else {
        const u32 conflictMask = ConstSkillGetHotKeyConflicts(skill, slot, bar);
        for (u32 i = 0; i < SKILL_SLOTS; ++i) {
            if (!(conflictMask >> i & 1)) continue;
            CharCliSkillSetHotKey(agent, i, NO_SKILL, FIRST_COPY);
            const ConstSkill & removed = ConstSkillGet(bar[i]);
            if (removed.flags & SKILL_MAX_THREE_PER_BAR)
                CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_LIMIT_REACHED,
                                                          {{TEXT_NUM1, MAX_COPIES},
                                                           {TEXT_CODED1, TextEncode(removed.nameText)}}));
        }
    }
    CharCliSkillSetHotKey(agent, slot, skill, copyIndex);
}
