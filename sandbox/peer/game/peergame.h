// peergame.h - the game server: map instances and their players. Topics implement everything that happens there.
//
// There is one instance for each map and district with players. A topic handles the messages of its players, in a
// file of its own. chat/gamechat.cpp is an example:
//
//     static void OnSay(GamePlayer & player, const ChatSay & request) { ... player.Send(ChatPlayerMsg{...}); }
//     static const GameHandler HANDLERS[] = {GameHandles<OnSay>()};
//     static const GameCommand COMMANDS[] = {{"roll", "throws a die", OnRoll}};
//     const PeerTopic PEER_COMM = {.handlers = HANDLERS, .commands = COMMANDS};
//
// A player who enters receives messages in a fixed order: about the instance (onEnter); when the client has loaded
// the map, what the game view needs (onMapLoaded); the agents (onSendAgents); and what windows only learn from events
// (onWorldSent).
//
// All of this runs on the listener's thread, in a property context of its own.
#pragma once
#include "base/rtl/prop.h"
#include "engine/text/text.h"
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"
#include "sandbox/peer/peerhandler.h"
#include <cstdlib>
#include <functional>
#include <list>
#include <memory>
#include <span>
#include <string>
#include <typeinfo>

class Peer;  // sandbox/peer/server: accounts, tickets, simulated faults
struct PeerAccount;
struct GameAgent;
struct GamePlayer;
struct GameInstance;
struct LoginSession;
enum ChatChannel : u32;

using LoginHandler = PeerHandler<LoginSession>;
using GameHandler = PeerHandler<GamePlayer>;
template <auto HANDLER>  // void OnMessage(GamePlayer & player, const Record & message)
GameHandler GameHandles() {
    return PeerHandles<HANDLER>();
}

struct GameCommand {  // entered in the chat: "/name arguments"
    const char * name;
    const char * help;
    void (*call)(GamePlayer & player, const std::string & arguments);
    u32 maxNumber = 0;  // replaces "%u" in the help
};

struct PeerTopic {
    std::span<const GameHandler> handlers;
    std::span<const GameCommand> commands;
    // For topics that use the login connection (server/peerlogin.h).
    std::span<const LoginHandler> loginHandlers;
    void (*onInstanceCreated)(GameInstance & instance) = nullptr;  // a new instance: adds its NPCs
    void (*onEnter)(GamePlayer & player) = nullptr;  // called in this order, like the next three
    void (*onMapLoaded)(GamePlayer & player) = nullptr;
    void (*onSendAgents)(GamePlayer & player) = nullptr;
    void (*onWorldSent)(GamePlayer & player) = nullptr;
    // An agent is sent to the player.
    void (*onAgentSent)(GamePlayer & player, const GameAgent & agent) = nullptr;
    void (*onDeath)(GameInstance & instance, GameAgent & agent) = nullptr;
    // Writes the player's state into the character's save data.
    void (*onSave)(GamePlayer & player) = nullptr;
    void (*onLeave)(GamePlayer & player) = nullptr;
    void (*onTick)(GameInstance & instance, u32 elapsedMs) = nullptr;
};
// Topics with several files have an entry for each. The additional ones only have handlers.
extern const PeerTopic PEER_PARTYTRAVEL, PEER_PARTYINVITES, PEER_HENCHMEN, PEER_GUILDREQUESTS;
extern const PeerTopic * const PEER_TOPICS[TOPICS + 4];
#define TOPIC(NAME) extern const PeerTopic PEER_##NAME;
GAME_TOPICS(TOPIC)
#undef TOPIC

class GameStates {  // one record per topic, of a type that the topic defines; created when it is first used
public:
    template <class T>
    T & Get() {
        State & state = m_states[T::TOPIC];
        if (!state.record) state = {std::make_shared<T>(), &typeid(T)};
        ASSERT(*state.type == typeid(T));
        return *static_cast<T *>(state.record.get());
    }

private:
    struct State {
        std::shared_ptr<void> record;
        const std::type_info * type = nullptr;
    };
    State m_states[TOPICS];
};

constexpr u32 GAME_CREATION_MAP = 877;  // no real map: only the topic of character creation runs there

struct GameInstanceKey {
    u32 map = 0;
    i32 territory = 0;
    u32 district = 0;
    u32 language = 0;
    auto operator<=>(const GameInstanceKey &) const = default;
};

using GameSaveData = std::map<std::string, std::string>;  // one entry per topic, in a format of its own
inline u32 GameGetSavedNumber(const GameSaveData & saveData, const std::string & key) {  // 0 if it is missing
    const auto found = saveData.find(key);
    return found == saveData.end() ? 0 : static_cast<u32>(std::strtoul(found->second.c_str(), nullptr, 10));
}

constexpr char SAVE_KEY_HAS_PLAYED[] = "seen";  // the character has been in the game
// A character's last map, without guild halls, matches and missions. New characters have the town of their chapter.
constexpr char SAVE_KEY_HOME_MAP[] = "home";
constexpr char SAVE_KEY_LAST_TOWN[] = "town";       // where roads lead back to, without guild halls
constexpr char SAVE_KEY_IS_OBSERVER[] = "watches";  // the character observes a match
constexpr char SAVE_KEY_IS_PVP[] = "matches";       // the character was created only for PvP

struct GameCharacter {
    std::u16string name;
    NetKey key = {};
    u32 appearance = 0;
    GameInstanceKey lastInstanceKey;
    GameSaveData saveData;

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(name, key, appearance, lastInstanceKey, saveData);
    }
};

struct GamePlayer {
    u32 agentId = 0;                // 0 while the client is loading
    u32 previousMap = 0;            // 0: none
    bool hasLoadedMap = false;      // the client has received the instance, and gets updates
    bool isTravelling = false;      // to another instance
    bool wasTravelRefused = false;  // until the player leaves the portal
    bool isBot = false;             // controlled by the servers: does not keep the instance alive
    u32 arrivalPortalMap = 0;       // the map behind the portal through which the player arrived; 0: none
    GameInstance * instance = nullptr;
    PlayerId id = {};  // unique in the instance, from 1
    GameCharacter * character = nullptr;
    PeerAccount * account = nullptr;
    Peer * peer = nullptr;    // null in tests that only use the game
    bool isObserver = false;  // gives the messages 65 and 97 another meaning
    u32 team = 1;             // GameTeam
    u32 simulatedError = 0;   // a NetResult that a test requests for this message
    std::function<void(std::vector<u8>)> sendBytes;
    GameStates states;

    template <class Record>
    void Send(const Record & record) {
        const MsgDef def = MsgSent<Record>();
        sendBytes(PeerEncode({def.words, def.words + def.count}, &record));
    }
};

struct GameInstance {
    GameInstanceKey key;
    std::list<GamePlayer *> players;
    GameStates states;

    template <class Record>
    void Broadcast(const Record & record) {  // to all clients that have loaded the map
        for (GamePlayer * player : players)
            if (player->hasLoadedMap) player->Send(record);
    }

    template <class Record>
    void Send(const Record & record) {
        for (GamePlayer * player : players) player->Send(record);
    }
};

class PeerGame {
public:
    PeerGame();
    ~PeerGame();
    PeerGame(const PeerGame &) = delete;

    static void AddMessages(PeerMessageTable * table);  // all that clients may send in the game

    // Creates the instance if necessary.
    void Enter(GamePlayer * player, const GameInstanceKey & instanceKey);
    void SendWorld(GamePlayer * player);  // when the client has loaded the map
    void Leave(GamePlayer * player);      // removes an instance without players, unless one is expected back
    void SavePlayers();                   // writes the state of all players into their characters
    void Receive(GamePlayer * player, const PeerMessage & message);
    void Tick(u32 elapsedMs);
    void Run(const std::function<void()> & call);  // in the context of the topics

    GamePlayer * FindPlayer(const std::u16string & name);  // in any instance; null if not in the game
    std::list<GameInstance> & Instances() { return m_instances; }

    // Returns whether a player may return to the instance.
    std::function<bool(const GameInstanceKey &)> isPlayerExpected;
    // Returns null if there is no character of this name.
    std::function<GameCharacter *(const std::u16string & name)> findOfflineCharacter;
    GameStates states;                // shared by all instances
    bool areMonstersPassive = false;  // a setting for tests: monsters only defend themselves

private:
    void RemoveDesertedInstances();

    std::list<GameInstance> m_instances;
    PropContext * m_context;
};
PeerGame * GetPeerGame();  // the game whose topics are running

bool GameIsOutpost(u32 map);
bool GameIsPublicOutpost(u32 map);  // excludes guild halls
bool GameIsTown(u32 map);           // an outpost with all services
bool GameIsExplorable(u32 map);     // has monsters
bool GameIsPartyInstance(u32 map);  // matches and missions: each party has its own instance
constexpr u32 GAME_RETURN_MAP = 0;  // the current map, or where a guild hall, match or mission was entered
TravelRequest GameMakeTravelRequest(u32 map, u32 district = 0);  // to a district of the same language
void GameTravel(GamePlayer & player, const TravelRequest & target, u32 arrivalPortalMap = 0);
void GameTravelToInstance(GamePlayer & player, const GameInstanceKey & instanceKey, u32 arrivalPortalMap = 0);

std::string GameToUtf8(const char16_t * text);
bool GameIsSameName(const std::u16string & a, const std::u16string & b);  // ignores case

void GameSendNotice(GamePlayer & player, ChatChannel channel, const CodedChar * text);
// Shows a line in the player's chat.
void GameSendSystemText(GamePlayer & player, const std::string & text);
void GameSendSystemText(GamePlayer & player, const std::u16string & text);
// Truncates the text if necessary.
template <u32 N>
void GameCopyText(char16_t (&dest)[N], const char16_t * text) {
    u32 length = 0;
    while (length + 1 < N && text[length]) ++length;
    std::copy(text, text + length, dest);
    dest[length] = 0;
}
template <u32 N>
void GameCopyText(char16_t (&dest)[N], const CodedChar * text) {
    GameCopyText(dest, reinterpret_cast<const char16_t *>(text));
}
