// locationimages.h - which signs mark a place on the world's map: by its kind, its world, what the character has done
// there, and who holds it.
#pragma once
#include "qv/ui/game/worldmap/locationart.h"
#include <vector>

struct LocationImage {
    enum Kind : u8 {
        SIGN,            // a picture of a list
        FACTION_GROUND,  // in the colour of those who hold the place,
        EMBLEM,          // and that of their guild
        UNKNOWN,         // there is no sign for it
    };
    Kind kind;
    u8 list;  // a LocationIconList
    u8 image;
    bool isPulsing;  // there is something to do
    bool operator==(const LocationImage &) const = default;
};

struct LocationImageParams {
    bool isFar;      // as the whole world is shown
    bool isHovered;  // the pointer is over it
    bool isHard;     // the party goes the harder way
};
// The lowest first.
std::vector<LocationImage> LocationGetImages(u32 map, const LocationImageParams & look);
