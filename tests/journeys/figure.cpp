// Who plays by keys sees himself, and all who are near, where the server has them: in each picture, whatever he does, and
// however far away the server is.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constkey.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/controls/gmhud.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/town.h"
#include <cmath>
#include <map>
#include <vector>

static constexpr u32 STEP_MS = 30;
static constexpr f32 SPEED = 235;

class Figure : public testing::Test {
protected:
    Figure() {
        EnterTown(m_player);
        m_player.SetStep(STEP_MS);
    }

    static u32 Own() { return CharCliAgentGetControlled(); }
    static f32 Between(const Coord2f & a, const Coord2f & b) { return std::hypot(a.x - b.x, a.y - b.y); }

    template <class F>
    void AtServer(const F & act) {
        m_player.Servers().Run([&] {
            GamePlayer * player = m_player.Servers().Game().Find(u"Sorrel Vane");
            act(*player->instance, *GameFindPlayerAgent(*player));
        });
    }
    // The first one who is more than that away; brought there, seen from where the player looks.
    u32 Place(u32 team, const Coord2f & way) {
        u32 found = 0;
        const Coord2f look = AgentGetFacing(Own());
        AtServer([&](GameInstance & instance, const GameAgent & own) {
            const MapPos at = GameGetMapPos(instance, own);
            const Coord2f to = {at.x + look.x * way.x - look.y * way.y,
                                at.y + look.y * way.x + look.x * way.y};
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

    // So long he looks. Gives how far he has gone.
    f32 Watch(u32 ms, const char * what) {
        constexpr f32 BEAT = 0.1f, PICTURE = STEP_MS / 1000.0f, WOLF_SPEED = 250;  // nobody is faster
        const f32 lag = SPEED * (m_lag + BEAT), lagOfOthers = WOLF_SPEED * (m_lag + BEAT + PICTURE);
        const Coord2f start = AgentGetPosition(Own());
        f32 worst = 0, worstOther = 0, leap = 0, turn = 0;
        for (u32 passed = 0; passed < ms; passed += STEP_MS) {
            const Coord2f before = AgentGetPosition(Own());
            const f32 yaw = Yaw();
            m_player.StepFrame();
            leap = std::max(leap, Between(before, AgentGetPosition(Own())));
            turn = std::max(turn, std::abs(std::remainder(Yaw() - yaw, 6.2831853f)));
            std::map<u32, Coord2f> there;
            AtServer([&](GameInstance & instance, GameAgent & own) {
                constexpr f32 NEAR = 1500;
                own.health = 1;
                for (const auto & [id, agent] : GameGetWorld(instance).agents)
                    if (agent.type == GAME_AGENT_CHARACTER &&
                        Between(GameGetPosition(instance, agent), GameGetPosition(instance, own)) < NEAR)
                        there[id] = GameGetPosition(instance, agent);
            });
            for (const auto & [id, point] : there) {
                if (!AgentValidate(id)) continue;  // he has just come
                f32 & most = id == Own() ? worst : worstOther;
                most = std::max(most, Between(point, AgentGetPosition(id)));
            }
        }
        if (!m_isSilent) EXPECT_LT(worst, 2 * lag + m_close) << what;  // he may have turned round
        if (!m_isSilent) EXPECT_LT(worstOther, lagOfOthers + m_close) << what;
        EXPECT_LT(leap, 1.5f * SPEED * STEP_MS / 1000) << what;
        EXPECT_LT(turn, 0.15f) << what << ": the view";
        return Between(start, AgentGetPosition(Own()));
    }
    void Rest(const char * what) {
        Watch(2000, what);
        AtServer([&](GameInstance & instance, const GameAgent & own) {
            m_there = GameGetPosition(instance, own);
        });
        EXPECT_LT(Between(m_there, AgentGetPosition(Own())), 2) << what;
    }

    static f32 Yaw() {
        const Coord3f look = CamGetLookDir();
        return std::atan2(look.y, look.x);
    }
    void Press(u32 key) { OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, key, 0, nullptr}); }
    void Release(u32 key) { OsInputPostEvent({OS_INPUT_KEY_UP, 0, 0, key, 0, nullptr}); }
    void Tap(u32 action) {
        Press(GmGetActionKey(action));
        m_player.StepFrame();
        Release(GmGetActionKey(action));
    }
    void Mouse(u32 type, Coord2i pixel = {}, FrameButton button = FRAME_BUTTON_LEFT) {
        OsInputPostEvent({type, pixel.x, pixel.y, button, 0, nullptr});
        m_player.StepFrame();
    }
    static Coord2i PixelOf(u32 agent, bool isName = false) {  // of his head; his name stands at his feet
        constexpr i32 WIDTH = 1024, HEIGHT = 768, STEP = 6;
        for (i32 y = isName ? HEIGHT - STEP : 0; y >= 0 && y < HEIGHT; y += isName ? -STEP : STEP)
            for (i32 x = 0; x < WIDTH; x += STEP)
                if (AvPick(AvAllegianceMask(CHAR_ENEMY), {2.0f * static_cast<f32>(x) / WIDTH - 1,
                                                          1 - 2.0f * static_cast<f32>(y) / HEIGHT}) == agent)
                    return {x, y};
        ADD_FAILURE() << "he is not in the picture";
        return {};
    }
    // Only the beast that Place brings: a press on the ground may hit no other.
    void RemoveOtherBeasts() {
        AtServer([&](GameInstance & instance, GameAgent &) {
            std::vector<u32> beasts;
            for (const auto & [id, agent] : GameGetWorld(instance).agents)
                if (agent.type == GAME_AGENT_CHARACTER && agent.team == GAME_TEAM_MONSTERS && !agent.player)
                    beasts.push_back(id);
            for (usize i = 1; i < beasts.size(); ++i) GameRemoveAgent(instance, beasts[i]);
        });
    }
    // One whom the player can hurt at once, and who has not been.
    u32 PlaceFoe(const Coord2f & way) {
        const u32 foe = Place(GAME_TEAM_MONSTERS, way);
        AtServer([&](GameInstance & instance, GameAgent & own) {
            GameFindAgent(instance, foe)->health = own.energy = 1;
            for (GameSkillBar::Slot & slot : own.skillBar->slots) slot.readyMs = 0;
        });
        return foe;
    }
    bool IsHurt(u32 foe) {
        bool isHurt = false;
        AtServer([&](GameInstance & instance, GameAgent &) {
            const GameAgent * const agent = GameFindAgent(instance, foe);
            isHurt = !agent || agent->health < 1;
        });
        return isHurt;
    }

    void PlayAll();

    Player m_player;
    f32 m_lag = 0;     // seconds, until he sees what is
    f32 m_close = 30;  // nearer than that is the same place
    bool m_isSilent = false;
    Coord2f m_there = {};
};

void Figure::PlayAll() {
    Press('W');
    EXPECT_GT(Watch(1000, "walks"), 150);
    Release('W');
    Rest("stands");
    const u32 folk = Place(GAME_TEAM_NEUTRAL, {-700, 0});
    Tap(CONST_KEY_INTERACT);
    EXPECT_GT(Watch(2500, "goes to talk"), 300);
    Place(GAME_TEAM_NEUTRAL, {500, 300});
    CharCliFollow(folk);
    EXPECT_GT(Watch(2000, "follows"), 200);
    Rest("has followed");

    GoTo(m_player, WILDS);
    Place(GAME_TEAM_MONSTERS, {1500, 0});  // behind him is the gate
    Tap(CONST_KEY_INTERACT);
    EXPECT_GT(Watch(2500, "runs to attack"), 300);
    Place(GAME_TEAM_MONSTERS, {-300, 0});
    Press('W');
    Watch(800, "runs past");
    const u32 foe = Place(GAME_TEAM_MONSTERS, {300, 300});
    Tap(CONST_KEY_SKILL1);
    EXPECT_LT(Watch(2500, "casts, the key held"), 100);
    EXPECT_LT(AvGetHealth(foe).fraction, 1);
    Release('W');
    Rest("has cast");

    Press('W');
    Watch(500, "runs");
    AtServer([](GameInstance & instance, GameAgent & own) { GameKnockDown(instance, own); });
    Watch(2500, "lies");
    EXPECT_GT(Watch(1000, "runs on"), 150);
    AtServer([](GameInstance & instance, GameAgent & own) { GameHalt(instance, own); });
    Watch(600, "is halted");
    EXPECT_GT(Watch(1000, "runs on again"), 150);
    Release('W');
    Rest("rests");
}

TEST_F(Figure, IsWhereTheServerHasHim) { PlayAll(); }

TEST_F(Figure, IsWhereTheServerHasHimFromAfar) {
    m_player.Servers().Run([&] { m_player.Servers().SetGameDelay(150, 50); });
    m_lag = 0.2f;
    PlayAll();
}

// What the server does before it has heard of his last wish leads him nowhere.
TEST_F(Figure, GoesHisOwnWayWhateverIsUnderWay) {
    m_player.Servers().Run([&] { m_player.Servers().SetGameDelay(200, 0); });
    m_lag = 0.25f;
    GoTo(m_player, WILDS);
    const auto walk = [&](const char * what) {
        Press('W');
        EXPECT_GT(Watch(900, what), 150) << what;
        Release('W');
        EXPECT_LT(Watch(900, what), 60) << what << ": no key is down";
        Rest(what);
    };
    Place(GAME_TEAM_MONSTERS, {200, 1600});
    Tap(CONST_KEY_SKILL1);  // out of reach: he would be led there
    walk("has asked for a skill");
    AtServer([](GameInstance & instance, GameAgent & own) {
        const MapPos at = GameGetMapPos(instance, own);
        GameWalkTo(instance, own, {at.x + 500, at.y, at.plane});
    });
    walk("was led elsewhere");
    for (const u32 key : {'Q', 'E'}) {
        Place(GAME_TEAM_MONSTERS, {300, 0});
        Press(key);
        Watch(600, "steps aside");
        Release(key);
        m_player.StepFrame();
        Tap(CONST_KEY_INTERACT);  // he strikes from there
        EXPECT_LT(Watch(1500, "has stepped aside"), 60);
        Press('S');
        Watch(300, "steps back");
        Release('S');
        Rest("has stepped back");
    }
    AtServer([](GameInstance & instance, GameAgent & own) { GameKill(instance, own); });
    Press('W');
    Watch(900, "dies");
    Release('W');
    Rest("is dead");
}

// Whom he strikes he looks at by himself. The view stays where it is, and turns by the keys alone, from there.
TEST_F(Figure, LooksRoundInAFight) {
    constexpr f32 SIXTY_DEGREES = 1.0472f;
    GoTo(m_player, WILDS);
    m_close = 60;
    const u32 foe = Place(GAME_TEAM_MONSTERS, {-80, 0});
    const auto heal = [&] {
        AtServer([&](GameInstance & instance, GameAgent &) { GameFindAgent(instance, foe)->health = 1; });
    };
    const auto turned = [](f32 from) { return std::remainder(Yaw() - from, 6.2831853f); };
    f32 yaw = Yaw();
    Tap(CONST_KEY_INTERACT);
    Watch(2500, "strikes behind him");
    EXPECT_LT(AvGetHealth(foe).fraction, 1);
    EXPECT_NEAR(turned(yaw), 0, 0.1f);
    for (const u32 skill : {0u, u32{CONST_KEY_SKILL1}}) {
        heal();
        yaw = Yaw();
        Press('A');
        Watch(500, "looks round");
        if (skill) Tap(skill);
        Release('A');
        Watch(600, "has looked round");
        EXPECT_NEAR(turned(yaw), SIXTY_DEGREES, 0.2f) << skill;
        heal();
        yaw = Yaw();
        Watch(3000, "fights on");
        EXPECT_LT(AvGetHealth(foe).fraction, 1) << "who looks round has not given up";
        EXPECT_NEAR(turned(yaw), 0, 0.1f) << skill;
    }
    yaw = Yaw();
    Press('A');
    Watch(4000, "spins while he strikes");
    Release('A');
    Watch(600, "has spun");

    yaw = Yaw();
    Tap(CONST_KEY_TURN_AROUND);
    for (u32 i = 0; i < 13; ++i) m_player.StepFrame();
    Place(GAME_TEAM_MONSTERS, {0, 80});
    Tap(CONST_KEY_TURN_AROUND);
    for (u32 i = 0; i < 13; ++i) m_player.StepFrame();
    Tap(CONST_KEY_INTERACT);  // the foe stands beside him
    Watch(600, "strikes aside");
    EXPECT_NEAR(std::abs(turned(yaw)), 0, 0.15f) << "twice round";
}

// What he asks for while he runs is done, whatever his fingers are still at: only a new press leads him away from it.
TEST_F(Figure, DoesWhatIsAskedOfHimWhileHeRuns) {
    constexpr Coord2i GROUND = {560, 330}, FARTHER = {600, 330};
    m_player.Servers().Run([&] {
        m_player.Servers().SetGameDelay(150, 0);
        m_player.Servers().Game().areMonstersPassive = true;
    });
    m_lag = 0.2f;
    m_close = 60;
    GoTo(m_player, WILDS);
    RemoveOtherBeasts();
    u32 foe = 0;
    const auto run = [&] {
        Press('W');
        Watch(600, "runs");
    };
    const struct {
        const char * what;
        std::function<void()> act;
        f32 ahead = 600;
    } CASES[] = {
        {"turns on",
         [&] {
             run();
             Press('D');
             Watch(420, "turns");  // faster soon
             Tap(CONST_KEY_SKILL1);
         }},
        {"lets the key go",
         [&] {
             run();
             Tap(CONST_KEY_SKILL1);
             Watch(60, "runs on");
             Release('W');
         }},
        {"looks round while he casts",
         [&] {
             run();
             Tap(CONST_KEY_SKILL1);
             Watch(400, "casts");
             Mouse(OS_INPUT_BUTTON_DOWN, GROUND, FRAME_BUTTON_RIGHT);
             Watch(100, "looks round");
             Mouse(OS_INPUT_BUTTON_UP, GROUND, FRAME_BUTTON_RIGHT);
         }},
        {"goes on steering by the pointer",
         [&] {
             Mouse(OS_INPUT_MOUSE_MOVE, GROUND);
             Mouse(OS_INPUT_BUTTON_DOWN, GROUND);
             Watch(1200, "follows the pointer");
             AvSelectSetTarget(foe);  // the press may have chosen what stands there
             Tap(CONST_KEY_SKILL1);
             Watch(90, "goes on");
             Mouse(OS_INPUT_MOUSE_MOVE, FARTHER);
         }},
        {"clicks on a foe",
         [&] {
             run();
             const Coord2i pixel = PixelOf(foe);
             Mouse(OS_INPUT_MOUSE_MOVE, pixel);
             Mouse(OS_INPUT_BUTTON_DOWN, pixel);
             Mouse(OS_INPUT_BUTTON_UP, pixel);
         },
         1400},  // out of reach
    };
    for (const auto & each : CASES) {
        Press('W');
        Watch(200, "looks where the player does");
        Release('W');
        foe = PlaceFoe({each.ahead, 100});
        each.act();
        for (u32 second = 0; second < 4 || (second < 10 && !IsHurt(foe)); ++second) Watch(1000, each.what);
        EXPECT_TRUE(IsHurt(foe)) << each.what;
        Release('W');
        Release('D');
        Mouse(OS_INPUT_BUTTON_UP, FARTHER);
        Rest(each.what);
    }
}

// Both buttons run, whichever comes first and whatever lies below; a click that the next press overlaps is still a click.
TEST_F(Figure, RunsByBothButtons) {
    constexpr Coord2i GROUND = {560, 330};
    GoTo(m_player, WILDS);
    m_player.Servers().Run([&] { m_player.Servers().Game().areMonstersPassive = true; });
    RemoveOtherBeasts();
    const auto post = [&](u32 type, const Coord2i & pixel, FrameButton button) {
        Mouse(type, pixel, button);
    };
    for (const bool isLeftFirst : {true, false})
        for (const bool isOnFoe : {true, false}) {
            SCOPED_TRACE(testing::Message() << isLeftFirst << isOnFoe);
            const u32 foe = PlaceFoe({150, 100});
            const Coord2i pixel = isOnFoe ? PixelOf(foe, isLeftFirst) : GROUND;
            const FrameButton first = isLeftFirst ? FRAME_BUTTON_LEFT : FRAME_BUTTON_RIGHT,
                              second = isLeftFirst ? FRAME_BUTTON_RIGHT : FRAME_BUTTON_LEFT;
            post(OS_INPUT_MOUSE_MOVE, pixel, first);
            post(OS_INPUT_BUTTON_DOWN, pixel, first);
            Watch(150, "one button");
            post(OS_INPUT_BUTTON_DOWN, pixel, second);
            EXPECT_GT(Watch(1500, "both"), 250);
            post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_RIGHT);
            EXPECT_LT(Watch(200, "the left one is a moment late"), 30);
            post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_LEFT);
            Rest("neither");
        }
    const u32 foe = PlaceFoe({150, 100});
    const Coord2i pixel = PixelOf(foe);
    post(OS_INPUT_MOUSE_MOVE, pixel, FRAME_BUTTON_LEFT);
    post(OS_INPUT_BUTTON_DOWN, pixel, FRAME_BUTTON_LEFT);
    Watch(120, "clicks");
    post(OS_INPUT_BUTTON_DOWN, pixel, FRAME_BUTTON_RIGHT);
    post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_LEFT);
    Watch(3000, "looks round");
    post(OS_INPUT_BUTTON_UP, pixel, FRAME_BUTTON_RIGHT);
    EXPECT_TRUE(IsHurt(foe));
}

TEST_F(Figure, SteersOnBehindAGate) {
    constexpr Coord2i GROUND = {512, 300};
    Mouse(OS_INPUT_MOUSE_MOVE, GROUND);
    Mouse(OS_INPUT_BUTTON_DOWN, GROUND, FRAME_BUTTON_RIGHT);
    GoTo(m_player, WILDS);
    const f32 before = Yaw();
    for (u32 i = 0; i < 10; ++i) Mouse(OS_INPUT_MOUSE_MOVE, {20, 0});
    EXPECT_GT(std::fabs(std::remainder(Yaw() - before, 2 * std::numbers::pi_v<f32>)), 0.1f);
    Mouse(OS_INPUT_BUTTON_UP, GROUND, FRAME_BUTTON_RIGHT);
}

// Things have floors of their own. Who steps off one is a little farther at his client than at the server.
TEST_F(Figure, LeavesTheGatewaysFloorBehind) {
    constexpr MapPos GATEWAY = {0, TOWN_WALL_Y, 1}, BEFORE_IT = {0, TOWN_WALL_Y - 60, 0};
    constexpr Coord2f WAY = {0, -768};
    AtServer([&](GameInstance & instance, GameAgent & own) {
        GameTeleport(instance, own, GATEWAY);
        GameWalkBy(instance, own, BEFORE_IT, WAY, 1, 1);
    });
    m_player.Wait(1000);
    AtServer([](GameInstance & instance, GameAgent & own) {
        GameHalt(instance, own);
        EXPECT_EQ(GameGetMapPos(instance, own).plane, 0u);
    });
    m_player.Wait(2000);
    AtServer([](GameInstance & instance, GameAgent & own) {  // whatever has led him there
        const Coord2f at = GameGetPosition(instance, own);
        GameTeleport(instance, own, {at.x, at.y, 1});
    });
    m_player.Wait(2000);
    Press('W');
    EXPECT_GT(Watch(1500, "goes on"), 100);
    Release('W');

    // By a click through it, which a key ends behind it.
    AtServer([&](GameInstance & instance, GameAgent & own) { GameTeleport(instance, own, GATEWAY); });
    m_player.Wait(500);
    CharCliGoToPoint({0, TOWN_WALL_Y - 700, 0});
    m_player.Until([&] { return AgentGetPoint(Own()).y < BEFORE_IT.y - 40; });
    Press('W');
    m_player.Wait(100);
    Release('W');
    m_player.Wait(3000);
    AtServer(
        [](GameInstance & instance, GameAgent & own) { EXPECT_EQ(GameGetMapPos(instance, own).plane, 0u); });
    EXPECT_EQ(AgentGetPoint(Own()).plane, 0u) << "at his client, too";
}

TEST_F(Figure, StaysInSilences) {
    m_close = 400;  // whoever has walked on meanwhile is caught up with: on a busy machine that takes a while
    GoTo(m_player, WILDS);
    for (const u32 silence : {1000, 2000, 3000}) {
        SCOPED_TRACE(silence);
        const auto begin = [&] {
            m_isSilent = true;
            m_player.Servers().Run([&] { m_player.Servers().BlockGameTraffic(silence); });
        };
        const auto end = [&] {
            Watch(3000, "after");
            m_isSilent = false;
            Rest("rests");
        };
        Press('W');
        Watch(600, "runs");
        begin();
        Watch(200, "runs on");
        Release('W');
        Watch(silence - 200, "stands in the silence");
        end();
        begin();
        Press('W');
        Watch(500, "runs in the silence");
        Release('W');
        Watch(silence - 500, "stands in the silence");
        end();
    }
}
