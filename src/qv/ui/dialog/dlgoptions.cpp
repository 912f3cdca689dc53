#include "qv/ui/dialog/dlgoptions.h"

FrameId DlgOptionsCreate(FrameId, u32, u32) { return FRAME_NONE; }
