#include "engine/controls/view/ctl3dmodel.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlinstance.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/model.h"

namespace {

class Ctl3dModel : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void OnMessage(const FrameMsg & msg) {
        if (msg.id == FrameMsgRender::ID) Render(msg.Data<FrameMsgRender>().seconds);
    }

    void SetModel(const char16_t * filename) {
        m_model = filename ? ModelLoad(filename, {0, 0, 0}) : nullptr;
    }
    void SetEye(const Coord3f & eye) { m_eye = eye; }
    void SetTarget(const Coord3f & target) { m_target = target; }
    void SetLight(const Ctl3dLight & light);
    void Play(u32 animation, u32 flags) {
        if (VERIFY(m_model)) ModelSeqPlay(m_model, animation, flags);
    }
    f32 AnimationSeconds(u32 animation) const {
        u32 sequenceCount = 0, firstSequence = 0;
        const bool hasAnimation =
            m_model && ModelSeqGetRange(m_model, animation, &sequenceCount, &firstSequence) && sequenceCount;
        return hasAnimation ? ModelSeqGetInfo(m_model, firstSequence).seconds : 0;
    }

private:
    void Render(f32 seconds);

    Coord3f m_eye = {0, 0, 0};
    Coord3f m_target = {0, 0, 0};
    HandleOwner<HModel> m_model;
    HandleOwner<HGrLightZone> m_lightZone;  // so that only m_light lights the model
    HandleOwner<HGrLight> m_light;
    TArray<HGrModel> m_drawnModels;
};

}  // namespace

void Ctl3dModel::SetLight(const Ctl3dLight & light) {
    m_light.Close();
    m_lightZone.Close();
    if (!(light.intensity > 0) && !(light.ambientIntensity > 0)) return;
    m_lightZone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    m_light = GrLightCreateInZone(m_lightZone, GR_LIGHT_DIRECTIONAL, light.color, light.intensity);
    GrLightSetDirection(m_light, MathNormalizeCopy(light.direction), GR_WORLD_SPACE);
    GrLightSetColorSecondary(m_light, light.ambientColor, light.ambientIntensity);
    GrLightDisable(m_light);  // only enabled while the model is drawn
}

void Ctl3dModel::Render(f32 elapsedSeconds) {
    constexpr f32 FOV_RADIANS = 0.5235988f, FAR_PLANE = 1000;
    constexpr Coord3f UP = {0, 0, -1};
    // The view direction would be parallel to the up vector.
    const bool isLookingVertically = m_eye.x == m_target.x && m_eye.y == m_target.y;
    if (!m_model || !m_light || isLookingVertically) return;
    const GrSceneScope scope;
    GrTransformLookAt(GR_TRANSFORM_VIEW, m_eye, m_target, UP);
    FrameSetPerspective(Id(), FOV_RADIANS, FAR_PLANE, GR_PERSPECTIVE_DIAGONAL);
    ModelViewPush();
    ModelViewSet(m_eye, MathNormalizeCopy(MathSub3(m_target, m_eye)));
    m_drawnModels.Clear();
    ModelAnimate(m_model, elapsedSeconds, &m_drawnModels);
    GrModelsCaptureTransform(m_drawnModels.Count(), m_drawnModels.Data());
    GrModelSetLightZone(m_drawnModels.Count(), m_drawnModels.Data(), m_lightZone);

    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
    GrLightEnable(m_light);
    GrDevicePushFog(GR_DEFAULT_DEVICE);
    // neither fog nor haze
    GrDeviceSetFog(GR_DEFAULT_DEVICE, 0, 0, 0);
    GrDeviceSetHaze(GR_DEFAULT_DEVICE, 0, 0);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, m_drawnModels.Count(), m_drawnModels.Data());
    GrDevicePopFog(GR_DEFAULT_DEVICE);
    GrLightDisable(m_light);
    ModelViewPop();
}

void Ctl3dModelProc(const FrameMsg & msg) { CtlInstanceProc<Ctl3dModel>(msg); }

void Ctl3dModelSetModel(FrameId control, const char16_t * filename) {
    CtlCall(control, &Ctl3dModel::SetModel, filename);
}
void Ctl3dModelSetEye(FrameId control, const Coord3f & eye) { CtlCall(control, &Ctl3dModel::SetEye, eye); }
void Ctl3dModelSetTarget(FrameId control, const Coord3f & target) {
    CtlCall(control, &Ctl3dModel::SetTarget, target);
}
void Ctl3dModelSetLight(FrameId control, const Ctl3dLight & light) {
    CtlCall(control, &Ctl3dModel::SetLight, light);
}
void Ctl3dModelPlay(FrameId control, u32 animation, u32 flags) {
    CtlCall(control, &Ctl3dModel::Play, animation, flags);
}
f32 Ctl3dModelGetAnimationSeconds(FrameId control, u32 animation) {
    return CtlCall(control, &Ctl3dModel::AnimationSeconds, animation);
}
