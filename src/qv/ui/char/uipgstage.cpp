#include "qv/ui/char/uipgstage.h"
#include "base/archive/filepath.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/post/postproc.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avkeys.h"
#include "qv/ui/uiart.h"
#include <cmath>

static constexpr u32 AIR = 0xFF111523;  // the colour of what is far away
static constexpr f32 BLOOM = 0.5f;

// --- what stands there --------------------------------------------------------------------------------

static bool HasRichWater() {
    constexpr u32 CAN_BEND_LIGHT = 0x10000;
    return GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & CAN_BEND_LIGHT &&
           GrDeviceGetMetric(nullptr, GR_METRIC_SHADER_LEVEL) > 1;
}

void UiPregameStage::LoadThings() {
    const u32 files[THINGS] = {301007, 301016, 301026, HasRichWater() ? 300851u : 300852u,
                               164377, 301072, 229360, 301069};
    for (u32 i = 0; i < THINGS; ++i) m_things[i] = ModelLoad(FilePath(files[i]), {}, 0);
    TArray<Coord3f> places, directions;
    ModelGetAttachPoints(m_things[BACKDROP], AV_ATTACH_CHEST, &places, &directions);
    if (!places.IsEmpty()) {
        m_focus = places[0];
        m_facing = MathNormalizeCopy(directions[0]);
    }
    ModelSetPositionForward(m_things[PEDESTAL], m_focus, m_facing);
    camera.SetFocus(m_focus);
}

static constexpr Coord3f SUN = {0.5195122f, 0.8090923f, 0.2747301f};

void UiPregameStage::MakeLights() {
    constexpr f32 SUN_LIGHT = 0.8f;
    constexpr f32 FILL = 1.1f, FILL_BACK = 1, KEY = 1.24f;  // faces are to be seen, though it is evening
    constexpr u32 COOL = 0xFF464950;
    m_sun = GrLightCreate(GR_LIGHT_DIRECTIONAL, COOL, SUN_LIGHT);
    m_zone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    m_fill = GrLightCreateInZone(m_zone, GR_LIGHT_DIRECTIONAL, 0xFF5792B7, FILL);
    GrLightSetColorSecondary(m_fill, 0xFF8B552B, FILL_BACK);
    GrLightSetDirection(m_fill, {-0.263263f, -0.801802f, -0.177177f}, false);
    m_key = GrLightCreateInZone(m_zone, GR_LIGHT_DIRECTIONAL, COOL, KEY);
    GrLightSetDirection(m_key, SUN, false);
    GrLightSetDirection(m_sun, SUN, false);
    GrLightSetColorSecondary(m_sun, 0xFF634D34, 0.35f);
}

void UiPregameStage::Open(FrameId frame) {
    m_frame = frame;
    LoadThings();
    MakeLights();
    ModelViewSet({0, 0, 0}, {0, 1, 0});
    GrDeviceSetFog(nullptr, AIR, 1190, 13503);
    GrDeviceSetHaze(nullptr, 4999, 5000);
    PostProcReset();
}

void UiPregameStage::Close() {
    m_shown = nullptr;
    for (HandleOwner<HModel> & thing : m_things) thing.Close();
    m_sun.Close(), m_fill.Close(), m_key.Close(), m_zone.Close();
}

// --- who is shown -------------------------------------------------------------------------------------

void UiPregameStage::SetShown(const UiCharModelRef & figure) {
    m_shown = figure;
    PlaceSelection();
    Reframe();
}

void UiPregameStage::PlaceSelection() {
    constexpr Coord3f USUAL_HEAD = {0, 0, -60};
    Coord3f head = USUAL_HEAD, direction = {0, 1, 0};
    if (!m_shown) return;
    m_shown->GetAttachPoint(AV_ATTACH_HEAD, &head, &direction);
    ModelSetPositionForward(m_things[SELECTION], head, direction);
}

void UiPregameStage::SetView(UiPregameView view) {
    camera.SetView(view);
    Reframe();
}

void UiPregameStage::Reframe() {
    const UiHeightRange heights = m_shown ? m_shown->GetHeights() : UiHeightRange{};
    m_height = heights.now;
    camera.SetFrame(m_frame, heights);
}

void UiPregameStage::FitPedestal() {
    if (m_shown) ModelSetScale(m_things[PEDESTAL], m_shown->GetScale());
}

// --- time ---------------------------------------------------------------------------------------------

void UiPregameStage::Update(f32 seconds, u32 count, const UiCharModelRef * figures) {
    constexpr f32 GROWS = 1;
    if (m_shown && std::abs(m_shown->GetHeight() - m_height) > GROWS) {
        PlaceSelection();
        Reframe();
    }
    camera.Update(seconds);
    CpsUpdate(seconds);
    ModelTick(seconds);
    PostProcUpdate(seconds);
    for (u32 i = 0; i < count; ++i) {
        if (!figures[i]) continue;
        figures[i]->Update(seconds);
        const TArray<HGrModel> & models = figures[i]->Renderables();
        if (!models.IsEmpty()) GrModelSetLightZone(models.Count(), models.Data(), m_zone);
    }
}

static Coord3f WindAt(f64 time) {
    constexpr f32 STRENGTH = 5.6f;
    const Coord3f way = MathNormalizeCopy(
        {static_cast<f32>(std::sin(2.223 * time)), static_cast<f32>(std::sin(3.223 * time + 0.1243123)), 0});
    return {way.x * STRENGTH, way.y * STRENGTH, 0};
}

// --- the picture --------------------------------------------------------------------------------------

void UiPregameStage::Render(f32 seconds) {
    m_windTime += f64{seconds};
    ModelSetWind(WindAt(m_windTime));
    const UiPregameCamera::Place place = camera.Now();
    const Coord3f direction = MathNormalizeCopy(MathSub3(place.target, place.eye));
    SndSetListener(place.eye, direction);
    GrDeviceEndSubFrame(nullptr);

    if (const HGrTexture scene = PostProcGetTarget(POST_TARGET_SCENE); scene != m_scene) {
        m_scene = scene;
        if (scene) ModelSetBlitTexture(m_things[POOL], MODEL_BLIT_SCENE, scene);
    }
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL})
        GrTransformPush(transform);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    camera.Load(m_frame);
    ModelViewSet(place.eye, direction);

    for (const Thing thing : {BACKDROP, LANDSCAPE, FIRES, LAKE}) Add(thing, seconds);
    if (m_scene) ModelAnimate(m_things[POOL], seconds, &m_mirrors, 0);
    if (m_shown) {
        Add(PEDESTAL, seconds);
        Add(SELECTION, seconds);
        m_drawn.AddArray(m_shown->Renderables().Data(), m_shown->Renderables().Count());
    }
    GrModelsCaptureTransform(m_drawn.Count(), m_drawn.Data());
    if (!m_mirrors.IsEmpty()) GrModelsCaptureTransform(m_mirrors.Count(), m_mirrors.Data());

    // The sky goes along with the eye.
    const u32 near = m_drawn.Count();
    Add(SKY, seconds);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, place.eye.z},
                      {place.target.x - place.eye.x, place.target.y - place.eye.y, place.target.z},
                      UiPregameCamera::UP);
    if (m_drawn.Count() > near) GrModelsCaptureTransform(m_drawn.Count() - near, m_drawn.Data() + near);

    PostProcSetBloom(BLOOM, POST_BLOOM_SMOOTH);  // the options may have switched the effects off meanwhile
    PostProcRender(m_drawn.Count(), m_drawn.Data(), m_mirrors.Count(), m_mirrors.Data(), true, AIR);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL})
        GrTransformPop(transform);
    m_drawn.Clear();
    m_mirrors.Clear();
}
