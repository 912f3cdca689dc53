// views.h - what one sees of a place before one is there: in lists, on cards, and on the way.
#pragma once
#include "sandbox/builder/map/mapfile.h"
#include "sandbox/builder/picture.h"
#include <map>

struct View {
    Image square;
    Image onTheWay;  // empty where others are shown
};
using Views = std::map<u32, View>;  // by the place

void ViewsTake(u32 ground, const MapFile & map, Views * views);  // of all places that lie on the ground
void ViewsWrite(const Views & views);
