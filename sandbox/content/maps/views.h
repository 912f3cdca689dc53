// views.h - images of maps as seen from the ground: for lists, cards and loading screens.
#pragma once
#include "sandbox/builder/image.h"
#include "sandbox/builder/map/mapfile.h"
#include <map>

struct View {
    Image square;
    Image loadingScreen;  // for loading screens; empty if the map uses another one's
};
using Views = std::map<u32, View>;  // by map id

// renders all locations that use the map file
void RenderLocationViews(u32 mapFile, const MapFile & map, Views * views);
void WriteLocationViews(const Views & views);
