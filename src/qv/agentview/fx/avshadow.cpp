#include "qv/agentview/fx/avshadow.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avview.h"
#include <algorithm>
#include <cmath>
#include <utility>

constexpr u32 OVERLAY_FLAGS = MAP_OVERLAY_TINTED | MAP_OVERLAY_DARKENS, LAYER_COUNT = 1, FIRST_LAYER = 0;
constexpr u32 NO_TEXTURE = ~0u;
constexpr f32 MAX_RADIUS = 150, MAX_HEIGHT = 200;  // larger models always have blobs

class CShadow final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("shdw");

    CShadow(HModel model, const Coord3f & position, bool isFocus);
    ~CShadow() override;

    bool Update(HModel model, const Coord3f & position, u32 plane, f32 seconds, f32 animationSeconds,
                f32 cameraDistance, f32 opacity);
    void StartFade(f32 perSecond) { m_fade = perSecond < 0 ? 0 : 1, m_fadeRate = perSecond; }
    bool IsFading() const { return m_fadeRate != 0; }
    bool HasFadedOut() const { return isHidden && m_fade == 0; }

    u32 TextureIndex() const { return m_textureIndex; }
    void AssignTexture(u32 textureIndex);
    void ReleaseTexture();

    f32 sortKey = 0;              // squared distance to the focus; -1: it is the focus
    bool isInTransition = false;  // fading out, to exchange its texture
    bool isHidden = false;        // by AvShadowFadeOut

private:
    void UpdateBlobOverlay(HModel model);
    void FitToModel();
    void UpdateColor(f32 visibility);
    void RenderTexture(HModel model, const Coord3f & position, f32 seconds);

    HMapOverlay m_overlay = nullptr;
    u32 m_textureIndex = NO_TEXTURE;
    f32 m_fade = 1;
    f32 m_fadeRate = 0;  // per second; above 0 it fades out, below 0 it fades in
    bool m_isFocus;
    bool m_needsRebuild = true;  // the overlay still has the size of the previous texture or blob
    Coord3f m_position;

    // Size of the rendered area. It grows immediately, but shrinks only after many frames without growth.
    struct Extent {
        f32 radius = 0;
        f32 height = 0;
    };
    Extent m_projection;
    Extent m_largestExtent;
    u32 m_framesWithoutGrowth = 0;

    friend void AvShadowUpdateProximity(const Coord3f & focus);
};

// --- Texture pool -------------------------------------------------------------------------------------

static struct {
    u32 detail = 3;
    bool isInitialized = false;
    HGrTexture blobTexture = nullptr;
    f32 sunCos = 0;
    f32 sunSin = 1;
    TArray<HGrTexture> textures;
    TArray<u32> freeTextureIndices;
    TArray<CShadow *> shadows;  // without those of large models
    TArray<HGrModel> renderables;
} s_pool;

static void CreateTextures() {
    static constexpr u32 TEXTURE_COUNTS[AV_SHADOW_DETAILS] = {0, 0, 1, 9, 32};
    constexpr u32 TEXTURE_SIZE = 256;  // large enough to need no smoothing
    const u32 count = TEXTURE_COUNTS[s_pool.detail];
    if (!count || !GrDeviceIsCreated() ||
        !(GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & GR_CAP_RENDER_TARGETS))
        return;
    for (u32 i = 0; i < count; ++i) {
        s_pool.textures.Add(GrTextureCreateRenderTarget({TEXTURE_SIZE, TEXTURE_SIZE}));
        s_pool.freeTextureIndices.Insert(0, i);
    }
    GrDevicePreloadTextures(GR_DEFAULT_DEVICE, count, s_pool.textures.Data());
}

static void FreeTextures() {
    constexpr f32 NO_FADE = 0;
    for (CShadow * shadow : s_pool.shadows) {
        shadow->ReleaseTexture();
        if (std::exchange(shadow->isInTransition, false)) shadow->StartFade(NO_FADE);
    }
    for (const HGrTexture texture : s_pool.textures) HandleClose(texture);
    s_pool.textures.SetCapacity(0);
    s_pool.freeTextureIndices.SetCapacity(0);
}

void AvShadowInit() {
    // Radians above the horizon. A lower sun would cast endless shadows, a higher one none.
    constexpr f32 MIN_SUN_ANGLE = 0.69813174f, MAX_SUN_ANGLE = 1.4835298f;
    constexpr u32 FILE_BLOB = 9087;
    const f32 angle = std::clamp(MapGetEnvLight(MAP_LIGHT_GLOBAL).sunAngle, MIN_SUN_ANGLE, MAX_SUN_ANGLE);
    const FilePath path(FILE_BLOB);
    s_pool.sunCos = std::cos(angle);
    s_pool.sunSin = std::sin(angle);
    s_pool.blobTexture = GrTextureCreateFromFile(path, GR_TEXTURE_NO_MIPS);
    s_pool.isInitialized = true;
    CreateTextures();
}

void AvShadowShutdown() {
    FreeTextures();
    HandleCloseSafe(std::exchange(s_pool.blobTexture, nullptr));
    s_pool.renderables.SetCapacity(0);
    s_pool.isInitialized = false;
}

// Depends on the player's setting: cinematics lower the detail for their duration, but not the distance.
f32 AvShadowMaxDistance() {
    constexpr u32 MAX_DETAIL = AV_SHADOW_DETAILS - 1;
    constexpr f32 DISTANCE = 1500, DISTANCE_AT_MAX_DETAIL = 2500;
    return AvGetShadowPref() == MAX_DETAIL ? DISTANCE_AT_MAX_DETAIL : DISTANCE;
}

u32 AvShadowGetDetail() { return s_pool.detail; }
void AvShadowSetDetail(u32 detail) {
    if (!VERIFY(detail < AV_SHADOW_DETAILS) || detail == s_pool.detail) return;
    if (s_pool.isInitialized) FreeTextures();
    s_pool.detail = detail;
    if (s_pool.isInitialized) CreateTextures();
}

// --- Shadow -------------------------------------------------------------------------------------------

CShadow::CShadow(HModel model, const Coord3f & position, bool isFocus)
    : m_isFocus(isFocus), m_position(position) {
    const ModelCylinder outline = ModelGetAxisBounds(model, AV_CYLINDER_OUTLINE);
    const f32 scale = ModelGetScale(model);
    const bool isSmall =
        scale * outline.radius < MAX_RADIUS && scale * (outline.top - outline.bottom) < MAX_HEIGHT;
    if (!isSmall) return;
    s_pool.shadows.Add(this);
    if (!s_pool.freeTextureIndices.IsEmpty()) m_textureIndex = s_pool.freeTextureIndices.Pop();
}

CShadow::~CShadow() {
    ReleaseTexture();
    for (u32 i = 0; i < s_pool.shadows.Count(); ++i)
        if (s_pool.shadows[i] == this) {
            s_pool.shadows.Delete(i);
            break;
        }
    HandleCloseSafe(m_overlay);
}

void CShadow::ReleaseTexture() {
    if (m_textureIndex == NO_TEXTURE) return;
    s_pool.freeTextureIndices.Add(std::exchange(m_textureIndex, NO_TEXTURE));
    m_needsRebuild = true;
    if (m_overlay) MapOverlaySetLayerTexture(m_overlay, FIRST_LAYER, s_pool.blobTexture);
}

void CShadow::AssignTexture(u32 textureIndex) {
    m_textureIndex = textureIndex;
    m_needsRebuild = true;
    if (m_overlay) MapOverlaySetLayerTexture(m_overlay, FIRST_LAYER, s_pool.textures[textureIndex]);
}

void CShadow::UpdateBlobOverlay(HModel model) {
    constexpr f32 BLOB_SCALE = 0.75f;
    const f32 radius = std::min(
        ModelGetScale(model) * ModelGetAxisBounds(model, AV_CYLINDER_BODY).radius * BLOB_SCALE, MAX_RADIUS);
    if (m_overlay)
        MapOverlaySetRadius(m_overlay, radius);
    else
        m_overlay = MapOverlayCreate(radius, LAYER_COUNT, &s_pool.blobTexture, &OVERLAY_FLAGS);
}

void CShadow::FitToModel() {
    constexpr f32 MARGIN = 10;
    constexpr u32 SHRINK_DELAY_FRAMES = 500;
    const GrModelsExtent bounds = GrModelsGetExtent(s_pool.renderables.Count(), s_pool.renderables.Data(),
                                                    {m_position.x, m_position.y});
    const Extent needed = {std::clamp(bounds.radius, 0.0f, MAX_RADIUS),
                           std::clamp(m_position.z - bounds.zMin, 0.0f, MAX_HEIGHT)};
    const Extent previous = m_projection;
    if (m_needsRebuild) m_projection = {};
    if (needed.radius > m_projection.radius) m_projection.radius = needed.radius + MARGIN;
    if (needed.height > m_projection.height) m_projection.height = needed.height + MARGIN;
    m_largestExtent = {std::max(m_largestExtent.radius, needed.radius),
                       std::max(m_largestExtent.height, needed.height)};
    const bool isUnchanged = m_projection.radius == previous.radius && m_projection.height == previous.height;
    if (isUnchanged && !m_needsRebuild) {
        if (++m_framesWithoutGrowth <= SHRINK_DELAY_FRAMES) return;
        m_projection = m_largestExtent;
    }
    m_needsRebuild = false;
    m_framesWithoutGrowth = 0;
    m_largestExtent = {};
    const f32 shadowLength = m_projection.height * s_pool.sunCos / s_pool.sunSin;
    const Rect2f rect = {-m_projection.radius, -m_projection.radius, m_projection.radius + shadowLength,
                         m_projection.radius};
    if (m_overlay)
        MapOverlaySetRect(m_overlay, rect);
    else if (m_projection.radius > 0)
        m_overlay = MapOverlayCreateRect(rect, LAYER_COUNT, &s_pool.textures[m_textureIndex], &OVERLAY_FLAGS);
}

// The stronger the sun, the darker the shadow. What remains has the colour of the ambient light.
void CShadow::UpdateColor(f32 visibility) {
    constexpr f32 MAX_REMAINING_LIGHT = 0.75f, RED_LUMINANCE = 0.212671f, GREEN_LUMINANCE = 0.71516f,
                  BLUE_LUMINANCE = 0.072169f;
    constexpr u32 RED_SHIFT = 16, GREEN_SHIFT = 8, BLUE_SHIFT = 0;
    const MapEnvLight light = MapGetEnvLight(MAP_LIGHT_LOCAL);
    const auto channel = [](u32 color, u32 shift) { return static_cast<f32>(color >> shift & 0xFF); };
    const f32 sunBrightness = RED_LUMINANCE * channel(light.sunColor, RED_SHIFT) +
                              GREEN_LUMINANCE * channel(light.sunColor, GREEN_SHIFT) +
                              BLUE_LUMINANCE * channel(light.sunColor, BLUE_SHIFT);
    const f32 remainingLight = std::clamp(
        1 - sunBrightness * light.sunIntensity / 255 + light.ambientIntensity, 0.0f, MAX_REMAINING_LIGHT);
    u32 color = 0xFF;
    for (const u32 shift : {RED_SHIFT, GREEN_SHIFT, BLUE_SHIFT})
        color = color << 8 |
                std::min(static_cast<u32>(
                             (255 - remainingLight * channel(light.ambientColor, shift)) * visibility + 0.5f),
                         255u);
    MapOverlaySetColor(m_overlay, color);
}

void CShadow::RenderTexture(HModel model, const Coord3f & position, f32 seconds) {
    // The border stays empty: clamped texture coordinates would otherwise smear the shadow's edge across the ground.
    constexpr f32 VIEW_DEPTH = 25000, BORDER = 0.01015625f;
    constexpr Rect2f INSET = {BORDER, BORDER, 1 - BORDER, 1 - BORDER};
    s_pool.renderables.Clear();
    ModelAnimate(model, seconds, &s_pool.renderables, MODEL_ANIMATE_SECOND_VIEW | MODEL_ANIMATE_SOLID_ONLY);
    FitToModel();
    if (!m_overlay) return;

    const f32 halfHeight = m_projection.height * 0.5f;
    const f32 halfWidth = m_projection.radius * s_pool.sunSin + halfHeight * s_pool.sunCos;
    const Coord3f target = {position.x, position.y, position.z - halfHeight};
    const Coord3f eyeOffset = Coord3f{s_pool.sunCos, 0, s_pool.sunSin} * (VIEW_DEPTH / 2);
    GrTransformPush(GR_TRANSFORM_CAMERA);
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {-halfWidth, -m_projection.radius, halfWidth, m_projection.radius},
                     VIEW_DEPTH);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, target - eyeOffset, target, {0, 1, 0});
    GrModelsCaptureTransform(s_pool.renderables.Count(), s_pool.renderables.Data());
    GrTransformPop(GR_TRANSFORM_VIEW);
    GrTransformPop(GR_TRANSFORM_CAMERA);

    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    GrDevicePushFog(GR_DEFAULT_DEVICE);
    GrDeviceSetFog(GR_DEFAULT_DEVICE, GR_WHITE, GR_NEAR_DEPTH,
                   1 + GR_NEAR_DEPTH);  // draws the model in plain white
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, s_pool.textures[m_textureIndex], false);
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_COLOR, 0);
    GrDeviceSetViewport(GR_DEFAULT_DEVICE, INSET);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, s_pool.renderables.Count(), s_pool.renderables.Data());
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    GrDeviceSetViewport(GR_DEFAULT_DEVICE, {0, 0, 1, 1});
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, nullptr);
    GrDevicePopFog(GR_DEFAULT_DEVICE);
}

bool CShadow::Update(HModel model, const Coord3f & position, u32 plane, f32 seconds, f32 animationSeconds,
                     f32 cameraDistance, f32 opacity) {
    constexpr f32 FADE_DISTANCE = 1000;
    const f32 maxDistance = AvShadowMaxDistance();
    m_position = position;
    f32 visibility = cameraDistance > FADE_DISTANCE
                         ? std::max((maxDistance - cameraDistance) / (maxDistance - FADE_DISTANCE), 0.0f)
                         : 1;
    m_fade = std::clamp(m_fade - m_fadeRate * seconds, 0.0f, 1.0f);
    if (m_fadeRate > 0 ? m_fade == 0 : m_fade == 1) m_fadeRate = 0;
    visibility = std::min({visibility, m_fade, opacity});
    if (visibility == 0) model = nullptr;
    const bool usesTexture = model && m_textureIndex != NO_TEXTURE;
    if (usesTexture)
        RenderTexture(model, position, animationSeconds);
    else if (model && std::exchange(m_needsRebuild, false))
        UpdateBlobOverlay(model);
    if (!m_overlay) return usesTexture;
    UpdateColor(visibility);
    MapOverlaySetPosition(m_overlay, {position.x, position.y, plane}, {0, 1});
    return usesTexture;
}

// --- Assignment of textures ---------------------------------------------------------------------------

void AvShadowUpdateProximity(const Coord3f & focus) {
    constexpr f32 FADE_RATE = 4;
    if (s_pool.textures.IsEmpty()) return;
    for (CShadow * shadow : s_pool.shadows)
        if (shadow->isInTransition) return;
    for (CShadow * shadow : s_pool.shadows) {
        const f32 x = shadow->m_position.x - focus.x, y = shadow->m_position.y - focus.y;
        shadow->sortKey = shadow->m_isFocus ? -1 : x * x + y * y;
    }
    std::sort(s_pool.shadows.begin(), s_pool.shadows.end(),
              [](const CShadow * a, const CShadow * b) { return a->sortKey < b->sortKey; });
    // All textures are free after a change of detail. No fade then: the next frame may be a screenshot.
    const bool areAllTexturesFree = s_pool.freeTextureIndices.Count() == s_pool.textures.Count();
    u32 shadowCount = 0;
    for (CShadow * shadow : s_pool.shadows) {
        if (shadow->HasFadedOut()) shadow->ReleaseTexture();
        if (shadow->isHidden) continue;
        const bool needsTexture = shadowCount++ < s_pool.textures.Count();
        if (needsTexture == (shadow->TextureIndex() != NO_TEXTURE)) continue;
        if (areAllTexturesFree) {
            shadow->AssignTexture(s_pool.freeTextureIndices.Pop());
            continue;
        }
        shadow->isInTransition = true;
        shadow->StartFade(FADE_RATE);
    }
}

// Waits until all shadows in transition have faded out, then moves their textures from the far ones to the near ones.
void AvShadowUpdate() {
    constexpr f32 FADE_RATE = 4;
    bool hasTransition = false;
    for (const CShadow * shadow : s_pool.shadows) {
        if (shadow->isInTransition && shadow->IsFading()) return;
        hasTransition |= shadow->isInTransition;
    }
    if (!hasTransition) return;
    const auto fadeIn = [](CShadow * shadow) {
        shadow->isInTransition = false;
        shadow->StartFade(-FADE_RATE);
    };
    TArray<CShadow *> recipients;
    for (CShadow * shadow : s_pool.shadows) {
        if (!shadow->isInTransition) continue;
        if (shadow->TextureIndex() == NO_TEXTURE) recipients.Add(shadow);
        shadow->ReleaseTexture();
        fadeIn(shadow);
    }
    for (CShadow * shadow : recipients)
        if (!s_pool.freeTextureIndices.IsEmpty()) shadow->AssignTexture(s_pool.freeTextureIndices.Pop());
}

// --- Interface ----------------------------------------------------------------------------------------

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
    object->isInTransition = false;
    object->isHidden = seconds > 0;  // 0: shows the shadow again
    object->StartFade(seconds > 0 ? 1 / seconds : 0);
}
