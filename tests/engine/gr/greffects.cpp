/*
 * Runs clouds, lightning, trails and cloth through chosen time steps and compares the particles,
 * points and vertices they produce with values worked out by hand. An effect is created, given
 * emitters, ends or constraints, and updated. Its state is then read directly, or Output has it
 * write its vertices and indices into guarded memory. ClothScene supplies the sheet, the model and
 * the movement for the cloth tests. The tests share the global GR_TRANSFORM_MODEL, which emitters
 * and models read when their transform is set, so it is returned to the identity after use.
 */
#include "engine/gr/grbuild.h"
#include "engine/gr/grclothint.h"
#include "engine/gr/grcloudint.h"
#include "engine/gr/grlightning.h"
#include "engine/gr/grstreak.h"
#include "engine/gr/grtrans.h"
#include "fakeddi.h"
#include "faketexture.h"
#include <cmath>

// Writes into memory with a guard on both sides: exactly the counted bytes change.
struct Output {
    // GUARD bytes, the geometry's vertices, then GUARD bytes again. The accessors below add the
    // first guard, so vertex 0 begins at byte 64.
    std::vector<u8>  vertices;
    // Here GUARD counts elements and not bytes, so a test that compares the size adds 2 * GUARD.
    std::vector<u16> indices;
    // Stands in for the group matrices when the caller passes none.
    GrMatrix         world = GR_MATRIX_IDENTITY;
    GrMatrix         view = GR_MATRIX_IDENTITY;
    u32              stride = 0;
    bool             transformed = false;

    static constexpr u32 GUARD = 64;

    // The buffers are sized by the geometry's own counts, so the geometry must be in its final
    // state when an Output is constructed. Later updates do not change what has been captured.
    explicit Output(HGrGeoset handle, u32 drawFlags = 0, const GrMatrix * groups = nullptr) {
        auto * geometry = GrIdDeref<GrDynamicGeometry>(handle);
        stride = GrFvfGetStride(geometry->GetFvf());
        const u32 vertexBytes = geometry->GetVertexCount() * stride;
        vertices.assign(vertexBytes + 2 * GUARD, 0xA5);
        indices.assign(geometry->GetIndexCount() + 2 * GUARD, 0xA5A5);
        GrDynasetOutput out = {geometry->GetVertexCount(),
                               vertices.data() + GUARD,
                               geometry->GetFvf(),
                               geometry->GetIndexCount(),
                               indices.data() + GUARD,
                               groups ? groups : &world,
                               &view,
                               drawFlags,
                               false};
        EXPECT_TRUE(geometry->OutputVertices(&out));
        transformed = out.transformed;
        // Goes inwards from both ends at once, so one loop of 64 steps covers both guards of both
        // buffers.
        for (u32 i = 0; i < GUARD; ++i) {
            EXPECT_TRUE(vertices[i] == 0xA5 && vertices[vertices.size() - 1 - i] == 0xA5 &&
                        indices[i] == 0xA5A5 && indices[indices.size() - 1 - i] == 0xA5A5);
        }
        // An index equal to the vertex count would already read beyond the last vertex.
        for (u32 i = GUARD; i + GUARD < indices.size(); ++i)
            EXPECT_LT(indices[i], geometry->GetVertexCount());
        out.vertexCount += 1;  // what does not fit is not written
        // A request for one vertex more than the geometry has must fail a verification and return
        // false.
        EXPECT_VERIFY(EXPECT_FALSE(geometry->OutputVertices(&out)));
    }
    // Uses the real stride and needs only a position at the start of a vertex, so it works for
    // cloth too. The operator below assumes the layout of GrEffectVertex.
    Coord3f Position(u32 vertex) const { return MemLoad<Coord3f>(vertices.data() + GUARD + vertex * stride); }
    const GrEffectVertex & operator[](u32 index) const {
        return reinterpret_cast<const GrEffectVertex *>(vertices.data() + GUARD)[index];
    }
    // Divides by the size of an effect vertex, so the result is meaningless for cloth, whose
    // vertices have another layout.
    u32 Count() const { return static_cast<u32>((vertices.size() - 2 * GUARD) / sizeof(GrEffectVertex)); }
};

class GrEffects : public ::testing::Test {
protected:
    FakeDdi ddi;
    u32     on[4] = {1, 1, 1, 1};

    // The range {life, life} leaves no room for chance: particles of the same age expire together.
    static HGrCloud Cloud(f32 life, u32 flags = 0, f32 size = 2) {
        return GrCloudCreate({0, size, {}, {}, 0, {life, life}, flags});
    }
    // A period is the only thing set. A ball of radius 0 is a point, so particles appear at the
    // emitter and stay there.
    static GrCloudEmitterDef Emitter(f32 period) {
        return {GR_CLOUD_SHAPE_BALL, period, {0, 0}, {}, {0, 0}, {0, 0}, {0, 0}, {1, 1}};
    }
    static const GrCloud & Of(HGrCloud handle) {
        return *static_cast<GrCloud *>(GrIdDeref<GrDynamicGeometry>(handle));
    }
};

// However the time is cut, the same particles are born at the same places.
TEST_F(GrEffects, BirthsDoNotDependOnFrames) {
    TestRandom random;
    for (u32 round = 0; round < 50; ++round) {
        std::vector<f32> ages[2];
        for (u32 slicing = 0; slicing < 2; ++slicing) {
            HGrCloud cloud = Cloud(5);
            GrCloudAddEmitter(cloud, Emitter(0.0625f));
            for (f32 time = 0; time < 3;) {
                // One run uses quarter seconds, four periods each, and the other 1 to 4 steps of
                // 1/64 s, at most one period. Both sum to 3 exactly in f32.
                const f32 step = slicing ? 0.25f : 0.015625f * static_cast<f32>(1 + random.Below(4));
                GrCloudUpdate(cloud, std::min(step, 3 - time), 1, on);
                time += step;
            }
            for (const GrCloudParticle & particle : Of(cloud).Particles())
                ages[slicing].push_back(particle.age);
            // Sorted, because the two runs may store their particles in a different order.
            std::sort(ages[slicing].begin(), ages[slicing].end());
            HandleClose(cloud);
        }
        // Births at 0, 1/16, 2/16 and so on up to 48/16 s: 49 particles, none older than the
        // lifetime of 5 s.
        ASSERT_EQ(ages[0].size(), 49u);
        ASSERT_EQ(ages[0].size(), ages[1].size());
        for (u32 i = 0; i < ages[0].size(); ++i) ASSERT_NEAR(ages[0][i], ages[1][i], 1e-4f);
    }
    // Long frames bear no more than can live; tiny periods no more than can be drawn.
    HGrCloud cloud = Cloud(1);
    GrCloudAddEmitter(cloud, Emitter(0.1f));
    // 1000 s contain 10000 periods, but only births of the last second can still be visible: 10,
    // or 11 if both ends count.
    GrCloudUpdate(cloud, 1000, 1, on);
    EXPECT_LE(Of(cloud).Particles().Count(), 11u);
    GrCloudAddEmitter(cloud, Emitter(1e-20f));
    // The count of 4 exceeds the two emitters of this cloud.
    GrCloudUpdate(cloud, 5, 4, on);
    EXPECT_LE(Of(cloud).Particles().Count(), 16384u);
    EXPECT_GT(GrCloudStop(cloud), 0.9f);
    // The particles live 1 s, so after 2 s without births the cloud is empty and reports it.
    EXPECT_FALSE(GrCloudUpdate(cloud, 2, 0, nullptr));
    HandleClose(cloud);
}

TEST_F(GrEffects, ParticlesMeetPlanes) {
    struct Case {
        u32 type;
        f32 friction, height, speed;
    };
    // After the first step the particle is at 0.5 with a speed of -10, and the second step would
    // take it to -0.5. Bouncing gives 0.5 and 10, or half of both with friction 0.5. Sticking
    // leaves it at rest on the plane.
    static constexpr Case cases[] = {{GR_CLOUD_OBSTACLE_BOUNCE, 0, 0.5f, 10},
                                     {GR_CLOUD_OBSTACLE_BOUNCE, 0.5f, 0.25f, 5},
                                     {GR_CLOUD_OBSTACLE_STICK, 0, 0, 0},
                                     {GR_CLOUD_OBSTACLE_KILL, 0, -1, 0}};
    for (const Case & each : cases) {
        HGrCloud          cloud = Cloud(5);
        GrCloudEmitterDef emitter = Emitter(4);
        emitter.velocity = {0, 0, -10};
        GrCloudAddEmitter(cloud, emitter);
        // Reset first, because the translation is added to the matrix left by the previous case.
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        GrTransformTranslate(GR_TRANSFORM_MODEL, {0, 0, 1});
        GrCloudSetEmitterTransform(cloud, 0);
        const GrCloudObstacle floor = {{{0, 0, 1}, 0}, each.type, each.friction};
        GrCloudSetObstacles(cloud, 1, &floor);
        GrCloudUpdate(cloud, 0.05f, 1, on);  // born at the start of the step, falls to 0.5
        // A count of 0 means no births, so the one particle is followed alone.
        GrCloudUpdate(cloud, 0.1f, 0, nullptr);
        const auto & particles = Of(cloud).Particles();
        if (each.height < 0) {
            EXPECT_EQ(particles.Count(), 0u);
        } else {
            ASSERT_EQ(particles.Count(), 1u);
            EXPECT_NEAR(particles[0].position.z, each.height, 1e-4f) << each.type;
            EXPECT_NEAR(particles[0].velocity.z, each.speed, 1e-4f);
        }
        HandleClose(cloud);
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
}

// Sparks from the corners of a model, where they are in its present pose; the model lives as long as they need it.
TEST_F(GrEffects, ParticlesStartAtAModel) {
    const HGrGeoset   box = GrBuildBoxGeoset({-1, -1, -1}, {1, 1, 1});
    const HGrMaterial material = GrMaterialCreateSolid(0xFFFFFFFF);
    HGrModel          model = GrModelCreate(1, &box, &material, nullptr, nullptr);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {100, 0, 0});
    GrModelSetTransform(model, 0);
    // Leaves only the model at x = 100. A particle at the emitter's own place would be near the
    // origin and fail the checks.
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    HGrCloud          cloud = Cloud(5);
    GrCloudEmitterDef emitter = Emitter(0.01f);
    emitter.shape = GR_CLOUD_SHAPE_MODEL;
    GrCloudAddEmitter(cloud, emitter);
    const u32 submodel = 0;
    GrCloudSetEmitterModel(cloud, 0, model, 1, &submodel);
    // The cloud must hold its own reference by now. The last line of the test shows that it also
    // gives it back.
    HandleClose(model);
    HandleClose(material);
    HandleClose(box);
    GrCloudUpdate(cloud, 1, 1, on);
    const auto & particles = Of(cloud).Particles();
    // 1 s at a period of 0.01 s gives about 100 particles.
    ASSERT_GT(particles.Count(), 90u);
    for (const GrCloudParticle & particle : particles) {
        const Coord3f & at = particle.position;  // a corner, or the middle of an end
        EXPECT_EQ(std::fabs(at.z), 1.0f);
        EXPECT_EQ(std::fabs(at.y), std::fabs(at.x - 100));
    }
    HandleClose(cloud);
    EXPECT_EQ(IdMgrCount(DDI_ID_MODEL), 0u);
}

TEST_F(GrEffects, CloudVertices) {
    HGrCloud          cloud = Cloud(2);
    GrCloudEmitterDef emitter = Emitter(0.1f);
    emitter.velocity = {0, 0, 5};
    GrCloudAddEmitter(cloud, emitter);
    // The ten births at 0 to 0.9 s give 30 vertices as triangles. After the ramps and the flipbook
    // are set, the same particles give 40, four each.
    GrCloudUpdate(cloud, 0.95f, 1, on);
    EXPECT_EQ(Output(cloud).Count(), 30u);  // triangles
    const f32 times[] = {0, 1}, scales[] = {1, 3};
    const u32 colors[] = {0xFF000000, 0x00FFFFFF};
    GrCloudSetColorRamp(cloud, 2, times, colors);
    GrCloudSetScaleRamp(cloud, 2, times, scales);
    GrCloudSetFlipbook(cloud, 4, 2, 0, 8, 10);
    const Output out(cloud, GR_MATERIAL_SORT_MASK | GR_MATERIAL_HALF_COLOR);
    EXPECT_TRUE(out.transformed);
    ASSERT_EQ(out.Count(), 40u);
    for (u32 i = 0; i < 10; ++i) {  // farthest, so oldest, first
        // The first particle written is the oldest, and each following one is 0.1 s younger.
        // Moving along z at 5 units per second, older particles are farther away.
        const f32 age = 0.95f - 0.1f * static_cast<f32>(i), z = out[i * 4].at.z;
        EXPECT_NEAR(z, age * 5, 0.51f);
        if (i) EXPECT_LT(z, out[i * 4 - 4].at.z);
        // The distance between the first two corners is the width, which grows from 1 to 3 during
        // the first second.
        EXPECT_NEAR(out[i * 4 + 1].at.x - out[i * 4].at.x, 1 + 2 * z / 5, 0.05f);
        EXPECT_NEAR(static_cast<f32>(out[i * 4].color & 0xFF), 255 * z / 5 / 2, 3);
        // At age 0.3 this is cell 3, in the fourth column of the first row, so the coordinates are
        // (0.75, 0).
        const u32 cell = static_cast<u32>(std::rint(z / 5 * 10)) % 8;
        EXPECT_NEAR(out[i * 4].texture.x, 0.25f * static_cast<f32>(cell % 4), 1e-6f) << i;
        EXPECT_NEAR(out[i * 4].texture.y, 0.5f * static_cast<f32>(cell / 4), 1e-6f);
    }
    EXPECT_VERIFY(GrCloudSetFlipbook(cloud, 0, 1, 0, 1, 1));
    EXPECT_VERIFY(GrCloudSetFlipbook(cloud, 1, 1, 0, 0, 1));
    HandleClose(cloud);
}

TEST(GrEffectRamp, MeetsItsKeysAndRunsStraightBetween) {
    const f32   times[] = {0.5f, 1, 2}, values[] = {1, 5, 3};
    TArray<f32> samples;
    samples.SetCount(6);
    // Sample 3 is at 1.5 s, between the keys at 1 and 2 s: (5 + 3) / 2 = 4. Samples 0 and 5 lie
    // outside the keys and take the nearest value.
    GrEffectSampleKeys(3, times, values, 2, &samples);
    const f32 expected[] = {1, 1, 5, 4, 3, 3};
    for (u32 i = 0; i < 6; ++i) EXPECT_EQ(samples[i], expected[i]) << i;
}

TEST_F(GrEffects, LightningStaysBetweenItsEnds) {
    const GrLightningDef def = {0, {0.2f, 0.4f}, 4, 9, 1, 10, 0.5f, 0.1f, 0};
    HGrLightning         lightning = GrLightningCreate(def);
    // The mask has bit 2 cleared, so the target at y = 20 must not be reached.
    GrLightningAddSource(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {0, 0, 0}}, 0, 0b1011);
    for (u32 i = 0; i < 4; ++i)
        GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {100, 10 * static_cast<f32>(i), 0}});
    std::set<f32> reached;
    for (u32 frame = 0; frame < 100; ++frame) {
        EXPECT_TRUE(GrLightningUpdate(lightning, 0.02f, 1, 0b1111));
        const Output out(lightning);
        // Nine joints with two vertices each, and a single vertex at either end.
        const u32    perBolt = 20;
        ASSERT_EQ(out.Count() % perBolt, 0u);
        for (u32 bolt = 0; bolt < out.Count(); bolt += perBolt) {
            EXPECT_EQ(out[bolt].at, (Coord3f{0, 0, 0}));
            // The last vertex of a bolt lies exactly on its target, so the set needs no tolerance.
            reached.insert(out[bolt + perBolt - 1].at.y);
            for (u32 i = 1; i + 1 < perBolt; ++i) EXPECT_LT(std::fabs(out[bolt + i].at.z), 25.0f);
        }
    }
    EXPECT_EQ(reached, (std::set<f32>{0, 10, 30}));  // target 2 is not allowed
    GrLightningSetTarget(lightning, 0, {GR_LIGHTNING_EP_BALL, {0, 0}, {100, 500, 0}});
    const Output moved(lightning);
    u32          follow = 0;
    // Adds 1 for each vertex on the target's new place. It was moved after the last update, so
    // these belong to bolts that already existed.
    for (u32 i = 0; i < moved.Count(); ++i) follow += moved[i].at.y == 500;
    EXPECT_GT(follow, 0u);
    EXPECT_TRUE(GrLightningUpdate(lightning, 0.1f, 0, 0));
    // 5 s exceed the longest lifetime of 0.4 s, and a count and mask of 0 allow no new bolts.
    EXPECT_FALSE(GrLightningUpdate(lightning, 5, 0, 0));
    GrLightningDef none = def;
    none.numSegments = 0;
    EXPECT_VERIFY(EXPECT_EQ(GrLightningCreate(none), nullptr));
    HandleClose(lightning);
}

TEST_F(GrEffects, StreaksKeepTheirRing) {
    HGrStreak streak = GrStreakCreate(0);
    ASSERT_EQ(GrStreakAddEmitter(streak, 1, 0.1f, 1, 0), 0u);
    GrStreakUpdateEmitter(streak, 0, 0.25f, {{0, 0, 0}, {}, {0, 1, 0}, {}});
    const Output first(streak);
    EXPECT_EQ(first.Count(), 6u);
    // Two quads between three sections, at six indices each. The guard is part of the vector.
    EXPECT_EQ(first.indices.size(), 12u + 2 * Output::GUARD);
    EXPECT_NEAR(first[4].texture.x, 1, 1e-6f);
    HandleClose(streak);

    TestRandom random;
    for (u32 round = 0; round < 2000; ++round) {
        streak = GrStreakCreate(0);
        // The shortest period is a hundredth of the lifetime, which leaves many sections alive,
        // and the longest about one and a half lifetimes.
        const f32 life = 0.01f + random.Unit() * 3, period = life * (0.01f + random.Unit() * 1.5f);
        const u32 flags = random.Below(8);
        GrStreakAddEmitter(streak, life, period, 1, flags);
        GrStreakSetEmitterColor(streak, 0, 0x80FFFFFF);
        Coord3f at = {};
        for (u32 i = 0; i < 30; ++i) {
            at = at + Coord3f{random.Unit(), random.Unit(), 0};
            // Mixes short steps with some of up to 20 s, in which many sections become due and
            // expire at once.
            GrStreakUpdateEmitter(streak, 0, random.Unit() * (random.OneIn(9) ? 20 : 0.1f),
                                  {at, {}, at + Coord3f{0, 0, 1}, {}});
        }
        GrStreakUpdateBounds(streak);
        const Output out(streak);
        // The newest section is the edge as last given, so no tolerance is needed.
        EXPECT_EQ(out[out.Count() - 2].at, at);
        for (u32 i = 0; i < out.Count(); ++i) {
            ASSERT_TRUE(std::isfinite(out[i].at.x) && std::isfinite(out[i].texture.x));
            if (flags & GR_STREAK_OPAQUE)
                ASSERT_EQ(out[i].color >> 24, 255u);
            else
                ASSERT_LE(out[i].color >> 24, 0x80u);
        }
        HandleClose(streak);
    }
    streak = GrStreakCreate(0);
    EXPECT_VERIFY(EXPECT_EQ(GrStreakAddEmitter(streak, 1, 1e-9f, 1, 0), GR_STREAK_NO_EMITTER));
    HandleClose(streak);
}

// --- Cloth ------------------------------------------------------------------------------------------------

struct ClothScene {  // a sheet of SIDE x SIDE, held by its upper edge
    // Points are numbered row by row from the upper left corner, so the point below i is i + SIDE.
    static constexpr u32           SIDE = 16;
    std::vector<GrClothConstraint> constraints;
    HGrCloth                       cloth;
    HGrModel                       model;

    explicit ClothScene(u32 flags = 0, u32 group = 0) {  // of two, which go by a transform each
        struct Vertex {
            Coord3f at;
            Coord2f texture;
        };
        std::vector<Vertex> vertices;
        std::vector<u16>    indices;
        for (u32 i = 0; i < SIDE * SIDE; ++i) {
            // Point 18 has x = 2 and y = 1 and is placed at (2, -1, 0): rows go downwards, one
            // unit apart.
            const u32 x = i % SIDE, y = i / SIDE;
            vertices.push_back({{static_cast<f32>(x), -static_cast<f32>(y), 0},
                                {static_cast<f32>(x) / (SIDE - 1), static_cast<f32>(y) / (SIDE - 1)}});
            // Links to the right and downwards only, so each pair of neighbours occurs once: 2 *
            // 16 * 15 = 480 constraints of length 1.
            if (x + 1 < SIDE) constraints.push_back({i, i + 1, 1});
            if (y + 1 < SIDE) constraints.push_back({i, i + SIDE, 1});
            if (x + 1 < SIDE && y + 1 < SIDE) {
                for (const u32 corner : {i, i + 1, i + SIDE, i + 1, i + SIDE + 1, i + SIDE})
                    indices.push_back(static_cast<u16>(corner));
            }
        }
        // All points belong to the same group, so the whole sheet follows one of the two
        // transforms.
        const std::vector<u32> groups(SIDE * SIDE, group);
        static constexpr u32   transformCounts[] = {1, 1}, transforms[] = {0, 1};
        // The SIDE that follows the indices is the number of points that are held. They are the
        // first ones, here the upper row.
        cloth =
            GrClothCreate({1, SIDE * SIDE, vertices.data(), static_cast<u32>(indices.size()), indices.data(),
                           SIDE, groups.data(), 2, transformCounts, 2, transforms, flags});
        GrClothSetConstraints(cloth, 0, static_cast<u32>(constraints.size()), constraints.data());
        const u32         op = 0;
        const HGrTexture  texture = FakeTextureCreate();
        const HGrMaterial material = GrMaterialCreate(1, &texture, &op, nullptr, nullptr, nullptr, 0, 0);
        // A cloth can be drawn like any other geometry, so its handle serves as the model's only
        // geoset.
        const HGrGeoset   geometry = cloth;
        model = GrModelCreate(1, &geometry, &material, nullptr, nullptr);
        HandleClose(material);
        HandleClose(texture);
    }
    ~ClothScene() {
        HandleClose(model);
        HandleClose(cloth);
        GrTransformIdentity(GR_TRANSFORM_MODEL);
    }
    // Gives access to the simulated points, which the handle functions do not return.
    GrCloth & Object() { return *static_cast<GrCloth *>(GrIdDeref<GrDynamicGeometry>(cloth)); }
    // Poses transform 0 of the model and leaves the same matrix in GR_TRANSFORM_MODEL, where the
    // tests read it to calculate expected places. The pose is absolute, since the matrix is reset
    // first.
    void      Move(const Coord3f & at, f32 angle) {
             GrTransformIdentity(GR_TRANSFORM_MODEL);
             GrTransformTranslate(GR_TRANSFORM_MODEL, at);
             GrTransformRotate(GR_TRANSFORM_MODEL, angle, {0, 1, 0});
             GrModelSetTransform(model, 0);
    }
};

TEST_F(GrEffects, ClothHoldsTogether) {
    ClothScene            scene;
    // The ball is centred 2 in front of the sheet with a radius of 3, so it pushes 1 unit through
    // the plane in which the sheet starts.
    const GrClothCollider ball = {GR_CLOTH_SPHERE, 0, {8, -8, 2}, {}, 3};
    GrClothAddCollider(scene.cloth, ball);
    GrClothAddCollider(scene.cloth, {GR_CLOTH_COLLIDERS, 0, {}, {}, 1});  // no such thing
    GrClothAddCollider(scene.cloth, {GR_CLOTH_SPHERE, 99, {}, {}, 1});    // no such bone
    TestRandom random;
    Coord3f    at = {};
    for (u32 step = 0; step < 2000; ++step) {
        // The last 400 steps have neither movement nor random wind, so the sheet can settle before
        // its shape is measured.
        const bool isQuiet = step >= 1600;
        if (!isQuiet) at = at + Coord3f{random.Unit() - 0.5f, random.Unit() - 0.5f, random.Unit() - 0.5f};
        if (step == 500) at = at + Coord3f{1000, 0, 0};  // put elsewhere: the cloth comes along
        scene.Move(at, isQuiet ? 0 : std::sin(static_cast<f32>(step) * 0.05f));
        const Coord3f wind = {isQuiet ? 0 : random.Unit() * 40 - 20, -30, isQuiet ? 5 : random.Unit() * 40};
        GrClothSimulate(scene.cloth, 1.0f / 30, 31, scene.model, 0, wind, 1);
        const GrClothLevel & level = scene.Object().Level();
        // A sum is not finite if one of its terms is infinite or not a number, so one test covers
        // the three coordinates.
        for (const GrClothPoint & point : level.positions)
            ASSERT_TRUE(std::isfinite(point.x + point.y + point.z)) << step;
        // The held points must follow the model exactly, within 0.001, even during the jump at
        // step 500.
        for (u32 i = 0; i < ClothScene::SIDE; ++i) {
            const Coord3f wanted =
                GrMatrixPoint(GrTransformGetMatrix(GR_TRANSFORM_MODEL), {static_cast<f32>(i), 0, 0});
            ASSERT_LT(MathLengthSq3(Coord3f(level.positions[i]) - wanted), 1e-6f);
        }
    }
    const GrClothLevel & level = scene.Object().Level();
    f64                  longest = 0;
    // Finds the largest departure from the rest length of 1, whether stretched or compressed. Up
    // to a tenth is accepted.
    for (const GrClothConstraint & each : level.constraints)
        longest =
            std::max(longest, std::fabs(std::sqrt(f64{MathLengthSq3(Coord3f(level.positions[each.a]) -
                                                                    Coord3f(level.positions[each.b]))}) -
                                        1));
    EXPECT_LT(longest, 0.1);
    // The collider moves with the model. The angle is 0 in the quiet phase, so adding the position
    // is enough to find its centre. The limit leaves 0.05 for incomplete resolution.
    for (const GrClothPoint & point : level.positions)
        EXPECT_GT(std::sqrt(MathLengthSq3(Coord3f(point) - at - ball.position)), 2.95f);
}

// Vertices may follow the skeleton in part: in the middle of the sheet not at all, at its lower edge wholly.
TEST_F(GrEffects, ClothSoftLocks) {
    static constexpr u32 SIDE = ClothScene::SIDE;
    ClothScene           scene(GR_CLOTH_SOFT_LOCK);
    // One weight for each point that is not held: 256 - 16 = 240. They begin as 0, free, and the
    // last 16, the lowest row, are set to 1.
    std::vector<f32>     weights(SIDE * (SIDE - 1));
    std::fill(weights.end() - SIDE, weights.end(), 1.0f);
    GrClothSetSoftLock(scene.cloth, static_cast<u32>(weights.size()), weights.data());
    scene.Move({5, 0, 0}, 0);
    for (u32 i = 0; i < 60; ++i) GrClothSimulate(scene.cloth, 1.0f / 30, 15, scene.model, 0, {0, 0, 50}, 1);
    const GrMatrix world = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    const Output   out(scene.cloth, 0, &world);
    EXPECT_GT(out.Position(8 * SIDE + 8).z, 2);  // blown away
    // Column 8 of the lowest row starts at (8, -15, 0), and the model has moved by 5 along x. The
    // wind must not have any effect here.
    EXPECT_LT(MathLengthSq3(out.Position((SIDE - 1) * SIDE + 8) - Coord3f{13, 1.0f - SIDE, 0}), 1e-6f);
}

// It hangs from the second group: the first one may be anywhere.
TEST_F(GrEffects, ClothStaysWithItsGroup) {
    ClothScene scene(0, 1);
    scene.Move({5, 0, 0}, 0);
    // Copies the matrix that Move has left to the second transform. The next Move then changes
    // only the first one.
    GrModelSetTransform(scene.model, 1);
    scene.Move({100, 100, 0}, 1);
    for (u32 i = 0; i < 9; ++i) GrClothSimulate(scene.cloth, 1.0f / 30, 31, scene.model, 0, {0, -9, 0}, 1);
    const Output out(scene.cloth, 0, GrModelOfHandle(scene.model)->Combined().Matrices(0));
    // Point 8 is held at x = 8 + 5 = 13. If it followed the first group, it would be near (100,
    // 100).
    EXPECT_LT(MathLengthSq3(out.Position(8) - Coord3f{13, 0, 0}), 1e-6f);
    EXPECT_LT(MathLengthSq3(out.Position(8 + ClothScene::SIDE) - Coord3f{13, -1, 0}), 0.1f);
}

TEST_F(GrEffects, ClothLevelsAndSides) {
    ClothScene scene(GR_CLOTH_TWO_SIDED);
    GrCloth &  cloth = scene.Object();
    // The back has its own copies of the 256 points, because its normals differ. Each of the 15 *
    // 15 cells needs two triangles per side, so 12 indices.
    EXPECT_EQ(cloth.GetVertexCount(), 512u);
    EXPECT_EQ(cloth.GetIndexCount(), 15u * 15 * 12);
    scene.Move({5, 0, 0}, 0);
    // A step of no length still has to place the points and calculate normals for the first
    // picture.
    GrClothSimulate(scene.cloth, 0, 1, scene.model, 0, {}, 1);
    const GrMatrix world = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    const Output   out(scene.cloth, 0, &world);
    // A vertex is eight floats here: position, normal, texture coordinates. Number 5 is z of the
    // normal, and the back of point 0 is vertex 256.
    const auto *   vertices = reinterpret_cast<const f32 *>(out.vertices.data() + Output::GUARD);
    EXPECT_NEAR(vertices[0], 5, 1e-3f);
    EXPECT_GT(std::fabs(vertices[5]), 0.5f);         // lit from the first picture on
    EXPECT_EQ(vertices[5], -vertices[256 * 8 + 5]);  // the back looks the other way

    // The coarse level: the upper half. The lower half comes back between its parents.
    std::vector<u16>              triangle = {0, 1, 16};
    // One entry for each of the points 128 to 255, which the coarse level leaves out: the weights,
    // then the three points they refer to. Here each is halfway between 0 and 16.
    std::vector<GrClothLodParent> parents(128, {{0.5f, 0.5f, 0}, {0, 16, 1}});
    GrClothAddLod(scene.cloth, 128, 3, triangle.data(), parents.data());
    // A level beyond the last selects the coarsest. Its one triangle has two sides, so there are 6
    // indices.
    GrClothSetLod(scene.cloth, 7);
    EXPECT_EQ(cloth.GetIndexCount(), 6u);
    GrClothSetLod(scene.cloth, 0);
    const Coord3f middle =
        (Coord3f(cloth.Level().positions[0]) + Coord3f(cloth.Level().positions[16])) * 0.5f;
    // Point 200 was not simulated at the coarse level. On return to the fine one it is placed from
    // its parents: half of point 0 plus half of point 16.
    EXPECT_LT(MathLengthSq3(Coord3f(cloth.Level().positions[200]) - middle), 1e-8f);
    // The switch takes no handle and applies to cloth as a whole, so it has to be turned on again
    // for what follows.
    GrClothSetEnabled(false);
    EXPECT_EQ(cloth.GetVertexCount() + cloth.GetIndexCount(), 0u);
    GrClothSetEnabled(true);

    // Damaged data: a triangle and constraints that lead outside.
    const u16  bad[] = {0, 1, 300};
    const f32  vertex[5] = {};
    GrClothDef def = {1, 1, vertex, 3, bad, 0, nullptr, 1, nullptr, 0, nullptr, 0};
    EXPECT_EQ(GrClothCreate(def), nullptr);
    // The first constraint names a point beyond the 256, and the second has no length. Both are
    // dropped, and three remain.
    const GrClothConstraint constraints[] = {{0, 999, 1}, {0, 1, 0}, {5, 2, 1}, {1, 9, 1}, {1, 3, 1}};
    GrClothSetConstraints(scene.cloth, 0, 5, constraints);
    ASSERT_EQ(cloth.Level().constraints.Count(), 3u);
    // The constraints are also put in order: {1, 3}, given last, now comes before {1, 9}.
    EXPECT_EQ(cloth.Level().constraints[0].b, 3u);
}
