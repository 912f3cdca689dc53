// cubemap.h - images of the surroundings at certain positions, reflected by shiny surfaces.
#pragma once
#include "engine/map/mapint.h"

CubeMapLayer * CubeMapsCreate();
CubeMapLayer * CubeMapsImport(MsReader data);  // null: damaged
void CubeMapsDestroy(CubeMapLayer * cubeMaps);

// Returns the nearest cube map. Owned by the layer.
HGrTexture CubeMapsFind(CubeMapLayer * cubeMaps, const Coord3f & point);
HGrTexture CubeMapsGet(CubeMapLayer * cubeMaps, u32 selector);  // returns a new handle, or null
