// Debug model of the walls and obstacles on the ground.
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/path/pathint.h"

namespace {
constexpr f32 WALL_HALF_HEIGHT = 100;  // above and below the ground
constexpr u32 MAX_INDICES = 60000;

struct WallBuilder {
    TArray<Coord3f> vertices;
    TArray<u16> indices;
    TArray<HGrGeoset> geosets;

    void AddWall(const Coord2f & a, const Coord2f & b) {
        if (a == b) return;
        const u16 first = static_cast<u16>(vertices.Count());
        const f32 za = MapGetAltitude({a.x, a.y}), zb = MapGetAltitude({b.x, b.y});
        for (const Coord3f & vertex :
             {Coord3f{a.x, a.y, za + WALL_HALF_HEIGHT}, Coord3f{a.x, a.y, za - WALL_HALF_HEIGHT},
              Coord3f{b.x, b.y, zb - WALL_HALF_HEIGHT}, Coord3f{b.x, b.y, zb + WALL_HALF_HEIGHT}})
            vertices.Add(vertex);
        for (const u32 corner : {0u, 1u, 2u, 0u, 2u, 3u}) indices.Add(static_cast<u16>(first + corner));
        if (indices.Count() > MAX_INDICES) FlushGeoset();
    }
    void FlushGeoset() {
        if (indices.IsEmpty()) return;
        geosets.Add(GrGeosetCreate(
            {vertices.Count(), GR_FVF_POSITION, vertices.Data(), indices.Count(), indices.Data()}));
        vertices.Clear();
        indices.Clear();
    }
};
}  // namespace

// Adds the parts of a horizontal edge that no neighbour shares.
static void AddHorizontalWalls(const PathState & path, const PathTrapezoid & trapezoid, bool isTop,
                               WallBuilder * walls) {
    const f32 y = isTop ? trapezoid.top : trapezoid.bottom;
    f32 coveredX = isTop ? trapezoid.topLeft : trapezoid.bottomLeft;
    for (const u32 neighbour : isTop ? trapezoid.above : trapezoid.below) {
        if (neighbour == PATH_NONE) continue;
        const PathTrapezoid & neighbourTrapezoid = path.trapezoids[neighbour];
        const f32 left = isTop ? neighbourTrapezoid.bottomLeft : neighbourTrapezoid.topLeft;
        if (left > coveredX) walls->AddWall({coveredX, y}, {left, y});
        coveredX = MathMax(coveredX, isTop ? neighbourTrapezoid.bottomRight : neighbourTrapezoid.topRight);
    }
    const f32 right = isTop ? trapezoid.topRight : trapezoid.bottomRight;
    if (right > coveredX) walls->AddWall({coveredX, y}, {right, y});
}

void PathToggleDebugModel(PathState * path, u32 color) {
    if (path->debugModel) {
        HandleClose(std::exchange(path->debugModel, nullptr));
        return;
    }
    WallBuilder walls;
    for (const PathTrapezoid & t : path->trapezoids) {
        if (t.plane) continue;
        if (t.portals[PATH_LEFT] == PATH_NONE) walls.AddWall({t.topLeft, t.top}, {t.bottomLeft, t.bottom});
        if (t.portals[PATH_RIGHT] == PATH_NONE) walls.AddWall({t.topRight, t.top}, {t.bottomRight, t.bottom});
        for (const bool isTop : {true, false}) AddHorizontalWalls(*path, t, isTop, &walls);
    }
    walls.FlushGeoset();
    for (const PathObstacle & obstacle : path->obstacles.obstacles) {
        constexpr u32 SEGMENTS = 16;
        const f32 z = MapGetAltitude({obstacle.x, obstacle.y});
        walls.geosets.Add(GrBuildCylinderGeoset({obstacle.x, obstacle.y}, obstacle.radius,
                                                z - WALL_HALF_HEIGHT, z, SEGMENTS));
    }
    if (walls.geosets.IsEmpty()) return;

    const HGrMaterial material = GrMaterialCreateSolid(color, GR_MATERIAL_DISABLE_CULLING);
    TArray<HGrMaterial> materials;
    for (u32 i = 0; i < walls.geosets.Count(); ++i) materials.Add(material);
    path->debugModel = GrModelCreate(walls.geosets.Count(), walls.geosets.Data(), materials.Data());
    HandleClose(material);
    for (const HGrGeoset geoset : walls.geosets) HandleClose(geoset);
    GrModelResetTransform(path->debugModel);
}

void PathAddDebugModel(PathState * path, TArray<HGrModel> * models) {
    if (path->debugModel) models->Add(path->debugModel);
}
