// storebackdrop.h - the scene behind the shop's pages: one of five models before a colour, which change slowly with what is
// shown. The shop's window owns it, and draws it into itself.
#pragma once
#include "base/rtl/owner.h"
#include "base/rtl/rtlmath.h"
#include "engine/frame/frame.h"
#include "engine/model/model.h"

constexpr u32 STORE_MODELS = 5;
constexpr u32 STORE_MODEL_FILES[STORE_MODELS] = {193159, 193156, 296983, 272066, 200569};
constexpr u32 STORE_PAPER_FILE = 200556;                   // lies over most of the scene
constexpr i32 STORE_MUSIC = static_cast<i32>(0xF1145736);  // also while no product has its own

class StoreBackdrop {
public:
    StoreBackdrop();
    ~StoreBackdrop();

    void Choose(u32 state, u32 product);  // a state of the window, and what it shows, or STORE_PRODUCT_NONE
    void Update(f32 seconds);
    void DrawPaper(FrameId frame, const FrameMsgDraw & draw) const;
    void Render(FrameId frame, f32 seconds);

private:
    HandleOwner<HModel> m_models[STORE_MODELS];
    MathSpring m_weights[STORE_MODELS];
    MathSpring m_color[3];  // 0 to 255
    HandleOwner<HGrLightZone> m_zone;
    HandleOwner<HGrLight> m_light;
    TArray<HGrModel> m_drawn;
    u32 m_state = 0;
};
