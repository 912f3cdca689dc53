// The login server, over real sockets and from the outside.
#include "host/system/thread.h"
#include "qv/const/conststore.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/msclicreate.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemission.h"
#include "testclient.h"
#include "testlib/process.h"
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

template <u32 N>
static void Put(char16_t (&dest)[N], const char16_t * text) {
    StrCopy(dest, text, N);
}

class PeerLogin : public testing::Test {
protected:
    void Restart() {
        m_peer.reset();
        m_peer = std::make_unique<Peer>(PeerOptions{.folder = m_folder.Path(), .keys = TestPeerKeys()});
    }
    PeerLogin() { Restart(); }

    TestFolder m_folder;
    std::unique_ptr<Peer> m_peer;
};

TEST_F(PeerLogin, EachAccountMeetsWhatItIsThereFor) {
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
    for (const auto & one : CASES) {
        TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
        EXPECT_EQ(caller.Login(one.name, one.password).result, one.result) << one.name;
        for (u32 i = 0; i < one.characters; ++i) {
            EXPECT_TRUE(caller.HasReceived<CharacterMsg>());
            caller.WaitFor<CharacterMsg>();
        }
        EXPECT_FALSE(caller.HasReceived<CharacterMsg>());
    }
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    EXPECT_EQ(caller.Login("licence").eulaVersion, 0u);
    EXPECT_NE(caller.Login("player").eulaVersion, 0u);
    EXPECT_EQ(u64{caller.Login("trial").accessMask}, 0u);
    EXPECT_EQ(caller.Login("card").hasMatrixCard, 1u);
    VerifyMatrixAnswerRequest matrix = {};
    Put(matrix.answer, u"245518");
    EXPECT_EQ(caller.RequestResult(matrix), NET_SUCCESS);
    matrix.answer[5] = '7';
    EXPECT_EQ(caller.RequestResult(matrix), NET_WRONG_CODE);
    caller.Login("mail");
    EXPECT_EQ(caller.WaitFor<EmailStatusMsg>().status, NET_MAIL_VALIDATION_RETURNED);

    VerifySecurityCodeRequest code = {};
    for (const char16_t * text : {u"654321", u"123456"}) {
        caller.SendLogin("code", "sandbox");
        caller.WaitFor<SecurityCodeNeededMsg>();
        Put(code.code, text);
        EXPECT_EQ(caller.Request<LoginMsg>(code).result, u32{text[0] == '1' ? NET_SUCCESS : NET_WRONG_CODE});
    }
    caller.SendLogin("two", "sandbox");
    SelectGameAccountRequest choice = {};
    const auto games = caller.WaitFor<GameAccountsMsg>();
    ASSERT_EQ(games.names.count, 2u);
    Put(choice.name, games.names.items[1].text);
    EXPECT_EQ(std::u16string(caller.Request<LoginMsg>(choice).accountName), choice.name);
}

TEST(PeerAccounts, AFormerFileLosesNoCampaign) {
    const struct {
        u64 previous, access, access2;
    } CASES[] = {
        {0x3E, 0x7, STORE_EXPANSION | STORE_TALES}, {0x9, 0x5, 0}, {0, 0, 0}};  // 0x9: bought the first
    for (const auto & one : CASES) {
        const TestFolder folder;
        const std::string path = folder.File("accounts");
        {
            PeerAccounts accounts(path);
            PeerAccount & player = *accounts.Find("player@sandbox.invalid");
            player.access = one.previous;
            player.access2 = 0;
            accounts.Changed();
        }
        FILE * const file = fopen(path.c_str(), "r+b");
        fseek(file, sizeof("accounts of the sandbox, version ") - 1, SEEK_SET);
        fputc('3', file);
        fclose(file);
        PeerAccounts accounts(path);
        EXPECT_EQ(accounts.Find("player@sandbox.invalid")->access, one.access);
        EXPECT_EQ(accounts.Find("player@sandbox.invalid")->access2, one.access2);
    }
}

TEST_F(PeerLogin, AccountsOutliveTheServer) {
    NetKey token;
    {
        TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
        CreateAccountRequest create = {};
        caller.Seal("new@sandbox.invalid:a:long secret", &create.credentials);
        EXPECT_EQ(caller.Request<CreateAccountMsg>(create).result, NET_SUCCESS);
        EXPECT_EQ(caller.Request<CreateAccountMsg>(create).result, NET_EMAIL_TAKEN);
        SavePrefsRequest prefs = {.part0 = {512, {7}}, .part1 = {3, {1, 2, 3}}};
        EXPECT_EQ(caller.RequestResult(prefs), NET_SUCCESS);

        token = caller.Login("player").token;
        RenameCharacterRequest rename = {.isPaid = 1};
        Put(rename.oldName, u"Josk Tarrow");
        for (const char16_t * taken :
             {u"sorrel vane", u"wren hallow", u"loud larkin", u"emmet sool", u"corvin dace"}) {
            Put(rename.newName, taken);
            EXPECT_EQ(caller.RequestResult(rename), NET_NAME_TAKEN);
        }
        Put(rename.newName, u"Corla Fenn");
        EXPECT_EQ(caller.RequestResult(rename), NET_SUCCESS);
        Put(rename.oldName, u"Corla Fenn");
        Put(rename.newName, u"Corla Venn");
        EXPECT_EQ(caller.RequestResult(rename), NET_NAME_REFUSED);  // one was paid for
        DeleteCharacterRequest remove = {};
        Put(remove.name, u"Hedda Quill");
        EXPECT_EQ(caller.RequestResult(remove), NET_SUCCESS);

        TestClient again(*m_peer, MSG_PROTOCOL_LOGIN);  // resumes the session on another connection
        EXPECT_EQ(again.RequestResult(remove), NET_SESSION_EXPIRED);
        EXPECT_EQ(again.Request<LoginMsg>(LoginRequest{.token = token}).result, NET_SUCCESS);
        EXPECT_EQ(again.Request<LoginMsg>(LoginRequest{}).result, NET_SESSION_EXPIRED);
    }
    Restart();
    const std::vector<u8> file = TestReadFile(m_folder.File("accounts"));
    const std::string kept(file.begin(), file.end());
    EXPECT_EQ(kept.find("long secret"), std::string::npos);
    EXPECT_EQ(kept.find(std::string(std::begin(token.bytes), std::end(token.bytes))), std::string::npos);
    {
        TestClient playing(*m_peer, MSG_PROTOCOL_LOGIN);  // his game goes on
        EXPECT_EQ(playing.Request<LoginMsg>(LoginRequest{.token = token}).result, NET_SUCCESS);
        playing.Send(LogoutRequest{});
        EXPECT_EQ(playing.Request<LoginMsg>(LoginRequest{.token = token}).result, NET_SESSION_EXPIRED);
        while (playing.HasReceived<CharacterMsg>()) playing.WaitFor<CharacterMsg>();
    }
    m_peer->Run([&] {
        const PeerAccount * created = m_peer->Accounts().Find("new@sandbox.invalid");
        ASSERT_TRUE(created);
        EXPECT_EQ(created->prefs.size(), 515u);
        EXPECT_TRUE(m_peer->Accounts().FindOwner(u"corla fenn"));
    });
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    EXPECT_EQ(caller.Login("new", "a:long secret").result, NET_SUCCESS);
    while (caller.HasReceived<CharacterMsg>()) caller.WaitFor<CharacterMsg>();
    caller.Login("player");
    for (u32 i = 0; i < 2; ++i)
        EXPECT_NE(std::u16string(caller.WaitFor<CharacterMsg>().name), u"Hedda Quill");
    EXPECT_FALSE(caller.HasReceived<CharacterMsg>());

    // The disk has lost a page of it, its beginning, or all: nobody is gone, and nothing that could be read is thrown away.
    m_peer.reset();
    const std::vector<u8> whole = TestReadFile(m_folder.File("accounts"));
    const struct {
        size_t from, zeros, size;
        const char * aside;
    } DAMAGES[] = {{whole.size() / 2, 1000, whole.size(), "accounts.4"},
                   {0, 100, whole.size(), "accounts.old"},
                   {0, whole.size(), whole.size(), "accounts.old.2"},
                   {0, 0, 0, "accounts.old.3"}};
    for (const auto & one : DAMAGES) {
        std::vector<u8> damaged = whole;
        std::fill_n(damaged.begin() + static_cast<i64>(one.from), one.zeros, u8{0});
        damaged.resize(one.size);
        TestWriteFile(m_folder.File("accounts"), damaged.data(), damaged.size());
        {
            PeerAccounts again(m_folder.File("accounts"));
            EXPECT_TRUE(again.Find("new@sandbox.invalid") && again.FindOwner(u"corla fenn")) << one.aside;
            EXPECT_EQ(TestReadFile(m_folder.File(one.aside)), damaged) << one.aside;
        }
        EXPECT_NE(TestReadFile(m_folder.File("accounts")), damaged) << one.aside;
    }

    const std::string other = "accounts of the sandbox, version 9\n";
    TestWriteFile(m_folder.File("accounts"), other.data(), other.size());
    {
        PeerAccounts begun(m_folder.File("accounts"));
        EXPECT_FALSE(begun.Find("new@sandbox.invalid")) << "another version's are not damaged";
        EXPECT_EQ(TestReadFile(m_folder.File("accounts")).size(), other.size())
            << "whoever is killed now has lost nothing";
    }
    EXPECT_EQ(TestReadFile(m_folder.File("accounts.9")).size(), other.size());
}

// Two clients of one account: the other one has deleted him, and logged in anew.
TEST_F(PeerLogin, NobodyTravelsAsWhoIsGone) {
    TestClient here(*m_peer, MSG_PROTOCOL_LOGIN), there(*m_peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest play = {};
    DeleteCharacterRequest remove = {};
    for (char16_t(*name)[CHARACTER_NAME_CHARS] : {&play.name, &remove.name}) Put(*name, u"Hedda Quill");
    here.Login("player");
    EXPECT_EQ(here.RequestResult(play), NET_SUCCESS);
    there.Login("player");
    EXPECT_EQ(there.RequestResult(remove), NET_SUCCESS);
    there.Login("player");
    EXPECT_EQ(here.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2}).result, NET_NAME_REFUSED);
}

TEST_F(PeerLogin, WhoIsGoneLeavesHisName) {
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    caller.Login("player");
    DeleteCharacterRequest remove = {};
    RenameCharacterRequest rename = {.isPaid = 1};
    for (char16_t(*name)[CHARACTER_NAME_CHARS] : {&remove.name, &rename.newName}) Put(*name, u"Hedda Quill");
    Put(rename.oldName, u"Josk Tarrow");
    EXPECT_EQ(caller.RequestResult(rename), NET_NAME_TAKEN);
    EXPECT_EQ(caller.RequestResult(remove), NET_SUCCESS);
    EXPECT_EQ(caller.RequestResult(rename), NET_SUCCESS);
}

// His friends would take its new owner for him.
TEST_F(PeerLogin, WhoseNameIsTakenGetsAnotherInLists) {
    TestClient friendly(*m_peer, MSG_PROTOCOL_LOGIN);
    friendly.Login("friend");
    FriendAddRequest add = {.category = FRIEND_FRIEND};
    for (char16_t(*name)[FRIEND_NAME_CHARS] : {&add.characterName, &add.friendName})
        Put(*name, u"Josk Tarrow");
    EXPECT_EQ(friendly.RequestResult(add), NET_SUCCESS);
    friendly.WaitFor<FriendMsg>();
    const auto rename = [&](const char * account, const char16_t * from, const char16_t * to) {
        TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
        caller.Login(account);
        m_peer->Run([&] { m_peer->Accounts().FindOwner(from)->Find(from)->restriction = 1; });
        RenameCharacterRequest ask = {};
        Put(ask.oldName, from), Put(ask.newName, to);
        EXPECT_EQ(caller.RequestResult(ask), NET_SUCCESS);
    };
    rename("player", u"Josk Tarrow", u"Corla Fenn");
    EXPECT_FALSE(friendly.HasReceived<FriendMsg>()) << "she knows him by it, and nobody else has it";
    rename("arena", u"Tove Brannock", u"Josk Tarrow");
    EXPECT_EQ(std::u16string(friendly.WaitFor<FriendMsg>().name), u"Sorrel Vane");
}

TEST_F(PeerLogin, WhoFightsFromAHallComesBackIntoIt) {
    constexpr u32 TOWN = 5, MATCH = 7;
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    login.Login("player");
    TravelRequest hall = GameMakeTravelRequest(0);
    m_peer->Run([&] { hall.key = m_peer->Game().states.Get<GameGuilds>().all.front().hall; });
    const auto go = [&](const TravelRequest & there) {  // gives the map
        const auto travel = login.Request<TravelMsg>(there);
        EXPECT_EQ(travel.result, NET_SUCCESS);
        TestClient game(*m_peer, MSG_PROTOCOL_GAME);
        game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
        return game.WaitFor<MissionInstanceMsg>().map;
    };
    go(hall), go(GameMakeTravelRequest(MATCH));
    EXPECT_EQ(go(GameMakeTravelRequest(0)), GAME_HALL_MAP);
    go(GameMakeTravelRequest(TOWN)), go(GameMakeTravelRequest(MATCH));
    EXPECT_EQ(go(GameMakeTravelRequest(0)), TOWN);
}

TEST_F(PeerLogin, WhomOneMeetsOneCanBefriendOrIgnore) {
    constexpr u32 TWICE = 37;
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    caller.Login("friend");
    const auto add = [&](const char16_t * name, u32 category) {
        FriendAddRequest ask = {.category = category};
        Put(ask.characterName, name);
        Put(ask.friendName, name);
        return caller.RequestResult(ask);
    };
    EXPECT_EQ(add(u"Wren Hallow", FRIEND_FRIEND), TWICE) << "everybody knows her";
    EXPECT_NE(add(u"Nobody Atall", FRIEND_FRIEND), NET_SUCCESS);
    std::u16string member;
    m_peer->Run([&] {
        for (const GameGuild & guild : m_peer->Game().states.Get<GameGuilds>().all)
            for (const GameGuildMember & one : guild.members)
                if (one.account.empty() && one.status != FRIEND_OFFLINE) member = one.name;
    });
    ASSERT_FALSE(member.empty());
    EXPECT_EQ(add(member.c_str(), FRIEND_IGNORED), NET_SUCCESS);
    const auto told = caller.WaitFor<FriendMsg>();
    EXPECT_EQ(std::u16string(told.characterName), member);
    EXPECT_EQ(add(member.c_str(), FRIEND_IGNORED), TWICE);
    EXPECT_EQ(caller.RequestResult(FriendRemoveRequest{.account = told.account}), NET_SUCCESS);
    EXPECT_EQ(add(member.c_str(), FRIEND_FRIEND), NET_SUCCESS);
}

// What somebody sees in her list who has just befriended the one who is there.
static u32 StatusOfAFriendIn(Peer & peer, u32 map) {
    GamePlayer player;
    player.output = [](const std::vector<u8> &) {};
    peer.Run([&] {
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        player.account = &account, player.character = &account.characters.front();
        peer.Game().Enter(&player, {.map = map});
        peer.Game().Show(&player);
    });
    TestClient caller(peer, MSG_PROTOCOL_LOGIN);
    caller.Login("friend");
    FriendAddRequest ask = {.category = FRIEND_FRIEND};
    Put(ask.characterName, player.character->name.c_str());
    Put(ask.friendName, player.character->name.c_str());
    EXPECT_EQ(caller.RequestResult(ask), NET_SUCCESS);
    const u32 status = caller.WaitFor<FriendMsg>().status;
    peer.Run([&] { peer.Game().Leave(&player); });
    return status;
}

// Keys come by chance, and some begin as those of people whom nobody plays.
TEST_F(PeerLogin, AFriendIsSeenWhateverHisKey) {
    constexpr u8 MADE_UP = 0xFD;
    constexpr u32 TOWN = 5;
    m_peer->Run([&] { m_peer->Accounts().Find("player@sandbox.invalid")->key.bytes[0] = MADE_UP; });
    EXPECT_EQ(StatusOfAFriendIn(*m_peer, TOWN), u32{FRIEND_ONLINE});
}
TEST_F(PeerLogin, WhoMakesACharacterIsNotInTheGame) {
    EXPECT_EQ(StatusOfAFriendIn(*m_peer, GAME_CREATION_MAP), u32{FRIEND_OFFLINE});
}

TEST_F(PeerLogin, MakesAsManyCharactersAsAnAccountHasPlacesFor) {
    constexpr u32 SLOTS = 1, BOUGHT = 2, PLACES = BOUGHT + 2, NO_PLACE_LEFT = 17;
    std::vector<u32> refused;
    GamePlayer player;
    player.output = [&](const std::vector<u8> & wire) {
        static const PeerMessageTable TABLE = [] {
            PeerMessageTable table;
            table.Add<CreateRefusedMsg>();
            return table;
        }();
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) > 0 && message.As<CreateRefusedMsg>())
            refused.push_back(message.As<CreateRefusedMsg>()->error);
    };
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("empty@sandbox.invalid");
        account.features[SLOTS] = BOUGHT;
        player.peer = m_peer.get(), player.account = &account, player.character = &account.newcomer;
        m_peer->Game().Enter(&player, {.map = GAME_CREATION_MAP});
        for (const char16_t * name :
             {u"Anka Tull", u"Berta Tull", u"Cilla Tull", u"Dorit Tull", u"Edda Tull", u"Frida Tull"}) {
            if (!refused.empty()) account.characters.front().deletion = 3600;  // he has room for another one
            CreateCharacter ask = {};
            Put(ask.name, name);
            PeerMessage message = {.number = CreateCharacter::ID, .record = {}};
            message.record.resize((sizeof(ask) + 3) / 4);
            std::memcpy(message.record.data(), &ask, sizeof(ask));
            m_peer->Game().Receive(&player, message);
        }
        EXPECT_EQ(account.characters.size(), PLACES) << "who was deleted is kept no longer";
        m_peer->Game().Leave(&player);
    });
    EXPECT_EQ(refused, std::vector{NO_PLACE_LEFT});
}

TEST_F(PeerLogin, WhomNobodyPlaysIsWhereOneMeetsHer) {
    constexpr u32 CAPITAL = 31;
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    caller.Login("player");
    GamePlayer player;
    player.output = [](const std::vector<u8> &) {};
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        player.peer = m_peer.get(), player.account = &account, player.character = &account.characters.front();
        m_peer->Game().Enter(&player, {.map = CAPITAL});
        m_peer->Game().Show(&player);
    });
    FriendMsg told;
    do told = caller.WaitFor<FriendMsg>();
    while (told.name[0] && told.map != CAPITAL);
    EXPECT_EQ(std::u16string(told.name), u"Wren Hallow");
    m_peer->Run([&] { m_peer->Game().Leave(&player); });
}

// Else the shop would count them among those that he has.
TEST_F(PeerLogin, WhatIsUsedUpIsNotToldAgain) {
    constexpr u32 LOOKS = 101, BOUGHT = 5;
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("friend@sandbox.invalid");
        GamePlayer player;
        player.account = &account, player.character = &account.characters.front();
        player.output = [](const std::vector<u8> &) {};
        account.features[LOOKS] = BOUGHT;
        for (u32 i = 0; i < BOUGHT; ++i) EXPECT_TRUE(GameUseFeature(player, LOOKS));
        EXPECT_FALSE(GameUseFeature(player, LOOKS));
    });
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    const LoginMsg told = caller.Login("friend");
    for (u32 i = 0; i < told.features.count; ++i)
        if (told.features.items[i].feature == LOOKS) EXPECT_EQ(told.features.items[i].count, 0u);
}

// Servers may be asked to end at any moment.
TEST_F(PeerLogin, GuildsKeepTheirPeople) {
    const auto guildOf = [&](const char * account) {
        std::u16string name;
        m_peer->Run([&] {
            const GameGuild * const guild = m_peer->Game().states.Get<GameGuilds>().FindOf(account);
            if (guild) name = guild->name;
        });
        return name;
    };
    m_peer->Advance(1);
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN), founder(*m_peer, MSG_PROTOCOL_LOGIN),
        game(*m_peer, MSG_PROTOCOL_GAME);
    login.Login("player");
    ChangeEmailRequest change = {};
    Put(change.address, u"sorrel@sandbox.invalid");
    m_peer->Run([&] { m_peer->Accounts().Find("player@sandbox.invalid")->SetPassword("lantern:"); });
    login.Seal("lantern", &change.password);
    EXPECT_EQ(login.RequestResult(change), NET_WRONG_PASSWORD);
    login.Seal("lantern:", &change.password);
    EXPECT_EQ(login.RequestResult(change), NET_SUCCESS);

    founder.Login("friend");
    const auto travel = founder.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    game.Request<GamePong>(GamePing{});
    m_peer->Advance(1);  // saved is what was there until now
    m_peer->Run([&] {
        m_peer->Game().Run([&] {
            GamePlayer & player = *m_peer->Game().Instances().front().players.front();
            EXPECT_EQ(GameGuildCreate(player, u"Quay Cats", u"CATS"), 0u);
        });
    });
    Restart();
    EXPECT_EQ(guildOf("sorrel@sandbox.invalid"), u"Lamplighters");
    EXPECT_EQ(guildOf("friend@sandbox.invalid"), u"Quay Cats");
}

TEST(PeerListener, TimeBeginsWhenItServes) {
    constexpr u32 SOME_MS = 30;
    struct Clock : PeerService {
        void OnMessage(PeerClient &, const PeerMessage &) override {}
        void OnTime(u32 ms) override { passedMs += ms; }
        std::atomic<u32> passedMs{0};
    } clock;
    const PeerKey key;
    const PeerMessageTable table;
    PeerListener listener(&clock, key, table);
    HostSleep(SOME_MS);  // a busy start: what was kept is not read yet
    EXPECT_EQ(clock.passedMs, 0u);
    listener.Serve();
    EXPECT_TRUE(TestUntil([&] { return clock.passedMs != 0; }));
}

TEST_F(PeerLogin, TravelLeadsIntoAnInstance) {
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest play = {};
    Put(play.name, u"Sorrel Vane");
    EXPECT_EQ(login.Request<TravelMsg>(TravelRequest{.map = 5}).result, NET_SESSION_EXPIRED);
    login.Login("player");
    EXPECT_EQ(login.RequestResult(play), NET_SUCCESS);
    for (const u32 map : {20u, 27u})  // a ship, a landmark
        EXPECT_NE(login.Request<TravelMsg>(TravelRequest{.map = map, .territory = 2}).result, NET_SUCCESS)
            << map;
    const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 0, .territory = 2, .language = 2});
    EXPECT_EQ(travel.result, NET_SUCCESS);
    EXPECT_EQ(AddrGetPort(travel.server), m_peer->GetPort());

    const GameEnterRequest enter = {.tokenA = travel.tokenA, .tokenB = travel.tokenB};
    const auto players = [&] {
        u32 count = 0;
        m_peer->Run([&] {
            for (const GameInstance & instance : m_peer->Game().Instances())
                for (const GamePlayer * player : instance.players) count += !player->isBot;
        });
        return count;
    };
    TestClient game(*m_peer, MSG_PROTOCOL_GAME);
    game.Send(enter);
    EXPECT_EQ(game.Request<GamePong>(GamePing{.time = 77}).time, 77u);
    const auto instance = game.WaitFor<MissionInstanceMsg>();
    EXPECT_EQ(instance.map, travel.map);
    EXPECT_EQ(instance.language, 2u);
    EXPECT_EQ(players(), 1u);
    EXPECT_EQ(login.Request<DistrictCountsMsg>(GetDistrictCountsRequest{.map = travel.map}).players.count,
              DISTRICT_LANGUAGES);
    {
        TestClient back(*m_peer, MSG_PROTOCOL_GAME);  // the same place again: the previous connection ends
        back.Send(enter);
        EXPECT_TRUE(TestUntil([&] { return !game.IsConnected(); }));
        EXPECT_EQ(players(), 1u);
    }
    EXPECT_TRUE(TestUntil([&] { return players() == 0; }));
    TestClient stranger(*m_peer, MSG_PROTOCOL_GAME);
    stranger.Send(GameEnterRequest{.tokenA = 1});
    EXPECT_TRUE(TestUntil([&] { return !stranger.IsConnected(); }));

    Restart();  // nobody took leave: his place is still kept
    {
        TestClient again(*m_peer, MSG_PROTOCOL_GAME);
        again.Send(enter);
        EXPECT_EQ(again.WaitFor<MissionInstanceMsg>().map, travel.map);
        again.Send(MissionLeave{});
        again.Request<GamePong>(GamePing{});
    }
    EXPECT_TRUE(TestUntil([&] { return players() == 0; }));
    m_peer->Run([&] {
        const auto & blocks = m_peer->Accounts().FindOwner(u"Sorrel Vane")->Find(u"Sorrel Vane")->saveData;
        EXPECT_FALSE(blocks.contains("ticket"));
    });

    TestClient last(*m_peer, MSG_PROTOCOL_LOGIN);  // nobody comes back as who is gone
    last.Login("player");
    const auto place = last.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    DeleteCharacterRequest remove = {};
    Put(remove.name, u"Sorrel Vane");
    EXPECT_EQ(last.RequestResult(remove), NET_SUCCESS);
    last.Login("player");
    TestClient gone(*m_peer, MSG_PROTOCOL_GAME);
    gone.Send(GameEnterRequest{.tokenA = place.tokenA, .tokenB = place.tokenB});
    EXPECT_TRUE(TestUntil([&] { return !gone.IsConnected(); }));
}

TEST_F(PeerLogin, WhoFallsSilentIsGoneUnlessHeLoads) {
    constexpr u32 SECONDS = 70;
    m_peer->Advance(1);
    const auto enter = [&](const char * account) {
        TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
        login.Login(account);
        const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
        auto game = std::make_unique<TestClient>(*m_peer, MSG_PROTOCOL_GAME);
        game->Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
        EXPECT_EQ(game->WaitFor<MissionInstanceMsg>().map, 5u);
        return game;
    };
    const auto loads = enter("arena");
    m_peer->Run([&] { m_peer->Game().Instances().front().players.front()->output = [](const auto &) {}; });
    const auto pings = enter("player"), silent = enter("friend");
    m_peer->Run([&] {
        for (const char16_t * name : {u"Sorrel Vane", u"Ilsa Wend"}) {
            GamePlayer * const player = m_peer->Game().Find(name);
            player->output = [](const auto &) {};  // they have no world to hear of
            m_peer->Game().Show(player);
        }
    });
    for (u32 second = 0; second < SECONDS; ++second) {
        pings->Request<GamePong>(GamePing{});
        m_peer->Advance(1000);
    }
    EXPECT_TRUE(TestUntil([&] { return !silent->IsConnected(); }));
    EXPECT_TRUE(pings->IsConnected());
    EXPECT_TRUE(loads->IsConnected());
}

TEST_F(PeerLogin, WhatAPlayerHasOutlivesAKill) {
    constexpr u32 GOLD = 4711;
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN), game(*m_peer, MSG_PROTOCOL_GAME);
    login.Login("player");
    const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    game.Request<GamePong>(GamePing{});
    m_peer->Advance(1);
    m_peer->Run([&] {
        GamePlayer * const player = m_peer->Game().Instances().front().players.front();
        m_peer->Game().Show(player);
        GameSetGold(*player, GOLD);
    });
    EXPECT_TRUE(TestUntil([&] {              // the disk may still be busy with what was before
        game.Request<GamePong>(GamePing{});  // else his line ends, and that saves him
        m_peer->Advance(30000);
        PeerAccounts left(m_folder.File("accounts"));
        const std::string & items = left.FindOwner(u"Sorrel Vane")->Find(u"Sorrel Vane")->saveData["items"];
        return items.size() >= sizeof(GOLD) && MemLoad<u32>(items.data()) == GOLD;
    }));
}

static std::atomic<bool> s_isDiskSlow;
static std::atomic<u32> s_kept;  // so often
static u32 s_stepsLeft;          // on the disk, until somebody kills this process; 0: nobody does
static void Step() {
    if (s_stepsLeft && !--s_stepsLeft) raise(SIGKILL);
}

// In the place of the system's.
extern "C" {
int fsync(int) {
    Step();
    EXPECT_TRUE(TestUntil([] { return !s_isDiskSlow; }));
    ++s_kept;
    return 0;
}
int rename(const char * from, const char * to) noexcept {
    Step();
    return renameat(AT_FDCWD, from, AT_FDCWD, to);
}
int link(const char * from, const char * to) noexcept {
    Step();
    return linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
}
int unlink(const char * path) noexcept {
    Step();
    return unlinkat(AT_FDCWD, path, 0);
}
}

// At each moment both the present file and its spare copy have whoever was there long before.
TEST(PeerAccounts, LoseNobodyWheneverTheyAreKilled) {
    constexpr int DONE = 7;
    const TestFolder folder;
    const std::string path = folder.File("accounts"), old = "old@sandbox.invalid";
    const auto save = [&](const std::string & name) {
        PeerAccounts accounts(path);
        for (const char * more : {"", "2", "3"}) accounts.Add(name + more, ""), accounts.Save();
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
        EXPECT_TRUE(PeerAccounts(damaged).Find(old)) << steps << ", and the disk has damaged it";
    }
}

// Some never end their servers.
TEST(PeerAccounts, HaveASpareCopyOfTheLastHour) {
    const TestFolder folder;
    const std::string path = folder.File("accounts");
    {
        PeerAccounts accounts(path);
        for (const char * name : {"spring", "summer", "autumn", "winter"}) {
            const std::string spare = path + ".before";
            if (std::filesystem::exists(spare))
                std::filesystem::last_write_time(spare, std::filesystem::last_write_time(spare) -
                                                            std::chrono::hours(2));
            accounts.Add(name, ""), accounts.Save(), accounts.Changed();
            EXPECT_TRUE(TestUntil([&] { return accounts.NeedsSave(); })) << "the disk has it";
        }
    }
    std::filesystem::resize_file(path, 0);
    PeerAccounts accounts(path);
    EXPECT_TRUE(accounts.Find("autumn"));
    EXPECT_FALSE(accounts.Find("winter")) << "this was no spare copy";
}

TEST_F(PeerLogin, NobodyWaitsForTheDisk) {
    const std::string name = "anna@sandbox.invalid";
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    const auto isKept = [&] {  // and the disk has nothing more to do
        bool isIdle = false;
        m_peer->Run([&] { m_peer->Accounts().Changed(), isIdle = m_peer->Accounts().NeedsSave(); });
        return isIdle && std::filesystem::exists(m_folder.File("accounts"));
    };
    EXPECT_TRUE(TestUntil(isKept));
    s_isDiskSlow = true;
    const u32 kept = s_kept;
    m_peer->Run([&] { m_peer->Accounts().Add(name, "x"), m_peer->Accounts().Changed(); });
    m_peer->Advance(50);
    EXPECT_EQ(caller.Login("player").result, NET_SUCCESS);
    EXPECT_EQ(s_kept, kept);
    EXPECT_TRUE(PeerAccounts(m_folder.File("accounts")).Find(name)) << "who kills them now loses nothing";
    m_peer->Run([&] { m_peer->Accounts().Add("bert@sandbox.invalid", "x"), m_peer->Accounts().Changed(); });
    m_peer->Advance(50);
    EXPECT_EQ(caller.Login("player").result, NET_SUCCESS) << "nor for the next time";
    s_isDiskSlow = false;
}

TEST_F(PeerLogin, FaultsComeWhenTheyAreAskedFor) {
    TestClient caller(*m_peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest play = {};
    Put(play.name, u"Sorrel Vane");
    caller.Login("player");
    const auto fail = [&](PeerFault::Kind kind, u32 value = 0) {
        m_peer->Run(
            [&] { m_peer->Fail({.message = PlayCharacterRequest::ID, .kind = kind, .value = value}); });
    };
    fail(PeerFault::REFUSE, 77);
    EXPECT_EQ(caller.RequestResult(play), 77u);
    fail(PeerFault::SILENT);
    caller.Send(play);
    EXPECT_EQ(caller.RequestResult(play), NET_SUCCESS);
    EXPECT_FALSE(caller.HasReceived<ResultMsg<PlayCharacterRequest::ID>>());

    m_peer->Advance(1);
    fail(PeerFault::LATE, 3250);
    caller.Send(play);
    m_peer->Advance(3249);
    caller.IsConnected();
    EXPECT_FALSE(caller.HasReceived<ResultMsg<PlayCharacterRequest::ID>>());
    m_peer->Advance(1);
    EXPECT_EQ(caller.WaitFor<ResultMsg<PlayCharacterRequest::ID>>().result, NET_SUCCESS);
    fail(PeerFault::CUT_AFTER);
    caller.Send(play);
    EXPECT_TRUE(TestUntil([&] { return !caller.IsConnected(); }));
    EXPECT_FALSE(caller.HasReceived<ResultMsg<PlayCharacterRequest::ID>>());
}

// Each party has its own mission, and finds it as it was after a break of the line.
TEST_F(PeerLogin, AMissionBelongsToWhoGoesThere) {
    m_peer->Advance(1);
    m_peer->Run([&] {
        PeerGame & game = m_peer->Game();
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        PeerCharacter & character = account.characters.front();
        GameInstanceKey own, others;
        const TravelRequest there = GameMakeTravelRequest(MAP_BREAKWATER);
        EXPECT_EQ(m_peer->FindPlace(account, character, there, &own), NET_SUCCESS);
        m_peer->AddTicket(account, character, own);
        EXPECT_EQ(m_peer->FindPlace(account, character, there, &others), NET_SUCCESS);
        EXPECT_NE(own.district, others.district);

        bool isInScene = false;
        const auto visit = [&] {  // gives how many beasts he has met; then he fells one
            GamePlayer player;
            player.account = &account, player.character = &character, player.peer = m_peer.get();
            player.output = [](const std::vector<u8> &) {};
            game.Enter(&player, own);
            game.Show(&player);
            for (u32 ms = 0; ms < 2000; ms += 50) game.Tick(50);
            isInScene = GameIsInCinematic(*player.instance);
            std::vector<u32> beasts;
            for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
                if (agent.team == GAME_TEAM_MONSTERS && !agent.IsDead()) beasts.push_back(id);
            game.Run([&] { GameKill(*player.instance, *GameFindAgent(*player.instance, beasts.at(0))); });
            game.Leave(&player);
            return beasts.size();
        };
        const usize beasts = visit();
        EXPECT_TRUE(isInScene);
        EXPECT_EQ(visit(), beasts - 1) << "it has not begun anew";
        EXPECT_FALSE(isInScene) << "nobody has seen it to its end: it holds nobody up";
        m_peer->EndTickets(character);
        game.Tick(50);
        EXPECT_TRUE(game.Instances().empty()) << "he has taken leave";
    });
}

TEST_F(PeerLogin, ClothesFromTheShopLieInTheStorageOnce) {
    constexpr u32 THREE_PACKS = 232, PIECES = 6;  // a feature of the account
    m_peer->Run([&] {
        PeerAccount & account = *m_peer->Accounts().Find("player@sandbox.invalid");
        account.features[THREE_PACKS] = 1;
        for (u32 visit = 0; visit < 2; ++visit) {
            GamePlayer player;
            player.account = &account, player.character = &account.characters.front();
            player.output = [](const std::vector<u8> &) {};
            m_peer->Game().Enter(&player, {.map = 5});
            m_peer->Game().Show(&player);
            const auto isNew = [](const GameItem & thing) { return thing.def >= GAME_ITEM_SHOP_CLOTHES; };
            EXPECT_EQ(std::ranges::count_if(GameGetInventory(player).storage->things, isNew), PIECES);
            m_peer->Game().Leave(&player);
        }
    });
}

// Places look for his character in the account.
TEST_F(PeerLogin, NobodyTravelsBeforeHeIsMade) {
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN), game(*m_peer, MSG_PROTOCOL_GAME);
    login.Login("player");
    const auto travel = login.Request<TravelMsg>(TravelRequest{.gameType = MISSION_GAME_CREATION});
    EXPECT_EQ(travel.map, GAME_CREATION_MAP);
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    ChatSay say = {};
    Put(say.text, u"/travel 5");
    game.Send(say);
    game.Request<GamePong>(GamePing{});
    m_peer->Run([&] {
        const GamePlayer & player = *m_peer->Game().Instances().front().players.front();
        GameInstanceKey town;
        m_peer->FindPlace(*player.account, *player.character, GameMakeTravelRequest(5), &town);
        EXPECT_FALSE(m_peer->Game().isAwaited(town));
    });
}

TEST_F(PeerLogin, OnlyTheLastPlacesWaitForWhoAsksForMany) {
    constexpr u32 MATCH = 7, JOURNEYS = 20;
    TestClient login(*m_peer, MSG_PROTOCOL_LOGIN);
    login.Login("player");
    std::vector<GameEnterRequest> places;
    while (places.size() < JOURNEYS) {
        const auto travel = login.Request<TravelMsg>(GameMakeTravelRequest(MATCH));
        places.push_back({.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    }
    TestClient late(*m_peer, MSG_PROTOCOL_GAME), game(*m_peer, MSG_PROTOCOL_GAME);
    late.Send(places.front());
    EXPECT_TRUE(TestUntil([&] { return !late.IsConnected(); }));
    game.Send(places.back());
    EXPECT_EQ(game.WaitFor<MissionInstanceMsg>().map, MATCH);
}

// What is asked for only when it is drawn comes behind all others' things.
TEST(PeerTravel, BringsHisClothes) {
    Peer peer({.keys = TestPeerKeys(),
               .content = "build/release/topics/sandbox",
               .list = "build/release/sandbox.list",
               .maps = "build/release/topics/prepared"});
    TestClient login(peer, MSG_PROTOCOL_LOGIN);
    PlayCharacterRequest play = {};
    Put(play.name, u"Sorrel Vane");
    login.Login("player");
    EXPECT_EQ(login.RequestResult(play), NET_SUCCESS);
    const auto travel = login.Request<TravelMsg>(TravelRequest{.map = 5, .territory = 2});
    TestClient game(peer, MSG_PROTOCOL_GAME);
    game.Send(GameEnterRequest{.tokenA = travel.tokenA, .tokenB = travel.tokenB});
    EXPECT_EQ(game.WaitFor<MissionInstanceMsg>().map, 5u);
    const auto files = game.WaitFor<MissionFilesMsg>().files;
    const u32 robe = TradeClothesFileId(FEMALE, LANTERNS, TORSO), hair = HairFileId(FEMALE, 0);
    for (const u32 wanted : {u32{MAP_TOWN}, robe, robe + 1, robe + 2})
        EXPECT_EQ(std::ranges::count(files, wanted), 1) << wanted;
    EXPECT_TRUE(std::ranges::any_of(
        files, [=](u32 file) { return file > hair && file < CapeFileId(MALE) && file % 10 == 1; }));
}
