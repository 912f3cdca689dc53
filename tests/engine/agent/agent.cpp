// Agents on an open plain with round obstacles. The map functions are replaced below.
#include "engine/agent/agent.h"
#include "base/rtl/prop.h"
#include "engine/agent/agint.h"
#include "engine/agent/agmsg.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"
#include <cmath>
#include <deque>
#include <map>

struct Tree {
    Coord2f point;
    f32 radius;
};
static std::vector<Tree> s_trees;

static f32 GetDistance(const MapPos & a, const MapPos & b) { return std::hypot(a.x - b.x, a.y - b.y); }

bool MapIsOnPath(const MapPos &) { return true; }
f32 MapQueryPathLength(const MapPos & a, const MapPos & b, f32 limit, bool) {
    return std::min(GetDistance(a, b), limit + 1);
}
void MapQueryPath(const MapPos &, const MapPos & to, f32, u32, u32 * count, MapPos * points) {
    *count = 1, points[0] = to;
}
void MapQueryPathDir(const MapPos & from, const Coord2f & movement, MapWallMode, u32, u32 * count,
                     MapPos * points) {
    *count = 1;
    points[0] = {from.x + movement.x, from.y + movement.y, from.plane};
}
f32 MapQueryPathObstacle(const MapPos & from, const Coord2f & velocity, f32 radius, const Rect2f &,
                         Coord2f * centre, f32 * obstacleRadius) {
    f32 minSeconds = INFINITY;
    for (const Tree & tree : s_trees) {
        const f32 x = tree.point.x - from.x, y = tree.point.y - from.y,
                  contactDistance = radius + tree.radius;
        const f32 speedSq = velocity.x * velocity.x + velocity.y * velocity.y,
                  approachDot = x * velocity.x + y * velocity.y;
        const f32 discriminant =
            approachDot * approachDot - speedSq * (x * x + y * y - contactDistance * contactDistance);
        if (approachDot <= 0 || discriminant <= 0) continue;
        const f32 seconds = std::max((approachDot - std::sqrt(discriminant)) / speedSq, 0.0f);
        if (seconds < minSeconds) minSeconds = seconds, *centre = tree.point, *obstacleRadius = tree.radius;
    }
    return minSeconds;
}

// --- test world

static std::map<u32, std::vector<AgentNotifyMsg>> s_notifications;

class World {
public:
    template <class F>
    auto In(const F & act) {
        const PropContextScope scope(m_context);
        return act();
    }
    World() : m_context(PropContextCreate(PROP_CONTEXT_EMPTY)) {
        In([] {
            for (const u32 def : {AGENT_DEF_CHAR, AGENT_DEF_GADGET})
                AgentSetClassFactory(def, [](u32, u32, AgentClient * client) {
                    client->notify = [](const AgentNotifyMsg & msg) {
                        s_notifications[msg.targetAgent].push_back(msg);
                    };
                });
            AgentSetWorldBounds({-4000, -4000, 4000, 4000});
        });
    }
    ~World() { PropContextDestroy(m_context); }

    template <class Record>
    void Apply(const Record & record) {
        In([&] { EXPECT_TRUE(AgentApply(record)); });
    }

private:
    PropContext * m_context;
};

static AgentAddMsg MakeAgent(u32 agent, const Coord2f & point) {
    return {.agent = agent,
            .def = AGENT_DEF_CHAR,
            .flags = 1,
            .position = point,
            .direction = {1, 0},
            .facing = 1,
            .maxSpeed = 250,
            .moveSpeed = 1,
            .boundingRadius = 14,
            .teamRadius = 14};
}
static AgentMoveToPointMsg MoveTo(u32 agent, f32 x, f32 y) {
    return {.agent = agent, .position = {x, y}, .currentPlane = 0};
}

static u32 CountNotifications(u32 agent, u32 code) {
    u32 count = 0;
    for (const AgentNotifyMsg & msg : s_notifications[agent]) count += msg.code == code;
    return count;
}

static void AdvanceTime(World & world, u32 ms) {  // the server clock keeps up
    for (; ms; ms -= std::min(ms, 50u)) {
        world.Apply(AgentClockAdvanceMsg{.time = std::min(ms, 50u)});
        world.In([=] { AgentUpdate(std::min(ms, 50u)); });
    }
}

TEST(Agents, MovementAndRotationNotifyListeners) {
    World world;
    s_notifications.clear();
    world.Apply(MakeAgent(1, {0, 0}));
    EXPECT_EQ(CountNotifications(1, NOTIFY_CREATE), 1u);
    world.In([] { AgentMoveToPoint(1, {1000, 0}, 0.5f, 4, 77); });
    AdvanceTime(world, 4000);
    world.In([] {
        EXPECT_EQ(AgentGetPoint(1).x, 500);
        EXPECT_EQ(AgentGetVelocity(1).x, 125);
        EXPECT_EQ(AgentGetFacing(1).x, -1);  // the agent walks backward
    });
    AdvanceTime(world, 3999);
    EXPECT_EQ(CountNotifications(1, NOTIFY_MOVE_ARRIVED), 0u);
    AdvanceTime(world, 1);
    ASSERT_EQ(CountNotifications(1, NOTIFY_MOVE_ARRIVED), 1u);
    EXPECT_EQ(s_notifications[1].back().param, 77u);
    world.In([] {
        EXPECT_EQ(AgentGetPoint(1).x, 1000);
        AgentRotate(1, 1.5707964f, 1.5707964f, 5);
    });
    AdvanceTime(world, 500);
    world.In([] { EXPECT_NEAR(AgentGetFacing(1).x, -std::sqrt(0.5f), 0.01); });
    AdvanceTime(world, 500);
    world.In([] { EXPECT_NEAR(AgentGetFacing(1).y, 1, 0.001); });
    EXPECT_EQ(CountNotifications(1, NOTIFY_ROTATE_DONE), 1u);
    world.Apply(AgentServerEventMsg{.agent = 1, .param = 1});
    EXPECT_EQ(CountNotifications(1, NOTIFY_SERVER_EVENT), 1u);
    world.Apply(AgentRemoveMsg{.agent = 1});
    EXPECT_EQ(CountNotifications(1, NOTIFY_DESTROY), 1u);
    world.In([] { EXPECT_FALSE(AgentValidate(1)); });
}

TEST(Agents, PathsAvoidAgentsAndTrees) {
    World world;
    s_trees = {{{1000, 10}, 40}};
    world.Apply(MakeAgent(1, {0, 0}));
    world.Apply(MakeAgent(2, {500, 5}));
    world.Apply(MoveTo(1, 1500, 0));
    f32 minAgentDistance = INFINITY, minTreeDistance = INFINITY;
    for (u32 i = 0; i < 200; ++i) {
        world.Apply(AgentClockAdvanceMsg{.time = 50});
        world.In([&] {
            const AgentPoint position = AgentGetServerPosition(1);
            minAgentDistance = std::min(minAgentDistance, GetDistance(position, AgentGetServerPosition(2)));
            minTreeDistance = std::min(minTreeDistance, GetDistance(position, {1000, 10}));
        });
    }
    EXPECT_GT(minAgentDistance, 83);  // both radii and the personal distance
    EXPECT_GT(minTreeDistance, 53);
    world.In([] { EXPECT_EQ(AgentGetServerPosition(1).x, 1500); });
    s_notifications.clear();
    world.Apply(AgentMoveToAgentMsg{.agent = 1, .position = {500, 5}, .targetAgent = 2});
    s_trees.clear();
    AdvanceTime(world, 10000);
    world.In([] { EXPECT_NEAR(GetDistance(AgentGetServerPosition(1), AgentGetServerPosition(2)), 84, 1); });
}

TEST(Agents, InvisibleAgentsDoNotBlock) {
    constexpr u32 INVISIBLE = 3;
    World world;
    world.Apply(MakeAgent(1, {0, 0}));
    world.Apply(MakeAgent(2, {500, 5}));
    world.Apply(AgentFlagsMsg{.agent = 2, .flags = INVISIBLE});
    world.Apply(MoveTo(1, 1000, 0));
    world.Apply(AgentClockAdvanceMsg{.time = 4000});
    world.In([] { EXPECT_EQ(AgentGetServerPosition(1).y, 0); });
    world.Apply(AgentFlagsMsg{.agent = 2, .flags = 1});
    world.Apply(MoveTo(1, 0, 0));
    world.Apply(AgentClockAdvanceMsg{.time = 1800});
    world.In([] { EXPECT_NE(AgentGetServerPosition(1).y, 0) << "he is there again"; });
}

// An agent whose class has two sight radii only collides with agents that it sees at level 2.
TEST(Agents, CollisionDependsOnSightLevel) {
    constexpr u32 VIEWER = 40, NEIGHBOUR = 41, OTHER = 7;
    World world;
    world.In([] {
        AgentSetClassFactory(AGENT_DEF_ITEM, [](u32, u32, AgentClient * client) {
            client->notify = [](const AgentNotifyMsg &) {};
            client->sightRadii[0] = 3000, client->sightRadii[1] = 1000;
        });
    });
    AgentAddMsg viewer = MakeAgent(VIEWER, {0, 0});
    viewer.def = AGENT_DEF_ITEM;
    world.Apply(viewer);
    world.Apply(MakeAgent(OTHER, {500, 0}));
    const auto avoidsOther = [&] {
        f32 minDistance = INFINITY;
        world.Apply(AgentTeleportMsg{.agent = VIEWER, .position = {0, 0}});
        world.Apply(MoveTo(VIEWER, 1000, 0));
        for (u32 i = 0; i < 100; ++i) {
            world.Apply(AgentClockAdvanceMsg{.time = 50});
            world.In([&] {
                minDistance = std::min(
                    minDistance, GetDistance(AgentGetServerPosition(VIEWER), AgentGetServerPosition(OTHER)));
            });
        }
        world.In([] { EXPECT_EQ(AgentGetServerPosition(VIEWER).x, 1000); });
        return minDistance > 27;  // both radii
    };
    const auto setSightLevel = [&](u32 agent, u32 level) {
        world.In([=] { AgentGetContext().worlds[WORLD_SYNC].sightLevels.Set(agent, OTHER, level); });
    };
    setSightLevel(NEIGHBOUR, 3);
    for (const u32 level : {0, 1, 2}) {
        setSightLevel(VIEWER, level);
        EXPECT_EQ(avoidsOther(), level == 2) << level;
    }
    world.Apply(AgentRemoveMsg{.agent = OTHER});  // a new agent with this ID has not been seen yet
    world.Apply(MakeAgent(OTHER, {500, 0}));
    EXPECT_FALSE(avoidsOther());
    setSightLevel(VIEWER, 2);
    setSightLevel(NEIGHBOUR, 1);
    world.Apply(AgentRemoveMsg{.agent = VIEWER});
    world.Apply(viewer);
    EXPECT_FALSE(avoidsOther());
    world.In([] { EXPECT_EQ(AgentGetContext().worlds[WORLD_SYNC].sightLevels.Get(NEIGHBOUR, OTHER), 1u); });
}

// Agents of a class without a notification callback are removed like others, and their ID can be reused.
TEST(Agents, RemovalWithoutListenerFreesTheId) {
    World world;
    world.In([] { AgentSetClassFactory(AGENT_DEF_CINEMATIC, [](u32, u32, AgentClient *) {}); });
    AgentAddMsg agentWithoutListener = MakeAgent(1, {0, 0});
    agentWithoutListener.def = AGENT_DEF_CINEMATIC;
    for (u32 i = 0; i < 3; ++i) {
        world.Apply(agentWithoutListener);
        world.Apply(AgentRemoveMsg{.agent = 1});
    }
    world.Apply(AgentClockAdvanceMsg{.time = 50});
    world.In([] { EXPECT_FALSE(AgentFind(WORLD_SYNC, 1)); });
}

// A rider follows its mount. Deferred messages are applied when the clock advances.
TEST(Agents, BoundAgentsMoveTogether) {
    constexpr u32 MOUNT = 1, RIDER = 2, SECOND_RIDER = 3;
    World world;
    s_trees = {{{500, 10}, 40}};
    for (const u32 agent : {MOUNT, RIDER, SECOND_RIDER}) world.Apply(MakeAgent(agent, {0, 0}));
    const auto bind = [&](u32 agent, u32 target) {
        world.In([=] { AgentFind(WORLD_SYNC, agent)->BindTo(AgentFind(WORLD_SYNC, target)); });
    };
    const auto defer = [&](const auto & record) {
        world.In([&] { AgentGetContext().updates.emplace_back([record] { AgentApply(record); }); });
    };
    const auto getPosition = [&](u32 agent) {
        return world.In([=] { return AgentGetServerPosition(agent); });
    };
    bind(RIDER, MOUNT);
    bind(SECOND_RIDER, MOUNT);
    defer(AgentStopMsg{.agent = MOUNT});
    defer(MoveTo(MOUNT, 1000, 0));
    world.In([] { EXPECT_FALSE(AgentIsServerMoving(MOUNT)); });
    world.Apply(AgentClockAdvanceMsg{.time = 40});
    EXPECT_EQ(getPosition(MOUNT).x,
              10);  // the stop and the move were applied in order, before the time advanced
    for (u32 i = 0; i < 100; ++i) {
        world.Apply(AgentClockAdvanceMsg{.time = 50});
        EXPECT_EQ(GetDistance(getPosition(MOUNT), getPosition(RIDER)), 0) << i;
    }
    EXPECT_EQ(getPosition(RIDER).x, 1000);

    world.Apply(MoveTo(MOUNT, 0, 1000));
    world.Apply(AgentClockAdvanceMsg{.time = 1000});
    world.Apply(AgentRemoveMsg{.agent = MOUNT});
    const AgentPoint lastPosition = getPosition(RIDER);
    EXPECT_LT(lastPosition.x, 1000);
    bind(SECOND_RIDER, RIDER);  // still bound when the world is destroyed
    world.Apply(MoveTo(RIDER, lastPosition.x + 100, lastPosition.y));
    world.Apply(AgentClockAdvanceMsg{.time = 1000});
    EXPECT_EQ(getPosition(SECOND_RIDER).x, lastPosition.x + 100);
    s_trees.clear();
}

// Without server messages the prediction slows down, and then stops.
TEST(Agents, PredictionSlowsAndWaitsForServerClock) {
    World world;
    world.Apply(MakeAgent(1, {-3000, 0}));
    world.In([] {
        AgentMoveToPoint(1, {3000, 0}, 1, 1, 0);
        AgentUpdate(1000);
        AgentUpdate(1250);  // after 2250 ms without a message: half speed
        EXPECT_NEAR(AgentGetPoint(1).x, -3000 + 250 * 1.625f, 1);
        for (u32 i = 0; i < 2000; ++i) AgentUpdate(1);
        const f32 x = AgentGetPoint(1).x;
        AgentUpdate(5000);
        EXPECT_EQ(AgentGetPoint(1).x, x);
    });
    world.Apply(AgentClockAdvanceMsg{.time = 10000});  // the agent moved on the server meanwhile
    world.In([] { EXPECT_NEAR(AgentGetPoint(1).x, -500, 1); });
}

// The server moves the player another way than predicted: only the player is corrected.
TEST(Agents, PlayerCorrectionDoesNotStopOthers) {
    constexpr u32 OWN = 1, OTHER = 2, DELAY_MS = 20;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.Apply(MakeAgent(OTHER, {0, 1000}));
    world.Apply(AgentClockAdvanceMsg{.time = DELAY_MS});
    world.Apply(MoveTo(OTHER, 2000, 1000));
    world.In([] { AgentMoveToPoint(OWN, {3000, 0}, 1, 1, 0); });
    AdvanceTime(world, 2000);
    world.In([] { AgentSetFacing(OWN, {1, 0}, 1); });
    world.Apply(MoveTo(OWN, -3000, 0));
    AdvanceTime(world, 1000);
    world.In([] {
        EXPECT_NEAR(AgentGetPoint(OTHER).x, 750, 25);
        EXPECT_NEAR(AgentGetPoint(OWN).x, -250, 25);
    });
}

// A stop message for the previous movement arrives after the player has started a new one.
TEST(Agents, OutdatedStopDoesNotEndNewMovement) {
    constexpr u32 OWN = 1;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.Apply(MoveTo(OWN, 0, 3000));
    AdvanceTime(world, 200);
    world.In([] { AgentMoveToPoint(OWN, {3000, 0}, 1, 1, 0); });
    AdvanceTime(world, 100);
    const auto isMovingAfterStop = [&] {
        world.Apply(AgentStopMsg{.agent = OWN});
        return world.In([] { return AgentGetVelocity(OWN) != Coord2f{0, 0}; });
    };
    EXPECT_TRUE(isMovingAfterStop());
    world.Apply(MoveTo(OWN, 3000, 0));
    AdvanceTime(world, 1000);
    EXPECT_FALSE(isMovingAfterStop()) << "this one is meant";
}

// The player runs by prediction alone, and then the server takes control and has the character
// standing still. It must return smoothly instead of running on and snapping back.
TEST(Agents, PlayerReturnsToServerPositionAfterRelease) {
    constexpr u32 OWN = 1;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.In([] { AgentMoveToPoint(OWN, {3000, 0}, 1, 1, 0); });
    AdvanceTime(world, 300);
    world.In([] { AgentTrackRelease(OWN); });
    f32 maxX = 0;
    for (u32 i = 0; i < 30; ++i) {
        AdvanceTime(world, 50);
        world.In([&] { maxX = std::max(maxX, AgentGetPoint(OWN).x); });
    }
    EXPECT_LT(maxX, 100);
    world.In([] { EXPECT_NEAR(AgentGetPoint(OWN).x, 0, 2); });
}

// The player runs ahead of the server, which then stops the character to cast a skill, or first leads it into range.
// The client's clock may be behind the server's.
TEST(Agents, PlayerKeepsDirectionWhenServerStopsEarlier) {
    constexpr u32 OWN = 1, DELAY_MS = 200, FRAME_MS = 50;
    for (const bool isLedIntoRange : {false, true})
        for (const u32 clockLagMs : {0, 40}) {
            SCOPED_TRACE(testing::Message() << isLedIntoRange << ", " << clockLagMs);
            World world;
            const auto checkDirection = [&](u32 ms) {
                for (; ms; ms -= FRAME_MS) {
                    AdvanceTime(world, FRAME_MS);
                    world.In([] { EXPECT_GT(AgentGetFacing(OWN).x, 0); });
                }
            };
            world.Apply(MakeAgent(OWN, {0, 0}));
            world.In([] { AgentMoveToPoint(OWN, {3000, 0}, 1, 1, 0); });
            AdvanceTime(world, DELAY_MS);
            world.Apply(MoveTo(OWN, 3000, 0));
            AdvanceTime(world, 1000);
            world.Apply(AgentClockAdvanceMsg{.time = clockLagMs});
            world.In([] { AgentTrackRelease(OWN); });
            if (isLedIntoRange) {
                world.Apply(MoveTo(OWN, 3000, 300));
                checkDirection(150);
            }
            world.Apply(AgentStopMsg{.agent = OWN});
            checkDirection(1500);
            world.In([] { EXPECT_NEAR(AgentGetPoint(OWN).x, AgentGetServerPosition(OWN).x, 2); });
        }
}

// The server agrees with the prediction, but sends its clock only once per second.
TEST(Agents, SpeedIsUnaffectedByRareClockMessages) {
    constexpr u32 OWN = 1, CLOCK_MS = 1000, FRAME_MS = 20, TOTAL_MS = 4000;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.In([] { AgentMoveToPoint(OWN, {3000, 0}, 1, 1, 0); });
    world.Apply(MoveTo(OWN, 3000, 0));
    for (u32 ms = FRAME_MS; ms <= TOTAL_MS; ms += FRAME_MS) {
        world.In([] { AgentUpdate(FRAME_MS); });
        if (ms % CLOCK_MS == 0) world.Apply(AgentClockAdvanceMsg{.time = CLOCK_MS});
    }
    world.In([] { EXPECT_NEAR(AgentGetPoint(OWN).x, 1000, 10); });
}

// In the predicted world, agents stand beside their positions on the server.
TEST(Agents, OnlyPlayerWalksToCloseServerPosition) {
    constexpr u32 OWN = 1, OTHER = 2;
    World world;
    for (const u32 agent : {OWN, OTHER}) world.Apply(MakeAgent(agent, {0, 1000.0f * agent}));
    AdvanceTime(world, 100);
    const auto getOffset = [&](u32 agent) { return world.In([=] { return AgentGetPoint(agent).x; }); };
    const auto moveAside = [&](u32 agent, f32 distance) {
        world.In([=] { AgentFind(WORLD_ASYNC, agent)->Place({distance, 1000.0f * agent}); });
    };
    world.In([] { AgentStop(OWN, 0), AgentTrackRelease(OWN); });
    for (const u32 agent : {OWN, OTHER}) moveAside(agent, 20);
    AdvanceTime(world, 2000);
    EXPECT_NEAR(getOffset(OWN), 0, 1);
    EXPECT_EQ(getOffset(OTHER), 20);
    moveAside(OTHER, 30);
    AdvanceTime(world, 50);
    EXPECT_EQ(getOffset(OTHER), 0);
}

// The player's character stands still by prediction while the server already moves it.
TEST(Agents, PlayerCatchesUpWithServerAfterRelease) {
    constexpr u32 OWN = 1;
    constexpr f32 MAX_LEAD = 65;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.In([] { AgentStop(OWN, 0); });
    world.Apply(MoveTo(OWN, 3000, 0));
    AdvanceTime(world, 400);
    const auto getServerLead = [&] {
        return world.In([] { return AgentGetServerPosition(OWN).x - AgentGetPoint(OWN).x; });
    };
    EXPECT_GT(getServerLead(), MAX_LEAD);
    world.In([] { AgentTrackRelease(OWN); });
    AdvanceTime(world, 1500);
    EXPECT_LT(std::fabs(getServerLead()), MAX_LEAD);
}

// A server may send a movement that leaves the world and lasts for days. The agent stops at the bounds, and its timer
// does not fire every millisecond.
TEST(Agents, MovementStopsAtWorldBounds) {
    World world;
    AgentAddMsg agent = MakeAgent(1, {0, 0});
    agent.velocity = {1e6f, 0};
    agent.timeStopMovement = 500000000;
    world.Apply(agent);
    world.Apply(AgentClockAdvanceMsg{.time = 1000});
    world.In([] {
        AgentTimerQueue & timers = AgentGetContext().worlds[WORLD_SYNC].timers;
        EXPECT_GT(timers.Advance(0, [] {}, [] { return false; }), 1000u);
    });
}

// When the server clock advances by weeks at once, the timers skip most of their steps.
TEST(Agents, HugeClockAdvanceEndsQuickly) {
    struct RepeatingTimer : AgentTimer {
        u32 fireCount = 0;
        void Fire() override { AgentTimerSet(this, AgentGetTime() + (++fireCount % 2 ? 70 : 200)); }
    };
    constexpr u32 ADVANCE_MS = 0x7FFFFFFF;
    World world;
    RepeatingTimer timer;
    world.In([&] { AgentTimerSet(&timer, 100); });
    world.Apply(AgentClockAdvanceMsg{.time = ADVANCE_MS});
    EXPECT_GT(timer.fireCount, 100u);
    EXPECT_LT(timer.fireCount, 10000u);
    EXPECT_EQ(world.In(AgentGetTime), ADVANCE_MS);
}

// Huge directions must not overflow to a zero or infinite facing.
TEST(Agents, FacingStaysValidForHugeDirections) {
    World world;
    world.Apply(MakeAgent(1, {0, 0}));
    for (u32 facing = 1; facing <= 8; ++facing)
        for (const Coord2f & direction : {Coord2f{3e38f, 0}, Coord2f{3e38f, -3e38f}, Coord2f{90000, 90000}}) {
            world.Apply(AgentFacingMsg{.agent = 1, .direction = direction, .facing = facing});
            world.In([] {
                const Coord2f result = AgentGetFacing(1);
                EXPECT_TRUE(std::isfinite(result.x * result.x + result.y * result.y));
                EXPECT_TRUE(result.x || result.y);
            });
        }
}

// A foe runs to its target, steps aside and turns to it. On a slow computer, the client is still behind when it turns.
// Others just stop after the step.
TEST(Agents, StandingAgentKeepsDirectionOnSlowComputers) {
    constexpr u32 TICK_MS = 50, FRAME_MS = 200, END_MS = 4000;
    TestRandom random;
    const auto makeVector = [&](f32 length) {
        const f32 angle = 0.01f * static_cast<f32>(random.Below(628));
        return Coord2f{length * std::cos(angle), length * std::sin(angle)};
    };
    for (u32 run = 0; run < 300; ++run) {
        World server, client;
        std::vector<std::function<void()>> messages;  // since the client's last frame
        const auto send = [&](const auto & record) {
            server.Apply(record);
            messages.push_back([&client, record] { client.Apply(record); });
        };
        const f32 stepDistance = 30 + static_cast<f32>(random.Below(60));
        const bool turns = run % 2;
        Coord2f stepDirection = makeVector(1);
        if (!turns)
            stepDirection.x = std::fabs(stepDirection.x);  // the client never sees some short steps back
        const Coord2f direction = turns ? makeVector(1) : stepDirection;
        const u32 frameOffsetMs = random.Below(FRAME_MS);
        bool hasStepped = false, hasTurned = !turns;
        send(AgentClockSetMsg{.time = 1000});
        send(MakeAgent(1, {0, 0}));
        send(MoveTo(1, 400, 0));
        for (u32 ms = 0; ms < END_MS; ++ms) {
            if (ms % TICK_MS == 0) {
                send(AgentClockAdvanceMsg{.time = TICK_MS});
                if (ms >= 1000 && !std::exchange(hasStepped, true)) {
                    const AgentPoint point = server.In([] { return AgentGetServerPosition(1); });
                    send(AgentStopMsg{.agent = 1});
                    send(MoveTo(1, point.x + stepDirection.x * stepDistance,
                                point.y + stepDirection.y * stepDistance));
                } else if (hasStepped && !hasTurned && !server.In([] { return AgentIsServerMoving(1); })) {
                    hasTurned = true;
                    send(AgentFacingMsg{.agent = 1, .direction = direction, .facing = 1});
                }
            }
            if (ms % FRAME_MS != frameOffsetMs) continue;
            for (const auto & message : std::exchange(messages, {})) message();
            client.In([] { AgentUpdate(FRAME_MS); });
        }
        const Coord2f facing = client.In([] { return AgentGetFacing(1); });
        EXPECT_GT(facing.x * direction.x + facing.y * direction.y, 0.7f) << run;
    }
}

// --- many agents

struct Order {
    u32 time;
    u32 agent;
    Coord2f point;
    u32 kind;
};

static std::vector<Order> MakeOrders(TestRandom & random, u32 agentCount, u32 endTime) {
    std::vector<Order> orders;
    const auto randomCoord = [&] { return static_cast<f32>(random.Below(3000)) - 1500; };
    for (u32 time = 0; time < endTime; time += random.Below(200))
        orders.push_back(
            {time, 1 + random.Below(agentCount), {randomCoord(), randomCoord()}, random.Below(12)});
    return orders;
}

static void ApplyOrder(World & world, const Order & order) {
    switch (order.kind) {
    case 0: world.Apply(AgentStopMsg{.agent = order.agent}); break;
    case 1:
        world.Apply(AgentMaxSpeedMsg{.agent = order.agent, .maxSpeed = 100 + std::fabs(order.point.x) / 10});
        break;
    case 2:
        world.Apply(AgentMoveSpeedMsg{.agent = order.agent, .moveSpeed = 0.5f, .facing = 4});
        [[fallthrough]];
    default: world.Apply(MoveTo(order.agent, order.point.x, order.point.y));
    }
}

TEST(Agents, PositionsAreIndependentOfTimeStep) {
    constexpr u32 AGENTS = 50, END_MS = 60000;
    s_trees = {{{0, 0}, 40}, {{300, 200}, 30}, {{-500, 400}, 60}, {{700, -300}, 25}};
    TestRandom random;
    const std::vector<Order> orders = MakeOrders(random, AGENTS, END_MS);
    std::vector<u32> checksums[3];
    for (const u32 stepMs : {1, 50, 7000}) {
        World world;
        world.Apply(AgentClockSetMsg{.time = 0u - 30000});  // the clock wraps during the test
        for (u32 agent = 1; agent <= AGENTS; ++agent)
            world.Apply(MakeAgent(agent, {static_cast<f32>(agent % 10) * 200 - 1900,
                                          static_cast<f32>(agent / 10) * 200 - 1900}));
        u32 now = 0;
        auto order = orders.begin();
        while (now < END_MS) {
            const u32 next = std::min({order == orders.end() ? END_MS : order->time, now + stepMs, END_MS});
            if (next != now) world.Apply(AgentClockAdvanceMsg{.time = next - now});
            now = next;
            for (; order != orders.end() && order->time == now; ++order) ApplyOrder(world, *order);
        }
        for (u32 agent = 1; agent <= AGENTS; ++agent)
            world.In([&] {
                const AgentPoint point = AgentGetServerPosition(agent);
                checksums[stepMs == 1    ? 0
                          : stepMs == 50 ? 1
                                         : 2]
                    .push_back(std::bit_cast<u32>(point.x) ^ std::bit_cast<u32>(point.y) * 31);
            });
    }
    s_trees.clear();
    EXPECT_EQ(checksums[0], checksums[1]);
    EXPECT_EQ(checksums[0], checksums[2]);
}

// --- server and client with a variable latency

TEST(Agents, ClientMatchesServerDespiteLatency) {
    constexpr u32 AGENTS = 20, OWN = 1, TICK_MS = 50;
    World server, client;
    TestRandom random;
    struct DelayedMessage {
        u32 dueMs;
        std::function<void()> apply;
    };
    std::deque<DelayedMessage> queue;
    u32 now = 0, lastDueMs = 0, delayMs = 100;
    const auto sendMessage = [&](const auto & record) {
        server.Apply(record);
        lastDueMs = std::max(lastDueMs, now + delayMs + random.Below(50));
        queue.push_back({lastDueMs, [&client, record] { client.Apply(record); }});
    };
    sendMessage(AgentClockSetMsg{.time = 1000});
    for (u32 agent = 1; agent <= AGENTS; ++agent)
        sendMessage(MakeAgent(agent, {static_cast<f32>(agent) * 150 - 1500, 0}));
    LogCapture log;
    u32 jumps = 0, recoveryEnd = 1000;  // until the player has reached the server position
    AgentPoint previousPosition = {};
    for (now = 0; now < 600000; now += 10) {
        if (now % TICK_MS == 0) {
            if (random.OneIn(3000)) delayMs = random.OneIn(3) ? 2500 : 20 + random.Below(200);
            sendMessage(AgentClockAdvanceMsg{.time = TICK_MS});
            if (random.OneIn(4) && now < 560000) {
                const u32 agent = 2 + random.Below(AGENTS - 1);
                sendMessage(MoveTo(agent, static_cast<f32>(random.Below(3000)) - 1500,
                                   static_cast<f32>(random.Below(3000)) - 1500));
            }
            // Agents whose target is occupied keep circling until they are stopped.
            if (now == 570000)
                for (u32 agent = 1; agent <= AGENTS; ++agent) sendMessage(AgentStopMsg{.agent = agent});
            const u32 agent = 1 + random.Below(AGENTS);
            sendMessage(AgentPositionCheckMsg{
                .agent = agent, .checksum = server.In([=] { return AgentGetServerChecksum(agent); })});
        }
        // The client predicts the movement immediately. The server receives it later.
        if (now % 3000 == 0 && now && now < 560000) {
            const AgentPoint target = {static_cast<f32>(random.Below(2000)) - 1000,
                                       2000 + static_cast<f32>(random.Below(1000))};
            client.In([&] { AgentMoveToPoint(OWN, target, 1, 1, 0); });
            sendMessage(MoveTo(OWN, target.x, target.y));
        }
        while (!queue.empty() && queue.front().dueMs <= now) {
            queue.front().apply();
            queue.pop_front();
        }
        client.In([&] {
            AgentUpdate(10);
            const AgentPoint position = AgentGetPoint(OWN);
            constexpr u32 SLOW_DELAY_MS = 1000, RECOVERY_MS = 5000;
            if (delayMs > SLOW_DELAY_MS) recoveryEnd = now + RECOVERY_MS;
            jumps += now > recoveryEnd && GetDistance(position, previousPosition) > 20;
            previousPosition = position;
        });
    }
    EXPECT_EQ(log.Take(), "");
    EXPECT_LT(jumps, 5u) << "only where the line stood still, or somebody in the server's way for long";
    for (u32 agent = 1; agent <= AGENTS; ++agent) {
        const AgentPoint serverPosition = server.In([=] { return AgentGetServerPosition(agent); });
        const AgentPoint clientPosition = client.In([=] { return AgentGetPoint(agent); });
        EXPECT_LT(GetDistance(serverPosition, clientPosition), agent == OWN ? 1 : 25) << agent;
    }
}

// --- fuzzing

template <class Record>
static void ApplyBytes(World & world, const u8 ** data, const u8 * end) {
    Record record;
    u8 bytes[sizeof(record) - sizeof(u32)] = {};
    const usize byteCount = std::min<usize>(sizeof(bytes), static_cast<usize>(end - *data));
    std::copy_n(*data, byteCount, bytes);
    *data += byteCount;
    std::memcpy(reinterpret_cast<u8 *>(&record) + sizeof(u32), bytes, sizeof(bytes));
    world.Apply(record);
}

FUZZ_TARGET(AgentMessages) {
    using Apply = void (*)(World &, const u8 **, const u8 *);
    static constexpr Apply KINDS[] = {
        ApplyBytes<AgentClockAdvanceMsg>, ApplyBytes<AgentClockSetMsg>,    ApplyBytes<AgentAddMsg>,
        ApplyBytes<AgentRemoveMsg>,       ApplyBytes<AgentServerEventMsg>, ApplyBytes<AgentPositionCheckMsg>,
        ApplyBytes<AgentOwnerDataMsg>,    ApplyBytes<AgentFacingMsg>,      ApplyBytes<AgentFlagsMsg>,
        ApplyBytes<AgentMaxSpeedMsg>,     ApplyBytes<AgentStopMsg>,        ApplyBytes<AgentMoveToPointMsg>,
        ApplyBytes<AgentMoveToAgentMsg>,  ApplyBytes<AgentMoveSpeedMsg>,   ApplyBytes<AgentTeleportMsg>,
        ApplyBytes<AgentRotationStopMsg>, ApplyBytes<AgentRotateMsg>,      ApplyBytes<AgentTeamTokenMsg>,
    };
    World world;
    const u8 * const end = data + bytes;
    for (u32 agent = 1; agent <= 4; ++agent)
        world.Apply(MakeAgent(agent, {static_cast<f32>(agent) * 100, 0}));
    while (data < end) {
        const u8 kind = *data++;
        if (kind & 0x80)
            world.In([&] { AgentUpdate(kind & 0x7F); });
        else
            KINDS[kind % ArrayLength(KINDS)](world, &data, end);
    }
}
