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

// --- What is asked for -------------------------------------------------------------------------------

static f32 Mix(f32 a, f32 b, f32 share) { return a + (b - a) * share; }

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

static PostColors Mix(const PostColors & a, const PostColors & b, f32 share) {
    PostColors out = {Mix(a.tint, b.tint, share), {}, Mix(a.saturation, b.saturation, share)};
    for (u32 i = 0; i < 3; ++i) out.color[i] = Mix(a.color[i], b.color[i], share);
    return out;
}

struct PostDaze {   // what happens to the player
    f32 share = 0;  // of its colours; the rest are the map's
    PostColors colors;
    f32 lingers = 0;
    f32 growth = 1;
    f32 sway = 0;
    f32 speed = 0;
    f32 ratio = 0;
};

static PostDaze Mix(const PostDaze & a, const PostDaze & b, f32 share) {
    return {Mix(a.share, b.share, share),   Mix(a.colors, b.colors, share), Mix(a.lingers, b.lingers, share),
            Mix(a.growth, b.growth, share), Mix(a.sway, b.sway, share),     Mix(a.speed, b.speed, share),
            Mix(a.ratio, b.ratio, share)};
}

struct PostState {
    f32 bloom = 0;
    u32 bloomMode = POST_BLOOM_ADD;
    PostColors map;
    PostDaze wanted;  // when the effects begin
    PostDaze from;
    PostDaze to;
    f32 passed = 0;  // of the way, in seconds
    f32 length = 0;
    f32 turns = 0;    // of the sway
    f32 elapsed = 0;  // since the last picture

    PostDaze Daze() const { return Mix(from, to, passed < length ? passed / length : 1); }
    void Go(const PostDaze & target, f32 seconds) {
        from = Daze();
        if (!from.share) from.colors = target.colors;  // it had none to come from
        to = target;
        passed = 0;
        length = seconds;
    }
};
static PostState s_state;

void PostProcReset() { s_state = {}; }

void PostProcUpdate(f32 seconds) {
    s_state.passed += seconds;
    s_state.elapsed += seconds;
    s_state.turns = std::fmod(s_state.turns + s_state.Daze().speed * seconds, 1.0f);
}

void PostProcSetBloom(f32 level, u32 mode) {
    s_state.bloom = std::clamp(level, 0.0f, 4.0f);
    s_state.bloomMode = mode;
}
void PostProcSetColorBase(f32 tint, u32 tintColor, f32 saturation) {
    s_state.map.Set(tint, tintColor, saturation);
}
void PostProcSetColor(f32 tint, u32 tintColor, f32 saturation) {
    s_state.wanted.colors.Set(tint, tintColor, saturation);
}
void PostProcSetTone(f32 amount, f32 growth) {
    s_state.wanted.lingers = amount;
    s_state.wanted.growth = growth;
}
void PostProcSetSway(f32 sway, f32 speed, f32 ratio) {
    s_state.wanted.sway = sway;
    s_state.wanted.speed = speed;
    s_state.wanted.ratio = ratio;
}

// What one event asked for is forgotten when it begins: the next one names what it wants itself.
void PostProcEffectsBegin(f32 seconds) {
    s_state.wanted.share = 1;
    s_state.Go(std::exchange(s_state.wanted, {}), seconds);
}
void PostProcEffectsEnd(f32 seconds) {
    PostDaze none;
    none.colors = s_state.to.colors;
    none.speed = s_state.to.speed;
    none.ratio = s_state.to.ratio;
    s_state.Go(none, seconds);
}

// --- The passes --------------------------------------------------------------------------------------

static constexpr u32 SHINE_SHARE = 8;  // of the picture's size, for what spreads

class CPostChain {
public:
    CPostChain();
    ~CPostChain();
    CPostChain(const CPostChain &) = delete;

    HGrTexture Scene() const { return m_scene; }
    void Fit();  // to the size of the screen
    bool Copy(HGrTexture texture) {
        GrDeviceEndSubFrame(nullptr);
        return GrDeviceCopyBackBuffer(nullptr, texture);
    }
    void Finish(const PostState & state);

private:
    HGrModel CreateQuad(const GrBuiltinMaterial & material, std::initializer_list<HGrTexture> textures);
    void Pass(HGrModel quad, HGrTexture target);
    void Spread();
    void Color(const PostState & state);

    Coord2u m_dims = {};
    Coord2u m_smallDims = {};  // of what spreads
    HGrTexture m_scene;
    HGrTexture m_previous;  // the last picture, while it lingers
    HGrTexture m_sharp;     // what shines
    HGrTexture m_shine;     // its light, spread
    HGrModel m_bright;
    HGrModel m_blur;
    HGrModel m_alone;
    HGrModel m_final;
    bool m_hasPrevious = false;
};

static CPostChain * s_chain;

enum PostConstant : u32 {
    CONSTANT_STEP,
    CONSTANT_HALF,
    CONSTANT_SWAY,
    CONSTANT_TINT,
    CONSTANT_LOOK,
    CONSTANTS,
};

static void SetConstant(PostConstant constant, const GrFloat4 & value) {
    static constexpr const char * NAMES[CONSTANTS] = {"postStep", "postHalf", "postSway", "postTint",
                                                      "postLook"};
    static u32 s_indexes[CONSTANTS];  // 0 has an owner of its own
    u32 & index = s_indexes[constant];
    if (!index) index = GrMaterialConstantRegister(NAMES[constant], 1);
    GrDeviceSetMaterialConstant(nullptr, index, value);
}

static HGrTexture CreateTarget() { return GrTextureCreateRenderTarget({SHINE_SHARE, SHINE_SHARE}, false); }

CPostChain::CPostChain()
    : m_scene(CreateTarget()), m_previous(CreateTarget()), m_sharp(CreateTarget()), m_shine(CreateTarget()),
      m_bright(CreateQuad(g_material_postbright, {m_scene})),
      m_blur(CreateQuad(g_material_postblur, {m_sharp})),
      m_alone(CreateQuad(g_material_postshine, {m_shine})),
      m_final(CreateQuad(g_material_postfinal, {m_scene, m_shine, m_previous})) {
    Fit();
}

CPostChain::~CPostChain() {
    for (HGrModel quad : {m_bright, m_blur, m_alone, m_final}) HandleCloseSafe(quad);
    for (HGrTexture texture : {m_scene, m_previous, m_sharp, m_shine}) HandleClose(texture);
}

// Covers the target exactly, whatever the camera does.
HGrModel CPostChain::CreateQuad(const GrBuiltinMaterial & source,
                                std::initializer_list<HGrTexture> textures) {
    const HGrMaterial material = GrMaterialCreateBuiltin(source, static_cast<u32>(textures.size()),
                                                         textures.begin(), GR_MATERIAL_NO_FOG);
    const HGrModel quad = GrBuildQuad({-GR_NEAR_DEPTH, -GR_NEAR_DEPTH, GR_NEAR_DEPTH, GR_NEAR_DEPTH},
                                      GR_NEAR_DEPTH, GR_BUILD_UV_COVER, material);
    HandleClose(material);
    const GrSceneScope scope;
    GrModelSetTransform(quad, 0);
    GrModelCaptureTransform(quad);
    return quad;
}

void CPostChain::Fit() {
    const Coord2u dims = {std::max(1u, GrDeviceGetMetric(nullptr, GR_METRIC_CX)),
                          std::max(1u, GrDeviceGetMetric(nullptr, GR_METRIC_CY))};
    if (dims == m_dims) return;
    m_dims = dims;
    m_hasPrevious = false;
    for (HGrTexture texture : {m_scene, m_previous})
        GrTextureSetRenderTargetDims(texture, dims, GR_FORMAT_XRGB8888);
    m_smallDims = {(dims.x + SHINE_SHARE - 1) / SHINE_SHARE, (dims.y + SHINE_SHARE - 1) / SHINE_SHARE};
    for (HGrTexture texture : {m_sharp, m_shine})
        GrTextureSetRenderTargetDims(texture, m_smallDims, GR_FORMAT_XRGB8888);
}

static GrFloat4 Texel(const Coord2u & dims) {
    return {{1 / static_cast<f32>(dims.x), 1 / static_cast<f32>(dims.y)}};
}

void CPostChain::Pass(HGrModel quad, HGrTexture target) {
    const GrFloat4 texel = Texel(target ? m_smallDims : m_dims);
    SetConstant(CONSTANT_HALF, {{texel.v[0] / 2, texel.v[1] / 2}});
    GrDeviceSetRenderTarget(nullptr, target, !target);
    GrDeviceDrawModels(nullptr, 1, &quad, 0);
    GrDeviceEndSubFrame(nullptr);
}

void CPostChain::Spread() {
    const GrFloat4 fine = Texel(m_dims);
    SetConstant(CONSTANT_STEP, {{fine.v[0] * 2, fine.v[1] * 2}});
    Pass(m_bright, m_sharp);
    SetConstant(CONSTANT_STEP, Texel(m_smallDims));
    Pass(m_blur, m_shine);
}

static bool ChangesColors(const PostState & state) {
    constexpr f32 FULL = 255 / 256.0f;  // the most that a map can say
    const f32 saturation = state.map.saturation;
    return state.map.tint > 0 || saturation < FULL || saturation > 1 || state.Daze().share > 0;
}

void CPostChain::Finish(const PostState & state) {
    if (state.bloom > 0) Spread();
    if (ChangesColors(state) || state.bloomMode != POST_BLOOM_ADD) return Color(state);
    SetConstant(CONSTANT_LOOK, {{0, state.bloom}});
    Pass(m_alone, nullptr);
    m_hasPrevious = false;
}

void CPostChain::Color(const PostState & state) {
    static constexpr f32 TURN = 6.2831853f, PICTURES_PER_SECOND = 30, MOST = 0.95f;
    // The share that lingers is meant for so many pictures a second; it fades as fast at any rate.
    const PostDaze daze = state.Daze();
    const f32 kept = std::clamp(daze.lingers, 0.0f, MOST);
    const f32 lingers = m_hasPrevious && kept > 0 ? std::pow(kept, state.elapsed * PICTURES_PER_SECOND) : 0;
    const f32 angle = state.turns * TURN;
    SetConstant(CONSTANT_SWAY,
                {{daze.sway * std::sin(angle), daze.sway * daze.ratio * std::sin(angle * 2) / 2,
                  1 - 2 * daze.sway * std::max(1.0f, daze.ratio), lingers}});
    const PostColors colors = Mix(state.map, daze.colors, daze.share);
    SetConstant(CONSTANT_TINT, {{colors.color[0], colors.color[1], colors.color[2], colors.tint}});
    SetConstant(CONSTANT_LOOK,
                {{colors.saturation, state.bloom, state.bloomMode == POST_BLOOM_SMOOTH ? 1.0f : 0.0f,
                  1 / std::max(daze.growth, 0.5f)}});
    Pass(m_final, nullptr);
    m_hasPrevious = kept > 0 && Copy(m_previous);
}

// --- The screen --------------------------------------------------------------------------------------

static bool IsAble() {
    static constexpr u32 RENDER_TARGETS = 0x80000, ANY_TEXTURE_SIZE = 0x4000;  // of GR_METRIC_CAPS
    static constexpr u32 NEEDED = RENDER_TARGETS | ANY_TEXTURE_SIZE, VIDEO_MEMORY = 32 << 20;
    return GrDeviceIsCreated() && (GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & NEEDED) == NEEDED &&
           GrDeviceGetMetric(nullptr, GR_METRIC_VIDEO_MEMORY) >= VIDEO_MEMORY;
}

void PostProcEnable() {
    if (!s_chain && IsAble()) s_chain = new CPostChain;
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
                    bool clear, u32 clearColor) {
    // The stencil, too: where it is known, no draw need test it, and the processor leaves hidden pixels early.
    const u32 cleared = DDI_CLEAR_DEPTH | DDI_CLEAR_STENCIL | (clear ? u32{DDI_CLEAR_COLOR} : 0);
    GrDeviceClear(nullptr, cleared, clearColor);
    GrDeviceDrawModels(nullptr, count, models, 0);
    if (s_chain) s_chain->Fit();
    if (secondCount) {
        if (s_chain) s_chain->Copy(s_chain->Scene());
        GrDeviceDrawModels(nullptr, secondCount, secondModels, 0);
    }
    const bool changesAnything = s_state.bloom > 0 || ChangesColors(s_state);
    if (s_chain && changesAnything && s_chain->Copy(s_chain->Scene())) s_chain->Finish(s_state);
    s_state.elapsed = 0;
}
