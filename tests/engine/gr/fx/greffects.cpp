// Particle clouds, lightning and trails: emission, movement and the generated vertices.
#include "engine/gr/fx/grcloudint.h"
#include "engine/gr/fx/grlightning.h"
#include "engine/gr/fx/grstreak.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/effectoutput.h"
#include "testlib/fakeddi.h"
#include <cmath>

// Members are constructed before the constructor's body, so ddi already exists when the generator
// is seeded. Handles are not closed automatically: each test closes its own with HandleClose, and
// the checks of live objects depend on it. GR_TRANSFORM_MODEL outlives a test, so a test that
// changes it puts the identity back.
class GrEffectsTest : public ::testing::Test {
protected:
    GrEffectsTest() { EffectRandomSeed(1); }  // so that results do not depend on the order of the tests

    FakeDdi ddi;
    // One switch per emitter for GrCloudUpdate, which also takes their count. Four entries let a
    // test pass a count of 4 to a cloud with only two emitters.
    u32 on[4] = {1, 1, 1, 1};

    // Both lifetime bounds are equal, so a particle lives exactly this long. Force, acceleration
    // and drag are zero, so nothing but an emitter's velocity or an obstacle moves a particle.
    static HGrCloud Cloud(f32 life, u32 flags = 0, f32 size = 2) {
        return GrCloudCreate({0, size, {}, {}, 0, {life, life}, flags});
    }
    // With zero ranges for offset, inherited speed, outward speed and random velocity, particles
    // start at rest exactly at the emitter. A test that needs motion sets the velocity afterwards.
    static GrCloudEmitterDef Emitter(f32 period) {
        return {GR_CLOUD_SHAPE_BALL, period, {0, 0}, {}, {0, 0}, {0, 0}, {0, 0}, {1, 1}};
    }
    // The handle is dereferenced as its base type and then cast down without a check, so it must
    // belong to a cloud. The reference is only valid until the cloud is closed.
    static const GrCloud & Of(HGrCloud handle) {
        return *static_cast<GrCloud *>(GrIdDeref<GrDynamicGeometry>(handle));
    }
};

// Long and short frames must emit the same particles.
TEST_F(GrEffectsTest, EmissionIsIndependentOfFrameRate) {
    // Declared outside the loop, so each round continues the sequence and cuts the time
    // differently.
    TestRandom random;
    for (u32 round = 0; round < 50; ++round) {
        std::vector<f32> ages[2];
        for (u32 slicing = 0; slicing < 2; ++slicing) {
            HGrCloud cloud = Cloud(5);
            GrCloudAddEmitter(cloud, Emitter(0.0625f));
            for (f32 time = 0; time < 3;) {
                // The steps are multiples of 1/64 s and the period is 1/16 s. Both are exact in
                // binary, so the sum of the steps has no rounding error that could move a birth
                // across a frame boundary.
                const f32 step = slicing ? 0.25f : 0.015625f * static_cast<f32>(1 + random.Below(4));
                // The last step is shortened to end at exactly 3 s, for example from 4/64 to 1/64
                // when time is 3 - 1/64.
                GrCloudUpdate(cloud, std::min(step, 3 - time), 1, on);
                time += step;
            }
            for (const GrCloudParticle & particle : Of(cloud).Particles())
                ages[slicing].push_back(particle.age);
            // Only the set of ages matters here, not the order in which the cloud stores its
            // particles.
            std::sort(ages[slicing].begin(), ages[slicing].end());
            HandleClose(cloud);
        }
        // 3 s / 0.0625 s is 48 periods, and the particle at time 0 makes 49. The lifetime of 5 s
        // ensures that none has expired.
        ASSERT_EQ(ages[0].size(), 49u);
        ASSERT_EQ(ages[0].size(), ages[1].size());
        for (u32 i = 0; i < ages[0].size(); ++i) ASSERT_NEAR(ages[0][i], ages[1][i], 1e-4f);
    }
    // A long frame emits no more particles than can be alive at once; a tiny period no more than can be drawn.
    HGrCloud cloud = Cloud(1);
    // With a lifetime of 1 s and a period of 0.1 s, ages 0, 0.1 and so on up to 1 give at most 11
    // particles.
    GrCloudAddEmitter(cloud, Emitter(0.1f));
    GrCloudUpdate(cloud, 1000, 1, on);
    EXPECT_LE(Of(cloud).Particles().Count(), 11u);
    // So long that adding a period changes nothing in f32.
    for (f32 seconds = 1e9f; seconds < 1e30f; seconds *= 1.7f) {
        GrCloudUpdate(cloud, seconds, 1, on);
        ASSERT_NEAR(Of(cloud).Particles().Count(), 10, 1) << seconds;
    }
    // This period asks for 1e20 particles per second. At four vertices per particle, the limit of
    // 16384 gives 65536 vertices, as many as a u16 index can address.
    GrCloudAddEmitter(cloud, Emitter(1e-20f));
    GrCloudUpdate(cloud, 5, 4, on);
    EXPECT_LE(Of(cloud).Particles().Count(), 16384u);
    // GrCloudStop returns how long particles will still be visible: close to the full lifetime of
    // 1 s, because some have just started.
    EXPECT_GT(GrCloudStop(cloud), 0.9f);
    // With a count of 0 no switches are read, so the pointer may be null. After 2 s the last
    // particle is gone, which the result false reports.
    EXPECT_FALSE(GrCloudUpdate(cloud, 2, 0, nullptr));
    HandleClose(cloud);
}

// An emitter moves at 300 units per second and is switched on and off, like dust under running feet. At any frame
// rate particles start on its path, with its speed.
TEST_F(GrEffectsTest, ParticlesStartOnEmitterPathWhileEnabled) {
    constexpr f32 SPEED = 300, STEP_SECONDS = 0.25f;
    // About 20, 60 and 143 frames per second, so the period of 0.1 s spans two frames at the
    // slowest rate and about 14 at the fastest.
    for (const f32 seconds : {0.05f, 0.0166f, 0.007f}) {
        // The lifetime of 99 s keeps particles from being removed during the test. So new ones are
        // found at the indices from previousCount upwards.
        HGrCloud cloud = GrCloudCreate({0, 1, {}, {}, 0, {99, 99}, 0});
        GrCloudAddEmitter(cloud, {GR_CLOUD_SHAPE_BALL, 0.1f, {0, 0}, {}, {1, 1}, {0, 0}, {0, 0}, {1, 1}});
        f32 lastStep = 0;
        for (f32 time = 0; time < 4; time += seconds) {
            // The quarter seconds alternate, beginning with off: time 0.3 gives 1 % 2 = 1, on, and
            // time 0.6 gives 2 % 2 = 0, off. The count has to be read before the update adds
            // particles.
            const u32 isEnabled = static_cast<u32>(time / STEP_SECONDS) % 2,
                      previousCount = Of(cloud).Particles().Count();
            // Translations accumulate, so the matrix is reset before the absolute position is set.
            GrTransformIdentity(GR_TRANSFORM_MODEL);
            GrTransformTranslate(GR_TRANSFORM_MODEL, {SPEED * time, 0, 0});
            GrCloudSetEmitterTransform(cloud, 0);
            GrCloudUpdate(cloud, seconds, 1, &isEnabled);
            // The transform describes the emitter at the end of the frame, so the frame covers its
            // path from time - seconds to time.
            lastStep = time - seconds;
            for (u32 i = previousCount; i < Of(cloud).Particles().Count(); ++i) {
                const GrCloudParticle & particle = Of(cloud).Particles()[i];
                // Without acceleration or drag the path is straight, and going back by velocity *
                // age finds the starting point. At 300 units per second, one frame of 0.05 s
                // covers 15 units, far more than the tolerance of 0.5.
                const f32 startX = particle.position.x - particle.velocity.x * particle.age;
                ASSERT_GE(startX, SPEED * lastStep - 0.5f) << seconds;
                ASSERT_LE(startX, SPEED * time + 0.5f) << seconds;
                // The inherited speed comes from two successive transforms, and the first frame
                // has only one.
                if (time > 0) ASSERT_NEAR(particle.velocity.x, SPEED, 3) << seconds << ' ' << time;
            }
        }
        // The emitter is on for 2 of the 4 seconds, which at a period of 0.1 s means about 20
        // particles.
        EXPECT_GT(Of(cloud).Particles().Count(), 15u);
        HandleClose(cloud);
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
}

// The emitter is at (100, 0, 0), scaled by 2, and rotated so that its x axis points along y.
TEST_F(GrEffectsTest, EmitterShapesFillTheirExtent) {
    // The offset range {1, 3} doubled by the scale gives 2 to 6 for the disc and the line. For the
    // rectangle the two numbers are half sizes: 3 along its own x axis becomes 6 along y, and 1
    // becomes 2 along x. The ball keeps 1 to 3, since the scale does not apply to it. The field
    // hole is the smallest distance from the emitter.
    static constexpr struct {
        GrCloudShape shape;
        Coord3f min, max;
        f32 hole;
    } CASES[] = {
        {GR_CLOUD_SHAPE_DISC, {-6, -6, 0}, {6, 6, 0}, 2},
        {GR_CLOUD_SHAPE_LINE, {0, 2, 0}, {0, 6, 0}, 2},
        {GR_CLOUD_SHAPE_MODEL, {}, {}, 0},  // without a model, particles start at the emitter
        {GR_CLOUD_SHAPE_RECT, {-2, -6, 0}, {2, 6, 0}, 0},
        {GR_CLOUD_SHAPE_BALL, {-3, -3, -3}, {3, 3, 3}, 1},
    };
    GrTransformLoad(GR_TRANSFORM_MODEL, GrMatrixFromRows({{0, 2, 0, 100}, {-2, 0, 0, 0}, {0, 0, 2, 0}}));
    for (const auto & each : CASES) {
        HGrCloud cloud = Cloud(5);
        // 4 s at 0.001 s give about 4000 particles, enough for the box around them to come close
        // to the expected limits.
        GrCloudAddEmitter(cloud, {each.shape, 0.001f, {1, 3}, {}, {0, 0}, {0, 0}, {0, 0}, {1, 1}});
        GrCloudSetEmitterTransform(cloud, 0);
        GrCloudUpdate(cloud, 4, 1, on);
        GrEffectBox box;
        for (const GrCloudParticle & particle : Of(cloud).Particles()) {
            const Coord3f offset = particle.position - Coord3f{100, 0, 0};
            ASSERT_GE(std::sqrt(MathLengthSq3(offset)), each.hole * 0.99f) << each.shape;
            box.Add(offset);
        }
        // Adds the squared distances of both corners. Random particles rarely hit a corner
        // exactly, hence the wide limit.
        EXPECT_LT(MathLengthSq3(box.min - each.min) + MathLengthSq3(box.max - each.max), 0.3f) << each.shape;
        // The bound includes the particles' size.
        EXPECT_NEAR(Of(cloud).Bound().boxExtent.y, (box.max.y - box.min.y) / 2 + 3, 1e-3f);
        HandleClose(cloud);
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
}

// The expected particle is calculated here from the same random numbers. The emitter moves along x at 10 units per
// second.
TEST_F(GrEffectsTest, ParticlesStartWithinRanges) {
    // The fields used are a force of 12 along z, which is divided by the particle's mass, an
    // acceleration of -3 along y and a lifetime of 2 to 4 s.
    HGrCloud cloud = GrCloudCreate({0, 1, {0, 0, 12}, {0, -3, 0}, 0, {2, 4}, 0});
    GrCloudAddEmitter(cloud, {GR_CLOUD_SHAPE_LINE, 1, {1, 3}, {0, 5, 0}, {0.5f, 1}, {2, 3}, {0, 2}, {2, 6}});
    for (u32 second = 0; second < 2; ++second) {
        // There is no reset in this loop, so the emitter is at x = 10 in the first update and at
        // 20 in the second. The difference over one second is the speed of 10 that particles
        // inherit.
        GrTransformTranslate(GR_TRANSFORM_MODEL, {10, 0, 0});
        GrCloudSetEmitterTransform(cloud, 0);
        // Seeding before each update makes the random numbers of the second one start from seed 1,
        // whatever the first has used.
        EffectRandomSeed(second);
        GrCloudUpdate(cloud, 1, 1, on);
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    // The newest particle, which starts at the end of the second update and so has not moved yet.
    const GrCloudParticle & particle = Of(cloud).Particles().Top();
    // From here to the last check, the random numbers must be drawn in the order in which the
    // cloud draws them: offset, inherited part, outward speed, random velocity, mass, lifetime,
    // rotation. Moving a line that draws breaks the ones after it.
    EffectRandomSeed(1);
    const f32 offset = 1 + 2 * EffectRandomFraction();
    const f32 inherited = 10 * (0.5f + 0.5f * EffectRandomFraction());
    // The outward speed grows with the distance from the centre: an offset of 3 and a fraction of
    // 0.5 give 3 * 2.5 = 7.5.
    const f32 outwards = offset * (2 + EffectRandomFraction());
    const Coord3f velocity = Coord3f{inherited + outwards, 5, 0} + GrRangeRandomVector(GrRange({0, 2}));
    // The mass lies between 2 and 6, so the force of 12 accelerates the particle by 6 down to 2.
    const f32 mass = 2 + 4 * EffectRandomFraction();
    EXPECT_NEAR(particle.position.x, 20 + offset, 1e-4f);
    EXPECT_LT(MathLengthSq3(particle.velocity - velocity), 1e-8f);
    EXPECT_LT(MathLengthSq3(particle.acceleration - Coord3f{0, -3, 12 / mass}), 1e-8f);
    // The checks draw random numbers too, so the lifetime has to be checked before the rotation.
    EXPECT_NEAR(particle.lifetime, 2 + 2 * EffectRandomFraction(), 1e-5f);
    EXPECT_EQ(particle.rotation, EffectRandom() % 16);
    HandleClose(cloud);
}

// With drag, the speed of a falling particle approaches g / drag exponentially.
TEST_F(GrEffectsTest, DragAndAccelerationMoveParticles) {
    static constexpr f32 G = 10, DRAG = 2, SECONDS = 1.5f;
    HGrCloud cloud = GrCloudCreate({0, 1, {}, {0, 0, G}, DRAG, {2, 2}, 0});
    // The period is far longer than the lifetime, but the first particle starts immediately.
    GrCloudAddEmitter(cloud, Emitter(100));
    // Steps of 1.5 ms keep the error of stepwise integration below the tolerance of 0.01.
    for (u32 i = 0; i < 1000; ++i) GrCloudUpdate(cloud, SECONDS / 1000, 1, on);
    ASSERT_EQ(Of(cloud).Particles().Count(), 1u);
    // The speed tends to 10 / 2 = 5 and has reached 5 * (1 - e^-3), about 4.75, after 1.5 s. The
    // distance is its integral, (15 - 4.75) / 2, about 5.12.
    const f32 speed = G / DRAG * (1 - std::exp(-DRAG * SECONDS));
    EXPECT_NEAR(Of(cloud).Particles()[0].velocity.z, speed, 0.01f);
    EXPECT_NEAR(Of(cloud).Particles()[0].position.z, (G * SECONDS - speed) / DRAG, 0.01f);
    HandleClose(cloud);
}

TEST_F(GrEffectsTest, RebirthCloudIsKeptAlive) {
    GrCloudDef def = {0, 1, {}, {}, 0, {1, 1}, 0, 0.5f};
    // The last value, 0.5, asks for rebirth, but no cloud is given for it yet. Such a definition
    // fails a verification and gives null.
    EXPECT_VERIFY(EXPECT_EQ(GrCloudCreate(def), nullptr));
    def.rebirthCloud = Cloud(1);
    HGrCloud cloud = GrCloudCreate(def);
    HandleClose(def.rebirthCloud);
    // The first cloud survives the closing of its only outside handle because the second one holds
    // a reference. Closing the second then releases both.
    EXPECT_EQ(IdMgrCountLive(DDI_ID_DYNASET), 2u);
    HandleClose(cloud);
    EXPECT_EQ(IdMgrCountLive(DDI_ID_DYNASET), 0u);
}

TEST_F(GrEffectsTest, ParticlesCollideWithPlanes) {
    struct Case {
        GrCloudObstacleType type;
        // The expected state after the collision. A height of -1 means that no particle is left.
        f32 friction, height, speed;
    };
    // Without the floor the particle would fall from 0.5 to -0.5. A bounce mirrors this to 0.5
    // with a speed of 10, and a friction of 0.5 halves both, to 0.25 and 5.
    static constexpr Case cases[] = {{GR_CLOUD_OBSTACLE_BOUNCE, 0, 0.5f, 10},
                                     {GR_CLOUD_OBSTACLE_BOUNCE, 0.5f, 0.25f, 5},
                                     {GR_CLOUD_OBSTACLE_STICK, 0, 0, 0},
                                     {GR_CLOUD_OBSTACLE_KILL, 0, -1, 0}};
    for (const Case & each : cases) {
        HGrCloud cloud = Cloud(5);
        // The period of 4 s is longer than the test runs, so there is just one particle.
        GrCloudEmitterDef emitter = Emitter(4);
        emitter.velocity = {0, 0, -10};
        GrCloudAddEmitter(cloud, emitter);
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        GrTransformTranslate(GR_TRANSFORM_MODEL, {0, 0, 1});
        GrCloudSetEmitterTransform(cloud, 0);
        const GrCloudObstacle floor = {{{0, 0, 1}, 0}, each.type, each.friction};
        GrCloudSetObstacles(cloud, 1, &floor);
        GrCloudUpdate(cloud, 0.05f, 1, on);  // starts at height 1 and falls to 0.5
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

// Particles start at the vertices of a model in its current pose. The cloud keeps the model alive.
TEST_F(GrEffectsTest, ParticlesStartAtModelVertices) {
    const HGrGeoset box = GrBuildBoxGeoset({-1, -1, -1}, {1, 1, 1});
    const HGrMaterial material = GrMaterialCreateSolid(0xFFFFFFFF);
    HGrModel model = GrModelCreate(1, &box, &material, nullptr, nullptr);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {100, 0, 0});
    GrModelSetTransform(model);
    // The model has stored its matrix by now. With the identity restored, x = 100 can only come
    // from the model's pose and not from the emitter.
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    HGrCloud cloud = Cloud(5);
    GrCloudEmitterDef emitter = Emitter(0.01f);
    emitter.shape = GR_CLOUD_SHAPE_MODEL;
    GrCloudAddEmitter(cloud, emitter);
    const u32 submodel = 0;
    GrCloudSetEmitterModel(cloud, 0, model, 1, &submodel);
    // From here on only the cloud's reference keeps the model alive, and the update below reads
    // its vertices.
    HandleClose(model);
    HandleClose(material);
    HandleClose(box);
    GrCloudUpdate(cloud, 1, 1, on);
    const auto & particles = Of(cloud).Particles();
    ASSERT_GT(particles.Count(), 90u);
    for (const GrCloudParticle & particle : particles) {
        const Coord3f & vertex = particle.position;  // a corner, or the centre of the top or bottom face
        EXPECT_EQ(std::fabs(vertex.z), 1.0f);
        // At a corner both sides are 1, and at the centre of a face both are 0, so one comparison
        // covers both cases.
        EXPECT_EQ(std::fabs(vertex.y), std::fabs(vertex.x - 100));
    }
    HandleClose(cloud);
    EXPECT_EQ(IdMgrCountLive(DDI_ID_MODEL), 0u);
}

TEST_F(GrEffectsTest, CloudVertices) {
    HGrCloud cloud = Cloud(2);
    GrCloudEmitterDef emitter = Emitter(0.1f);
    emitter.velocity = {0, 0, 5};
    GrCloudAddEmitter(cloud, emitter);
    // Particles start at 0, 0.1 and so on up to 0.9 s, ten in all, and their ages run from 0.95
    // down to 0.05.
    GrCloudUpdate(cloud, 0.95f, 1, on);
    EXPECT_EQ(EffectOutput(cloud).CountVertices(), 30u);  // 10 particles with a triangle each
    // The times of a ramp are ages in seconds, not fractions of the lifetime of 2 s. The scale
    // replaces the cloud's size: at age 0.5 a particle is 1 + 2 * 0.5 = 2 wide.
    const f32 times[] = {0, 1}, scales[] = {1, 3};
    const u32 colors[] = {0xFF000000, 0x00FFFFFF};
    GrCloudSetColorRamp(cloud, 2, times, colors);
    GrCloudSetScaleRamp(cloud, 2, times, scales);
    // Four columns, two rows and eight cells starting at 0, shown at 10 per second. At age 0.5
    // this is cell 5: column 1 and row 1, with texture coordinates (0.25, 0.5).
    GrCloudSetFlipbook(cloud, 4, 2, 0, 8, 10);
    const EffectOutput out(cloud, GR_MATERIAL_SORT_MASK | GR_MATERIAL_HALF_COLOR);
    EXPECT_TRUE(out.isTransformed);
    ASSERT_EQ(out.CountVertices(), 40u);
    for (u32 i = 0; i < 10; ++i) {  // sorted by depth: the oldest are farthest away
        // At 5 units per second, z / 5 gives the age that the vertices were generated with. The
        // checks below use it instead of the nominal age, which need not match exactly.
        const f32 age = 0.95f - 0.1f * static_cast<f32>(i), z = out[i * 4].position.z;
        EXPECT_NEAR(z, age * 5, 0.51f);
        if (i) EXPECT_LT(z, out[i * 4 - 4].position.z);
        EXPECT_NEAR(out[i * 4 + 1].position.x - out[i * 4].position.x, 1 + 2 * z / 5, 0.05f);
        // The ramp raises the low byte from 0 to 255 within a second, and GR_MATERIAL_HALF_COLOR
        // halves it: about 64 at age 0.5.
        EXPECT_NEAR(static_cast<f32>(out[i * 4].color & 0xFF), 255 * z / 5 / 2, 3);
        const u32 cell = static_cast<u32>(std::rint(z / 5 * 10)) % 8;
        EXPECT_NEAR(out[i * 4].texCoords.x, 0.25f * static_cast<f32>(cell % 4), 1e-6f) << i;
        EXPECT_NEAR(out[i * 4].texCoords.y, 0.5f * static_cast<f32>(cell / 4), 1e-6f);
    }
    // A sheet without columns and an animation without cells are both rejected.
    EXPECT_VERIFY(GrCloudSetFlipbook(cloud, 0, 1, 0, 1, 1));
    EXPECT_VERIFY(GrCloudSetFlipbook(cloud, 1, 1, 0, 0, 1));
    HandleClose(cloud);
}

// Colour and scale ramps may have one key or several, and be set in any order.
TEST_F(GrEffectsTest, SingleKeyRampsAreConstant) {
    const f32 times[] = {0, 1}, scales[] = {1, 3};
    const u32 colors[] = {0xFF000000, 0xFF0000FF};
    for (u32 i = 0; i < 8; ++i) {
        // The bits of i choose the case: bit 0 the colour keys, bit 1 the scale keys, bit 2
        // whether the scale is set first. For i = 6 there are one colour key and two scale keys,
        // scale first.
        const u32 colorKeys = 1 + (i & 1), scaleKeys = 1 + (i >> 1 & 1);
        // The size 7 differs from both scale keys, so a ramp that is ignored shows up in the
        // width.
        HGrCloud cloud = Cloud(2, GR_CLOUD_QUAD_GEOMETRY, 7);
        GrCloudAddEmitter(cloud, Emitter(100));
        if (i & 4) GrCloudSetScaleRamp(cloud, scaleKeys, times, scales);
        GrCloudSetColorRamp(cloud, colorKeys, times, colors);
        if (!(i & 4)) GrCloudSetScaleRamp(cloud, scaleKeys, times, scales);
        // The particle is 1.5 s old afterwards: beyond the last key at 1 s, where the ramp keeps
        // its last value, but within its lifetime of 2 s.
        for (u32 step = 0; step < 3; ++step) GrCloudUpdate(cloud, 0.5f, 1, on);
        const EffectOutput out(cloud);
        ASSERT_EQ(out.CountVertices(), 4u);
        EXPECT_EQ(out[0].color, colors[colorKeys - 1]) << i;
        EXPECT_NEAR(out[1].position.x - out[0].position.x, scales[scaleKeys - 1], 0.02f) << i;
        HandleClose(cloud);
    }
}

TEST_F(GrEffectsTest, SortsParticlesOnBothSidesOfOrigin) {
    HGrCloud cloud = Cloud(2);
    GrCloudAddEmitter(cloud, {GR_CLOUD_SHAPE_BALL, 0.005f, {0, 50}, {}, {0, 0}, {0, 0}, {0, 0}, {1, 1}});
    GrCloudUpdate(cloud, 1, 1, on);
    // The matrix exchanges the axes, so sorting by the untransformed z would give a wrong order.
    // The ball is centred on the origin, so depths of both signs occur.
    const GrMatrix world = GrMatrixFromRows({{0, 0, 1, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}});
    const EffectOutput out(cloud, GR_MATERIAL_SORT_CENTER, &world);
    ASSERT_GT(out.CountVertices(), 500u);
    // Each particle is one triangle, so comparing every third vertex compares the same corner of
    // neighbouring particles.
    for (u32 i = 3; i < out.CountVertices(); i += 3) ASSERT_LE(out[i].position.z, out[i - 3].position.z);
    HandleClose(cloud);
}

// A particle passes through the floor within one step and already moves up again at its end. It still slides along
// the floor.
TEST_F(GrEffectsTest, SlidingParticlesStayOnPlane) {
    HGrCloud cloud = GrCloudCreate({0, 1, {}, {2, 0, 18}, 0, {5, 5}, 0});
    GrCloudEmitterDef emitter = Emitter(4);
    emitter.velocity = {0, 0, -10};
    GrCloudAddEmitter(cloud, emitter);
    // The plane is at z = -0.75, since the distance is added to the product of normal and
    // position.
    const GrCloudObstacle floor = {{{0, 0, 1}, 0.75f}, GR_CLOUD_OBSTACLE_SLIDE, 0};
    GrCloudSetObstacles(cloud, 1, &floor);
    // In the first second z becomes -10 + 18 / 2 = -1, below the floor, while the speed becomes
    // -10 + 18 = 8, upwards. A test of the direction at the end of the step would miss this
    // contact.
    for (u32 i = 0; i < 3; ++i) GrCloudUpdate(cloud, 1, 1, on);
    const GrCloudParticle & particle = Of(cloud).Particles()[0];
    EXPECT_NEAR(particle.position.z, -0.75f, 1e-4f);
    // Unhindered, an acceleration of 2 covers 9 units in 3 s. A particle that stuck to the floor
    // would stay far behind.
    EXPECT_GT(particle.position.x, 5);
    HandleClose(cloud);
}

TEST(GrEffectRamp, InterpolatesLinearlyBetweenKeys) {
    const f32 times[] = {0.5f, 1, 2}, values[] = {1, 5, 3};
    TArray<f32> samples;
    samples.SetCount(6);
    // Two samples per second are taken at 0, 0.5, 1, 1.5, 2 and 2.5 s. The first lies before the
    // first key and takes its value, and the last does the same after the last key. At 1.5 s,
    // halfway from 5 to 3, the value is 4.
    GrEffectSampleKeys(3, times, values, 2, &samples);
    const f32 expected[] = {1, 1, 5, 4, 3, 3};
    for (u32 i = 0; i < 6; ++i) EXPECT_EQ(samples[i], expected[i]) << i;
}

TEST_F(GrEffectsTest, BoltsStayBetweenTheirEnds) {
    const GrLightningDef def = {0, {0.2f, 0.4f}, 4, 9, 1, 10, 0.5f, 0.1f, 0};
    HGrLightning lightning = GrLightningCreate(def);
    // Bit i of the mask permits target i, so 0b1011 permits 0, 1 and 3.
    GrLightningAddSource(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {0, 0, 0}}, 0, 0b1011);
    for (u32 i = 0; i < 4; ++i)
        GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {100, 10 * static_cast<f32>(i), 0}});
    std::set<f32> reached;
    for (u32 frame = 0; frame < 100; ++frame) {
        EXPECT_TRUE(GrLightningUpdate(lightning, 0.02f, 1, 0b1111));
        const EffectOutput out(lightning);
        // One vertex at each end and a pair at each of the 9 joints between them: 2 + 2 * 9.
        const u32 perBolt = 20;
        ASSERT_EQ(out.CountVertices() % perBolt, 0u);
        for (u32 bolt = 0; bolt < out.CountVertices(); bolt += perBolt) {
            EXPECT_EQ(out[bolt].position, (Coord3f{0, 0, 0}));
            reached.insert(out[bolt + perBolt - 1].position.y);
            for (u32 i = 1; i + 1 < perBolt; ++i) EXPECT_LT(std::fabs(out[bolt + i].position.z), 25.0f);
        }
    }
    EXPECT_EQ(reached, (std::set<f32>{0, 10, 30}));  // the source's mask excludes target 2
    GrLightningSetTarget(lightning, 0, {GR_LIGHTNING_EP_BALL, {0, 0}, {100, 500, 0}});
    // There is no update after the target has moved, so existing bolts must look up their ends
    // when vertices are generated.
    const EffectOutput moved(lightning);
    u32 follow = 0;
    for (u32 i = 0; i < moved.CountVertices(); ++i) follow += moved[i].position.y == 500;
    EXPECT_GT(follow, 0u);
    // No new bolts start with a mask of 0. The result says whether one is still visible, and 5 s
    // exceed the longest lifetime of 0.4 s.
    EXPECT_TRUE(GrLightningUpdate(lightning, 0.1f, 0, 0));
    EXPECT_FALSE(GrLightningUpdate(lightning, 5, 0, 0));
    GrLightningDef none = def;
    none.numSegments = 0;
    EXPECT_VERIFY(EXPECT_EQ(GrLightningCreate(none), nullptr));
    // Empty targets fill the remaining places, and the returned index counts up. One more target
    // is refused.
    for (u32 i = 4; i < GR_LIGHTNING_MAX_TARGETS; ++i) EXPECT_EQ(GrLightningAddTarget(lightning, {}), i);
    EXPECT_VERIFY(EXPECT_EQ(GrLightningAddTarget(lightning, {}), GR_LIGHTNING_NO_ENDPOINT));
    GrLightningSetSource(lightning, 0, {}, 0, ~0u);  // without a period, and aimed at all targets
    GrLightningUpdate(lightning, 1, 1, ~0u);
    const u32 afterALongFrame = EffectOutput(lightning).CountVertices() / 20;
    // Lifetimes average 0.3 s, which at one bolt per 0.01 s leaves about 30 alive. If expired
    // bolts were kept, the hundred frames would show far more.
    for (u32 frame = 0; frame < 100; ++frame) GrLightningUpdate(lightning, 0.01f, 1, ~0u);
    // A long frame creates all bolts of the longest lifetime, 40; in short frames about 30 are alive at once.
    EXPECT_NEAR(afterALongFrame, EffectOutput(lightning).CountVertices() / 20, 16)
        << "bolts that have expired are visible";
    HandleClose(lightning);

    lightning = GrLightningCreate({0, {0.03f, 0.03f}, 4, 9, 1, 10, 0.5f, 0.1f, 0});
    GrLightningAddSource(lightning, {}, 0.2f, 1);
    GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {100, 0, 0}});
    u32 boltCount = 0;
    // 200 frames of 0.05 s are 10 s, or 50 periods of 0.2 s. A bolt lives 0.03 s, less than a
    // frame, yet it must make the result true for exactly one update.
    for (u32 frame = 0; frame < 200; ++frame) boltCount += GrLightningUpdate(lightning, 0.05f, 1, 1);
    EXPECT_NEAR(boltCount, 50, 1) << "each that is shorter than a frame, once";
    HandleClose(lightning);
}

// One bolt of three segments along x, 10 units below the camera. It changes its shape twice a second.
TEST_F(GrEffectsTest, BoltsFaceCameraAndChangeShape) {
    HGrLightning lightning = GrLightningCreate({0, {9, 9}, 2, 3, 0.25f, 10, 0.5f, 0.1f, 0});
    GrLightningAddSource(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {0, 0, -10}}, 1, 1);
    GrLightningAddTarget(lightning, {GR_LIGHTNING_EP_BALL, {0, 0}, {40, 0, -10}});
    GrLightningUpdate(lightning, 1, 1, 1);
    const EffectOutput born(lightning);
    ASSERT_EQ(born.CountVertices(), 8u);
    // A strip of six triangles, pointed at both ends: 0 and 7 are single vertices, and 1 and 2, 3
    // and 4, 5 and 6 are the pairs between them. The winding alternates so that the triangles face
    // the same way.
    EXPECT_EQ(born.Indices(), (std::vector<u16>{0, 2, 1, 1, 2, 3, 2, 4, 3, 3, 4, 5, 4, 6, 5, 5, 6, 7}));
    for (u32 i = 1; i <= 3; ++i) {
        const GrEffectVertex & a = born[2 * i - 1];
        // The bolt runs along x and is seen along z, so its width must lie along y.
        EXPECT_LT(MathLengthSq3(a.position - born[2 * i].position - Coord3f{0, 1, 0}), 1e-4f);
        EXPECT_NEAR(a.position.x, 10 * i, 1e-4f);
        EXPECT_NEAR(a.texCoords.x - born[0].texCoords.x, i, 1e-4f);
    }
    GrLightningUpdate(lightning, 0.4f, 0, 0);
    const EffectOutput older(lightning);
    EXPECT_EQ(older[3].position, born[3].position);
    // The texture moves by 0.25 per second, hence 0.1 in 0.4 s.
    EXPECT_NEAR(older[3].texCoords.x, born[3].texCoords.x - 0.1f, 1e-4f);
    // The total of 0.51 s passes the half second after which a new shape is chosen. At 0.4 s the
    // vertices were still the same.
    GrLightningUpdate(lightning, 0.11f, 0, 0);
    EXPECT_NE(EffectOutput(lightning)[3].position, born[3].position);

    const f32 time = 0;
    const u32 color = 0xFF102030;
    GrLightningSetColorRamp(lightning, 1, &time, &color);
    GrLightningSetSource(lightning, 0, {GR_LIGHTNING_EP_BALL, {0, 0}, {-20, 0, -10}}, 1, 1);
    const EffectOutput moved(lightning);  // the existing bolt follows its source
    EXPECT_EQ(moved[0].position, (Coord3f{-20, 0, -10}));
    EXPECT_EQ(moved[3].color, color);
    HandleClose(lightning);
}

// The trail's edge moves along x at 8 units per second in frames of 1/8 s. Its sections must still be evenly spaced.
TEST_F(GrEffectsTest, TrailsLeaveSectionsAtRegularSteps) {
    for (const u32 flags : {0u, GR_STREAK_TEXTURE_FIXED, GR_STREAK_BY_DISTANCE}) {
        const f32 unit = flags & GR_STREAK_BY_DISTANCE ? 8 : 1;  // one second, as time or as distance
        HGrStreak streak = GrStreakCreate(0);
        // A section is due every 3/32 s, or 0.75 units, while a frame lasts 4/32 s, or 1 unit.
        // Most sections therefore fall between two frames and have to be interpolated.
        GrStreakAddEmitter(streak, unit, unit * 3 / 32, 2, flags);
        GrStreakSetEmitterColor(streak, 0, 0xC8102030);
        for (u32 x = 0; x <= 20; ++x) {
            const Coord3f head = {static_cast<f32>(x), 0, 0};
            // The first call only places the edge: no time has passed and there is nothing to
            // connect it to.
            GrStreakUpdateEmitter(streak, 0, x ? 0.125f : 0, {head, {}, head, {0, 4 / unit, 0}});
        }
        const EffectOutput out(streak);
        ASSERT_EQ(out.CountVertices(),
                  2u * 12);  // from x = 12, where the trail has just faded out, to its head
        for (u32 i = 0; i < 12; ++i) {
            // Sections 0 to 10 are at 12 to 19.5. The next would be at 20.25, so the last one is
            // the head itself at 20.
            const f32 x = std::min(20.0f, 12 + 0.75f * static_cast<f32>(i)), age = (20 - x) / 8;
            EXPECT_NEAR(out[2 * i].position.x, x, 1e-4f) << flags;
            EXPECT_NEAR(out[2 * i + 1].position.y, 4 * age, 1e-4f);  // moved by the edge's velocity
            EXPECT_NEAR(out[2 * i].color >> 24, 200 * (1 - age), 1);
            // A fixed texture stays where it was laid down and repeats every 4 units. Otherwise
            // the coordinate is 1 at the head and falls by 2 over the lifetime, so the texture
            // travels with the edge.
            EXPECT_NEAR(out[2 * i].texCoords.x, flags & GR_STREAK_TEXTURE_FIXED ? x / 4 : 1 - 2 * age, 1e-4f);
        }
        HandleClose(streak);
    }
}

TEST_F(GrEffectsTest, TrailsFormValidStrips) {
    HGrStreak streak = GrStreakCreate(0);
    ASSERT_EQ(GrStreakAddEmitter(streak, 1, 0.1f, 1, 0), 0u);
    GrStreakUpdateEmitter(streak, 0, 0.25f, {{0, 0, 0}, {}, {0, 1, 0}, {}});
    const EffectOutput first(streak);
    EXPECT_EQ(first.CountVertices(), 6u);
    // Three sections of two vertices form two quads, each made of two triangles.
    EXPECT_EQ(first.Indices(), (std::vector<u16>{0, 2, 3, 0, 3, 1, 2, 4, 5, 2, 5, 3}));
    EXPECT_NEAR(first[4].texCoords.x, 1, 1e-6f);
    // An emitter that was never updated adds no vertices, and two trails are not connected.
    for (const u32 emitter : {1u, 2u}) ASSERT_EQ(GrStreakAddEmitter(streak, 1, 0.1f, 1, 0), emitter);
    GrStreakUpdateEmitter(streak, 2, 0.25f, {{8, 0, 0}, {}, {8, 1, 0}, {}});
    GrStreakUpdateBounds(streak);
    std::vector<u16> both = first.Indices();
    // The third emitter's vertices follow the six of the first directly, so its indices are the
    // same plus 6.
    for (const u16 index : first.Indices()) both.push_back(index + 6);
    EXPECT_EQ(EffectOutput(streak).Indices(), both);
    EXPECT_NEAR(GrIdDeref<GrDynamicGeometry>(streak)->Bound().center.x, 4, 1e-4f);
    HandleClose(streak);

    TestRandom random;
    for (u32 round = 0; round < 2000; ++round) {
        streak = GrStreakCreate(0);
        // The period is between 0.01 and 1.51 lifetimes, so some trails have a section period
        // longer than they live.
        const f32 life = 0.01f + random.Unit() * 3, period = life * (0.01f + random.Unit() * 1.5f);
        const u32 flags = random.Below(8);
        GrStreakAddEmitter(streak, life, period, 1, flags);
        GrStreakSetEmitterColor(streak, 0, 0x80FFFFFF);
        Coord3f head = {};
        for (u32 i = 0; i < 30; ++i) {
            head = head + Coord3f{random.Unit(), random.Unit(), 0};
            // About one step in nine may last up to 20 s, far beyond the longest lifetime of 3.01
            // s, so the whole trail expires within one update.
            GrStreakUpdateEmitter(streak, 0, random.Unit() * (random.OneIn(9) ? 20 : 0.1f),
                                  {head, {}, head + Coord3f{0, 0, 1}, {}});
        }
        GrStreakUpdateBounds(streak);
        const EffectOutput out(streak);
        // The last pair of vertices is the current edge, without interpolation, so the comparison
        // is exact.
        EXPECT_EQ(out[out.CountVertices() - 2].position, head);
        for (u32 i = 0; i < out.CountVertices(); ++i) {
            ASSERT_TRUE(std::isfinite(out[i].position.x) && std::isfinite(out[i].texCoords.x));
            if (flags & GR_STREAK_OPAQUE)
                ASSERT_EQ(out[i].color >> 24, 255u);
            else
                ASSERT_LE(out[i].color >> 24, 0x80u);
        }
        HandleClose(streak);
    }
    streak = GrStreakCreate(0);
    // A lifetime of 1 s with a period of 1e-9 s would need a billion sections.
    EXPECT_VERIFY(EXPECT_EQ(GrStreakAddEmitter(streak, 1, 1e-9f, 1, 0), GR_STREAK_NO_EMITTER));
    HandleClose(streak);
}
