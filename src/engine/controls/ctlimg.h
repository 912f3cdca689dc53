// ctlimg.h - a control that shows an image with any material, stretched or scaled to its frame.
//
// It has no base class. It notifies its parent of mouse input.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLIMG_STYLE_COVER = 0x2000;         // fills the frame; cut off equally on both sides
constexpr u32 CTLIMG_STYLE_COVER_ORIGIN = 0x4000;  // fills the frame; cut off at the right or the bottom
// Completely visible, and centred. Default: stretched to the frame.
constexpr u32 CTLIMG_STYLE_CONTAIN = 0x8000;

struct CtlImage {
    HGrMaterial material = nullptr;
    Coord2f size = {0, 0};  // original size in units
    FrameUvRect uvRect;
};
struct CtlImgTransform {  // for one texture layer of the material
    u32 layer;
    f32 rows[3][4];
};

void CtlImgProc(const FrameMsg & msg);  // createParam: a CtlImage, or null

void CtlImgSetImage(FrameId img, const CtlImage & image);  // adds its own reference to the material
void CtlImgSetTexTransforms(FrameId img, u32 count, const CtlImgTransform * transforms);
Coord2f CtlImgMapToFrame(FrameId img, const Coord2f & uv);  // uv: 0 to 1, from the top left
Coord2f CtlImgMapToImage(FrameId img, const Coord2f & point);

void CtlImgNotifyMouse(const FrameMsg & msg);  // for other controls that show images
