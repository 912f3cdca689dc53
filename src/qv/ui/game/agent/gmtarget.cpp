/*
 * Shows the status of the current target on a tinted background, with a button that clears the
 * target, but only while there is a manual target. Refresh reads the selection and updates all
 * children; OnCreate calls it once, and OnTargetChanged calls it for later changes. The button
 * only sets the target to 0 and leaves the children to the TargetChanged handler.
 */
#include "engine/agent/agent.h"
#include "engine/controls/ctlbtn.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/agent/agentart.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

// All buttons share one static art list, which is opened and closed with the class, so drawing
// relies on OnClassInit having run.
class CClearBtn final : public GmBareBtn {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {static_cast<f32>(AGENT_ART_CLEAR.CellDims().x),
                    static_cast<f32>(AGENT_ART_CLEAR.CellDims().y)};
        SkipBaseProc();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        // Pressed is tested first, so a pushed button under the mouse shows the pressed cell and
        // not the hovered one.
        const AgentClear cell = CtlBtnIsPushed(Id())       ? AGENT_CLEAR_PRESSED
                                : FrameHasMouseFocus(Id()) ? AGENT_CLEAR_HOVERED
                                                           : AGENT_CLEAR;
        if (draw.Has(FRAME_LAYER_IMAGE)) s_art.Draw(Id(), draw.clientRect, cell, FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_art{AGENT_ART_CLEAR};
};

class CTarget final : public UiCtlInstance {
    enum : u32 {
        CHILD_STATUS,
        CHILD_BACKGROUND,
        CHILD_CLEAR,
    };

    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 1, 0, 2}; }
    // Takes the full width and a fifth of it as height, cut to the height limit. A limit of 0 or
    // less counts as none: a width of 300 gives 60, or 40 if the limit is 40.
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 HEIGHT_PER_WIDTH = 0.2f;
        const f32 height = msg.limit.x * HEIGHT_PER_WIDTH;
        msg.size = {msg.limit.x, msg.limit.y > 0 ? std::min(height, msg.limit.y) : height};
    }
    void OnSize(const FrameMsgSize & msg) override;

    void Refresh();
    void OnTargetChanged(const TargetChanged & event) {  // ignores automatic changes of the target
        if (event.hasChanged || event.hasManualChanged) Refresh();
    }
    void ClearTarget() { AvSelectSetTarget(0); }
};

// The colour shows whether the agent can be fought.
u32 GetBackgroundTint(u32 target) {
    // The result is the name's colour with its alpha replaced by 0x80, about half opaque:
    // 0xFF00FF00 becomes 0x8000FF00. A return value of 0 means no tint.
    constexpr u32 ALPHA = 0x80000000, RGB_MASK = 0xFFFFFF;
    if (MissionCliGetMap() == MISSION_MAP_OUTPOST || AvGetType(target) != AV_TYPE_CHAR) return 0;
    if ((MissionCliGetMapFlags() & MISSION_TINTS_ONLY_FOES) && AvGetAllegiance(target) != CHAR_ENEMY)
        return 0;
    if (TeamTokenIsNonTeam(AgentGetTeamToken(target))) return 0;
    return (AvGetNameColor(target) & RGB_MASK) | ALPHA;
}

}  // namespace

void GmTargetProc(const FrameMsg & msg) { UiCtlInstanceProc<CTarget>(msg); }

void CTarget::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | GM_AGENT_STATUS_HEALTH, CHILD_STATUS, GmAgentStatusProc);
    const FrameId background = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_BACKGROUND, UiCtlTipProc);
    FrameIgnoreMouse(background);
    FrameSetDepth(background, FRAME_DEPTH_BELOW);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_CLEAR, UiCtlInstanceProc<CClearBtn>),
                  FRAME_DEPTH_ABOVE);
    HandleChild(CHILD_CLEAR, &CTarget::ClearTarget);
    Listen<TargetChanged>(&CTarget::OnTargetChanged);
    // Must come last, because it uses all three children.
    Refresh();
}

void CTarget::Refresh() {
    constexpr f32 FADE_START_OPACITY = 0.65f, FADE_SECONDS = 0.25f;
    const u32 target = AvSelectGetTarget();
    const bool isShown = target && AvSelectGetManualTarget();
    const FrameId status = Child(CHILD_STATUS);
    // Done even if the panel is about to be hidden, so the status does not keep the previous
    // agent; target may be 0 here.
    GmAgentStatusSetAgent(status, target);
    if (isShown) {
        // Has to be read before the FrameShow loop below. A panel that was already visible dips to
        // 0.65 and fades back within 0.25 seconds, which marks the change of target; one that was
        // hidden appears at full opacity at once.
        const bool wasShown = FrameIsShown(status);
        FrameFadeOpacity(status, wasShown ? FADE_START_OPACITY : 1, 1, wasShown ? FADE_SECONDS : 0,
                         FRAME_FADE_FROM_SOURCE);
        UiCtlSetTint(Child(CHILD_BACKGROUND), GetBackgroundTint(target));
    }
    for (const u32 child : {CHILD_STATUS, CHILD_BACKGROUND, CHILD_CLEAR}) FrameShow(Child(child), isShown);
    FrameInvalidateLayout(Id());
}

void CTarget::OnSize(const FrameMsgSize & msg) {
    constexpr f32 PADDING_X = 7, PADDING_Y = 9;
    GmDockLayout layout(msg);
    layout.AddSpace(PADDING_X, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
    layout.AddSpace(PADDING_Y, FRAME_MARGIN_TOP | FRAME_MARGIN_BOTTOM);
    // The order matters: the button takes its part on the right first, and the status fills what
    // remains. The background is not docked, since it was created with FRAME_STYLE_FILL_PARENT.
    layout.Add(Child(CHILD_CLEAR), GM_DOCK_RIGHT);
    layout.Add(Child(CHILD_STATUS), GM_DOCK_FILL);
}
