// ctlimagelist.h - a control that shows one image of an image list. Sends the same notifications as CtlImg.
#pragma once
#include "engine/controls/ctlimg.h"

struct CtlListImage {
    HFrameImageList list = nullptr;
    u32 imageIndex = ~0u;  // ~0u: none
};

void CtlImageListProc(const FrameMsg & msg);  // createParam: a CtlListImage, or null

// Adds its own reference to the list.
void CtlImageListSetImage(FrameId control, HFrameImageList list, u32 image);
void CtlImageListSetIndex(FrameId control, u32 image);
u32 CtlImageListGetIndex(FrameId control);
CtlListImage CtlImageListGetImage(FrameId control);  // the caller closes the list
