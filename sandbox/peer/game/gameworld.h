// gameworld.h - the agents of an instance: characters, monsters, gadgets and items on the ground.
//
// A topic adds its agents when an instance begins, and sets callbacks for what players do with them:
//
//     GameAgent & keeper = GameAddAgent(instance, GameMakeNpc(CLASS_TOWNSMAN, u"Dorrin Vail", {120, 80}));
//     keeper.onTalk = [](GamePlayer & player, GameAgent & self) { player.Send(StorageOpen{...}); };
//
// An agent first walks into range of what it attacks, talks to, picks up or uses. Fights: combat/gamefight.h.
//
// Times are milliseconds of the instance's own clock, which advances in ticks.
#pragma once
#include "base/rtl/time.h"
#include "engine/agent/agmsg.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/peergame.h"
#include <algorithm>
#include <random>

enum GameAgentType : u32 {  // AgentAddMsg::def
    GAME_AGENT_CHARACTER = 1,
    GAME_AGENT_GADGET = 2,
    GAME_AGENT_ITEM = 4,
};
enum GameTeam : u32 {
    GAME_TEAM_PLAYERS = 1,
    GAME_TEAM_MONSTERS = 2,
    GAME_TEAM_NEUTRAL = 0x6E6F6E63,  // neutral: neither attacks nor can be attacked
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
    Kind kind = NONE;
    u32 targetId = 0;
    u32 slot = 0;                 // on the skill bar, for SKILL
    bool hasFacedTarget = false;  // FOLLOW turns to the target only once, on arrival
    // Carried out after this order: skills, then at most one order of another kind. They belong to this order, so
    // assigning another one to GameAgent::order cancels them, too.
    std::vector<GameOrder> next = {};
};

struct GameWeapon {
    u32 minDamage = 3, maxDamage = 6;
    f32 damageFactor = 1;  // from attributes and item modifiers
    u32 intervalMs = 1330;
    f32 range = 100;     // at least 84: agents of different teams keep that distance
    u32 projectile = 0;  // GameEffect; 0 for melee weapons
    u32 type = 0;        // SkillWeapon; 0: unarmed, and only monsters can use attack skills
};
enum GameBuffKind : u32 {
    BUFF_ARMOUR,
    BUFF_HEAL_OVER_TIME,    // points per second
    BUFF_DAMAGE_OVER_TIME,  // points per second
    BUFF_SPELLS_HEAL,       // points that each spell heals its caster
    BUFF_FIRE_DAMAGE,       // extra damage per hit, with a flame effect
    BUFF_BONUS_DAMAGE,      // extra damage per hit
    BUFF_VULNERABLE,        // extra damage per hit taken
    BUFF_BLOCK,             // percent of attacks blocked
    // The others are on or off.
    BUFF_BLIND,  // all attacks miss
    BUFF_SLOW,
    BUFF_FAST,
    BUFF_SLOW_ACTIONS,  // attacks and skills take twice as long
    BUFF_NO_KNOCK_DOWN,
    BUFF_DODGE_NEXT,  // the next attack misses, and ends the buff
    GAME_BUFF_KINDS,
    BUFF_NONE = GAME_BUFF_KINDS,
};
struct GameSkillBar;     // gameskills.h
struct GameTownsperson;  // gametownspeople.h
struct GameCast {
    u32 skill = 0;  // 0: not casting
    u32 slot = 0;
    u32 targetId = 0;
    u32 endMs = 0;
};

constexpr f32 GAME_PERSON_RADIUS = 22.5f;
constexpr u32 GAME_LEVEL_OF_VIEWER = 0;  // henchmen in towns show each player that player's own level
struct GameAgent {
    using Proc = std::function<void(GamePlayer & player, GameAgent & self)>;

    u32 id = 0;
    u32 type = GAME_AGENT_CHARACTER;
    u32 ownerData = 0;  // CHAR_OF_... plus a number; the kind of a gadget; the id of an item
    u32 team = GAME_TEAM_NEUTRAL;
    GamePlayer * player = nullptr;
    std::u16string name;                            // empty: the name of its class
    std::u16string jobTitle;                        // shown in brackets after the name, such as [Merchant]
    const GameTownsperson * townsperson = nullptr;  // null: no conversation and no service
    Proc onTalk, onPickUp, onUse;  // onTalk: when the player and the NPC have no quest to talk about
    Proc onBeforeSend;  // called before the agent is sent to a player: sends what that client needs first

    // Movement (gamewalk.cpp). For the current position call GameGetPosition.
    Coord2f initialPosition = {};  // where it was added
    std::deque<MapPos> waypoints;  // the first is the current destination
    f32 maxSpeed = 235;
    f32 moveSpeed = 1;  // fraction of maxSpeed
    u32 facingCode = 1;
    f32 radius = 14;                      // of collisions while walking
    f32 bodyRadius = GAME_PERSON_RADIUS;  // of the space that it needs where it stands
    Coord2f spawnPoint = {};
    bool canWander = false;
    std::u16string droppedBy;                                  // character who dropped this item
    std::function<void(GameCharacter & owner)> returnToOwner;  // called when that character has left the map

    // Combat (gamefight.cpp).
    GameOrder order;
    std::pair<u32, u32> lastInteraction;  // the last agent that this one talked to or used, and when (ms)
    f32 health = 1;                       // fraction of maxHealth
    f32 energy = 1;                       // fraction of maxEnergy
    f32 healthRate = 0;                   // fraction per second, as last sent to clients
    u32 maxHealth = 100;
    u32 maxEnergy = 20;
    u32 level = 1;
    u32 status = 0;  // CharStatus
    u32 armour = 0;
    GameWeapon weapon;
    u32 buffs[GAME_BUFF_KINDS] = {};  // sum of all active buffs of each kind
    u32 maxEnergyPenalty = 0;         // points by which skills have lowered maxEnergy for a while
    f32 damageFactor = 1;
    u32 nextAttackMs = 0;
    // AI in melee: a position on the way to the target, and when the agent was there (ms).
    std::pair<Coord2f, u32> lastProgress;
    u32 shotReleaseMs = 0;  // the current shot leaves the bow then
    u32 lastCombatMs = 0;
    u32 lastProvokerId = 0;  // last attacker other than the order's target
    u32 arrivedMs = 0;       // players only: when they entered the instance
    u32 lastOrderMs = 0;     // players only: when they last gave an order
    u32 danceStartMs = 0;    // 0: never danced
    u32 bundleItemId = 0;    // players only: what they carry instead of their weapons; 0: nothing
    u32 downUntilMs = 0;     // end of a knock-down, or of the minimum time before respawning
    u32 comboStep = 0;       // last step of a skill combo that hit this agent, 1 to 3
    bool isBlocked = false;
    bool isFollower = false;          // a companion, pet or minion of a player
    bool canPassThrough = false;      // no collision with others while it does not fight
    bool isReturningToSpawn = false;  // back to its spawn point; immune until it arrives
    bool canRespawn = true;           // monsters only
    bool canBeResurrected = false;    // an ally could resurrect this player at the time of death
    f32 deferredHealthLoss = 0;  // points below 1 that a lower maximum would have taken; see ChangeMaxStat
    f32 deferredEnergyLoss = 0;

    // Skills (gamecast.cpp).
    std::shared_ptr<GameSkillBar> skillBar;  // null if it has no skills
    GamePlayer * controller = nullptr;       // receives the state of the bar: the player, or the hero's owner
    GameCast cast;
    u32 nextAiSkillMs = 0;  // earliest time of the next skill that the AI uses

    bool IsDead() const;
    bool IsDancing() const { return danceStartMs && danceStartMs >= std::max(lastOrderMs, downUntilMs); }
    bool IsKnockedDown(u32 nowMs) const { return downUntilMs && TimeIsBefore(nowMs, downUntilMs); }
};

struct GameWorld {
    static constexpr Topic TOPIC = TOPIC_CHCLI;

    GameWorld() = default;
    ~GameWorld();
    void Load(u32 mapId);
    GameWorld(const GameWorld &) = delete;

    PropContext * context = nullptr;  // the map's paths, and the same agents as in the clients (engine/agent)
    MapRecord * map = nullptr;
    u32 nowMs = 1000;
    u32 stalledMs = 0;  // remaining time of a simulated server stall
    u32 lastAgentId = 0;
    u32 lastProjectileId = 0;
    std::map<u32, GameAgent> agents;
    std::multimap<u32, std::function<void()>> timers;
    std::minstd_rand random;  // default seed: the same sequence in every instance
};
GameWorld & GameGetWorld(GameInstance & instance);
u32 GameRandomBelow(GameInstance & instance, u32 limit);
// Agents may have been removed when `proc` runs: capture their ids, not references.
void GameRunAfter(GameInstance & instance, u32 delayMs, std::function<void()> proc);

// --- agents; references are valid until the agent is removed

GameAgent & GameAddAgent(GameInstance & instance, GameAgent agent);
u32 GameGetAgentFlags(const GameAgent & agent);  // AgentAddMsg::flags
// Returns whether the instance has too many agents to add another. Notifies the player then.
bool GameRefuseIfCrowded(GamePlayer & player);
void GameRemoveAgent(GameInstance & instance, u32 id);
GameAgent * GameFindAgent(GameInstance & instance, u32 id);        // null if it was removed
GameAgent * GameFindPlayerAgent(GamePlayer & player);              // null while the player is loading the map
void GameSendAgent(GamePlayer & player, const GameAgent & agent);  // sends its complete state
void GameSendFocus(GamePlayer & player, u32 agentId);              // sets the agent that the camera follows

// Sends one property of an agent to one player. GameBroadcastProperty calls it for all players when the property changes;
// its topic's onAgentSent calls it for those who arrive later.
using GamePropertyProc = void (*)(GamePlayer & viewer, const GameAgent & agent);
void GameBroadcastProperty(GamePlayer & player,
                           GamePropertyProc sendProperty);  // about the player's own agent
void GameBroadcastProperty(GameInstance & instance, const GameAgent & agent, GamePropertyProc sendProperty);

// Applies an agent message to the server's world, then sends it to all players.
template <class Record>
void GameApplyAndBroadcast(GameInstance & instance, const Record & record) {
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentApply(record);
    }
    instance.Broadcast(record);
}

// --- movement

bool GameIsWalking(GameInstance & instance, const GameAgent & agent);
Coord2f GameGetPosition(GameInstance & instance, const GameAgent & agent);
MapPos GameGetMapPos(GameInstance & instance, const GameAgent & agent);
Coord2f GamePredictPosition(GameInstance & instance, const GameAgent & agent, f32 secondsAhead);
f32 GameGetGroundZ(GameInstance & instance, const Coord2f & point);  // negative is up
// False near walls, and where another agent stands or is heading. Ignores a target that walks and, for players, any
// target and NPCs, which step aside. Without an agent: for a new person.
bool GameIsPositionFree(GameInstance & instance, const MapPos & position, const GameAgent & agent = {});
// The nearest free position around `center`, or `center` itself if there is none.
enum GameFreePositions {
    GAME_ALL_FREE_POSITIONS,
    GAME_NOT_BEHIND_WALLS,  // seen from the centre
};
MapPos GameFindFreePosition(GameInstance & instance, const MapPos & center, const GameAgent & agent = {},
                            GameFreePositions candidates = GAME_ALL_FREE_POSITIONS);
// For people who walk around. False in water, at the places of other townspeople, and close to players.
bool GameCanWandererStandAt(GameInstance & instance, const Coord2f & point);
void GameWalkTo(GameInstance & instance, GameAgent & agent, const MapPos & destination, f32 moveSpeed = 1,
                u32 facingCode = 1);
// Walks by `delta`, sliding along walls.
void GameWalkBy(GameInstance & instance, GameAgent & agent, const MapPos & start, const Coord2f & delta,
                f32 moveSpeed, u32 facingCode);
void GameHalt(GameInstance & instance, GameAgent & agent);
void GameTurnToward(GameInstance & instance, GameAgent & agent, const Coord2f & point);
void GameTeleport(GameInstance & instance, GameAgent & agent, const MapPos & point);
void GameWalkTick(GameInstance & instance);

// --- states of agents

constexpr u32 GAME_NO_OTHER = 0;  // no second agent is involved

// Sends a change of an agent to all players. kind: CharUpdateKind.
void GameSendUpdate(GameInstance & instance, u32 kind, u32 agentId, u32 otherId = 0, u32 value = 0);
void GameSendUpdateFloat(GameInstance & instance, u32 kind, u32 agentId, u32 otherId, f32 value);

bool GameIsFoe(const GameAgent & agent, const GameAgent & other);  // `other` can be attacked by `agent`
bool GameIsRealPlayer(const GameAgent & agent);                    // neither a monster or NPC, nor a bot
bool GameIsMonster(const GameAgent & agent);                       // excludes the second team of a match
f32 GameGetDistance(GameInstance & instance, const GameAgent & agent, const GameAgent & other);
template <class Condition>
GameAgent * GameFindNearestAgent(GameInstance & instance, const GameAgent & agent, f32 maxDistance,
                                 Condition isCandidate) {
    GameAgent * nearest = nullptr;
    for (auto & [id, other] : GameGetWorld(instance).agents) {
        if (id == agent.id || !isCandidate(other)) continue;
        const f32 distance = GameGetDistance(instance, agent, other);
        if (distance < maxDistance) {
            nearest = &other;
            maxDistance = distance;
        }
    }
    return nearest;
}

void GameSetStatus(GameInstance & instance, GameAgent & agent, u32 status);  // CharStatus
