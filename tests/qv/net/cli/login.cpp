// The servers' client from its start to its end, against a login server that does as it is told.
#include "base/rtl/str.h"
#include "client.h"
#include "loginserver.h"
#include <algorithm>

static std::string Address(u16 port) { return "127.0.0.1:" + std::to_string(port); }

class Gc : public testing::Test {
protected:
    Gc() : m_trust(m_server.key.PublicText()) {
        m_server.characters = {{u"Mira Velt", {}}, {u"Old Tam", {}}, {u"Bad\nName", {0, 107}}};
        m_server.prefs = {9, 8, 7};
    }
    void Login(const char16_t * account = u"anna@example.invalid",
               const char16_t * password = u"a long secret") {
        Client::Do([&] { GcLoginPortal(account, password, nullptr, u"Mira Velt"); });
    }

    LoginServer m_server;
    Trust       m_trust;
};

TEST_F(Gc, ALoginBringsTheAccount) {
    Client client(Address(m_server.listener.GetPort()));
    EXPECT_EQ(Client::Next(GC_EVENT_TERRITORY).As<GcTerritory>().territory, 2);
    m_server.beforeLogin = [](PeerClient & peer) { peer.Send(TellEmailStatus{.status = 3}); };
    Client::Do([] {
        EXPECT_EQ(GcGetAccountTerritory(), -1);
        EXPECT_FALSE(GcIsLoginConnected());
        EXPECT_FALSE(GcSendAccountPrefs(3, "abc"));
    });
    Login();
    EXPECT_EQ(Client::Next(GC_EVENT_EMAIL_STATUS).As<GcEmailStatus>().status, 3u);
    const auto reply = Client::Next(GC_EVENT_LOGIN).As<LoginReply>();
    EXPECT_EQ(reply.result, 0u);
    EXPECT_EQ(std::u16string(reply.accountName), u"anna@example.invalid");
    EXPECT_EQ(AddrGetPort(reply.server), m_server.listener.GetPort());
    EXPECT_EQ(m_server.credentials, std::vector<std::string>{"anna@example.invalid:a long secret"});

    Client::Do([] {
        CharacterSummary one;
        i32              territory;
        TArray<u8>       prefs;
        EXPECT_TRUE(GcIsLoginConnected());
        EXPECT_EQ(GcGetAuthTerritory(&territory), 0);
        EXPECT_EQ(GcGetAccountTerritory(), 2);
        EXPECT_EQ(GcGetAccountFeatureCount(89), 2u);
        EXPECT_EQ(GcGetAccountFeatureCount(5), 0u);
        GcGetAccountPrefBlob(&prefs);
        EXPECT_EQ(prefs.Count(), 3u);
        EXPECT_TRUE(GcGetCharacterByName(u"Bad#Name", &one));
        EXPECT_EQ(one.restriction, 107u);
        EXPECT_TRUE(GcGetCharacter(2, &one));
        EXPECT_FALSE(GcGetCharacter(3, &one));
        EXPECT_EQ(one.name[0], 0);
        EXPECT_TRUE(GcGetCharacterByName(nullptr, &one));  // nobody was named: the first
        GcLogout();
        EXPECT_FALSE(GcGetCharacter(0, &one));
        EXPECT_FALSE(GcIsLoginConnected());
    });
}

// Searches all memory that the process may write.
static u32 CountInMemory(const std::string & masked, u8 mask) {
    u32    found = 0;
    FILE * maps = fopen("/proc/self/maps", "r");
    FILE * memory = fopen("/proc/self/mem", "r");
    char   line[512];
    while (fgets(line, sizeof(line), maps)) {
        unsigned long first, end;
        char          rights[5];
        if (sscanf(line, "%lx-%lx %4s", &first, &end, rights) != 3 || rights[1] != 'w' ||
            end - first > (256ul << 20))
            continue;
        std::string block(end - first, 0);
        fseek(memory, static_cast<long>(first), SEEK_SET);
        block.resize(fread(block.data(), 1, block.size(), memory));
        for (char & byte : block)
            byte = static_cast<char>(byte ^ mask);  // the test itself keeps it only masked
        for (usize at = 0; (at = block.find(masked, at)) != block.npos; ++at) ++found;
    }
    fclose(maps);
    fclose(memory);
    return found;
}

TEST_F(Gc, APasswordLeavesNoTrace) {
    constexpr u8      MASK = 0x55;
    const std::string marker = [] {
        std::string text = "Zw3#kQ9!";
        for (char & byte : text) byte = static_cast<char>(byte ^ 0x55);
        return text;
    }();
    Client client(Address(m_server.listener.GetPort()));
    m_server.listener.Run([&] { m_server.fault = LoginServer::SILENT; });
    Client::Do([&] {
        char16_t password[9] = {};
        for (u32 i = 0; i < 8; ++i) password[i] = static_cast<char16_t>(marker[i] ^ MASK);
        GcLoginPortal(u"anna@example.invalid", password, nullptr, nullptr);
        MemWipe(password, sizeof(password));
    });
    ASSERT_TRUE(Client::Until([&] {
        bool isAsked = false;
        m_server.listener.Run([&] { isAsked = !m_server.asked.empty(); });
        return isAsked;
    }));
    EXPECT_EQ(CountInMemory(marker, MASK), 0u);

    std::string seen = marker;  // the search finds what is there
    for (char & byte : seen) byte = static_cast<char>(byte ^ MASK);
    EXPECT_GE(CountInMemory(marker, MASK), 1u) << seen;
}

TEST(GcAlone, EachFailureHasItsResult) {
    const u16   port = TestFreePort();
    const Trust nobody(u"");
    Client      client(Address(port));
    const auto  login = [] {
        Client::Do([] { GcLoginPortal(u"anna@example.invalid", u"secret", nullptr, nullptr); });
        return Client::Next(GC_EVENT_LOGIN).Result();
    };
    EXPECT_EQ(Client::Next(GC_EVENT_TERRITORY).As<GcTerritory>().territory, -1);
    i32 territory;
    EXPECT_GT(GcGetAuthTerritory(&territory), 0);
    EXPECT_EQ(login(), NET_NO_SERVER_KEY);

    LoginServer   server;
    const PeerKey other;
    {
        const Trust wrong(other.PublicText());
        EXPECT_EQ(login(), NET_NO_CONNECTION);  // nobody is there
    }
}

TEST_F(Gc, AnotherServerHearsNoName) {
    const PeerKey other;
    const Trust   trust(other.PublicText());
    Client        client(Address(m_server.listener.GetPort()));
    Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), NET_NO_CONNECTION);
    EXPECT_TRUE(m_server.asked.empty());
}

TEST_F(Gc, PreferencesArriveBeforeTheEnd) {
    std::vector<u8> record(1700);
    TestRandom().Fill(record.data(), record.size());
    Client client(Address(m_server.listener.GetPort()));
    Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    Client::atEnd = [&] { EXPECT_TRUE(GcSendAccountPrefs(static_cast<u32>(record.size()), record.data())); };
    client.Quit();
    m_server.listener.Run([&] {
        EXPECT_EQ(m_server.prefs, record);
        EXPECT_EQ(m_server.asked.back(), u32{AskLogout::ID});
    });
}

TEST_F(Gc, EqualPreferencesAreSentOnceAConnection) {
    Client     client(Address(m_server.listener.GetPort()));
    const auto save = [&] {
        Client::Do([] { EXPECT_TRUE(GcSendAccountPrefs(3, "abc")); });
        Client::Wait(1000);
        u32 count = 0;
        m_server.listener.Run([&] {
            count = static_cast<u32>(
                std::count(m_server.asked.begin(), m_server.asked.end(), u32{AskSavePrefs::ID}));
        });
        return count;
    };
    Login();
    Client::Next(GC_EVENT_LOGIN);
    save();
    EXPECT_TRUE(TestUntil([&] { return save() == 1; }));
    m_server.listener.Run([&] { m_server.listener.Clients().front().Reset(); });
    EXPECT_TRUE(Client::Until([] { return !GcIsLoginConnected(); }));
    EXPECT_TRUE(TestUntil([&] { return save() == 2; }));  // on a new connection, with the same session
    EXPECT_EQ(m_server.logins, 2u);
}

TEST_F(Gc, ThePlayerHasAllTheTimeForACode) {
    m_server.fault = LoginServer::LATE;
    Client client(Address(m_server.listener.GetPort()));
    Login();
    ASSERT_TRUE(Client::Until([&] {
        bool isAsked = false;
        m_server.listener.Run([&] { isAsked = !m_server.late.empty(); });
        return isAsked;
    }));
    m_server.listener.Run([&] {
        TellGameAccounts names = {.names = {2, {{u"first"}, {u"second"}}}};
        m_server.listener.Clients().back().Send(names);
        m_server.listener.Clients().back().Send(TellSecurityCode{.kind = 4});
    });
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_ACCOUNTS).As<GcGameAccounts>().count, 2u);
    EXPECT_EQ(Client::Next(GC_EVENT_SECURITY_CODE).As<GcSecurityCode>().kind, 4u);
    char16_t name[ACCOUNT_NAME_CHARS];
    EXPECT_TRUE(GcGetGameAccounts(1, name));
    EXPECT_EQ(std::u16string(name), u"second");
    Client::Wait(100000);
    EXPECT_TRUE(Client::Notices().empty());
    Client::Do([] { GcSendSecurityCode(u"123456", true); });
    m_server.listener.Run([&] { m_server.late[0](); });
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
}

// --- everything at random

TEST_F(Gc, EveryRequestEndsOnceAndTheListStaysTrue) {
    m_server.characters = {{u"Anna A", {}}, {u"Berta B", {}}, {u"Carl C", {}}, {u"Dora D", {}}};
    Client client(Address(m_server.listener.GetPort()));
    Login();
    ASSERT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);

    static const struct {
        u32 request;
        u32 event;
    } KINDS[] = {{GC_REQUEST_DELETE, GC_EVENT_DELETE},
                 {GC_REQUEST_PLAY, GC_EVENT_PLAY},
                 {GC_REQUEST_RENAME, GC_EVENT_RENAME}};
    TestRandom         random;
    std::map<u32, u32> asked, ended;
    u32                renames = 0;
    const auto         countEnds = [&] {
        for (const Notice & notice : Client::Notices()) ++ended[notice.code];
        Client::Notices().clear();
    };
    for (u32 step = 0; step < 150; ++step) {
        const u32 kind = random.Below(ArrayLength(KINDS));
        m_server.listener.Run([&] {
            const u32 roll = random.Below(12);
            m_server.fault = roll == 0   ? LoginServer::CUT_BEFORE
                             : roll == 1 ? LoginServer::CUT_AFTER
                                         : LoginServer::NONE;
            m_server.result = random.OneIn(5) ? 29 : 0;
        });
        Client::Do([&] {
            CharacterSummary one;
            if (!GcGetCharacter(random.Below(4), &one)) return;
            char16_t name[CHARACTER_NAME_CHARS];
            StrPrintf(name, ArrayLength(name), u"New %u", ++renames);
            if (kind == 0) GcDeleteCharacter(one.name);
            if (kind == 1) GcPlayCharacter(one.name);
            if (kind == 2) GcRenameCharacter(one.name, name);
            ++asked[KINDS[kind].event];
            if (random.OneIn(4)) GcCancel(KINDS[kind].request);
        });
        if (random.OneIn(3)) Client::Wait(100 * random.Below(5));
        countEnds();
        if (random.OneIn(15)) {  // nobody answers, and time goes by
            m_server.listener.Run([&] { m_server.fault = LoginServer::SILENT; });
            Client::Do([&] { GcPlayCharacter(u"Anna A"); });
            ++asked[GC_EVENT_PLAY];
            Client::Wait(31000);
        }
    }
    m_server.listener.Run([&] { m_server.fault = LoginServer::NONE, m_server.result = 0; });
    EXPECT_TRUE(Client::Until([&] {
        countEnds();
        return std::all_of(std::begin(KINDS), std::end(KINDS),
                           [&](const auto & kind) { return ended[kind.event] >= asked[kind.event]; });
    }));
    Client::Wait(40000);  // nothing comes twice
    countEnds();
    for (const auto & kind : KINDS) EXPECT_EQ(ended[kind.event], asked[kind.event]) << kind.event;

    const auto isSame = [&] {
        std::map<std::u16string, u32> ours, theirs;
        CharacterSummary              one;
        for (u32 i = 0; GcGetCharacter(i, &one); ++i) ours[one.name] = one.deletion;
        m_server.listener.Run([&] {
            for (const auto & [name, character] : m_server.characters) theirs[name] = character.deletion;
        });
        return ours == theirs;
    };
    Client::Do([] { GcQueueDistrictCounts(1, 2, 3); });  // the session is resumed when it was lost
    const auto counts = Client::Next(GC_EVENT_DISTRICT_COUNTS).As<GcDistrictCounts>();
    EXPECT_EQ(counts.result, 0u);
    EXPECT_EQ(counts.players[1], 8u);
    EXPECT_TRUE(Client::Until(isSame));
}
