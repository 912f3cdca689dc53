// gameworld.h - what stands and moves in an instance: people, beasts, things that can be used, things to pick up.
//
// A topic puts in what it brings when an instance begins, and claims what players do with it:
//
//     GameAgent & keeper = GameAdd(instance, GamePerson(CLASS_TOWNSMAN, u"Dorrin Vail", {120, 80}));
//     keeper.onTalk = [](GamePlayer & player, GameAgent & self) { player.Send(StorageOpen{...}); };
//
// Whoever attacks, talks, picks up or uses walks there first. The rules are few: a blow each interval takes the same part
// of the health; who is struck strikes back; beasts return after a while, and players rise.
//
// Time is the instance's own, in milliseconds; it goes by in ticks.
#pragma once
#include "engine/agent/agmsg.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/peergame.h"
#include <random>

enum GameDef : u32 {  // an agent's definition
    GAME_CHAR = 1,
    GAME_GADGET = 2,
    GAME_ITEM = 4,
};
enum GameTeam : u32 {
    GAME_TEAM_PLAYERS = 1,
    GAME_TEAM_BEASTS = 2,
    GAME_TEAM_TOWN = 0x6E6F6E63,  // nobody fights with these
};

struct GameOrder {
    enum Kind : u32 {
        NONE,
        ATTACK,
        FOLLOW,
        TALK,
        PICK_UP,
        USE,
    };
    Kind kind = NONE;
    u32 target = 0;
};

struct GameAgent {
    using Proc = std::function<void(GamePlayer & player, GameAgent & self)>;

    u32 id = 0;
    u32 def = GAME_CHAR;
    u32 ownerData = 0;  // as CharTellClass says; of a thing, its number
    u32 team = GAME_TEAM_TOWN;
    GamePlayer * player = nullptr;
    std::u16string name;  // empty: its class's
    Proc onTalk, onPickUp, onUse;
    Proc onSeen;  // before a player's client hears of it: what else it must know

    // Where he comes, and how he walks (gamewalk.cpp). Where he is now, the world knows: GameWhere.
    Coord2f point = {};
    std::deque<MapPos> legs;  // still to go; the first is where he is going now
    f32 maxSpeed = 235;
    f32 moveSpeed = 1;
    u32 facing = 1;
    f32 radius = 14;
    Coord2f home = {};
    bool isStroller = false;

    // How he fares (gamefight.cpp).
    GameOrder order;
    f32 health = 1;  // parts
    f32 energy = 1;
    u32 maxHealth = 480;
    u32 maxEnergy = 30;
    u32 level = 1;
    u32 status = 0;
    f32 range = 100;  // nobody stands closer to a stranger than 84
    f32 damage = 0.12f;
    u32 intervalMs = 1330;
    u32 nextBlow = 0;
    bool isShooting = false;
    u32 skill = 0;  // in place of every fourth blow
    u32 blows = 0;

    bool IsDead() const;
};

struct GameWorld {
    static constexpr Topic TOPIC = TOPIC_CHCLI;

    GameWorld() = default;
    ~GameWorld();
    void Begin(u32 mapId);
    GameWorld(const GameWorld &) = delete;

    PropContext * context = nullptr;  // with the map's paths, and the same
                                      // agents as the clients' (engine/agent)
    MapRecord * map = nullptr;
    u32 time = 1000;
    u32 stalledMs = 0;  // it stands still so long
    u32 lastId = 0;
    std::map<u32, GameAgent> agents;
    std::multimap<u32, std::function<void()>> timers;
    std::minstd_rand random;  // the same each time
};
GameWorld & GameGetWorld(GameInstance & instance);
u32 GameRandom(GameInstance & instance, u32 below);
void GameAfter(GameInstance & instance, u32 ms,
               std::function<void()> proc);  // what it names may be gone then

// --- agents; references hold until the agent is removed

GameAgent & GameAdd(GameInstance & instance, GameAgent agent);
void GameRemove(GameInstance & instance, u32 id);
GameAgent * GameFindAgent(GameInstance & instance, u32 id);        // null: gone
GameAgent * GameAgentOf(GamePlayer & player);                      // null: he is not there yet
void GameTellAgent(GamePlayer & player, const GameAgent & agent);  // to who comes later
void GameTellFocus(GamePlayer & player, u32 agent);                // his own, or whom he watches

// What drives agents goes to the instance's own world first, and then to all who see it.
template <class Record>
void GameDrive(GameInstance & instance, const Record & record) {
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentApply(record);
    }
    instance.SendInside(record);
}

// --- walking

bool GameIsWalking(GameInstance & instance, const GameAgent & agent);
Coord2f GameWhere(GameInstance & instance, const GameAgent & agent);
f32 GameGround(GameInstance & instance, const Coord2f & point);  // its z
MapPos GamePointOf(GameInstance & instance, const GameAgent & agent);
void GameWalkTo(GameInstance & instance, GameAgent & agent, const MapPos & point, f32 moveSpeed = 1,
                u32 facing = 1);
void GameWalkAlong(GameInstance & instance, GameAgent & agent, const MapPos & from, const Coord2f & way,
                   f32 moveSpeed,
                   u32 facing);  // and along walls, as far as the way is long
void GameHalt(GameInstance & instance, GameAgent & agent);
void GameFace(GameInstance & instance, GameAgent & agent, const Coord2f & point);
void GameJump(GameInstance & instance, GameAgent & agent, const MapPos & point);  // he is there at once
void GameWalkTick(GameInstance & instance);

// --- fights

void GameUpdate(GameInstance & instance, u32 kind, u32 agent, u32 other = 0,
                u32 value = 0);  // CharUpdateKind
void GameUpdateFloat(GameInstance & instance, u32 kind, u32 agent, u32 other, f32 value);
void GameHurt(GameInstance & instance, GameAgent & agent, f32 part,
              u32 source = 0);  // he may die of it; negative heals
void GameKill(GameInstance & instance, GameAgent & agent);
void GameSetStatus(GameInstance & instance, GameAgent & agent, u32 status);  // CharStatus
void GameRise(GameInstance & instance, GameAgent & agent);
void GameFightTick(GameInstance & instance);
