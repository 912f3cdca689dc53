#include "qv/agentview/fx/avshadow.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include <algorithm>
#include <cmath>
#include <utility>

constexpr u32 OVERLAY_FLAGS = MAP_OVERLAY_TINTED | MAP_OVERLAY_DARKENS;
constexpr u32 NO_TEXTURE = ~0u;
constexpr f32 WIDEST = 150, HIGHEST = 200;  // larger models stay blobs

class CShadow final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("shdw");

    CShadow(HModel model, const Coord3f & position, bool isFocus);
    ~CShadow() override;

    bool Update(HModel model, const Coord3f & position, u32 plane, f32 seconds, f32 animationSeconds,
                f32 cameraDistance, f32 opacity);
    void Fade(f32 perSecond) { m_fade = perSecond < 0 ? 0 : 1, m_fadeRate = perSecond; }
    bool IsFading() const { return m_fadeRate != 0; }
    bool IsDestroyed() const { return isLeaving && m_fade == 0; }

    u32 Texture() const { return m_texture; }
    void SetTexture(u32 texture);
    void GiveBack();

    f32 rank = 0;            // by its distance
    bool isTrading = false;  // it waits until it has faded, to change its texture
    bool isLeaving = false;  // it fades, and stays away

private:
    void MakeBlob(HModel model);
    void Fit();
    void Shine(f32 visible);
    void DrawBody(HModel model, const Coord3f & position, f32 seconds);

    HMapOverlay m_overlay = nullptr;
    u32 m_texture = NO_TEXTURE;
    f32 m_fade = 1;
    f32 m_fadeRate = 0;  // a second; above 0 it vanishes
    bool m_isFocus;
    bool m_isStale = true;  // its overlay has the size of what it was before
    Coord3f m_position;

    // What the sun sees, with some room: it grows at once, and shrinks when it was quiet for long.
    struct Size {
        f32 radius = 0;
        f32 height = 0;
    };
    Size m_size;
    Size m_most;
    u32 m_quietFrames = 0;

    friend void AvShadowUpdateProximity(const Coord3f & focus);
};

// --- What all share -----------------------------------------------------------------------------------

static struct {
    u32 detail = 3;
    bool isOn = false;
    HGrTexture blob = nullptr;
    f32 sunCos = 0;
    f32 sunSin = 1;
    TArray<HGrTexture> textures;
    TArray<u32> free;
    TArray<CShadow *> shadows;  // of all models that are small enough
    TArray<HGrModel> body;
} s_pool;

static void MakePool() {
    static constexpr u32 COUNTS[AV_SHADOW_DETAILS] = {0, 0, 1, 9, 32};
    constexpr u32 RENDER_TARGETS = 0x80000;  // of GR_METRIC_CAPS
    constexpr u32 SIDE = 256;                // fine enough to need no smoothing
    const u32 count = COUNTS[s_pool.detail];
    if (!count || !GrDeviceIsCreated() || !(GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & RENDER_TARGETS))
        return;
    for (u32 i = 0; i < count; ++i) {
        s_pool.textures.Add(GrTextureCreateRenderTarget({SIDE, SIDE}, false));
        s_pool.free.Insert(0, i);
    }
    GrDevicePreloadTextures(nullptr, count, s_pool.textures.Data());
}

static void FreePool() {
    for (CShadow * shadow : s_pool.shadows) {
        shadow->GiveBack();
        if (std::exchange(shadow->isTrading, false)) shadow->Fade(0);
    }
    for (const HGrTexture texture : s_pool.textures) HandleClose(texture);
    s_pool.textures.SetAlloc(0);
    s_pool.free.SetAlloc(0);
}

void AvShadowInit() {
    constexpr f32 LOWEST = 0.69813174f, HIGHEST_SUN = 1.4835298f;  // else shadows have no end, or no length
    constexpr u32 FILE_BLOB = 9087;
    const f32 angle = std::clamp(MapGetEnvLight(MAP_LIGHT_GLOBAL).sunAngle, LOWEST, HIGHEST_SUN);
    const FilePath path(FILE_BLOB);
    s_pool.sunCos = std::cos(angle);
    s_pool.sunSin = std::sin(angle);
    s_pool.blob = GrTextureCreateFromFile(path, GR_TEXTURE_NO_MIPS);
    s_pool.isOn = true;
    MakePool();
}

void AvShadowShutdown() {
    FreePool();
    HandleCloseSafe(std::exchange(s_pool.blob, nullptr));
    s_pool.body.SetAlloc(0);
    s_pool.isOn = false;
}

// By the player's wish: a scene lowers the detail for a while, not how far one sees shadows.
f32 AvShadowMaxDistance() { return AvPrefGet(AV_PREF_SHADOWS) == AV_SHADOW_DETAILS - 1 ? 2500 : 1500; }

u32 AvShadowGetDetail() { return s_pool.detail; }
void AvShadowSetDetail(u32 detail) {
    if (!VERIFY(detail < AV_SHADOW_DETAILS) || detail == s_pool.detail) return;
    if (s_pool.isOn) FreePool();
    s_pool.detail = detail;
    if (s_pool.isOn) MakePool();
}

// --- One shadow ---------------------------------------------------------------------------------------

CShadow::CShadow(HModel model, const Coord3f & position, bool isFocus)
    : m_isFocus(isFocus), m_position(position) {
    const ModelCylinder outline = ModelGetAxisBounds(model, 0);
    const f32 scale = ModelGetScale(model);
    const bool isSmall = scale * outline.radius < WIDEST && scale * (outline.top - outline.bottom) < HIGHEST;
    if (!isSmall) return;
    s_pool.shadows.Add(this);
    if (!s_pool.free.IsEmpty()) m_texture = s_pool.free.Pop();
}

CShadow::~CShadow() {
    GiveBack();
    for (u32 i = 0; i < s_pool.shadows.Count(); ++i)
        if (s_pool.shadows[i] == this) {
            s_pool.shadows.Delete(i);
            break;
        }
    HandleCloseSafe(m_overlay);
}

void CShadow::GiveBack() {
    if (m_texture == NO_TEXTURE) return;
    s_pool.free.Add(std::exchange(m_texture, NO_TEXTURE));
    m_isStale = true;
    if (m_overlay) MapOverlaySetLayerTexture(m_overlay, 0, s_pool.blob);
}

void CShadow::SetTexture(u32 texture) {
    m_texture = texture;
    m_isStale = true;
    if (m_overlay) MapOverlaySetLayerTexture(m_overlay, 0, s_pool.textures[texture]);
}

void CShadow::MakeBlob(HModel model) {
    constexpr f32 SHARE = 0.75f;
    const f32 radius = std::min(ModelGetScale(model) * ModelGetAxisBounds(model, 1).radius * SHARE, WIDEST);
    if (m_overlay)
        MapOverlaySetRadius(m_overlay, radius);
    else
        m_overlay = MapOverlayCreate(radius, 1, &s_pool.blob, &OVERLAY_FLAGS);
}

void CShadow::Fit() {
    constexpr f32 ROOM = 10;
    constexpr u32 LONG_QUIET = 500;
    const GrModelsExtent extent =
        GrModelsGetExtent(s_pool.body.Count(), s_pool.body.Data(), {m_position.x, m_position.y});
    const Size now = {std::clamp(extent.radius, 0.0f, WIDEST),
                      std::clamp(m_position.z - extent.zMin, 0.0f, HIGHEST)};
    const Size before = m_size;
    if (m_isStale) m_size = {};
    if (now.radius > m_size.radius) m_size.radius = now.radius + ROOM;
    if (now.height > m_size.height) m_size.height = now.height + ROOM;
    m_most = {std::max(m_most.radius, now.radius), std::max(m_most.height, now.height)};
    const bool isSame = m_size.radius == before.radius && m_size.height == before.height;
    if (isSame && !m_isStale) {
        if (++m_quietFrames <= LONG_QUIET) return;
        m_size = m_most;
    }
    m_isStale = false;
    m_quietFrames = 0;
    m_most = {};
    const f32 far = m_size.height * s_pool.sunCos / s_pool.sunSin;
    const Rect2f rect = {-m_size.radius, -m_size.radius, m_size.radius + far, m_size.radius};
    if (m_overlay)
        MapOverlaySetRect(m_overlay, rect);
    else if (m_size.radius > 0)
        m_overlay = MapOverlayCreateRect(rect, 1, &s_pool.textures[m_texture], &OVERLAY_FLAGS);
}

// The stronger the sun, the darker the shadow; it takes the colour of the light that is left.
void CShadow::Shine(f32 visible) {
    constexpr f32 LIGHTEST = 0.75f;
    const MapEnvLight light = MapGetEnvLight(MAP_LIGHT_LOCAL);
    const auto channel = [](u32 color, u32 shift) { return static_cast<f32>(color >> shift & 0xFF); };
    const f32 sun = 0.212671f * channel(light.sunColor, 16) + 0.71516f * channel(light.sunColor, 8) +
                    0.072169f * channel(light.sunColor, 0);
    const f32 left = std::clamp(1 - sun * light.sunIntensity / 255 + light.ambientIntensity, 0.0f, LIGHTEST);
    u32 color = 0xFF;
    for (const u32 shift : {16u, 8u, 0u})
        color = color << 8 |
                std::min(static_cast<u32>((255 - left * channel(light.ambientColor, shift)) * visible + 0.5f),
                         255u);
    MapOverlaySetColor(m_overlay, color);
}

void CShadow::DrawBody(HModel model, const Coord3f & position, f32 seconds) {
    constexpr f32 FAR = 25000, BORDER = 0.01015625f;  // clear, so that nothing smears beyond the texture
    constexpr Rect2f INSET = {BORDER, BORDER, 1 - BORDER, 1 - BORDER};
    constexpr u32 WHITE = 0xFFFFFFFF;
    s_pool.body.Clear();
    ModelAnimate(model, seconds, &s_pool.body, MODEL_ANIMATE_SECOND_VIEW | MODEL_ANIMATE_SOLID_ONLY);
    Fit();
    if (!m_overlay) return;

    const f32 middle = m_size.height * 0.5f;
    const f32 side = m_size.radius * s_pool.sunSin + middle * s_pool.sunCos;
    const Coord3f target = {position.x, position.y, position.z - middle};
    const Coord3f sun = Coord3f{s_pool.sunCos, 0, s_pool.sunSin} * (FAR / 2);
    GrTransformPush(GR_TRANSFORM_CAMERA);
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {-side, -m_size.radius, side, m_size.radius}, FAR);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, target - sun, target, {0, 1, 0});
    GrModelsCaptureTransform(s_pool.body.Count(), s_pool.body.Data());
    GrTransformPop(GR_TRANSFORM_VIEW);
    GrTransformPop(GR_TRANSFORM_CAMERA);

    GrDeviceEndSubFrame(nullptr);
    GrDevicePushFog(nullptr);
    GrDeviceSetFog(nullptr, WHITE, GR_NEAR_DEPTH, 1 + GR_NEAR_DEPTH);  // what is drawn is white all over
    GrDeviceSetRenderTarget(nullptr, s_pool.textures[m_texture], false);
    GrDeviceClear(nullptr, DDI_CLEAR_COLOR, 0);
    GrDeviceSetViewport(nullptr, INSET);
    GrDeviceDrawModels(nullptr, s_pool.body.Count(), s_pool.body.Data(), 0);
    GrDeviceEndSubFrame(nullptr);
    GrDeviceSetViewport(nullptr, {0, 0, 1, 1});
    GrDeviceSetRenderTarget(nullptr, nullptr, true);
    GrDevicePopFog(nullptr);
}

bool CShadow::Update(HModel model, const Coord3f & position, u32 plane, f32 seconds, f32 animationSeconds,
                     f32 cameraDistance, f32 opacity) {
    constexpr f32 NEAR = 1000;
    const f32 far = AvShadowMaxDistance();
    m_position = position;
    f32 visible = cameraDistance > NEAR ? std::max((far - cameraDistance) / (far - NEAR), 0.0f) : 1;
    m_fade = std::clamp(m_fade - m_fadeRate * seconds, 0.0f, 1.0f);
    if (m_fadeRate > 0 ? m_fade == 0 : m_fade == 1) m_fadeRate = 0;
    visible = std::min({visible, m_fade, opacity});
    if (visible == 0) model = nullptr;
    const bool hasBody = model && m_texture != NO_TEXTURE;
    if (hasBody)
        DrawBody(model, position, animationSeconds);
    else if (model && std::exchange(m_isStale, false))
        MakeBlob(model);
    if (!m_overlay) return hasBody;
    Shine(visible);
    MapOverlaySetPosition(m_overlay, {position.x, position.y, plane}, {0, 1});
    return hasBody;
}

// --- Who has a texture --------------------------------------------------------------------------------

void AvShadowUpdateProximity(const Coord3f & focus) {
    constexpr f32 FADE_RATE = 4;
    if (s_pool.textures.IsEmpty()) return;
    for (CShadow * shadow : s_pool.shadows)
        if (shadow->isTrading) return;
    for (CShadow * shadow : s_pool.shadows) {
        const f32 x = shadow->m_position.x - focus.x, y = shadow->m_position.y - focus.y;
        shadow->rank = shadow->m_isFocus ? -1 : x * x + y * y;
    }
    std::sort(s_pool.shadows.begin(), s_pool.shadows.end(),
              [](const CShadow * a, const CShadow * b) { return a->rank < b->rank; });
    // After another level was chosen: a picture that is saved with the best one is the first with it.
    const bool areAllFree = s_pool.free.Count() == s_pool.textures.Count();
    u32 count = 0;
    for (CShadow * shadow : s_pool.shadows) {
        if (shadow->IsDestroyed()) shadow->GiveBack();
        if (shadow->isLeaving) continue;
        const bool isNear = count++ < s_pool.textures.Count();
        if (isNear == (shadow->Texture() != NO_TEXTURE)) continue;
        if (areAllFree) {
            shadow->SetTexture(s_pool.free.Pop());
            continue;
        }
        shadow->isTrading = true;
        shadow->Fade(FADE_RATE);
    }
}

// All of them together, when the last one has faded: the far ones give, then the near ones take.
void AvShadowUpdate() {
    constexpr f32 FADE_RATE = 4;
    bool isAny = false;
    for (const CShadow * shadow : s_pool.shadows) {
        if (shadow->isTrading && shadow->IsFading()) return;
        isAny |= shadow->isTrading;
    }
    if (!isAny) return;
    const auto trade = [](CShadow * shadow) {
        shadow->isTrading = false;
        shadow->Fade(-FADE_RATE);
    };
    TArray<CShadow *> takers;
    for (CShadow * shadow : s_pool.shadows) {
        if (!shadow->isTrading) continue;
        if (shadow->Texture() == NO_TEXTURE) takers.Add(shadow);
        shadow->GiveBack();
        trade(shadow);
    }
    for (CShadow * shadow : takers)
        if (!s_pool.free.IsEmpty()) shadow->SetTexture(s_pool.free.Pop());
}

// --- For the character view ---------------------------------------------------------------------------

HShadow AvShadowCreate(HModel model, const Coord3f & position, bool isFocus) {
    return HandleCreate<HShadow>(new CShadow(model, position, isFocus), CShadow::ACCESS_KEY);
}

bool AvShadowUpdateAgent(HShadow shadow, HModel model, const Coord3f & position, u32 plane, f32 seconds,
                         f32 animationSeconds, f32 cameraDistance, f32 opacity) {
    auto * object = HandleGetObject<CShadow>(shadow, CShadow::ACCESS_KEY);
    return object &&
           object->Update(model, position, plane, seconds, animationSeconds, cameraDistance, opacity);
}

void AvShadowFadeOut(HShadow shadow, f32 seconds) {
    auto * object = HandleGetObject<CShadow>(shadow, CShadow::ACCESS_KEY);
    if (!object) return;
    object->isTrading = false;
    object->isLeaving = seconds > 0;
    object->Fade(seconds > 0 ? 1 / seconds : 0);
}
