// Movement by keyboard and mouse: in each frame, the client must show its character and all others close to their positions on the
// server, also on a slow connection.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constkey.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/controls/gmhud.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/town.h"
#include <cmath>
#include <map>
#include <vector>

static constexpr u32 STEP_MS = 30;
static constexpr f32 SPEED = 235;

class MovementTest : public testing::Test {
protected:
    MovementTest() {
        EnterTown(m_player);
        m_player.SetStepMs(STEP_MS);
    }

    static u32 GetOwnId() { return CharCliAgentGetControlled(); }
    static f32 GetDistance(const Coord2f & a, const Coord2f & b) { return std::hypot(a.x - b.x, a.y - b.y); }

    template <class F>
    void RunOnServer(const F & action) {
        m_player.Servers().Run([&] {
            GamePlayer * player = m_player.Servers().Game().FindPlayer(u"Sorrel Vane");
            action(*player->instance, *GameFindPlayerAgent(*player));
        });
    }
    // Moves a living character of this team next to the player, and targets it. offset: relative to the player's direction.
    // Returns its id.
    u32 PlaceCharacter(u32 team, const Coord2f & offset) {
        u32 found = 0;
        const Coord2f facing = AgentGetFacing(GetOwnId());
        RunOnServer([&](GameInstance & instance, const GameAgent & ownAgent) {
            const MapPos at = GameGetMapPos(instance, ownAgent);
            const Coord2f to = {at.x + facing.x * offset.x - facing.y * offset.y,
                                at.y + facing.y * offset.x + facing.x * offset.y};
            for (auto & [id, agent] : GameGetWorld(instance).agents) {
                if (agent.type != GAME_AGENT_CHARACTER || agent.team != team || agent.player ||
                    agent.IsDead())
                    continue;
                agent.order = {};
                agent.spawnPoint = to;
                agent.canWander = false;
                GameTeleport(instance, agent, {to.x, to.y, at.plane});
                found = id;
                return;
            }
        });
        m_player.Wait(600);
        AvSelectSetTarget(found);
        return found;
    }

    // Plays for some time, and compares all characters' positions with the server's in each frame. Returns the distance that the
    // player's character has moved.
    f32 StepAndCheck(u32 ms, const char * description) {
        constexpr f32 SERVER_TICK_SECONDS = 0.1f, FRAME_SECONDS = STEP_MS / 1000.0f, MAX_NPC_SPEED = 250;
        const f32 maxLagDistance = SPEED * (m_delaySeconds + SERVER_TICK_SECONDS),
                  maxNpcLagDistance = MAX_NPC_SPEED * (m_delaySeconds + SERVER_TICK_SECONDS + FRAME_SECONDS);
        const Coord2f start = AgentGetPosition(GetOwnId());
        f32 maxDifference = 0, maxNpcDifference = 0, maxStep = 0, maxTurn = 0;
        for (u32 elapsedMs = 0; elapsedMs < ms; elapsedMs += STEP_MS) {
            const Coord2f previousPosition = AgentGetPosition(GetOwnId());
            const f32 yaw = GetCameraYaw();
            m_player.StepFrame();
            maxStep = std::max(maxStep, GetDistance(previousPosition, AgentGetPosition(GetOwnId())));
            maxTurn = std::max(maxTurn, std::abs(std::remainder(GetCameraYaw() - yaw, 6.2831853f)));
            std::map<u32, Coord2f> serverPositions;
            RunOnServer([&](GameInstance & instance, GameAgent & ownAgent) {
                constexpr f32 VIEW_DISTANCE = 1500;
                ownAgent.health = 1;
                for (const auto & [id, agent] : GameGetWorld(instance).agents)
                    if (agent.type == GAME_AGENT_CHARACTER &&
                        GetDistance(GameGetPosition(instance, agent), GameGetPosition(instance, ownAgent)) <
                            VIEW_DISTANCE)
                        serverPositions[id] = GameGetPosition(instance, agent);
            });
            for (const auto & [id, point] : serverPositions) {
                if (!AgentValidate(id)) continue;  // has just appeared on the server
                f32 & maxOfAgent = id == GetOwnId() ? maxDifference : maxNpcDifference;
                maxOfAgent = std::max(maxOfAgent, GetDistance(point, AgentGetPosition(id)));
            }
        }
        if (!m_isDisconnected)
            EXPECT_LT(maxDifference, 2 * maxLagDistance + m_tolerance)
                << description;  // twice, because the character may have turned round
        if (!m_isDisconnected) EXPECT_LT(maxNpcDifference, maxNpcLagDistance + m_tolerance) << description;
        EXPECT_LT(maxStep, 1.5f * SPEED * STEP_MS / 1000) << description;
        EXPECT_LT(maxTurn, 0.15f) << description << ": the view";
        return GetDistance(start, AgentGetPosition(GetOwnId()));
    }
    void CheckAtRest(const char * description) {
        StepAndCheck(2000, description);
        RunOnServer([&](GameInstance & instance, const GameAgent & ownAgent) {
            m_serverPosition = GameGetPosition(instance, ownAgent);
        });
        EXPECT_LT(GetDistance(m_serverPosition, AgentGetPosition(GetOwnId())), 2) << description;
    }

    static f32 GetCameraYaw() {
        const Coord3f facing = CamGetLookDir();
        return std::atan2(facing.y, facing.x);
    }
    void KeyDown(u32 key) { OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, key, 0, nullptr}); }
    void KeyUp(u32 key) { OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, key, 0, nullptr}); }
    void TriggerAction(u32 action) {
        KeyDown(GmGetActionKey(action));
        m_player.StepFrame();
        KeyUp(GmGetActionKey(action));
    }
    void SendMouse(u32 type, Coord2i pixel = {}, FrameButton button = FRAME_BUTTON_LEFT) {
        OsInputPostEvent({type, pixel.x, pixel.y, button, 0, nullptr});
        m_player.StepFrame();
    }
    // Returns a pixel at which the mouse picks the agent: the uppermost one, or the lowest one, which is on its name.
    static Coord2i FindAgentPixel(u32 agent, bool isName = false) {
        constexpr i32 WIDTH = 1024, HEIGHT = 768, STEP = 6;
        for (i32 y = isName ? HEIGHT - STEP : 0; y >= 0 && y < HEIGHT; y += isName ? -STEP : STEP)
            for (i32 x = 0; x < WIDTH; x += STEP)
                if (AvPick(AvAllegianceMask(CHAR_ENEMY), {2.0f * static_cast<f32>(x) / WIDTH - 1,
                                                          1 - 2.0f * static_cast<f32>(y) / HEIGHT}) == agent)
                    return {x, y};
        ADD_FAILURE() << "the agent is not in view";
        return {};
    }
    // Keeps only the monster that PlaceCharacter moves, so that clicks on the ground hit no other.
    void RemoveOtherMonsters() {
        RunOnServer([&](GameInstance & instance, GameAgent &) {
            std::vector<u32> monsters;
            for (const auto & [id, agent] : GameGetWorld(instance).agents)
                if (agent.type == GAME_AGENT_CHARACTER && agent.team == GAME_TEAM_MONSTERS && !agent.player)
                    monsters.push_back(id);
            for (usize i = 1; i < monsters.size(); ++i) GameRemoveAgent(instance, monsters[i]);
        });
    }
    // Places a foe with full health, which survives until the next call. All skills of the player are ready.
    u32 PlaceFoe(const Coord2f & offset) {
        const u32 foe = PlaceCharacter(GAME_TEAM_MONSTERS, offset);
        RunOnServer([&](GameInstance & instance, GameAgent & ownAgent) {
            GameFindAgent(instance, foe)->maxHealth = 1000;
            GameFindAgent(instance, foe)->health = ownAgent.energy = 1;
            for (GameSkillBar::Slot & slot : ownAgent.skillBar->slots) slot.readyMs = 0;
        });
        return foe;
    }
    bool IsDamaged(u32 foe) {
        bool isDamaged = false;
        RunOnServer([&](GameInstance & instance, GameAgent &) {
            const GameAgent * const agent = GameFindAgent(instance, foe);
            isDamaged = !agent || agent->health < 1;
        });
        return isDamaged;
    }

    void MoveAndFight();

    Player m_player;
    f32 m_delaySeconds = 0;  // from the server to the client
    f32 m_tolerance = 30;    // distance
    bool m_isDisconnected = false;
    Coord2f m_serverPosition = {};
};

void MovementTest::MoveAndFight() {
    KeyDown('W');
    EXPECT_GT(StepAndCheck(1000, "walks"), 150);
    KeyUp('W');
    CheckAtRest("stands");
    const u32 npc = PlaceCharacter(GAME_TEAM_NEUTRAL, {-700, 0});
    TriggerAction(CONST_KEY_INTERACT);
    EXPECT_GT(StepAndCheck(2500, "goes to talk"), 300);
    PlaceCharacter(GAME_TEAM_NEUTRAL, {500, 300});
    CharCliFollow(npc);
    EXPECT_GT(StepAndCheck(2000, "follows"), 200);
    CheckAtRest("has followed");

    TravelTo(m_player, WILDS);
    PlaceCharacter(GAME_TEAM_MONSTERS, {1500, 0});  // the portal is behind the player
    TriggerAction(CONST_KEY_INTERACT);
    EXPECT_GT(StepAndCheck(2500, "runs to attack"), 300);
    PlaceCharacter(GAME_TEAM_MONSTERS, {-300, 0});
    KeyDown('W');
    StepAndCheck(800, "runs past");
    const u32 foe = PlaceCharacter(GAME_TEAM_MONSTERS, {300, 300});
    TriggerAction(CONST_KEY_SKILL1);
    EXPECT_LT(StepAndCheck(2500, "casts, the key held"), 100);
    EXPECT_LT(AvGetHealth(foe).fraction, 1);
    KeyUp('W');
    CheckAtRest("has cast");

    KeyDown('W');
    StepAndCheck(500, "runs");
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) { GameKnockDown(instance, ownAgent); });
    StepAndCheck(2500, "is knocked down");
    EXPECT_GT(StepAndCheck(1000, "runs on"), 150);
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) { GameHalt(instance, ownAgent); });
    StepAndCheck(600, "is halted");
    EXPECT_GT(StepAndCheck(1000, "runs on again"), 150);
    KeyUp('W');
    CheckAtRest("rests");
}

TEST_F(MovementTest, MatchesServer) { MoveAndFight(); }

TEST_F(MovementTest, MatchesServerOnSlowConnection) {
    m_player.Servers().Run([&] { m_player.Servers().SetGameDelay(150, 50); });
    m_delaySeconds = 0.2f;
    MoveAndFight();
}

// Movements that the server has begun before it receives the player's latest input have no effect on the character.
TEST_F(MovementTest, InputOverridesServerMovement) {
    m_player.Servers().Run([&] { m_player.Servers().SetGameDelay(200, 0); });
    m_delaySeconds = 0.25f;
    TravelTo(m_player, WILDS);
    const auto walkAndStop = [&](const char * description) {
        KeyDown('W');
        EXPECT_GT(StepAndCheck(900, description), 150) << description;
        KeyUp('W');
        EXPECT_LT(StepAndCheck(900, description), 60) << description << ": no key is down";
        CheckAtRest(description);
    };
    PlaceCharacter(GAME_TEAM_MONSTERS, {200, 1600});
    TriggerAction(CONST_KEY_SKILL1);  // the target is out of range, so the server walks the character there
    walkAndStop("has asked for a skill");
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) {
        const MapPos at = GameGetMapPos(instance, ownAgent);
        GameWalkTo(instance, ownAgent, {at.x + 500, at.y, at.plane});
    });
    walkAndStop("was led elsewhere");
    for (const u32 key : {'Q', 'E'}) {
        PlaceCharacter(GAME_TEAM_MONSTERS, {300, 0});
        KeyDown(key);
        StepAndCheck(600, "steps aside");
        KeyUp(key);
        m_player.StepFrame();
        TriggerAction(CONST_KEY_INTERACT);  // attacks without moving
        EXPECT_LT(StepAndCheck(1500, "has stepped aside"), 60);
        KeyDown('S');
        StepAndCheck(300, "steps back");
        KeyUp('S');
        CheckAtRest("has stepped back");
    }
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) { GameKill(instance, ownAgent); });
    KeyDown('W');
    StepAndCheck(900, "dies");
    KeyUp('W');
    CheckAtRest("is dead");
}

// The character turns to its target automatically, but only keys turn the camera, which returns behind the character.
TEST_F(MovementTest, CameraTurnsOnlyByKeysDuringFight) {
    constexpr f32 SIXTY_DEGREES = 1.0472f;
    TravelTo(m_player, WILDS);
    m_tolerance = 60;
    const u32 foe = PlaceCharacter(GAME_TEAM_MONSTERS, {-80, 0});
    const auto heal = [&] {
        RunOnServer([&](GameInstance & instance, GameAgent &) { GameFindAgent(instance, foe)->health = 1; });
    };
    const auto angleSince = [](f32 from) { return std::remainder(GetCameraYaw() - from, 6.2831853f); };
    f32 yaw = GetCameraYaw();
    TriggerAction(CONST_KEY_INTERACT);
    StepAndCheck(2500, "attacks a foe behind");
    EXPECT_LT(AvGetHealth(foe).fraction, 1);
    EXPECT_NEAR(angleSince(yaw), 0, 0.1f);
    HoldKey(m_player, 'A', 200);
    m_player.Wait(2000);
    const Coord2f position = AgentGetPosition(GetOwnId()), foePosition = AgentGetPosition(foe);
    const f32 foeYaw = std::atan2(foePosition.y - position.y, foePosition.x - position.x);
    for (const u32 skill : {0u, u32{CONST_KEY_SKILL1}}) {
        heal();
        KeyDown('A');
        StepAndCheck(500, "looks round");
        if (skill) TriggerAction(skill);
        KeyUp('A');
        StepAndCheck(600, "has looked round");
        EXPECT_NEAR(angleSince(foeYaw), SIXTY_DEGREES, 0.2f) << skill;
        heal();
        yaw = GetCameraYaw();
        StepAndCheck(3000, "fights on");
        EXPECT_LT(AvGetHealth(foe).fraction, 1) << "turning the camera has ended the attack";
        EXPECT_NEAR(angleSince(yaw), 0, 0.1f) << skill;
    }
    yaw = GetCameraYaw();
    KeyDown('A');
    StepAndCheck(4000, "spins while attacking");
    KeyUp('A');
    StepAndCheck(600, "has spun");

    yaw = GetCameraYaw();
    for (u32 turn = 0; turn < 2; ++turn) {
        TriggerAction(CONST_KEY_TURN_AROUND);
        m_player.Wait(1000);
    }
    EXPECT_NEAR(angleSince(yaw), 0, 0.15f) << "after turning around twice";
    PlaceCharacter(GAME_TEAM_MONSTERS, {0, 80});
    TriggerAction(CONST_KEY_INTERACT);  // the foe is beside the character
    m_player.Wait(1000);
    EXPECT_NEAR(angleSince(yaw), 0, 0.15f) << "the view only follows characters who have moved recently";
}

// Actions that begin while the character runs are completed, although movement keys are still down or being released. Only a new
// key press cancels them.
TEST_F(MovementTest, ActionsWhileRunningAreCompleted) {
    constexpr Coord2i GROUND = {560, 330}, FARTHER = {600, 330};
    m_player.Servers().Run([&] {
        m_player.Servers().SetGameDelay(150, 0);
        m_player.Servers().Game().areMonstersPassive = true;
    });
    m_delaySeconds = 0.2f;
    m_tolerance = 60;
    TravelTo(m_player, WILDS);
    RemoveOtherMonsters();
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) {
        constexpr MapPos FAR_FROM_EXIT = {0, -7400};  // the character will run in all directions
        GameTeleport(instance, ownAgent, FAR_FROM_EXIT);
    });
    m_player.Wait(600);
    u32 foe = 0;
    const auto startRunning = [&] {
        KeyDown('W');
        StepAndCheck(600, "runs");
    };
    const struct {
        const char * description;
        std::function<void()> action;
        f32 distance = 600;
    } CASES[] = {
        {"turns on",
         [&] {
             startRunning();
             KeyDown('D');
             StepAndCheck(420, "turns");  // turning speeds up while the key is down
             TriggerAction(CONST_KEY_SKILL1);
         }},
        {"lets the key go",
         [&] {
             startRunning();
             TriggerAction(CONST_KEY_SKILL1);
             StepAndCheck(60, "runs on");
             KeyUp('W');
         }},
        {"turns the camera while casting",
         [&] {
             startRunning();
             TriggerAction(CONST_KEY_SKILL1);
             StepAndCheck(400, "casts");
             SendMouse(OS_INPUT_BUTTON_DOWN, GROUND, FRAME_BUTTON_RIGHT);
             StepAndCheck(100, "looks round");
             SendMouse(OS_INPUT_BUTTON_UP, GROUND, FRAME_BUTTON_RIGHT);
         }},
        {"goes on steering by the pointer",
         [&] {
             SendMouse(OS_INPUT_MOUSE_MOVE, GROUND);
             SendMouse(OS_INPUT_BUTTON_DOWN, GROUND);
             StepAndCheck(1200, "follows the pointer");
             AvSelectSetTarget(foe);  // the click may have selected another target
             TriggerAction(CONST_KEY_SKILL1);
             StepAndCheck(90, "goes on");
             SendMouse(OS_INPUT_MOUSE_MOVE, FARTHER);
         }},
        {"clicks on a foe",
         [&] {
             startRunning();
             const Coord2i pixel = FindAgentPixel(foe);
             SendMouse(OS_INPUT_MOUSE_MOVE, pixel);
             SendMouse(OS_INPUT_BUTTON_DOWN, pixel);
             SendMouse(OS_INPUT_BUTTON_UP, pixel);
         },
         1400},  // out of range
    };
    for (const auto & testCase : CASES) {
        KeyDown('W');
        StepAndCheck(200, "looks where the player does");
        KeyUp('W');
        foe = PlaceFoe({testCase.distance, 100});
        testCase.action();
        for (u32 second = 0; second < 4 || (second < 10 && !IsDamaged(foe)); ++second)
            StepAndCheck(1000, testCase.description);
        EXPECT_TRUE(IsDamaged(foe)) << testCase.description;
        KeyUp('W');
        KeyUp('D');
        SendMouse(OS_INPUT_BUTTON_UP, FARTHER);
        CheckAtRest(testCase.description);
    }
}

// Both mouse buttons together make the character run, in any order and over any target. A click still counts if the other button is
// pressed before it ends.
TEST_F(MovementTest, BothMouseButtonsRun) {
    constexpr Coord2i GROUND = {560, 330};
    TravelTo(m_player, WILDS);
    m_player.Servers().Run([&] { m_player.Servers().Game().areMonstersPassive = true; });
    RemoveOtherMonsters();
    const auto post = [&](u32 type, const Coord2i & pixel, FrameButton button) {
        SendMouse(type, pixel, button);
    };
    for (const bool isLeftFirst : {true, false})
        for (const bool isOnFoe : {true, false}) {
            SCOPED_TRACE(testing::Message() << isLeftFirst << isOnFoe);
            const u32 foe = PlaceFoe({150, 100});
            const Coord2i pixel = isOnFoe ? FindAgentPixel(foe, isLeftFirst) : GROUND;
            const FrameButton first = isLeftFirst ? FRAME_BUTTON_LEFT : FRAME_BUTTON_RIGHT,
                              second = isLeftFirst ? FRAME_BUTTON_RIGHT : FRAME_BUTTON_LEFT;
            post(OS_INPUT_MOUSE_MOVE, pixel, first);
            post(OS_INPUT_BUTTON_DOWN, pixel, first);
            StepAndCheck(150, "one button");
            post(OS_INPUT_BUTTON_DOWN, pixel, second);
            EXPECT_GT(StepAndCheck(1500, "both"), 250);
            post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_RIGHT);
            EXPECT_LT(StepAndCheck(200, "the left one is a moment late"), 30);
            post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_LEFT);
            CheckAtRest("neither");
        }
    const u32 foe = PlaceFoe({150, 100});
    const Coord2i pixel = FindAgentPixel(foe);
    post(OS_INPUT_MOUSE_MOVE, pixel, FRAME_BUTTON_LEFT);
    post(OS_INPUT_BUTTON_DOWN, pixel, FRAME_BUTTON_LEFT);
    StepAndCheck(120, "clicks");
    post(OS_INPUT_BUTTON_DOWN, pixel, FRAME_BUTTON_RIGHT);
    post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_LEFT);
    StepAndCheck(3000, "looks round");
    post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_RIGHT);
    EXPECT_TRUE(IsDamaged(foe));
}

TEST_F(MovementTest, MouseStillTurnsCameraAfterPortal) {
    constexpr Coord2i GROUND = {512, 300};
    SendMouse(OS_INPUT_MOUSE_MOVE, GROUND);
    SendMouse(OS_INPUT_BUTTON_DOWN, GROUND, FRAME_BUTTON_RIGHT);
    TravelTo(m_player, WILDS);
    const f32 previousPosition = GetCameraYaw();
    for (u32 i = 0; i < 10; ++i) SendMouse(OS_INPUT_MOUSE_MOVE, {20, 0});
    EXPECT_GT(std::fabs(std::remainder(GetCameraYaw() - previousPosition, 2 * std::numbers::pi_v<f32>)),
              0.1f);
    SendMouse(OS_INPUT_BUTTON_UP, GROUND, FRAME_BUTTON_RIGHT);
}

// Props have their own path planes. When the character steps off one, its client is slightly ahead of the server.
TEST_F(MovementTest, ClientAndServerLeavePropPlane) {
    constexpr MapPos ON_GATEWAY = {0, TOWN_WALL_Y, 1}, NEXT_TO_GATEWAY = {0, TOWN_WALL_Y - 60, 0};
    constexpr Coord2f DIRECTION = {0, -768};
    RunOnServer([&](GameInstance & instance, GameAgent & ownAgent) {
        GameTeleport(instance, ownAgent, ON_GATEWAY);
        GameWalkBy(instance, ownAgent, NEXT_TO_GATEWAY, DIRECTION, 1, 1);
    });
    m_player.Wait(1000);
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) {
        GameHalt(instance, ownAgent);
        EXPECT_EQ(GameGetMapPos(instance, ownAgent).plane, 0u);
    });
    m_player.Wait(2000);
    RunOnServer([](GameInstance & instance,
                   GameAgent & ownAgent) {  // forces the wrong plane, from which the character must recover
        const Coord2f at = GameGetPosition(instance, ownAgent);
        GameTeleport(instance, ownAgent, {at.x, at.y, 1});
    });
    m_player.Wait(2000);
    KeyDown('W');
    EXPECT_GT(StepAndCheck(1500, "goes on"), 100);
    KeyUp('W');

    // The character walks through the gateway by a click, and a key interrupts it after the gateway.
    RunOnServer(
        [&](GameInstance & instance, GameAgent & ownAgent) { GameTeleport(instance, ownAgent, ON_GATEWAY); });
    m_player.Wait(500);
    CharCliGoToPoint({0, TOWN_WALL_Y - 700, 0});
    m_player.WaitUntil([&] { return AgentGetPoint(GetOwnId()).y < NEXT_TO_GATEWAY.y - 40; });
    KeyDown('W');
    m_player.Wait(100);
    KeyUp('W');
    m_player.Wait(3000);
    RunOnServer([](GameInstance & instance, GameAgent & ownAgent) {
        EXPECT_EQ(GameGetMapPos(instance, ownAgent).plane, 0u);
    });
    EXPECT_EQ(AgentGetPoint(GetOwnId()).plane, 0u) << "on the client";
}

TEST_F(MovementTest, ContinuesDuringConnectionStalls) {
    m_tolerance = 400;  // after a stall, other characters catch up slowly on a busy machine
    TravelTo(m_player, WILDS);
    for (const u32 silenceMs : {1000, 2000, 3000}) {
        SCOPED_TRACE(silenceMs);
        const auto beginSilence = [&] {
            m_isDisconnected = true;
            m_player.Servers().Run([&] { m_player.Servers().BlockGameTraffic(silenceMs); });
        };
        const auto endSilence = [&] {
            StepAndCheck(3000, "after");
            m_isDisconnected = false;
            CheckAtRest("rests");
        };
        KeyDown('W');
        StepAndCheck(600, "runs");
        beginSilence();
        StepAndCheck(200, "runs on");
        KeyUp('W');
        StepAndCheck(silenceMs - 200, "stands in the silence");
        endSilence();
        beginSilence();
        KeyDown('W');
        StepAndCheck(500, "runs in the silence");
        KeyUp('W');
        StepAndCheck(silenceMs - 500, "stands in the silence");
        endSilence();
    }
}
