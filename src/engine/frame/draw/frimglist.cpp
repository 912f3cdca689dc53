#include "engine/frame/frameint.h"

HFrameImageList FrameImageListCreate(const FrameImageKind &, Coord2u) { return nullptr; }
HFrameImageList FrameImageListCreateFromArt(const FrameImageKind &, Coord2u, Coord2u, const char16_t *, u32) {
    return nullptr;
}
void        FrameImageListAddLayer(HFrameImageList, const FrameImageKind &) {}
void        FrameImageListSetMaterial(HFrameImageList, u32, u32) {}
Coord2u     FrameImageListGetDims(HFrameImageList) { return {}; }
u32         FrameImageListAlloc(HFrameImageList) { return 0; }
void        FrameImageListFreeImage(HFrameImageList, u32) {}
void        FrameImageListCopy(HFrameImageList, u32, HFrameImageList, u32, FrameImageBlt) {}
void        FrameImageListBlt(HFrameImageList, u32, HGrTexture, Coord2u, u32, FrameImageBlt) {}
void        FrameImageListBltRect(HFrameImageList, u32, Coord2u, HGrTexture, const FrameArtRegion &, u32,
                                  FrameImageBlt) {}
HGrMaterial FrameImageListGetTexture(HFrameImageList, u32, FrameTexels *) { return nullptr; }
HGrTexture  FrameImageListCopyToTexture(HFrameImageList, u32, FrameTexels *) { return nullptr; }
void        FrameContentAddImage(FrameId, const Rect2f &, HFrameImageList, u32, FrameLayer, HGrModel *) {}
