// Triggers, ghosts, projectiles, shadows, footprints, sounds and music of agent views.
#include "agentviewtest.h"
#include "engine/gr/model/grmodel.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avfootprint.h"
#include "qv/agentview/fx/avghost.h"
#include "qv/agentview/fx/avmusic.h"
#include "qv/agentview/fx/avproj.h"
#include "qv/agentview/fx/avshadow.h"
#include "qv/agentview/fx/avsound.h"
#include "qv/agentview/fx/avstreak.h"
#include "sandbox/content/objects/files.h"
#include <algorithm>
#include <cmath>
#include <random>

class AgentEffectTest : public AgentViewTest {
protected:
    AgentEffectTest() : AgentViewTest({1400, 700}) {}
};

// --- Triggers -----------------------------------------------------------------------------------------

static std::vector<u32> s_fired;

TEST(AgentTriggers, FireInOrderDespiteChangesByHandlers) {
    TList<AvTrigger, &AvTrigger::ownerLink> triggers;
    const auto addTrigger = [&](
                                u32 param, f32 delay,
                                AvTrigger::Proc proc = [](AvTrigger * t) { s_fired.push_back(t->param); }) {
        AvTrigger * trigger = AvTriggerCreateCallback(AV_TRIGGER_GADGET_EXECUTE, delay, proc);
        trigger->param = param;
        triggers.LinkTail(trigger);
        return trigger;
    };
    AvTriggerResetClock();
    s_fired.clear();
    for (u32 i = 0; i < 50; ++i) addTrigger(i, 0.5f);  // all at the same time
    addTrigger(50, std::nanf(""));
    addTrigger(51, -3);
    addTrigger(52, 0.6f,
               [](AvTrigger * trigger) {  // cancels itself, and creates one without a delay
                   s_fired.push_back(trigger->param);
                   AvTriggerCancel(trigger);
                   AvTriggerCreateCallback(AV_TRIGGER_GADGET_EXECUTE, 0,
                                           [](AvTrigger *) { s_fired.push_back(99); });
               });
    AvTriggerCancel(addTrigger(53, 0.1f));
    AvTriggerUpdate(0.4f);
    EXPECT_EQ(s_fired, (std::vector<u32>{50, 51}));
    AvTriggerUpdate(0.3f);
    ASSERT_EQ(s_fired.size(), 54u);
    EXPECT_TRUE(std::is_sorted(s_fired.begin() + 2, s_fired.end()));
    EXPECT_EQ(s_fired.back(), 99u);
    EXPECT_TRUE(triggers.IsEmpty());
    addTrigger(1, 1e30f);
    AvTriggerShutdown();
}

// --- Ghosts -------------------------------------------------------------------------------------------

TEST_F(AgentEffectTest, GhostsEndWithTheirLastParticle) {
    AddCharacter(1, 1, {0, 0});
    RunSeconds(0.1f);
    const u32 oldHandleCount = HandleCount();
    TArray<HGrModel> models;
    const auto countModels = [&] {
        models.Clear();
        AvGhostAnimateAll(1.0f / 30, &models);
        AvTriggerUpdate(1.0f / 30);
        return models.Count();
    };
    for (const u32 file : {AV_FILE_HEAL, AV_FILE_DAMAGE, AV_FILE_LEVEL_UP}) {
        AvGhost * ghost = AvGhostCreateFromFile(file, AV_SEQ_FIRST, 0, {}, AV_GHOST_LOAD_SYNC);
        ASSERT_NE(ghost, nullptr) << file;
        AvGhostFollowAgent(ghost, 1);
    }
    AvGhost * const flag =
        AvGhostCreateFromFile(AV_FILE_FLAG_1, AV_SEQ_FIRST, AV_GHOST_FOREVER, {}, AV_GHOST_LOAD_SYNC);
    u32 maxCount = 0, lastCount = 0;
    for (u32 i = 0; i < 600; ++i) maxCount = std::max(maxCount, lastCount = countModels());
    EXPECT_GT(maxCount, lastCount);
    EXPECT_GT(lastCount, 0u) << "the flag stays";
    AvGhostDestroy(flag);
    EXPECT_EQ(countModels(), 0u);
    ModelTick(0);
    EXPECT_LE(HandleCount(), oldHandleCount + 60) << "only files stay cached";

    AvGhost * const waterEffect =
        AvGhostCreateFromFile(AV_FILE_HEAL, 0, AV_GHOST_FOREVER, {}, AV_GHOST_LOAD_SYNC | AV_GHOST_WATER);
    AvGhostFollowAgent(waterEffect, 1);
    EXPECT_EQ(AvGhostFindWaterEffect(1), waterEffect);
    AvGhostEnd(waterEffect, 0);
    EXPECT_EQ(AvGhostFindWaterEffect(1), nullptr);
    AvDestroyChar(1);  // the followed agent disappears first
    for (u32 i = 0; i < 300; ++i) countModels();
    EXPECT_EQ(countModels(), 0u);
}

// --- Projectiles --------------------------------------------------------------------------------------

TEST_F(AgentEffectTest, ProjectilesClearTerrainAndArrive) {
    constexpr u32 STEPS = 60;
    std::mt19937 random(TestSeed());
    const auto randomBetween = [&](f32 low, f32 high) {
        return std::uniform_real_distribution<f32>(low, high)(random);
    };
    g_world.hillHeight = 60;
    u32 projectileCount = 0;
    for (u32 round = 0; round < 200; ++round) {
        const Coord2f from = {randomBetween(-900, 900), randomBetween(-900, 900)},
                      to = {randomBetween(-900, 900), randomBetween(-900, 900)};
        const Coord3f start = {from.x, from.y, MapGetAltitude({from.x, from.y}, 0) - 50},
                      end = {to.x, to.y, MapGetAltitude({to.x, to.y}, 0) - 24};
        const f32 seconds = std::hypot(to.x - from.x, to.y - from.y) / 700 + 0.1f;
        if (!AvProjCreate(PROJECTILE_ARROW, start, end, seconds)) continue;
        ++projectileCount;
        TArray<HGrModel> models;
        f32 minHeight = 1e9f;
        GrModelsExtent extent = {};
        for (u32 i = 0; i < STEPS; ++i) {
            models.Clear();
            AvProjAnimateAll(seconds / STEPS * 0.999f, &models);
            ASSERT_EQ(models.Count(), 1u);
            const f32 t = static_cast<f32>(i + 1) / STEPS * 0.999f;
            const Coord2f position = {from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t};
            extent = GrModelsGetExtent(1, models.Data(), position);
            EXPECT_LT(extent.radius, 60);
            minHeight = std::min(minHeight, MapGetAltitude({position.x, position.y}, 0) - extent.zMin);
        }
        EXPECT_GT(minHeight, -12) << "flew through a hill";
        EXPECT_NEAR((extent.zMin + extent.zMax) / 2, end.z, 45);
        models.Clear();
        AvProjAnimateAll(seconds / 20, &models);
        EXPECT_TRUE(models.IsEmpty());
    }
    EXPECT_GT(projectileCount, 150u);
    for (const f32 seconds : {0.0f, -1.0f, std::nanf(""), INFINITY})
        EXPECT_EQ(
            AvProjCreate(PROJECTILE_ARROW, {0, 0, 0}, {seconds == INFINITY ? seconds : 500, 0, 0}, seconds),
            nullptr);
    EXPECT_EQ(AvProjCreate(PROJECTILE_ARROW, {0, 0, 0}, {11, 0, 0}, 1), nullptr);
    // No frames are drawn meanwhile, so the number of projectiles is limited.
    constexpr u32 MANY = 2000;
    TArray<HGrModel> models;
    for (u32 i = 0; i < MANY; ++i) AvProjCreate(PROJECTILE_ARROW, {0, 0, -200}, {500, 0, -200}, 1);
    AvProjAnimateAll(0.5f, &models);
    EXPECT_GT(models.Count(), 100u);
    EXPECT_LT(models.Count(), 500u);
    AvProjAnimateAll(1, &models);
}

// --- Shadows ------------------------------------------------------------------------------------------

TEST_F(AgentEffectTest, NearestCharactersHaveSilhouetteShadows) {
    for (u32 i = 1; i <= 14; ++i)
        AddCharacter(i, 1 + i % 2, {static_cast<f32>(i % 7) * 55 - 165, static_cast<f32>(i / 7) * -70});
    AvSetFocus(1);
    AvSetCamera({0, 330, -190}, {0, -30, -20});
    RunSeconds(1);
    SaveScreenshot("agents_shadows", {0, 330, -190}, {0, -30, -20});
    // A screenshot is the first frame with a new detail. It must be complete, even during a transition.
    for (const auto & [detail, count] : {std::pair{2u, 1u}, {3u, 9u}, {2u, 1u}, {4u, 14u}, {1u, 0u}}) {
        AvSetShadowPref(detail);
        RunFrame();
        EXPECT_EQ(CountSilhouetteShadows(), count);
        std::swap(g_world.agents[2].pos, g_world.agents[14].pos);  // changes the nearest characters
        RunFrame();
    }
    for (const u32 detail : {4u, 0u, 2u, 1u, 3u}) {
        AvSetShadowPref(detail);
        EXPECT_EQ(AvGetShadowPref(), detail);
        for (u32 i = 1; i <= 14; ++i) g_world.agents[i].pos.x += 30;
        RunSeconds(0.7f);
        if (detail == 3) AvDestroyChar(4);
    }
    RunSeconds(0.5f);
}

// --- Footprints and explored trail --------------------------------------------------------------------

TEST_F(AgentEffectTest, FootprintsStayWithinLimits) {
    TArray<HGrModel> models;
    std::mt19937 random(TestSeed());
    for (u32 i = 0; i < 60; ++i)
        AvFootprintAdd({}, {static_cast<f32>(i) * 13 - 400, i % 2 ? 6.0f : -6.0f, 0}, {1, 0}, 1,
                       i % 2 ? AV_STEP_MAN_LEFT : AV_STEP_MAN_RIGHT);
    for (u32 i = 0; i < 20; ++i)
        AvFootprintAdd(
            {}, {static_cast<f32>(i) * 12 - 100, -60 + static_cast<f32>(i) * 5 + (i % 2 ? 5.0f : -5.0f), 0},
            {0.9f, 0.4f}, 1, i % 2 ? AV_STEP_WOMAN_LEFT : AV_STEP_WOMAN_RIGHT);
    AvFootprintGather({}, &models);
    EXPECT_GT(models.Count(), 0u);
    SaveScreenshot("agents_prints", {-40, 130, -90}, {-20, -10, 0});

    for (u32 i = 0; i < 20000; ++i) {  // all over the map, in more cells than allowed
        const auto randomCoord = [&] { return static_cast<f32>(random() % 14000) - 7000; };
        const Coord3f position = {randomCoord(), randomCoord(), 0};
        AvFootprintAdd({position.x, position.y}, position, {0, 1}, static_cast<f32>(random() % 40) / 10,
                       static_cast<AvStepFoot>(random() % 4));
    }
    models.Clear();
    AvFootprintGather({100, 100, 0}, &models);
    EXPECT_LE(models.Count(), 9u);
    AvFootprintAdd({}, {std::nanf(""), 0, 0}, {0, 0}, 1, AV_STEP_MAN_LEFT);
}

// The first footprint is on a hill, all others are in the valley.
TEST_F(AgentEffectTest, CellKeeps128Footprints) {
    constexpr u32 MAX_PRINTS = 128;
    constexpr Coord2f HILL = {256, 32};
    g_world.hillHeight = 60;
    for (u32 i = 0; i <= MAX_PRINTS; ++i) {
        const Coord2f at =
            i ? Coord2f{24 + static_cast<f32>(i % 2) * 8, 64} : HILL;  // not cut by the ground's edges
        AvFootprintAdd({at.x, at.y}, {at.x, at.y, MapGetAltitude({at.x, at.y}, 0)}, {0, 1}, 0.5f,
                       AV_STEP_MAN_LEFT);
        TArray<HGrModel> models;
        AvFootprintGather({}, &models);
        ASSERT_EQ(models.Count(), 1u);
        const GrModelsExtent extent = GrModelsGetExtent(1, models.Data(), {});
        EXPECT_EQ((extent.zMin + extent.zMax) / 2 < -20, i < MAX_PRINTS) << i;
    }
}

TEST_F(AgentEffectTest, FootstepsRaiseDustOfTheSurface) {
    constexpr f32 SPEED = 235, DUST_DISTANCE = 0.06f * SPEED, FRAME_SECONDS = 1.0f / 30, MAX_DUST_HEIGHT = 14;
    constexpr u32 STONE = 8;   // no dust
    g_world.hillHeight = 170;  // the steepest slope that characters can walk
    g_world.isOutpost = true;  // in outposts, the player's own footsteps are audible without a party
    g_world.player = PlayerId{1};
    AvShutdown(), AvInit();
    AddCharacter(1, 1, {0, 0}, {1, 0}, 1);
    AvSetFocus(1);
    RunSeconds(2);  // until the character has faded in
    TArray<HGrModel> dustModels;
    const auto isDustShown = [&] {
        RunFrame(FRAME_SECONDS);
        dustModels.Clear();
        AvGhostAnimateAll(FRAME_SECONDS, &dustModels);
        return !dustModels.IsEmpty();
    };
    for (const auto & [surface, directionX] :
         {std::pair{4u, 1.0f}, {24u, -1.0f}, {44u, 1.0f}, {48u, -1.0f}}) {
        g_world.surface = STONE;
        g_world.agents[1] = {
            {-170 * directionX, 0}, {SPEED * directionX, 0}, {directionX, 0}};  // uphill, or downhill
        RunSeconds(0.5f);
        EXPECT_FALSE(isDustShown());
        g_playedSounds.clear();
        g_world.surface = surface;
        for (u32 i = 0; i < 30 && !isDustShown(); ++i) continue;
        ASSERT_FALSE(dustModels.IsEmpty()) << surface;
        EXPECT_EQ(std::ranges::count(g_playedSounds, AV_FILE_STEP_SOUNDS + surface / 4), 1) << surface;
        const Coord2f dustPosition = {AgentGetPoint(1).x + DUST_DISTANCE * directionX, 0};
        const GrModelsExtent extent = GrModelsGetExtent(dustModels.Count(), dustModels.Data(), dustPosition);
        EXPECT_NEAR((extent.zMin + extent.zMax) / 2, MapGetAltitude({dustPosition.x, dustPosition.y}),
                    MAX_DUST_HEIGHT)
            << surface;
        g_world.surface = STONE;
        g_world.agents[1].velocity = {};
        RunSeconds(2);
    }
}

TEST_F(AgentEffectTest, ExploredTrailHasSpacedMarkers) {
    constexpr f32 CELL_SIZE = 1152;
    for (f32 t = 0; t < 400; t += 0.01f)
        AvFootprintMarkExplored({t * 14 * std::cos(t / 10), t * 14 * std::sin(t / 10)});
    AvFootprintMarkExplored({1e9f, std::nanf("")});
    u32 width, height;
    const u16 * const grid = AvGetExploredGrid(&width, &height);
    std::vector<Coord2f> markers;
    for (u32 i = 0; i < width * height; ++i)
        if (grid[i])
            markers.push_back(
                {(static_cast<f32>(i % width) + static_cast<f32>(grid[i] & 63) / 63) * CELL_SIZE,
                 (static_cast<f32>(i / width) + static_cast<f32>(grid[i] >> 6 & 63) / 63) * CELL_SIZE});
    EXPECT_GT(markers.size(), 15u);
    for (usize i = 0; i < markers.size(); ++i)
        for (usize k = 0; k < i; ++k)
            EXPECT_GE(std::hypot(markers[i].x - markers[k].x, markers[i].y - markers[k].y),
                      CELL_SIZE * 0.97f);
}

// --- Sounds -------------------------------------------------------------------------------------------

TEST_F(AgentEffectTest, FootstepsAndHitsPlayMatchingSounds) {
    AddCharacter(1, 1, {0, 0});
    const HModel model = ManagerFindAgent(1)->Model();
    const auto takeSounds = [] { return std::exchange(g_playedSounds, {}); };
    takeSounds();
    AvSoundPlayFootstep(model, 1, 0, 6, {}, true);
    EXPECT_EQ(takeSounds(), std::vector<u32>{AV_FILE_STEP_SOUNDS + 6});
    AvSoundPlayFootstep(model, 1, 11, 6, {}, true);
    AvSoundPlayFootstep(model, 1, 1, 13, {}, true);
    AvSoundPlayGear(0, 0x1, {}, false);
    EXPECT_TRUE(takeSounds().empty());
    AvSoundPlayGear(1, 0x22, {}, false);
    EXPECT_EQ(takeSounds(), std::vector<u32>{230128});
    AvSoundPlayHit(model, {7, 0x20}, {}, 0, true);
    AvSoundPlayHit(model, {AvSoundHitClassFromDamage(5), 0x1}, {}, 0, true);
    AvSoundPlayHit(model, {0, 0x8}, {}, 0, true);  // unarmed
    AvSoundPlayHit(model, {7, 0x20}, {}, 0, true);
    AvSoundPlayHit(model, {7, 0x20, false, true}, {}, 0, true);  // a fatal hit is not merged with others
    EXPECT_EQ(takeSounds(), (std::vector<u32>{111857, 107742, AV_FILE_FIST_SOUND, 111857}));
    AvSoundPlayHit(nullptr, {0, 0x2}, {}, 0, true);
    AvSoundPlayHit(nullptr, {900, 0xFFFFFFFF}, {}, 0, true);
    EXPECT_EQ(takeSounds(), std::vector<u32>{78970});
    AvCharEffectGhost(1, 1, 624);  // frost
    RunFrame();
    EXPECT_EQ(takeSounds(), std::vector<u32>{107746});
}

TEST_F(AgentEffectTest, EqualSoundsNearbyPlayOnce) {
    constexpr u32 BLESSING = 622, DISTANT_AGENT = 5;
    for (u32 agent = 1; agent <= 4; ++agent) AddCharacter(agent, 1, {static_cast<f32>(agent) * 40, 0});
    AddCharacter(DISTANT_AGENT, 1, {2000, 0});
    const auto countSounds = [this](std::initializer_list<u32> agents) {
        RunFrame();
        g_playedSounds.clear();
        for (const u32 agent : agents) AvCharEffectGhost(agent, agent, BLESSING);
        RunFrame();
        return std::count(g_playedSounds.begin(), g_playedSounds.end(), 111861u);
    };
    EXPECT_EQ(countSounds({1, 2, 3, 4}), 1);
    EXPECT_EQ(countSounds({1}), 1) << "in the next frame";
    EXPECT_EQ(countSounds({DISTANT_AGENT, 1, 2}), 2) << "a distant sound must not mute those nearby";
}

TEST_F(AgentEffectTest, MusicFollowsCombat) {
    g_musicMode = 0;
    g_world.player = PlayerId{1};
    AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
    for (u32 i = 100; i < 104; ++i) AddCharacter(i, 3, {static_cast<f32>(i) * 2 - 200, 60});
    for (const u32 agent : {1, 100, 101, 102, 103}) AvCharSetLevel(agent, 10);
    AvSetCamera({0, 200, -100}, {});
    RunSeconds(1.2f);
    EXPECT_EQ(g_musicMode, 0);
    ManagerAlertRaise();
    AvMusicResetCombatTimer();
    RunSeconds(1.2f);
    EXPECT_EQ(g_musicMode, 2);
    for (u32 i = 100; i < 104; ++i) AvDestroyChar(i);
    RunSeconds(5.2f);
    EXPECT_EQ(g_musicMode, 0);
    ManagerAlertLower();
}
