// Lists of friends. Those whom a new account knows already are made up: nobody plays them, and a command moves them about.
#include "qv/friend/friend.h"
#include "base/rtl/str.h"
#include "qv/state/msg/friend.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"

namespace {

struct Known {
    u32 category;
    NetKey account;
    char16_t name[FRIEND_NAME_CHARS];
    char16_t character[FRIEND_NAME_CHARS];  // from here on of people who are made up
    u32 status;
    u32 map;
};
constexpr u8 MADE_UP = 0xFD;  // begins their keys

constexpr u32 FRIENDS = 100, IGNORED = 20;  // at most

using List = std::vector<Known>;

List FirstFriends() {
    constexpr u32 TOWN = 5, MARSH = 6;
    struct Person {
        u32 category;
        const char16_t * name;
        const char16_t * character;
        u32 status;
        u32 map;
    };
    static constexpr Person PEOPLE[] = {
        {FRIEND_FRIEND, u"Wren Hallow", u"Wren Hallow", FRIEND_ONLINE, TOWN},
        {FRIEND_FRIEND, u"Tansy Beck", u"Asha Of Reeds", FRIEND_AWAY, MARSH},
        {FRIEND_FRIEND, u"Corvin Brask", u"Corvin Brask", FRIEND_BUSY, MARSH},
        {FRIEND_FRIEND, u"Emmet Sool", u"", FRIEND_OFFLINE, 0},
        {FRIEND_IGNORED, u"Loud Larkin", u"", FRIEND_OFFLINE, 0},
    };
    List list;
    for (const Person & person : PEOPLE) {
        Known & known = list.emplace_back(Known{.category = person.category,
                                                .account = {{MADE_UP, static_cast<u8>(list.size() + 1)}},
                                                .name = {},
                                                .character = {},
                                                .status = person.status,
                                                .map = person.map});
        GameCopyText(known.name, person.name);
        GameCopyText(known.character, person.character);
    }
    return list;
}

}  // namespace

u32 GameStatusOf(const GamePlayer & player) {
    const std::string wish = player.account ? player.account->saveData["friendstatus"] : "";
    return wish.empty() ? u32{FRIEND_ONLINE} : static_cast<u8>(wish[0]);
}

std::u16string GameFindBotName(const std::u16string & name, bool alsoAway) {
    const GamePlayer * const met = GetPeerGame()->Find(name);
    if (met && met->isBot) return met->character->name;
    for (const Known & known : FirstFriends())
        if ((alsoAway || known.status != FRIEND_OFFLINE) &&
            (GameIsSameName(name, known.name) || GameIsSameName(name, known.character)))
            return known.character[0] ? known.character : known.name;
    for (const GameGuild & guild : GetPeerGame()->states.Get<GameGuilds>().all)
        for (const GameGuildMember & member : guild.members)
            if ((alsoAway || member.status != FRIEND_OFFLINE) && member.account.empty() &&
                (GameIsSameName(name, member.name) || GameIsSameName(name, member.character)))
                return member.character;
    const std::u16string stranger = GameFindStranger(name);
    return stranger.empty() ? GameFindLeader(name) : stranger;
}

namespace {

List Load(const PeerAccount & account) {
    const auto block = account.saveData.find("friends");
    if (block == account.saveData.end()) return FirstFriends();
    List list(block->second.size() / sizeof(Known));
    std::memcpy(list.data(), block->second.data(), list.size() * sizeof(Known));
    return list;
}

}  // namespace

// By the names, too, as his client does.
bool GameIsIgnored(const GamePlayer & player, const std::u16string & name, const PeerAccount * account) {
    const auto isHe = [&](const Known & known) {
        return known.category == FRIEND_IGNORED &&
               ((account && known.account == account->key) || GameIsSameName(name, known.name) ||
                GameIsSameName(name, known.character));
    };
    return player.account && std::ranges::any_of(Load(*player.account), isHe);
}
bool GameIsIgnored(const GamePlayer & player, const GamePlayer & other) {
    return GameIsIgnored(player, other.character->name, other.account);
}

namespace {

void Save(Peer & peer, PeerAccount & account, const List & list) {
    account.saveData["friends"].assign(reinterpret_cast<const char *>(list.data()),
                                       list.size() * sizeof(Known));
    peer.Accounts().Changed();
}
void Save(LoginSession & session, const List & list) { Save(session.peer, *session.account, list); }

PeerAccount * FindAccount(Peer & peer, const NetKey & key) {
    for (PeerAccount & account : peer.Accounts().All())
        if (account.key == key) return &account;
    return nullptr;
}

// --- how they fare

const GamePlayer * FindActivePlayer(Peer & peer, const PeerAccount & account) {
    for (const GameInstance & instance : peer.Game().Instances()) {
        if (instance.place.map == GAME_CREATION_MAP) continue;  // he is nobody yet whom one could meet
        for (const GamePlayer * player : instance.players)
            if (player->account == &account) return player;
    }
    return nullptr;
}

bool IsMadeUp(Peer & peer, const Known & known) {  // chance gives real ones any key
    return known.account.bytes[0] == MADE_UP && !FindAccount(peer, known.account);
}
// Whom nobody plays is in many towns at once: also where he stands beside whoever asks.
u32 MapOf(Peer & peer, const PeerAccount & asker, const Known & known) {
    const GamePlayer * const player = FindActivePlayer(peer, asker);
    const auto isHe = [&](const GamePlayer * one) {
        return one->isBot && GameIsSameName(one->character->name, known.character);
    };
    return player && std::ranges::any_of(player->instance->players, isHe) ? player->instance->place.map
                                                                          : known.map;
}

FriendMsg Describe(Peer & peer, const PeerAccount & asker, const Known & known) {
    FriendMsg tell = {.category = known.category, .account = known.account};
    GameCopyText(tell.name, known.name);
    if (IsMadeUp(peer, known)) {
        tell.status = known.status;
        tell.map = MapOf(peer, asker, known);
        GameCopyText(tell.characterName, known.character);
        return tell;
    }
    const PeerAccount * const account = FindAccount(peer, known.account);
    const GamePlayer * player = account ? FindActivePlayer(peer, *account) : nullptr;
    if (!player) return tell;
    tell.status = GameStatusOf(*player);
    GameCopyText(tell.characterName, player->character->name.c_str());
    if (tell.status != FRIEND_OFFLINE) tell.map = player->instance->place.map;
    return tell;
}

// All who have him in their lists.
void TellOthers(Peer & peer, const PeerAccount & account) {
    for (PeerClient & client : peer.Listener().Clients()) {
        if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
        LoginSession & session = *static_cast<LoginSession *>(client.session.get());
        if (!session.account || session.account == &account) continue;
        for (const Known & known : Load(*session.account))
            if (known.account == account.key) session.Send(Describe(peer, *session.account, known));
    }
}

void TellMadeUp(Peer & peer, const PeerAccount & account) {
    for (const Known & known : Load(account))
        if (IsMadeUp(peer, known))
            peer.ForEachLogin(account,
                              [&](LoginSession & login) { login.Send(Describe(peer, account, known)); });
}
void OnPresence(GamePlayer & player) {
    if (player.peer && player.account) TellOthers(*player.peer, *player.account);
    for (const GamePlayer * one : player.instance->players)  // he meets whom nobody plays, or is one
        if ((one == &player || player.isBot) && one->peer && one->account)
            TellMadeUp(*one->peer, *one->account);
}
void OnLeave(GamePlayer & player) {  // he is still in his instance
    const PeerAccount * account = std::exchange(player.account, nullptr);
    if (player.peer && account) TellOthers(*player.peer, *account);
}

// --- requests

void OnList(LoginSession & session, const FriendListRequest & ask) {
    session.Done(ask, [&] {
        for (const Known & known : Load(*session.account))
            session.Send(Describe(session.peer, *session.account, known));
        return NET_SUCCESS;
    });
}

void OnStatus(LoginSession & session, const FriendSetStatusRequest & ask) {
    session.Done(ask, [&] {
        session.account->saveData["friendstatus"].assign(1, static_cast<char>(ask.status));
        TellOthers(session.peer, *session.account);
        session.peer.Game().Run([&] { GameGuildSendPresence(session.account->name); });
        return NET_SUCCESS;
    });
}

constexpr u32 NO_SUCH_PLAYER = 2, SELF = 23, LIST_FULL = 36, IS_KNOWN = 37;

u32 CheckRoom(const List & list, u32 category) {
    if (category != FRIEND_FRIEND && category != FRIEND_IGNORED) return LIST_FULL;
    const auto count = std::count_if(list.begin(), list.end(),
                                     [=](const Known & known) { return known.category == category; });
    const u32 most = category == FRIEND_FRIEND ? FRIENDS : IGNORED;
    return static_cast<u32>(count) < most ? u32{NET_SUCCESS} : LIST_FULL;
}

// Nobody plays him, but one can meet him; without a key: there is nobody of that name.
Known FindMadeUp(Peer & peer, const char16_t * name) {
    for (const Known & first : FirstFriends())
        if (GameIsSameName(name, first.name) || GameIsSameName(name, first.character)) return first;
    Known known = {.status = FRIEND_ONLINE};
    std::u16string found;
    peer.Game().Run([&] { found = GameFindBotName(name); });
    if (found.empty()) return known;
    known.account.bytes[0] = MADE_UP;
    for (usize i = 0; i < found.size() && i + 1 < sizeof(NetKey); ++i)
        known.account.bytes[i + 1] = static_cast<u8>(found[i]);
    GameCopyText(known.character, found.c_str());
    return known;
}

void OnAdd(LoginSession & session, const FriendAddRequest & ask) {
    session.Done(ask, [&]() -> u32 {
        List list = Load(*session.account);
        const PeerAccount * const account = session.peer.Accounts().FindOwner(ask.characterName);
        Known added = account ? Known{.account = account->key} : FindMadeUp(session.peer, ask.characterName);
        if (added.account == NetKey()) return NO_SUCH_PLAYER;
        if (account == session.account) return SELF;
        for (const Known & known : list)
            if (known.account == added.account) return IS_KNOWN;
        if (const u32 refused = CheckRoom(list, ask.category)) return refused;
        added.category = ask.category;
        GameCopyText(added.name, ask.friendName);
        list.push_back(added);
        Save(session, list);
        session.Send(Describe(session.peer, *session.account, added));
        return NET_SUCCESS;
    });
}

template <class Ask, class Change>
void ChangeOne(LoginSession & session, const Ask & ask, Change change) {
    session.Done(ask, [&]() -> u32 {
        List list = Load(*session.account);
        const auto known = std::find_if(list.begin(), list.end(),
                                        [&](const Known & one) { return one.account == ask.account; });
        if (known == list.end()) return NO_SUCH_PLAYER;
        const u32 result = change(list, known);
        if (!result) Save(session, list);
        return result;
    });
}

void OnMove(LoginSession & session, const FriendMoveRequest & ask) {
    ChangeOne(session, ask, [&](const List & list, List::iterator known) {
        const u32 refused = CheckRoom(list, ask.category);
        if (refused) return refused;
        known->category = ask.category;
        session.Send(Describe(session.peer, *session.account, *known));
        return u32{NET_SUCCESS};
    });
}
void OnRemove(LoginSession & session, const FriendRemoveRequest & ask) {
    ChangeOne(session, ask, [&](List & list, List::iterator known) {
        list.erase(known);
        session.Send(FriendRemovedMsg{.account = ask.account});
        return u32{NET_SUCCESS};
    });
}
void OnRename(LoginSession & session, const FriendRenameRequest & ask) {
    ChangeOne(session, ask, [&](List & list, List::iterator known) -> u32 {
        for (const Known & other : list)
            if (!StrCmpI(other.name, ask.name) && &other != &*known) return IS_KNOWN;
        GameCopyText(known->name, ask.name);
        session.Send(Describe(session.peer, *session.account, *known));
        return NET_SUCCESS;
    });
}

const LoginHandler LOGIN[] = {PeerHandles<OnList>(), PeerHandles<OnStatus>(), PeerHandles<OnAdd>(),
                              PeerHandles<OnMove>(), PeerHandles<OnRemove>(), PeerHandles<OnRename>()};

// --- commands

void DoFriend(GamePlayer & player, const std::string & status) {
    constexpr int MOST = FRIEND_STATUSES - 1;
    const bool isNumber = !status.empty() && status[0] >= '0' && status[0] <= '9';
    if (!isNumber || !player.peer || !player.account) return;
    for (PeerClient & client : player.peer->Listener().Clients()) {
        if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
        LoginSession & session = *static_cast<LoginSession *>(client.session.get());
        if (session.account != player.account) continue;
        List list = Load(*session.account);
        for (Known & known : list) {
            if (known.account.bytes[0] != MADE_UP || known.category != FRIEND_FRIEND) continue;
            known.status = static_cast<u32>(std::clamp(std::atoi(status.c_str()), 0, MOST));
            Save(session, list);
            return session.Send(Describe(*player.peer, *player.account, known));
        }
    }
}

const GameCommand COMMANDS[] = {
    {"friend", "STATUS: changes your first friend's status: 0 offline, 1 online, 2 busy, 3 away", DoFriend}};

}  // namespace

void PeerReplaceReusedName(Peer & peer, const PeerAccount & taker, const char16_t * name) {
    const auto findNew = [&](const PeerAccount * previous, const std::u16string & known) {
        const bool isHe =
            previous && previous != &taker && !previous->characters.empty() && GameIsSameName(known, name);
        return isHe ? previous->characters.front().name : std::u16string();
    };
    for (PeerAccount & account : peer.Accounts().All()) {
        List list = Load(account);
        for (Known & known : list) {
            const std::u16string now = findNew(FindAccount(peer, known.account), known.name);
            if (now.empty()) continue;
            GameCopyText(known.name, now.c_str());
            Save(peer, account, list);
            peer.ForEachLogin(account,
                              [&](LoginSession & login) { login.Send(Describe(peer, account, known)); });
        }
    }
    peer.Game().Run([&] {
        for (GameGuild & guild : GetPeerGame()->states.Get<GameGuilds>().all)
            for (GameGuildMember & member : guild.members) {
                const std::u16string now = findNew(peer.Accounts().Find(member.account), member.name);
                if (now.empty()) continue;
                member.name = now;
                GameGuildSendPresence(member.account);
            }
    });
}

const PeerTopic PEER_FRIEND = {
    .commands = COMMANDS, .login = LOGIN, .onEnter = OnPresence, .onLeave = OnLeave};
