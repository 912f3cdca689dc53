// uichportrait.h - an animated portrait of a character, rendered into a texture before each frame.
//
//     UiCharSamples samples;  // shared by all portraits of a page
//     portrait.Create({128, 128}, &samples);
//     portrait.Draw(*charModel, land, UI_CHAR_PORTRAIT_HEAD);
//     UiCharPortraitsEndRendering();  // after the last one
#pragma once
#include "qv/ui/char/uichmodel.h"
#include "qv/ui/char/uichsamples.h"

struct UiCharPortraitView {
    u32 attachKey;            // the attach point that the camera follows
    Coord3f defaultPosition;  // of the attach point, if the model has none
    Coord3f target;           // relative to the attach point
    Coord3f eye;              // likewise
    f32 halfAngle;            // half the horizontal field of view, radians
};
constexpr UiCharPortraitView UI_CHAR_PORTRAIT_HEAD = {
    0x9A20, {0, 0, -60}, {0, 0, 0}, {0, 77.07708f, 27.727728f}, 0.105275f};
constexpr UiCharPortraitView UI_CHAR_PORTRAIT_BODY = {
    0x8EBF, {0, 0, -45}, {0, 0, 0.700701f}, {0, 67.06707f, 1.401402f}, 0.1563035f};

HGrMaterial UiCharPortraitCreateMaterial(HGrTexture texture);
HGrMaterial UiCharPortraitLoadStillImage(u32 fileId);  // a still image that replaces a portrait
HGrModel UiCharPortraitCreateBackground(u32 file);

class UiCharPortrait {
public:
    // samples: must live as long as the portrait. Returns false if the device cannot render into textures.
    bool Create(Coord2u dims, UiCharSamples * samples);
    void Draw(const UiCharPreviewModel & charModel, HGrModel background,
              const UiCharPortraitView & view) const;
    HGrMaterial Material() const { return m_material; }

private:
    Coord2u m_dims = {1, 1};
    HandleOwner<HGrTexture> m_texture;
    HandleOwner<HGrMaterial> m_material;
    UiCharSamples * m_samples = nullptr;
};
void UiCharPortraitsEndRendering();  // renders to the screen again
