// waterart.h - generated default waves, and the mesh of the water surface.
#pragma once
#include "engine/gr/grhandle.h"

// A tileable map of the surface's slope in x and y.
HGrTexture WaterCreateWaves();
HGrGeoset WaterCreateDisc(f32 radius);  // rings are denser toward the centre
