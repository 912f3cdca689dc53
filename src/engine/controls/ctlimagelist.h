// ctlimagelist.h - one picture of an image list. Notifies as CtlImg does.
#pragma once
#include "engine/controls/ctlimg.h"

struct CtlListImage {
    HFrameImageList list = nullptr;
    u32 image = ~0u;  // none
};

void CtlImageListProc(const FrameMsg & msg);  // createParam: a CtlListImage, or null

void CtlImageListSetImage(FrameId control, HFrameImageList list, u32 image);  // keeps a handle of its own
void CtlImageListSetIndex(FrameId control, u32 image);
u32 CtlImageListGetIndex(FrameId control);
CtlListImage CtlImageListGetImage(FrameId control);  // with a handle for the caller, who closes it
