// stuff.h - how the stuffs look that things are made of: cloth, leather, metal, and the noise that makes them worn.
#pragma once
#include "sandbox/builder/model/skin.h"

f32 Noise(const Coord3f & p);  // hills between random heights, one a unit; 0 to 1
f32 Grain(const Coord3f & p);  // finer noise over coarser

constexpr f32 Band(f32 value, f32 low, f32 high, f32 soft = 0.1f) {  // 1 between, 0 outside
    return SmoothStep(low - soft, low + soft, value) * SmoothStep(high + soft, high - soft, value);
}

constexpr Color DYE = {0.55f, 0.20f, 0.17f}, HIDE = {0.33f, 0.21f, 0.13f}, DARK_HIDE = {0.17f, 0.115f, 0.08f};
constexpr Color GOLD = {0.74f, 0.56f, 0.25f}, LINEN = {0.66f, 0.60f, 0.50f}, STEEL = {0.60f, 0.62f, 0.66f};
constexpr Color WOOD = {0.40f, 0.27f, 0.16f};

f32 Light(const SurfacePoint & spot);
Color Cloth(const SurfacePoint & spot, const Color & color);
Color Leather(const SurfacePoint & spot, const Color & color);
Color Metal(const SurfacePoint & spot, const Color & color);
Color Wood(const SurfacePoint & spot, const Color & color, const Coord3f & along);
Color Rock(const SurfacePoint & spot, const Color & color);
// Stones of about this size, laid in courses; round things have them around their middle.
Color Masonry(const SurfacePoint & spot, const Color & color, f32 size, bool isRound = false);
constexpr Color STONE = {0.50f, 0.48f, 0.46f}, SANDSTONE = {0.70f, 0.57f, 0.38f};

// What is carved from a solid and follows one bone.
struct RigidMeshParams {
    f32 cellSize;       // the smallest thing that shows
    u32 maxTriangles;  // of the right half when it is even
    u32 width = 128;
    u32 height = 128;
    bool isMirrored = false;  // alike on both sides of x = 0
    Painter painter;
};
Mesh MeshMakeRigid(const SdfModel & solid, const MeshBounds & box, const RigidMeshParams & plan);
