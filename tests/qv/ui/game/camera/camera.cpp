// The camera over random hills. Stubs replace the world by a grid of heights, and the characters by points.
#include "engine/agent/agent.h"
#include "engine/map/map.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclimap.h"
#include "qv/char/chclimove.h"
#include "qv/pref/prlist.h"
#include "qv/ui/game/camera/gmcamsolve.h"
#include "testlib/test.h"
#include <vector>

static constexpr u32 SIDE = 32;  // vertices per side: one page of heights
static constexpr f32 EXTENT = (SIDE - 1) * MAP_TILE_SIZE;

static f32 s_heights[SIDE * SIDE];
static bool s_isAgentValid = true;
static f32 s_freeFraction = 1;         // of every line of sight
static f32 s_wallDistance = INFINITY;  // of a wall south of the character
static f32 s_northWallDistance = INFINITY;
static Coord3f s_agentPosition = {1000, -1000, 0};
static Coord2f s_agentFacing = {0, 1};
static Coord2f s_agentVelocity = {0, 0};
static u32 s_agentAlpha = 255;  // of the character

static f32 GetHeight(f32 x, f32 y) {  // two triangles per tile, as the terrain is drawn
    x = std::fmin(std::fmax(x / MAP_TILE_SIZE, 0), SIDE - 1.001f);
    y = std::fmin(std::fmax(-y / MAP_TILE_SIZE, 0), SIDE - 1.001f);
    const u32 column = static_cast<u32>(x), row = static_cast<u32>(y);
    const f32 u = x - static_cast<f32>(column), v = y - static_cast<f32>(row);
    const auto getVertexHeight = [&](u32 columnOffset, u32 rowOffset) {
        return s_heights[(row + rowOffset) * SIDE + column + columnOffset];
    };
    return u + v < 1 ? getVertexHeight(0, 0) + u * (getVertexHeight(1, 0) - getVertexHeight(0, 0)) +
                           v * (getVertexHeight(0, 1) - getVertexHeight(0, 0))
                     : getVertexHeight(1, 1) + (1 - u) * (getVertexHeight(0, 1) - getVertexHeight(1, 1)) +
                           (1 - v) * (getVertexHeight(1, 0) - getVertexHeight(1, 1));
}

// --- stubs for the world

Rect2f MapGetRect() { return {0, -EXTENT, EXTENT, 0}; }
GrRectu MapGetTerrainVertexRect() { return {0, 0, SIDE, SIDE}; }
f32 MapGetAltitude(const MapPos & pos, f32) { return GetHeight(pos.x, pos.y); }
bool MapQueryLineOfSight(const Coord3f & from, const Coord3f & to, u32, f32 * fraction, f32) {
    *fraction = s_freeFraction;
    for (const f32 wallY : {s_agentPosition.y - s_wallDistance, s_agentPosition.y + s_northWallDistance})
        if ((from.y > wallY) != (to.y > wallY))
            *fraction = std::fmin(*fraction, (wallY - from.y) / (to.y - from.y));
    return *fraction < 1;
}
TTileGridIter<const f32> MapQueryTerrainGrid(const GrRectu & rect) {
    static const f32 * const s_pages[] = {s_heights};
    return {TTileGrid<const f32>{s_pages, 1, 1}, {rect.x0, rect.y0}, {rect.x1, rect.y1}};
}
bool MapQueryTerrainLine(const Coord2f & from, const Coord2f & to, TArray<Coord3f> * points) {
    constexpr u32 POINTS = 64;
    for (u32 i = 0; i <= POINTS; ++i) {
        const f32 fraction = static_cast<f32>(i) / POINTS, x = from.x + (to.x - from.x) * fraction,
                  y = from.y + (to.y - from.y) * fraction;
        points->Add({x, y, GetHeight(x, y)});
    }
    return true;
}
Coord2f AgentGetVelocity(u32) { return s_agentVelocity; }
u32 AgentGetTeamToken(u32) { return 0; }
bool AvValidate(u32 agent) { return agent && s_isAgentValid; }
Coord3f AvGetPosition(u32) { return s_agentPosition; }
Coord2f AvGetFacing(u32) { return s_agentFacing; }
f32 AvGetHeight(u32) { return 75; }
u32 AvGetCharFlags(u32) { return 0; }
u32 AvGetFocusAgent() { return 1; }
void AvSetBaseAlpha(u32, u32 alpha) { s_agentAlpha = alpha; }
AvStatValues AvGetHealth(u32) { return {}; }
void AvEnumAgents(AvMask, TArray<u32> * agents) { agents->Add(2); }
void AvEnumAgentsInRect(const Rect2f &, AvMask, TArray<u32> * agents) { agents->Add(2); }
Coord2f CharCliGetControlledFacing() { return s_agentFacing; }
void CharCliSetFacing(const Coord2f &) {}
bool CharCliIsAutoMoving() { return false; }
void CharCliSetCameraHidden(bool) {}
u32 PrefGetFlag(PrefFlag) { return 0; }

static bool s_hasMarker;
bool CharCliMarkerGet(u32 marker, MapMarker * mapMarker) {
    if (s_hasMarker) *mapMarker = {.markerId = marker, .point = {EXTENT / 2, -EXTENT / 2, 0}};
    return s_hasMarker;
}

static void MakeHills(TestRandom * random) {
    const f32 roughness = random->Unit() * 400;
    for (u32 i = 0; i < SIDE * SIDE; ++i) s_heights[i] = -50 - roughness * random->Unit();
}

// --- distance from the ground

static f64 GetDistanceToTriangle(const Coord3f & point, const Coord3f (&triangle)[3]) {
    const Coord3f normal = MathNormalizeCopy(
        MathVecCross(MathSub3(triangle[1], triangle[0]), MathSub3(triangle[2], triangle[0])));
    const f32 height = MathDot3(MathSub3(point, triangle[0]), normal);
    const Coord3f projection = CamAddScaled(point, normal, -height);
    bool isInside = true;
    f64 minDistance = INFINITY;
    for (u32 i = 0; i < 3; ++i) {
        const Coord3f &start = triangle[i], &end = triangle[(i + 1) % 3];
        isInside &= MathDot3(MathVecCross(MathSub3(end, start), MathSub3(projection, start)), normal) >= 0;
        const Coord3f offset = MathSub3(point, MathClosestPointOnSegment(point, start, end));
        minDistance = std::fmin(minDistance, std::sqrt(MathDot3(offset, offset)));
    }
    return isInside ? std::abs(height) : minDistance;
}

static f64 GetDistanceToGround(const Coord3f & point) {
    f64 minDistance = INFINITY;
    const auto getVertex = [](u32 x, u32 y) -> Coord3f {
        return {static_cast<f32>(x) * MAP_TILE_SIZE, -static_cast<f32>(y) * MAP_TILE_SIZE,
                s_heights[y * SIDE + x]};
    };
    for (u32 y = 0; y + 1 < SIDE; ++y)
        for (u32 x = 0; x + 1 < SIDE; ++x) {
            minDistance = std::fmin(
                minDistance,
                GetDistanceToTriangle(point, {getVertex(x, y), getVertex(x + 1, y), getVertex(x, y + 1)}));
            minDistance = std::fmin(
                minDistance, GetDistanceToTriangle(
                                 point, {getVertex(x + 1, y), getVertex(x + 1, y + 1), getVertex(x, y + 1)}));
        }
    return minDistance;
}

TEST(Camera, StaysAboveGround) {
    constexpr f32 RADIUS = 50, TOLERANCE = 0.5f;
    TestRandom random;
    u32 raisedCount = 0;
    for (u32 i = 0; i < 400; ++i) {
        if (i % 20 == 0) MakeHills(&random);
        const f32 x = 200 + random.Unit() * (EXTENT - 400), y = -200 - random.Unit() * (EXTENT - 400);
        const Coord3f requested = {x, y, GetHeight(x, y) + 100 - random.Unit() * 250};
        const Coord3f raised = CamRaiseAboveTerrain(requested, RADIUS);
        ASSERT_EQ(raised.x, x);
        ASSERT_LE(raised.z, requested.z + TOLERANCE) << "must never move down";
        ASSERT_GE(GetDistanceToGround(raised), RADIUS - TOLERANCE) << x << ", " << y;
        if (raised.z > requested.z - TOLERANCE) continue;
        ++raisedCount;
        ASSERT_LE(GetDistanceToGround(raised), RADIUS + TOLERANCE) << "must not move higher than necessary";
    }
    EXPECT_GT(raisedCount, 100u);
}

// --- views

TEST(Camera, ShakingViewOnlyChangesWithUpdate) {
    const auto isSameView = [](const CamView & a, const CamView & b) {
        return MemCmp(&a, &b, sizeof(CamView)) == 0;
    };
    CamReset();
    CamFollowAgent(1);
    CamView drawnView = {}, nextView = {};
    ASSERT_TRUE(CamUpdate(5, &drawnView));
    CamShake(10, 2);
    ASSERT_TRUE(CamUpdate(0.001f, &drawnView));
    EXPECT_TRUE(isSameView(CamGetView(), drawnView)) << "labels and clicks must match the drawn world";
    ASSERT_TRUE(CamUpdate(0.001f, &nextView));
    EXPECT_GT(std::abs(nextView.eye.x - drawnView.eye.x) + std::abs(nextView.eye.y - drawnView.eye.y), 0.01f);
    CamReset();
}

TEST(Camera, ViewStaysFiniteUnderRandomInput) {
    TestRandom random;
    CamReset();
    CamFollowAgent(1);
    CamView view = {};
    bool hasView = false;
    const f32 values[] = {0, 0.001f, 1, -1, 30, 1e9f, INFINITY, -INFINITY, NAN};
    const auto pickValue = [&] { return values[random.Below(ArrayLength(values))]; };
    for (u32 step = 0; step < 40000; ++step) {
        if (step % 500 == 0) MakeHills(&random);
        switch (random.Below(20)) {
        case 0: CamSetMode(static_cast<CamMode>(random.Below(CAM_MODE_COUNT)), random.OneIn(2)); break;
        case 1: CamSetMode(static_cast<CamMode>(random.Below(CAM_MODE_COUNT)), false); break;
        case 2: CamDrag(random.Below(8), {pickValue(), pickValue()}); break;
        case 3: CamDrag(CAM_DRAG_ROTATE, {random.Unit() * 200 - 100, random.Unit() * 200 - 100}); break;
        case 4: CamZoom(static_cast<i32>(random.Below(9)) - 4); break;
        case 5: CamFollowAgent(random.Below(3)); break;
        case 6: CamOnAgentDestroyed(random.Below(3)); break;
        case 7: CamSetLookAtAgent(random.Below(3)); break;
        case 8: CamShake(pickValue(), pickValue()); break;
        case 9: CamShakeSmooth(pickValue(), pickValue(), pickValue()); break;
        case 10: CamAddEffect(random.OneIn(2) ? 2504 : 3401, random.Below(4)); break;
        case 11: CamRemoveEffect(random.Below(4)); break;
        case 12: CamSetRotateRate({pickValue(), pickValue()}); break;
        case 13: CamSetReverse(random.OneIn(2)); break;
        case 14: s_isAgentValid = !random.OneIn(4); break;
        case 15: s_freeFraction = random.Unit(); break;
        case 16: CamFreeKeyDown('A' + random.Below(26)); break;
        case 17: CamFreeKeyUp('A' + random.Below(26)); break;
        case 18: s_agentPosition = {random.Unit() * EXTENT, -random.Unit() * EXTENT, -100}; break;
        case 19:
            s_agentFacing =
                random.OneIn(5) ? Coord2f{0, 0} : Coord2f{std::cos(pickValue() + 1), std::sin(pickValue())};
            if (!std::isfinite(s_agentFacing.x + s_agentFacing.y)) s_agentFacing = {1, 0};
            break;
        }
        hasView |= CamUpdate(random.OneIn(50) ? 5.0f : random.Unit() * 0.1f, &view);
        if (!hasView) continue;
        const f32 coordinateSum =
            view.eye.x + view.eye.y + view.eye.z + view.target.x + view.target.y + view.target.z;
        ASSERT_TRUE(std::isfinite(coordinateSum)) << step;
        ASSERT_GT(view.fov, 0);
    }
    EXPECT_TRUE(hasView);
    CamReset();
}

// Without any earlier view to start from.
TEST(Camera, ObserverSeesFollowedAgent) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {EXTENT / 2, -EXTENT / 2, 0};
    for (const CamMode mode : {CAM_MODE_DIRECTOR, CAM_MODE_OBSERVE}) {
        CamView view = {};
        CamReset();
        CamSetMode(mode, true);
        CamFollowAgent(1);
        for (u32 i = 0; i < 100; ++i) CamUpdate(0.02f, &view);
        EXPECT_LT(std::hypot(view.target.x - s_agentPosition.x, view.target.y - s_agentPosition.y), 10)
            << mode;
        EXPECT_GT(std::hypot(view.eye.x - s_agentPosition.x, view.eye.y - s_agentPosition.y), 100) << mode;
    }
    CamReset();
}

// The server can remove a marker while the camera follows it.
TEST(Camera, ObserverStaysAtRemovedMarker) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = s_hasMarker = true;
    CamView view = {};
    CamReset();
    CamSetMode(CAM_MODE_OBSERVE, true);
    CamFollowMarker(1);
    const auto getDistanceToMarker = [&] {
        for (u32 i = 0; i < 500; ++i) CamUpdate(0.02f, &view);
        return std::hypot(view.target.x - EXTENT / 2, view.target.y + EXTENT / 2);
    };
    EXPECT_LT(getDistanceToMarker(), 10);
    s_hasMarker = false;
    CamSetMode(CAM_MODE_DIRECTOR, true);
    EXPECT_LT(getDistanceToMarker(), 10);
    CamReset();
}

// If the wall is too close behind the character, the character is hidden.
TEST(Camera, StaysInFrontOfWall) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {1500, -1500, 0}, s_agentFacing = {0, 1};
    const auto getEyeOffset = [](f32 wallDistance) {
        CamView view = {};
        s_wallDistance = wallDistance;
        CamReset();
        CamFollowAgent(1);
        for (u32 i = 0; i < 500; ++i) CamUpdate(0.02f, &view);
        return MathSub3(view.eye, view.target);
    };
    const Coord3f freeOffset = getEyeOffset(INFINITY);
    for (const f32 wallDistance : {200.0f, 45.0f}) {
        const Coord3f eyeOffset = getEyeOffset(wallDistance);
        EXPECT_NEAR(eyeOffset.y, -wallDistance, 1);
        EXPECT_NEAR(eyeOffset.z / eyeOffset.y, freeOffset.z / freeOffset.y, 0.01f)
            << "the angle must not change";
        EXPECT_EQ(s_agentAlpha, wallDistance > 100 ? 255u : 0u);
    }
    s_wallDistance = INFINITY;
    CamReset();
}

// From a distance, corners of houses often block the view for a moment, so the camera must not jump for each of them.
TEST(Camera, MovesSmoothlyToWallButJumpsWithTeleport) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {1500, -500, 0}, s_agentFacing = {0, 1};
    CamReset();
    CamFollowAgent(1);
    const auto getDistanceAfterFrames = [](u32 frameCount) {
        CamView view = {};
        for (u32 i = 0; i < frameCount; ++i) CamUpdate(0.02f, &view);
        return std::hypot(view.eye.x - s_agentPosition.x, view.eye.y - s_agentPosition.y);
    };
    getDistanceAfterFrames(1);
    CamZoom(-50);
    EXPECT_GT(getDistanceAfterFrames(500), 700);
    s_wallDistance = 200;
    EXPECT_GT(getDistanceAfterFrames(1), 500);
    EXPECT_LT(getDistanceAfterFrames(100), 250);
    s_agentPosition.y -= 1500;
    EXPECT_LT(getDistanceAfterFrames(1), 250);
    s_wallDistance = INFINITY;
    EXPECT_LT(getDistanceAfterFrames(1), 500);
    CamReset();
}

// In first person, the eye moves away from close walls, which the near plane would otherwise cut open.
TEST(Camera, FirstPersonSeesCloseWalls) {
    constexpr f32 WALL_DISTANCE = 10, NEAR_PLANE = 47, NEAR_PLANE_HALF_WIDTH = 35;
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {1500, -1500, 0}, s_agentFacing = {0, -1};
    CamReset();
    CamFollowAgent(1);
    CamView view = {};
    const auto getEyeOffset = [&] {
        for (u32 i = 0; i < 500; ++i) CamUpdate(0.02f, &view);
        return view.eye.y - s_agentPosition.y;
    };
    getEyeOffset();
    CamZoom(50);
    for (f32 yaw = -3; yaw < 3; yaw += 0.25f) {
        s_agentFacing = {std::cos(yaw), std::sin(yaw)};
        s_wallDistance = INFINITY;
        EXPECT_NEAR(getEyeOffset(), 0, 3);
        s_wallDistance = WALL_DISTANCE;
        const f32 nearPlaneY = getEyeOffset() + s_agentFacing.y * NEAR_PLANE;
        for (const f32 side : {-1.0f, 1.0f})
            EXPECT_GT(nearPlaneY + side * s_agentFacing.x * NEAR_PLANE_HALF_WIDTH, -WALL_DISTANCE) << yaw;
        const Coord3f direction = MathSub3(view.target, view.eye);
        EXPECT_NEAR(CamDirectionToYaw({direction.x, direction.y}), yaw, 0.01f) << "must not turn the view";
    }
    s_agentFacing = {1, 0};
    s_northWallDistance = 30;
    EXPECT_NEAR(getEyeOffset(), (s_northWallDistance - WALL_DISTANCE) / 2, 1) << "the middle of an alley";
    s_wallDistance = s_northWallDistance = INFINITY;
    CamLeaveFirstPerson();
    CamReset();
}

// A wheel that is turned by accident must not end the view.
TEST(Camera, QuickZoomStepsLeaveFirstPerson) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {1500, -1500, 0}, s_agentFacing = {0, 1};
    constexpr struct {
        f32 intervalSeconds;
        u32 stepCount;
        bool leaves;
    } CASES[] = {{0.3f, 2, false}, {0.3f, 3, true}, {1, 3, false}, {1, 4, true}, {2.5f, 20, false}};
    for (const auto & testCase : CASES) {
        CamView view = {};
        const auto wait = [&](f32 seconds) {
            constexpr f32 FRAME_SECONDS = 0.02f;
            for (f32 elapsed = 0; elapsed < seconds; elapsed += FRAME_SECONDS)
                CamUpdate(FRAME_SECONDS, &view);
        };
        CamReset();
        CamLeaveFirstPerson();
        CamFollowAgent(1);
        wait(1);
        CamZoom(50);
        wait(1);
        ASSERT_EQ(s_agentAlpha, 0u);
        for (u32 i = 0; i < testCase.stepCount; ++i) {
            CamZoom(-1);
            wait(testCase.intervalSeconds);
        }
        wait(1);
        EXPECT_EQ(s_agentAlpha, testCase.leaves ? 255u : 0u)
            << testCase.stepCount << " steps, one per " << testCase.intervalSeconds << " s";
    }
    CamLeaveFirstPerson();
    CamReset();
}

// The character turns to the foe that it attacks. In third person, the view only follows if the player has turned the
// character by keys, and if it has just moved.
TEST(Camera, ViewFollowsCharacterUnlessPlayerTurnsIt) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {1500, -1500, 0};
    constexpr Coord2f NORTH = {0, 1}, EAST = {1, 0};
    const auto isLookingEast = [](f32 seconds) {
        constexpr f32 FRAME_SECONDS = 0.02f;
        CamView view = {};
        for (f32 elapsed = 0; elapsed < seconds; elapsed += FRAME_SECONDS) CamUpdate(FRAME_SECONDS, &view);
        const Coord3f direction = MathSub3(view.target, view.eye);
        return direction.x > std::abs(direction.y);
    };
    constexpr struct {
        bool isFirstPerson, hasTurnedByKeys, hasDraggedCamera;
        f32 restSeconds;  // since the character moved
        bool follows;
    } CASES[] = {{false, false, false, 1, false},
                 {false, true, false, 1, true},
                 {false, true, false, 4, false},
                 {false, true, true, 1, false},
                 {true, false, false, 1, true}};
    for (const auto & testCase : CASES) {
        s_agentFacing = NORTH;
        CamReset();
        CamLeaveFirstPerson();
        CamFollowAgent(1);
        isLookingEast(2);
        if (testCase.isFirstPerson) CamZoom(50);
        if (testCase.hasTurnedByKeys) CamResetMoveTimer();
        s_agentVelocity = {0, 200};
        isLookingEast(2);
        s_agentVelocity = {0, 0};
        if (testCase.hasDraggedCamera) CamDrag(CAM_DRAG_ROTATE, {-100, 0});
        isLookingEast(testCase.restSeconds);
        s_agentFacing = EAST;
        EXPECT_EQ(isLookingEast(1), testCase.follows) << "case " << &testCase - CASES;
    }
    constexpr f32 PIXELS_FOR_HALF_TURN = 2250;
    CamSetMode(CAM_MODE_BUTTON_HELD, true);
    CamDrag(CAM_DRAG_ROTATE, {PIXELS_FOR_HALF_TURN, 0});
    EXPECT_FALSE(isLookingEast(3)) << "while the mouse button is held";
    CamSetMode(CAM_MODE_BUTTON_HELD, false);
    EXPECT_TRUE(isLookingEast(2));
    CamLeaveFirstPerson();
    CamReset();
}

// While the character is dead, the camera looks down.
TEST(Camera, ResurrectionRestoresPitch) {
    std::fill(std::begin(s_heights), std::end(s_heights), 0.0f);
    s_isAgentValid = true, s_freeFraction = 1, s_agentPosition = {1500, -1500, 0}, s_agentFacing = {0, 1};
    CamReset();
    CamFollowAgent(1);
    const auto getEyeOffset = [] {
        CamView view = {};
        for (u32 i = 0; i < 500; ++i) CamUpdate(0.02f, &view);
        return MathSub3(view.eye, view.target);
    };
    getEyeOffset();
    CamDrag(CAM_DRAG_ROTATE, {0, -60});
    const Coord3f previousOffset = getEyeOffset();
    CamSetMode(CAM_MODE_DEAD, true);
    EXPECT_LT(getEyeOffset().z, previousOffset.z - 50);
    CamSetMode(CAM_MODE_DEAD, false);
    EXPECT_NEAR(getEyeOffset().z, previousOffset.z, 1);
    CamReset();
}

TEST(Camera, StartsBehindCharacterAndZoomsToFirstPerson) {
    for (f32 & height : s_heights) height = 0;
    s_isAgentValid = true;
    s_freeFraction = 1;
    s_agentPosition = {1500, -1500, 0};
    s_agentFacing = {0, 1};
    CamReset();
    CamFollowAgent(1);
    CamView view;
    ASSERT_TRUE(CamUpdate(0.02f, &view));
    EXPECT_NEAR(view.eye.x, 1500, 1);
    EXPECT_LT(view.eye.y, -1520) << "south of the character, who looks north";
    EXPECT_LT(view.eye.z, -19) << "z points down";
    for (u32 i = 0; i < 10; ++i) CamZoom(1);
    ASSERT_TRUE(CamUpdate(1, &view));
    ASSERT_TRUE(CamUpdate(1, &view));
    EXPECT_LT(std::hypot(view.eye.x - view.target.x, view.eye.y - view.target.y), 5) << "first person";
    EXPECT_EQ(s_agentAlpha, 0u);

    constexpr u32 FAR_VIEW_SKILL = 2504;
    CamAddEffect(FAR_VIEW_SKILL, 1);
    CamZoom(-3);
    for (u32 i = 0; i < 5; ++i) ASSERT_TRUE(CamUpdate(1, &view));
    EXPECT_EQ(s_agentAlpha, 255u) << "the character must be visible again";
    CamReset();
}
