// materials.h - painters for common materials: cloth, leather, metal, wood, stone.
#pragma once
#include "sandbox/builder/model/mesh.h"

f32 Noise(const Coord3f & p);  // value noise with one cell per unit, 0 to 1
f32 Grain(const Coord3f & p);  // three octaves of noise, 0 to 1

// 1 between low and high, 0 outside, with smooth edges
constexpr f32 SmoothBand(f32 value, f32 low, f32 high, f32 edge = 0.1f) {
    return SmoothStep(low - edge, low + edge, value) * SmoothStep(high + edge, high - edge, value);
}

constexpr Color DYE = {0.55f, 0.20f, 0.17f}, HIDE = {0.33f, 0.21f, 0.13f}, DARK_HIDE = {0.17f, 0.115f, 0.08f};
constexpr Color GOLD = {0.74f, 0.56f, 0.25f}, LINEN = {0.66f, 0.60f, 0.50f}, STEEL = {0.60f, 0.62f, 0.66f};
constexpr Color WOOD = {0.40f, 0.27f, 0.16f};

f32 SurfaceLight(const SurfacePoint & point);
Color ClothColor(const SurfacePoint & point, const Color & color);
Color LeatherColor(const SurfacePoint & point, const Color & color);
Color MetalColor(const SurfacePoint & point, const Color & color);
Color WoodColor(const SurfacePoint & point, const Color & color, const Coord3f & grainDirection);
Color RockColor(const SurfacePoint & point, const Color & color);

enum MasonryShape : u32 {
    STRAIGHT_MASONRY,
    ROUND_MASONRY,   // the courses run around the z axis
    RUBBLE_MASONRY,  // irregular stones without courses
};
constexpr f32 MASONRY_COURSE_HEIGHT = 0.55f;  // relative to stoneSize
constexpr f32 MASONRY_ORIGIN = -500;          // height of the first course, far below the ground
Color MasonryColor(const SurfacePoint & point, const Color & color, f32 stoneSize,
                   MasonryShape shape = STRAIGHT_MASONRY);
// Stone that is damp and mossy at the foot of a wall. height: above the ground
Color DampStoneColor(const SurfacePoint & point, const Color & stone, f32 height);
constexpr Color STONE = {0.50f, 0.48f, 0.46f}, SANDSTONE = {0.70f, 0.57f, 0.38f};

// for a mesh that follows a single bone
struct RigidMeshParams {
    f32 cellSize;      // size of the smallest visible detail
    u32 maxTriangles;  // of the right half if mirrored
    u32 width = 128;
    u32 height = 128;
    bool isMirrored = false;  // symmetric about x = 0
    Painter painter;
};
Mesh MeshMakeRigid(const SdfModel & model, const MeshBounds & bounds, const RigidMeshParams & params);

// A shape with its own material. The painter of a mesh made of parts paints each point like the nearest part.
struct SolidPart {
    Sdf shape;
    std::function<Color(const SurfacePoint & point, const Color & color)> paint;
    Color color;
    f32 blend = 0;        // width of the rounded seam to the previous parts
    bool isDyed = false;  // for FINISH_DYED
};
using SolidParts = std::vector<SolidPart>;
// Replaces the painter.
Mesh MeshMakeRigid(const SolidParts & parts, const MeshBounds & bounds, RigidMeshParams params);
