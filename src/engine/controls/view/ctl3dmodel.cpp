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

struct Animation {
    u32 id;
    u32 flags;
};
struct Length {
    u32 id;
    f32 * seconds;
};

class Ctl3dModel;
using SetEye = CtlMsg<Ctl3dModel, 70, Coord3f>;
using SetLight = CtlMsg<Ctl3dModel, 71, Ctl3dLight>;
using SetModel = CtlMsg<Ctl3dModel, 73, const char16_t *>;
using Play = CtlMsg<Ctl3dModel, 74, Animation>;
using SetTarget = CtlMsg<Ctl3dModel, 75, Coord3f>;
using GetLength = CtlMsg<Ctl3dModel, 76, Length>;

class Ctl3dModel : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void OnMessage(const FrameMsg & msg);

private:
    void Set(const Ctl3dLight & light);
    void Render(f32 seconds);

    Coord3f m_eye = {0, 0, 0};
    Coord3f m_target = {0, 0, 0};
    HandleOwner<HModel> m_model;
    HandleOwner<HGrLightZone> m_zone;  // the model gets this light alone
    HandleOwner<HGrLight> m_light;
    TArray<HGrModel> m_drawn;
};

}  // namespace

void Ctl3dModel::Set(const Ctl3dLight & light) {
    m_light.Close();
    m_zone.Close();
    if (!(light.intensity > 0) && !(light.secondIntensity > 0)) return;
    m_zone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    m_light = GrLightCreateInZone(m_zone, GR_LIGHT_DIRECTIONAL, light.color, light.intensity);
    GrLightSetDirection(m_light, MathNormalizeCopy(light.direction), false);
    GrLightSetColorSecondary(m_light, light.secondColor, light.secondIntensity);
    GrLightDisable(m_light);
}

void Ctl3dModel::Render(f32 seconds) {
    constexpr f32 FOV = 0.5235988f, FAR = 1000;
    constexpr Coord3f UP = {0, 0, -1};
    const bool isBlind = m_eye.x == m_target.x && m_eye.y == m_target.y;  // it would look along the up vector
    if (!m_model || !m_light || isBlind) return;
    const GrSceneScope scope;
    GrTransformLookAt(GR_TRANSFORM_VIEW, m_eye, m_target, UP);
    FrameSetPerspective(Id(), FOV, FAR, GR_PERSPECTIVE_DIAGONAL);
    ModelViewPush();
    ModelViewSet(m_eye, MathNormalizeCopy(MathSub3(m_target, m_eye)));
    m_drawn.Clear();
    ModelAnimate(m_model, seconds, &m_drawn, 0);
    GrModelsCaptureTransform(m_drawn.Count(), m_drawn.Data());
    GrModelSetLightZone(m_drawn.Count(), m_drawn.Data(), m_zone);

    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
    GrLightEnable(m_light);
    GrDevicePushFog(nullptr);
    GrDeviceSetFog(nullptr, 0, 0, 0);
    GrDeviceSetHaze(nullptr, 0, 0);
    GrDeviceDrawModels(nullptr, m_drawn.Count(), m_drawn.Data(), 0);
    GrDevicePopFog(nullptr);
    GrLightDisable(m_light);
    ModelViewPop();
}

void Ctl3dModel::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgRender::ID: return Render(msg.Data<FrameMsgRender>().seconds);
    case SetEye::ID: m_eye = msg.Data<SetEye>().value; break;
    case SetLight::ID: return Set(msg.Data<SetLight>().value);
    case SetModel::ID: {
        const char16_t * filename = msg.Data<SetModel>().value;
        m_model = filename ? ModelLoad(filename, {0, 0, 0}, 0) : nullptr;
        break;
    }
    case Play::ID:
        if (VERIFY(m_model)) ModelSeqPlay(m_model, msg.Data<Play>().value.id, msg.Data<Play>().value.flags);
        break;
    case SetTarget::ID: m_target = msg.Data<SetTarget>().value; break;
    case GetLength::ID: {
        const Length & length = msg.Data<GetLength>().value;
        u32 count = 0, first = 0;
        if (m_model && ModelSeqGetRange(m_model, length.id, &count, &first) && count)
            *length.seconds = ModelSeqGetInfo(m_model, first).seconds;
        break;
    }
    }
}

void Ctl3dModelProc(const FrameMsg & msg) { CtlInstanceProc<Ctl3dModel>(msg); }

void Ctl3dModelSetModel(FrameId control, const char16_t * filename) {
    FrameSend(control, SetModel{filename});
}
void Ctl3dModelSetEye(FrameId control, const Coord3f & eye) { FrameSend(control, SetEye{eye}); }
void Ctl3dModelSetTarget(FrameId control, const Coord3f & target) { FrameSend(control, SetTarget{target}); }
void Ctl3dModelSetLight(FrameId control, const Ctl3dLight & light) { FrameSend(control, SetLight{light}); }
void Ctl3dModelPlay(FrameId control, u32 animation, u32 flags) {
    FrameSend(control, Play{{animation, flags}});
}
f32 Ctl3dModelGetSeconds(FrameId control, u32 animation) {
    f32 seconds = 0;
    FrameSend(control, GetLength{{animation, &seconds}});
    return seconds;
}
