// Towers, walls, a bridge, a statue and a signpost.
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>

namespace {

// A wall with larger blocks at its foot and its top, whose joints continue those of the courses between them.
Color FortificationColor(const SurfacePoint & point, const Color & stone, f32 courseHeight, f32 footHeight,
                         f32 topHeight, MasonryShape shape = STRAIGHT_MASONRY) {
    const auto toBlock = [=](f32 height) {
        return std::floor((height - MASONRY_ORIGIN) / (2 * courseHeight));
    };
    const f32 height = -point.position.z, block = toBlock(height);
    const bool hasBlocks = block <= toBlock(footHeight) || block >= toBlock(topHeight);
    const f32 stoneSize = courseHeight / MASONRY_COURSE_HEIGHT;
    const MasonryShape blockShape = shape == ROUND_MASONRY ? ROUND_MASONRY : STRAIGHT_MASONRY;
    return DampStoneColor(point,
                          hasBlocks ? MasonryColor(point, stone, 2 * stoneSize, blockShape)
                                    : MasonryColor(point, stone, stoneSize, shape),
                          height);
}

void WriteTower(u32 fileId, const Color & stone, Season season = SUMMER) {
    SdfModel tower;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back. The foundation is deep
    // enough for slopes.
    tower.Add(SdfLoft(
        ZUp(0, 0, -60), ZUp(0, 0, 214), VEC_FRONT,
        {{0, 52, 52, 52}, {50, 52, 52, 52}, {70, 46, 46, 46}, {230, 40, 40, 40}, {274, 40, 40, 40}}, 0.001f));
    tower.Add(SdfLoft(ZUp(0, 0, 178), ZUp(0, 0, 216), VEC_FRONT,
                      {{0, 40, 40, 40}, {10, 47, 47, 47}, {38, 47, 47, 47}}, 0.001f));
    tower.Subtract(SdfIntersect(SdfInfiniteCylinder({}, VEC_UP, 39), SdfSlab(198, 230)));
    for (u32 i = 0; i < 6; ++i)
        tower.Subtract(SdfBox(ZUp(0, 0, 214), {60, 6.5f, 8}, 0.3f, {0, 0, static_cast<f32>(i) * 0.5236f}));
    tower.Intersect(SdfInfiniteCylinder({}, VEC_UP, 53));
    tower.Add(SdfBox(ZUp(0, 44, 41), {21, 7, 45}, 1));
    tower.Subtract(SdfBox(ZUp(0, 50, 38), {16, 6, 41}, 6));
    const Painter paint = PaintInSeason(season, [=](const SurfacePoint & point) {
        const f32 height = -point.position.z, angle = std::atan2(point.position.x, point.position.y),
                  slitDistance = std::fabs(std::remainder(angle + 0.5f, 1.5708f)) * 40;
        if (point.position.y > 42 && std::fabs(point.position.x) < 16.5f && height < 79 &&
            point.normal.y > 0.4f)  // the door
            return LayerColors{
                WoodColor(point, BEAM * 1.3f, VEC_UP) *
                (0.6f +
                 0.4f * SmoothStep(0.3f, 0.7f, std::fabs(std::fmod(point.position.x + 50, 5.0f) - 2.5f)))};
        if (slitDistance < 1.8f && std::fabs(std::remainder(height - 100, 56)) < 9 && height > 80 &&
            height < 175)  // arrow slits
            return LayerColors{{0.05f, 0.05f, 0.06f}};
        return LayerColors{FortificationColor(point, stone, 9.35f, 6, 180, ROUND_MASONRY)};
    });
    ModelFile model(fileId);
    model.AddTexturedMesh(
        MeshMakeRigid(
            tower, {{-54, -54, -220}, {54, 56, 62}},
            {.cellSize = 3.6f, .maxTriangles = 620, .width = 1024, .height = 512, .painter = paint}),
        FINISH_PLAIN);
    model.AddRoundObstacle(67, 12);  // with space for half a character
    model.AddSilhouette(48, 216);
    model.AddCollisionPillar({}, 42, 210);
    model.Write();
}

// Cuts a wall segment that joins others. Overlapping faces would flicker, and gaps would show the bright ends.
void CutToLength(SdfModel * wall, f32 halfLength) {
    for (const f32 side : {1.0f, -1.0f})
        wall->Intersect(
            SdfPlane(ZUp(side * (halfLength / STORED_UNIT_SCALE + 0.05f), 0, 0), VEC_RIGHT * side));
}

constexpr f32 WALL_HALF_LENGTH = 95;  // segments are placed 190 units apart (PropPlacer::WALL_LENGTH)

// Masonry between piers of blocks, which hide that the texture is mirrored in the middle and at both ends.
Color WallColor(const SurfacePoint & point, const Color & stone, MasonryShape shape) {
    constexpr f32 BLOCK_HEIGHT = 2 * WALL_COURSE_HEIGHT, BLOCK_SIZE = BLOCK_HEIGHT / MASONRY_COURSE_HEIGHT;
    const f32 height = -point.position.z, row = std::floor((height - MASONRY_ORIGIN) / BLOCK_HEIGHT),
              pierHalfWidth = std::fmod(row, 2.0f) > 0 ? 13 : 9,
              pierDistance = std::fabs(std::remainder(point.position.x, WALL_HALF_LENGTH)) - pierHalfWidth;
    if (pierDistance > 0.5f) return FortificationColor(point, stone, WALL_COURSE_HEIGHT, 0, 82, shape);
    constexpr f32 BLOCK_X = 0.95f * BLOCK_SIZE;  // without a joint in any row
    SurfacePoint block = point;
    const bool isEnd = std::fabs(point.normal.x) > 0.7f;
    if (!isEnd) block.position.x = BLOCK_X, block.position.y = point.position.x;
    return DampStoneColor(point, MasonryColor(block, stone, BLOCK_SIZE), height) *
           (0.52f + 0.48f * SmoothStep(0, -1, pierDistance));
}

void WriteWall(u32 fileId, const Color & stone, MasonryShape shape, Season season = SUMMER) {
    constexpr f32 PLINTH_HEIGHT = 10.4f;  // up to a joint
    SdfModel wall;
    wall.Add(SdfBox(ZUp(0, 0, 40), {96, 12, 50}, 0.3f));
    wall.Add(SdfBox(ZUp(0, 0, 0), {96, 13.2f, PLINTH_HEIGHT}, 0.6f));
    wall.Add(SdfBox(ZUp(0, 0, 86), {96, 14, 4}, 0.5f));
    for (i32 i = -2; i <= 2; ++i)
        wall.Add(SdfBox(ZUp(static_cast<f32>(i) * 38.4f, 9, 97), {10.5f, 4.6f, 10}, 0.5f));
    CutToLength(&wall, WALL_HALF_LENGTH);
    const Painter paintStone = [=](const SurfacePoint & point) {
        return LayerColors{WallColor(point, stone, shape)};
    };
    // Snow lies only on top. On the plinth it would look like a pipe, and at the ends like a gap.
    const Painter paintTop = PaintInSeason(season, paintStone);
    const auto paint = [&](const SurfacePoint & point) {
        constexpr f32 SNOW_HEIGHT = 89;
        return -point.position.z > SNOW_HEIGHT ? paintTop(point) : paintStone(point);
    };
    Mesh mesh = MeshMakeRigid(wall, {{-2, -17, -108}, {98, 17, 11}},
                              {.cellSize = 2.8f,
                               .maxTriangles = 130,
                               .width = 512,
                               .height = 512,
                               .isMirrored = true,
                               .painter = paint});
    // Adjacent segments continue the wall, so their ends have the normals of the faces beside them.
    constexpr f32 END_X = 90;
    for (MeshVertex & v : mesh.vertices) {
        if (std::fabs(v.position.x) > END_X) v.normal = wall.Normal({END_X, v.position.y, v.position.z});
        v.normal = Normalize({0, v.normal.y, v.normal.z});
    }
    ModelFile model(fileId);
    model.AddTexturedMesh(mesh, FINISH_PLAIN);
    model.AddObstacle({{-96, -28}, {96, -28}, {96, 28}, {-96, 28}});  // with space for half a character
    model.file.radii.Add({.key = 0, .radius = 98});
    model.AddSilhouette(96, 100);
    model.AddCollisionBox(ZUp(0, 0, 45), {96, 12, 45});
    model.Write();
}

// A piece of an old wall with a window, high at one end and broken down to a few stones at the other.
void WriteRuin() {
    constexpr f32 HALF_LENGTH = 80, HALF_THICKNESS = 13, FOUNDATION = 40;
    constexpr struct {
        f32 end;  // distance from the high end
        f32 height;
    } COLUMNS[] = {{17, 131}, {48, 152}, {62, 139}, {71, 108}, {91, 97},
                   {104, 61}, {127, 52}, {143, 31}, {160, 13}};
    constexpr usize COLUMN_COUNT = std::size(COLUMNS);
    SdfModel ruin;
    for (usize i = 0; i < COLUMN_COUNT; ++i) {
        // Each box extends through all higher neighbours. At mere joints, the weathering below would cut cracks into
        // the wall.
        usize first = i, last = i;
        while (first > 0 && COLUMNS[first - 1].height >= COLUMNS[i].height) --first;
        while (last + 1 < COLUMN_COUNT && COLUMNS[last + 1].height >= COLUMNS[i].height) ++last;
        const f32 height = COLUMNS[i].height, start = first ? COLUMNS[first - 1].end : 0,
                  end = COLUMNS[last].end;
        ruin.Add(SdfBox(ZUp((start + end) / 2 - HALF_LENGTH, 0, (height - FOUNDATION) / 2),
                        {(end - start) / 2, HALF_THICKNESS, (height + FOUNDATION) / 2}, 1));
    }
    ruin.Displace([](const Coord3f & p) {  // weathered, most of all at the top
        return 4 * (Noise(p * 0.09f) - 0.7f) * SmoothStep(10, -60, p.z);
    });
    constexpr f32 WINDOW_X = 33 - HALF_LENGTH, WINDOW_HALF_WIDTH = 11;
    ruin.Subtract(SdfBox(ZUp(WINDOW_X, 0, 70), {WINDOW_HALF_WIDTH, 30, 26}, 1));
    ruin.Subtract(SdfInfiniteCylinder(ZUp(WINDOW_X, 0, 96), VEC_FRONT, WINDOW_HALF_WIDTH));
    for (const Coord3f & stone : {ZUp(66, 22, 3), ZUp(34, -25, 4), ZUp(88, -6, 2)})  // have fallen off
        ruin.Add(SdfBox(stone, {9, 7, 6}, 1.5f, {0.3f, 0.2f, stone.x}));
    const auto paint = [](const SurfacePoint & point) {
        const f32 lichen = SmoothStep(0.58f, 0.7f, Grain(point.position * 0.06f));
        return LayerColors{
            Mix(DampStoneColor(point, MasonryColor(point, STONE, 15, RUBBLE_MASONRY), -point.position.z),
                Color{0.55f, 0.54f, 0.42f} * SurfaceLight(point), 0.35f * lichen)};
    };
    ModelFile model(PROP_RUIN);
    model.AddTexturedMesh(
        MeshMakeRigid(ruin, {{-HALF_LENGTH - 4, -36, -158}, {HALF_LENGTH + 22, 36, FOUNDATION + 4}},
                      {.cellSize = 3.4f, .maxTriangles = 420, .width = 512, .height = 256, .painter = paint}),
        FINISH_PLAIN);
    model.AddObstacle({{-HALF_LENGTH - 10, -HALF_THICKNESS - 10},
                       {HALF_LENGTH + 10, -HALF_THICKNESS - 10},
                       {HALF_LENGTH + 10, HALF_THICKNESS + 10},
                       {-HALF_LENGTH - 10, HALF_THICKNESS + 10}});
    model.file.radii.Add({.key = 0, .radius = HALF_LENGTH + 10});
    model.AddSilhouette(HALF_LENGTH, 130);
    model.AddCollisionBox(ZUp(-30, 0, 60), {HALF_LENGTH - 30, HALF_THICKNESS, 60});
    model.Write();
}

// The base of a statue. It is completely below the ground level, on which the statue is placed.
void WritePlinth() {
    constexpr f32 HALF_WIDTH = 31, DEPTH = 60, LEDGE = 4;
    SdfModel plinth;
    plinth.Add(SdfBox(ZUp(0, 0, -DEPTH / 2), {HALF_WIDTH - 3, HALF_WIDTH - 3, DEPTH / 2}, 0.4f));
    plinth.Add(SdfBox(ZUp(0, 0, 1 - LEDGE), {HALF_WIDTH, HALF_WIDTH, LEDGE}, 0.8f));
    plinth.Add(SdfBox(ZUp(0, 0, -34), {HALF_WIDTH + 2, HALF_WIDTH + 2, LEDGE}, 0.8f));
    ModelFile model(PROP_PLINTH);
    model.AddTexturedMesh(MeshMakeRigid(plinth, {{-36, -36, -4}, {36, 36, DEPTH + 2}},
                                        {.cellSize = 1.6f,
                                         .maxTriangles = 160,
                                         .width = 256,
                                         .height = 128,
                                         .painter =
                                             [](const SurfacePoint & point) {
                                                 return LayerColors{MasonryColor(point, STONE, 28)};
                                             }}),
                          FINISH_PLAIN);
    model.AddObstacle({{-HALF_WIDTH, -HALF_WIDTH},
                       {HALF_WIDTH, -HALF_WIDTH},
                       {HALF_WIDTH, HALF_WIDTH},
                       {-HALF_WIDTH, HALF_WIDTH}});
    model.file.radii.Add({.key = 0, .radius = HALF_WIDTH * 1.4f});
    model.AddSilhouette(HALF_WIDTH, 8);
    model.Write();
}

// An old gatekeeper in a hood, with an oar in one hand and a lit lamp in the other.
void WriteStatue() {
    constexpr f32 LAMP_X = -22, LAMP_Y = 19, LAMP_HEIGHT = 50, OAR_X = 25, OAR_Y = 13;
    SdfModel keeper;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    keeper.Add(SdfLoft(ZUp(0, 0, -2), ZUp(0, 0, 116), VEC_FRONT,
                       {{0, 25, 21, 22},
                        {22, 20, 17, 18},
                        {64, 16, 13, 14},
                        {92, 20, 12, 14},
                        {108, 13, 10, 12},
                        {118, 8, 8, 9}},
                       0.2f));
    keeper.Displace([](const Coord3f & p) {  // folds
        return 1.5f * std::sin(11 * std::atan2(p.x, p.y) + 0.02f * p.z) * SmoothStep(86, 20, -p.z);
    });
    keeper.Add(SdfTorus(ZUp(0, 1, 66), VEC_UP, 15, 2), 1);
    for (const f32 side : {1.0f, -1.0f}) {
        const Coord3f elbow = ZUp(side * 24, 3, 76),
                      hand = side > 0 ? ZUp(OAR_X, OAR_Y, 84) : ZUp(LAMP_X, LAMP_Y, LAMP_HEIGHT + 16);
        keeper.Add(SdfRoundCone(ZUp(side * 15, 0, 99), elbow, 7.5f, 7), 3);
        keeper.Add(SdfRoundCone(elbow, hand, 7, 5.5f), 2);
        keeper.Add(SdfRoundCone(elbow + ZUp(0, 3, -5), hand + ZUp(0, -4, -13), 4, 3), 5);  // wide sleeve
        keeper.Add(SdfSphere(hand + ZUp(0, 2, 0), 4.2f), 0.5f);
    }
    keeper.Add(SdfEllipsoid(ZUp(0, 0, 126), {11.5f, 12.5f, 15}, {-0.15f, 0, 0}), 3);
    const Sdf face = SdfEllipsoid(ZUp(0, 12, 123), {7.4f, 12, 11});  // in the shadow of the hood
    keeper.Subtract(face);
    keeper.Add(SdfEllipsoid(ZUp(0, 9, 109), {6, 4.5f, 11}), 1);  // beard
    keeper.Add(SdfRoundCone(ZUp(OAR_X, OAR_Y, 0), ZUp(OAR_X, OAR_Y, 122), 2.2f, 2.2f));
    keeper.Add(SdfBox(ZUp(OAR_X, OAR_Y, 140), {6.5f, 1.8f, 21}, 1.5f), 2);
    keeper.Add(SdfBox(ZUp(LAMP_X, LAMP_Y, LAMP_HEIGHT), {5, 5, 7}, 0.6f));
    keeper.Add(SdfRoundCone(ZUp(LAMP_X, LAMP_Y, LAMP_HEIGHT + 7), ZUp(LAMP_X, LAMP_Y, LAMP_HEIGHT + 13), 4.5f,
                            1.5f));
    const Painter paint = [=](const SurfacePoint & point) {
        const f32 height = -point.position.z, x = std::fabs(point.position.x - LAMP_X),
                  y = std::fabs(point.position.y - LAMP_Y);
        if (std::fabs(height - LAMP_HEIGHT) < 5 && std::max(x, y) > 4.6f && std::min(x, y) < 3.4f &&
            std::max(x, y) < 5.6f)  // the lamp's panes
            return LayerColors{{0.9f, 0.6f, 0.25f}, {0.9f, 0.58f, 0.22f}};
        const f32 moss = SmoothStep(0.55f, 0.75f, Grain(point.position * 0.11f)) * SmoothStep(70, 0, height),
                  hoodShadow =
                      SmoothStep(0.6f, -0.4f, face.distance(point.position)) * SmoothStep(112, 116, height);
        return LayerColors{Mix(RockColor(point, STONE * 1.15f),
                               Color{0.27f, 0.32f, 0.18f} * SurfaceLight(point), 0.4f * moss) *
                               (1 - 0.8f * hoodShadow),
                           {0, 0, 0}};
    };
    ModelFile model(PROP_STATUE);
    model.AddTexturedMesh(
        MeshMakeRigid(keeper, {{-36, -26, -166}, {38, 30, 5}},
                      {.cellSize = 1.7f, .maxTriangles = 900, .width = 512, .height = 512, .painter = paint}),
        FINISH_GLOWING);
    model.AddRoundObstacle(28, 8);
    model.AddSilhouette(30, 160);
    model.AddCollisionPillar({}, 22, 130);
    model.Write();
}

// The kerb projects above the ground. Wooden posts protect boats from the wall.
void WriteQuay(u32 fileId, const Color & stone) {
    constexpr f32 KERB_HEIGHT = 12, DEPTH = 120, HALF_THICKNESS = 16;
    SdfModel quay;
    quay.Add(SdfBox(ZUp(0, 0, (KERB_HEIGHT - DEPTH) / 2), {99, HALF_THICKNESS - 2, (KERB_HEIGHT + DEPTH) / 2},
                    0.4f));
    quay.Add(SdfBox(ZUp(0, 0, KERB_HEIGHT - 4), {99, HALF_THICKNESS, 4}, 1));
    for (const f32 x : {-48.0f, 48.0f})
        quay.Add(SdfBox(ZUp(x, HALF_THICKNESS + 1, -DEPTH / 2 - 4), {4.5f, 4.5f, DEPTH / 2}, 1.2f));
    CutToLength(&quay, 96);  // segments are placed 192 units apart
    const auto paint = [&](const SurfacePoint & point) {
        if (point.position.y > HALF_THICKNESS + 0.3f ||
            (point.position.y > HALF_THICKNESS - 1.7f && -point.position.z < 0 &&
             std::fabs(point.normal.x) > 0.7f))  // mooring posts
            return LayerColors{WoodColor(point, BEAM * 1.2f, VEC_UP)};
        const f32 weed = SmoothStep(-50, -64, -point.position.z);  // seaweed below the high-water line
        return LayerColors{Mix(MasonryColor(point, stone, 32),
                               Color{0.16f, 0.20f, 0.12f} * SurfaceLight(point), 0.7f * weed)};
    };
    Mesh mesh = MeshMakeRigid(quay, {{-2, -20, -KERB_HEIGHT - 4}, {98, 25, DEPTH + 4}},
                              {.cellSize = 3,
                               .maxTriangles = 70,
                               .width = 512,
                               .height = 256,
                               .isMirrored = true,
                               .painter = paint});
    constexpr f32 END_X = 90;  // the normals at both ends must match, as in WriteWall
    for (MeshVertex & v : mesh.vertices)
        if (std::fabs(v.position.x) > END_X) v.normal = Normalize({0, v.normal.y, v.normal.z});
    ModelFile model(fileId);
    model.AddTexturedMesh(mesh, FINISH_PLAIN);
    constexpr f32 FOOT_MARGIN = 10;  // in front of the kerb, on the side of the land
    model.AddObstacle({{-96, -HALF_THICKNESS - FOOT_MARGIN},
                       {96, -HALF_THICKNESS - FOOT_MARGIN},
                       {96, HALF_THICKNESS},
                       {-96, HALF_THICKNESS}});
    model.file.radii.Add({.key = 0, .radius = 98});
    model.AddSilhouette(96, KERB_HEIGHT);
    model.Write();
}

// Two boards on a post. The upper one points along x and shows a tree, the lower one points back and shows a
// gate.
void WriteSignpost() {
    SdfModel post;
    post.Add(SdfBox(ZUp(0, 0, 38), {2.6f, 2.6f, 48}, 0.6f));
    post.Add(SdfEllipsoid(ZUp(0, 0, 88), {3.6f, 3.6f, 3}));
    const auto addBoard = [&](f32 side, f32 height) {
        const Coord3f centre = ZUp(side * 15, 3.4f, height);
        post.Add(SdfBox(centre, {22, 1.3f, 7}, 0.4f));
        post.Add(SdfBox(centre + ZUp(side * 22, 0, 0), {5, 1.3f, 5}, 0.4f, {0, 0.785f, 0}));
    };
    addBoard(1, 72), addBoard(-1, 54);
    const Painter paint = [](const SurfacePoint & point) {
        const f32 height = -point.position.z, x = std::fabs(point.position.x);
        if (point.position.y < 2.1f) return LayerColors{WoodColor(point, WOOD * 0.8f, VEC_UP)};  // the post
        const Color plank = WoodColor(point, {0.46f, 0.33f, 0.20f}, VEC_RIGHT);
        if (point.normal.y < 0.7f) return LayerColors{plank * 0.7f};
        const f32 gateY = point.position.x < 0 ? height - 54 : 99,
                  treeY = point.position.x > 0 ? height - 72 : 99, symbolX = x - 17;
        const bool isGate =
            std::fabs(gateY) < 4.6f && std::fabs(symbolX) < 5 &&
            (gateY > 1.6f ? std::fmod(x + 0.8f, 3.4f) < 2.2f || gateY < 3.2f : std::fabs(symbolX) > 1.9f);
        const bool isTree =
            std::fabs(treeY) < 4.8f &&
            (treeY > -2 ? std::fabs(symbolX) < (4.8f - treeY) * 0.62f : std::fabs(symbolX) < 0.9f);
        return LayerColors{isGate || isTree ? Color{0.88f, 0.76f, 0.50f} * SurfaceLight(point) : plank};
    };
    ModelFile model(PROP_SIGNPOST);
    model.AddTexturedMesh(
        MeshMakeRigid(post, {{-46, -5, -94}, {46, 7, 12}},
                      {.cellSize = 1.1f, .maxTriangles = 240, .width = 256, .height = 256, .painter = paint}),
        FINISH_PLAIN);
    model.AddRoundObstacle(5, 6);
    model.AddSilhouette(42, 90);
    model.Write();
}

f32 DeckHeight(f32 y) {  // rises from the ground at both ends
    const f32 endFraction = y / BRIDGE_HALF_LENGTH;
    return 26 * (1 - endFraction * endFraction);
}

Mesh MakeBridgeMesh() {
    constexpr f32 HALF_LENGTH = BRIDGE_HALF_LENGTH, RAIL_X = BRIDGE_HALF_WIDTH;
    SdfModel bridge;
    const auto makeArch = [](f32 minHeight, f32 maxHeight, f32 halfWidth,
                             f32 centreX) {  // between two heights above the deck
        return Sdf{[=](const Coord3f & p) {
                       const f32 heightAboveDeck = -p.z - DeckHeight(p.y);
                       return std::max({(minHeight - heightAboveDeck) * 0.93f,
                                        (heightAboveDeck - maxHeight) * 0.93f,
                                        std::fabs(std::fabs(p.x) - centreX) - halfWidth,
                                        std::fabs(p.y) - HALF_LENGTH - 4});
                   },
                   ZUp(0, 0, 13), 170};
    };
    constexpr f32 ABUTMENT_HEIGHT = 40;  // below the deck; the ellipsoid leaves them at both ends
    bridge.Add(makeArch(-ABUTMENT_HEIGHT, 0, RAIL_X + 5, 0));
    bridge.Add(makeArch(0, 14, 3, RAIL_X + 2));
    bridge.Subtract(SdfEllipsoid(ZUp(0, 0, -24), {90, 96, 40}));
    for (const f32 y : {HALF_LENGTH - 4, 48.0f, -48.0f, 4 - HALF_LENGTH})
        for (const f32 side : {1.0f, -1.0f})
            bridge.Add(SdfBox(ZUp(side * (RAIL_X + 2), y, DeckHeight(y) + 7), {5, 5, 14}, 1));
    const Painter paint = [](const SurfacePoint & point) {
        const f32 heightAboveDeck = -point.position.z - DeckHeight(point.position.y);
        if (point.normal.z < -0.8f && std::fabs(point.position.x) < RAIL_X - 1 &&
            heightAboveDeck < 3) {  // cobbles
            return LayerColors{MasonryColor(point, STONE, 10, RUBBLE_MASONRY)};
        }
        if (heightAboveDeck < 0) return LayerColors{MasonryColor(point, STONE * 0.95f, 13, RUBBLE_MASONRY)};
        return LayerColors{MasonryColor(point, STONE, 22)};
    };
    return MeshMakeRigid(
        bridge, {{-42, -HALF_LENGTH - 5, -60}, {42, HALF_LENGTH + 5, 44}},
        {.cellSize = 3.6f, .maxTriangles = 700, .width = 512, .height = 256, .painter = paint});
}

// The deck is polygon 1, with a portal to the ground at each end. The space below the deck is blocked.
void AddBridgeOutline(MdlFile * file) {
    constexpr f32 HALF_LENGTH = BRIDGE_HALF_LENGTH, RAIL_X = BRIDGE_HALF_WIDTH;
    const auto addPoint = [&](u8 polygon, u8 flags, u8 portal, u8 far, f32 x, f32 y, f32 height) {
        file->outline.Add({polygon, flags, portal, far, ZUp(x, y, height)});
    };
    for (const f32 end : {1.0f, -1.0f}) {
        const u8 portal = end > 0 ? 1 : 2;
        const f32 innerY = end * 48, outerX = end * (RAIL_X + 12);
        addPoint(0, 0, portal, 1, -RAIL_X * end, HALF_LENGTH * end, 0),
            addPoint(0, 0, 0, 0, RAIL_X * end, HALF_LENGTH * end, 0);
        addPoint(0, 0, 0, 0, outerX, end * (HALF_LENGTH - 8), 0), addPoint(0, 0, 0, 0, outerX, innerY, 0);
        addPoint(0, 0, 0, 0, -outerX, innerY, 0), addPoint(0, 0, 0, 0, -outerX, end * (HALF_LENGTH - 8), 0);
        addPoint(0, MDL_OUTLINE_LOOP_END, 0, 0, -RAIL_X * end, HALF_LENGTH * end, 0);
    }
    addPoint(1, MDL_OUTLINE_START, 0, 0, 0, 0, DeckHeight(0));
    addPoint(1, 0, 1, 0, -RAIL_X, HALF_LENGTH, DeckHeight(HALF_LENGTH)),
        addPoint(1, 0, 0, 0, RAIL_X, HALF_LENGTH, DeckHeight(HALF_LENGTH));
    addPoint(1, 0, 2, 0, RAIL_X, -HALF_LENGTH, DeckHeight(HALF_LENGTH)),
        addPoint(1, 0, 0, 0, -RAIL_X, -HALF_LENGTH, DeckHeight(HALF_LENGTH));
    addPoint(1, MDL_OUTLINE_LOOP_END, 0, 0, -RAIL_X, HALF_LENGTH, DeckHeight(HALF_LENGTH));
}

void AddBridgeFloor(MdlFile * file) {
    constexpr f32 HALF_LENGTH = BRIDGE_HALF_LENGTH, RAIL_X = BRIDGE_HALF_WIDTH;
    constexpr u32 PARTS = 12;
    for (u32 i = 0; i < PARTS; ++i) {
        const f32 y0 = HALF_LENGTH * (static_cast<f32>(i) * 2 / PARTS - 1),
                  y1 = HALF_LENGTH * (static_cast<f32>(i + 1) * 2 / PARTS - 1);
        const Coord3f a = ZUp(-RAIL_X, y0, DeckHeight(y0)), b = ZUp(RAIL_X, y0, DeckHeight(y0)),
                      c = ZUp(-RAIL_X, y1, DeckHeight(y1)), d = ZUp(RAIL_X, y1, DeckHeight(y1));
        file->triangles.Add({{a, c, b}});
        file->triangles.Add({{b, c, d}});
    }
    file->floors.Add({PARTS * 2});
}

void WriteBridge() {
    ModelFile model(PROP_BRIDGE);
    model.AddTexturedMesh(MakeBridgeMesh(), FINISH_PLAIN);
    model.file.header.flags |= MDL_FLAG_STONE | MDL_FLAG_NEVER_FADES;
    AddBridgeOutline(&model.file);
    AddBridgeFloor(&model.file);
    model.file.radii.Add({.key = 0, .radius = BRIDGE_HALF_LENGTH + 4});
    model.AddSilhouette(BRIDGE_HALF_LENGTH, 40);
    model.Write();
}

}  // namespace

void WriteBuildingModels() {
    WriteTower(PROP_TOWER, STONE), WriteTower(PROP_TOWER_GOLD, SANDSTONE),
        WriteTower(PROP_TOWER_SNOW, STONE, WINTER);
    WriteWall(PROP_WALL, STONE, STRAIGHT_MASONRY), WriteWall(PROP_WALL_GOLD, SANDSTONE, RUBBLE_MASONRY),
        WriteWall(PROP_WALL_SNOW, STONE, STRAIGHT_MASONRY, WINTER);
    WriteRuin(), WriteBridge(), WritePlinth(), WriteStatue(), WriteSignpost();
    WriteQuay(PROP_QUAY, STONE), WriteQuay(PROP_QUAY_GOLD, SANDSTONE);
}
