#include "engine/model/post/postproc.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>
#include <cmath>

GR_BUILTIN_MATERIAL(postbright);
GR_BUILTIN_MATERIAL(postblur);
GR_BUILTIN_MATERIAL(postshine);
GR_BUILTIN_MATERIAL(postfinal);

// --- Settings ----------------------------------------------------------------------------------------

static f32 Lerp(f32 a, f32 b, f32 weight) { return a + (b - a) * weight; }

struct PostColors {
    f32 tint = 0;
    f32 color[3] = {1, 1, 1};
    f32 saturation = 1;

    void Set(f32 newTint, u32 argb, f32 newSaturation) {
        tint = newTint;
        saturation = newSaturation;
        for (u32 i = 0; i < 3; ++i) color[i] = static_cast<f32>(argb >> (16 - 8 * i) & 0xFF) / 255;
    }
};

static PostColors Lerp(const PostColors & a, const PostColors & b, f32 weight) {
    PostColors out = {Lerp(a.tint, b.tint, weight), {}, Lerp(a.saturation, b.saturation, weight)};
    for (u32 i = 0; i < 3; ++i) out.color[i] = Lerp(a.color[i], b.color[i], weight);
    return out;
}

// Temporary effects on the player.
struct PostEffects {
    f32 weight = 0;  // weight of `colors` against those of the map
    PostColors colors;
    f32 persistence = 0;
    f32 previousFrameScale = 1;
    f32 swayAmplitude = 0;
    f32 swaySpeed = 0;
    f32 swayRatio = 0;
};

static PostEffects Lerp(const PostEffects & a, const PostEffects & b, f32 weight) {
    return {Lerp(a.weight, b.weight, weight),
            Lerp(a.colors, b.colors, weight),
            Lerp(a.persistence, b.persistence, weight),
            Lerp(a.previousFrameScale, b.previousFrameScale, weight),
            Lerp(a.swayAmplitude, b.swayAmplitude, weight),
            Lerp(a.swaySpeed, b.swaySpeed, weight),
            Lerp(a.swayRatio, b.swayRatio, weight)};
}

struct PostState {
    f32 bloom = 0;
    u32 bloomMode = POST_BLOOM_ADD;
    PostColors mapColors;
    PostEffects nextEffects;  // settings for the next PostProcEffectsBegin
    PostEffects startEffects;
    PostEffects targetEffects;
    f32 transitionSeconds = 0;  // time since the transition started
    f32 transitionDuration = 0;
    f32 swayCycles = 0;  // phase of the sway, from 0 to 1
    f32 secondsSinceFrame = 0;

    PostEffects GetCurrentEffects() const {
        return Lerp(startEffects, targetEffects,
                    transitionSeconds < transitionDuration ? transitionSeconds / transitionDuration : 1);
    }
    void StartTransition(const PostEffects & target, f32 seconds) {
        startEffects = GetCurrentEffects();
        if (!startEffects.weight) startEffects.colors = target.colors;  // no colours to start from
        targetEffects = target;
        transitionSeconds = 0;
        transitionDuration = seconds;
    }
};
static PostState s_state;

void PostProcReset() { s_state = {}; }

void PostProcUpdate(f32 seconds) {
    s_state.transitionSeconds += seconds;
    s_state.secondsSinceFrame += seconds;
    s_state.swayCycles =
        std::fmod(s_state.swayCycles + s_state.GetCurrentEffects().swaySpeed * seconds, 1.0f);
}

void PostProcSetBloom(f32 level, u32 mode) {
    s_state.bloom = std::clamp(level, 0.0f, 4.0f);
    s_state.bloomMode = mode;
}
void PostProcSetColorBase(f32 tint, u32 tintColor, f32 saturation) {
    s_state.mapColors.Set(tint, tintColor, saturation);
}
void PostProcSetColor(f32 tint, u32 tintColor, f32 saturation) {
    s_state.nextEffects.colors.Set(tint, tintColor, saturation);
}
void PostProcSetTone(f32 persistence, f32 previousFrameScale) {
    s_state.nextEffects.persistence = persistence;
    s_state.nextEffects.previousFrameScale = previousFrameScale;
}
void PostProcSetSway(f32 swayAmplitude, f32 swaySpeed, f32 swayRatio) {
    s_state.nextEffects.swayAmplitude = swayAmplitude;
    s_state.nextEffects.swaySpeed = swaySpeed;
    s_state.nextEffects.swayRatio = swayRatio;
}

// Starts the transition to the prepared effects, then resets them: the next event only sets those that it needs.
void PostProcEffectsBegin(f32 seconds) {
    s_state.nextEffects.weight = 1;
    s_state.StartTransition(std::exchange(s_state.nextEffects, {}), seconds);
}
void PostProcEffectsEnd(f32 seconds) {
    PostEffects noEffects;
    noEffects.colors = s_state.targetEffects.colors;
    noEffects.swaySpeed = s_state.targetEffects.swaySpeed;
    noEffects.swayRatio = s_state.targetEffects.swayRatio;
    s_state.StartTransition(noEffects, seconds);
}

// --- Passes ------------------------------------------------------------------------------------------

static constexpr u32 BLOOM_DOWNSCALE = 8;  // the bloom is calculated at this fraction of the image's size

class CPostChain {
public:
    CPostChain();
    ~CPostChain();
    CPostChain(const CPostChain &) = delete;

    HGrTexture Scene() const { return m_scene; }
    void ResizeTargets();  // resizes the targets to the size of the screen
    bool CopyScreen(HGrTexture texture) {
        GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
        return GrDeviceCopyBackBuffer(GR_DEFAULT_DEVICE, texture);
    }
    void Apply(const PostState & state);

private:
    HGrModel CreateQuad(const GrBuiltinMaterial & material, std::initializer_list<HGrTexture> textures);
    void DrawPass(HGrModel quad, HGrTexture target);
    void RenderBloom();
    void ApplyColors(const PostState & state);

    Coord2u m_dims = {};
    Coord2u m_bloomDims = {};  // size of m_brightAreas and m_bloom
    HGrTexture m_scene;
    HGrTexture m_previousFrame;  // the previous frame, if it remains visible
    HGrTexture m_brightAreas;    // bright areas of the scene
    HGrTexture m_bloom;          // blurred copy of m_brightAreas
    HGrModel m_brightQuad;
    HGrModel m_blurQuad;
    HGrModel m_bloomQuad;
    HGrModel m_finalQuad;
    bool m_hasPreviousFrame = false;
};

static CPostChain * s_chain;

enum PostConstant : u32 {
    CONSTANT_STEP,
    CONSTANT_HALF_TEXEL,
    CONSTANT_SWAY,
    CONSTANT_TINT,
    CONSTANT_PARAMS,
    CONSTANT_COUNT,
};

static void SetConstant(PostConstant constant, const GrFloat4 & value) {
    static constexpr const char * NAMES[CONSTANT_COUNT] = {"postStep", "postHalfTexel", "postSway",
                                                           "postTint", "postParams"};
    static u32 s_indexes[CONSTANT_COUNT];  // indices of the shader constants; 0 until registered
    u32 & index = s_indexes[constant];
    constexpr u32 REGISTER_COUNT = 1;
    if (!index) index = GrMaterialConstantRegister(NAMES[constant], REGISTER_COUNT);
    GrDeviceSetMaterialConstant(GR_DEFAULT_DEVICE, index, value);
}

static HGrTexture CreateTarget() { return GrTextureCreateRenderTarget({BLOOM_DOWNSCALE, BLOOM_DOWNSCALE}); }

CPostChain::CPostChain()
    : m_scene(CreateTarget()), m_previousFrame(CreateTarget()), m_brightAreas(CreateTarget()),
      m_bloom(CreateTarget()), m_brightQuad(CreateQuad(g_material_postbright, {m_scene})),
      m_blurQuad(CreateQuad(g_material_postblur, {m_brightAreas})),
      m_bloomQuad(CreateQuad(g_material_postshine, {m_bloom})),
      m_finalQuad(CreateQuad(g_material_postfinal, {m_scene, m_bloom, m_previousFrame})) {
    ResizeTargets();
}

CPostChain::~CPostChain() {
    for (HGrModel quad : {m_brightQuad, m_blurQuad, m_bloomQuad, m_finalQuad}) HandleCloseSafe(quad);
    for (HGrTexture texture : {m_scene, m_previousFrame, m_brightAreas, m_bloom}) HandleClose(texture);
}

// Creates a quad that covers the render target exactly, independent of the camera.
HGrModel CPostChain::CreateQuad(const GrBuiltinMaterial & source,
                                std::initializer_list<HGrTexture> textures) {
    const HGrMaterial material = GrMaterialCreateBuiltin(source, static_cast<u32>(textures.size()),
                                                         textures.begin(), GR_MATERIAL_NO_FOG);
    const HGrModel quad = GrBuildQuad({-GR_NEAR_DEPTH, -GR_NEAR_DEPTH, GR_NEAR_DEPTH, GR_NEAR_DEPTH},
                                      GR_NEAR_DEPTH, GR_BUILD_UV_COVER, material);
    HandleClose(material);
    const GrSceneScope scope;
    GrModelSetTransform(quad);
    GrModelCaptureTransform(quad);
    return quad;
}

void CPostChain::ResizeTargets() {
    const Coord2u dims = {std::max(1u, GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX)),
                          std::max(1u, GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY))};
    if (dims == m_dims) return;
    m_dims = dims;
    m_hasPreviousFrame = false;
    for (HGrTexture texture : {m_scene, m_previousFrame})
        GrTextureSetRenderTargetDims(texture, dims, GR_FORMAT_XRGB8888);
    m_bloomDims = {(dims.x + BLOOM_DOWNSCALE - 1) / BLOOM_DOWNSCALE,
                   (dims.y + BLOOM_DOWNSCALE - 1) / BLOOM_DOWNSCALE};
    for (HGrTexture texture : {m_brightAreas, m_bloom})
        GrTextureSetRenderTargetDims(texture, m_bloomDims, GR_FORMAT_XRGB8888);
}

static GrFloat4 GetTexelSize(const Coord2u & dims) {
    return {{1 / static_cast<f32>(dims.x), 1 / static_cast<f32>(dims.y)}};
}

void CPostChain::DrawPass(HGrModel quad, HGrTexture target) {
    const GrFloat4 texelSize = GetTexelSize(target ? m_bloomDims : m_dims);
    SetConstant(CONSTANT_HALF_TEXEL, {{texelSize.v[0] / 2, texelSize.v[1] / 2}});
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, target, !target);  // only the screen has a depth buffer
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, 1, &quad);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
}

void CPostChain::RenderBloom() {
    const GrFloat4 sceneTexel = GetTexelSize(m_dims);
    SetConstant(CONSTANT_STEP, {{sceneTexel.v[0] * 2, sceneTexel.v[1] * 2}});
    DrawPass(m_brightQuad, m_brightAreas);
    SetConstant(CONSTANT_STEP, GetTexelSize(m_bloomDims));
    DrawPass(m_blurQuad, m_bloom);
}

static bool ChangesColors(const PostState & state) {
    constexpr f32 MAX_MAP_SATURATION = 255 / 256.0f;  // the maximum that a map file can store
    const f32 saturation = state.mapColors.saturation;
    return state.mapColors.tint > 0 || saturation < MAX_MAP_SATURATION || saturation > 1 ||
           state.GetCurrentEffects().weight > 0;
}

void CPostChain::Apply(const PostState & state) {
    if (state.bloom > 0) RenderBloom();
    if (ChangesColors(state) || state.bloomMode != POST_BLOOM_ADD) return ApplyColors(state);
    SetConstant(CONSTANT_PARAMS, {{0, state.bloom}});
    DrawPass(m_bloomQuad, nullptr);  // adds the bloom to the screen
    m_hasPreviousFrame = false;
}

void CPostChain::ApplyColors(const PostState & state) {
    static constexpr f32 TWO_PI = 6.2831853f, NOMINAL_FRAME_RATE = 30, MAX_PERSISTENCE = 0.95f;
    // The persistence is defined for this frame rate. Adjust it, so that the image fades equally fast at any rate.
    const PostEffects effects = state.GetCurrentEffects();
    const f32 nominalPersistence = std::clamp(effects.persistence, 0.0f, MAX_PERSISTENCE);
    const f32 persistence = m_hasPreviousFrame && nominalPersistence > 0
                                ? std::pow(nominalPersistence, state.secondsSinceFrame * NOMINAL_FRAME_RATE)
                                : 0;
    const f32 angle = state.swayCycles * TWO_PI;
    SetConstant(CONSTANT_SWAY,
                {{effects.swayAmplitude * std::sin(angle),
                  effects.swayAmplitude * effects.swayRatio * std::sin(angle * 2) / 2,
                  1 - 2 * effects.swayAmplitude * std::max(1.0f, effects.swayRatio), persistence}});
    const PostColors colors = Lerp(state.mapColors, effects.colors, effects.weight);
    SetConstant(CONSTANT_TINT, {{colors.color[0], colors.color[1], colors.color[2], colors.tint}});
    SetConstant(CONSTANT_PARAMS,
                {{colors.saturation, state.bloom, state.bloomMode == POST_BLOOM_SMOOTH ? 1.0f : 0.0f,
                  1 / std::max(effects.previousFrameScale, 0.5f)}});
    DrawPass(m_finalQuad, nullptr);
    m_hasPreviousFrame = nominalPersistence > 0 && CopyScreen(m_previousFrame);
}

// --- Rendering ---------------------------------------------------------------------------------------

static bool ArePostEffectsSupported() {
    static constexpr u32 REQUIRED_CAPS = GR_CAP_RENDER_TARGETS | GR_CAP_ANY_TEXTURE_SIZE,
                         MIN_VIDEO_MEMORY = 32 << 20;
    return GrDeviceIsCreated() &&
           (GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & REQUIRED_CAPS) == REQUIRED_CAPS &&
           GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_VIDEO_MEMORY) >= MIN_VIDEO_MEMORY;
}

void PostProcEnable() {
    if (!s_chain && ArePostEffectsSupported()) s_chain = new CPostChain;
}
void PostProcDisable() {
    delete std::exchange(s_chain, nullptr);
    PostProcReset();
}
void PostProcessStart() { PostProcEnable(); }
void PostProcessStop() { PostProcDisable(); }
bool PostProcIsInitialized() { return s_chain; }

HGrTexture PostProcGetTarget(u32 target) {
    return s_chain && target == POST_TARGET_SCENE ? s_chain->Scene() : nullptr;
}

void PostProcRender(u32 count, const HGrModel * models, u32 secondCount, const HGrModel * secondModels,
                    PostBackground background, u32 clearColor) {
    // Also clears the stencil buffer: the GPU can then skip hidden pixels early.
    const u32 clearFlags =
        DDI_CLEAR_DEPTH | DDI_CLEAR_STENCIL | (background == POST_CLEAR ? u32{DDI_CLEAR_COLOR} : 0);
    GrDeviceClear(GR_DEFAULT_DEVICE, clearFlags, clearColor);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, count, models);
    if (s_chain) s_chain->ResizeTargets();
    if (secondCount) {  // their materials can use the image of the first models
        if (s_chain) s_chain->CopyScreen(s_chain->Scene());
        GrDeviceDrawModels(GR_DEFAULT_DEVICE, secondCount, secondModels);
    }
    const bool hasEffect = s_state.bloom > 0 || ChangesColors(s_state);
    if (s_chain && hasEffect && s_chain->CopyScreen(s_chain->Scene())) s_chain->Apply(s_state);
    s_state.secondsSinceFrame = 0;
}
