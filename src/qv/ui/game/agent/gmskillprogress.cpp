/*
 * Shows a skill's activation as an icon and a bar that fills in real time, with short flashes over
 * them when the skill executes or is interrupted. The free functions reach the control through
 * CtlCall, so their frame must be one created with GmSkillProgressProc. OnCreate builds the icon
 * and the bar; the Show methods then change the bar's skin and add flash children, which fade and
 * destroy themselves. Positions are set in one place, OnSize, so adding a flash or crossing into
 * the other half of the screen only invalidates the layout.
 */
#include "qv/ui/game/agent/gmskillprogress.h"
#include "base/rtl/rtlmath.h"
#include "qv/const/constskill.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/agent/agentart.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>

namespace {

struct Flash {
    const SkinArt * art;
    f32 riseSeconds;
    f32 peakOpacity;
    f32 fadeSeconds;
};
constexpr u32 FLASH_DONE = 0, FLASH_BAR = 1, FLASH_ICON = 2;  // indices of FLASHES

constexpr Flash FLASHES[] = {
    {&AGENT_ART_FLASH_DONE, 0.2f, 0.8f, 1.1f},
    {&AGENT_ART_FLASH_BAR, 0.2f, 1.0f, 0.7f},
    {&AGENT_ART_FLASH_ICON, 1.3f, 0.7f, 2.5f},
};

// Lives for riseSeconds plus fadeSeconds: it fades in to its peak, then a timer starts the fade
// that also destroys the frame. FLASH_DONE therefore lasts 0.2 + 1.1 = 1.3 seconds.
class CFlash final : public UiCtlInstance {
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<Flash>())) return;
        m_flash = *param.As<Flash>();
        FrameIgnoreMouse(Id());
        FrameFadeOpacity(Id(), 0, m_flash.peakOpacity, m_flash.riseSeconds, FRAME_FADE_FROM_SOURCE);
        constexpr u32 TIMER_PEAK = 0;
        FrameSetTimer(Id(), TIMER_PEAK, m_flash.riseSeconds);
    }
    void OnTimer(const FrameMsgTimer &) override {
        // Starts from the current opacity instead of peakOpacity, so there is no jump if the timer
        // fires before the fade-in has finished.
        FrameFadeOpacity(Id(), FrameGetOpacity(Id()), 0, m_flash.fadeSeconds, FRAME_FADE_DESTROY);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE)) UiArtDraw(Id(), draw.clientRect, *m_flash.art, FRAME_LAYER_IMAGE);
    }
    Flash m_flash = {};
};

class CSkillProgress final : public UiCtlInstance {
public:
    // The bar counts milliseconds: its maximum is the duration and its rate is 1000 per second.
    // 1.5 seconds give a maximum of 1500, which is reached after 1.5 seconds.
    void StartProgress(f32 requestedSeconds) {
        constexpr u32 MAX_SECONDS = 1000, MS_PER_SECOND = 1000;
        constexpr f32 MIN_SECONDS = 0.001f;
        // NaN would pass through std::clamp, so input that is not finite takes the longest
        // duration instead. The lower bound and the rounding up keep the bar's maximum at 1 or
        // more.
        const f32 seconds = std::isfinite(requestedSeconds)
                                ? std::clamp(requestedSeconds, MIN_SECONDS, f32{MAX_SECONDS})
                                : MAX_SECONDS;
        CtlProgressSetMax(GetBar(), static_cast<u32>(std::ceil(seconds * MS_PER_SECOND)));
        CtlProgressSetValue(GetBar(), 0);
        CtlProgressSetRate(GetBar(), MS_PER_SECOND);
        UiCtlProgressActionSetSkin(GetBar(), UI_ACTION_RUNNING);
    }
    void ShowExecuted() {
        AddFlash(FLASH_DONE);
        UiCtlProgressActionSetSkin(GetBar(), UI_ACTION_DONE);
        UiCtlProgressActionFlash(GetBar(), UI_ACTION_WAS_DONE);
    }
    void ShowInstant() {
        ShowExecuted();
        // A value equal to the maximum gives a full bar, whether or not StartProgress was called
        // before.
        CtlProgressSetMax(GetBar(), 1);
        CtlProgressSetValue(GetBar(), 1);
    }
    void ShowInterrupted() {
        // A rate of 0 stops the bar where it is, so that it shows how far the skill got.
        CtlProgressSetRate(GetBar(), 0);
        AddFlash(FLASH_BAR);
        AddFlash(FLASH_ICON);
        UiCtlProgressActionSetSkin(GetBar(), UI_ACTION_INTERRUPTED);
        UiCtlProgressActionFlash(GetBar(), UI_ACTION_WAS_INTERRUPTED);
    }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_FLASH,  // a code for each of FLASHES
        // The flashes take the codes 1 to 3, so the bar is 4. A new entry in FLASHES moves this
        // code by itself, but OnSize must also place the new flash.
        CHILD_BAR = CHILD_FLASH + ArrayLength(FLASHES),
    };

    void OnCreate(FrameParam skill) override;
    void OnMoved(const FrameMsgMoved &) override {
        const bool isUpper = GmGetScreenQuadrant(Id()).isUpper;
        // Stores the new half and compares it with the old one, so that moving within the same
        // half costs no layout.
        if (std::exchange(m_isInUpperHalf, isUpper) != isUpper) FrameInvalidateLayout(Id());
    }
    void OnSize(const FrameMsgSize & msg) override;

    // A flash that is still fading is neither restarted nor doubled: the call is dropped until the
    // old frame is gone. Without an icon there are no flashes, not even the one over the bar.
    void AddFlash(u32 flashIndex) {
        if (!HasIcon() || Child(CHILD_FLASH + flashIndex)) return;
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_FLASH + flashIndex,
                                          UiCtlInstanceProc<CFlash>, &FLASHES[flashIndex]);
        constexpr i32 TOP_DEPTH = 4;
        // Lower indices get a higher depth: FLASH_DONE 4, FLASH_BAR 3, FLASH_ICON 2.
        FrameSetDepth(frame, TOP_DEPTH - static_cast<i32>(flashIndex));
        // The new frame gets its rectangle from OnSize, so a layout has to follow.
        FrameInvalidateLayout(Id());
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * pressed = notify.As<ChildPressed>()) return Notify(MousePressed{pressed->mouse});
        Forward(notify);
    }

    FrameId GetBar() const { return Child(CHILD_BAR); }
    bool HasIcon() const { return !FrameTestStyles(Id(), GM_SKILL_PROGRESS_NO_ICON); }

    bool m_isInUpperHalf = false;
};

}  // namespace

void GmSkillProgressProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillProgress>(msg); }
void GmSkillProgressStart(FrameId progress, f32 seconds) {
    CtlCall(progress, &CSkillProgress::StartProgress, seconds);
}
void GmSkillProgressShowExecuted(FrameId progress) { CtlCall(progress, &CSkillProgress::ShowExecuted); }
void GmSkillProgressShowInstant(FrameId progress) { CtlCall(progress, &CSkillProgress::ShowInstant); }
void GmSkillProgressShowInterrupted(FrameId progress) { CtlCall(progress, &CSkillProgress::ShowInterrupted); }

void CSkillProgress::OnCreate(FrameParam param) {
    // A parameter of the wrong type is treated as skill 0, which still gets an icon and a bar, but
    // no tip.
    const u32 skill = VERIFY(param.Is<u32>()) ? *param.As<u32>() : 0;
    FrameIgnoreMouse(Id());
    if (HasIcon()) {
        const FrameId icon = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_ICON, GmSkillImageProc);
        FrameSetDepth(icon, FRAME_DEPTH_ABOVE);
        GmSkillImageSetSkill(icon, skill);
        const GmSkillTip tip = {.skill = skill, .rankMode = GmSkillTip::ALL_RANKS};
        if (skill) FrameSetTip(icon, FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
    }
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_BAR, UiCtlProgressActionProc);
    FrameIgnoreMouse(GetBar());
    UiCtlProgressActionSetSkin(GetBar(), UI_ACTION_RUNNING);
    CtlProgressSetCodedText(GetBar(), TextEncode(ConstSkillGet(skill).nameText));
    // OnSize reads this to choose the bar's side, so it is set here and not left to the first
    // OnMoved.
    m_isInUpperHalf = GmGetScreenQuadrant(Id()).isUpper;
}

// The bar is beside the icon. In a narrow frame, it is on the side of the icon that faces the screen's centre.
void CSkillProgress::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MIN_ASPECT_RATIO = 1.2f;
    const Coord2f size = msg.size;
    // Without an icon this is 0, and in a wide frame the bar then starts at the left edge and
    // takes the full width.
    const f32 iconSize = HasIcon() ? std::min(size.x, size.y) : 0;
    const f32 barHeight = FrameCalcSize(GetBar(), size).y;
    Rect2f iconRect = {0, size.y - iconSize, iconSize, size.y}, barRect = {};
    // Y grows upwards. With a bar height of 20, a 200 x 40 frame has a 40 x 40 icon and a bar from
    // x 40 to 200 and y 10 to 30. A 40 x 40 frame is narrow (40 < 48), so the bar lies outside it:
    // y -20 to 0 in the upper half of the screen, 40 to 60 in the lower half.
    if (size.x >= MIN_ASPECT_RATIO * size.y) {
        const f32 height = std::min(barHeight, size.y), bottom = (size.y - height) / 2;
        barRect = {iconSize, bottom, size.x, bottom + height};
    } else {
        const f32 bottom = m_isInUpperHalf ? iconRect.y0 - barHeight : size.y;
        barRect = {0, bottom, iconSize, bottom + barHeight};
    }
    const auto setRect = [](FrameId frame, const Rect2f & rect) {
        // Flashes exist only for a while and the icon is optional, so missing children are
        // skipped.
        if (frame) FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    };
    setRect(Child(CHILD_ICON), iconRect);
    setRect(GetBar(), barRect);
    setRect(Child(CHILD_FLASH + FLASH_DONE), iconRect);
    setRect(Child(CHILD_FLASH + FLASH_BAR), barRect);
    setRect(Child(CHILD_FLASH + FLASH_ICON), iconRect);
    if (!HasIcon()) return;
    // Keeps the tip clear of the bar. The offset leads from the icon's lower left corner to the
    // bar's lower edge in the upper half, and to its upper edge otherwise: -20 or 60 for the 40 x
    // 40 frame above.
    const Coord2f offset = {barRect.x0 - iconRect.x0,
                            barRect.y0 - iconRect.y0 + (m_isInUpperHalf ? 0 : barHeight)};
    if (m_isInUpperHalf)
        FrameSetTipPlacement(Child(CHILD_ICON), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                             FRAME_TIP_TOP | FRAME_TIP_LEFT, offset);
    else
        FrameSetTipPlacement(Child(CHILD_ICON), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                             FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, offset);
}
