// locationimages.h - chooses the icons of a location on the world map, by its type and world, the character's
// progress there, and the faction that controls it.
#pragma once
#include "qv/ui/game/worldmap/locationart.h"
#include <vector>

struct LocationImage {
    enum Kind : u8 {
        ICON,                // an image of an icon list
        FACTION_BACKGROUND,  // in the colour of the controlling faction
        EMBLEM,              // of the controlling guild
        UNKNOWN,             // a coloured square: no icon exists
    };
    Kind kind;
    u8 iconList;     // a LocationIconList
    u8 imageIndex;   // in the list; other kinds: 1 if hovered
    bool isPulsing;  // marks an unfinished mission

    bool IsHovered() const { return imageIndex; }  // of all kinds but ICON
    bool operator==(const LocationImage &) const = default;
};

struct LocationImageParams {
    bool isZoomedOut;  // the complete world is visible
    bool isHovered;
    bool isHardMode;
};
// Returns the images from bottom to top.
std::vector<LocationImage> LocationGetImages(u32 map, const LocationImageParams & params);
