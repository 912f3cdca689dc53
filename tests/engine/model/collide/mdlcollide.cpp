// Collision data of models: floors, solids and ground cover under a model's transform.
#include "engine/model/collide/mdlcollide.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grgeoint.h"
#include "testlib/logcapture.h"
#include "tests/engine/model/files.h"
#include "tests/engine/model/samples.h"

// Checks floor heights, rays, circle geometry and file reading against a small bridge model, and
// the loading of ground cover against grass models. MakeBridge builds the bridge, and the fixture
// writes it to the archive, loads it under a tilted and scaled transform and keeps that transform
// in modelMatrix. The floor tests choose points in model space, where the ramp is simply z = -y /
// 4, move them into the world through modelMatrix and compare them with what the queries report. z
// points down, so a smaller z is higher up.
static constexpr u32 FILE_BRIDGE = 50;

// A ramp of planks, 8 long with gaps of 2, and a roof above it.
static Figure MakeBridge() {
    Figure figure;
    figure.Bone(MDL_NONE, {});
    const auto quad = [&](f32 y0, f32 z0, f32 y1, f32 z1) {
        // Both triangles are wound so that the cross product of their first two edges points to
        // -z, which is up. Floors are one-sided, so the other winding would turn the planks to
        // face down.
        figure.file.triangles.Add({{{-20, y0, z0}, {-20, y1, z1}, {20, y0, z0}}});
        figure.file.triangles.Add({{{20, y0, z0}, {-20, y1, z1}, {20, y1, z1}}});
        // Counts towards the last floor added, so a floor must be added before its quads. The ramp
        // ends up with 10 * 2 = 20 triangles and the roof with 2.
        figure.file.floors.Top().triangleCount += 2;
    };
    figure.file.floors.Add({0});
    for (u32 i = 0; i < 10; ++i) {
        const f32 y = static_cast<f32>(i) * 10;
        // Plank i = 4 runs from y = 40, z = -10 to y = 48, z = -12. The next one starts at y = 50,
        // which leaves the gap from 48 to 50 that a test below aims at.
        quad(y, -y / 4, y + 8, -(y + 8) / 4);
    }
    figure.file.floors.Add({0});
    quad(-100, -100, 200, -100);
    figure.file.header.flags = MDL_FLAG_WOOD;
    figure.file.outline.Add({1, MDL_OUTLINE_LOOP_END, 2, 3, {1, 2, 3}});
    figure.file.radii.Add({0, 44});
    figure.file.shapes.Add({MDL_SHAPE_SILHOUETTE, 20, 100});
    for (const u32 type : {u32{MDL_SOLID_WALL}, u32{MDL_SOLID_WHEN_CLOSED}, u32{MDL_SOLID_WHEN_OPEN},
                           u32{MDL_SOLID_SIGHT_ONLY}, u32{MDL_SOLID_SHOTS_ONLY}}) {
        // Each solid has one plane, and the planes are added in the same order as the solids.
        figure.file.solids.Add({type, 1});
        figure.file.planes.Add({{0, 0, 1}, static_cast<f32>(type)});
    }
    return figure;
}

class ModelCollisionTest : public ModelTest {
protected:
    ModelCollisionTest() {
        // The file must be in the archive before ModelLoad asks for it.
        ModelFiles::Write(FILE_BRIDGE, MakeBridge().Bytes());
        model = ModelLoad(ModelFiles::ToPath(FILE_BRIDGE).c_str(), {});
        // Tilted to the east, facing south-east and scaled by 2.
        const Coord3f forward = MathNormalizeCopy({0.6f, -0.8f, 0.1f});
        const Coord3f right = MathNormalizeCopy(MathVecCross(forward, {0.1f, 0, 1}));
        // The second cross product gives an up axis perpendicular to forward, which the rough
        // {0.1, 0, 1} above is not exactly.
        const auto rows = ModelOrientationFromAxes(forward, MathVecCross(forward, right));
        ModelSetPosition(model, {1000, 2000, -300}, rows.forward, rows.up);
        ModelSetScale(model, 2);
        f32 matrix[3][4];
        // Takes the same position, axes and scale as the model was given above. If the two drift
        // apart, the expected points in the tests no longer lie on the model.
        ModelBuildTransform({1000, 2000, -300}, rows.forward, rows.up, 2, matrix);
        modelMatrix = GrMatrixFromRows(matrix);
    }
    ~ModelCollisionTest() override { HandleClose(model); }

    HModel model;
    GrMatrix modelMatrix;
};

TEST_F(ModelCollisionTest, FloorsMatchModelPosition) {
    // The points lie on planks 0, 4 and 9 with z = -y / 4, for example -44 / 4 = -11.
    for (const Coord3f & local : {Coord3f{0, 4, -1}, {-6, 44, -11}, {6, 91, -22.75f}}) {
        const Coord3f on = GrMatrixTransformPoint(modelMatrix, local);
        f32 height = 0;
        // Layers count from 1, the ramp, to 2, the roof. The query starts 55 below the ramp and
        // must still report the ramp's height, so the layer decides the result and not the nearest
        // floor above or below.
        ASSERT_TRUE(ModelQueryAltitude(model, {on.x, on.y, on.z + 55}, 1, 3, &height));
        EXPECT_NEAR(height, on.z, 0.05f);
        ASSERT_TRUE(ModelQueryAltitude(model, on, 2, 3, &height));
        // The roof is at least 100 - 22.75 = 77.25 above these points in model space, which the
        // scale of 2 makes 154.5, so 100 leaves a margin.
        EXPECT_LT(height, on.z - 100);
        EXPECT_FALSE(ModelQueryAltitude(model, on, 3, 3, &height));
        EXPECT_FALSE(ModelQueryAltitude(model, on, 0, 3, &height));

        // Rays that go down hit the roof first. Rays that go up hit nothing, as floors are one-sided.
        f32 distance = 1000;
        u32 layer = 0;
        // On input distance is the longest allowed hit and on success it becomes the distance
        // found, so it is set again before the next call.
        EXPECT_TRUE(ModelIntersectLayers(model, on - Coord3f{0, 0, 500}, {0, 0, 1}, 0, &distance, &layer));
        EXPECT_EQ(layer, 2u);
        distance = 1000;
        // This ray starts 50 above the ramp, which is already below the roof, so it meets layer 1.
        EXPECT_TRUE(ModelIntersectLayers(model, on - Coord3f{0, 0, 50}, {0, 0, 1}, 0, &distance, &layer));
        EXPECT_EQ(layer, 1u);
        EXPECT_NEAR(distance, 50, 0.05f);
        // The ramp is 50 away, just out of reach.
        distance = 49;
        EXPECT_FALSE(ModelIntersectLayers(model, on - Coord3f{0, 0, 50}, {0, 0, 1}, 0, &distance, &layer));
        distance = 1000;
        EXPECT_FALSE(ModelIntersectLayers(model, on + Coord3f{0, 0, 50}, {0, 0, -1}, 0, &distance, &layer));
    }
    // y = 49 is the middle of the gap between two planks. With a radius of 0 nothing is hit, but
    // the plank edges are 1 away in y, about 2 in the world, so a radius of 4 reaches them.
    const Coord3f gap = GrMatrixTransformPoint(modelMatrix, {0, 49, -12.25f});
    f32 height;
    EXPECT_FALSE(ModelQueryAltitude(model, gap, 1, 0, &height));
    EXPECT_TRUE(ModelQueryAltitude(model, gap, 1, 4, &height));
    EXPECT_NEAR(height, gap.z, 4);
    // The planks end at x = 20, so this point is 20 model units or 40 world units off the side,
    // far beyond the radius.
    const Coord3f beside = GrMatrixTransformPoint(modelMatrix, {40, 49, -12.25f});
    EXPECT_FALSE(ModelQueryAltitude(model, beside, 1, 4, &height));
}

TEST_F(ModelCollisionTest, CircleCollectsTrianglesBelow) {
    const Coord3f position = GrMatrixTransformPoint(modelMatrix, {0, 44, -11});
    HGrGeoset geoset = nullptr;
    u32 key = 0;
    ASSERT_TRUE(ModelQueryGeometryCircle(model, position, 1, 12, &geoset, &key));
    ASSERT_TRUE(geoset);
    const GrGeosetData & data = GrIdDeref<GrGeoset>(geoset)->Data();
    // One plank has two triangles with 6 corners, the whole ramp 20 triangles with 60. The bounds
    // show that the ground under the circle was collected but the far planks were left out.
    EXPECT_GE(data.storedVertexCount, 6u);
    EXPECT_LT(data.storedVertexCount, 30u);
    for (u32 i = 0; i < data.storedVertexCount; ++i) {
        const Coord3f back =
            GrMatrixUntransformPoint(modelMatrix, MemLoad<Coord3f>(data.vertices.Data() + i * 12));
        // Back in model space each vertex must lie on the ramp. A vertex of the roof would fail,
        // as its z is -100.
        EXPECT_NEAR(back.z, -back.y / 4, 0.01f);
    }
    const HGrGeoset same = geoset;
    // The result tells whether the geometry changed. The key from the first call lets the same
    // position return false and keep the geoset.
    EXPECT_FALSE(ModelQueryGeometryCircle(model, position, 1, 12, &geoset, &key));
    EXPECT_EQ(geoset, same);
    // The world origin is far from the model, so the result changes to no geometry: the call
    // returns true and the geoset becomes null.
    EXPECT_TRUE(ModelQueryGeometryCircle(model, {0, 0, 0}, 1, 12, &geoset, &key));
    EXPECT_EQ(geoset, nullptr);
}

TEST_F(ModelCollisionTest, ReadsCollisionDataOfFiles) {
    const std::u16string path = ModelFiles::ToPath(FILE_BRIDGE);
    const auto read = [&](ModelCollision * collision) {
        const HFile file = ModelOpenCollision(path.c_str());
        EXPECT_TRUE(ModelReadCollisionData(file, collision));
        HandleClose(file);
    };
    ModelCollision collision;
    read(&collision);
    EXPECT_EQ(collision.flags, MDL_FLAG_WOOD);
    ASSERT_EQ(collision.outline.Count(), 1u);
    EXPECT_EQ(collision.outline[0].farPolygon, 3);
    EXPECT_EQ(collision.radii[0].radius, 44);
    EXPECT_EQ(collision.shapes[0].b, 100);

    const HFile file = ModelOpenCollision(path.c_str());
    TArray<u32> flags, counts;
    TArray<GrPlane> planes;
    ASSERT_TRUE(ModelReadSolids(file, &flags, &counts, &planes));
    HandleClose(file);
    // One value per solid, in the order in which MakeBridge added them.
    EXPECT_EQ(std::vector<u32>(flags.begin(), flags.end()), (std::vector<u32>{0xC, 0xD, 0xE, 0x4, 0x8}));
    EXPECT_EQ(planes.Count(), 5u);

    // A separate collision stream takes precedence over the data in the model file.
    Figure separate;
    separate.file.radii.Add({0, 7});
    // MdlFileCheck rejects a model without bones, so even a file that is only used for its radii
    // gets one.
    separate.file.bones.Add({MDL_NONE, {}});
    char16_t stream[FILE_ID_MAX_PATH];
    FileIdStreamToPath(FILE_BRIDGE, MDL_COLLISION_STREAM, stream);
    const HFile out = FileOpen(stream, FILE_OPEN_WRITE);
    const TArray<u8> bytes = separate.Bytes();
    ASSERT_TRUE(FileWrite(out, bytes.Data(), bytes.Count()));
    HandleClose(out);
    ModelCollision own;
    read(&own);
    // The bridge's own data still says 44, so 7 can only come from the stream.
    EXPECT_EQ(own.radii[0].radius, 7);

    LogCapture log;
    u32 status;
    // File 99 is never written. Besides the null handle, the caller gets the reason in status and
    // the log names the problem.
    EXPECT_EQ(ModelOpenCollision(ModelFiles::ToPath(99).c_str(), &status), nullptr);
    EXPECT_EQ(status, FILE_ERROR_NOT_FOUND);
    EXPECT_NE(log.Take().find("collision data for model file"), std::string::npos);
}

TEST_F(ModelCollisionTest, GroundCoverSharesTextures) {
    for (u32 i = 0; i < 3; ++i) {
        Figure grass;
        grass.Bone(MDL_NONE, {});
        // Files 60 and 61 share texture 500 and file 62 has 501, so the three models need only two
        // textures.
        grass.file.textures.Add(i < 2 ? 500 : 501);
        grass.Cards(1, 9, grass.Material(GR_TEXOP_LOAD_IF_ALPHA, 0));
        ModelFiles::Write(60 + i, grass.Bytes());
    }
    const std::u16string paths[] = {ModelFiles::ToPath(60), ModelFiles::ToPath(99), ModelFiles::ToPath(61),
                                    ModelFiles::ToPath(62)};
    const char16_t * names[] = {paths[0].c_str(), paths[1].c_str(), paths[2].c_str(), paths[3].c_str()};
    TArray<ModelGroundCover> covers;
    TArray<HGrTexture> textures;
    ModelLoadGroundCover(4, names, &covers, &textures);
    ASSERT_EQ(covers.Count(), 4u);
    ASSERT_EQ(textures.Count(), 3u);
    // The missing second file keeps its place in both arrays, with a null geoset and a null
    // texture. Hence file 61 reuses texture 0 and file 62 gets index 2.
    const u32 textureIndices[] = {0, 1, 0, 2};
    for (u32 i = 0; i < 4; ++i) {
        EXPECT_EQ(covers[i].texture, textureIndices[i]);
        EXPECT_EQ(covers[i].geoset != nullptr, i != 1);
        // The caller closes the geosets and textures it received, and some of them are null here.
        HandleCloseSafe(covers[i].geoset);
    }
    EXPECT_EQ(textures[1], nullptr);
    for (HGrTexture texture : textures) HandleCloseSafe(texture);
}
