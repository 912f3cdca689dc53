/*
 * Draws the scene behind the store: a plain colour, translucent models that fade into each other,
 * and a paper texture on top of that for some pages. SetThemeAndMusic only sets the targets of
 * springs; Update moves their values, and Render reads those values, so a new theme appears
 * gradually and only while Update keeps being called. A page brings its own theme, which a product
 * from one of the chapter ranges can replace along with the music. DrawPaper depends on the page
 * stored by SetThemeAndMusic, not on the springs.
 */
#include "qv/ui/store/storebackdrop.h"
#include "base/archive/filepath.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/sound/sound.h"
#include "qv/const/conststore.h"
#include "qv/ui/store/storestate.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

// modelIndex must be below STORE_MODELS: with a higher one, no model would match in
// SetThemeAndMusic and all would fade out.
struct Theme {
    u8 modelIndex;
    u8 red, green, blue;
};
// Indexed by StoreState, so the entries must keep the order of that enum.
constexpr Theme THEMES[STORE_STATES] = {
    {0, 97, 16, 4},  {4, 22, 66, 95}, {0, 71, 41, 42}, {0, 97, 16, 4},  {0, 153, 51, 0}, {0, 43, 75, 37},
    {0, 153, 51, 0}, {2, 39, 25, 60}, {0, 26, 37, 77}, {1, 22, 66, 95}, {4, 43, 75, 37},
};

struct ProductRange {  // products that belong to the same chapter
    StoreProduct firstProduct;
    StoreProduct lastProduct;
    Theme theme;
    u32 musicId;
};
constexpr Theme THEME_FIRST = {0, 97, 16, 4}, THEME_SECOND = {1, 22, 66, 95}, THEME_THIRD = {3, 106, 63, 113},
                THEME_EXPANSION = {2, 39, 25, 60};
constexpr u32 MUSIC_FIRST = 0xA916DEDA, MUSIC_SECOND = 0x41BDBC26, MUSIC_THIRD = 0x6838B489;
// Both ends of a range are included and the first match wins.
constexpr ProductRange PRODUCT_RANGES[] = {
    {PRODUCT_FIRST_CHAPTER, PRODUCT_FIRST_BOXED, THEME_FIRST, MUSIC_FIRST},
    {PRODUCT_FIRST_SKILLS_OLD, PRODUCT_FIRST_SKILLS_OLD, THEME_FIRST, MUSIC_FIRST},
    {PRODUCT_TRAVELLER_EDITION, PRODUCT_TRAVELLER_EDITION, THEME_FIRST, MUSIC_FIRST},
    {PRODUCT_JUBILEE_EDITION, PRODUCT_JUBILEE_EDITION, THEME_FIRST, MUSIC_FIRST},
    {PRODUCT_SECOND_CHAPTER, PRODUCT_SECOND_BOXED, THEME_SECOND, MUSIC_SECOND},
    {PRODUCT_SECOND_SKILLS_OLD, PRODUCT_SECOND_SKILLS_OLD, THEME_SECOND, MUSIC_SECOND},
    {PRODUCT_THIRD_CHAPTER, PRODUCT_THIRD_BOXED, THEME_THIRD, MUSIC_THIRD},
    {PRODUCT_THIRD_SKILLS_OLD, PRODUCT_THIRD_SKILLS_OLD, THEME_THIRD, MUSIC_THIRD},
    {PRODUCT_WORKSHOP, PRODUCT_EXPANSION, THEME_EXPANSION, 0xF1145736},
};

void PlayMusic(i32 musicId) {
    constexpr i32 MUSIC_MODE_SHOP = 4;
    SndSetMusic(MUSIC_MODE_SHOP, musicId);
}

}  // namespace

StoreBackdrop::StoreBackdrop() {
    constexpr f32 WEIGHT_SMOOTH_SECONDS = 0.25f, COLOR_SMOOTH_SECONDS = 1, INTENSITY = 1;
    constexpr u32 LIGHT_COLOR = 0x505050;
    for (u32 i = 0; i < STORE_MODELS; ++i) {
        m_models[i] = ModelLoad(FilePath(STORE_MODEL_FILES[i]), {0, 0, 0});
        m_modelWeights[i] = {.smoothTime = WEIGHT_SMOOTH_SECONDS};
    }
    for (MathSpring & colorChannel : m_colorChannels) colorChannel = {.smoothTime = COLOR_SMOOTH_SECONDS};
    // The light is created in the zone, so the zone must come first. The members are declared in
    // the same order, which destroys the light before its zone.
    m_zone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    m_light = GrLightCreateInZone(m_zone, GR_LIGHT_DIRECTIONAL, LIGHT_COLOR, INTENSITY);
    GrLightSetDirection(m_light, MathNormalizeCopy({1, 0.3f, 0.6f}), GR_WORLD_SPACE);
    GrLightSetColorSecondary(m_light, LIGHT_COLOR, INTENSITY / 2);
    GrLightDisable(m_light);
}

// Puts the default back, so that the music of a product does not stay set after the store is
// closed.
StoreBackdrop::~StoreBackdrop() { PlayMusic(STORE_MUSIC); }

void StoreBackdrop::SetThemeAndMusic(u32 state, u32 product) {
    if (!VERIFY(state < STORE_STATES)) return;
    m_storeState = state;
    const Theme * theme = &THEMES[state];
    const u32 baseProduct = StoreGetBaseProduct(product);
    const ProductRange * const range = std::find_if(
        std::begin(PRODUCT_RANGES), std::end(PRODUCT_RANGES), [=](const ProductRange & candidate) {
            return baseProduct >= candidate.firstProduct && baseProduct <= candidate.lastProduct;
        });
    // The start page keeps its own theme even if a product is passed. Without a matching range the
    // music is not touched either: whatever was set last goes on.
    if (state != STORE_STATE_START && range != std::end(PRODUCT_RANGES)) {
        theme = &range->theme;
        PlayMusic(static_cast<i32>(range->musicId));
    }
    const u8 color[] = {theme->red, theme->green, theme->blue};
    for (u32 i = 0; i < ArrayLength(color); ++i) m_colorChannels[i].target = color[i];
    // The comparison yields 1 for the chosen model and 0 for the others, which therefore fade out
    // while it fades in.
    for (u32 i = 0; i < STORE_MODELS; ++i) m_modelWeights[i].target = i == theme->modelIndex;
}

void StoreBackdrop::Update(f32 seconds) {
    for (MathSpring & colorChannel : m_colorChannels) MathSmoothDamp(&colorChannel, seconds);
    for (MathSpring & weight : m_modelWeights) MathSmoothDamp(&weight, seconds);
}

void StoreBackdrop::DrawPaper(FrameId frame, const FrameMsgDraw & draw) const {
    constexpr f32 CATALOG_CROP_HEIGHT = 105;
    constexpr Coord2u TEXTURE_DIMS = {256, 256};
    // The height check also protects the division below: the visible fraction stays above 0.
    if (m_storeState == STORE_STATE_PROMO || m_storeState == STORE_STATE_START ||
        draw.size.y <= CATALOG_CROP_HEIGHT)
        return;
    // The catalogue shows only the upper part of the paper.
    const bool isCatalog = m_storeState == STORE_STATE_CHAPTERS || m_storeState == STORE_STATE_EXTRAS;
    // With a height of 420, the catalogue shows 1 - 105 / 420 = 0.75 of the paper, the first 192
    // of 256 rows.
    const f32 visibleFraction = 1 - (isCatalog ? CATALOG_CROP_HEIGHT : 0) / draw.size.y;
    UiArtDrawPart(
        frame, draw.clientRect, SkinStretched(STORE_PAPER_FILE, TEXTURE_DIMS),
        {{0, 0}, {TEXTURE_DIMS.x, static_cast<u32>(visibleFraction * static_cast<f32>(TEXTURE_DIMS.y))}},
        FRAME_LAYER_FACE);
}

void StoreBackdrop::Render(FrameId frame, f32 seconds) {
    constexpr f32 FOV = 1.309f, FAR_PLANE = 1000, MAX_ALPHA = 0.4f * 255;
    constexpr Coord3f EYE = {-60, 0, 0}, TARGET = {0, 0, 0}, UP = {0, 0, -1};
    constexpr u32 OPAQUE = 0xFF000000;
    // Clamped because a value outside 0 to 255 would spill into the neighbouring channel when
    // shifted. The colour {97, 16, 4} becomes 0xFF611004.
    const auto getChannel = [&](u32 i) {
        return static_cast<u32>(std::clamp(m_colorChannels[i].value, 0.0f, 255.0f));
    };
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH | DDI_CLEAR_COLOR,
                  OPAQUE | getChannel(0) << 16 | getChannel(1) << 8 | getChannel(2));
    const GrSceneScope scope;
    GrTransformLookAt(GR_TRANSFORM_VIEW, EYE, TARGET, UP);
    FrameSetPerspective(frame, FOV, FAR_PLANE, GR_PERSPECTIVE_DIAGONAL);
    ModelViewPush();
    // Must match the camera set above: {1, 0, 0} is the direction from EYE to TARGET.
    ModelViewSet(EYE, {1, 0, 0});
    GrLightEnable(m_light);
    GrDevicePushFog(GR_DEFAULT_DEVICE);
    // neither fog nor haze
    GrDeviceSetFog(GR_DEFAULT_DEVICE, 0, 0, 0);
    GrDeviceSetHaze(GR_DEFAULT_DEVICE, 0, 0);
    for (u32 i = 0; i < STORE_MODELS; ++i) {
        if (!m_models[i]) continue;
        // Even a fully weighted model stays translucent: weight 1 gives 102, 0.5 gives 51, and
        // anything below 1/102 gives 0, which skips drawing.
        const u8 alpha = static_cast<u8>(std::clamp(m_modelWeights[i].value, 0.0f, 1.0f) * MAX_ALPHA);
        ModelSetAlpha(m_models[i], alpha);
        m_modelParts.Clear();
        // Invisible models are animated, too, so that they do not jump when they reappear.
        ModelAnimate(m_models[i], seconds, &m_modelParts);
        if (!alpha) continue;
        GrModelsCaptureTransform(m_modelParts.Count(), m_modelParts.Data());
        GrModelSetLightZone(m_modelParts.Count(), m_modelParts.Data(), m_zone);
        GrDeviceDrawModels(GR_DEFAULT_DEVICE, m_modelParts.Count(), m_modelParts.Data());
    }
    GrDevicePopFog(GR_DEFAULT_DEVICE);
    GrLightDisable(m_light);
    ModelViewPop();
}
