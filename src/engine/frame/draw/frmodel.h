// frmodel.h - builds the models of frame content: images, nine-slice panels, colours and outlines.
//
// The FrameContentAdd... functions align rectangles to pixels and call these functions. Coordinates are relative to
// the frame's client area.
//
// Each art file is loaded only once, and its texture is kept until the shutdown. So buttons with the same art share
// one texture.
//
// All builders return a new handle, or null if there is nothing to build.
#pragma once
#include "engine/frame/frame.h"
#include "engine/gr/mat/grmat.h"

// Frames are flat and drawn in order, so they need no depth test.
constexpr u32 FRAME_MATERIAL_FLAGS = GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_NO_DEPTH_WRITE |
                                     GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG |
                                     GR_MATERIAL_NO_MULTISAMPLE;

constexpr u32 FRAME_TEXFLAGS_FADES = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_ALPHA;
// Also multiplies the texture with the model's colour.
constexpr u32 FRAME_TEXFLAGS_TINTED = FRAME_TEXFLAGS_FADES | GR_TEXFLAG_CONSTANT_COLOR;

inline HGrMaterial FrameMaterialCreate(HGrTexture texture, GrTexOp texOp, u32 texFlags = 0,
                                       u32 sortOrder = GR_SORT_DEFAULT) {
    return GrMaterialCreate(texture, texOp, texFlags, FRAME_MATERIAL_FLAGS, sortOrder);
}
HGrMaterial FrameArtMaterial(const FrameArt & art);
struct GrColorAdjustment;
void FrameImageListAdjustColor(HFrameImageList list, const GrColorAdjustment & adjustment);  // of all images

HGrModel FrameModelCreateQuad(const Rect2f & rect, const FrameUvRect & uvRect, HGrMaterial material);
HGrModel FrameModelCreateArt(const Rect2f & rect, const FrameArt & art, const FrameArtRegion & region);
// If the rectangle is flipped (x0 > x1 or y0 > y1), the art is mirrored.
HGrModel FrameModelCreateArtSliced(const Rect2f & rect, const FrameArt & art, const FrameInsets & borders);
HGrModel FrameModelCreateColor(const Rect2f & rect, u32 color);  // ARGB
// Inside of the rectangle.
HGrModel FrameModelCreateOutline(const Rect2f & rect, f32 thickness, u32 color, u32 dashes);

// For models that were built with a size of 1 x 1.
void FrameModelStretch(HGrModel model, const Rect2f & rect);

void FrameArtFlush();  // frees all cached textures and materials
