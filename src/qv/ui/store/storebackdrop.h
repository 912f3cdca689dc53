// storebackdrop.h - the animated background of the store: one of five models in front of a plain colour.
//
// Both fade slowly when another page or product is shown. The store's window owns and draws it.
#pragma once
#include "base/rtl/owner.h"
#include "base/rtl/rtlmath.h"
#include "engine/frame/frame.h"
#include "engine/model/model.h"

constexpr u32 STORE_MODELS = 5;
constexpr u32 STORE_MODEL_FILES[STORE_MODELS] = {193159, 193156, 296983, 272066, 200569};
constexpr u32 STORE_PAPER_FILE = 200556;                   // covers most of the background
constexpr i32 STORE_MUSIC = static_cast<i32>(0xF1145736);  // default for products without their own music

class StoreBackdrop {
public:
    StoreBackdrop();
    ~StoreBackdrop();

    // storeState: the window's StoreState. product: or STORE_PRODUCT_NONE
    void SetThemeAndMusic(u32 storeState, u32 product);
    void Update(f32 seconds);
    void DrawPaper(FrameId frame, const FrameMsgDraw & draw) const;
    void Render(FrameId frame, f32 seconds);

private:
    HandleOwner<HModel> m_models[STORE_MODELS];
    MathSpring m_modelWeights[STORE_MODELS];
    MathSpring m_colorChannels[3];  // 0 to 255
    HandleOwner<HGrLightZone> m_zone;
    HandleOwner<HGrLight> m_light;
    TArray<HGrModel> m_modelParts;
    u32 m_storeState = 0;
};
