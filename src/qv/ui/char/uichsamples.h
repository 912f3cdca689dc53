// uichsamples.h - smooths the edges of a figure. It is rendered into a texture with four samples per pixel, which is
// then drawn as an image.
//
//     samples.Begin();
//     ...                      // draws the figure
//     samples.DrawTo(target);
#pragma once
#include "base/rtl/owner.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

class UiCharSamples {
public:
    enum Surroundings {
        OPAQUE,       // the figure's background covers the complete image
        TRANSPARENT,  // where the figure is not
    };
    explicit UiCharSamples(Surroundings surroundings) : m_surroundings(surroundings) {}

    bool SetSize(Coord2u pixels);  // of the image. Returns false if the device cannot render into textures
    void Begin() const;
    // target: null is the screen. viewport: what the image covers. opacity: 0 to 1, only if TRANSPARENT
    void DrawTo(HGrTexture target, const Rect2f & viewport = {0, 0, 1, 1}, f32 opacity = 1) const;

private:
    bool CreateTexture(Coord2u dims);

    Surroundings m_surroundings;
    Coord2u m_size = {};
    Coord2u m_textureDims = {};
    Coord2f m_usedFraction = {};  // of the texture, from its top left corner
    bool m_isUsable = false;
    HandleOwner<HGrTexture> m_texture;
    HandleOwner<HGrMaterial> m_material;
    HandleOwner<HGrModel> m_quad;
};

void UiCharDrawQuad(HGrModel quad);  // over the viewport. quad: from -1 to 1 on both axes
