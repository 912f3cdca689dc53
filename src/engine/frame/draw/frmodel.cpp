#include "engine/frame/frameint.h"

void FrameContentAddArt(FrameId, const Rect2f &, const FrameArt &, const FrameArtRegion &, FrameLayer,
                        HGrModel *) {}
void FrameContentAddArtSliced(FrameId, const Rect2f &, const FrameArt &, const FrameInsets &, FrameLayer,
                              HGrModel *) {}
void FrameContentAddArtSlicedThirds(FrameId, const Rect2f &, const FrameArt &, FrameLayer, HGrModel *) {}
void FrameContentAddMaterial(FrameId, const Rect2f &, HGrMaterial, const FrameTexels &, FrameLayer,
                             HGrModel *) {}
void FrameContentAddOutline(FrameId, const Rect2f &, u32, u32, FrameLayer) {}
void FrameContentAddModels(FrameId, u32, const HGrModel *, FrameLayer) {}
void FrameDrawShutdown() {}
