// The login server, tested through real connections.
#include "host/system/thread.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chclistat.h"
#include "qv/char/chsummary.h"
#include "qv/const/conststore.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclidisplay.h"
#include "qv/state/msg/msclicreate.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "testlib/process.h"
#include "tests/sandbox/peer/testclient.h"
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

template <u32 N>
static void SetText(char16_t (&dest)[N], const char16_t * text) {
    StrCopy(dest, text, N);
}

class LoginServerTest : public testing::Test {
protected:
    void Restart() {
        m_peer.reset();
        m_peer = std::make_unique<Peer>(
            PeerOptions{.dataFolder = m_folder.Path(), .keyFolder = TestPeerKeyFolder()});
    }
    LoginServerTest() { Restart(); }

    TestFolder m_folder;
    std::unique_ptr<Peer> m_peer;
};

template <class Request>
static void SendToGame(PeerGame & game, GamePlayer & player, const Request & request) {
    PeerMessage message = {.id = Request::ID, .record = {}};
    message.record.resize((sizeof(request) + 3) / 4);
    std::memcpy(message.record.data(), &request, sizeof(request));
    game.Receive(&player, message);
}

TEST_F(LoginServerTest, PresetAccountsShowTheirLoginCase) {
    const struct {
        const char * name;
        const char * password;
        u32 result;
        u32 characters;
    } CASES[] = {
        {"player", "sandbox", NET_SUCCESS, 3},        {"PLAYER", "sandbox", NET_SUCCESS, 3},
        {"player", "Sandbox", NET_WRONG_PASSWORD, 0}, {"nobody", "sandbox", NET_WRONG_PASSWORD, 0},
        {"suspended", "sandbox", NET_SUSPENDED, 0},   {"empty", "sandbox", NET_SUCCESS, 0},
        {"rename", "sandbox", NET_SUCCESS, 1},
    };
    for (const auto & testCase : CASES) {
        TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
        EXPECT_EQ(client.Login(testCase.name, testCase.password).result, testCase.result) << testCase.name;
        for (u32 i = 0; i < testCase.characters; ++i) {
            EXPECT_TRUE(client.HasReceived<CharacterMsg>());
            client.WaitFor<CharacterMsg>();
        }
        EXPECT_FALSE(client.HasReceived<CharacterMsg>());
    }
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    EXPECT_EQ(client.Login("licence").eulaVersion, 0u);
    EXPECT_NE(client.Login("player").eulaVersion, 0u);
    EXPECT_EQ(u64{client.Login("trial").accessMask}, 0u);
    EXPECT_EQ(client.Login("card").hasMatrixCard, 1u);
    VerifyMatrixAnswerRequest matrixRequest = {};
    SetText(matrixRequest.answer, u"245518");
    EXPECT_EQ(client.RequestResult(matrixRequest), NET_SUCCESS);
    matrixRequest.answer[5] = '7';
    EXPECT_EQ(client.RequestResult(matrixRequest), NET_WRONG_CODE);
    client.Login("mail");
    EXPECT_EQ(client.WaitFor<EmailStatusMsg>().status, NET_MAIL_VALIDATION_RETURNED);

    VerifySecurityCodeRequest codeRequest = {};
    for (const char16_t * text : {u"654321", u"123456"}) {
        client.SendLogin("code", "sandbox");
        client.WaitFor<SecurityCodeNeededMsg>();
        SetText(codeRequest.code, text);
        EXPECT_EQ(client.Request<LoginMsg>(codeRequest).result,
                  u32{text[0] == '1' ? NET_SUCCESS : NET_WRONG_CODE});
    }
    client.SendLogin("two", "sandbox");
    SelectGameAccountRequest selectRequest = {};
    const auto gameAccounts = client.WaitFor<GameAccountsMsg>();
    ASSERT_EQ(gameAccounts.names.count, 2u);
    SetText(selectRequest.name, gameAccounts.names.items[1].text);
    EXPECT_EQ(std::u16string(client.Request<LoginMsg>(selectRequest).accountName), selectRequest.name);
}

TEST(SavedAccounts, OldFileKeepsOwnedChapters) {
    const struct {
        u64 oldChapters, chapters, extras;
    } CASES[] = {{0x3E, 0x7, STORE_EXPANSION | STORE_TALES},
                 {0x9, 0x5, 0},
                 {0, 0, 0}};  // 0x9: bought the first campaign
    for (const auto & testCase : CASES) {
        const TestFolder folder;
        const std::string path = folder.File("accounts");
        {
            PeerAccounts accounts(path);
            PeerAccount & player = *accounts.Find("player@sandbox.invalid");
            player.ownedChapters = testCase.oldChapters;
            player.ownedExtras = 0;
            accounts.MarkChanged();
        }
        FILE * const file = fopen(path.c_str(), "r+b");
        fseek(file, sizeof("accounts of the sandbox, version ") - 1, SEEK_SET);
        fputc('3', file);
        fclose(file);
        PeerAccounts accounts(path);
        EXPECT_EQ(accounts.Find("player@sandbox.invalid")->ownedChapters, testCase.chapters);
        EXPECT_EQ(accounts.Find("player@sandbox.invalid")->ownedExtras, testCase.extras);
    }
}

TEST_F(LoginServerTest, AccountsSurviveRestart) {
    NetKey token;
    {
        TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
        CreateAccountRequest createRequest = {};
        client.Encrypt("new@sandbox.invalid:a:long secret", &createRequest.credentials);
        EXPECT_EQ(client.Request<CreateAccountMsg>(createRequest).result, NET_SUCCESS);
        EXPECT_EQ(client.Request<CreateAccountMsg>(createRequest).result, NET_EMAIL_TAKEN);
        SavePrefsRequest prefs = {.part0 = {512, {7}}, .part1 = {3, {1, 2, 3}}};
        EXPECT_EQ(client.RequestResult(prefs), NET_SUCCESS);

        token = client.Login("player").token;
        RenameCharacterRequest renameRequest = {.isPaid = 1};
        SetText(renameRequest.oldName, u"Josk Tarrow");
        for (const char16_t * takenName :
             {u"sorrel vane", u"wren hallow", u"loud larkin", u"emmet sool", u"corvin dace"}) {
            SetText(renameRequest.newName, takenName);
            EXPECT_EQ(client.RequestResult(renameRequest), NET_NAME_TAKEN);
        }
        SetText(renameRequest.newName, u"Corla Fenn");
        EXPECT_EQ(client.RequestResult(renameRequest), NET_SUCCESS);
        SetText(renameRequest.oldName, u"Corla Fenn");
        SetText(renameRequest.newName, u"Corla Venn");
        EXPECT_EQ(client.RequestResult(renameRequest), NET_NAME_REFUSED);  // one rename was paid for
        DeleteCharacterRequest deleteRequest = {};
        SetText(deleteRequest.name, u"Hedda Quill");
        EXPECT_EQ(client.RequestResult(deleteRequest), NET_SUCCESS);

        TestClient secondClient(*m_peer, MSG_PROTOCOL_LOGIN);  // resumes the session on another connection
        EXPECT_EQ(secondClient.RequestResult(deleteRequest), NET_SESSION_EXPIRED);
        EXPECT_EQ(secondClient.Request<LoginMsg>(LoginRequest{.token = token}).result, NET_SUCCESS);
        EXPECT_EQ(secondClient.Request<LoginMsg>(LoginRequest{}).result, NET_SESSION_EXPIRED);
    }
    Restart();
    const std::vector<u8> file = TestReadFile(m_folder.File("accounts"));
    const std::string savedText(file.begin(), file.end());
    EXPECT_EQ(savedText.find("long secret"), std::string::npos);
    EXPECT_EQ(savedText.find(std::string(std::begin(token.bytes), std::end(token.bytes))), std::string::npos);
    {
        TestClient resumedClient(*m_peer, MSG_PROTOCOL_LOGIN);  // its game continues
        EXPECT_EQ(resumedClient.Request<LoginMsg>(LoginRequest{.token = token}).result, NET_SUCCESS);
        resumedClient.Send(LogoutRequest{});
        EXPECT_EQ(resumedClient.Request<LoginMsg>(LoginRequest{.token = token}).result, NET_SESSION_EXPIRED);
        while (resumedClient.HasReceived<CharacterMsg>()) resumedClient.WaitFor<CharacterMsg>();
    }
    m_peer->Run([&] {
        const PeerAccount * newAccount = m_peer->Accounts().Find("new@sandbox.invalid");
        ASSERT_TRUE(newAccount);
        EXPECT_EQ(newAccount->prefs.size(), 515u);
        EXPECT_TRUE(m_peer->Accounts().FindOwner(u"corla fenn"));
    });
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    EXPECT_EQ(client.Login("new", "a:long secret").result, NET_SUCCESS);
    while (client.HasReceived<CharacterMsg>()) client.WaitFor<CharacterMsg>();
    client.Login("player");
    for (u32 i = 0; i < 2; ++i)
        EXPECT_NE(std::u16string(client.WaitFor<CharacterMsg>().name), u"Hedda Quill");
    EXPECT_FALSE(client.HasReceived<CharacterMsg>());

    // The file may be damaged in the middle, at its beginning, or completely. No account is lost, and readable data
    // is kept.
    m_peer.reset();
    const std::vector<u8> intactFile = TestReadFile(m_folder.File("accounts"));
    const struct {
        size_t from, zeros, size;
        const char * backupName;
    } DAMAGES[] = {{intactFile.size() / 2, 1000, intactFile.size(), "accounts.4"},
                   {0, 100, intactFile.size(), "accounts.old"},
                   {0, intactFile.size(), intactFile.size(), "accounts.old.2"},
                   {0, 0, 0, "accounts.old.3"}};
    for (const auto & testCase : DAMAGES) {
        std::vector<u8> damagedFile = intactFile;
        std::fill_n(damagedFile.begin() + static_cast<i64>(testCase.from), testCase.zeros, u8{0});
        damagedFile.resize(testCase.size);
        TestWriteFile(m_folder.File("accounts"), damagedFile.data(), damagedFile.size());
        {
            PeerAccounts loadedAccounts(m_folder.File("accounts"));
            EXPECT_TRUE(loadedAccounts.Find("new@sandbox.invalid") && loadedAccounts.FindOwner(u"corla fenn"))
                << testCase.backupName;
            EXPECT_EQ(TestReadFile(m_folder.File(testCase.backupName)), damagedFile) << testCase.backupName;
        }
        EXPECT_NE(TestReadFile(m_folder.File("accounts")), damagedFile) << testCase.backupName;
    }

    const std::string otherVersion = "accounts of the sandbox, version 9\n";
    TestWriteFile(m_folder.File("accounts"), otherVersion.data(), otherVersion.size());
    {
        PeerAccounts newAccounts(m_folder.File("accounts"));
        EXPECT_FALSE(newAccounts.Find("new@sandbox.invalid")) << "files of other versions are not damaged";
        EXPECT_EQ(TestReadFile(m_folder.File("accounts")).size(), otherVersion.size()) << "already saved";
    }
    EXPECT_EQ(TestReadFile(m_folder.File("accounts.9")).size(), otherVersion.size());
}

// Another client of the account has deleted the character and logged in again.
TEST_F(LoginServerTest, DeletedCharacterCannotTravel) {
    TestClient firstClient(*m_peer, MSG_PROTOCOL_LOGIN), secondClient(*m_peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest playRequest = {};
    DeleteCharacterRequest deleteRequest = {};
    for (char16_t(*name)[CHARACTER_NAME_CHARS] : {&playRequest.name, &deleteRequest.name})
        SetText(*name, u"Hedda Quill");
    firstClient.Login("player");
    EXPECT_EQ(firstClient.RequestResult(playRequest), NET_SUCCESS);
    secondClient.Login("player");
    EXPECT_EQ(secondClient.RequestResult(deleteRequest), NET_SUCCESS);
    secondClient.Login("player");
    EXPECT_EQ(firstClient.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2}).result,
              NET_NAME_REFUSED);
}

TEST_F(LoginServerTest, DeletedCharacterFreesName) {
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    client.Login("player");
    DeleteCharacterRequest deleteRequest = {};
    RenameCharacterRequest renameRequest = {.isPaid = 1};
    for (char16_t(*name)[CHARACTER_NAME_CHARS] : {&deleteRequest.name, &renameRequest.newName})
        SetText(*name, u"Hedda Quill");
    SetText(renameRequest.oldName, u"Josk Tarrow");
    EXPECT_EQ(client.RequestResult(renameRequest), NET_NAME_TAKEN);
    EXPECT_EQ(client.RequestResult(deleteRequest), NET_SUCCESS);
    EXPECT_EQ(client.RequestResult(renameRequest), NET_SUCCESS);
}

// Otherwise friends would confuse the name's new owner with the previous one.
TEST_F(LoginServerTest, ReusedNameIsReplacedInLists) {
    TestClient friendClient(*m_peer, MSG_PROTOCOL_LOGIN);
    friendClient.Login("friend");
    FriendAddRequest addRequest = {.category = FRIEND_FRIEND};
    for (char16_t(*name)[FRIEND_NAME_CHARS] : {&addRequest.characterName, &addRequest.friendName})
        SetText(*name, u"Josk Tarrow");
    EXPECT_EQ(friendClient.RequestResult(addRequest), NET_SUCCESS);
    friendClient.WaitFor<FriendMsg>();
    const auto renameCharacter = [&](const char * account, const char16_t * from, const char16_t * to) {
        TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
        client.Login(account);
        m_peer->Run([&] { m_peer->Accounts().FindOwner(from)->FindCharacter(from)->restriction = 1; });
        RenameCharacterRequest request = {};
        SetText(request.oldName, from), SetText(request.newName, to);
        EXPECT_EQ(client.RequestResult(request), NET_SUCCESS);
    };
    renameCharacter("player", u"Josk Tarrow", u"Corla Fenn");
    EXPECT_FALSE(friendClient.HasReceived<FriendMsg>()) << "name of another of his characters";
    renameCharacter("arena", u"Tove Brannock", u"Josk Tarrow");
    EXPECT_EQ(std::u16string(friendClient.WaitFor<FriendMsg>().name), u"Sorrel Vane");
}

TEST_F(LoginServerTest, MatchFromGuildHallReturnsThere) {
    constexpr u32 TOWN = 5, MATCH = 7;
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    login.Login("player");
    TravelRequest hallRequest = GameMakeTravelRequest(GAME_RETURN_MAP);
    m_peer->Run(
        [&] { hallRequest.key = m_peer->Game().states.Get<GameGuildRegistry>().guilds.front().hallKey; });
    const auto travelTo = [&](const TravelRequest & destination) {  // returns the map
        const auto travel = login.Request<TravelMsg>(destination);
        EXPECT_EQ(travel.result, NET_SUCCESS);
        TestClient game(*m_peer, MSG_PROTOCOL_GAME);
        game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
        return game.WaitFor<MissionInstanceMsg>().map;
    };
    travelTo(hallRequest), travelTo(GameMakeTravelRequest(MATCH));
    EXPECT_EQ(travelTo(GameMakeTravelRequest(GAME_RETURN_MAP)), GAME_GUILD_HALL_MAP);
    travelTo(GameMakeTravelRequest(TOWN)), travelTo(GameMakeTravelRequest(MATCH));
    EXPECT_EQ(travelTo(GameMakeTravelRequest(GAME_RETURN_MAP)), TOWN);
}

TEST_F(LoginServerTest, BotsCanBeFriendsOrIgnored) {
    constexpr u32 ALREADY_LISTED = 37;
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    client.Login("friend");
    const auto addToList = [&](const char16_t * name, u32 category) {
        FriendAddRequest request = {.category = category};
        SetText(request.characterName, name);
        SetText(request.friendName, name);
        return client.RequestResult(request);
    };
    EXPECT_EQ(addToList(u"Wren Hallow", FRIEND_FRIEND), ALREADY_LISTED) << "a default friend";
    EXPECT_NE(addToList(u"Nobody Atall", FRIEND_FRIEND), NET_SUCCESS);
    std::u16string memberName;
    m_peer->Run([&] {
        for (const GameGuild & guild : m_peer->Game().states.Get<GameGuildRegistry>().guilds)
            for (const GameGuildMember & guildMember : guild.members)
                if (guildMember.account.empty() && guildMember.status != FRIEND_OFFLINE)
                    memberName = guildMember.displayName;
    });
    ASSERT_FALSE(memberName.empty());
    EXPECT_EQ(addToList(memberName.c_str(), FRIEND_IGNORED), NET_SUCCESS);
    const auto received = client.WaitFor<FriendMsg>();
    EXPECT_EQ(std::u16string(received.characterName), memberName);
    EXPECT_EQ(addToList(memberName.c_str(), FRIEND_IGNORED), ALREADY_LISTED);
    EXPECT_EQ(client.RequestResult(FriendRemoveRequest{.account = received.account}), NET_SUCCESS);
    EXPECT_EQ(addToList(memberName.c_str(), FRIEND_FRIEND), NET_SUCCESS);
}

// Returns the status that a new friend of the bot on this map sees.
static u32 GetFriendStatus(Peer & peer, u32 map) {
    GamePlayer player;
    player.sendBytes = [](const std::vector<u8> &) {};
    peer.Run([&] {
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        player.account = &account, player.character = &account.characters.front();
        peer.Game().Enter(&player, {.map = map});
        peer.Game().SendWorld(&player);
    });
    TestClient client(peer, MSG_PROTOCOL_LOGIN);
    client.Login("friend");
    FriendAddRequest request = {.category = FRIEND_FRIEND};
    SetText(request.characterName, player.character->name.c_str());
    SetText(request.friendName, player.character->name.c_str());
    EXPECT_EQ(client.RequestResult(request), NET_SUCCESS);
    const u32 status = client.WaitFor<FriendMsg>().status;
    peer.Run([&] { peer.Game().Leave(&player); });
    return status;
}

// Random account keys can begin like those of bots.
TEST_F(LoginServerTest, FriendStatusIgnoresKeyPrefix) {
    constexpr u8 BOT_KEY_PREFIX = 0xFD;
    constexpr u32 TOWN = 5;
    m_peer->Run([&] { m_peer->Accounts().Find("player@sandbox.invalid")->key.bytes[0] = BOT_KEY_PREFIX; });
    EXPECT_EQ(GetFriendStatus(*m_peer, TOWN), u32{FRIEND_ONLINE});
}
TEST_F(LoginServerTest, CharacterCreationIsNoPresence) {
    EXPECT_EQ(GetFriendStatus(*m_peer, GAME_CREATION_MAP), u32{FRIEND_OFFLINE});
}

TEST_F(LoginServerTest, CharacterSlotsAreLimited) {
    constexpr u32 FEATURE_CHARACTER_SLOTS = 1, BOUGHT_SLOTS = 2, TOTAL_SLOTS = BOUGHT_SLOTS + 2,
                  NO_FREE_SLOT = 17;
    std::vector<u32> errors;
    GamePlayer player;
    player.sendBytes = [&](const std::vector<u8> & wire) {
        static const PeerMessageTable TABLE = [] {
            PeerMessageTable table;
            table.Add<CreateRefusedMsg>();
            return table;
        }();
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) > 0 && message.As<CreateRefusedMsg>())
            errors.push_back(message.As<CreateRefusedMsg>()->error);
    };
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("empty@sandbox.invalid");
        account.features[FEATURE_CHARACTER_SLOTS] = BOUGHT_SLOTS;
        player.peer = m_peer.get(), player.account = &account,
        player.character = &account.characterInCreation;
        m_peer->Game().Enter(&player, {.map = GAME_CREATION_MAP});
        for (const char16_t * name :
             {u"Anka Tull", u"Berta Tull", u"Cilla Tull", u"Dorit Tull", u"Edda Tull", u"Frida Tull"}) {
            if (!errors.empty()) account.characters.front().deletionSeconds = 3600;  // frees a slot
            CreateCharacter request = {};
            SetText(request.name, name);
            SendToGame(m_peer->Game(), player, request);
        }
        EXPECT_EQ(account.characters.size(), TOTAL_SLOTS) << "deleted character was removed";
        m_peer->Game().Leave(&player);
    });
    EXPECT_EQ(errors, std::vector{NO_FREE_SLOT});
}

TEST_F(LoginServerTest, NewCharacterBeginsInTownOfItsChapter) {
    constexpr struct {
        u8 chapter;
        const char16_t * name;
        u32 town;
    } CHARACTERS[] = {{1, u"Anka Tull", 5}, {2, u"Berta Tull", 51}, {3, u"Cilla Tull", 40}};
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        GamePlayer player;
        player.sendBytes = [](const std::vector<u8> &) {};
        player.peer = m_peer.get(), player.account = &account,
        player.character = &account.characterInCreation;
        m_peer->Game().Enter(&player, {.map = GAME_CREATION_MAP});
        for (const auto & [chapter, name, town] : CHARACTERS) {
            SendToGame(m_peer->Game(), player, CreateSetProfession{.chapter = chapter, .profession = 1});
            CreateCharacter request = {};
            SetText(request.name, name);
            SendToGame(m_peer->Game(), player, request);
            ASSERT_TRUE(account.characters.back().name == name);
            GameInstanceKey start;
            m_peer->FindDestination(account, account.characters.back(),
                                    GameMakeTravelRequest(GAME_RETURN_MAP), &start);
            EXPECT_EQ(start.map, town) << u32{chapter};
        }
        m_peer->Game().Leave(&player);
    });
}

// Also after a new login outside of towns.
TEST_F(LoginServerTest, RoadLeadsBackToTheSameTown) {
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    login.Login("friend");
    const auto enter = [&](u32 map) {  // 0: the last map, as after a login
        const auto travel = login.Request<TravelMsg>(GameMakeTravelRequest(map));
        TestClient game(*m_peer, MSG_PROTOCOL_GAME);
        game.Request<MissionInstanceMsg>(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
        u32 destination = 0;
        m_peer->Run([&] {
            const GamePlayer & player = *m_peer->Game().FindPlayer(u"Ilsa Wend");
            destination =
                GameGetPortalDestination(player, GameGetMap(player.instance->key.map).portals.at(0));
        });
        return destination;
    };
    for (const MapToFile & town : MAP_TO_FILE) {
        const GamePortal & road = GameGetMap(town.map).portals.at(0);
        const bool isReachable = std::ranges::count(MAPS_WITHOUT_TRAVEL, town.map) == 0;
        if (!GameIsOutpost(town.map) || !isReachable || road.radius <= 0) continue;
        enter(town.map);
        EXPECT_EQ(enter(road.map), town.map);
        for (u32 i = 0; i < 2; ++i) EXPECT_EQ(enter(GAME_RETURN_MAP), town.map);
    }
}

// The cape is hidden only if it would cover the clothes of a new character.
TEST_F(LoginServerTest, PaidGuildCapeIsShown) {
    constexpr u32 CAPE_FLAGS = DisplayBits(DISPLAY_CAPE, DISPLAY_IN_OUTPOSTS | DISPLAY_OUTSIDE),
                  ALL_FLAGS = DisplayBits(DISPLAY_PIECES, 1) - 1, TOWN = 5;
    u32 displayFlags = 0;
    std::map<u32, u32> capeVisibilities;  // by agent
    const auto enter = [&](GamePlayer & player, PeerAccount & account, PeerCharacter & character, u32 map) {
        player.peer = m_peer.get(), player.account = &account, player.character = &character;
        player.sendBytes = [&](const std::vector<u8> & wire) {
            static const PeerMessageTable TABLE = [] {
                PeerMessageTable table;
                table.Add<DisplayFlagsMsg>(), table.Add<CharUpdateMsg>();
                return table;
            }();
            PeerMessage message;
            if (PeerDecode(TABLE, wire, &message) <= 0) return;
            if (const auto * msg = message.As<DisplayFlagsMsg>()) displayFlags = msg->flags;
            if (const auto * msg = message.As<CharUpdateMsg>(); msg && msg->kind == CHAR_UPDATE_COLORS)
                capeVisibilities[msg->agent] = msg->value;
        };
        m_peer->Game().Enter(&player, {.map = map});
        m_peer->Game().SendWorld(&player);
    };
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        PeerAccount & memberAccount = *m_peer->Accounts().Find("friend@sandbox.invalid");
        GamePlayer creator, leader, member;
        enter(creator, account, account.characterInCreation, GAME_CREATION_MAP);
        CreateCharacter request = {};
        SetText(request.name, u"Anka Tull");
        SendToGame(m_peer->Game(), creator, request);
        m_peer->Game().Leave(&creator);

        enter(leader, account, *account.FindCharacter(u"Anka Tull"), TOWN);
        EXPECT_EQ(displayFlags, ALL_FLAGS & ~CAPE_FLAGS);
        EXPECT_EQ(capeVisibilities[leader.agentId], 0u);
        enter(member, memberAccount, memberAccount.characters.front(), TOWN);
        EXPECT_EQ(displayFlags, ALL_FLAGS);
        EXPECT_EQ(capeVisibilities[member.agentId], 1u);
        ChatSay command = {};
        SetText(command.text, u"/rank 5");
        SendToGame(m_peer->Game(), leader, command);
        m_peer->Game().Run([&] { EXPECT_EQ(GameGuildSetTabard(leader, {.emblem = 7}), 0u); });
        EXPECT_EQ(capeVisibilities[leader.agentId], 1u);
        m_peer->Game().Leave(&leader);
        m_peer->Game().Leave(&member);
    });
}

TEST_F(LoginServerTest, BotFriendIsOnTheMapWhereMet) {
    constexpr u32 CAPITAL = 31;
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    client.Login("player");
    GamePlayer player;
    player.sendBytes = [](const std::vector<u8> &) {};
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        player.peer = m_peer.get(), player.account = &account, player.character = &account.characters.front();
        m_peer->Game().Enter(&player, {.map = CAPITAL});
        m_peer->Game().SendWorld(&player);
    });
    FriendMsg received;
    do received = client.WaitFor<FriendMsg>();
    while (received.name[0] && received.map != CAPITAL);
    EXPECT_EQ(std::u16string(received.name), u"Wren Hallow");
    m_peer->Run([&] { m_peer->Game().Leave(&player); });
}

// Otherwise the store would count the used ones as available.
TEST_F(LoginServerTest, UsedFeaturesAreDeductedAtLogin) {
    constexpr u32 FEATURE_MAKEOVERS = 101, BOUGHT = 5;
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("friend@sandbox.invalid");
        GamePlayer player;
        player.account = &account, player.character = &account.characters.front();
        player.sendBytes = [](const std::vector<u8> &) {};
        account.features[FEATURE_MAKEOVERS] = BOUGHT;
        for (u32 i = 0; i < BOUGHT; ++i) EXPECT_TRUE(GameTryUseFeature(player, FEATURE_MAKEOVERS));
        EXPECT_FALSE(GameTryUseFeature(player, FEATURE_MAKEOVERS));
    });
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    const LoginMsg received = client.Login("friend");
    for (u32 i = 0; i < received.features.count; ++i)
        if (received.features.items[i].feature == FEATURE_MAKEOVERS)
            EXPECT_EQ(received.features.items[i].count, 0u);
}

// The servers can be stopped at any time.
TEST_F(LoginServerTest, GuildsSurviveRestart) {
    const auto getGuildName = [&](const char * account) {
        std::u16string name;
        m_peer->Run([&] {
            const GameGuild * const guild =
                m_peer->Game().states.Get<GameGuildRegistry>().FindByMember(account);
            if (guild) name = guild->name;
        });
        return name;
    };
    m_peer->Advance(1);
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN), founder(*m_peer, MSG_PROTOCOL_LOGIN),
        game(*m_peer, MSG_PROTOCOL_GAME);
    login.Login("player");
    ChangeEmailRequest changeRequest = {};
    SetText(changeRequest.address, u"sorrel@sandbox.invalid");
    m_peer->Run([&] { m_peer->Accounts().Find("player@sandbox.invalid")->SetPassword("lantern:"); });
    login.Encrypt("lantern", &changeRequest.password);
    EXPECT_EQ(login.RequestResult(changeRequest), NET_WRONG_PASSWORD);
    login.Encrypt("lantern:", &changeRequest.password);
    EXPECT_EQ(login.RequestResult(changeRequest), NET_SUCCESS);

    founder.Login("friend");
    const auto travel = founder.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    game.Request<GamePong>(GamePing{});
    m_peer->Advance(1);  // saves the current state
    m_peer->Run([&] {
        m_peer->Game().Run([&] {
            GamePlayer & player = *m_peer->Game().Instances().front().players.front();
            EXPECT_EQ(GameGuildCreate(player, u"Quay Cats", u"CATS"), 0u);
        });
    });
    Restart();
    EXPECT_EQ(getGuildName("sorrel@sandbox.invalid"), u"Lamplighters");
    EXPECT_EQ(getGuildName("friend@sandbox.invalid"), u"Quay Cats");
}

TEST(ServerListener, ClockStartsWithService) {
    constexpr u32 START_DELAY_MS = 30;
    struct Clock : PeerService {
        void OnMessage(PeerClient &, const PeerMessage &) override {}
        void OnTimeElapsed(u32 ms) override { passedMs += ms; }
        std::atomic<u32> passedMs{0};
    } clock;
    const PeerKey key;
    const PeerMessageTable table;
    PeerListener listener(&clock, key, table);
    HostSleep(START_DELAY_MS);  // a slow start: saved data has not been loaded yet
    EXPECT_EQ(clock.passedMs, 0u);
    listener.Start();
    EXPECT_TRUE(TestUntil([&] { return clock.passedMs != 0; }));
}

TEST_F(LoginServerTest, TravelEntersInstance) {
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest playRequest = {};
    SetText(playRequest.name, u"Sorrel Vane");
    EXPECT_EQ(login.Request<TravelMsg>(TravelRequest{.map = 5}).result, NET_SESSION_EXPIRED);
    login.Login("player");
    EXPECT_EQ(login.RequestResult(playRequest), NET_SUCCESS);
    for (const u32 map : {20u, 27u})  // a ship and a landmark have no map
        EXPECT_NE(login.Request<TravelMsg>(TravelRequest{.map = map, .territory = 2}).result, NET_SUCCESS)
            << map;
    const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 0, .territory = 2, .language = 2});
    EXPECT_EQ(travel.result, NET_SUCCESS);
    EXPECT_EQ(AddrGetPort(travel.server), m_peer->GetPort());

    const GameEnterRequest enterRequest = {.tokenA = travel.tokenA, .tokenB = travel.tokenB};
    const auto countPlayers = [&] {
        u32 count = 0;
        m_peer->Run([&] {
            for (const GameInstance & instance : m_peer->Game().Instances())
                for (const GamePlayer * player : instance.players) count += !player->isBot;
        });
        return count;
    };
    TestClient game(*m_peer, MSG_PROTOCOL_GAME);
    game.Send(enterRequest);
    EXPECT_EQ(game.Request<GamePong>(GamePing{.time = 77}).time, 77u);
    const auto instance = game.WaitFor<MissionInstanceMsg>();
    EXPECT_EQ(instance.map, travel.map);
    EXPECT_EQ(instance.language, 2u);
    EXPECT_EQ(countPlayers(), 1u);
    EXPECT_EQ(login.Request<DistrictCountsMsg>(GetDistrictCountsRequest{.map = travel.map}).counts.count,
              DISTRICT_LANGUAGES);
    {
        // Returns to the same instance, and ends the previous connection.
        TestClient reconnected(*m_peer, MSG_PROTOCOL_GAME);
        reconnected.Send(enterRequest);
        EXPECT_TRUE(TestUntil([&] { return !game.IsConnected(); }));
        EXPECT_EQ(countPlayers(), 1u);
    }
    EXPECT_TRUE(TestUntil([&] { return countPlayers() == 0; }));
    TestClient stranger(*m_peer, MSG_PROTOCOL_GAME);
    stranger.Send(GameEnterRequest{.tokenA = 1});
    EXPECT_TRUE(TestUntil([&] { return !stranger.IsConnected(); }));

    Restart();  // without leaving the game, so the ticket stays valid
    {
        TestClient restored(*m_peer, MSG_PROTOCOL_GAME);
        restored.Send(enterRequest);
        EXPECT_EQ(restored.WaitFor<MissionInstanceMsg>().map, travel.map);
        restored.Send(MissionLeave{});
        restored.Request<GamePong>(GamePing{});
    }
    EXPECT_TRUE(TestUntil([&] { return countPlayers() == 0; }));
    m_peer->Run([&] {
        const auto & saveData =
            m_peer->Accounts().FindOwner(u"Sorrel Vane")->FindCharacter(u"Sorrel Vane")->saveData;
        EXPECT_FALSE(saveData.contains("ticket"));
    });

    TestClient lastLogin(*m_peer, MSG_PROTOCOL_LOGIN);  // a deleted character cannot return
    lastLogin.Login("player");
    const auto ticket = lastLogin.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    DeleteCharacterRequest deleteRequest = {};
    SetText(deleteRequest.name, u"Sorrel Vane");
    EXPECT_EQ(lastLogin.RequestResult(deleteRequest), NET_SUCCESS);
    lastLogin.Login("player");
    TestClient deletedPlayer(*m_peer, MSG_PROTOCOL_GAME);
    deletedPlayer.Send(GameEnterRequest{.tokenA = ticket.tokenA, .tokenB = ticket.tokenB});
    EXPECT_TRUE(TestUntil([&] { return !deletedPlayer.IsConnected(); }));
}

TEST_F(LoginServerTest, SilentPlayerIsDisconnectedUnlessLoading) {
    constexpr u32 SECONDS = 70;
    m_peer->Advance(1);
    const auto enterGame = [&](const char * account) {
        TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
        login.Login(account);
        const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
        auto game = std::make_unique<TestClient>(*m_peer, MSG_PROTOCOL_GAME);
        game->Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
        EXPECT_EQ(game->WaitFor<MissionInstanceMsg>().map, 5u);
        return game;
    };
    const auto loadingClient = enterGame("arena");
    m_peer->Run([&] { m_peer->Game().Instances().front().players.front()->sendBytes = [](const auto &) {}; });
    const auto pingingClient = enterGame("player"), silentClient = enterGame("friend");
    m_peer->Run([&] {
        for (const char16_t * name : {u"Sorrel Vane", u"Ilsa Wend"}) {
            GamePlayer * const player = m_peer->Game().FindPlayer(name);
            player->sendBytes = [](const auto &) {};
            m_peer->Game().SendWorld(player);
        }
    });
    for (u32 second = 0; second < SECONDS; ++second) {
        pingingClient->Request<GamePong>(GamePing{});
        m_peer->Advance(1000);
    }
    EXPECT_TRUE(TestUntil([&] { return !silentClient->IsConnected(); }));
    EXPECT_TRUE(pingingClient->IsConnected());
    EXPECT_TRUE(loadingClient->IsConnected());
}

TEST_F(LoginServerTest, ProgressSurvivesKilledServer) {
    constexpr u32 GOLD = 4711, LEVEL = 3;
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN), game(*m_peer, MSG_PROTOCOL_GAME);
    login.Login("player");
    const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    game.Request<GamePong>(GamePing{});
    m_peer->Advance(1);
    m_peer->Run([&] {
        GamePlayer * const player = m_peer->Game().Instances().front().players.front();
        m_peer->Game().SendWorld(player);
        GameSetGold(*player, GOLD);
        GameGainExperience(*player, CharLevelGetExperience(LEVEL));
    });
    EXPECT_TRUE(TestUntil([&] {              // the disk may still be busy with the previous save
        game.Request<GamePong>(GamePing{});  // otherwise the connection times out, which also saves
        m_peer->Advance(30000);
        PeerAccounts savedAccounts(m_folder.File("accounts"));
        PeerCharacter & character = *savedAccounts.FindOwner(u"Sorrel Vane")->FindCharacter(u"Sorrel Vane");
        const std::string & items = character.saveData["items"];
        CharSummary summary;  // of the character selection
        CharSummaryRead(static_cast<u32>(character.summary.size()), character.summary.data(), &summary);
        return items.size() >= sizeof(GOLD) && MemLoad<u32>(items.data()) == GOLD && summary.level == LEVEL;
    }));
}

static std::atomic<bool> s_isDiskSlow;
static std::atomic<u32> s_saveCount;  // number of completed saves
static u32 s_stepsLeft;               // disk operations until the process is killed; 0: never
static void CountDiskOperation() {
    if (s_stepsLeft && !--s_stepsLeft) raise(SIGKILL);
}

// Replaces the system's function.
extern "C" {
int fsync(int) {
    CountDiskOperation();
    EXPECT_TRUE(TestUntil([] { return !s_isDiskSlow; }));
    ++s_saveCount;
    return 0;
}
int rename(const char * from, const char * to) noexcept {
    CountDiskOperation();
    return renameat(AT_FDCWD, from, AT_FDCWD, to);
}
int link(const char * from, const char * to) noexcept {
    CountDiskOperation();
    return linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
}
int unlink(const char * path) noexcept {
    CountDiskOperation();
    return unlinkat(AT_FDCWD, path, 0);
}
}

// At any time, the current file and its spare copy both contain all older accounts.
TEST(SavedAccounts, SurviveKillAtAnyStepOfSaving) {
    constexpr int DONE = 7;
    const TestFolder folder;
    const std::string path = folder.File("accounts"), old = "old@sandbox.invalid";
    const auto save = [&](const std::string & name) {
        PeerAccounts accounts(path);
        for (const char * suffix : {"", "2", "3"}) accounts.Add(name + suffix, ""), accounts.Save();
    };
    save(old);
    int result = 0;
    for (u32 steps = 1; result != DONE; ++steps) {
        TestProcess servers([&] {
            s_stepsLeft = steps;
            save(std::to_string(steps));
            return DONE;
        });
        result = servers.Wait();
        ASSERT_TRUE(result == DONE || result == -SIGKILL) << result;

        const TestFolder copy;
        const std::string damaged = copy.File("accounts");
        std::filesystem::copy(folder.Path(), copy.Path(), std::filesystem::copy_options::recursive);
        EXPECT_TRUE(PeerAccounts(damaged).Find(old)) << steps;
        std::filesystem::remove(damaged + ".new");
        std::filesystem::resize_file(damaged, std::filesystem::file_size(damaged) / 2);
        EXPECT_TRUE(PeerAccounts(damaged).Find(old)) << steps << ", damaged file";
    }
}

// Some players never stop their servers.
TEST(SavedAccounts, KeepSpareCopyOfLastHour) {
    const TestFolder folder;
    const std::string path = folder.File("accounts");
    {
        PeerAccounts accounts(path);
        for (const char * name : {"spring", "summer", "autumn", "winter"}) {
            const std::string spare = path + ".before";
            if (std::filesystem::exists(spare))
                std::filesystem::last_write_time(spare, std::filesystem::last_write_time(spare) -
                                                            std::chrono::hours(2));
            accounts.Add(name, ""), accounts.Save(), accounts.MarkChanged();
            EXPECT_TRUE(TestUntil([&] { return accounts.NeedsSave(); })) << "written to disk";
        }
    }
    std::filesystem::resize_file(path, 0);
    PeerAccounts accounts(path);
    EXPECT_TRUE(accounts.Find("autumn"));
    EXPECT_FALSE(accounts.Find("winter")) << "not a spare copy";
}

TEST_F(LoginServerTest, SlowDiskDoesNotBlockPlayers) {
    const std::string name = "anna@sandbox.invalid";
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    const auto isSaved = [&] {  // and no disk operation is pending
        bool isIdle = false;
        m_peer->Run([&] { m_peer->Accounts().MarkChanged(), isIdle = m_peer->Accounts().NeedsSave(); });
        return isIdle && std::filesystem::exists(m_folder.File("accounts"));
    };
    EXPECT_TRUE(TestUntil(isSaved));
    s_isDiskSlow = true;
    const u32 previousSaveCount = s_saveCount;
    m_peer->Run([&] { m_peer->Accounts().Add(name, "x"), m_peer->Accounts().MarkChanged(); });
    m_peer->Advance(50);
    EXPECT_EQ(client.Login("player").result, NET_SUCCESS);
    EXPECT_EQ(s_saveCount, previousSaveCount);
    EXPECT_TRUE(PeerAccounts(m_folder.File("accounts")).Find(name)) << "completely saved";
    m_peer->Run(
        [&] { m_peer->Accounts().Add("bert@sandbox.invalid", "x"), m_peer->Accounts().MarkChanged(); });
    m_peer->Advance(50);
    EXPECT_EQ(client.Login("player").result, NET_SUCCESS) << "the next save does not block either";
    s_isDiskSlow = false;
}

TEST_F(LoginServerTest, SimulatedFaultsOccurOnce) {
    TestClient client(*m_peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest playRequest = {};
    SetText(playRequest.name, u"Sorrel Vane");
    client.Login("player");
    const auto addFault = [&](PeerFault::Kind kind, u32 value = 0) {
        m_peer->Run(
            [&] { m_peer->Fail({.messageId = PlayCharacterRequest::ID, .kind = kind, .value = value}); });
    };
    addFault(PeerFault::REFUSE, 77);
    EXPECT_EQ(client.RequestResult(playRequest), 77u);
    addFault(PeerFault::IGNORE);
    client.Send(playRequest);
    EXPECT_EQ(client.RequestResult(playRequest), NET_SUCCESS);
    EXPECT_FALSE(client.HasReceived<ResultMsg<PlayCharacterRequest::ID>>());

    m_peer->Advance(1);
    addFault(PeerFault::DELAY, 3250);
    client.Send(playRequest);
    m_peer->Advance(3249);
    client.IsConnected();
    EXPECT_FALSE(client.HasReceived<ResultMsg<PlayCharacterRequest::ID>>());
    m_peer->Advance(1);
    EXPECT_EQ(client.WaitFor<ResultMsg<PlayCharacterRequest::ID>>().result, NET_SUCCESS);
    addFault(PeerFault::DISCONNECT_AFTER);
    client.Send(playRequest);
    EXPECT_TRUE(TestUntil([&] { return !client.IsConnected(); }));
    EXPECT_FALSE(client.HasReceived<ResultMsg<PlayCharacterRequest::ID>>());
}

// Each party has its own mission, which continues after a lost connection.
TEST_F(LoginServerTest, EachPartyHasItsOwnMission) {
    m_peer->Advance(1);
    m_peer->Run([&] {
        PeerGame & game = m_peer->Game();
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        PeerCharacter & character = account.characters.front();
        GameInstanceKey firstKey, secondKey;
        const TravelRequest mission = GameMakeTravelRequest(MAP_BREAKWATER);
        EXPECT_EQ(m_peer->FindDestination(account, character, mission, &firstKey), NET_SUCCESS);
        m_peer->AddTicket(account, character, firstKey);
        EXPECT_EQ(m_peer->FindDestination(account, character, mission, &secondKey), NET_SUCCESS);
        EXPECT_NE(firstKey.district, secondKey.district);

        bool isInCinematic = false;
        const auto visitAndKillMonster = [&] {  // returns the number of monsters, then kills one
            GamePlayer player;
            player.account = &account, player.character = &character, player.peer = m_peer.get();
            player.sendBytes = [](const std::vector<u8> &) {};
            game.Enter(&player, firstKey);
            game.SendWorld(&player);
            for (u32 ms = 0; ms < 2000; ms += 50) game.Tick(50);
            isInCinematic = GameIsInCinematic(*player.instance);
            std::vector<u32> monsterIds;
            for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
                if (agent.team == GAME_TEAM_MONSTERS && !agent.IsDead()) monsterIds.push_back(id);
            game.Run([&] { GameKill(*player.instance, *GameFindAgent(*player.instance, monsterIds.at(0))); });
            game.Leave(&player);
            return monsterIds.size();
        };
        const usize monsterCount = visitAndKillMonster();
        EXPECT_TRUE(isInCinematic);
        EXPECT_EQ(visitAndKillMonster(), monsterCount - 1) << "mission has not restarted";
        EXPECT_FALSE(isInCinematic) << "cinematic without viewers must not block the mission";
        m_peer->RemoveTickets(character);
        game.Tick(50);
        EXPECT_TRUE(game.Instances().empty()) << "has left permanently";
    });
}

// Otherwise the next party would wait for the absent member as its opponent, and win without a fight.
TEST_F(LoginServerTest, MatchOfAbsentMemberIsNotReused) {
    constexpr u32 ARENA = 7, TIDETURN = 25, MAX_WAIT_MS = 20000;
    m_peer->Advance(1);
    m_peer->Run([&] {
        PeerGame & game = m_peer->Game();
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        GamePlayer leader, member;
        const auto enter = [&](GamePlayer & player, PeerCharacter & character, const GameInstanceKey & key) {
            player.account = &account, player.character = &character, player.peer = m_peer.get();
            player.sendBytes = [](const std::vector<u8> &) {};
            game.Enter(&player, key);
            game.SendWorld(&player);
        };
        PeerCharacter & character = account.characters.front();
        enter(leader, character, {.map = TIDETURN, .district = 1});
        enter(member, account.characters.back(), {.map = TIDETURN, .district = 1});
        game.Run([&] { GamePartyMerge(*GameGetParty(member), *GameGetParty(leader)); });
        game.Leave(&member);  // loses the connection
        game.Run([&] { GamePartyTravel(*GameGetParty(leader), GameMakeTravelRequest(ARENA)); });
        const GameInstanceKey match = GameFindDepartedGroup(game, character)->instanceKey;
        game.Leave(&leader);
        enter(leader, character, match);
        SendToGame(game, leader, MissionLeave{});
        game.Leave(&leader);
        GameInstanceKey nextMatch;
        EXPECT_EQ(m_peer->FindDestination(account, character, GameMakeTravelRequest(ARENA), &nextMatch),
                  NET_SUCCESS);
        enter(leader, character, nextMatch);
        for (u32 ms = 0; ms < MAX_WAIT_MS + 500; ms += 50) game.Tick(50);
        EXPECT_EQ(leader.instance->players.size(), 2u) << "no opponent";
        game.Leave(&leader);
    });
}

TEST_F(LoginServerTest, ShopClothesAreDeliveredOnce) {
    constexpr u32 FEATURE_THREE_PACKS = 232, PIECES = 6;  // a feature of the account
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        account.features[FEATURE_THREE_PACKS] = 1;
        for (u32 visit = 0; visit < 2; ++visit) {
            GamePlayer player;
            player.account = &account, player.character = &account.characters.front();
            player.sendBytes = [](const std::vector<u8> &) {};
            m_peer->Game().Enter(&player, {.map = 5});
            m_peer->Game().SendWorld(&player);
            const auto isShopClothes = [](const GameItem & item) {
                return item.def >= GAME_ITEM_SHOP_CLOTHES;
            };
            EXPECT_EQ(std::ranges::count_if(GameGetInventory(player).storage->items, isShopClothes), PIECES);
            m_peer->Game().Leave(&player);
        }
    });
}

// Functions that search the account for the character must not fail.
TEST_F(LoginServerTest, UnfinishedCharacterCannotTravel) {
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN), game(*m_peer, MSG_PROTOCOL_GAME);
    login.Login("player");
    const auto travel = login.Request<TravelMsg>(TravelRequest{.gameType = MISSION_GAME_CREATION});
    EXPECT_EQ(travel.map, GAME_CREATION_MAP);
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    ChatSay say = {};
    SetText(say.text, u"/travel 5");
    game.Send(say);
    game.Request<GamePong>(GamePing{});
    m_peer->Run([&] {
        const GamePlayer & player = *m_peer->Game().Instances().front().players.front();
        GameInstanceKey town;
        m_peer->FindDestination(*player.account, *player.character, GameMakeTravelRequest(5), &town);
        EXPECT_FALSE(m_peer->Game().isPlayerExpected(town));
    });
}

TEST_F(LoginServerTest, TicketsPerAccountAreLimited) {
    constexpr u32 MATCH = 7, TICKETS = 20;
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    login.Login("player");
    std::vector<GameEnterRequest> tickets;
    while (tickets.size() < TICKETS) {
        const auto travel = login.Request<TravelMsg>(GameMakeTravelRequest(MATCH));
        tickets.push_back({.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    }
    TestClient evictedClient(*m_peer, MSG_PROTOCOL_GAME), game(*m_peer, MSG_PROTOCOL_GAME);
    evictedClient.Send(tickets.front());
    EXPECT_TRUE(TestUntil([&] { return !evictedClient.IsConnected(); }));
    game.Send(tickets.back());
    EXPECT_EQ(game.WaitFor<MissionInstanceMsg>().map, MATCH);
}

// Files that are only requested when they are drawn are downloaded last.
TEST(ServerTravel, FirstDownloadIncludesPlayersClothes) {
    Peer peer({.keyFolder = TestPeerKeyFolder(),
               .contentFolder = "build/release/topics/sandbox",
               .contentList = "build/release/sandbox.list",
               .mapFolder = "build/release/topics/prepared"});
    TestClient login(peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest play = {};
    SetText(play.name, u"Sorrel Vane");
    login.Login("player");
    EXPECT_EQ(login.RequestResult(play), NET_SUCCESS);
    const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    TestClient game(peer, MSG_PROTOCOL_GAME);
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    EXPECT_EQ(game.WaitFor<MissionInstanceMsg>().map, 5u);
    const auto files = game.WaitFor<MissionFilesMsg>().files;
    const u32 robe = TradeClothesFileId(FEMALE, LANTERNS, TORSO), hair = HairFileId(FEMALE, 0);
    for (const u32 fileId : {u32{MAP_TOWN}, robe, robe + 1, robe + 2})
        EXPECT_EQ(std::ranges::count(files, fileId), 1) << fileId;
    EXPECT_TRUE(std::ranges::any_of(
        files, [=](u32 file) { return file > hair && file < CapeFileId(MALE) && file % 10 == 1; }));
}
