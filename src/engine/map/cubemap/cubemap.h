// cubemap.h - what shining things mirror, a picture of the surroundings for each of some places.
#pragma once
#include "engine/map/mapint.h"

CubeMapLayer * CubeMapsCreate();
CubeMapLayer * CubeMapsImport(MsReader data);  // null: damaged
void CubeMapsDestroy(CubeMapLayer * cubeMaps);

// The nearest; stays the layer's own.
HGrTexture CubeMapsFind(CubeMapLayer * cubeMaps, const Coord3f & point);
HGrTexture CubeMapsGet(CubeMapLayer * cubeMaps, u32 selector);  // a new handle, or null
