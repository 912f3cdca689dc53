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

struct Theme {
    u8 model;
    u8 red, green, blue;
};
constexpr Theme THEMES[STORE_STATES] = {
    {0, 97, 16, 4},  {4, 22, 66, 95}, {0, 71, 41, 42}, {0, 97, 16, 4},  {0, 153, 51, 0}, {0, 43, 75, 37},
    {0, 153, 51, 0}, {2, 39, 25, 60}, {0, 26, 37, 77}, {1, 22, 66, 95}, {4, 43, 75, 37},
};

struct Group {  // of products: what belongs to one chapter
    StoreProduct first;
    StoreProduct last;
    Theme theme;
    u32 music;
};
constexpr Theme FIRST = {0, 97, 16, 4}, SECOND = {1, 22, 66, 95}, THIRD = {3, 106, 63, 113},
                ADDITION = {2, 39, 25, 60};
constexpr u32 MUSIC_FIRST = 0xA916DEDA, MUSIC_SECOND = 0x41BDBC26, MUSIC_THIRD = 0x6838B489;
constexpr Group GROUPS[] = {
    {PRODUCT_FIRST_CHAPTER, PRODUCT_FIRST_BOXED, FIRST, MUSIC_FIRST},
    {PRODUCT_FIRST_SKILLS_OLD, PRODUCT_FIRST_SKILLS_OLD, FIRST, MUSIC_FIRST},
    {PRODUCT_TRAVELLER_EDITION, PRODUCT_TRAVELLER_EDITION, FIRST, MUSIC_FIRST},
    {PRODUCT_JUBILEE_EDITION, PRODUCT_JUBILEE_EDITION, FIRST, MUSIC_FIRST},
    {PRODUCT_SECOND_CHAPTER, PRODUCT_SECOND_BOXED, SECOND, MUSIC_SECOND},
    {PRODUCT_SECOND_SKILLS_OLD, PRODUCT_SECOND_SKILLS_OLD, SECOND, MUSIC_SECOND},
    {PRODUCT_THIRD_CHAPTER, PRODUCT_THIRD_BOXED, THIRD, MUSIC_THIRD},
    {PRODUCT_THIRD_SKILLS_OLD, PRODUCT_THIRD_SKILLS_OLD, THIRD, MUSIC_THIRD},
    {PRODUCT_WORKSHOP, PRODUCT_EXPANSION, ADDITION, 0xF1145736},
};

void PlayMusic(i32 track) {
    constexpr i32 MODE_SHOP = 4;
    SndSetMusic(MODE_SHOP, track);
}

}  // namespace

StoreBackdrop::StoreBackdrop() {
    constexpr f32 WEIGHT = 0.25f, COLOR = 1, BRIGHT = 1;
    constexpr u32 DIM = 0x505050;
    for (u32 i = 0; i < STORE_MODELS; ++i) {
        m_models[i] = ModelLoad(FilePath(STORE_MODEL_FILES[i]), {0, 0, 0}, 0);
        m_weights[i] = {WEIGHT, 0, 0, 0};
    }
    for (MathSpring & channel : m_color) channel = {COLOR, 0, 0, 0};
    m_zone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    m_light = GrLightCreateInZone(m_zone, GR_LIGHT_DIRECTIONAL, DIM, BRIGHT);
    GrLightSetDirection(m_light, MathNormalizeCopy({1, 0.3f, 0.6f}), false);
    GrLightSetColorSecondary(m_light, DIM, BRIGHT / 2);
    GrLightDisable(m_light);
}

StoreBackdrop::~StoreBackdrop() { PlayMusic(STORE_MUSIC); }

void StoreBackdrop::Choose(u32 state, u32 product) {
    if (!VERIFY(state < STORE_STATES)) return;
    m_state = state;
    const Theme * theme = &THEMES[state];
    const u32 kind = StoreGetBaseProduct(product);
    const Group * const group = std::find_if(std::begin(GROUPS), std::end(GROUPS), [=](const Group & each) {
        return kind >= each.first && kind <= each.last;
    });
    if (state != STORE_STATE_START && group != std::end(GROUPS)) {
        theme = &group->theme;
        PlayMusic(static_cast<i32>(group->music));
    }
    const u8 color[] = {theme->red, theme->green, theme->blue};
    for (u32 i = 0; i < ArrayLength(color); ++i) m_color[i].target = color[i];
    for (u32 i = 0; i < STORE_MODELS; ++i) m_weights[i].target = i == theme->model;
}

void StoreBackdrop::Update(f32 seconds) {
    for (MathSpring & channel : m_color) MathSmoothDamp(&channel, seconds);
    for (MathSpring & weight : m_weights) MathSmoothDamp(&weight, seconds);
}

// On the pages of products its upper part alone.
void StoreBackdrop::DrawPaper(FrameId frame, const FrameMsgDraw & draw) const {
    constexpr f32 HIDDEN = 105;
    constexpr Coord2u DIMS = {256, 256};
    if (m_state == STORE_STATE_PROMO || m_state == STORE_STATE_START || draw.size.y <= HIDDEN) return;
    const bool isCatalog = m_state == STORE_STATE_CATEGORY_0 || m_state == STORE_STATE_CATEGORY_1;
    const f32 seen = 1 - (isCatalog ? HIDDEN : 0) / draw.size.y;
    UiArtDrawPart(frame, draw.client, SkinWhole(STORE_PAPER_FILE, DIMS),
                  {{0, 0}, {DIMS.x, static_cast<u32>(seen * static_cast<f32>(DIMS.y))}}, FRAME_LAYER_FACE);
}

void StoreBackdrop::Render(FrameId frame, f32 seconds) {
    constexpr f32 FOV = 1.309f, FAR = 1000, MOST_ALPHA = 0.4f * 255;
    constexpr Coord3f EYE = {-60, 0, 0}, TARGET = {0, 0, 0}, UP = {0, 0, -1};
    constexpr u32 OPAQUE = 0xFF000000;
    const auto channel = [&](u32 i) { return static_cast<u32>(std::clamp(m_color[i].value, 0.0f, 255.0f)); };
    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH | DDI_CLEAR_COLOR,
                  OPAQUE | channel(0) << 16 | channel(1) << 8 | channel(2));
    const GrSceneScope scope;
    GrTransformLookAt(GR_TRANSFORM_VIEW, EYE, TARGET, UP);
    FrameSetPerspective(frame, FOV, FAR, GR_PERSPECTIVE_DIAGONAL);
    ModelViewPush();
    ModelViewSet(EYE, {1, 0, 0});
    GrLightEnable(m_light);
    GrDevicePushFog(nullptr);
    GrDeviceSetFog(nullptr, 0, 0, 0);
    GrDeviceSetHaze(nullptr, 0, 0);
    for (u32 i = 0; i < STORE_MODELS; ++i) {
        if (!m_models[i]) continue;
        const u8 alpha = static_cast<u8>(std::clamp(m_weights[i].value, 0.0f, 1.0f) * MOST_ALPHA);
        ModelSetAlpha(m_models[i], alpha);
        m_drawn.Clear();
        ModelAnimate(m_models[i], seconds, &m_drawn,
                     0);  // also those that are not seen: they come back in motion
        if (!alpha) continue;
        GrModelsCaptureTransform(m_drawn.Count(), m_drawn.Data());
        GrModelSetLightZone(m_drawn.Count(), m_drawn.Data(), m_zone);
        GrDeviceDrawModels(nullptr, m_drawn.Count(), m_drawn.Data(), 0);
    }
    GrDevicePopFog(nullptr);
    GrLightDisable(m_light);
    ModelViewPop();
}
