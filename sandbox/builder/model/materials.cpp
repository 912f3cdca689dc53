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

static Color BareRockColor(const SurfacePoint & point, const Color & color) {
    return color * (SurfaceLight(point) * (0.66f + 0.68f * Grain(point.position * 0.22f)));
}

static Color MossColor(const Color & stone) { return {0.56f * stone.r, 0.70f * stone.g, 0.42f * stone.b}; }

Color RockColor(const SurfacePoint & point, const Color & color) {
    const f32 patches = Noise(point.position * 0.05f + Coord3f{7, 0, 0}) * (0.7f - 0.5f * point.normal.z),
              moss = SmoothStep(0.55f, 0.75f, patches + 0.25f * (Noise(point.position * 0.6f) - 0.5f));
    return BareRockColor(point, Mix(color, MossColor(color), moss * 0.7f));
}

namespace {

struct MasonryStone {
    f32 edgeDistance;  // from its nearest joint, in units
    u32 column, row;
};

// along, up: position on the wall. ringStones: number of stones around a tower, or 0
MasonryStone FindCoursedStone(f32 along, f32 up, f32 stoneSize, u32 ringStones, bool isTop) {
    const f32 courseHeight = stoneSize * MASONRY_COURSE_HEIGHT, course = up / courseHeight,
              row = std::floor(course), position = along / stoneSize + 0.3f + 0.5f * std::fmod(row, 2.0f);
    const u32 rowIndex = static_cast<u32>(static_cast<i32>(row));
    const auto toIndex = [=](f32 column) {
        const i32 index = static_cast<i32>(column), count = static_cast<i32>(ringStones);
        return static_cast<u32>(ringStones ? (index % count + count) % count : index);
    };
    const auto getJoint = [=](f32 column) {  // stones differ in width
        return column + 0.36f * (HashFraction(rowIndex, toIndex(column), 3) - 0.5f);
    };
    f32 column = std::floor(position);
    if (position < getJoint(column)) --column;
    if (position >= getJoint(column + 1)) ++column;
    // The top of a wall shows only the joints between the stones of its last course.
    const f32 across = std::min(position - getJoint(column), getJoint(column + 1) - position) * stoneSize,
              down = isTop ? stoneSize : std::min(course - row, row + 1 - course) * courseHeight,
              radius = 0.12f * stoneSize;
    const f32 corner = radius - std::hypot(std::max(radius - across, 0.0f), std::max(radius - down, 0.0f));
    return {std::min({across, down, corner}), toIndex(column), rowIndex};
}

MasonryStone FindRubbleStone(f32 along, f32 up, f32 stoneSize) {
    const f32 x = along / stoneSize, y = up / (stoneSize * 0.72f), column = std::floor(x),
              row = std::floor(y);
    MasonryStone nearest = {};
    f32 minDistance = 9, nextDistance = 9;
    for (i32 i = 0; i < 9; ++i) {
        const f32 cellX = column + static_cast<f32>(i % 3 - 1), cellY = row + static_cast<f32>(i / 3 - 1);
        const u32 columnIndex = static_cast<u32>(static_cast<i32>(cellX)),
                  rowIndex = static_cast<u32>(static_cast<i32>(cellY));
        const f32 dx = std::fabs(x - cellX - 0.1f - 0.8f * HashFraction(columnIndex, rowIndex, 5)),
                  dy = std::fabs(y - cellY - 0.1f - 0.8f * HashFraction(columnIndex, rowIndex, 6));
        const f32 distance = 0.5f * (dx + dy) + 0.5f * std::hypot(dx, dy);  // between a diamond and a circle
        if (distance < minDistance) {
            nextDistance = minDistance, minDistance = distance;
            nearest.column = columnIndex, nearest.row = rowIndex;
        } else
            nextDistance = std::min(nextDistance, distance);
    }
    nearest.edgeDistance = (nextDistance - minDistance) * 0.4f * stoneSize;
    return nearest;
}

}  // namespace

Color MasonryColor(const SurfacePoint & point, const Color & color, f32 stoneSize, MasonryShape shape) {
    const Coord3f & p = point.position;
    const bool isTop = std::fabs(point.normal.z) > 0.8f;
    u32 ringStones = 0;
    f32 along = std::fabs(point.normal.x) > std::fabs(point.normal.y) ? p.y : p.x;
    if (shape == ROUND_MASONRY) {
        // Rounded, so that joints stay vertical where the radius changes.
        constexpr f32 RADIUS_STEP = 15;
        const f32 radius = std::max(std::round(std::hypot(p.x, p.y) / RADIUS_STEP), 1.0f) * RADIUS_STEP;
        ringStones = static_cast<u32>(TWO_PI * radius / stoneSize + 0.5f);
        along = (std::atan2(p.x, p.y) / TWO_PI + 1) * static_cast<f32>(ringStones) * stoneSize;
    }
    const auto findStone = [&](f32 up) {
        return shape == RUBBLE_MASONRY ? FindRubbleStone(along, up, stoneSize)
                                       : FindCoursedStone(along, up, stoneSize, ringStones, isTop);
    };
    const f32 up = (isTop && shape == RUBBLE_MASONRY ? p.y : -p.z) - MASONRY_ORIGIN,
              jointWidth = std::min(0.06f * stoneSize, 1.2f);
    // Stones bulge and are rough. Light from above shows both.
    const auto getHeight = [&](f32 offset) {
        const Coord3f rough = p * 0.45f - Coord3f{0, 0, 0.45f * offset};
        return 1.3f * SmoothStep(0, 0.2f * stoneSize, findStone(up + offset).edgeDistance) +
               0.9f * Noise(rough) + 0.6f * Noise(rough * 2.3f);
    };
    constexpr f32 STEP = 0.6f, CONTRAST = 0.3f;
    const f32 light = isTop ? 1 : std::clamp(1 + CONTRAST * (getHeight(-STEP) - getHeight(STEP)), 0.7f, 1.3f);
    const MasonryStone stone = findStone(up);
    const f32 joint = SmoothStep(0.3f * jointWidth, 0.3f * jointWidth + 0.7f, stone.edgeDistance),
              shade = HashFraction(stone.row, stone.column, 9),
              warmth = HashFraction(stone.row, stone.column, 10) - 0.5f;
    const Color tinted = {color.r * (1 + 0.08f * warmth), color.g, color.b * (1 - 0.12f * warmth)};
    return BareRockColor(point, tinted) * ((0.80f + 0.36f * shade) * light * (0.52f + 0.48f * joint));
}

Color DampStoneColor(const SurfacePoint & point, const Color & stone, f32 height) {
    const f32 reach = 9 + 22 * Noise(point.position * 0.07f) * Noise(point.position * 0.21f),
              damp = SmoothStep(reach, 0.3f * reach, height),
              moss = damp * SmoothStep(0.45f, 0.6f, Grain(point.position * 0.17f));
    return Mix(stone * (1 - 0.32f * damp), MossColor(stone), moss);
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
