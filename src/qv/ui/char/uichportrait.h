// uichportrait.h - a living picture of a figure, drawn into a texture of its own before each frame.
//
//     portrait.Draw(*figure, land, UI_CHAR_PORTRAIT_HEAD);
//     UiCharPortraitsEnd();  // after the last one
#pragma once
#include "qv/ui/char/uichmodel.h"

struct UiCharPortraitView {
    u32 key;         // the attach point that it looks at,
    Coord3f usual;   // or where that would be,
    Coord3f target;  // and from there
    Coord3f eye;
    f32 halfAngle;  // of the width
};
constexpr UiCharPortraitView UI_CHAR_PORTRAIT_HEAD = {
    0x9A20, {0, 0, -60}, {0, 0, 0}, {0, 77.07708f, 27.727728f}, 0.105275f};
constexpr UiCharPortraitView UI_CHAR_PORTRAIT_BODY = {0x8EBF, {0, 0, -45}, {0, 0, 10}, {0, 190, 6}, 0.11f};

bool UiCharPortraitsSupported();  // by this device
HGrMaterial UiCharPortraitMaterial(HGrTexture texture);
HGrMaterial UiCharPortraitLoad(u32 file);           // a still picture in its place
HGrModel UiCharPortraitCreateBackground(u32 file);  // behind the figure

class UiCharPortrait {
public:
    bool Make(Coord2u dims);  // false: it cannot be drawn into
    void Draw(const UiCharPreviewModel & figure, HGrModel ground, const UiCharPortraitView & view) const;
    HGrMaterial Material() const { return m_material; }

private:
    Coord2u m_dims = {1, 1};
    HandleOwner<HGrTexture> m_texture;
    HandleOwner<HGrMaterial> m_material;
};
void UiCharPortraitsEnd();  // back to the screen
