#include "engine/frame/frameint.h"

void FrameTextOnCreate(Frame *) {}
void FrameTextOnState(Frame *, u32) {}
void FrameTextOnDestroy(Frame *) {}

void    FrameContentAddText(FrameId, const FrameText &, FrameLayer, TArray<HGrModel> *) {}
Coord2f FrameMeasureText(FrameId, const FrameText &) { return {}; }
void    FrameTextLayout(FrameId, const FrameText &, FrameTextLayoutParams *, TArray<HGrModel> *) {}

void FrameSetTextStyle(FrameId, u32) {}
u32  FrameGetTextStyle(FrameId) { return 0; }
void FrameDecodeText(FrameId, const CodedChar *, uptr) {}
void FrameCancelDecode(FrameId, uptr) {}
