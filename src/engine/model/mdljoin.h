// mdljoin.h - what somebody wears as one mesh with one picture: one draw in place of many, for where he is small.
//
// The pictures of the parts lie side by side in the common one, with their colours in them. A vertex follows one bone,
// or two in equal parts.
#pragma once
#include "base/rtl/owner.h"
#include "engine/model/mdlmat.h"
#include <span>

constexpr u32 MDL_JOIN_PARTS = 8;  // at most

struct MdlJoinPart {
    HGrGeoset geoset;
    MdlSurface surface;
    u32 color;  // that of its tint
};

// What is solid, lit, and has nothing but pictures that are laid over each other, each of them once.
bool MdlCanJoin(const MdlSurface & surface, HGrGeoset geoset);

struct MdlJoined {
    // False while the pictures of the parts, or what becomes of them, have still to come: ask again.
    bool Paint(std::span<const MdlJoinPart> parts);
    bool IsAwaited() const;                         // it is painted, and has still to come
    void Join(std::span<const MdlJoinPart> parts);  // the same ones; no mesh: they are too much for one
    HGrMaterial CreateMaterial() const;

    HandleOwner<HGrTexture> picture;
    HandleOwner<HGrGeoset> mesh;
    Coord2u dims[MDL_JOIN_PARTS] = {};  // of each part in the picture
};
