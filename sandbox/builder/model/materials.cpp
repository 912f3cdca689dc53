#include "sandbox/builder/model/materials.h"
#include <algorithm>

f32 Noise(const Coord3f & p) {
    const f32 fx = std::floor(p.x), fy = std::floor(p.y), fz = std::floor(p.z);
    const i32 x = static_cast<i32>(fx), y = static_cast<i32>(fy), z = static_cast<i32>(fz);
    const f32 u = SmoothStep(0, 1, p.x - fx), v = SmoothStep(0, 1, p.y - fy), w = SmoothStep(0, 1, p.z - fz);
    const auto row = [&](i32 dy, i32 dz) {
        const u32 rowY = static_cast<u32>(y + dy), rowZ = static_cast<u32>(z + dz);
        return Mix(HashFraction(static_cast<u32>(x), rowY, rowZ),
                   HashFraction(static_cast<u32>(x + 1), rowY, rowZ), u);
    };
    return Mix(Mix(row(0, 0), row(1, 0), v), Mix(row(0, 1), row(1, 1), v), w);
}
f32 Grain(const Coord3f & p) {
    return Noise(p * 1.3f) * 0.5f + Noise(p * 3.1f) * 0.3f + Noise(p * 7.3f) * 0.2f;
}

f32 SurfaceLight(const SurfacePoint & point) {
    return (0.42f + 0.58f * point.ambientOcclusion) * point.detailLight;
}

Color ClothColor(const SurfacePoint & point, const Color & color) {
    return color * (SurfaceLight(point) * (0.9f + 0.2f * Noise({point.position.x * 9, point.position.y * 9,
                                                                point.position.z * 2})));
}

Color LeatherColor(const SurfacePoint & point, const Color & color) {
    const f32 wear = SmoothStep(0.55f, 0.8f, Grain(point.position * 0.8f));
    return color * (SurfaceLight(point) * (0.78f + 0.35f * Grain(point.position) + 0.18f * wear));
}

// Reflects a bright sky, a dark tree line and warm ground.
Color MetalColor(const SurfacePoint & point, const Color & color) {
    const f32 upFacing = -point.normal.z + 0.12f * (Grain(point.position * 1.7f) - 0.5f);
    const f32 sky = SmoothStep(-0.05f, 0.75f, upFacing),
              treeLine = SmoothBand(upFacing, -0.25f, 0.05f, 0.18f),
              ground = SmoothStep(-0.2f, -0.8f, upFacing);
    // The metal reflects an imaginary landscape: a bright sky, dark trees on the horizon, and the ground.
    const Color shine = {0.55f + 0.72f * sky - 0.16f * treeLine + 0.12f * ground,
                         0.55f + 0.74f * sky - 0.16f * treeLine + 0.06f * ground,
                         0.57f + 0.80f * sky - 0.14f * treeLine};
    const f32 light = SurfaceLight(point) * (0.9f + 0.2f * Grain(point.position * 2.3f));
    return {color.r * shine.r * light, color.g * shine.g * light, color.b * shine.b * light};
}

Color WoodColor(const SurfacePoint & point, const Color & color, const Coord3f & grainDirection) {
    // stretches the noise along the grain
    const Coord3f stretchedPosition =
        point.position - grainDirection * (MathDot3(point.position, grainDirection) * 0.93f);
    return color * (SurfaceLight(point) *
                    (0.72f + 0.35f * Noise(stretchedPosition * 5) + 0.25f * Noise(stretchedPosition * 13)));
}

Color RockColor(const SurfacePoint & point, const Color & color) {
    const f32 moss = SmoothStep(
        0.55f, 0.75f, Noise(point.position * 0.05f + Coord3f{7, 0, 0}) * (0.7f - 0.5f * point.normal.z));
    return Mix(color, Color{0.26f, 0.33f, 0.20f}, moss * 0.65f) *
           (SurfaceLight(point) * (0.66f + 0.68f * Grain(point.position * 0.22f)));
}

Color MasonryColor(const SurfacePoint & point, const Color & color, f32 stoneSize, MasonryShape shape) {
    const Coord3f & p = point.position;
    const f32 rowPosition = (-p.z + 500) / (stoneSize * MASONRY_COURSE_HEIGHT),
              rowIndex = std::floor(rowPosition);
    const bool isTop = std::fabs(point.normal.z) > 0.8f;
    const f32 horizontalPosition = shape == ROUND_MASONRY ? std::atan2(p.x, p.y) * std::hypot(p.x, p.y)
                                   : std::fabs(point.normal.x) > std::fabs(point.normal.y) ? p.y
                                                                                           : p.x;
    const f32 columnPosition = horizontalPosition / stoneSize + 0.5f * std::fmod(rowIndex, 2.0f) +
                               0.2f * HashFraction(static_cast<u32>(rowIndex), 0, 3),
              columnIndex = std::floor(columnPosition);
    const f32 jointDistance = std::min(
        std::min(columnPosition - columnIndex, columnIndex + 1 - columnPosition) * stoneSize,
        std::min(rowPosition - rowIndex, rowIndex + 1 - rowPosition) * stoneSize * MASONRY_COURSE_HEIGHT);
    const f32 brightness =
        HashFraction(static_cast<u32>(rowIndex), static_cast<u32>(static_cast<i32>(columnIndex)), 9);
    const f32 jointBrightness = isTop ? 1 : SmoothStep(stoneSize * 0.02f, stoneSize * 0.07f, jointDistance);
    return RockColor(point, color) * ((0.80f + 0.36f * brightness) * (0.50f + 0.50f * jointBrightness));
}

Mesh MeshMakeRigid(const SdfModel & model, const MeshBounds & bounds, const RigidMeshParams & params) {
    TriangleMesh triangleMesh = TriangleMeshMake(
        model, bounds, params.cellSize,
        params.isMirrored ? std::vector<MeshClipPlane>{MESH_MIRROR_PLANE} : std::vector<MeshClipPlane>{});
    TriangleMeshSimplify(&triangleMesh, params.maxTriangles, [](const Coord3f &) { return 1.0f; });
    MeshParams meshParams = {};
    meshParams.model = &model, meshParams.width = params.width, meshParams.height = params.height,
    meshParams.painter = params.painter;
    meshParams.isMirrored = params.isMirrored, meshParams.normalStep = params.cellSize * 0.35f,
    meshParams.occlusionRange = params.cellSize * 5;
    return MeshMake(triangleMesh, meshParams);
}

Mesh MeshMakeRigid(const SolidParts & parts, const MeshBounds & bounds, RigidMeshParams params) {
    SdfModel model;
    for (const SolidPart & part : parts) model.Add(part.shape, part.blend);
    params.painter = [&](const SurfacePoint & point) {
        const SolidPart & part = *std::ranges::min_element(
            parts, {}, [&](const SolidPart & candidate) { return candidate.shape.distance(point.position); });
        const Color color = part.paint(point, part.color);
        return part.isDyed ? LayerColors{color, color} : LayerColors{color};
    };
    return MeshMakeRigid(model, bounds, params);
}
