// mdlmerge.h - merges the skins of a distant character into one mesh with one texture, which needs a single draw
// call.
//
// The textures of the parts are arranged side by side in the merged one, including their tints. Each merged vertex
// follows one bone, or two with equal weights.
#pragma once
#include "base/rtl/owner.h"
#include "engine/model/mdlmat.h"
#include <span>

constexpr u32 MDL_MAX_MERGED_PARTS = 8;

struct MdlMergePart {
    HGrGeoset geoset;
    MdlSurface surface;
    u32 color;  // tint of the part
};

// Whether a part can be merged: it must be opaque, lit, and consist of simple layers whose textures do not repeat.
bool MdlCanMerge(const MdlSurface & surface, HGrGeoset geoset);

struct MdlMergedMesh {
    // Composes the merged texture. Returns false while textures are still loading: call it again later.
    bool ComposeTexture(std::span<const MdlMergePart> parts);
    bool IsTexturePending() const;  // the texture is composed, but not on the GPU yet
    // Call with the same parts. `mesh` remains null if they have too many vertices.
    void BuildMesh(std::span<const MdlMergePart> parts);
    HGrMaterial CreateMaterial() const;

    HandleOwner<HGrTexture> texture;
    HandleOwner<HGrGeoset> mesh;
    Coord2u dims[MDL_MAX_MERGED_PARTS] = {};  // size of each part's texture in the merged one
};
