// Friend lists. New accounts have some bots as friends. A command changes their status.
#include "base/rtl/str.h"
#include "qv/friend/friend.h"
#include "qv/state/msg/friend.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"

namespace {

struct FriendEntry {
    u32 category;
    NetKey account;
    char16_t name[FRIEND_NAME_CHARS];
    char16_t character[FRIEND_NAME_CHARS];  // only for bots, like the next members
    u32 status;
    u32 map;
};
constexpr u8 BOT_KEY_PREFIX = 0xFD;  // first byte of a bot's account key

constexpr u32 MAX_FRIENDS = 100, MAX_IGNORED = 20;

using FriendList = std::vector<FriendEntry>;

FriendList MakeDefaultFriends() {
    constexpr u32 TOWN = 5, MARSH = 6;
    struct BotData {
        u32 category;
        const char16_t * name;
        const char16_t * character;
        u32 status;
        u32 map;
    };
    static constexpr BotData BOTS[] = {
        {FRIEND_FRIEND, u"Wren Hallow", u"Wren Hallow", FRIEND_ONLINE, TOWN},
        {FRIEND_FRIEND, u"Tansy Beck", u"Asha Of Reeds", FRIEND_AWAY, MARSH},
        {FRIEND_FRIEND, u"Corvin Brask", u"Corvin Brask", FRIEND_BUSY, MARSH},
        {FRIEND_FRIEND, u"Emmet Sool", u"", FRIEND_OFFLINE, 0},
        {FRIEND_IGNORED, u"Loud Larkin", u"", FRIEND_OFFLINE, 0},
    };
    FriendList list;
    for (const BotData & bot : BOTS) {
        FriendEntry & friendEntry =
            list.emplace_back(FriendEntry{.category = bot.category,
                                          .account = {{BOT_KEY_PREFIX, static_cast<u8>(list.size() + 1)}},
                                          .name = {},
                                          .character = {},
                                          .status = bot.status,
                                          .map = bot.map});
        GameCopyText(friendEntry.name, bot.name);
        GameCopyText(friendEntry.character, bot.character);
    }
    return list;
}

}  // namespace

u32 GameGetFriendStatus(const GamePlayer & player) {
    const std::string savedStatus = player.account ? player.account->saveData["friendstatus"] : "";
    return savedStatus.empty() ? u32{FRIEND_ONLINE} : static_cast<u8>(savedStatus[0]);
}

std::u16string GameFindBotName(const std::u16string & name, GameBotSearch search) {
    const GamePlayer * const player = GetPeerGame()->FindPlayer(name);
    if (player && player->isBot) return player->character->name;
    for (const FriendEntry & friendEntry : MakeDefaultFriends())
        if ((search == GAME_ALL_BOTS || friendEntry.status != FRIEND_OFFLINE) &&
            (GameIsSameName(name, friendEntry.name) || GameIsSameName(name, friendEntry.character)))
            return friendEntry.character[0] ? friendEntry.character : friendEntry.name;
    for (const GameGuild & guild : GetPeerGame()->states.Get<GameGuildRegistry>().guilds)
        for (const GameGuildMember & member : guild.members)
            if ((search == GAME_ALL_BOTS || member.status != FRIEND_OFFLINE) && member.account.empty() &&
                (GameIsSameName(name, member.displayName) || GameIsSameName(name, member.characterName)))
                return member.characterName;
    const std::u16string strangerName = GameFindStrangerName(name);
    return strangerName.empty() ? GameFindListingLeaderName(name) : strangerName;
}

namespace {

FriendList LoadFriends(const PeerAccount & account) {
    const auto savedData = account.saveData.find("friends");
    if (savedData == account.saveData.end()) return MakeDefaultFriends();
    FriendList list(savedData->second.size() / sizeof(FriendEntry));
    std::memcpy(list.data(), savedData->second.data(), list.size() * sizeof(FriendEntry));
    return list;
}

}  // namespace

// Compares account and names, like the client.
bool GameIsIgnored(const GamePlayer & player, const std::u16string & name, const PeerAccount * account) {
    const auto isIgnoredEntry = [&](const FriendEntry & friendEntry) {
        return friendEntry.category == FRIEND_IGNORED &&
               ((account && friendEntry.account == account->key) || GameIsSameName(name, friendEntry.name) ||
                GameIsSameName(name, friendEntry.character));
    };
    return player.account && std::ranges::any_of(LoadFriends(*player.account), isIgnoredEntry);
}
bool GameIsIgnored(const GamePlayer & player, const GamePlayer & other) {
    return GameIsIgnored(player, other.character->name, other.account);
}

namespace {

void SaveFriends(Peer & peer, PeerAccount & account, const FriendList & list) {
    account.saveData["friends"].assign(reinterpret_cast<const char *>(list.data()),
                                       list.size() * sizeof(FriendEntry));
    peer.Accounts().MarkChanged();
}
void SaveFriends(LoginSession & session, const FriendList & list) {
    SaveFriends(session.peer, *session.account, list);
}

PeerAccount * FindAccount(Peer & peer, const NetKey & key) {
    for (PeerAccount & account : peer.Accounts().All())
        if (account.key == key) return &account;
    return nullptr;
}

// --- status

const GamePlayer * FindActivePlayer(Peer & peer, const PeerAccount & account) {
    for (const GameInstance & instance : peer.Game().Instances()) {
        if (instance.key.map == GAME_CREATION_MAP) continue;  // not visible yet
        for (const GamePlayer * player : instance.players)
            if (player->account == &account) return player;
    }
    return nullptr;
}

// Real keys are random, and may have the same first byte.
bool IsBotEntry(Peer & peer, const FriendEntry & friendEntry) {
    return friendEntry.account.bytes[0] == BOT_KEY_PREFIX && !FindAccount(peer, friendEntry.account);
}
// Bots exist in many towns at once. If the player sees one in the same instance, the list shows that map.
u32 GetBotMap(Peer & peer, const PeerAccount & listOwner, const FriendEntry & friendEntry) {
    const GamePlayer * const player = FindActivePlayer(peer, listOwner);
    const auto isBot = [&](const GamePlayer * other) {
        return other->isBot && GameIsSameName(other->character->name, friendEntry.character);
    };
    return player && std::ranges::any_of(player->instance->players, isBot) ? player->instance->key.map
                                                                           : friendEntry.map;
}

FriendMsg MakeFriendMsg(Peer & peer, const PeerAccount & listOwner, const FriendEntry & friendEntry) {
    FriendMsg msg = {.category = friendEntry.category, .account = friendEntry.account};
    GameCopyText(msg.name, friendEntry.name);
    if (IsBotEntry(peer, friendEntry)) {
        msg.status = friendEntry.status;
        msg.map = GetBotMap(peer, listOwner, friendEntry);
        GameCopyText(msg.characterName, friendEntry.character);
        return msg;
    }
    const PeerAccount * const account = FindAccount(peer, friendEntry.account);
    const GamePlayer * player = account ? FindActivePlayer(peer, *account) : nullptr;
    if (!player) return msg;
    msg.status = GameGetFriendStatus(*player);
    GameCopyText(msg.characterName, player->character->name.c_str());
    if (msg.status != FRIEND_OFFLINE) msg.map = player->instance->key.map;
    return msg;
}

// Notifies all players who have this account in their lists.
void SendStatusToFriends(Peer & peer, const PeerAccount & account) {
    for (PeerClient & client : peer.Listener().Clients()) {
        if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
        LoginSession & session = *static_cast<LoginSession *>(client.session.get());
        if (!session.account || session.account == &account) continue;
        for (const FriendEntry & friendEntry : LoadFriends(*session.account))
            if (friendEntry.account == account.key)
                session.Send(MakeFriendMsg(peer, *session.account, friendEntry));
    }
}

void SendBotFriends(Peer & peer, const PeerAccount & account) {
    for (const FriendEntry & friendEntry : LoadFriends(account))
        if (IsBotEntry(peer, friendEntry))
            peer.ForEachLoginSession(account, [&](LoginSession & session) {
                session.Send(MakeFriendMsg(peer, account, friendEntry));
            });
}
void OnEnter(GamePlayer & player) {
    if (player.peer && player.account) SendStatusToFriends(*player.peer, *player.account);
    for (const GamePlayer * other : player.instance->players)  // a player meets a bot, or a new bot arrives
        if ((other == &player || player.isBot) && other->peer && other->account)
            SendBotFriends(*other->peer, *other->account);
}
void OnLeave(GamePlayer & player) {  // the player is still in the instance
    const PeerAccount * account = std::exchange(player.account, nullptr);
    if (player.peer && account) SendStatusToFriends(*player.peer, *account);
}

// --- requests

void OnGetFriends(LoginSession & session, const FriendListRequest & request) {
    session.Reply(request, [&] {
        for (const FriendEntry & friendEntry : LoadFriends(*session.account))
            session.Send(MakeFriendMsg(session.peer, *session.account, friendEntry));
        return NET_SUCCESS;
    });
}

void OnSetStatus(LoginSession & session, const FriendSetStatusRequest & request) {
    session.Reply(request, [&] {
        session.account->saveData["friendstatus"].assign(1, static_cast<char>(request.status));
        SendStatusToFriends(session.peer, *session.account);
        session.peer.Game().Run([&] { GameGuildSendMemberStatus(session.account->email); });
        return NET_SUCCESS;
    });
}

// Values of NetResult without a name:
constexpr u32 NO_SUCH_PLAYER = 2, CANNOT_ADD_SELF = 23, LIST_FULL = 36, ALREADY_LISTED = 37;

u32 CheckFriendLimit(const FriendList & list, u32 category) {
    if (category != FRIEND_FRIEND && category != FRIEND_IGNORED) return LIST_FULL;
    const auto count = std::count_if(list.begin(), list.end(), [=](const FriendEntry & friendEntry) {
        return friendEntry.category == category;
    });
    const u32 maxCount = category == FRIEND_FRIEND ? MAX_FRIENDS : MAX_IGNORED;
    return static_cast<u32>(count) < maxCount ? u32{NET_SUCCESS} : LIST_FULL;
}

// Returns an entry without an account key if there is no bot of this name.
FriendEntry MakeBotEntry(Peer & peer, const char16_t * name) {
    for (const FriendEntry & defaultFriend : MakeDefaultFriends())
        if (GameIsSameName(name, defaultFriend.name) || GameIsSameName(name, defaultFriend.character))
            return defaultFriend;
    FriendEntry friendEntry = {.status = FRIEND_ONLINE};
    std::u16string botName;
    peer.Game().Run([&] { botName = GameFindBotName(name); });
    if (botName.empty()) return friendEntry;
    friendEntry.account.bytes[0] = BOT_KEY_PREFIX;
    for (usize i = 0; i < botName.size() && i + 1 < sizeof(NetKey); ++i)
        friendEntry.account.bytes[i + 1] = static_cast<u8>(botName[i]);
    GameCopyText(friendEntry.character, botName.c_str());
    return friendEntry;
}

void OnAddFriend(LoginSession & session, const FriendAddRequest & request) {
    session.Reply(request, [&]() -> u32 {
        FriendList list = LoadFriends(*session.account);
        const PeerAccount * const account = session.peer.Accounts().FindOwner(request.characterName);
        FriendEntry newFriend = account ? FriendEntry{.account = account->key}
                                        : MakeBotEntry(session.peer, request.characterName);
        if (newFriend.account == NetKey()) return NO_SUCH_PLAYER;
        if (account == session.account) return CANNOT_ADD_SELF;
        for (const FriendEntry & friendEntry : list)
            if (friendEntry.account == newFriend.account) return ALREADY_LISTED;
        if (const u32 error = CheckFriendLimit(list, request.category)) return error;
        newFriend.category = request.category;
        GameCopyText(newFriend.name, request.friendName);
        list.push_back(newFriend);
        SaveFriends(session, list);
        session.Send(MakeFriendMsg(session.peer, *session.account, newFriend));
        return NET_SUCCESS;
    });
}

template <class Request, class TryChange>
void ChangeFriend(LoginSession & session, const Request & request, TryChange tryChange) {
    session.Reply(request, [&]() -> u32 {
        FriendList list = LoadFriends(*session.account);
        const auto friendEntry = std::find_if(list.begin(), list.end(), [&](const FriendEntry & candidate) {
            return candidate.account == request.account;
        });
        if (friendEntry == list.end()) return NO_SUCH_PLAYER;
        const u32 result = tryChange(list, friendEntry);
        if (!result) SaveFriends(session, list);
        return result;
    });
}

void OnMoveFriend(LoginSession & session, const FriendMoveRequest & request) {
    ChangeFriend(session, request, [&](const FriendList & list, FriendList::iterator friendEntry) {
        const u32 error = CheckFriendLimit(list, request.category);
        if (error) return error;
        friendEntry->category = request.category;
        session.Send(MakeFriendMsg(session.peer, *session.account, *friendEntry));
        return u32{NET_SUCCESS};
    });
}
void OnRemoveFriend(LoginSession & session, const FriendRemoveRequest & request) {
    ChangeFriend(session, request, [&](FriendList & list, FriendList::iterator friendEntry) {
        list.erase(friendEntry);
        session.Send(FriendRemovedMsg{.account = request.account});
        return u32{NET_SUCCESS};
    });
}
void OnRenameFriend(LoginSession & session, const FriendRenameRequest & request) {
    ChangeFriend(session, request, [&](FriendList & list, FriendList::iterator friendEntry) -> u32 {
        for (const FriendEntry & other : list)
            if (!StrCmpI(other.name, request.name) && &other != &*friendEntry) return ALREADY_LISTED;
        GameCopyText(friendEntry->name, request.name);
        session.Send(MakeFriendMsg(session.peer, *session.account, *friendEntry));
        return NET_SUCCESS;
    });
}

const LoginHandler LOGIN_HANDLERS[] = {PeerHandles<OnGetFriends>(),   PeerHandles<OnSetStatus>(),
                                       PeerHandles<OnAddFriend>(),    PeerHandles<OnMoveFriend>(),
                                       PeerHandles<OnRemoveFriend>(), PeerHandles<OnRenameFriend>()};

// --- commands

void RunFriendCommand(GamePlayer & player, const std::string & status) {
    constexpr int MAX_STATUS = FRIEND_STATUSES - 1;
    const bool isNumber = !status.empty() && status[0] >= '0' && status[0] <= '9';
    if (!isNumber || !player.peer || !player.account) return;
    for (PeerClient & client : player.peer->Listener().Clients()) {
        if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
        LoginSession & session = *static_cast<LoginSession *>(client.session.get());
        if (session.account != player.account) continue;
        FriendList list = LoadFriends(*session.account);
        for (FriendEntry & friendEntry : list) {
            if (friendEntry.account.bytes[0] != BOT_KEY_PREFIX || friendEntry.category != FRIEND_FRIEND)
                continue;
            friendEntry.status = static_cast<u32>(std::clamp(std::atoi(status.c_str()), 0, MAX_STATUS));
            SaveFriends(session, list);
            return session.Send(MakeFriendMsg(*player.peer, *player.account, friendEntry));
        }
    }
}

const GameCommand COMMANDS[] = {
    {"friend", "STATUS: changes your first friend's status: 0 offline, 1 online, 2 busy, 3 away",
     RunFriendCommand}};

}  // namespace

void PeerReplaceReusedName(Peer & peer, const PeerAccount & newOwner, const char16_t * name) {
    const auto findReplacement = [&](const PeerAccount * previousOwner, const std::u16string & listedName) {
        const bool needsNewName = previousOwner && previousOwner != &newOwner &&
                                  !previousOwner->characters.empty() && GameIsSameName(listedName, name);
        return needsNewName ? previousOwner->characters.front().name : std::u16string();
    };
    for (PeerAccount & account : peer.Accounts().All()) {
        FriendList list = LoadFriends(account);
        for (FriendEntry & friendEntry : list) {
            const std::u16string newName =
                findReplacement(FindAccount(peer, friendEntry.account), friendEntry.name);
            if (newName.empty()) continue;
            GameCopyText(friendEntry.name, newName.c_str());
            SaveFriends(peer, account, list);
            peer.ForEachLoginSession(account, [&](LoginSession & session) {
                session.Send(MakeFriendMsg(peer, account, friendEntry));
            });
        }
    }
    peer.Game().Run([&] {
        for (GameGuild & guild : GetPeerGame()->states.Get<GameGuildRegistry>().guilds)
            for (GameGuildMember & member : guild.members) {
                const std::u16string newName =
                    findReplacement(peer.Accounts().Find(member.account), member.displayName);
                if (newName.empty()) continue;
                member.displayName = newName;
                GameGuildSendMemberStatus(member.account);
            }
    });
}

const PeerTopic PEER_FRIEND = {
    .commands = COMMANDS, .loginHandlers = LOGIN_HANDLERS, .onEnter = OnEnter, .onLeave = OnLeave};
