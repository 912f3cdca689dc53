// mapart.h - the pictures of both maps. Who paints them reads these rows too. Signs that the compass shows as well stand
// in compassart.h.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt MAP_ART_COVER = SkinWhole(52024, {32, 32});  // from hidden, top left, to clear
// These two drift over what is seen from afar.
constexpr SkinArt MAP_ART_CLOUDS = SkinWhole(78881, {256, 256});
constexpr SkinArt MAP_ART_CLOUDS_2 = SkinWhole(78880, {256, 256});
// Of clouds, over what is near; white darkens.
constexpr SkinArt MAP_ART_SHADOWS = SkinWhole(72304, {256, 256});
constexpr SkinArt MAP_ART_GRAIN = SkinWhole(72168, {128, 128});  // of the paper; white darkens
constexpr SkinArt MAP_ART_STEP = SkinWhole(66630, {16, 16});     // where the player has walked
constexpr SkinArt MAP_ART_MARKER_GLOW = SkinWhole(191421, {64, 64});
// Along a frontier, on its own side: v = 0 is the line itself.
constexpr SkinArt MAP_ART_FRONTIER[] = {SkinWhole(265588, {64, 64}), SkinWhole(265590, {64, 64})};

constexpr SkinArt MAP_CURSOR_DRAG = SkinCustom(89821, {32, 32});
constexpr Coord2i MAP_CURSOR_DRAG_HOTSPOT = {6, 6};
constexpr SkinArt MAP_CURSOR_ZOOM_IN = SkinCustom(52793, {32, 32});  // what a click on the world does
constexpr SkinArt MAP_CURSOR_ZOOM_OUT = SkinCustom(52795, {32, 32});
constexpr Coord2i MAP_CURSOR_ZOOM_HOTSPOT = {11, 11};
