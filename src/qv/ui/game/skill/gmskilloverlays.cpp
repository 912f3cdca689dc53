/*
 * Implements the layers that a skill icon can carry, each a child frame with its own class: fixed
 * pictures, flipbook animations, timers, requirement icons, a key label and a notice that waits
 * for a file. GmSkillOverlayCreate turns an overlay's number into a frame, and the setters below
 * it forward values to the instance. Most of the drawing is rebuilt from members after
 * FrameContentClear, while duration and recharge leave the running time to a progress bar and a
 * clock. The recharge alone reports back, with GmSkillRechargeDone.
 */
#include "qv/ui/game/skill/gmskilloverlays.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmclock.h"
#include "qv/ui/game/skill/gmskillcapture.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// --- static overlays

template <const SkinArt & ART, UiArtMode MODE = UI_ART_BLEND, u32 CELL = 0>
class CStaticOverlay final : public UiCtlInstance {
public:
    static void OnClassInit() {
        if (IS_ATLAS) s_art.Open();
    }
    static void OnClassShutdown() {
        if (IS_ATLAS) s_art.Close();
    }

private:
    // Only an atlas goes through s_art; for other art the list exists but is never opened, and
    // UiArtDraw gets ART itself.
    static constexpr bool IS_ATLAS = ART.cut == SkinCut::CELLS;
    static inline UiArtList s_art{ART, MODE};

    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        if (IS_ATLAS)
            s_art.Draw(Id(), draw.clientRect, CELL, FRAME_LAYER_BACKGROUND);
        else
            UiArtDraw(Id(), draw.clientRect, ART, FRAME_LAYER_BACKGROUND, MODE);
    }
};

// Draws the half-transparent lock of unavailable skills over the whole icon.
class CDimmed final : public UiCtlInstance {
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr u32 HALF_TRANSPARENT = 0x80FFFFFF, ICON_SIZE = 56;
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        const FilePath file(SKIN_SKILL_LOCK.file);
        HandleOwner<HGrModel> model;
        FrameContentAddArt(Id(), draw.clientRect,
                           {file, SKIN_SKILL_LOCK.dims, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED},
                           {{0, 0}, {ICON_SIZE, ICON_SIZE}}, FRAME_LAYER_BACKGROUND, model.Out());
        if (model) GrModelSetColor(model, HALF_TRANSPARENT);
    }
};

// --- animated overlays

class Flipbook {  // One second in 16 frames. Starts at a random frame, so that neighbours do not run in step.
public:
    // The rest beyond a frame's time is dropped, and a call moves on by one frame at most. At 60
    // ticks a second a frame needs four ticks, 0.067 s, so a round takes about 1.07 s.
    bool Advance(f32 seconds) {  // true: the frame has changed
        m_frameSeconds += seconds;
        if (m_frameSeconds < SECONDS_PER_FRAME) return false;
        m_frameSeconds = 0;
        m_frame = (m_frame + 1) % FRAME_COUNT;
        return true;
    }
    u32 Frame() const { return m_frame; }

private:
    static constexpr u32 FRAME_COUNT = 16;
    static constexpr f32 SECONDS_PER_FRAME = 1.0f / FRAME_COUNT;

    u32 m_frame = RandomRange(0, FRAME_COUNT);
    f32 m_frameSeconds = RandomFloat() * SECONDS_PER_FRAME;
};

class CPending final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    static inline UiArtList s_art{SKILL_ART_PENDING, UI_ART_MODULATE};

    void OnCreate(FrameParam) override { FrameSubscribe<FrameMsgTime>(Id()); }
    void OnTime(const FrameMsgTime & time) override {
        const bool hasNewFrame = m_flipbook.Advance(time.seconds);
        if (hasNewFrame) FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            s_art.Draw(Id(), draw.clientRect, m_flipbook.Frame(), FRAME_LAYER_BACKGROUND);
    }

    Flipbook m_flipbook;
};

// Fills the icon from below. Blinks faster and faster shortly before the adrenaline decays.
class CCharge final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    void SetCharge(f32 fraction) {
        // The clamp comes before the comparison, so a change beyond full charge, such as 1.2 to
        // 1.4, redraws nothing.
        if (CtlSetIfChanged(&m_fraction, std::clamp(fraction, 0.0f, 1.0f))) FrameContentClear(Id());
    }
    // Also the only way back after the countdown has hidden the overlay, as SetCharge leaves
    // m_isHidden alone. 0 or a negative time stops the countdown and leaves the charge shown.
    void SetDecayTimer(f32 secondsLeft) {
        constexpr f32 BLINK_SECONDS = 4;
        m_decaySeconds = std::max(secondsLeft, 0.0f);
        // Holds the seconds left at which the overlay toggles next. 10 s wait until 4 are left;
        // with 3 s the first tick already toggles.
        m_nextBlinkSeconds = std::min(m_decaySeconds, BLINK_SECONDS);
        if (CtlSetIfChanged(&m_isHidden, false)) FrameContentClear(Id());
    }

private:
    static inline UiArtList s_art{SKILL_ART_CHARGE, UI_ART_MODULATE};

    void OnCreate(FrameParam) override { FrameSubscribe<FrameMsgTime>(Id()); }
    void OnTime(const FrameMsgTime & time) override {
        constexpr f32 MIN_BLINK_SECONDS = 0.0625f, MAX_BLINK_SECONDS = 1.0f / 3, BLINK_FRACTION = 0.125f;
        bool needsRedraw = m_flipbook.Advance(time.seconds);
        if (m_decaySeconds > 0) {
            m_decaySeconds -= time.seconds;
            if (m_decaySeconds <= 0) {
                // Ends hidden, whatever the last blink left. The exchange returns the old state,
                // so an already hidden overlay is not redrawn for this.
                needsRedraw |= !std::exchange(m_isHidden, true);
            } else if (m_decaySeconds <= m_nextBlinkSeconds) {
                m_isHidden = !m_isHidden;
                // Each toggle sets the next one an eighth of the remaining time ahead, so blinks
                // get quicker: 0.25 s apart at 2 s left, 0.125 at 1 s. The limits hold the gap at
                // 1/3 s above 2.67 s and at 0.0625 s below 0.5 s.
                m_nextBlinkSeconds =
                    std::max(m_decaySeconds - std::clamp(m_decaySeconds * BLINK_FRACTION, MIN_BLINK_SECONDS,
                                                         MAX_BLINK_SECONDS),
                             0.0f);
                needsRedraw = true;
            }
        }
        if (needsRedraw) FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        // y runs upwards from the lower edge, so the charge covers 0 to chargeHeight. A hidden
        // overlay is drawn as an empty charge, not left out, so the icon looks uncharged during a
        // blink.
        const f32 fraction = m_isHidden ? 0 : m_fraction, chargeHeight = draw.size.y * fraction;
        FrameUvRect frameUv;
        const HandleOwner<HGrMaterial> material =
            FrameImageListGetTexture(s_art.Get(), m_flipbook.Frame(), &frameUv);
        const auto addQuad = [&](const Rect2f & rect, f32 heightFraction) {
            // The texture is cut to the same fraction as the quad and so keeps its scale: at half
            // charge the lower half shows half of the frame's rows.
            const FrameUvRect uvRect = {frameUv.position, {frameUv.size.x, frameUv.size.y * heightFraction}};
            if (rect.y1 > rect.y0)
                FrameContentAddMaterial(Id(), rect, material, uvRect, FRAME_LAYER_BACKGROUND);
        };
        if (!material) return;
        // A fraction of 0 samples one row of the frame for the whole uncharged area, so its look
        // depends on that edge of the art.
        addQuad({0, chargeHeight, draw.size.x, draw.size.y}, 0);
        addQuad({0, 0, draw.size.x, chargeHeight}, fraction);
    }

    Flipbook m_flipbook;
    f32 m_fraction = 1;
    // Infinite until a timer is set: it survives the subtraction in OnTime and never falls to the
    // blinking range.
    f32 m_decaySeconds = std::numeric_limits<f32>::infinity();
    f32 m_nextBlinkSeconds = 0;
    bool m_isHidden = false;
};

// --- timers

class CDuration final : public UiCtlInstance {
public:
    void SetColor(u32 color) { UiCtlProgressSmoothSetColor(Child(CHILD_BAR), color); }
    void SetDuration(const GmSkillImageTimes & times);

private:
    static constexpr u32 CHILD_BAR = 0, MAX_VALUE = 10000;

    void OnCreate(FrameParam) override {
        const FrameId bar =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_BAR, UiCtlProgressSmoothProc);
        CtlProgressSetMax(bar, MAX_VALUE);
        CtlProgressSetValue(bar, 0);
        FrameIgnoreMouse(bar);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 WIDTH_FRACTION = 0.85f, BOTTOM_FRACTION = 0.04f;
        const FrameId bar = Child(CHILD_BAR);
        const f32 width = WIDTH_FRACTION * msg.size.x, pixelSize = FrameGetPixelSize();
        const f32 y = std::floor(BOTTOM_FRACTION * msg.size.y / pixelSize) * pixelSize;
        // The bar's height is asked for the width just computed, so the width has to be settled
        // first.
        FrameSetRect(bar, {(msg.size.x - width) / 2, y}, {width, FrameCalcSize(bar, {width, 0}).y});
    }
};

// Hands the countdown over to the bar: 3 s left of 12 set 2500 and a rate of about -833 a second,
// which reaches 0 in 3 s.
void CDuration::SetDuration(const GmSkillImageTimes & times) {
    const FrameId bar = Child(CHILD_BAR);
    const auto [secondsLeft, totalSeconds] = times;
    const bool isEndless = std::isinf(secondsLeft);
    const f32 maxValue = static_cast<f32>(MAX_VALUE);
    // The order of the tests matters: infinity has no usable ratio, and a total of 0 must not be
    // divided by. More time left than the total is capped at a full bar.
    const u32 value = isEndless ? MAX_VALUE
                      : totalSeconds > 0
                          ? MathRoundToUnsigned(std::min(secondsLeft / totalSeconds, 1.0f) * maxValue)
                          : 0;
    // Read before it is overwritten, since the flash marks a duration that grew, not one that ran
    // on.
    if (value > CtlProgressGetValue(bar)) UiCtlProgressSmoothFlash(bar);
    CtlProgressSetValue(bar, value);
    CtlProgressSetRate(bar, isEndless || totalSeconds <= 0 ? 0 : -maxValue / totalSeconds);
}

class CRecharge final : public UiCtlInstance {
public:
    ~CRecharge() noexcept override {}

    void SetTimes(const GmSkillImageTimes & times) {
        const auto [secondsLeft, totalSeconds] = times;
        // The clock wants the elapsed time: 8 s left of 30 are 22 elapsed, and more left than the
        // total counts as 0. An infinite total skips the subtraction, which could give NaN.
        m_clock.SetTimes(std::isfinite(totalSeconds) ? std::max(totalSeconds - secondsLeft, 0.0f) : 0,
                         totalSeconds);
        // OnTime ends this subscription when the clock runs out, so each new recharge takes it
        // again.
        FrameSubscribe<FrameMsgTime>(Id());
    }

private:
    // Built once on a unit square; OnDraw stretches it to the current size, so resizing needs no
    // new model.
    void OnCreate(FrameParam) override { m_model = m_clock.CreateModel({0, 0, 1, 1}); }
    void OnTime(const FrameMsgTime & time) override {
        const bool isRunning = m_clock.Advance(time.seconds);
        if (isRunning) return;
        // Stops the ticks before the notice goes out, so the receiver hears of each run once and
        // may destroy this frame in response.
        FrameUnsubscribe<FrameMsgTime>(Id());
        Notify(GmSkillRechargeDone{});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_BACKGROUND) || !m_model || MathRectIsEmpty(draw.clientRect)) return;
        FrameModelStretch(m_model, draw.clientRect);
        const HGrModel model = m_model;
        FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_BACKGROUND);
    }

    GmClock m_clock;
    HandleOwner<HGrModel> m_model;
};

// --- requirements

class CRequirements final : public UiCtlInstance {
public:
    static void OnClassInit() {
        for (UiArtList * art : {&s_providedCombos, &s_requiredCombos, &s_weapons, &s_failed}) art->Open();
    }
    static void OnClassShutdown() {
        for (UiArtList * art : {&s_providedCombos, &s_requiredCombos, &s_weapons, &s_failed}) art->Close();
    }

    void SetRequirements(const GmSkillRequirements & requirements) {
        m_requirements = requirements;
        FrameContentClear(Id());
    }

private:
    static inline UiArtList s_providedCombos{SKILL_ART_COMBO_RESULTS},
        s_requiredCombos{SKILL_ART_COMBO_REQUIREMENTS}, s_weapons{SKILL_ART_WEAPONS},
        s_failed{SKILL_ART_FAILED_REQUIREMENTS};

    void OnDraw(const FrameMsgDraw & draw) override {
        // Fractions of the icon: at 56 the combos are 32 wide and high, the weapon 21 by 64. The
        // weapon thus starts at -8 and sticks out of the frame by a seventh of its height.
        constexpr f32 COMBO_SIZE = 4.0f / 7, WEAPON_WIDTH = 3.0f / 8, WEAPON_HEIGHT = 8.0f / 7;
        const f32 width = draw.size.x, height = draw.size.y;
        if (draw.Has(FRAME_LAYER_BACKGROUND) && m_requirements.hasFailed)
            s_failed.Draw(Id(), draw.clientRect, 0, FRAME_LAYER_BACKGROUND);
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        if (m_requirements.providedCombo < SKILL_COMBOS)
            s_providedCombos.Draw(Id(),
                                  {width - COMBO_SIZE * width, height - COMBO_SIZE * height, width, height},
                                  m_requirements.providedCombo, FRAME_LAYER_IMAGE);
        // Weapon and required combo lie at the same corner; the weapon takes it if both are set.
        if (m_requirements.requiredWeapon < SKILL_ART_WEAPONS.cells)
            s_weapons.Draw(Id(), {0, height - WEAPON_HEIGHT * height, WEAPON_WIDTH * width, height},
                           m_requirements.requiredWeapon, FRAME_LAYER_IMAGE);
        else if (m_requirements.requiredCombo < SKILL_COMBOS)
            s_requiredCombos.Draw(Id(), {0, height - COMBO_SIZE * height, COMBO_SIZE * width, height},
                                  m_requirements.requiredCombo, FRAME_LAYER_IMAGE);
    }

    GmSkillRequirements m_requirements;
};

class CKeyLabel final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    void SetKey(u32 key) {
        // Compares label cells rather than keys, so a change between keys that share a label
        // redraws nothing.
        if (CtlSetIfChanged(&m_labelCell, GmKeyGetLabelCell(key))) FrameContentClear(Id());
    }

private:
    static inline UiArtList s_art{GM_ART_KEYS_SKILL};

    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MAX_SIDE = 24;
        // Treats a limit of 0 or below as none: 0 gives 24, 20 gives 20, 100 gives 24.
        const auto limitSide = [=](f32 limit) { return limit > 0 && limit < MAX_SIDE ? limit : MAX_SIDE; };
        msg.size = {limitSide(msg.limit.x), limitSide(msg.limit.y)};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND) && m_labelCell != GM_KEY_NO_LABEL)
            s_art.Draw(Id(), draw.clientRect, m_labelCell, FRAME_LAYER_BACKGROUND);
    }

    u32 m_labelCell = GM_KEY_NO_LABEL;
};

class CDownloading final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    static inline UiArtList s_art{SKILL_ART_LOADING};
    static constexpr u32 TIMER_CHECK = 0;
    static constexpr f32 CHECK_SECONDS = 1;

    // Copies the file number, so the pointer in the parameter need only hold during creation. With
    // another type no timer starts, and the overlay stays until it is removed from outside.
    void OnCreate(FrameParam file) override {
        if (!VERIFY(file.Is<u32>())) return;
        m_file = *file.As<u32>();
        FrameSetTimer(Id(), TIMER_CHECK, CHECK_SECONDS);
    }
    // The timer is set again after each miss; a hit starts the fade instead, which removes the
    // frame at its end.
    void OnTimer(const FrameMsgTimer &) override {
        constexpr f32 FADE_SECONDS = 1.5f;
        if (FileExists(nullptr, m_file))
            FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
        else
            FrameSetTimer(Id(), TIMER_CHECK, CHECK_SECONDS);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) s_art.Draw(Id(), draw.clientRect, 0, FRAME_LAYER_BACKGROUND);
    }

    u32 m_file = 0;
};

}  // namespace

FrameId GmSkillOverlayCreate(FrameId image, GmSkillOverlay overlay, FrameParam createParam) {
    // Indexed by the overlay's number; the order has to match the enum entry by entry, since the
    // slots share one type and a swap would still compile.
    static constexpr FrameProc PROCS[GM_SKILL_OVERLAYS] = {
        UiCtlInstanceProc<CDownloading>,
        UiCtlInstanceProc<CRequirements>,
        UiCtlInstanceProc<CDuration>,
        UiCtlInstanceProc<CCharge>,
        UiCtlInstanceProc<CRecharge>,
        UiCtlInstanceProc<CStaticOverlay<SKILL_ART_SELECTED>>,
        UiCtlInstanceProc<CPending>,
        UiCtlInstanceProc<CStaticOverlay<SKILL_ART_READY, UI_ART_MODULATE>>,
        UiCtlInstanceProc<CStaticOverlay<SKIN_MARK, UI_ART_BLEND, SKIN_MARK_CROSS>>,
        UiCtlInstanceProc<CStaticOverlay<SKIN_MARK, UI_ART_BLEND, SKIN_MARK_TICK>>,
        UiCtlInstanceProc<CKeyLabel>,
        UiCtlInstanceProc<CDimmed>,
        UiCtlInstanceProc<CStaticOverlay<SKILL_ART_OUTLINE>>,
        UiCtlInstanceProc<CStaticOverlay<SKILL_ART_HOVERED, UI_ART_MODULATE>>,
        GmSkillCaptureProc,
    };
    const u32 styles =
        overlay == GM_SKILL_OVERLAY_KEY ? FRAME_STYLE_RELAYOUT_PARENT : FRAME_STYLE_FILL_PARENT;
    const FrameId frame = FrameCreate(image, styles, overlay, PROCS[overlay], createParam);
    if (!frame) return frame;
    FrameIgnoreMouse(frame);
    // The number is the depth as well, so stacking does not depend on when an overlay was created.
    FrameSetDepth(frame, static_cast<i32>(overlay));
    return frame;
}

void GmSkillOverlaySetRequirements(FrameId overlay, const GmSkillRequirements & requirements) {
    CtlCall(overlay, &CRequirements::SetRequirements, requirements);
}
void GmSkillOverlaySetCharge(FrameId charge, f32 fraction) { CtlCall(charge, &CCharge::SetCharge, fraction); }
void GmSkillOverlaySetDecayTimer(FrameId charge, f32 seconds) {
    CtlCall(charge, &CCharge::SetDecayTimer, seconds);
}
void GmSkillOverlaySetColor(FrameId duration, u32 color) { CtlCall(duration, &CDuration::SetColor, color); }
void GmSkillOverlaySetDuration(FrameId duration, const GmSkillImageTimes & times) {
    CtlCall(duration, &CDuration::SetDuration, times);
}
void GmSkillOverlaySetRecharge(FrameId recharge, const GmSkillImageTimes & times) {
    CtlCall(recharge, &CRecharge::SetTimes, times);
}
void GmSkillOverlaySetKey(FrameId key, u32 value) { CtlCall(key, &CKeyLabel::SetKey, value); }
