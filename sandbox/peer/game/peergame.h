// peergame.h - the game that the peer plays: map instances with players in them. What happens there is made of topics.
//
// There is one instance for each map and district that somebody is in. A topic answers what its players send, in a file
// of its own beside this one: chat.cpp is a small example.
//
//     static void OnSay(GamePlayer & player, const ChatSay & message) { ... player.Send(ChatPlayerMsg{...}); }
//     static const GameHandler HANDLERS[] = {GameHandles<OnSay>()};
//     static const GameCommand COMMANDS[] = {{"roll", "throws a die", OnRoll}};
//     const PeerTopic          PEER_CHAT = {.handlers = HANDLERS, .commands = COMMANDS};
//
// Who enters is told things in a fixed order: the instance; then, once his client has loaded the map, what each topic has
// for his view (onView); then the agents; and what windows learn only from events (onWindows).
//
// All of it runs on the listener's thread, in a property context of its own.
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

class Peer;  // sandbox/peer/server: accounts, tickets, what can fail
struct PeerAccount;
struct GameAgent;
struct GamePlayer;
struct GameInstance;
struct LoginSession;

using LoginHandler = PeerHandler<LoginSession>;
using GameHandler = PeerHandler<GamePlayer>;
template <auto HANDLER>  // void OnMessage(GamePlayer & player, const Record & message)
GameHandler GameHandles() {
    return PeerHandles<HANDLER>();
}

struct GameCommand {  // typed into the chat: "/name arguments"
    const char * name;
    const char * help;
    void (*call)(GamePlayer & player, const std::string & arguments);
};

struct PeerTopic {
    std::span<const GameHandler> handlers;
    std::span<const GameCommand> commands;
    // Of a topic that goes over the login connection (server/peerlogin.h).
    std::span<const LoginHandler> login;
    void (*onInstance)(GameInstance & instance) = nullptr;  // it begins: townsfolk take their places
    void (*onEnter)(GamePlayer & player) = nullptr;         // these four in this order
    void (*onView)(GamePlayer & player) = nullptr;
    void (*onAgents)(GamePlayer & player) = nullptr;
    void (*onWindows)(GamePlayer & player) = nullptr;
    void (*onAgent)(GamePlayer & player,
                    const GameAgent & agent) = nullptr;  // he sees a character: what it wears
    void (*onDeath)(GameInstance & instance, GameAgent & agent) = nullptr;
    void (*onSave)(GamePlayer & player) = nullptr;  // what he has goes into his character: it is saved
    void (*onLeave)(GamePlayer & player) = nullptr;
    void (*onTick)(GameInstance & instance, u32 ms) = nullptr;
};
extern const PeerTopic * const PEER_TOPICS[TOPICS];
#define TOPIC(NAME) extern const PeerTopic PEER_##NAME;
GAME_TOPICS(TOPIC)
#undef TOPIC

class GameStates {  // one record a topic, of its own type, made when it is first wanted
public:
    template <class T>
    T & Get() {
        std::shared_ptr<void> & state = m_states[T::TOPIC];
        if (!state) state = std::make_shared<T>();
        return *static_cast<T *>(state.get());
    }

private:
    std::shared_ptr<void> m_states[TOPICS];
};

constexpr u32 GAME_CREATION_MAP = 877;  // none: there a character is made, and only that topic is told of it

struct GameInstanceKey {
    u32 map = 0;
    i32 territory = 0;
    u32 district = 0;
    u32 language = 0;
    auto operator<=>(const GameInstanceKey &) const = default;
};

using GameSaveData = std::map<std::string, std::string>;  // one a topic, as it likes
inline u32 GameGetSavedNumber(const GameSaveData & blocks, const std::string & name) {  // 0: it is not there
    const auto found = blocks.find(name);
    return found == blocks.end() ? 0 : static_cast<u32>(std::strtoul(found->second.c_str(), nullptr, 10));
}

constexpr char SAVE_KEY_HAS_PLAYED[] = "seen";  // he has been in the game
constexpr char SAVE_KEY_HOME_MAP[] =
    "home";  // a character's last map that was no guild's hall, match or mission

struct GameCharacter {
    std::u16string name;
    NetKey key = {};
    u32 appearance = 0;
    GameInstanceKey place;  // where he was last
    GameSaveData saveData;

    template <class Stored>
    void Keep(Stored & it) {
        it(name, key, appearance, place, saveData);
    }
};

struct GamePlayer {
    u32 agent = 0;              // his character's; 0: not there yet
    u32 previousMap = 0;        // a map
    bool hasLoadedMap = false;  // his map stands, and he hears what happens there
    bool isTravelling = false;  // on his way to another server
    bool isRefused = false;     // there, while he still stands in the gate
    bool isBot = false;         // nobody's: the instance ends without him
    u32 gate = 0;               // the map behind the gate that he came in by; 0: by none
    GameInstance * instance = nullptr;
    PlayerId number = {};  // in his instance, from 1
    GameCharacter * character = nullptr;
    PeerAccount * account = nullptr;
    Peer * peer = nullptr;    // null in tests of the game alone
    bool isObserver = false;  // then 65 and 97 mean something else
    u32 team = 1;             // GameTeam
    u32 refusal = 0;          // a NetResult that a test wants as the answer to this message
    std::function<void(std::vector<u8>)> output;
    GameStates states;

    template <class Record>
    void Send(const Record & record) {
        const MsgDef def = MsgSent<Record>();
        output(PeerEncode({def.words, def.words + def.count}, &record));
    }
};

struct GameInstance {
    GameInstanceKey place;
    std::list<GamePlayer *> players;
    GameStates states;

    template <class Record>
    void Broadcast(const Record & record) {  // to all who hear what happens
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

    static void AddMessages(PeerMessageTable * table);  // all that clients send in the game

    void Enter(GamePlayer * player,
               const GameInstanceKey & place);  // makes the instance when he is the first
    void Show(GamePlayer * player);             // his map stands: all that he finds there
    void Leave(GamePlayer * player);  // the last one ends the instance, unless somebody may come back
    void Keep();                      // what everybody has now is in his character then
    void Receive(GamePlayer * player, const PeerMessage & message);
    void Tick(u32 ms);
    void Run(const std::function<void()> & order);  // as its topics run

    GamePlayer * Find(const std::u16string & name);  // anywhere; null: not in the game
    std::list<GameInstance> & Instances() { return m_instances; }

    // Somebody who was there last may come back; null: nobody.
    std::function<bool(const GameInstanceKey &)> isAwaited;
    // Whom nobody plays now; null: there is none of that name.
    std::function<GameCharacter *(const std::u16string & name)> findOfflineCharacter;
    GameStates states;                // of what all instances share
    bool areMonstersPassive = false;  // they strike back, and do not begin: a test wants to be left alone

private:
    void EndDeserted();

    std::list<GameInstance> m_instances;
    PropContext * m_context;
};
PeerGame * GetPeerGame();  // the one whose topics run now

bool GameIsOutpost(u32 map);
bool GameIsPublicOutpost(u32 map);  // an outpost where strangers come: no guild's hall
bool GameIsTown(u32 map);           // an outpost with all that a town has
bool GameIsExplorable(u32 map);     // beasts live there
bool GameIsPartyInstance(u32 map);  // a match or a mission: each party has its own
TravelRequest GameMakeTravelRequest(u32 map, u32 district = 0);  // among people of the same language
// As portals do; map 0: where he is. Gate: as GamePlayer::gate will be.
void GameTravel(GamePlayer & player, const TravelRequest & target, u32 gate = 0);
void GameTravelToInstance(GamePlayer & player, const GameInstanceKey & place,
                          u32 gate = 0);  // which was found for him

// A line that only he reads.
void GameSendSystemText(GamePlayer & player, const std::string & text);
void GameSendSystemText(GamePlayer & player, const std::u16string & text);
// As a message carries it.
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
