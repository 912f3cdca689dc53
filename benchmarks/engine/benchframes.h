// benchframes.h - starts the frame system on a device that draws nothing.
#pragma once
#include "base/rtl/prop.h"
#include "engine/frame/draw/frcontent.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grqueue.h"

inline void BenchFramesStart() {
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
    GrDeviceCreate(GR_INTERFACE_DX9);
    FrameSetScreenSize({1920, 1080});
    FrameMakeRoot();
}
