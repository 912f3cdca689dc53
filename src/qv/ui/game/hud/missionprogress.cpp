// The mission's progress bars. In a wide window they are horizontal, stacked, with captions above; in a high one they
// are vertical, side by side. They start at the nearest corner of the screen.
#include "engine/controls/ctltext.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclistatus.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <cmath>

namespace {

class CProgressEntry final : public UiCtlInstance {
public:
    void SetVertical(bool isVertical);

private:
    enum : u32 {
        CHILD_BAR,
        CHILD_CAPTION
    };
    static constexpr f32 THICKNESS = 16, MIN_LENGTH = 150;
    static constexpr f32 NO_RATE = 0;
    static constexpr u32 MAP_WITH_SMOOTH_BARS = 467;  // the server only sends large steps on this map

    void OnCreate(FrameParam param) override;
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {5, 5, 5, 5}; }
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMoved(const FrameMsgMoved &) override { GmTipPlaceBeside(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.outerRect, SKIN_TIP, FRAME_LAYER_BACKGROUND);
    }
    void OnTime(const FrameMsgTime & time) override;
    template <class Event>
    void OnChanged(const Event & event) {
        if (event.entry == m_entry) Refresh();
    }
    void Refresh();
    void SetBar(f32 fraction, f32 rate);

    u32 m_entry = 0;
    bool m_isVertical = false;
    MathSpring m_smoothedFraction = {.smoothTime = 0.5f};
};

void CProgressEntry::OnCreate(FrameParam param) {
    constexpr u32 MAX_VALUE = 2048;
    if (!VERIFY(param.Is<u32>())) return;
    m_entry = *param.As<u32>();
    const FrameId bar = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_BAR, UiCtlProgressMarkerProc);
    CtlProgressSetMax(bar, MAX_VALUE);
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE, CHILD_CAPTION, CtlTextProc);
    Listen<ProgressChanged>(&CProgressEntry::OnChanged<ProgressChanged>);
    // The slot was reused while the previous entry faded out.
    Listen<ProgressAdded>(&CProgressEntry::OnChanged<ProgressAdded>);
    if (MissionCliGetMapId() == MAP_WITH_SMOOTH_BARS) FrameSubscribe<FrameMsgTime>(Id());
    Refresh();
}

void CProgressEntry::Refresh() {
    ProgressEntry progress;
    if (!MissionCliGetProgress(m_entry, &progress)) return;  // The entry is fading out.
    CtlTextSetCodedText(Child(CHILD_CAPTION), progress.caption);
    UiTipSet(Id(), progress.tip);
    const FrameId bar = Child(CHILD_BAR);
    if (MissionCliGetMapId() == MAP_WITH_SMOOTH_BARS)
        SetBar(m_smoothedFraction.value, NO_RATE);
    else
        SetBar(progress.fraction, progress.rate);
    UiCtlProgressMarkerSetArrows(bar, progress.arrowCount);
    UiCtlProgressMarkerSetFillColor(bar, progress.fillColor);
    UiCtlProgressMarkerSetBorderColor(bar, progress.borderColor);
}

void CProgressEntry::SetBar(f32 fraction, f32 rate) {
    const f32 maxValue = static_cast<f32>(CtlProgressGetMax(Child(CHILD_BAR)));
    CtlProgressSetValue(Child(CHILD_BAR),
                        static_cast<u32>(std::lround(std::clamp(fraction, 0.0f, 1.0f) * maxValue)));
    CtlProgressSetRate(Child(CHILD_BAR), rate * maxValue);
}

void CProgressEntry::OnTime(const FrameMsgTime & time) {
    ProgressEntry progress;  // The fraction also changes by its rate, without events.
    if (MissionCliGetProgress(m_entry, &progress)) m_smoothedFraction.target = progress.fraction;
    MathSmoothDamp(&m_smoothedFraction, time.seconds);
    SetBar(m_smoothedFraction.value, NO_RATE);
}

void CProgressEntry::SetVertical(bool isVertical) {
    if (!CtlSetIfChanged(&m_isVertical, isVertical)) return;
    FrameShow(Child(CHILD_CAPTION), !m_isVertical);
    FrameRelayout(Id());
}

void CProgressEntry::OnMeasure(FrameMsgMeasure & measure) {
    const Coord2f limit = measure.limit;
    measure.size = m_isVertical ? Coord2f{THICKNESS, std::max(limit.y, MIN_LENGTH)}
                                : Coord2f{std::max(limit.x, MIN_LENGTH),
                                          THICKNESS + FrameCalcSize(Child(CHILD_CAPTION), {limit.x, 0}).y};
}

void CProgressEntry::OnSize(const FrameMsgSize & msg) {
    const Coord2f size = msg.size;
    const Coord2f captionSize =
        m_isVertical ? Coord2f{0, 0} : FrameCalcSize(Child(CHILD_CAPTION), {size.x, 0});
    FrameSetRect(Child(CHILD_BAR), {0, 0}, {size.x, std::max(1.0f, size.y - captionSize.y)});
    if (!m_isVertical) FrameSetRect(Child(CHILD_CAPTION), {0, size.y - captionSize.y}, captionSize);
}

// --- list

class CMissionProgress final : public UiCtlInstance {
    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = measure.limit; }
    void OnSize(const FrameMsgSize & msg) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnAdded(const ProgressAdded & added) { AddEntry(added.entry); }
    void OnRemoved(const ProgressRemoved & removed) {
        constexpr f32 FADE_SECONDS = 0.4f;
        if (const FrameId entry = Child(removed.entry))
            FrameFadeOpacity(entry, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    void AddEntry(u32 entry);

    bool m_isInLowerHalf = false, m_isInLeftHalf = false;  // relative to the screen's centre
};

void CMissionProgress::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<ProgressAdded>(&CMissionProgress::OnAdded);
    Listen<ProgressRemoved>(&CMissionProgress::OnRemoved);
    ProgressEntry progress;  // entries that already exist
    for (u32 entry = 0; entry < PROGRESS_ENTRIES; ++entry)
        if (MissionCliGetProgress(entry, &progress)) AddEntry(entry);
}

void CMissionProgress::AddEntry(u32 entry) {
    constexpr f32 FADE_SECONDS = 0.2f;
    if (!Child(entry)) {
        const FrameId frame =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, entry, UiCtlInstanceProc<CProgressEntry>, &entry);
        FrameSetOpacity(frame, 0);
    }
    FrameFadeOpacity(Child(entry), 0, 1, FADE_SECONDS);
}

void CMissionProgress::OnMoved(const FrameMsgMoved & moved) {
    const bool isLower = moved.position.y + moved.size.y / 2 < moved.parentSize.y / 2;
    const bool isLeft = moved.position.x + moved.size.x / 2 < moved.parentSize.x / 2;
    if (isLower == m_isInLowerHalf && isLeft == m_isInLeftHalf) return;
    m_isInLowerHalf = isLower;
    m_isInLeftHalf = isLeft;
    FrameInvalidateLayout(Id());
}

void CMissionProgress::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 3, VERTICAL_GAP = 2;
    const Coord2f size = msg.size;
    const bool isVertical = size.y > size.x;
    f32 offset = 0;
    for (const FrameId entry : FrameGetChildren(Id())) {
        CtlCall(entry, &CProgressEntry::SetVertical, isVertical);
        const Coord2f entrySize = FrameCalcSize(entry, isVertical ? Coord2f{0, size.y} : Coord2f{size.x, 0});
        const f32 x = isVertical ? offset : 0, y = isVertical ? 0 : offset;
        FrameSetRect(
            entry,
            {m_isInLeftHalf ? x : size.x - entrySize.x - x, m_isInLowerHalf ? y : size.y - entrySize.y - y},
            entrySize);
        offset += isVertical ? entrySize.x + VERTICAL_GAP : entrySize.y + GAP;
    }
}

}  // namespace

void HudMissionProgressProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionProgress>(msg); }
