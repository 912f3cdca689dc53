/*
 * Shows the effects on an agent as icons, each with its own image, tip and reaction to clicks. The
 * caller gets a frame procedure for a kind from GmEffectGetIconProc and creates the icon with a
 * GmEffect as its parameter. It then calls GmEffectIconUpdate, which reads the character's current
 * state, refreshes the icon and reports whether the effect has ended or was renewed; the icon
 * doesn't remove itself. A common base class handles the pop animation, tips and mouse, while the
 * derived classes supply the content. Between updates, frame time drives the pop animation and the
 * countdown of skill effects.
 */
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

constexpr u32 FIRST_CELL = 0;  // of an image list

// Base of all effect icons. A derived OnCreate must call this class's OnCreate first, because that
// stores m_effect, and must then add CHILD_IMAGE, which UpdateImageRect places at each change of
// size and during the pop animation. The other children are optional.
class CEffectIcon : public UiCtlInstance {
public:
    virtual GmEffectUpdate Update() = 0;
    void PlayPopAnimation() {
        // Set before UpdateImageRect, which then applies the first scale at once instead of
        // showing the resting image for a frame. A running animation starts over.
        m_popSeconds = 0;
        FrameSubscribe<FrameMsgTime>(Id());
        UpdateImageRect();
    }
    void SetTipAnchors(FrameTipAnchor iconAnchor, FrameTipAnchor tipAnchor) {
        FrameSetTipPlacement(Id(), iconAnchor, tipAnchor);
    }

protected:
    enum : u32 {
        CHILD_IMAGE,
        CHILD_PROGRESS,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override {
        constexpr f32 COMPACT_PEAK_SCALE = 1.6f;
        // With a parameter of another type, m_effect stays zeroed.
        if (VERIFY(param.Is<GmEffect>())) m_effect = *param.As<GmEffect>();
        // Compact icons grow to 1.6 times their size instead of 4 times.
        if (FrameTestStyles(Id(), GM_EFFECT_ICON_COMPACT)) m_popAnimation.peakScale = COMPACT_PEAK_SCALE;
        Listen<PrefMsgFlag>(&CEffectIcon::OnPrefFlag);
    }
    virtual void RefreshTip() {}
    virtual void OnPressed(bool /*isDoubleClick*/) {}
    virtual void Announce() {}  // announces the effect to the party

    void AddImage(FrameProc proc, u32 styles = 0, FrameParam param = nullptr) {
        FrameIgnoreMouse(FrameCreate(Id(), styles, CHILD_IMAGE, proc, param));
    }
    void AddText(u32 styles) {
        FrameCreate(Id(), styles | CTLTEXT_STYLE_SINGLE_LINE, CHILD_TEXT, CtlTextProc);
        CtlTextSetTextFlags(Child(CHILD_TEXT), GR_FONT_SHADOW);
        FrameSetDepth(Child(CHILD_TEXT), FRAME_DEPTH_ABOVE);
    }
    void SetTip(const CodedChar * text) {
        // Passes null instead of the text while the preference turns these tips off. Calling
        // RefreshTip again is therefore enough when the preference changes in either direction.
        UiTipSet(Id(), PrefGetFlag(PREF_FLAG_NO_EFFECT_TIPS) ? nullptr : text);
    }
    bool IsAnimating() const { return m_popSeconds < m_popAnimation.TotalSeconds(); }
    void OnTime(const FrameMsgTime & time) override {
        if (!IsAnimating()) return;
        m_popSeconds += time.seconds;
        UpdateImageRect();
        // By now UpdateImageRect has seen the end of the animation and put the image back to scale
        // 1 and full opacity, so no further frame is needed.
        if (!IsAnimating()) FrameUnsubscribe<FrameMsgTime>(Id());
    }
    void OnSize(const FrameMsgSize &) override { UpdateImageRect(); }

    GmEffect m_effect = {};

private:
    // Places the image centred on the icon. At scale 1.6 an icon of 40 has an image of 64 that
    // starts at -12. Only the child's rectangle grows, not the icon, so the neighbours keep their
    // places.
    void UpdateImageRect() {
        const Coord2f size = FrameGetGeometry(Id()).size;
        const f32 scale = IsAnimating() ? m_popAnimation.CalcScale(m_popSeconds) : 1;
        const Coord2f imageSize = {size.x * scale, size.y * scale};
        Coord2f position = {(size.x - imageSize.x) / 2, (size.y - imageSize.y) / 2};
        // Applies to an enlarged image only; at rest it covers its icon exactly, even if that is
        // partly off the screen.
        if (scale > 1) position = KeepOnScreen(position, imageSize);
        FrameSetRect(Child(CHILD_IMAGE), position, imageSize);
        FrameSetOpacity(Child(CHILD_IMAGE), IsAnimating() ? m_popAnimation.CalcOpacity(m_popSeconds) : 1);
    }
    // Measures in screen coordinates but returns a position relative to the icon, by adding only
    // the shift that is needed.
    Coord2f KeepOnScreen(const Coord2f & position, const Coord2f & size) const {
        const Coord2f screenSize = FrameGetGeometry(FRAME_ROOT).size,
                      screenPosition = FrameMapPoint(Id(), position, FRAME_ROOT);
        const auto getOffset = [](f32 start, f32 length, f32 screenLength) {
            // An image of 64 that starts at -12 is clamped to 0, a shift of 12. The inner max
            // keeps the upper bound from falling below 0 when the image is larger than the screen,
            // as std::clamp requires; the image then starts at 0.
            return std::clamp(start, 0.0f, std::max(screenLength - length, 0.0f)) - start;
        };
        return {position.x + getOffset(screenPosition.x, size.x, screenSize.x),
                position.y + getOffset(screenPosition.y, size.y, screenSize.y)};
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_NO_EFFECT_TIPS) RefreshTip();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        // A click that makes a call also counts as a press, so both functions run.
        if (GmChatIsCallClick(mouse)) Announce();
        OnPressed(mouse.isDoubleClick);
    }

    GmPopAnimation m_popAnimation = {.peakScale = 4};
    // PlayPopAnimation sets this to 0. A new icon shows no pop as long as the animation lasts no
    // longer than this initial value.
    f32 m_popSeconds = 1;
};

// --- skill effects

class CSkillEffect final : public CEffectIcon {
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(GmSkillImageProc, GM_SKILL_IMAGE_TYPE_FRAME);
        GmSkillImageSetSkill(Child(CHILD_IMAGE), m_effect.id);
        RefreshTip();
    }
    GmEffectUpdate Update() override;
    void RefreshTip() override;
    void OnPressed(bool isDoubleClick) override;
    void Announce() override;
    void OnTime(const FrameMsgTime & time) override;
    void SetRemainingTime(f32 seconds);
    void ShowAsPermanent();
    // Moves the threshold down by an eighth of itself, within the two limits. From 4 seconds the
    // next blink comes at 3.667, because 0.5 is cut to 0.333; from 1 second it comes at 0.875.
    // Below half a second the step stays at 0.0625.
    void ScheduleBlink() {
        constexpr f32 MIN_INTERVAL = 0.0625f, MAX_INTERVAL = 0.333f;
        m_nextBlinkSecondsLeft -= std::clamp(m_nextBlinkSecondsLeft / 8, MIN_INTERVAL, MAX_INTERVAL);
    }

    usize m_buffCount = 0;    // buffs from this skill
    u32 m_startTimesSum = 0;  // sum of the buffs' start times; changes when one is renewed
    // The highest level among the buffs, without the offset that Update removes; the tip shows it
    // as the rank.
    u32 m_level = 0;
    f32 m_secondsLeft = 0;
    // The full length against which the remaining time is drawn. It only grows until
    // ShowAsPermanent resets it.
    f32 m_totalSeconds = 0;
    f32 m_nextBlinkSecondsLeft = 0;  // blinks when m_secondsLeft falls below this
};

// Combines all buffs of this skill on the agent into one icon: their number, the highest level and
// the longest remaining time. Between calls OnTime counts m_secondsLeft down by itself, so the
// timer is set again only when the buffs have changed.
GmEffectUpdate CSkillEffect::Update() {
    constexpr u32 LEVEL_OFFSET = 100;
    constexpr f32 MS_PER_SECOND = 1000;
    usize buffCount = 0;
    u32 level = 0, startTimesSum = 0;
    f32 secondsLeft = 0;
    bool hasPermanentBuff = false;
    for (const ActiveBuff & buff : CharCliAgentGetBuffs(m_effect.agent)) {
        if (buff.skill != m_effect.id) continue;
        ++buffCount;
        startTimesSum += buff.startMs;
        hasPermanentBuff |= buff.durationSeconds <= 0;
        level = std::max(level, buff.level);
        // For a permanent buff, with a duration of 0 or less, the result isn't above 0, so it
        // never adds to the remaining time.
        const f32 elapsedSeconds =
            static_cast<f32>(ExeTimeDiff(ExeTimeGetMs(), buff.startMs)) / MS_PER_SECOND;
        secondsLeft = std::max(secondsLeft, buff.durationSeconds - elapsedSeconds);
    }
    // Starts of 1000 and 5000 give the sum 6000; if the second is renewed at 9000, the sum is
    // 10000 while the count stays at 2. The sum may overflow, since it is only tested for a
    // difference. A lower count is a loss, not a renewal.
    const bool isRenewed =
        buffCount > m_buffCount || (buffCount == m_buffCount && startTimesSum != m_startTimesSum);
    // A lost buff may shorten the time: if the one with 20 seconds goes and one with 8 remains,
    // the timer drops to 8. A renewal may only lengthen it.
    if (buffCount < m_buffCount || (isRenewed && secondsLeft > m_secondsLeft)) SetRemainingTime(secondsLeft);
    // SetRemainingTime ignores a time of 0, so this is what clears the timer when just a permanent
    // buff is left.
    if (hasPermanentBuff && secondsLeft <= 0) ShowAsPermanent();
    m_buffCount = buffCount;
    m_startTimesSum = startTimesSum;
    // Levels from 100 up carry this offset: 112 becomes 12. It is removed after the maximum is
    // taken, so such a level ranks above those without it.
    if (level >= LEVEL_OFFSET) level -= LEVEL_OFFSET;
    if (std::exchange(m_level, level) != level) RefreshTip();
    return {.hasEnded = !buffCount, .isRenewed = isRenewed};
}

void CSkillEffect::SetRemainingTime(f32 seconds) {
    if (seconds <= 0) return;
    // A buff first seen with 30 seconds and later set to 8 is drawn as 8 of 30, not as a full one.
    m_totalSeconds = std::max(m_totalSeconds, seconds);
    m_secondsLeft = seconds;
    // Limits for the start of the blinking: 15 seconds give 3, 60 give 4 and 5 give 2. A time of
    // 1.5 seconds gives 1.5, as the start can't lie before the present.
    constexpr f32 MIN_BLINK_SECONDS = 2, MAX_BLINK_SECONDS = 4;
    // The icon blinks during the last fifth of the time.
    m_nextBlinkSecondsLeft = std::min(std::clamp(seconds / 5, MIN_BLINK_SECONDS, MAX_BLINK_SECONDS), seconds);
    // The image may still be dimmed from a blink of the previous countdown.
    FrameSetOpacity(Child(CHILD_IMAGE), 1);
    GmSkillImageSetDuration(Child(CHILD_IMAGE), {seconds, m_totalSeconds});
    FrameSubscribe<FrameMsgTime>(Id());
}

// The buff with a time limit has ended, but a permanent one remains.
void CSkillEffect::ShowAsPermanent() {
    // With no time left OnTime neither counts nor blinks, and the next buff with a time limit
    // starts with a total of its own.
    m_secondsLeft = m_totalSeconds = 0;
    FrameSetOpacity(Child(CHILD_IMAGE), 1);
    GmSkillImageSetDuration(Child(CHILD_IMAGE), {0, 0});
}

void CSkillEffect::OnTime(const FrameMsgTime & time) {
    constexpr f32 DIMMED_OPACITY = 0.25f;
    // The pop animation and the countdown share one subscription to frame time, and either can be
    // running without the other.
    if (IsAnimating()) CEffectIcon::OnTime(time);
    if (m_secondsLeft <= 0) return;
    m_secondsLeft -= time.seconds;
    FrameSubscribe<FrameMsgTime>(Id());  // the end of the pop animation unsubscribes
    const FrameId image = Child(CHILD_IMAGE);
    // Blinks faster and faster before the effect ends. Then it stays dimmed until the server removes it.
    if (m_secondsLeft <= 0) {
        FrameSetOpacity(image, DIMMED_OPACITY);
        // A pop animation that is still running needs the subscription and ends it itself.
        if (!IsAnimating()) FrameUnsubscribe<FrameMsgTime>(Id());
    } else if (m_secondsLeft < m_nextBlinkSecondsLeft) {
        // The opacity itself tells which half of the blink is showing. Each change lowers the
        // threshold, so the image holds its state until the time left falls below the new one.
        FrameSetOpacity(image, FrameGetOpacity(image) > DIMMED_OPACITY ? DIMMED_OPACITY : 1);
        ScheduleBlink();
    }
}

void CSkillEffect::RefreshTip() {
    // This tip has its own procedure instead of a text, so it can't go through SetTip and must
    // test the preference here.
    if (PrefGetFlag(PREF_FLAG_NO_EFFECT_TIPS)) return FrameClearTip(Id());
    const GmSkillTip tip = {.skill = m_effect.id, .rankMode = GmSkillTip::FIXED_RANK, .rank = m_level};
    FrameSetTip(Id(), FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
}

// Selects the caster of the effect, not the agent that has it. With equal levels the first buff in
// the list wins; if no caster exists any more, nothing is selected.
void CSkillEffect::OnPressed(bool isDoubleClick) {
    constexpr u32 SELECT_FLAGS = SELECT_BY_CLICK | SELECT_NO_INTERACTION;
    const ActiveBuff * strongestBuff = nullptr;  // the buff with the highest level whose caster exists
    for (const ActiveBuff & buff : CharCliAgentGetBuffs(m_effect.agent))
        if (buff.skill == m_effect.id && AvValidate(buff.source) &&
            (!strongestBuff || buff.level > strongestBuff->level))
            strongestBuff = &buff;
    if (strongestBuff)
        FrameBroadcast(AgentSelect{isDoubleClick ? SELECT_FLAGS | SELECT_DOUBLE_CLICK : SELECT_FLAGS,
                                   strongestBuff->source});
}

void CSkillEffect::Announce() {
    constexpr u32 SKILL_WITH_OWN_CALL = 2854;
    // This one skill is announced with a call of its own that names just the agent; the others
    // also pass the skill.
    if (m_effect.id == SKILL_WITH_OWN_CALL)
        CharCliCallTarget(CHAR_CALL_EFFECT, m_effect.agent);
    else
        CharCliCallEffect(m_effect.agent, m_effect.id);
}

// --- maintained effects

class CUpkeepEffect final : public CEffectIcon {
    // For this kind m_effect.id is the id of a buff, not of a skill; the skill comes from the
    // upkeep found with it. The upkeep is copied, so that tip and clicks don't depend on the
    // agent's list later. If none is found, the skill stays 0 and there is no tip.
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(GmSkillImageProc);
        if (const ActiveUpkeep * upkeep = FindUpkeep()) {
            m_upkeep = *upkeep;
            GmSkillImageSetSkill(Child(CHILD_IMAGE), m_upkeep.skill);
        }
        RefreshTip();
    }
    // The result points into the agent's list, or is null if the buff is gone. Use it at once or
    // copy it.
    const ActiveUpkeep * FindUpkeep() const {
        const std::span<const ActiveUpkeep> upkeeps = CharCliAgentGetUpkeeps(m_effect.agent);
        const auto upkeep = std::ranges::find(upkeeps, m_effect.id, &ActiveUpkeep::buffId);
        return upkeep == upkeeps.end() ? nullptr : &*upkeep;
    }
    GmEffectUpdate Update() override { return {.hasEnded = !FindUpkeep()}; }
    // The name of a distant target may be available now.
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (focus.hasFocus) RefreshTip();
    }
    void RefreshTip() override {
        constexpr TextId TEXT_TIP{27100}, TEXT_SOMEBODY{704}, TEXT_HOW_TO_END{1114};
        if (!m_upkeep.skill) return;
        // Only a target that the view knows as a character is asked for its name; otherwise a
        // general word stands in for it.
        const CodedChar * target = AvGetType(m_upkeep.target) == AV_TYPE_CHAR
                                       ? CharCliAgentGetName(m_upkeep.target)
                                       : TextEncode(TEXT_SOMEBODY);
        UiTipSet(Id(),
                 TextEncode(TEXT_TIP, {{TEXT_CODED1, TextEncode(ConstSkillGet(m_upkeep.skill).nameText)},
                                       {TEXT_CODED2, target},
                                       {TEXT_CODED3, TextEncode(TEXT_HOW_TO_END)}}));
    }
    void OnPressed(bool isDoubleClick) override {
        // A double click gives up the effect. The icon doesn't wait for this: it reports the end
        // when Update no longer finds the buff.
        if (isDoubleClick)
            CharCliBuffDrop(m_upkeep.buffId);
        else if (AvValidate(m_upkeep.target))
            AvSelectSetTarget(m_upkeep.target);
    }
    void Announce() override { CharCliCallUpkeep(m_effect.agent, m_upkeep.buffId); }

    ActiveUpkeep m_upkeep = {};
};

// --- morale, counter and mission

class CNumberEffect : public CEffectIcon {
protected:
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(CtlImageListProc);
        AddText(CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_BOTTOM);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 MIN_HEADER_SIZE = 44;
        constexpr i32 DEPTH_ABOVE_NEIGHBOURS = 1 << 20;
        CEffectIcon::OnSize(msg);
        const FrameId text = Child(CHILD_TEXT);
        const bool isLarge = msg.size.x >= MIN_HEADER_SIZE && !FrameTestStyles(Id(), GM_EFFECT_ICON_COMPACT);
        // The style decides the size of the text, so it must be set before the text is measured
        // below.
        FrameSetTextStyle(text, isLarge ? CONST_STYLE_HEADER_2 : CONST_STYLE_BODY);
        // The smallest icons are narrower than their text, which then covers the neighbours. It begins left of the icon,
        // unless that is outside of the window.
        const f32 width = std::max(msg.size.x, FrameCalcSize(text).x);
        if (width > msg.size.x) FrameSetDepth(Id(), DEPTH_ABOVE_NEIGHBOURS);
        // Aligns the text with the icon's right edge. An icon of 20 with a text of 32 puts it at
        // -12; if the icon is only 5 from the left edge of its parent, the text starts at -5
        // instead.
        FrameSetRect(text, {std::max(msg.size.x - width, -FrameGetGeometry(Id()).position.x), 0},
                     {width, msg.size.y});
    }
    // The text's place depends on the icon's position as well as its size, so a move alone must
    // also cause a layout.
    void OnMoved(const FrameMsgMoved &) override { FrameInvalidateLayout(Id()); }
    bool IsOwnAgent() const { return m_effect.agent == CharCliAgentGetControlled(); }
};

class CMoraleEffect final : public CNumberEffect {
public:
    // The art belongs to the class: all its icons share these lists, which are open from the
    // class's start to its shutdown.
    static void OnClassInit() { s_boostArt.Open(), s_penaltyArt.Open(); }
    static void OnClassShutdown() { s_boostArt.Close(), s_penaltyArt.Close(); }

private:
    GmEffectUpdate Update() override {
        const u32 morale = CharCliAgentGetMorale(m_effect.agent);
        // Does the costly refresh only on a change. The stored value starts as neutral, so an icon
        // for neutral morale gets no image or text and just reports its end.
        if (std::exchange(m_morale, morale) != morale) RefreshMorale();
        return {.hasEnded = morale == MORALE_NEUTRAL};
    }
    void RefreshMorale() {
        const bool isBoost = m_morale > MORALE_NEUTRAL;
        CtlImageListSetImage(Child(CHILD_IMAGE), (isBoost ? s_boostArt : s_penaltyArt).Get(), FIRST_CELL);
        char16_t text[16];
        // Both values are made signed before the subtraction, as a penalty would wrap around
        // otherwise. A morale 15 below neutral reads "-15%", one 10 above it "+10%".
        StrPrintf(text, ArrayLength(text), u"%+i%%",
                  static_cast<i32>(m_morale) - static_cast<i32>(MORALE_NEUTRAL));
        CtlTextSetText(Child(CHILD_TEXT), text);
        // The new number may have another width, from which OnSize works out the rectangle.
        FrameInvalidateLayout(Id());
        RefreshTip();
    }
    void RefreshTip() override {
        constexpr TextId TEXT_OTHERS_BOOST{50500}, TEXT_BOOST{50501}, TEXT_OTHERS_PENALTY{50502},
            TEXT_PENALTY{50503};
        const bool isBoost = m_morale > MORALE_NEUTRAL;
        SetTip(IsOwnAgent() ? TextEncode(isBoost ? TEXT_BOOST : TEXT_PENALTY)
                            : TextEncode(isBoost ? TEXT_OTHERS_BOOST : TEXT_OTHERS_PENALTY,
                                         {{TEXT_CODED1, CharCliAgentGetName(m_effect.agent)}}));
    }
    void Announce() override { CharCliCallTarget(CHAR_CALL_MORALE, m_effect.agent); }

    static inline UiArtList s_boostArt{AGENT_ART_MORALE_UP}, s_penaltyArt{AGENT_ART_MORALE_DOWN};
    u32 m_morale = MORALE_NEUTRAL;
};

class CCounterEffect final : public CNumberEffect {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnCreate(FrameParam param) override {
        CNumberEffect::OnCreate(param);
        CtlImageListSetImage(Child(CHILD_IMAGE), s_art.Get(), FIRST_CELL);
    }
    GmEffectUpdate Update() override {
        // The return value alone decides whether the counter has ended; a value of 0 is still
        // shown.
        const bool exists = CharCliAgentGetCounter(m_effect.agent, &m_value);
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, m_value}}));
        FrameInvalidateLayout(Id());
        RefreshTip();
        return {.hasEnded = !exists};
    }
    void RefreshTip() override {
        constexpr TextId TEXT_OTHERS_COUNTER{50498}, TEXT_OWN_COUNTER{50499};
        SetTip(IsOwnAgent()
                   ? TextEncode(TEXT_OWN_COUNTER, {{TEXT_NUM1, m_value}})
                   : TextEncode(TEXT_OTHERS_COUNTER,
                                {{TEXT_NUM1, m_value}, {TEXT_CODED1, CharCliAgentGetName(m_effect.agent)}}));
    }
    void Announce() override { CharCliCallTarget(CHAR_CALL_COUNTER, m_effect.agent); }

    static inline UiArtList s_art{AGENT_ART_COUNTER};
    u32 m_value = 0;
};

// The values are indexes into STATE_TEXTS in CMissionEffect::RefreshTip, so the order of both must
// stay the same.
enum MissionState {
    MISSION_ENDLESS,  // has no completion
    MISSION_INCOMPLETE,
    MISSION_MEDALS_MISSING,
    MISSION_COMPLETED,
};
MissionState GetMissionState(u32 map) {
    constexpr u32 WORLD_WITHOUT_MEDALS = 0, ALL_MEDALS = 3;
    // Must come before ConstMissionGet, so that an id outside the range is never looked up.
    if (map >= MAP_COUNT) return MISSION_ENDLESS;
    const ConstMission & mission = ConstMissionGet(map);
    if (mission.type != MISSION_TYPE_MISSION && mission.type != MISSION_TYPE_CHALLENGE)
        return MISSION_ENDLESS;
    // In this world a map is complete when both goals are done. Elsewhere the progress must equal
    // 3; a lower value means that medals are missing.
    if (mission.world == WORLD_WITHOUT_MEDALS) {
        const bool isDone = CharCliMissionGoalWasDone(map, MISSION_GOAL_PRIMARY) &&
                            CharCliMissionGoalWasDone(map, MISSION_GOAL_SECONDARY);
        return isDone ? MISSION_COMPLETED : MISSION_INCOMPLETE;
    }
    return CharCliMissionGetProgress(map) == ALL_MEDALS ? MISSION_COMPLETED : MISSION_MEDALS_MISSING;
}

class CMissionEffect final : public CEffectIcon {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnCreate(FrameParam param) override {
        CEffectIcon::OnCreate(param);
        AddImage(CtlImageListProc);
        AddText(CTLTEXT_STYLE_RIGHT);
        CtlImageListSetImage(Child(CHILD_IMAGE), s_art.Get(), FIRST_CELL);
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PROGRESS, UiCtlProgressSmoothProc));
        FrameSetDepth(Child(CHILD_PROGRESS), FRAME_DEPTH_ABOVE);
    }
    void OnSize(const FrameMsgSize & msg) override {
        // For an icon of 100 the bar is 85 wide and starts at 7.5. The text's box runs from -100
        // with a width of 189, so its right edge is at 89.
        constexpr f32 WIDTH_FRACTION = 0.85f, BOTTOM_FRACTION = 0.04f, TEXT_RIGHT_FRACTION = 0.89f;
        CEffectIcon::OnSize(msg);
        const f32 width = msg.size.x * WIDTH_FRACTION,
                  height = FrameCalcSize(Child(CHILD_PROGRESS), {width, 0}).y;
        FrameSetRect(Child(CHILD_PROGRESS), {(msg.size.x - width) / 2, msg.size.y * BOTTOM_FRACTION},
                     {width, height});
        // Begins left of the icon, because the smallest icons are narrower than three digits.
        FrameSetRect(Child(CHILD_TEXT), {-msg.size.x, msg.size.y / 8},
                     {msg.size.x * (1 + TEXT_RIGHT_FRACTION), FrameCalcSize(Child(CHILD_TEXT)).y});
    }
    // The icon lives as long as the agent has the buff of SKILL_MISSION, whatever the progress.
    // The counts themselves aren't tied to m_effect.agent.
    GmEffectUpdate Update() override {
        RefreshProgress();
        const auto buffs = CharCliAgentGetBuffs(m_effect.agent);
        return {.hasEnded = std::ranges::none_of(
                    buffs, [](const ActiveBuff & buff) { return buff.skill == SKILL_MISSION; })};
    }
    void RefreshProgress() {
        constexpr u32 DONE_COLOR = 0xFFCCAA00, INCOMPLETE_COLOR = 0xFFCC0000;
        const u32 doneCount = CharCliMissionGetObjectiveDone(),
                  remainingCount = CharCliMissionGetObjectiveLeft();
        const bool isDone = IsCompleted(remainingCount);
        // The flag serves as the cell: 0 while incomplete, 1 when completed.
        CtlImageListSetIndex(Child(CHILD_IMAGE), isDone);
        const FrameId progressBar = Child(CHILD_PROGRESS);
        // At least 1, so that the bar has a valid range without any objectives; it is hidden then.
        CtlProgressSetMax(progressBar, std::max(doneCount + remainingCount, 1u));
        CtlProgressSetValue(progressBar, doneCount);
        UiCtlProgressSmoothSetColor(progressBar, isDone ? DONE_COLOR : INCOMPLETE_COLOR);
        FrameShow(progressBar, doneCount || remainingCount);
        // Both tests need the count of the previous update, so m_doneCount is set after them.
        // Going from 9 to 10 with none left flashes the bar and pops the icon; with some left it
        // just flashes. A fall to 0 does neither.
        if (doneCount > m_doneCount) UiCtlProgressSmoothFlash(progressBar);
        if (doneCount != m_doneCount && doneCount && !remainingCount) PlayPopAnimation();
        m_doneCount = doneCount;
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, doneCount}}));
        FrameShow(Child(CHILD_TEXT), remainingCount != 0);
        // Comes after m_doneCount is stored, because the tip shows that number.
        RefreshTip();
    }
    static bool IsCompleted(u32 remainingCount) {
        // On maps with the faction flag, a remaining objective is enough to count as incomplete.
        // In other cases the mission's state decides, and a map that has no completion counts as
        // completed.
        if (remainingCount && IsFactionMap()) return false;
        const MissionState state = GetMissionState(MissionCliGetMapId());
        return state == MISSION_ENDLESS || state == MISSION_COMPLETED;
    }
    static bool IsFactionMap() { return MissionCliGetMapFlags() & MISSION_SHOWS_FACTION; }
    void RefreshTip() override {
        constexpr TextId TEXT_ALL_DONE{64879}, TEXT_SOME_REMAIN{64880};
        constexpr TextId STATE_TEXTS[] = {TextId{64878}, TextId{64877}, TextId{64876}, TextId{64875}};
        const TextArgs count = {{TEXT_NUM1, m_doneCount}};
        SetTip(IsFactionMap()
                   ? TextEncode(CharCliMissionGetObjectiveLeft() ? TEXT_SOME_REMAIN : TEXT_ALL_DONE, count)
                   : TextEncode(STATE_TEXTS[GetMissionState(MissionCliGetMapId())]));
    }
    void Announce() override { CharCliCallTarget(CHAR_CALL_MISSION, m_effect.agent); }

    static constexpr u32 SKILL_MISSION = 1912;
    static inline UiArtList s_art{AGENT_ART_MISSION};
    u32 m_doneCount = 0;
};

}  // namespace

// Returns null for a value outside the enumeration.
FrameProc GmEffectGetIconProc(GmEffect::Kind kind) {
    switch (kind) {
    case GmEffect::MISSION: return UiCtlInstanceProc<CMissionEffect>;
    case GmEffect::MORALE: return UiCtlInstanceProc<CMoraleEffect>;
    case GmEffect::COUNTER: return UiCtlInstanceProc<CCounterEffect>;
    case GmEffect::UPKEEP: return UiCtlInstanceProc<CUpkeepEffect>;
    case GmEffect::SKILL: return UiCtlInstanceProc<CSkillEffect>;
    }
    return nullptr;
}
// The frame must have been created with a procedure from GmEffectGetIconProc, since the call
// treats its instance as a CEffectIcon; the virtual Update then picks the kind.
GmEffectUpdate GmEffectIconUpdate(FrameId icon) { return CtlCall(icon, &CEffectIcon::Update); }
void GmEffectIconPlayPopAnimation(FrameId icon) { CtlCall(icon, &CEffectIcon::PlayPopAnimation); }
void GmEffectIconSetTips(FrameId icon, FrameTipAnchor iconAnchor, FrameTipAnchor tipAnchor) {
    CtlCall(icon, &CEffectIcon::SetTipAnchors, iconAnchor, tipAnchor);
}
