// An invisible frame that receives game events for the camera: destroyed agents, shakes, effects on the character.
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

void ShakeWithFalloff(f32 magnitude, f32 seconds, f32 distance) {
    constexpr f32 FALLOFF_PER_UNIT = 0.0032f;
    const f32 attenuatedMagnitude = magnitude - FALLOFF_PER_UNIT * distance;
    if (attenuatedMagnitude > 0) CamShake(attenuatedMagnitude, seconds);
}

class CCamEvents final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<AgentViewDestroyed>(&CCamEvents::OnAgentViewDestroyed);
        Listen<MarkerFocused>(&CCamEvents::OnMarkerFocused);
        Listen<CameraQuery>(&CCamEvents::OnCameraQuery);
        Listen<CameraShake>(&CCamEvents::OnShake);
        Listen<CameraShakeSmooth>(&CCamEvents::OnShakeSmooth);
        Listen<CameraShakeAtAgent>(&CCamEvents::OnShakeAtAgent);
        Listen<CameraShakeAtPoint>(&CCamEvents::OnShakeAtPoint);
        Listen<BuffAdded>(&CCamEvents::OnBuffAdded);
        Listen<BuffRemoved>(&CCamEvents::OnBuffRemoved);
        Listen<ControlledPlayerChanged>(&CCamEvents::OnControlledPlayerChanged);
    }

    void OnAgentViewDestroyed(const AgentViewDestroyed & destroyed) { CamOnAgentDestroyed(destroyed.agent); }
    void OnMarkerFocused(const MarkerFocused & focused) { CamFollowMarker(focused.marker); }
    void OnCameraQuery(CameraQuery & query) {
        const CamView view = CamGetView();
        query.eye = view.eye;
        query.target = view.target;
        query.fov = view.fov;
    }

    void OnShake(const CameraShake & shake) { CamShake(shake.magnitude, shake.seconds); }
    void OnShakeSmooth(const CameraShakeSmooth & shake) {
        CamShakeSmooth(shake.magnitude, shake.period, shake.seconds);
    }
    void OnShakeAtAgent(const CameraShakeAtAgent & shake) {
        const u32 focusAgent = AvGetFocusAgent();
        if (!AvValidate(focusAgent) || !AvValidate(shake.agent)) return;
        const Coord3f offset = MathSub3(AvGetPosition(shake.agent), AvGetPosition(focusAgent));
        ShakeWithFalloff(shake.magnitude, shake.seconds, std::sqrt(MathDot3(offset, offset)));
    }
    void OnShakeAtPoint(const CameraShakeAtPoint & shake) {
        const u32 focusAgent = AvGetFocusAgent();
        if (!AvValidate(focusAgent)) return;
        const Coord3f focusPosition = AvGetPosition(focusAgent);
        ShakeWithFalloff(shake.magnitude, shake.seconds,
                         std::hypot(shake.point.x - focusPosition.x, shake.point.y - focusPosition.y));
    }

    void OnBuffAdded(const BuffAdded & added) {
        if (added.buff && added.agent == CharCliAgentGetControlled())
            CamAddEffect(added.buff->skill, added.buff->buffId);
    }
    void OnBuffRemoved(const BuffRemoved & removed) { CamRemoveEffect(removed.buffId); }
    void OnControlledPlayerChanged(const ControlledPlayerChanged & changed) {
        if (MissionCliIsObserver()) return;
        GmWalkSetPlayer(changed.player);
        GmWalkApplyHeldKeys(GM_ALL_BUT_BACKWARD);  // the player may have held them since the previous map
        CamClearEffects();
        for (const ActiveBuff & effect : CharCliAgentGetBuffs(CharCliAgentGetControlled()))
            CamAddEffect(effect.skill, effect.buffId);
    }
};

}  // namespace

void CamEventsProc(const FrameMsg & msg) { UiCtlInstanceProc<CCamEvents>(msg); }
