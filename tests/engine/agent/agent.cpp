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

static f32 Dist(const MapPos & a, const MapPos & b) { return std::hypot(a.x - b.x, a.y - b.y); }

bool MapIsOnPath(const MapPos &) { return true; }
f32 MapQueryPathLength(const MapPos & a, const MapPos & b, f32 limit, bool) {
    return std::min(Dist(a, b), limit + 1);
}
void MapQueryPath(const MapPos &, const MapPos & to, f32, u32, u32 * count, MapPos * points) {
    *count = 1, points[0] = to;
}
void MapQueryPathDir(const MapPos & from, const Coord2f & way, bool, u32, u32 * count, MapPos * points) {
    *count = 1;
    points[0] = {from.x + way.x, from.y + way.y, from.plane};
}
f32 MapQueryPathObstacle(const MapPos & from, const Coord2f & velocity, f32 radius, const Rect2f &,
                         Coord2f * centre, f32 * extra) {
    f32 nearest = INFINITY;
    for (const Tree & tree : s_trees) {
        const f32 x = tree.point.x - from.x, y = tree.point.y - from.y, reach = radius + tree.radius;
        const f32 speedSq = velocity.x * velocity.x + velocity.y * velocity.y,
                  ahead = x * velocity.x + y * velocity.y;
        const f32 root = ahead * ahead - speedSq * (x * x + y * y - reach * reach);
        if (ahead <= 0 || root <= 0) continue;
        const f32 seconds = std::max((ahead - std::sqrt(root)) / speedSq, 0.0f);
        if (seconds < nearest) nearest = seconds, *centre = tree.point, *extra = tree.radius;
    }
    return nearest;
}

// --- test world

static std::map<u32, std::vector<AgentNotifyMsg>> s_received;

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
                        s_received[msg.targetAgent].push_back(msg);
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
    for (const AgentNotifyMsg & msg : s_received[agent]) count += msg.code == code;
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
    s_received.clear();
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
    EXPECT_EQ(s_received[1].back().param, 77u);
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
    f32 nearest = INFINITY, nearestTree = INFINITY;
    for (u32 i = 0; i < 200; ++i) {
        world.Apply(AgentClockAdvanceMsg{.time = 50});
        world.In([&] {
            const AgentPoint at = AgentGetServerPosition(1);
            nearest = std::min(nearest, Dist(at, AgentGetServerPosition(2)));
            nearestTree = std::min(nearestTree, Dist(at, {1000, 10}));
        });
    }
    EXPECT_GT(nearest, 83);  // both radii and the personal distance
    EXPECT_GT(nearestTree, 53);
    world.In([] { EXPECT_EQ(AgentGetServerPosition(1).x, 1500); });
    s_received.clear();
    world.Apply(AgentMoveToAgentMsg{.agent = 1, .position = {500, 5}, .targetAgent = 2});
    s_trees.clear();
    AdvanceTime(world, 10000);
    world.In([] { EXPECT_NEAR(Dist(AgentGetServerPosition(1), AgentGetServerPosition(2)), 84, 1); });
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
    constexpr u32 SEER = 40, NEIGHBOUR = 41, OTHER = 7;
    World world;
    world.In([] {
        AgentSetClassFactory(AGENT_DEF_ITEM, [](u32, u32, AgentClient * client) {
            client->notify = [](const AgentNotifyMsg &) {};
            client->sightRadii[0] = 3000, client->sightRadii[1] = 1000;
        });
    });
    AgentAddMsg seer = MakeAgent(SEER, {0, 0});
    seer.def = AGENT_DEF_ITEM;
    world.Apply(seer);
    world.Apply(MakeAgent(OTHER, {500, 0}));
    const auto goesRound = [&] {
        f32 nearest = INFINITY;
        world.Apply(AgentTeleportMsg{.agent = SEER, .position = {0, 0}});
        world.Apply(MoveTo(SEER, 1000, 0));
        for (u32 i = 0; i < 100; ++i) {
            world.Apply(AgentClockAdvanceMsg{.time = 50});
            world.In([&] {
                nearest =
                    std::min(nearest, Dist(AgentGetServerPosition(SEER), AgentGetServerPosition(OTHER)));
            });
        }
        world.In([] { EXPECT_EQ(AgentGetServerPosition(SEER).x, 1000); });
        return nearest > 27;  // both radii
    };
    const auto see = [&](u32 agent, u32 level) {
        world.In([=] { AgentGetContext().worlds[WORLD_SYNC].sights.Set(agent, OTHER, level); });
    };
    see(NEIGHBOUR, 3);
    for (const u32 level : {0, 1, 2}) {
        see(SEER, level);
        EXPECT_EQ(goesRound(), level == 2) << level;
    }
    world.Apply(AgentRemoveMsg{.agent = OTHER});  // a new agent with this ID has not been seen yet
    world.Apply(MakeAgent(OTHER, {500, 0}));
    EXPECT_FALSE(goesRound());
    see(SEER, 2);
    see(NEIGHBOUR, 1);
    world.Apply(AgentRemoveMsg{.agent = SEER});
    world.Apply(seer);
    EXPECT_FALSE(goesRound());
    world.In([] { EXPECT_EQ(AgentGetContext().worlds[WORLD_SYNC].sights.Get(NEIGHBOUR, OTHER), 1u); });
}

// Agents of a class without a notification callback are removed like others, and their ID can be reused.
TEST(Agents, RemovalWithoutListenerFreesTheId) {
    World world;
    world.In([] { AgentSetClassFactory(AGENT_DEF_CINEMATIC, [](u32, u32, AgentClient *) {}); });
    AgentAddMsg silent = MakeAgent(1, {0, 0});
    silent.def = AGENT_DEF_CINEMATIC;
    for (u32 i = 0; i < 3; ++i) {
        world.Apply(silent);
        world.Apply(AgentRemoveMsg{.agent = 1});
    }
    world.Apply(AgentClockAdvanceMsg{.time = 50});
    world.In([] { EXPECT_FALSE(AgentFind(WORLD_SYNC, 1)); });
}

// A rider follows its mount. Deferred messages are applied when the clock advances.
TEST(Agents, BoundAgentsMoveTogether) {
    constexpr u32 MOUNT = 1, RIDER = 2, SECOND = 3;
    World world;
    s_trees = {{{500, 10}, 40}};
    for (const u32 agent : {MOUNT, RIDER, SECOND}) world.Apply(MakeAgent(agent, {0, 0}));
    const auto bind = [&](u32 agent, u32 to) {
        world.In([=] { AgentFind(WORLD_SYNC, agent)->BindTo(AgentFind(WORLD_SYNC, to)); });
    };
    const auto defer = [&](const auto & record) {
        world.In([&] { AgentGetContext().updates.emplace_back([record] { AgentApply(record); }); });
    };
    const auto at = [&](u32 agent) { return world.In([=] { return AgentGetServerPosition(agent); }); };
    bind(RIDER, MOUNT);
    bind(SECOND, MOUNT);
    defer(AgentStopMsg{.agent = MOUNT});
    defer(MoveTo(MOUNT, 1000, 0));
    world.In([] { EXPECT_FALSE(AgentIsServerMoving(MOUNT)); });
    world.Apply(AgentClockAdvanceMsg{.time = 40});
    EXPECT_EQ(at(MOUNT).x, 10);  // the stop and the move were applied in order, before the time advanced
    for (u32 i = 0; i < 100; ++i) {
        world.Apply(AgentClockAdvanceMsg{.time = 50});
        EXPECT_EQ(Dist(at(MOUNT), at(RIDER)), 0) << i;
    }
    EXPECT_EQ(at(RIDER).x, 1000);

    world.Apply(MoveTo(MOUNT, 0, 1000));
    world.Apply(AgentClockAdvanceMsg{.time = 1000});
    world.Apply(AgentRemoveMsg{.agent = MOUNT});
    const AgentPoint left = at(RIDER);
    EXPECT_LT(left.x, 1000);
    bind(SECOND, RIDER);  // still bound when the world is destroyed
    world.Apply(MoveTo(RIDER, left.x + 100, left.y));
    world.Apply(AgentClockAdvanceMsg{.time = 1000});
    EXPECT_EQ(at(SECOND).x, left.x + 100);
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
    constexpr u32 OWN = 1, OTHER = 2, BEHIND_MS = 20;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.Apply(MakeAgent(OTHER, {0, 1000}));
    world.Apply(AgentClockAdvanceMsg{.time = BEHIND_MS});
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
    const auto runs = [&] {
        world.Apply(AgentStopMsg{.agent = OWN});
        return world.In([] { return AgentGetVelocity(OWN) != Coord2f{0, 0}; });
    };
    EXPECT_TRUE(runs());
    world.Apply(MoveTo(OWN, 3000, 0));
    AdvanceTime(world, 1000);
    EXPECT_FALSE(runs()) << "this one is meant";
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
    f32 farthest = 0;
    for (u32 i = 0; i < 30; ++i) {
        AdvanceTime(world, 50);
        world.In([&] { farthest = std::max(farthest, AgentGetPoint(OWN).x); });
    }
    EXPECT_LT(farthest, 100);
    world.In([] { EXPECT_NEAR(AgentGetPoint(OWN).x, 0, 2); });
}

// The server agrees with the prediction, but sends its clock only once per second.
TEST(Agents, SpeedIsUnaffectedByRareClockMessages) {
    constexpr u32 OWN = 1, CLOCK_MS = 1000, FRAME_MS = 20, ALL_MS = 4000;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.In([] { AgentMoveToPoint(OWN, {3000, 0}, 1, 1, 0); });
    world.Apply(MoveTo(OWN, 3000, 0));
    for (u32 ms = FRAME_MS; ms <= ALL_MS; ms += FRAME_MS) {
        world.In([] { AgentUpdate(FRAME_MS); });
        if (ms % CLOCK_MS == 0) world.Apply(AgentClockAdvanceMsg{.time = CLOCK_MS});
    }
    world.In([] { EXPECT_NEAR(AgentGetPoint(OWN).x, 1000, 10); });
}

// The player's character stands still by prediction while the server already moves it.
TEST(Agents, PlayerCatchesUpWithServerAfterRelease) {
    constexpr u32 OWN = 1;
    constexpr f32 CLOSE = 65;
    World world;
    world.Apply(MakeAgent(OWN, {0, 0}));
    world.In([] { AgentStop(OWN, 0); });
    world.Apply(MoveTo(OWN, 3000, 0));
    AdvanceTime(world, 400);
    const auto serverLead = [&] {
        return world.In([] { return AgentGetServerPosition(OWN).x - AgentGetPoint(OWN).x; });
    };
    EXPECT_GT(serverLead(), CLOSE);
    world.In([] { AgentTrackRelease(OWN); });
    AdvanceTime(world, 1500);
    EXPECT_LT(std::fabs(serverLead()), CLOSE);
}

// A server may send a movement that leaves the world and lasts for days. The agent stops at the bounds, and its timer
// does not fire every millisecond.
TEST(Agents, MovementStopsAtWorldBounds) {
    World world;
    AgentAddMsg lost = MakeAgent(1, {0, 0});
    lost.velocity = {1e6f, 0};
    lost.timeStopMovement = 500000000;
    world.Apply(lost);
    world.Apply(AgentClockAdvanceMsg{.time = 1000});
    world.In([] {
        AgentTimerQueue & timers = AgentGetContext().worlds[WORLD_SYNC].timers;
        EXPECT_GT(timers.Advance(0, [] {}, [] { return false; }), 1000u);
    });
}

// When the server clock advances by weeks at once, the timers skip most of their steps.
TEST(Agents, HugeClockAdvanceEndsQuickly) {
    struct Pacer : AgentTimer {
        u32 steps = 0;
        void Fire() override { AgentTimerSet(this, AgentGetTime() + (++steps % 2 ? 70 : 200)); }
    };
    constexpr u32 WEEKS_MS = 0x7FFFFFFF;
    World world;
    Pacer pacer;
    world.In([&] { AgentTimerSet(&pacer, 100); });
    world.Apply(AgentClockAdvanceMsg{.time = WEEKS_MS});
    EXPECT_GT(pacer.steps, 100u);
    EXPECT_LT(pacer.steps, 10000u);
    EXPECT_EQ(world.In(AgentGetTime), WEEKS_MS);
}

// Huge directions must not overflow to a zero or infinite facing.
TEST(Agents, FacingStaysValidForHugeDirections) {
    World world;
    world.Apply(MakeAgent(1, {0, 0}));
    for (u32 facing = 1; facing <= 8; ++facing)
        for (const Coord2f & far : {Coord2f{3e38f, 0}, Coord2f{3e38f, -3e38f}, Coord2f{90000, 90000}}) {
            world.Apply(AgentFacingMsg{.agent = 1, .direction = far, .facing = facing});
            world.In([] {
                const Coord2f looks = AgentGetFacing(1);
                EXPECT_TRUE(std::isfinite(looks.x * looks.x + looks.y * looks.y));
                EXPECT_TRUE(looks.x || looks.y);
            });
        }
}

// --- many agents

struct Order {
    u32 time;
    u32 agent;
    Coord2f point;
    u32 kind;
};

static std::vector<Order> MakeOrders(TestRandom & random, u32 agents, u32 until) {
    std::vector<Order> orders;
    const auto some = [&] { return static_cast<f32>(random.Below(3000)) - 1500; };
    for (u32 time = 0; time < until; time += random.Below(200))
        orders.push_back({time, 1 + random.Below(agents), {some(), some()}, random.Below(12)});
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
    constexpr u32 AGENTS = 50, END = 60000;
    s_trees = {{{0, 0}, 40}, {{300, 200}, 30}, {{-500, 400}, 60}, {{700, -300}, 25}};
    TestRandom random;
    const std::vector<Order> orders = MakeOrders(random, AGENTS, END);
    std::vector<u32> sums[3];
    for (const u32 cut : {1, 50, 7000}) {
        World world;
        world.Apply(AgentClockSetMsg{.time = 0u - 30000});  // the clock wraps during the test
        for (u32 agent = 1; agent <= AGENTS; ++agent)
            world.Apply(MakeAgent(agent, {static_cast<f32>(agent % 10) * 200 - 1900,
                                          static_cast<f32>(agent / 10) * 200 - 1900}));
        u32 time = 0;
        auto order = orders.begin();
        while (time < END) {
            const u32 next = std::min({order == orders.end() ? END : order->time, time + cut, END});
            if (next != time) world.Apply(AgentClockAdvanceMsg{.time = next - time});
            time = next;
            for (; order != orders.end() && order->time == time; ++order) ApplyOrder(world, *order);
        }
        for (u32 agent = 1; agent <= AGENTS; ++agent)
            world.In([&] {
                const AgentPoint point = AgentGetServerPosition(agent);
                sums[cut == 1    ? 0
                     : cut == 50 ? 1
                                 : 2]
                    .push_back(std::bit_cast<u32>(point.x) ^ std::bit_cast<u32>(point.y) * 31);
            });
    }
    s_trees.clear();
    EXPECT_EQ(sums[0], sums[1]);
    EXPECT_EQ(sums[0], sums[2]);
}

// --- server and client with a variable latency

TEST(Agents, ClientMatchesServerDespiteLatency) {
    constexpr u32 AGENTS = 20, OWN = 1, TICK = 50;
    World server, client;
    TestRandom random;
    struct Late {
        u32 due;
        std::function<void()> apply;
    };
    std::deque<Late> line;
    u32 now = 0, last = 0, delay = 100;
    const auto tell = [&](const auto & record) {
        server.Apply(record);
        last = std::max(last, now + delay + random.Below(50));
        line.push_back({last, [&client, record] { client.Apply(record); }});
    };
    tell(AgentClockSetMsg{.time = 1000});
    for (u32 agent = 1; agent <= AGENTS; ++agent)
        tell(MakeAgent(agent, {static_cast<f32>(agent) * 150 - 1500, 0}));
    LogCapture lines;
    u32 jumps = 0, slowUntil = 1000;  // until the player has reached the server position
    AgentPoint before = {};
    for (now = 0; now < 600000; now += 10) {
        if (now % TICK == 0) {
            if (random.OneIn(3000)) delay = random.OneIn(3) ? 2500 : 20 + random.Below(200);
            tell(AgentClockAdvanceMsg{.time = TICK});
            if (random.OneIn(4) && now < 560000) {
                const u32 agent = 2 + random.Below(AGENTS - 1);
                tell(MoveTo(agent, static_cast<f32>(random.Below(3000)) - 1500,
                            static_cast<f32>(random.Below(3000)) - 1500));
            }
            // Agents whose target is occupied keep circling until they are stopped.
            if (now == 570000)
                for (u32 agent = 1; agent <= AGENTS; ++agent) tell(AgentStopMsg{.agent = agent});
            const u32 agent = 1 + random.Below(AGENTS);
            tell(AgentPositionCheckMsg{.agent = agent,
                                       .checksum = server.In([=] { return AgentGetServerChecksum(agent); })});
        }
        // The client predicts the movement at once. The server receives it later.
        if (now % 3000 == 0 && now && now < 560000) {
            const AgentPoint to = {static_cast<f32>(random.Below(2000)) - 1000,
                                   2000 + static_cast<f32>(random.Below(1000))};
            client.In([&] { AgentMoveToPoint(OWN, to, 1, 1, 0); });
            tell(MoveTo(OWN, to.x, to.y));
        }
        while (!line.empty() && line.front().due <= now) {
            line.front().apply();
            line.pop_front();
        }
        client.In([&] {
            AgentUpdate(10);
            const AgentPoint own = AgentGetPoint(OWN);
            constexpr u32 SLOW = 1000, RECOVERS = 5000;
            if (delay > SLOW) slowUntil = now + RECOVERS;
            jumps += now > slowUntil && Dist(own, before) > 20;
            before = own;
        });
    }
    EXPECT_EQ(lines.Take(), "");
    EXPECT_LT(jumps, 5u) << "only where the line stood still, or somebody in the server's way for long";
    for (u32 agent = 1; agent <= AGENTS; ++agent) {
        const AgentPoint theirs = server.In([=] { return AgentGetServerPosition(agent); });
        const AgentPoint ours = client.In([=] { return AgentGetPoint(agent); });
        EXPECT_LT(Dist(theirs, ours), 1) << agent;
    }
}

// --- fuzzing

template <class Record>
static void ApplyBytes(World & world, const u8 ** data, const u8 * end) {
    Record record;
    u8 bytes[sizeof(record) - sizeof(u32)] = {};
    const usize count = std::min<usize>(sizeof(bytes), static_cast<usize>(end - *data));
    std::copy_n(*data, count, bytes);
    *data += count;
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
