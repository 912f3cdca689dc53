// mapart.h - images of the map window and the world map, also used by the content builder. Icons that the compass
// shows, too, are in compassart.h.
#pragma once
#include "qv/const/constskin.h"

// Opacity of the detailed images at the edge of the explored area: from hidden, top left, to visible.
constexpr SkinArt MAP_ART_COVER = SkinStretched(52024, {32, 32});
// Clouds over the zoomed-out map.
constexpr SkinArt MAP_ART_CLOUDS = SkinStretched(78881, {256, 256});
constexpr SkinArt MAP_ART_CLOUDS_2 = SkinStretched(78880, {256, 256});
// Cloud shadows on the zoomed-in map; white darkens most.
constexpr SkinArt MAP_ART_SHADOWS = SkinStretched(72304, {256, 256});
constexpr SkinArt MAP_ART_GRAIN = SkinStretched(72168, {128, 128});  // paper texture; white darkens most
constexpr SkinArt MAP_ART_STEP = SkinStretched(66630, {16, 16});     // a footprint of the player's trail
constexpr SkinArt MAP_ART_MARKER_GLOW = SkinStretched(191421, {64, 64});
// Bands along the frontier, one per faction. v = 0 is the frontier, v = 1 the outer edge of the band.
constexpr SkinArt MAP_ART_FRONTIER[] = {SkinStretched(265588, {64, 64}), SkinStretched(265590, {64, 64})};

constexpr SkinArt MAP_CURSOR_DRAG = SkinCustom(89821, {32, 32});
constexpr Coord2i MAP_CURSOR_DRAG_HOTSPOT = {6, 6};
constexpr SkinArt MAP_CURSOR_ZOOM_IN = SkinCustom(52793, {32, 32});  // a click on the world map will zoom in
constexpr SkinArt MAP_CURSOR_ZOOM_OUT = SkinCustom(52795, {32, 32});
constexpr Coord2i MAP_CURSOR_ZOOM_HOTSPOT = {11, 11};
