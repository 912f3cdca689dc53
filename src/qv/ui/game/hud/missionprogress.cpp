// The bars of progress that a mission shows. The window's shape decides how they lie: in a wide one each lies below its
// caption, one above the other; in a tall one they stand side by side. They begin at the screen's nearest corner.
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
    void SetUpright(bool isUpright);

private:
    enum : u32 {
        CHILD_BAR,
        CHILD_CAPTION
    };
    static constexpr f32 THICK = 16, LEAST_LENGTH = 150;
    static constexpr u32 SMOOTH_MAP = 467;  // its fractions come in leaps

    void OnCreate(FrameParam param) override;
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {5, 5, 5, 5}; }
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & layout) override;
    void OnMoved(const FrameMsgMoved &) override { GmTipPlaceBeside(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) UiArtDraw(Id(), draw.outer, SKIN_TIP, FRAME_LAYER_BACKGROUND);
    }
    void OnTime(const FrameMsgTime & time) override;
    template <class Event>
    void OnChanged(const Event & event) {
        if (event.entry == m_entry) Refresh();
    }
    void Refresh();
    void ShowFraction(f32 fraction, f32 rate);

    u32 m_entry = 0;
    bool m_isUpright = false;
    MathSpring m_shown = {0.5f, 0, 0, 0};
};

void CProgressEntry::OnCreate(FrameParam param) {
    constexpr u32 MOST = 2048;
    if (!VERIFY(param.Is<u32>())) return;
    m_entry = *param.As<u32>();
    const FrameId bar = FrameCreate(Id(), 0, CHILD_BAR, UiCtlProgressMarkerProc);
    CtlProgressSetMax(bar, MOST);
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE, CHILD_CAPTION, CtlTextProc);
    Listen<ProgressChanged>(&CProgressEntry::OnChanged<ProgressChanged>);
    Listen<ProgressAdded>(&CProgressEntry::OnChanged<ProgressAdded>);  // while the previous one fades away
    if (MissionCliGetMapId() == SMOOTH_MAP) FrameSubscribe<FrameMsgTime>(Id());
    Refresh();
}

void CProgressEntry::Refresh() {
    ProgressEntry progress;
    if (!MissionCliGetProgress(m_entry, &progress)) return;  // it fades away
    CtlTextSetCodedText(Child(CHILD_CAPTION), progress.caption);
    UiTipSet(Id(), progress.tip);
    const FrameId bar = Child(CHILD_BAR);
    if (MissionCliGetMapId() == SMOOTH_MAP)
        ShowFraction(m_shown.value, 0);
    else
        ShowFraction(progress.fraction, progress.rate);
    UiCtlProgressMarkerSetRate(bar, progress.kind);
    UiCtlProgressMarkerSetFillColor(bar, progress.fillColor);
    UiCtlProgressMarkerSetBorderColor(bar, progress.borderColor);
}

void CProgressEntry::ShowFraction(f32 fraction, f32 rate) {
    const f32 most = static_cast<f32>(CtlProgressGetMax(Child(CHILD_BAR)));
    CtlProgressSetValue(Child(CHILD_BAR),
                        static_cast<u32>(std::lround(std::clamp(fraction, 0.0f, 1.0f) * most)));
    CtlProgressSetRate(Child(CHILD_BAR), rate * most);
}

void CProgressEntry::OnTime(const FrameMsgTime & time) {
    ProgressEntry progress;  // its fraction changes by its rate between two events
    if (MissionCliGetProgress(m_entry, &progress)) m_shown.target = progress.fraction;
    MathSmoothDamp(&m_shown, time.seconds);
    ShowFraction(m_shown.value, 0);
}

void CProgressEntry::SetUpright(bool isUpright) {
    if (!CtlSetIfChanged(&m_isUpright, isUpright)) return;
    FrameShow(Child(CHILD_CAPTION), !m_isUpright);
    FrameRelayout(Id());
}

void CProgressEntry::OnMeasure(FrameMsgMeasure & measure) {
    const Coord2f limit = measure.limit;
    measure.size = m_isUpright ? Coord2f{THICK, std::max(limit.y, LEAST_LENGTH)}
                               : Coord2f{std::max(limit.x, LEAST_LENGTH),
                                         THICK + FrameCalcSize(Child(CHILD_CAPTION), {limit.x, 0}).y};
}

void CProgressEntry::OnSize(const FrameMsgSize & layout) {
    const Coord2f size = layout.size;
    const Coord2f caption = m_isUpright ? Coord2f{0, 0} : FrameCalcSize(Child(CHILD_CAPTION), {size.x, 0});
    FrameSetRect(Child(CHILD_BAR), {0, 0}, {size.x, std::max(1.0f, size.y - caption.y)});
    if (!m_isUpright) FrameSetRect(Child(CHILD_CAPTION), {0, size.y - caption.y}, caption);
}

// --- The list

class CMissionProgress final : public UiCtlInstance {
    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = measure.limit; }
    void OnSize(const FrameMsgSize & layout) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnAdded(const ProgressAdded & added) { Add(added.entry); }
    void OnRemoved(const ProgressRemoved & removed) {
        constexpr f32 SECONDS = 0.4f;
        if (const FrameId entry = Child(removed.entry))
            FrameFadeOpacity(entry, 1, 0, SECONDS, FRAME_FADE_DESTROY);
    }
    void Add(u32 entry);

    bool m_isLower = false, m_isLeft = false;  // in the screen
};

void CMissionProgress::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<ProgressAdded>(&CMissionProgress::OnAdded);
    Listen<ProgressRemoved>(&CMissionProgress::OnRemoved);
    ProgressEntry progress;  // what came before the window
    for (u32 entry = 0; entry < PROGRESS_ENTRIES; ++entry)
        if (MissionCliGetProgress(entry, &progress)) Add(entry);
}

void CMissionProgress::Add(u32 entry) {
    constexpr f32 SECONDS = 0.2f;
    if (!Child(entry)) {
        const FrameId made =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, entry, UiCtlInstanceProc<CProgressEntry>, &entry);
        FrameSetOpacity(made, 0);
    }
    FrameFadeOpacity(Child(entry), 0, 1, SECONDS);
}

void CMissionProgress::OnMoved(const FrameMsgMoved & moved) {
    const bool isLower = moved.position.y + moved.size.y / 2 < moved.parentSize.y / 2;
    const bool isLeft = moved.position.x + moved.size.x / 2 < moved.parentSize.x / 2;
    if (isLower == m_isLower && isLeft == m_isLeft) return;
    m_isLower = isLower;
    m_isLeft = isLeft;
    FrameInvalidateLayout(Id());
}

void CMissionProgress::OnSize(const FrameMsgSize & layout) {
    constexpr f32 GAP = 3, GAP_UPRIGHT = 2;
    const Coord2f room = layout.size;
    const bool isUpright = room.y > room.x;
    f32 taken = 0;
    for (const FrameId entry : FrameGetChildren(Id())) {
        CtlCall(entry, &CProgressEntry::SetUpright, isUpright);
        const Coord2f size = FrameCalcSize(entry, isUpright ? Coord2f{0, room.y} : Coord2f{room.x, 0});
        const f32 x = isUpright ? taken : 0, y = isUpright ? 0 : taken;
        FrameSetRect(entry, {m_isLeft ? x : room.x - size.x - x, m_isLower ? y : room.y - size.y - y}, size);
        taken += isUpright ? size.x + GAP_UPRIGHT : size.y + GAP;
    }
}

}  // namespace

void HudMissionProgressProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionProgress>(msg); }
