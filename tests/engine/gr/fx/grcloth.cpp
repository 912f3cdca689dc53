// Cloth on a moving model: each step against a reference calculation, and the interpolation between steps.
#include "engine/gr/fx/grclothint.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/effectoutput.h"
#include "testlib/fakeddi.h"
#include "testlib/faketexture.h"
#include <cmath>
#include <utility>

// Checks the engine's cloth simulation against numbers. ClothScene builds a square sheet and the
// model that carries it. A test moves the model with SetTransform, lets GrClothSimulate advance
// the cloth by one frame, and then reads either the simulated points through Level() or the drawn
// ones through an EffectOutput. The transform has to be set before the simulation call, which
// takes the model's movement from it. StepsMatchReference recalculates single steps with
// ReferenceRelax and ReferenceCollide, while the other tests check properties such as lag,
// constraint lengths and independence of the frame rate.
class GrClothTest : public ::testing::Test {
    FakeDdi m_ddi;
};

struct ClothScene {  // a sheet of SIDE x SIDE vertices that hangs from its upper edge
    static constexpr u32 SIDE = 16;
    std::vector<GrClothConstraint> constraints;
    HGrCloth cloth;
    HGrModel model;

    // All vertices belong to `group`, one of two with a transform each.
    explicit ClothScene(u32 flags = 0, u32 group = 0) {
        struct Vertex {
            Coord3f position;
            Coord2f texture;
        };
        std::vector<Vertex> vertices;
        std::vector<u16> indices;
        // Vertices go row by row, so the first SIDE of them form the upper edge, which is locked.
        // Vertex 40, for example, has x = 40 % 16 = 8 and y = 40 / 16 = 2.
        for (u32 i = 0; i < SIDE * SIDE; ++i) {
            const u32 x = i % SIDE, y = i / SIDE;
            vertices.push_back({{static_cast<f32>(x), -static_cast<f32>(y), 0},
                                {static_cast<f32>(x) / (SIDE - 1), static_cast<f32>(y) / (SIDE - 1)}});
            // The order of this list matters: the reference calculation works through it as it
            // stands, and each relaxation starts from the results of those before it.
            if (x + 1 < SIDE) constraints.push_back({i, i + 1, 1});
            if (y + 1 < SIDE) constraints.push_back({i, i + SIDE, 1});
            if (x + 1 < SIDE && y + 1 < SIDE) {
                for (const u32 corner : {i, i + 1, i + SIDE, i + 1, i + SIDE + 1, i + SIDE})
                    indices.push_back(static_cast<u16>(corner));
            }
        }
        const std::vector<u32> groups(SIDE * SIDE, group);
        // Group 0 uses transform 0 and group 1 uses transform 1, so `group` also selects the model
        // transform that carries the sheet.
        static constexpr u32 transformCounts[] = {1, 1}, transforms[] = {0, 1};
        cloth =
            GrClothCreate({1, SIDE * SIDE, vertices.data(), static_cast<u32>(indices.size()), indices.data(),
                           SIDE, groups.data(), 2, transformCounts, 2, transforms, flags});
        GrClothSetConstraints(cloth, 0, static_cast<u32>(constraints.size()), constraints.data());
        const GrTexOp op = GR_TEXOP_LOAD;
        const HGrTexture texture = FakeTextureCreate();
        const HGrMaterial material = GrMaterialCreate(1, &texture, &op, nullptr, nullptr, nullptr, 0, 0);
        const HGrGeoset geometry = cloth;
        model = GrModelCreate(1, &geometry, &material, nullptr, nullptr);
        HandleClose(material);
        HandleClose(texture);
    }
    ~ClothScene() {
        HandleClose(model);
        HandleClose(cloth);
        // This transform is global, so an offset or a turn left in it would carry over to whatever
        // runs next.
        GrTransformIdentity(GR_TRANSFORM_MODEL);
    }
    EffectOutput GetDrawnVertices() {  // the vertices as they are drawn
        TArray<GrMatrix> groups;
        GrModelFromHandle(model)->UpdateCombiner().GetMatrices(0, &groups);
        return EffectOutput(cloth, 0, groups.Data());
    }
    GrCloth & Object() { return *static_cast<GrCloth *>(GrIdDeref<GrDynamicGeometry>(cloth)); }
    // Starts from identity, so calls replace each other instead of adding up. The translation
    // comes before the turn and the scale, which keeps `position` in world units and lets the
    // model turn about its own origin.
    void SetTransform(const Coord3f & position, f32 angle, f32 scale = 1) {
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        GrTransformTranslate(GR_TRANSFORM_MODEL, position);
        GrTransformRotate(GR_TRANSFORM_MODEL, angle, {0, 1, 0});
        if (scale != 1) GrTransformScaleUniform(GR_TRANSFORM_MODEL, scale);
        GrModelSetTransform(model);
    }
};

using Points = std::vector<Coord3f>;

static Points PointsOf(const TArray<GrClothPoint> & points) { return {points.begin(), points.end()}; }

// Moves both ends towards the rest length by the same amount. Locked vertices get no special
// treatment and are moved too, so the caller has to put them back afterwards.
static void ReferenceRelax(Points * points, const GrClothConstraint & constraint, f32 scale) {
    Coord3f & a = (*points)[constraint.a];
    Coord3f & b = (*points)[constraint.b];
    const Coord3f delta = b - a;
    const f32 rest = constraint.length * scale;
    // One Newton step towards the square root, started at the rest length. It is exact at rest and
    // too large elsewhere: a rest length of 1 and a real distance of 2 give (1 + 4) / 2 = 2.5.
    const f32 length = (rest * rest + MathLengthSq3(delta)) / (2 * rest);
    // With the 2.5 from above each end moves by 0.5 * 0.4 * 1.5 = 0.3 of delta, which takes the
    // distance from 2 to 0.8. The limit of 1 matters for lengths below 1, as on a model scaled to
    // 0.4.
    const Coord3f change = delta * (0.5f * std::min(1.0f, 1 / length) * (length - rest));
    a = a + change;
    b = b - change;
}

// Returns the point pushed out of one collider, or unchanged if it is outside. The axis is
// normalized after the transform, because both the given direction and the model's scale affect
// its length.
static Coord3f ReferenceCollide(const Coord3f & p, const GrClothCollider & collider, const GrMatrix & world) {
    const Coord3f center = GrMatrixTransformPoint(world, collider.position);
    const Coord3f axis = MathNormalize3(GrMatrixTransformVector(world, collider.direction));
    const f32 depth = MathDot3(p - center, axis), radius = collider.radius * GrMatrixMaxScale(world);
    // Behind the plane `depth` is negative, and subtracting it puts the point on the surface.
    // Returning here also avoids a division by the plane's radius, which is 0 in this test.
    if (collider.type == GR_CLOTH_PLANE) return p - axis * std::min(0.0f, depth);
    if (collider.type == GR_CLOTH_CYLINDER && depth < 0) return p;
    const Coord3f core = collider.type == GR_CLOTH_SPHERE ? center : center + axis * depth;
    const f32 inside = MathLengthSq3(p - core) / (radius * radius);
    // The factor avoids a square root and stops short of the surface. At half the radius `inside`
    // is 0.25 and the factor 1.6, so the point ends at 0.8 of the radius, and at about 0.976 after
    // another pass. A point exactly on the core stays there.
    return inside < 1 ? core + (p - core) * (2 / (1 + inside)) : p;
}

// Every step is compared separately, so rounding errors do not add up. The model moves, changes its scale and
// teleports.
TEST_F(GrClothTest, StepsMatchReference) {
    static constexpr u32 PASSES = 3;
    static constexpr f32 MASS = 2;
    static constexpr Coord3f WIND = {10, -60, 20};
    static constexpr GrClothCollider COLLIDERS[] = {{GR_CLOTH_CYLINDER, 0, {7.5f, -4, 0.5f}, {3, 0, 0}, 2},
                                                    {GR_CLOTH_PLANE, 0, {0, -13, 0}, {0, 2, 0}, 0},
                                                    {GR_CLOTH_SPHERE, 0, {3, -8, 1}, {1, 0, 0}, 3}};
    ClothScene scene;
    for (const GrClothCollider & collider : COLLIDERS) GrClothAddCollider(scene.cloth, collider);
    scene.SetTransform({}, 0);
    // Takes no time, so that the loop starts from a cloth that is already placed on the model.
    GrClothSimulate(scene.cloth, 0, 0, scene.model, 0, {}, MASS);
    constexpr f32 TURN_ANGLE = 0.02f;
    scene.SetTransform({}, TURN_ANGLE);
    // Holds the turn of a single step. It is a copy because SetTransform changes the model
    // transform in every step.
    const GrMatrix turn = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    Coord3f position = {}, previousMovement = {};
    for (u32 step = 1; step < 40; ++step) {
        const bool jumps = step == 30;
        const Coord3f movement = {jumps ? 41 : step < 15 ? 0.5f : 0.8f, 0, 0};
        // The cloth receives three quarters of the change in the model's movement, so almost
        // nothing at constant speed. The old movement is turned first, like the points below. In
        // step 15 the change from 0.5 to 0.8 carries about 0.225.
        const Coord3f carried = (movement - GrMatrixTransformVector(turn, previousMovement)) * 0.75f;
        previousMovement = jumps ? Coord3f{} : movement;
        const Coord3f center = std::exchange(position, position + movement);
        scene.SetTransform(position, static_cast<f32>(step) * TURN_ANGLE,
                           step < 10   ? 1
                           : step < 20 ? 2
                                       : 0.4f);
        const GrMatrix & world = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
        Points points = PointsOf(scene.Object().Level().positions);
        Points previous = PointsOf(scene.Object().Level().previousPositions);
        // The previous points have to turn as well, since the difference between both sets is the
        // velocity, which must keep its direction relative to the model.
        for (Points * each : {&points, &previous})
            for (Coord3f & point : *each) point = center + GrMatrixTransformVector(turn, point - center);
        // Normally a Verlet step: twice the current point minus the previous one, plus
        // acceleration times the squared step of 1/30 second. Drag grows with the model's speed
        // and shrinks with the mass, so a movement of 0.8 takes 0.8 * 30 / 2 = 12 off the wind. A
        // teleport starts from the previous point instead and drops the velocity.
        for (u32 i = 0; i < points.size(); ++i)
            points[i] = jumps ? previous[i] + movement + WIND * (1.0f / 900)
                              : points[i] * 2 - previous[i] + carried +
                                    (WIND - movement * (30 / MASS)) * (1.0f / 900);
        // The order counts, since each correction can disturb an earlier one. The locked row comes
        // last in a pass and therefore ends exactly on the model.
        for (u32 pass = 0; pass < PASSES; ++pass) {
            for (const GrClothConstraint & each : scene.constraints)
                ReferenceRelax(&points, each, GrMatrixMaxScale(world));
            for (const GrClothCollider & collider : COLLIDERS)
                for (Coord3f & point : points) point = ReferenceCollide(point, collider, world);
            for (u32 i = 0; i < ClothScene::SIDE; ++i)
                points[i] = GrMatrixTransformPoint(world, {static_cast<f32>(i), 0, 0});
        }
        GrClothSimulate(scene.cloth, GrCloth::STEP_SECONDS, PASSES, scene.model, 0, WIND, MASS);
        const GrClothLevel & level = scene.Object().Level();
        for (u32 i = 0; i < points.size(); ++i)
            ASSERT_LT(MathLengthSq3(Coord3f(level.positions[i]) - points[i]), 1e-4f) << step << ' ' << i;
        EXPECT_EQ(PointsOf(level.previousPositions) == PointsOf(level.positions), jumps);
    }
}

// Without constraint passes the cloth falls freely. Frames shorter than a simulation step interpolate between two
// steps.
TEST_F(GrClothTest, InterpolatesBetweenSteps) {
    static constexpr u32 LAST = ClothScene::SIDE * ClothScene::SIDE - 1;
    // A frame covers 0.007 * 30 = 0.21 simulation steps. No frame ends on a whole step, where
    // rounding could change the result of the floor; the closest is frame 19 at 3.99.
    static constexpr f32 FRAME = 0.007f, G = 90;
    ClothScene scene;
    scene.SetTransform({}, 0);
    GrClothSimulate(scene.cloth, 0, 0, scene.model, 0, {}, 1);
    for (u32 frame = 1; frame < 50; ++frame) {
        GrClothSimulate(scene.cloth, FRAME, 0, scene.model, 0, {0, 0, G}, 1);
        const f32 steps = static_cast<f32>(frame) * FRAME * 30, fullSteps = std::floor(steps);
        // The distance per step grows by G / 900 = 0.1, so `count` steps add up to 0.1 * (1 + 2 +
        // ... + count). Both -1 and 0 give 0, which covers the frames before the first full step.
        const auto calcFallDistance = [](f32 count) { return G / 900 * count * (count + 1) / 2; };
        // The drawn cloth runs one step behind the simulated time. Frame 10 is at 2.1 steps, so it
        // is drawn a tenth of the way from 0.1, the fall after one step, to 0.3 after two: 0.12.
        EXPECT_NEAR(
            EffectOutput(scene.cloth).Position(LAST).z,
            std::lerp(calcFallDistance(fullSteps - 1), calcFallDistance(fullSteps), steps - fullSteps), 1e-3f)
            << frame;
    }
}

TEST_F(GrClothTest, FallingSpeedIsIndependentOfFrameRate) {
    static constexpr u32 STEPS = 12;
    static constexpr f32 STEP_DISTANCE = 12;  // distance per simulation step
    std::vector<f32> heights;
    for (const u32 stepsPerFrame : {1, 2, 4}) {
        ClothScene scene;
        scene.SetTransform({}, 0);
        GrClothSimulate(scene.cloth, 0, 0, scene.model, 0, {}, 1);
        for (u32 step = 0; step < STEPS; step += stepsPerFrame) {
            // With four steps per frame the model moves 48 units at once, but the distance per
            // simulation step is 12 at every rate.
            scene.SetTransform({STEP_DISTANCE * static_cast<f32>(step + stepsPerFrame), 0, 0}, 0);
            GrClothSimulate(scene.cloth, GrCloth::STEP_SECONDS * static_cast<f32>(stepsPerFrame), 0,
                            scene.model, 0, {0, 0, 90}, 1);
        }
        heights.push_back(Coord3f(scene.Object().Level().positions[40]).z);
        EXPECT_NEAR(heights.back(), heights.front(), 1e-3f) << stepsPerFrame;
    }
    // Cloth that does not fall at all would also have equal heights, so this makes the comparison
    // meaningful.
    EXPECT_GT(heights.front(), 1);
}

// On a model of constant speed the lower edge trails by the same distance at any frame rate, even after a single long
// frame.
TEST_F(GrClothTest, LagIsIndependentOfFrameRate) {
    static constexpr f32 SPEED = 288, SECONDS = 3, MASS = 3;
    const auto measureLag = [](f32 framesPerSecond, bool isSlow) {  // `isSlow` inserts one long frame
        ClothScene scene;
        f32 minLag = SPEED, maxLag = -SPEED, position = 0;
        const auto simulate = [&](f32 seconds) {
            position += seconds * SPEED;
            scene.SetTransform({0, 0, position}, 0);
            GrClothSimulate(scene.cloth, seconds, 4, scene.model, 0, {0, -392, 0}, MASS);
        };
        simulate(0);
        for (f32 i = 1; i < SECONDS * framesPerSecond; ++i) {
            simulate(1 / framesPerSecond);
            if (i < (SECONDS - 1) * framesPerSecond) continue;
            // Clearing the flag lets the long frame happen once, at the start of the measured
            // second, so the lag directly after it counts too. It spans 0.28 * 30 = 8.4 simulation
            // steps.
            if (std::exchange(isSlow, false)) simulate(0.28f);
            const f32 lag =
                position - scene.GetDrawnVertices().Position(ClothScene::SIDE * ClothScene::SIDE - 1).z;
            minLag = std::min(minLag, lag);
            maxLag = std::max(maxLag, lag);
        }
        return std::pair(minLag, maxLag);
    };
    const auto [minLag, maxLag] = measureLag(60, false);
    for (const f32 framesPerSecond : {400.0f, 60.0f, 45.0f, 25.0f, 12.0f}) {
        const auto [low, high] = measureLag(framesPerSecond, true);
        EXPECT_NEAR(low, minLag, 1) << framesPerSecond;
        EXPECT_NEAR(high, maxLag, 1) << framesPerSecond;
    }
}

// The model starts and stops abruptly, with occasional long frames. The cloth must never rise above its locked edge.
TEST_F(GrClothTest, HangsBelowLockedVertices) {
    static constexpr f32 SPEED = 250, MASS = 4, FAST = 1.0f / 60;
    for (const f32 slow : {FAST, 0.1f, 0.2f, 0.25f, 0.28f, 1.0f}) {
        ClothScene scene;
        f32 position = 0, highest = -99;
        const auto simulate = [&](f32 seconds, f32 frameSeconds, f32 speed) {
            // For the slow part this loop runs exactly twice, since slow + slow reaches the limit
            // of 2 * slow.
            for (f32 passed = 0; passed < seconds; passed += frameSeconds) {
                position += speed * frameSeconds;
                scene.SetTransform({0, 0, position}, 0);
                GrClothSimulate(scene.cloth, frameSeconds, 10, scene.model, 0, {0, -392, 0}, MASS);
                const EffectOutput output = scene.GetDrawnVertices();
                // The locked row is left out: it stays at y = 0 and would fail the strict
                // comparison below.
                for (u32 i = ClothScene::SIDE; i < ClothScene::SIDE * ClothScene::SIDE; ++i)
                    highest = std::max(highest, output.Position(i).y);
            }
        };
        simulate(1, FAST, 0);
        for (const f32 speed : {SPEED, 0.0f, SPEED, -SPEED, 0.0f}) {
            simulate(0.7f, FAST, speed);
            simulate(2 * slow, slow, speed);
        }
        EXPECT_LT(highest, 0) << slow;
    }
}

// Cloth that stayed behind would wrap around the model.
TEST_F(GrClothTest, TurnsWithModel) {
    static constexpr f32 HALF_TURN = 3.1415927f, TURN_SECONDS = 0.2f;
    for (const f32 frameSeconds : {0.005f, 1.0f / 60, 0.1f, TURN_SECONDS}) {
        ClothScene scene;
        const auto simulate = [&](f32 angle) {
            scene.SetTransform({40, 0, 90}, angle);
            GrClothSimulate(scene.cloth, frameSeconds, 10, scene.model, 0, {0, -392, 0}, 4);
        };
        for (f32 seconds = 0; seconds < 2; seconds += frameSeconds) simulate(0);
        for (f32 seconds = 0; seconds < 1; seconds += frameSeconds) {
            // Takes the angle at the end of the frame and holds it once the half turn is complete.
            // Frames of 0.1 seconds turn by a quarter first, then by the other.
            simulate(HALF_TURN * std::min((seconds + frameSeconds) / TURN_SECONDS, 1.0f));
            const EffectOutput output = scene.GetDrawnVertices();
            const GrMatrix & world = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
            for (u32 i = 0; i < ClothScene::SIDE * ClothScene::SIDE; ++i) {
                const Coord3f offset = GrMatrixUntransformPoint(world, output.Position(i)) -
                                       Coord3f{static_cast<f32>(i % ClothScene::SIDE),
                                               -static_cast<f32>(i / ClothScene::SIDE), 0};
                ASSERT_LT(MathLengthSq3(offset), 16) << frameSeconds << ' ' << seconds << ' ' << i;
            }
        }
    }
}

TEST_F(GrClothTest, KeepsConstraintLengths) {
    ClothScene scene;
    const GrClothCollider ball = {GR_CLOTH_SPHERE, 0, {8, -8, 2}, {}, 3};
    GrClothAddCollider(scene.cloth, ball);
    GrClothAddCollider(scene.cloth, {GR_CLOTH_COLLIDERS, 0, {}, {}, 1});  // an invalid type
    GrClothAddCollider(scene.cloth, {GR_CLOTH_SPHERE, 99, {}, {}, 1});    // an invalid transform
    TestRandom random;
    Coord3f at = {};
    for (u32 step = 0; step < 2000; ++step) {
        // In the last 400 steps the model stands still and the wind is steady, so the cloth can
        // settle before its lengths are measured.
        const bool isQuiet = step >= 1600;
        if (!isQuiet) at = at + Coord3f{random.Unit() - 0.5f, random.Unit() - 0.5f, random.Unit() - 0.5f};
        if (step == 500) at = at + Coord3f{1000, 0, 0};  // a teleport, which the cloth follows
        scene.SetTransform(at, isQuiet ? 0 : std::sin(static_cast<f32>(step) * 0.05f));
        const Coord3f wind = {isQuiet ? 0 : random.Unit() * 40 - 20, -30, isQuiet ? 5 : random.Unit() * 40};
        GrClothSimulate(scene.cloth, 1.0f / 30, 31, scene.model, 0, wind, 1);
        const GrClothLevel & level = scene.Object().Level();
        for (const GrClothPoint & point : level.positions)
            ASSERT_TRUE(std::isfinite(point.x + point.y + point.z)) << step;
        for (u32 i = 0; i < ClothScene::SIDE; ++i) {
            const Coord3f expected =
                GrMatrixTransformPoint(GrTransformGetMatrix(GR_TRANSFORM_MODEL), {static_cast<f32>(i), 0, 0});
            ASSERT_LT(MathLengthSq3(Coord3f(level.positions[i]) - expected), 1e-6f);
        }
    }
    const GrClothLevel & level = scene.Object().Level();
    f64 maxError = 0;
    for (const GrClothConstraint & each : level.constraints)
        maxError =
            std::max(maxError, std::fabs(std::sqrt(f64{MathLengthSq3(Coord3f(level.positions[each.a]) -
                                                                     Coord3f(level.positions[each.b]))}) -
                                         1));
    EXPECT_LT(maxError, 0.1);
    // The model ends without a turn, so the center of the ball is simply at + ball.position. The
    // limit is a little below the radius of 3 because points are pushed towards the surface from
    // inside.
    for (const GrClothPoint & point : level.positions)
        EXPECT_GT(std::sqrt(MathLengthSq3(Coord3f(point) - at - ball.position)), 2.95f);
}

// Soft lock weights run from 0, free simulation, to 1, fixed to the skeleton. Here only the lower edge has weight 1.
TEST_F(GrClothTest, SoftLockFollowsSkeleton) {
    static constexpr u32 SIDE = ClothScene::SIDE;
    ClothScene scene(GR_CLOTH_SOFT_LOCK);
    // There is one weight for each vertex that is not locked. Weight k belongs to vertex k + 16,
    // which makes the last 16 the lower edge.
    std::vector<f32> weights(SIDE * (SIDE - 1));
    std::fill(weights.end() - SIDE, weights.end(), 1.0f);
    GrClothSetSoftLock(scene.cloth, static_cast<u32>(weights.size()), weights.data());
    scene.SetTransform({5, 0, 0}, 0);
    for (u32 i = 0; i < 60; ++i) GrClothSimulate(scene.cloth, 1.0f / 30, 15, scene.model, 0, {0, 0, 50}, 1);
    const GrMatrix world = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    const EffectOutput out(scene.cloth, 0, &world);
    EXPECT_GT(out.Position(8 * SIDE + 8).z, 2);  // moved by the wind
    EXPECT_LT(MathLengthSq3(out.Position((SIDE - 1) * SIDE + 8) - Coord3f{13, 1.0f - SIDE, 0}), 1e-6f);
}

// The cloth belongs to the second transform group, so the first one must not move it.
TEST_F(GrClothTest, FollowsItsTransformGroup) {
    ClothScene scene(0, 1);
    scene.SetTransform({5, 0, 0}, 0);
    // Gives the second transform the offset of 5 as well. The next line then moves and turns the
    // first one only, so cloth that followed the wrong group would end up far away.
    GrModelSetTransform(scene.model, 1);
    scene.SetTransform({100, 100, 0}, 1);
    for (u32 i = 0; i < 9; ++i) GrClothSimulate(scene.cloth, 1.0f / 30, 31, scene.model, 0, {0, -9, 0}, 1);
    const EffectOutput out = scene.GetDrawnVertices();
    EXPECT_LT(MathLengthSq3(out.Position(8) - Coord3f{13, 0, 0}), 1e-6f);
    EXPECT_LT(MathLengthSq3(out.Position(8 + ClothScene::SIDE) - Coord3f{13, -1, 0}), 0.1f);
}

TEST_F(GrClothTest, SupportsDetailLevelsAndTwoSides) {
    ClothScene scene(GR_CLOTH_TWO_SIDED);
    GrCloth & cloth = scene.Object();
    EXPECT_EQ(cloth.GetVertexCount(), 512u);
    EXPECT_EQ(cloth.GetIndexCount(), 15u * 15 * 12);
    scene.SetTransform({5, 0, 0}, 0);
    GrClothSimulate(scene.cloth, 0, 1, scene.model, 0, {}, 1);
    const GrMatrix world = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    const EffectOutput out(scene.cloth, 0, &world);
    // A vertex has eight floats, with the normal in 3 to 5. The guard items in front of the output
    // are skipped.
    const auto * vertices = reinterpret_cast<const f32 *>(out.vertices.data() + EffectOutput::GUARD_ITEMS);
    EXPECT_NEAR(vertices[0], 5, 1e-3f);
    EXPECT_GT(std::fabs(vertices[5]), 0.5f);         // normals exist from the first frame on
    EXPECT_EQ(vertices[5], -vertices[256 * 8 + 5]);  // the back side has the opposite normal

    // The coarse level has the upper half of the vertices. Back at full detail the others start halfway between their
    // parents.
    std::vector<u16> triangle = {0, 1, 16, 17};  // the fourth index is no complete triangle and gets dropped
    // One entry for each of the 128 vertices that the coarse level lacks, placing it midway
    // between vertices 0 and 16.
    std::vector<GrClothLodParent> parents(128, {{0.5f, 0.5f, 0}, {0, 16, 1}});
    GrClothAddLod(scene.cloth, 128, 4, triangle.data(), parents.data());
    GrClothSetLod(scene.cloth, 7);
    // Level 7 does not exist, so the coarse one is used. Its back side has the triangle in reverse
    // order with 128 added: 16, 1, 0 become 144, 129, 128.
    EXPECT_EQ(EffectOutput(scene.cloth, 0, &world).Indices(), (std::vector<u16>{0, 1, 16, 144, 129, 128}));
    GrClothSetLod(scene.cloth, 0);
    const Coord3f middle =
        (Coord3f(cloth.Level().positions[0]) + Coord3f(cloth.Level().positions[16])) * 0.5f;
    EXPECT_LT(MathLengthSq3(Coord3f(cloth.Level().positions[200]) - middle), 1e-8f);
    GrClothSetEnabled(false);
    EXPECT_EQ(cloth.GetVertexCount() + cloth.GetIndexCount(), 0u);
    EXPECT_EQ(EffectOutput(scene.cloth, 0, &world).CountVertices(), 0u);
    GrClothSetEnabled(true);

    // Invalid data: indices of missing vertices and invalid lengths.
    const u16 bad[] = {0, 1, 300};
    const f32 vertex[5] = {};
    GrClothDef def = {1, 1, vertex, 3, bad, 0, nullptr, 1, nullptr, 0, nullptr, 0};
    EXPECT_EQ(GrClothCreate(def), nullptr);
    const GrClothConstraint constraints[] = {{0, 999, 1}, {0, 1, 0}, {0, 1, INFINITY},
                                             {5, 2, 1},   {1, 9, 1}, {1, 3, 1}};
    // The first three entries are dropped, and the others replace the scene's 480 constraints.
    // They are also reordered: {1, 3} is given last but comes first.
    GrClothSetConstraints(scene.cloth, 0, ArrayLength(constraints), constraints);
    ASSERT_EQ(cloth.Level().constraints.Count(), 3u);
    EXPECT_EQ(cloth.Level().constraints[0].b, 3u);
}
