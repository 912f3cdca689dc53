// gameworld.h - what stands and moves in an instance: people, beasts, things that can be used, things to pick up.
//
// A topic puts in what it brings when an instance begins, and claims what players do with it:
//
//     GameAgent & keeper = GameAdd(instance, GamePerson(CLASS_TOWNSMAN, u"Dorrin Vail", {120, 80}));
//     keeper.onTalk = [](GamePlayer & player, GameAgent & self) { player.Send(StorageOpen{...}); };
//
// Whoever attacks, talks, picks up or uses walks there first. The rules are few: a blow each interval does the harm of the
// weapon; who is struck strikes back; beasts attack who comes near, and give up who flees far: then the fight is over for
// everybody. They return after a while, and players rise. What skills do, gameskills.h tells.
//
// Time is the instance's own, in milliseconds; it goes by in ticks.
#pragma once
#include "engine/agent/agmsg.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/peergame.h"
#include <algorithm>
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
        SKILL,
    };
    struct Deed {
        Kind kind = NONE;
        u32 target = 0;
    };
    Kind kind = NONE;
    u32 target = 0;
    u32 slot = 0;            // of the skill
    Deed next;               // what he goes on with when it is used
    bool hasLooked = false;  // at whom he follows, since he has come there: then he looks where he likes
};

struct GameArms {           // what he fights with
    u32 low = 3, high = 6;  // points of harm that a blow does
    f32 times = 1;          // so many times as much, by what he has learned and what it is made of
    u32 intervalMs = 1330;
    f32 range = 100;  // nobody stands closer to a stranger than 84
    u32 missile = 0;  // an effect, which flies; 0: he strikes
    u32 weapon = 0;   // SkillWeapon; 0: whatever a skill needs
};
enum GameLasting : u32 {  // what skills do to somebody for a time (gameskills.h)
    LASTS_ARMOUR,
    LASTS_GAIN,  // these two: health a second
    LASTS_LOSS,
    LASTS_SPELLS_HEAL,  // each of his own, him
    LASTS_EMBERS,       // these two: so much more harm by each of his blows; the first ones burn
    LASTS_SHARP,
    LASTS_BRAND,  // so much more harm by each blow at him
    LASTS_BLOCK,  // percent of the blows at him miss
    LASTS_BLIND,  // these six: at all. His own blows miss
    LASTS_SLOW,
    LASTS_FAST,
    LASTS_DULL,   // he casts and strikes slowly
    LASTS_FIRM,   // nothing throws him down
    LASTS_GLASS,  // the next blow misses him
    GAME_LASTINGS,
};
struct GameBar;  // gameskills.h
struct GameCast {
    u32 skill = 0;  // 0: he casts none
    u32 slot = 0;
    u32 target = 0;
    u32 endMs = 0;
};

constexpr u32 GAME_LEVEL_OF_SEER = 0;  // who waits to go along is as good as whoever looks at him
struct GameAgent {
    using Proc = std::function<void(GamePlayer & player, GameAgent & self)>;

    u32 id = 0;
    u32 def = GAME_CHAR;
    u32 ownerData = 0;  // as CharTellClass says; of a thing, its number
    u32 team = GAME_TEAM_TOWN;
    GamePlayer * player = nullptr;
    std::u16string name;     // empty: its class's
    std::u16string calling;  // is seen behind it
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
    std::u16string laidBy;                              // of a thing: the character who has put it down,
    std::function<void(GameCharacter & him)> giveBack;  // so that he has it when he comes somewhere

    // How he fares (gamefight.cpp).
    GameOrder order;
    std::pair<u32, u32> talked;  // to whom last, and when
    f32 health = 1;              // parts
    f32 energy = 1;
    f32 healthRate = 0;  // a second, as it was told
    u32 maxHealth = 100;
    u32 maxEnergy = 20;
    u32 level = 1;
    u32 status = 0;
    u32 armour = 0;
    GameArms arms;
    u32 lasting[GAME_LASTINGS] = {};
    u32 strain = 0;    // points of his energy that are lost for a while
    f32 strength = 1;  // all harm that he does is so many times as great
    u32 nextBlow = 0;
    u32 drawnMs = 0;     // until then he draws his bow, or whatever shoots
    u32 foughtMs = 0;    // last
    u32 provokedBy = 0;  // last, but for whom he fights
    u32 arrivedMs = 0;   // these two of a player: when he came here, at his home,
    u32 actedMs = 0;     // and when he last gave an order
    u32 dancedMs = 0;    // when he began to, which any other order of his own ends; 0: never
    u32 fallenMs = 0;    // until then he lies on the ground
    u32 combo = 0;       // how far somebody's series of blows at him is: 1 to 3
    bool isHeldUp = false;
    bool passes = false;       // he does not fight, and nobody holds him up
    bool isGoingHome = false;  // and minds nobody
    bool returns = true;       // a beast that has fallen, after a while
    bool hasHope = false;      // when he fell, somebody could raise him: he was told so
    f32 forgivenHealth = 0;    // these two: points that he lacked when he lost more of them than he had
    f32 forgivenEnergy = 0;

    // His skills (gamecast.cpp).
    std::shared_ptr<GameBar> bar;   // null: he has none
    GamePlayer * master = nullptr;  // who sees the bar: the player himself, or whose hero he is
    GameCast cast;
    u32 nextSkill = 0;  // that he uses by himself: not before

    bool IsDead() const;
    bool Dances() const { return dancedMs && dancedMs >= std::max(actedMs, fallenMs); }
    bool Lies(u32 now) const { return fallenMs && static_cast<i32>(now - fallenMs) < 0; }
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
    u32 lastShot = 0;
    std::map<u32, GameAgent> agents;
    std::multimap<u32, std::function<void()>> timers;
    std::minstd_rand random;  // the same each time
};
GameWorld & GameGetWorld(GameInstance & instance);
u32 GameRandom(GameInstance & instance, u32 below);
// What the procedure names may be gone then.
void GameAfter(GameInstance & instance, u32 ms, std::function<void()> proc);

// --- agents; references hold until the agent is removed

GameAgent & GameAdd(GameInstance & instance, GameAgent agent);
u32 GameFlagsOf(const GameAgent & agent);  // AgentAdd::flags
bool GameIsCrowded(GamePlayer & player);   // he is told that nothing more is added here at his wish
void GameRemove(GameInstance & instance, u32 id);
GameAgent * GameFindAgent(GameInstance & instance, u32 id);        // null: gone
GameAgent * GameAgentOf(GamePlayer & player);                      // null: he is not there yet
void GameTellAgent(GamePlayer & player, const GameAgent & agent);  // to who comes later
void GameTellFocus(GamePlayer & player, u32 agent);                // his own, or whom he watches

// A fact about somebody: `Tell` tells it to one who sees him. It is called here for all of them when it changes, and by its
// topic's onAgent for who comes later.
using GameFact = void (*)(GamePlayer & seer, const GameAgent & agent);
void GameTellFact(GamePlayer & player, GameFact tell);  // about a player
void GameTellFact(GameInstance & instance, const GameAgent & agent, GameFact tell);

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
Coord2f GameWhereSoon(GameInstance & instance, const GameAgent & agent, f32 seconds);  // if he goes on
f32 GameGround(GameInstance & instance, const Coord2f & point);                        // its z
// No wall is nearer than his body, and nobody else of his kind stands there, or will in a moment. It does not count whom he
// deals with, nor, for a player, who makes room for him. who: none: somebody new.
bool GameIsFree(GameInstance & instance, const MapPos & point, const GameAgent & who = {});
MapPos GameFindRoom(GameInstance & instance, const MapPos & point,
                    const GameAgent & who = {});  // there, or beside it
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

// kind: a CharUpdateKind.
void GameUpdate(GameInstance & instance, u32 kind, u32 agent, u32 other = 0, u32 value = 0);
void GameUpdateFloat(GameInstance & instance, u32 kind, u32 agent, u32 other, f32 value);

// He can be fought: he is alive, and not on his way home.
bool GameIsFoe(const GameAgent & agent, const GameAgent & other);
bool GameIsPlayed(const GameAgent & agent);  // by somebody: he decides
bool GameIsFighting(GamePlayer & player);    // or has, a moment ago
// He, or whom he goes along with, has not taken a step since he came: he may still see the picture of his way here.
bool GameIsArriving(GameInstance & instance, const GameAgent & agent);
f32 GameWayTo(GameInstance & instance, const GameAgent & agent, const GameAgent & other);
template <class Wanted>
GameAgent * GameNearest(GameInstance & instance, const GameAgent & agent, f32 reach, Wanted isWanted) {
    GameAgent * nearest = nullptr;
    for (auto & [id, other] : GameGetWorld(instance).agents) {
        if (id == agent.id || !isWanted(other)) continue;
        const f32 way = GameWayTo(instance, agent, other);
        if (way < reach) nearest = &other, reach = way;
    }
    return nearest;
}

u32 GameHealthAt(u32 level);
void GameSetMost(GameInstance & instance, GameAgent & agent, u32 health, u32 energy);  // in points
void GameSetStatus(GameInstance & instance, GameAgent & agent, u32 status);            // CharStatus

// Harm takes a part of his health, and he may die of it; negative heals. source: who causes it, by which skill; or 0.
void GameHurt(GameInstance & instance, GameAgent & agent, f32 part, u32 source = 0, u32 skill = 0);
// It lands. arms: with which it was begun, for he may bear others by now. more: points. False: it missed, or he is dead.
bool GameBlow(GameInstance & instance, GameAgent & agent, GameAgent & target, const GameArms & arms,
              u32 more = 0, u32 skill = 0);
void GameMiss(GameInstance & instance, const GameAgent & agent, const GameAgent & target);  // it is told
// Somebody has done something against him: they fight now.
void GameProvoke(GameInstance & instance, GameAgent & agent, GameAgent & by);
// It leaves his hand after so many milliseconds, and `lands` does what comes of it, if both are still there.
using GameLanding = std::function<void(GameAgent & agent, GameAgent & target)>;
void GameShoot(GameInstance & instance, const GameAgent & agent, const GameAgent & target, u32 missile,
               u32 ms, GameLanding lands);
void GameThrowDown(GameInstance & instance, GameAgent & agent);  // he gets up again
void GameKill(GameInstance & instance, GameAgent & agent);
void GameRise(GameInstance & instance, GameAgent & agent);

// Players who were near, and have done something of late: what falls is theirs to be rewarded for.
std::vector<GamePlayer *> GameWhoTookPart(GameInstance & instance, const GameAgent & fallen);

void GameLifeTick(GameInstance & instance, u32 ms);  // wounds close, or burn
void GameOrderTick(GameInstance & instance);
