// A burst of light: two squares rotate in opposite directions, grow and vanish.
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassview.h"
#include <memory>

namespace {

// Advances on each before-render message and destroys its own frame after one second, so its
// creator need not end it.
class CQuestBurst final : public UiCtlInstance {
public:
    void OnCreate(FrameParam param) override {
        // The creation parameter, if there is one, replaces the default half size.
        m_halfSize = param.ValueOr(m_halfSize);
        FrameIgnoreMouse(Id());
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        const HGrModel model = m_sprites->Model();
        if (draw.Has(FRAME_LAYER_FACE)) FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_FACE);
    }
    void OnBeforeRender(const FrameMsgBeforeRender & msg) override {
        constexpr u32 ORANGE = 0xFF8019;
        constexpr Rect2f FULL_UV_RECT = {0, 0, 1, 1};
        constexpr f32 PI = 3.14159265f, LIFETIME_SECONDS = 1, FADE_FRACTION = 0.1f, MAX_OPACITY = 0.85f,
                      MIN_SCALE = 1e-4f, SPRITE_HALF_TURNS[] = {-0.9f, 1.5f}, SPRITE_SCALES[] = {1, 1.65f};
        m_elapsedSeconds += msg.seconds;
        const f32 progress = MathMin(m_elapsedSeconds / LIFETIME_SECONDS, 1);
        // The spring trails its target, so the size changes smoothly although the target jumps at
        // half time.
        m_scale.target = progress < 0.5f ? 1 : MIN_SCALE;  // grows, then shrinks
        MathSmoothDamp(&m_scale, msg.seconds);
        // Rises over the first tenth and falls over the last: at progress 0.05 the factor is 0.5,
        // and the alpha is 0.5 * 0.85 * 255, cut to 108. ORANGE has no alpha bits, so OR can add
        // them.
        const f32 fadeFactor =
            MathMax(MathMin(MathMin(progress / FADE_FRACTION, (1 - progress) / FADE_FRACTION), 1), 0);
        const u32 color = ORANGE | static_cast<u32>(fadeFactor * MAX_OPACITY * 255) << 24;
        const Coord2f size = FrameGetGeometry(Id()).size;
        // At progress 1, the smaller square has turned by 0.9 half turns and the larger by 1.5 the
        // other way.
        for (u32 i = 0; i < ArrayLength(SPRITE_SCALES); ++i)
            m_sprites->Add({size.x / 2, size.y / 2}, m_halfSize * m_scale.value * SPRITE_SCALES[i], color,
                           FULL_UV_RECT, -SPRITE_HALF_TURNS[i] * PI * progress);
        m_sprites->UpdateModel();
        if (m_elapsedSeconds > LIFETIME_SECONDS) FrameDestroy(Id());
    }

private:
    f32 m_halfSize = 65;
    f32 m_elapsedSeconds = 0;
    MathSpring m_scale = {.smoothTime = 0.5f, .value = 1e-4f, .target = 1};
    std::unique_ptr<GmSprites> m_sprites =
        std::make_unique<GmSprites>(COMPASS_ART_BURST, GR_TEXOP_ADD_BY_ALPHA);
};

}  // namespace

void CompassQuestEffectProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestBurst>(msg); }
