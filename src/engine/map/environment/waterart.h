// waterart.h - what the water is drawn with when a map brings no pictures of its own: its waves, and its disc.
#pragma once
#include "engine/gr/grhandle.h"

// How steep the surface is in each direction; repeats at its edges.
HGrTexture WaterCreateWaves();
HGrGeoset WaterCreateDisc(f32 radius);  // finer towards its middle
