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

static constexpr u32 FOG_COLOR = 0xFF111523;
static constexpr f32 BLOOM = 0.5f;

// --- props and lights ---------------------------------------------------------------------------------

static bool CanRefractWater() {
    return GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & GR_CAP_PIXEL_SHADER_1_4 &&
           GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_SHADER_LEVEL) > 1;
}

void UiPregameStage::LoadProps() {
    constexpr u32 LAKE_FILE = 300852, REFRACTING_LAKE_FILE = 300851;
    // Indexed by prop.
    const u32 modelFiles[PROP_COUNT] = {
        301007, 301016, 301026, CanRefractWater() ? REFRACTING_LAKE_FILE : LAKE_FILE,
        164377, 301072, 229360, 301069};
    for (u32 i = 0; i < PROP_COUNT; ++i) m_props[i] = ModelLoad(FilePath(modelFiles[i]), {});
    TArray<Coord3f> positions, directions;
    ModelGetAttachPoints(m_props[PROP_BACKDROP], AV_ATTACH_CHEST, &positions, &directions);
    if (!positions.IsEmpty()) {
        m_focusPoint = positions[0];
        m_facing = MathNormalizeCopy(directions[0]);
    }
    ModelSetPositionForward(m_props[PROP_PEDESTAL], m_focusPoint, m_facing);
    camera.SetFocus(m_focusPoint);
}

static constexpr Coord3f SUN_DIRECTION = {0.5195122f, 0.8090923f, 0.2747301f};

void UiPregameStage::CreateLights() {
    constexpr f32 SUN_INTENSITY = 0.8f, SUN_BACK_INTENSITY = 0.35f;
    // Brighter than the evening scene, so that faces are visible
    constexpr f32 FILL_INTENSITY = 1.1f, FILL_BACK_INTENSITY = 1, KEY_INTENSITY = 1.24f;
    constexpr u32 SUN_COLOR = 0xFF464950, SUN_BACK_COLOR = 0xFF634D34, FILL_COLOR = 0xFF5792B7,
                  FILL_BACK_COLOR = 0xFF8B552B;
    m_sun = GrLightCreate(GR_LIGHT_DIRECTIONAL, SUN_COLOR, SUN_INTENSITY);
    m_charLightZone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    m_fillLight = GrLightCreateInZone(m_charLightZone, GR_LIGHT_DIRECTIONAL, FILL_COLOR, FILL_INTENSITY);
    GrLightSetColorSecondary(m_fillLight, FILL_BACK_COLOR, FILL_BACK_INTENSITY);
    GrLightSetDirection(m_fillLight, {-0.263263f, -0.801802f, -0.177177f}, GR_WORLD_SPACE);
    m_keyLight = GrLightCreateInZone(m_charLightZone, GR_LIGHT_DIRECTIONAL, SUN_COLOR, KEY_INTENSITY);
    GrLightSetDirection(m_keyLight, SUN_DIRECTION, GR_WORLD_SPACE);
    GrLightSetDirection(m_sun, SUN_DIRECTION, GR_WORLD_SPACE);
    GrLightSetColorSecondary(m_sun, SUN_BACK_COLOR, SUN_BACK_INTENSITY);
}

void UiPregameStage::Open(FrameId frame) {
    constexpr f32 FOG_START = 1190, FOG_END = 13503, HAZE_START = 4999, HAZE_END = 5000;
    m_frame = frame;
    LoadProps();
    CreateLights();
    ModelViewSet({0, 0, 0}, {0, 1, 0});
    GrDeviceSetFog(GR_DEFAULT_DEVICE, FOG_COLOR, FOG_START, FOG_END);
    GrDeviceSetHaze(GR_DEFAULT_DEVICE, HAZE_START, HAZE_END);
    PostProcReset();
}

void UiPregameStage::Close() {
    m_charModel = nullptr;
    for (HandleOwner<HModel> & prop : m_props) prop.Close();
    m_sun.Close(), m_fillLight.Close(), m_keyLight.Close(), m_charLightZone.Close();
}

// --- character ----------------------------------------------------------------------------------------

void UiPregameStage::SetCharModel(const UiCharModelRef & charModel) {
    m_charModel = charModel;
    PlaceSelectionEffect();
    AdjustCamera();
}

void UiPregameStage::PlaceSelectionEffect() {
    constexpr Coord3f DEFAULT_HEAD_POSITION = {0, 0, -60};
    Coord3f headPosition = DEFAULT_HEAD_POSITION, direction = {0, 1, 0};
    if (!m_charModel) return;
    m_charModel->GetAttachPoint(AV_ATTACH_HEAD, &headPosition, &direction);
    ModelSetPositionForward(m_props[PROP_SELECTION_EFFECT], headPosition, direction);
}

void UiPregameStage::SetView(UiPregameView view) {
    camera.SetView(view);
    AdjustCamera();
}

void UiPregameStage::AdjustCamera() {
    const UiHeightRange heights = m_charModel ? m_charModel->GetHeights() : UiHeightRange{};
    m_charHeight = heights.current;
    camera.FitCharacter(m_frame, heights);
}

void UiPregameStage::ScalePedestal() {
    if (m_charModel) ModelSetScale(m_props[PROP_PEDESTAL], m_charModel->GetScale());
}

// --- update -------------------------------------------------------------------------------------------

void UiPregameStage::Update(f32 seconds, u32 count, const UiCharModelRef * charModels) {
    constexpr f32 MIN_HEIGHT_CHANGE = 1;
    if (m_charModel && std::abs(m_charModel->GetHeight() - m_charHeight) > MIN_HEIGHT_CHANGE) {
        PlaceSelectionEffect();
        AdjustCamera();
    }
    camera.Update(seconds);
    CpsUpdate(seconds);
    ModelTick(seconds);
    PostProcUpdate(seconds);
    for (u32 i = 0; i < count; ++i) {
        if (!charModels[i]) continue;
        charModels[i]->Update(seconds);
        const TArray<HGrModel> & models = charModels[i]->Renderables();
        if (!models.IsEmpty()) GrModelSetLightZone(models.Count(), models.Data(), m_charLightZone);
    }
}

static Coord3f CalcWind(f64 seconds) {
    constexpr f32 STRENGTH = 5.6f;
    constexpr f64 RADIANS_PER_SECOND_X = 2.223, RADIANS_PER_SECOND_Y = 3.223, PHASE_Y = 0.1243123;
    const Coord3f direction =
        MathNormalizeCopy({static_cast<f32>(std::sin(RADIANS_PER_SECOND_X * seconds)),
                           static_cast<f32>(std::sin(RADIANS_PER_SECOND_Y * seconds + PHASE_Y)), 0});
    return {direction.x * STRENGTH, direction.y * STRENGTH, 0};
}

// --- rendering ----------------------------------------------------------------------------------------

void UiPregameStage::Render(f32 seconds) {
    m_windSeconds += f64{seconds};
    ModelSetWind(CalcWind(m_windSeconds));
    const auto [eye, target] = camera.GetPose();
    const Coord3f direction = MathNormalizeCopy(MathSub3(target, eye));
    SndSetListener(eye, direction);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);

    if (const HGrTexture scene = PostProcGetTarget(POST_TARGET_SCENE); scene != m_sceneTexture) {
        m_sceneTexture = scene;
        if (scene) ModelSetBlitTexture(m_props[PROP_POOL], MODEL_BLIT_SCENE, scene);
    }
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL})
        GrTransformPush(transform);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    camera.LoadTransforms(m_frame);
    ModelViewSet(eye, direction);

    for (const Prop prop : {PROP_BACKDROP, PROP_LANDSCAPE, PROP_FIRES, PROP_LAKE}) AddToFrame(prop, seconds);
    if (m_sceneTexture) ModelAnimate(m_props[PROP_POOL], seconds, &m_mirrors);
    if (m_charModel) {
        AddToFrame(PROP_PEDESTAL, seconds);
        AddToFrame(PROP_SELECTION_EFFECT, seconds);
        m_models.AddArray(m_charModel->Renderables().Data(), m_charModel->Renderables().Count());
    }
    GrModelsCaptureTransform(m_models.Count(), m_models.Data());
    if (!m_mirrors.IsEmpty()) GrModelsCaptureTransform(m_mirrors.Count(), m_mirrors.Data());

    // The sky moves with the camera.
    const u32 countWithoutSky = m_models.Count();
    AddToFrame(PROP_SKY, seconds);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, eye.z}, {target.x - eye.x, target.y - eye.y, target.z},
                      UiPregameCamera::UP);
    if (m_models.Count() > countWithoutSky)
        GrModelsCaptureTransform(m_models.Count() - countWithoutSky, m_models.Data() + countWithoutSky);

    // Set in every frame, because the options may have restarted the post-processing.
    PostProcSetBloom(BLOOM, POST_BLOOM_SMOOTH);
    PostProcRender(m_models.Count(), m_models.Data(), m_mirrors.Count(), m_mirrors.Data(), POST_CLEAR,
                   FOG_COLOR);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL})
        GrTransformPop(transform);
    m_models.Clear();
    m_mirrors.Clear();
}
