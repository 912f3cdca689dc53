// What happens to the camera without the player: whom he follows goes, the ground shakes, an effect lies on him. A frame
// without a picture hears of it.
#include "base/rtl/rtlmath.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclibuff.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclistatus.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/uievents.h"
#include <cmath>

namespace {

void ShakeFrom(f32 magnitude, f32 seconds, f32 distance) {  // less from far away
    constexpr f32 LOST_A_UNIT = 0.0032f;
    const f32 felt = magnitude - LOST_A_UNIT * distance;
    if (felt > 0) CamShake(felt, seconds);
}

class CCamEvents final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<AgentViewDestroyed>(&CCamEvents::OnViewGone);
        Listen<MarkerFocused>(&CCamEvents::OnMarker);
        Listen<CameraAsk>(&CCamEvents::TellCamera);
        Listen<CameraShake>(&CCamEvents::OnShake);
        Listen<CameraShakeSmooth>(&CCamEvents::OnShakeSmooth);
        Listen<CameraShakeAtAgent>(&CCamEvents::OnShakeAtAgent);
        Listen<CameraShakeAtPoint>(&CCamEvents::OnShakeAtPoint);
        Listen<BuffAdded>(&CCamEvents::OnBuffAdded);
        Listen<BuffRemoved>(&CCamEvents::OnBuffRemoved);
        Listen<PlayerControlled>(&CCamEvents::OnControlled);
    }

    void OnViewGone(const AgentViewDestroyed & gone) { CamAgentGone(gone.agent); }
    void OnMarker(const MarkerFocused & focus) { CamFollowMarker(focus.marker); }
    void TellCamera(CameraAsk & ask) {
        const CamView view = CamGetView();
        ask.eye = view.eye;
        ask.target = view.target;
        ask.fov = view.fov;
    }

    void OnShake(const CameraShake & shake) { CamShake(shake.magnitude, shake.seconds); }
    void OnShakeSmooth(const CameraShakeSmooth & shake) {
        CamShakeSmooth(shake.magnitude, shake.period, shake.seconds);
    }
    void OnShakeAtAgent(const CameraShakeAtAgent & shake) {
        const u32 focus = AvGetFocusAgent();
        if (!AvValidate(focus) || !AvValidate(shake.agent)) return;
        const Coord3f d = MathSub3(AvGetPosition(shake.agent), AvGetPosition(focus));
        ShakeFrom(shake.magnitude, shake.seconds, std::sqrt(MathDot3(d, d)));
    }
    void OnShakeAtPoint(const CameraShakeAtPoint & shake) {
        const u32 focus = AvGetFocusAgent();
        if (!AvValidate(focus)) return;
        const Coord3f here = AvGetPosition(focus);
        ShakeFrom(shake.magnitude, shake.seconds, std::hypot(shake.point.x - here.x, shake.point.y - here.y));
    }

    void OnBuffAdded(const BuffAdded & added) {
        if (added.buff && added.agent == CharCliAgentGetControlled())
            CamAddEffect(added.buff->skill, added.buff->buff);
    }
    void OnBuffRemoved(const BuffRemoved & removed) { CamRemoveEffect(removed.buff); }
    void OnControlled(const PlayerControlled & controlled) {
        if (MissionCliIsObserver()) return;
        GmWalkSetPlayer(controlled.player);
        GmWalkTakeHeldKeys(true);  // he has come running
        CamClearEffects();
        for (const BuffTarget & buff : CharCliAgentGetBuffs(CharCliAgentGetControlled()))
            CamAddEffect(buff.skill, buff.buff);
    }
};

}  // namespace

void CamEventsProc(const FrameMsg & msg) { UiCtlInstanceProc<CCamEvents>(msg); }
