// The burst that draws the eye: two squares of light spin against each other, swell and vanish. Then it is gone.
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassview.h"
#include <memory>

namespace {

class CBurst final : public UiCtlInstance {
public:
    void OnCreate(FrameParam param) override {
        m_size = param.Or(m_size);
        FrameIgnoreMouse(Id());
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        const HGrModel model = m_light->Model();
        if (draw.Has(FRAME_LAYER_FACE)) FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_FACE);
    }
    void OnBeforeRender(const FrameMsgBeforeRender & frame) override {
        constexpr f32 PI = 3.14159265f, EDGE = 0.1f, STRENGTH = 0.85f, SMALL = 1e-4f, TURNS[] = {-0.9f, 1.5f},
                      SIZES[] = {1, 1.65f};
        m_age += frame.seconds;
        const f32 part = MathMin(m_age, 1);
        m_swell.target = part < 0.5f ? 1 : SMALL;
        MathSmoothDamp(&m_swell, frame.seconds);
        const f32 light = MathMax(MathMin(MathMin(part / EDGE, (1 - part) / EDGE), 1), 0);
        const u32 color = 0xFF8019 | static_cast<u32>(light * STRENGTH * 255) << 24;
        const Coord2f size = FrameGetGeometry(Id()).size;
        for (u32 i = 0; i < 2; ++i)
            m_light->Add({size.x / 2, size.y / 2}, m_size * m_swell.value * SIZES[i], color, {0, 0, 1, 1},
                         -TURNS[i] * PI * part);
        m_light->Show();
        if (m_age > 1) FrameDestroy(Id());
    }

private:
    f32 m_size = 65;
    f32 m_age = 0;
    MathSpring m_swell = {0.5f, 1e-4f, 1, 0};
    std::unique_ptr<GmSprites> m_light =
        std::make_unique<GmSprites>(COMPASS_ART_BURST, GR_TEXOP_ADD_BY_ALPHA);
};

}  // namespace

void CompassQuestEffectProc(const FrameMsg & msg) { UiCtlInstanceProc<CBurst>(msg); }
