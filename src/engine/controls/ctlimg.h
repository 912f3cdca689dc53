// ctlimg.h - a picture of any material, fitted into the frame.
//
// It has no class below it. What the mouse does to it, its parent hears.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLIMG_STYLE_COVER = 0x2000;         // as large as the frame needs, cut on both sides alike
constexpr u32 CTLIMG_STYLE_COVER_ORIGIN = 0x4000;  // ... at the right or the bottom alone
// As large as fits, in the middle. Without a style it is stretched.
constexpr u32 CTLIMG_STYLE_CONTAIN = 0x8000;

struct CtlImage {
    HGrMaterial material = nullptr;
    Coord2f size = {0, 0};  // its natural one
    FrameUvRect texels;
};
struct CtlImgTransform {  // of one texture layer of the material
    u32 layer;
    f32 rows[3][4];
};

void CtlImgProc(const FrameMsg & msg);  // createParam: a CtlImage, or null

void CtlImgSetImage(FrameId img, const CtlImage & image);  // keeps a handle of its own
void CtlImgSetTexTransforms(FrameId img, u32 count, const CtlImgTransform * transforms);
Coord2f CtlImgMapToFrame(FrameId img, const Coord2f & texel);  // 0 to 1, from the top left
Coord2f CtlImgMapToImage(FrameId img, const Coord2f & point);

void CtlImgNotifyMouse(const FrameMsg & msg);  // for controls of the same kind
