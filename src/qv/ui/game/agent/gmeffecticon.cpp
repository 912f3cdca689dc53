#include "qv/ui/game/agent/gmeffecticon.h"
#include "base/os/system/exetime.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclicall.h"
#include "qv/char/chcliprogress.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/agent/agentart.h"
#include "qv/ui/game/agent/gmpop.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

class CEffectIcon : public UiCtlInstance {
public:
    virtual GmEffectUpdate Update() = 0;
    void Pop() {
        m_popped = 0;
        FrameSubscribe<FrameMsgTime>(Id());
        PlaceImage();
    }
    void SetTips(FrameTipAnchor owner, FrameTipAnchor tip) { FrameSetTipPlacement(Id(), owner, tip); }

protected:
    enum : u32 {
        CHILD_IMAGE,
        CHILD_METER,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override {
        if (VERIFY(param.Is<GmEffect>())) m_effect = *param.As<GmEffect>();
        if (FrameTestStyles(Id(), GM_EFFECT_ICON_COMPACT)) m_pop.peak = 1.6f;
        Listen<PrefMsgFlag>(&CEffectIcon::OnFlag);
    }
    virtual void ShowTip() {}
    virtual void Press(bool /*isDouble*/) {}
    virtual void Call() {}  // what is told of it to his party

    void AddImage(FrameProc proc, u32 styles = 0, FrameParam param = nullptr) {
        FrameIgnoreMouse(FrameCreate(Id(), styles, CHILD_IMAGE, proc, param));
    }
    void AddText(u32 styles) {
        FrameCreate(Id(), styles | CTLTEXT_STYLE_SINGLE_LINE, CHILD_TEXT, CtlTextProc);
        CtlTextSetTextFlags(Child(CHILD_TEXT), GR_FONT_SHADOW);
        FrameSetDepth(Child(CHILD_TEXT), 1);
    }
    void SetTip(const CodedChar * text) {
        UiTipSet(Id(), PrefGetFlag(PREF_FLAG_NO_EFFECT_TIPS) ? nullptr : text);
    }
    bool IsPopping() const { return m_popped < m_pop.Seconds(); }
    void OnTime(const FrameMsgTime & time) override {
        if (!IsPopping()) return;
        m_popped += time.seconds;
        PlaceImage();
        if (!IsPopping()) FrameUnsubscribe<FrameMsgTime>(Id());
    }
    void OnSize(const FrameMsgSize &) override { PlaceImage(); }

    GmEffect m_effect = {};

private:
    void PlaceImage() {
        const Coord2f size = FrameGetGeometry(Id()).size;
        const f32 scale = IsPopping() ? m_pop.Scale(m_popped) : 1, margin = (1 - scale) / 2;
        FrameSetRect(Child(CHILD_IMAGE), {size.x * margin, size.y * margin},
                     {size.x * scale, size.y * scale});
        FrameSetOpacity(Child(CHILD_IMAGE), IsPopping() ? m_pop.Opacity(m_popped) : 1);
    }
    void OnFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_NO_EFFECT_TIPS) ShowTip();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        if (GmChatIsCallClick(mouse)) Call();
        Press(mouse.isDouble);
    }

    GmPop m_pop = {.peak = 4};
    f32 m_popped = 1;
};

// --- effects of skills --------------------------------------------------------------------------------------

class CSkillEffect final : public CEffectIcon {
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(GmSkillImageProc, GM_SKILL_IMAGE_TYPE_FRAME);
        GmSkillImageSetSkill(Child(CHILD_IMAGE), m_effect.id);
        ShowTip();
    }
    GmEffectUpdate Update() override;
    void ShowTip() override;
    void Press(bool isDouble) override;
    void Call() override;
    void OnTime(const FrameMsgTime & time) override;
    void SetTime(f32 seconds);
    void ShowWhole();
    void SetBlink() { m_nextBlink -= std::clamp(m_nextBlink / 8, 0.0625f, 0.333f); }

    usize m_count = 0;  // of buffs by this skill
    u32 m_starts = 0;   // the times at which they began, added up: a renewed one changes it
    u32 m_level = 0;
    f32 m_left = 0;  // seconds
    f32 m_total = 0;
    f32 m_nextBlink = 0;  // when so much is left
};

GmEffectUpdate CSkillEffect::Update() {
    constexpr u32 LAST_HOLDS = 100;
    usize count = 0;
    u32 level = 0, starts = 0;
    f32 left = 0;
    bool stays = false;
    for (const BuffTarget & buff : CharCliAgentGetBuffs(m_effect.agent)) {
        if (buff.skill != m_effect.id) continue;
        ++count;
        starts += buff.startMs;
        stays |= buff.seconds <= 0;
        level = std::max(level, buff.level);
        const f32 passed = static_cast<f32>(ExeTimeDiff(ExeTimeGetMs(), buff.startMs)) / 1000;
        left = std::max(left, buff.seconds - passed);
    }
    const bool hasRisen = count > m_count || (count == m_count && starts != m_starts);
    if (count < m_count || (hasRisen && left > m_left)) SetTime(left);
    if (stays && left <= 0) ShowWhole();
    m_count = count;
    m_starts = starts;
    if (level >= LAST_HOLDS) level -= LAST_HOLDS;
    if (std::exchange(m_level, level) != level) ShowTip();
    return {!count, hasRisen};
}

void CSkillEffect::SetTime(f32 seconds) {
    if (seconds <= 0) return;
    m_total = std::max(m_total, seconds);
    m_left = seconds;
    m_nextBlink = std::min(std::clamp(seconds / 5, 2.0f, 4.0f), seconds);
    FrameSetOpacity(Child(CHILD_IMAGE), 1);
    GmSkillImageSetDuration(Child(CHILD_IMAGE), {seconds, m_total});
    FrameSubscribe<FrameMsgTime>(Id());
}

void CSkillEffect::ShowWhole() {  // the one with an end is over, another one stays
    m_left = m_total = 0;
    FrameSetOpacity(Child(CHILD_IMAGE), 1);
    GmSkillImageSetDuration(Child(CHILD_IMAGE), {0, 0});
}

// It blinks faster and faster before it ends, and stays pale until the server has taken it away.
void CSkillEffect::OnTime(const FrameMsgTime & time) {
    constexpr f32 PALE = 0.25f;
    if (IsPopping()) CEffectIcon::OnTime(time);
    if (m_left <= 0) return;
    m_left -= time.seconds;
    FrameSubscribe<FrameMsgTime>(Id());
    const FrameId image = Child(CHILD_IMAGE);
    if (m_left <= 0) {
        FrameSetOpacity(image, PALE);
        if (!IsPopping()) FrameUnsubscribe<FrameMsgTime>(Id());
    } else if (m_left < m_nextBlink) {
        FrameSetOpacity(image, FrameGetOpacity(image) > PALE ? PALE : 1);
        SetBlink();
    }
}

void CSkillEffect::ShowTip() {
    if (PrefGetFlag(PREF_FLAG_NO_EFFECT_TIPS)) return FrameClearTip(Id());
    const GmSkillTip tip = {.skill = m_effect.id, .power = GmSkillTip::POWER_AT_RANK, .rank = m_level};
    FrameSetTip(Id(), 0, GmSkillTipProc, &tip, sizeof(tip));
}

void CSkillEffect::Press(bool isDouble) {
    constexpr u32 SELECTS = SELECT_BY_CLICK | SELECT_NO_ACTION;
    const BuffTarget * strongest = nullptr;  // the first of them, if its caster is there
    for (const BuffTarget & buff : CharCliAgentGetBuffs(m_effect.agent))
        if (buff.skill == m_effect.id && AvValidate(buff.source) &&
            (!strongest || buff.level > strongest->level))
            strongest = &buff;
    if (strongest)
        FrameBroadcast(AgentSelect{isDouble ? SELECTS | SELECT_DOUBLE_CLICK : SELECTS, strongest->source});
}

void CSkillEffect::Call() {
    constexpr u32 SKILL_CALLED_BY_NAME = 2854;
    if (m_effect.id == SKILL_CALLED_BY_NAME)
        CharCliCallTarget(CHAR_CALL_EFFECT, m_effect.agent);
    else
        CharCliCallEffect(m_effect.agent, m_effect.id);
}

// --- what he keeps up ---------------------------------------------------------------------------------------

class CUpkeep final : public CEffectIcon {
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(GmSkillImageProc);
        if (const BuffSource * upkeep = Find()) {
            m_upkeep = *upkeep;
            GmSkillImageSetSkill(Child(CHILD_IMAGE), m_upkeep.skill);
        }
        ShowTip();
    }
    const BuffSource * Find() const {
        const std::span<const BuffSource> upkeeps = CharCliAgentGetUpkeeps(m_effect.agent);
        const auto found = std::ranges::find(upkeeps, m_effect.id, &BuffSource::buff);
        return found == upkeeps.end() ? nullptr : &*found;
    }
    GmEffectUpdate Update() override { return {.isGone = !Find()}; }
    // The name of a target that was out of sight may be known by now.
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (focus.hasFocus) ShowTip();
    }
    void ShowTip() override {
        constexpr TextId TEXT_TIP{27100}, TEXT_SOMEBODY{704}, TEXT_HOW_TO_END{1114};
        if (!m_upkeep.skill) return;
        const CodedChar * target = AvGetType(m_upkeep.target) == AV_TYPE_CHAR
                                       ? CharCliAgentGetName(m_upkeep.target)
                                       : TextEncode(TEXT_SOMEBODY);
        UiTipSet(Id(),
                 TextEncode(TEXT_TIP, {{TEXT_CODED1, TextEncode(ConstSkillGet(m_upkeep.skill).nameText)},
                                       {TEXT_CODED2, target},
                                       {TEXT_CODED3, TextEncode(TEXT_HOW_TO_END)}}));
    }
    void Press(bool isDouble) override {
        if (isDouble)
            CharCliBuffDrop(m_upkeep.buff);
        else if (AvValidate(m_upkeep.target))
            AvSelectSetTarget(m_upkeep.target);
    }
    void Call() override { CharCliCallUpkeep(m_effect.agent, m_upkeep.buff); }

    BuffSource m_upkeep = {};
};

// --- morale, counters, and the character's task ---------------------------------------------------------------

class CNumberEffect : public CEffectIcon {
protected:
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(CtlImageListProc);
        AddText(FRAME_STYLE_FILL_PARENT | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_BOTTOM);
        if (!FrameTestStyles(Id(), GM_EFFECT_ICON_COMPACT))
            FrameSetTextStyle(Child(CHILD_TEXT), CONST_STYLE_HEADER_2);
    }
    bool IsOwn() const { return m_effect.agent == CharCliAgentGetControlled(); }
};

class CMorale final : public CNumberEffect {
public:
    static void OnClassInit() { s_up.Open(), s_down.Open(); }
    static void OnClassShutdown() { s_up.Close(), s_down.Close(); }

private:
    GmEffectUpdate Update() override {
        const u32 morale = CharCliAgentGetMorale(m_effect.agent);
        if (std::exchange(m_morale, morale) != morale) ShowMorale();
        return {.isGone = morale == MORALE_NEUTRAL};
    }
    void ShowMorale() {
        const bool isUp = m_morale > MORALE_NEUTRAL;
        CtlImageListSetImage(Child(CHILD_IMAGE), (isUp ? s_up : s_down).Get(), 0);
        char16_t text[16];
        StrPrintf(text, ArrayLength(text), u"%+i%%",
                  static_cast<i32>(m_morale) - static_cast<i32>(MORALE_NEUTRAL));
        CtlTextSetText(Child(CHILD_TEXT), text);
        ShowTip();
    }
    void ShowTip() override {
        constexpr TextId TEXT_OTHERS_UP{50500}, TEXT_UP{50501}, TEXT_OTHERS_DOWN{50502}, TEXT_DOWN{50503};
        const bool isUp = m_morale > MORALE_NEUTRAL;
        SetTip(IsOwn() ? TextEncode(isUp ? TEXT_UP : TEXT_DOWN)
                       : TextEncode(isUp ? TEXT_OTHERS_UP : TEXT_OTHERS_DOWN,
                                    {{TEXT_CODED1, CharCliAgentGetName(m_effect.agent)}}));
    }
    void Call() override { CharCliCallTarget(CHAR_CALL_MORALE, m_effect.agent); }

    static inline UiArtList s_up{AGENT_ART_MORALE_UP}, s_down{AGENT_ART_MORALE_DOWN};
    u32 m_morale = MORALE_NEUTRAL;
};

class CCounter final : public CNumberEffect {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnCreate(FrameParam param) override {
        CNumberEffect::OnCreate(param);
        CtlImageListSetImage(Child(CHILD_IMAGE), s_art.Get(), 0);
    }
    GmEffectUpdate Update() override {
        const bool isThere = CharCliAgentGetCounter(m_effect.agent, &m_value);
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, m_value}}));
        ShowTip();
        return {.isGone = !isThere};
    }
    void ShowTip() override {
        constexpr TextId TEXT_OTHERS{50498}, TEXT_OWN{50499};
        SetTip(IsOwn() ? TextEncode(TEXT_OWN, {{TEXT_NUM1, m_value}})
                       : TextEncode(TEXT_OTHERS, {{TEXT_NUM1, m_value},
                                                  {TEXT_CODED1, CharCliAgentGetName(m_effect.agent)}}));
    }
    void Call() override { CharCliCallTarget(CHAR_CALL_COUNTER, m_effect.agent); }

    static inline UiArtList s_art{AGENT_ART_COUNTER};
    u32 m_value = 0;
};

enum MissionState {
    MISSION_OPEN_END,  // it cannot be completed
    MISSION_TO_DO,
    MISSION_FOR_MEDALS,
    MISSION_DONE,
};
MissionState GetMissionState(u32 map) {
    constexpr u32 WORLD_WITHOUT_MEDALS = 0, LAST_MEDAL = 3;
    if (map >= MISSIONS) return MISSION_OPEN_END;
    const ConstMission & mission = ConstMissionGet(map);
    if (mission.type != MISSION_TYPE_MISSION && mission.type != MISSION_TYPE_CHALLENGE)
        return MISSION_OPEN_END;
    if (mission.world == WORLD_WITHOUT_MEDALS) {
        const bool isDone = CharCliMissionGoalWasDone(map, MISSION_GOAL_PRIMARY, false) &&
                            CharCliMissionGoalWasDone(map, MISSION_GOAL_SECONDARY, false);
        return isDone ? MISSION_DONE : MISSION_TO_DO;
    }
    return CharCliMissionGetProgress(map) == LAST_MEDAL ? MISSION_DONE : MISSION_FOR_MEDALS;
}

class CMission final : public CEffectIcon {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(CtlImageListProc);
        AddText(CTLTEXT_STYLE_RIGHT);
        CtlImageListSetImage(Child(CHILD_IMAGE), s_art.Get(), 0);
        FrameIgnoreMouse(FrameCreate(Id(), 0, CHILD_METER, UiCtlProgressSmoothProc));
        FrameSetDepth(Child(CHILD_METER), 1);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 PART = 0.85f, LOW = 0.04f, TEXT_ENDS = 0.89f;
        CEffectIcon::OnSize(msg);
        const f32 width = msg.size.x * PART, height = FrameCalcSize(Child(CHILD_METER), {width, 0}).y;
        FrameSetRect(Child(CHILD_METER), {(msg.size.x - width) / 2, msg.size.y * LOW}, {width, height});
        FrameSetRect(Child(CHILD_TEXT), {0, msg.size.y / 8},
                     {msg.size.x * TEXT_ENDS, FrameCalcSize(Child(CHILD_TEXT), {0, 0}).y});
    }
    GmEffectUpdate Update() override {
        ShowProgress();
        const auto buffs = CharCliAgentGetBuffs(m_effect.agent);
        return {.isGone =
                    std::ranges::none_of(buffs, [](const BuffTarget & buff) { return buff.skill == SKILL; })};
    }
    void ShowProgress() {
        constexpr u32 DONE_COLOR = 0xFFCCAA00, COLOR = 0xFFCC0000;
        const u32 done = CharCliMissionGetObjectiveDone(), left = CharCliMissionGetObjectiveLeft();
        const bool isDone = IsOver(left);
        CtlImageListSetIndex(Child(CHILD_IMAGE), isDone);
        const FrameId meter = Child(CHILD_METER);
        CtlProgressSetMax(meter, std::max(done + left, 1u));
        CtlProgressSetValue(meter, done);
        UiCtlProgressSmoothSetColor(meter, isDone ? DONE_COLOR : COLOR);
        FrameShow(meter, done || left);
        if (done > m_done) UiCtlProgressSmoothFlash(meter);
        if (done != m_done && done && !left) Pop();
        m_done = done;
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, done}}));
        FrameShow(Child(CHILD_TEXT), left != 0);
        ShowTip();
    }
    static bool IsOver(u32 left) {
        if (left && IsFactionMap()) return false;
        const MissionState state = GetMissionState(MissionCliGetMapId());
        return state == MISSION_OPEN_END || state == MISSION_DONE;
    }
    static bool IsFactionMap() { return MissionCliGetMapFlags() & MISSION_SHOWS_FACTION; }
    void ShowTip() override {
        constexpr TextId TEXT_ALL{64879}, TEXT_SOME{64880};
        constexpr TextId TEXTS[] = {TextId{64878}, TextId{64877}, TextId{64876}, TextId{64875}};
        const TextArgs count = {{TEXT_NUM1, m_done}};
        SetTip(IsFactionMap() ? TextEncode(CharCliMissionGetObjectiveLeft() ? TEXT_SOME : TEXT_ALL, count)
                              : TextEncode(TEXTS[GetMissionState(MissionCliGetMapId())]));
    }
    void Call() override { CharCliCallTarget(CHAR_CALL_MISSION, m_effect.agent); }

    static constexpr u32 SKILL = 1912;
    static inline UiArtList s_art{AGENT_ART_MISSION};
    u32 m_done = 0;
};

}  // namespace

FrameProc GmEffectIconProcOf(GmEffect::Kind kind) {
    switch (kind) {
    case GmEffect::MISSION: return UiCtlInstanceProc<CMission>;
    case GmEffect::MORALE: return UiCtlInstanceProc<CMorale>;
    case GmEffect::COUNTER: return UiCtlInstanceProc<CCounter>;
    case GmEffect::UPKEEP: return UiCtlInstanceProc<CUpkeep>;
    case GmEffect::SKILL: return UiCtlInstanceProc<CSkillEffect>;
    }
    return nullptr;
}
GmEffectUpdate GmEffectIconUpdate(FrameId icon) { return CtlCall(icon, &CEffectIcon::Update); }
void GmEffectIconPop(FrameId icon) { CtlCall(icon, &CEffectIcon::Pop); }
void GmEffectIconSetTips(FrameId icon, FrameTipAnchor owner, FrameTipAnchor tip) {
    CtlCall(icon, &CEffectIcon::SetTips, owner, tip);
}
