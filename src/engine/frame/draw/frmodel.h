// frmodel.h - the models that frames are painted with: a picture, a panel of nine pieces, an outline.
//
// FrameContentAdd... move their rectangle to whole pixels and come here. Coordinates are the frame's own.
//
// The texture of an art file is read once and kept until the interface shuts down, so a hundred buttons are drawn with
// one texture and one material.
//
// Every builder gives a new handle, or null when there is nothing to build.
#pragma once
#include "engine/frame/frame.h"
#include "engine/gr/mat/grmat.h"

// Frames lie flat on the screen, in the order in which they are drawn.
constexpr u32 FRAME_MATERIAL_FLAGS = GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_NO_DEPTH_WRITE |
                                     GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG |
                                     GR_MATERIAL_NO_MULTISAMPLE;

constexpr u32 FRAME_TEXFLAGS_FADES = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_ALPHA;
// By the model's colour.
constexpr u32 FRAME_TEXFLAGS_TINTED = FRAME_TEXFLAGS_FADES | GR_TEXFLAG_CONSTANT_COLOR;

inline HGrMaterial FrameMaterialCreate(HGrTexture texture, GrTexOp texOp, u32 texFlags,
                                       u32 sortOrder = GR_SORT_DEFAULT) {
    return GrMaterialCreate(texture, texOp, texFlags, FRAME_MATERIAL_FLAGS, sortOrder);
}
HGrMaterial FrameArtMaterial(const FrameArt & art);

HGrModel FrameModelQuad(const Rect2f & rect, const FrameUvRect & texels, HGrMaterial material);
HGrModel FrameModelArt(const Rect2f & rect, const FrameArt & art, const FrameArtRegion & region);
// A rectangle turned upside down, or left to right, mirrors the art.
HGrModel FrameModelArtSliced(const Rect2f & rect, const FrameArt & art, const FrameInsets & borders);
HGrModel FrameModelColor(const Rect2f & rect, u32 color);                               // ARGB
HGrModel FrameModelOutline(const Rect2f & rect, f32 thickness, u32 color, u32 dashes);  // inside of it

void FrameModelStretch(HGrModel model, const Rect2f & rect);  // one that was built a unit wide and high

void FrameArtFlush();  // gives up what is kept
