// The servers' client from its start to its end, with the sandbox's login server.
#include "base/rtl/str.h"
#include "client.h"
#include "net/gamelib/gmterritory.h"
#include <algorithm>
#include <cstdio>

TEST(Gc, LoginProvidesAccountData) {
    TestPeer peer;
    peer.Run([&] {
        peer.Player().mailStatus = NET_MAIL_VALIDATION_RETURNED;
        peer.Player().prefs = {9, 8, 7};
        peer.Player().AddCharacter(u"Bad\nName", 0).restriction = NET_RENAME_REQUIRED;
    });
    Client client(peer.Address());
    EXPECT_EQ(Client::Next(GC_EVENT_TERRITORY).As<GcTerritory>().territory, 2);
    Client::Do([] {
        EXPECT_EQ(GcGetAccountTerritory(), -1);
        EXPECT_FALSE(GcIsLoginConnected());
        EXPECT_FALSE(GcSendAccountPrefs(3, "abc"));
    });
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_EMAIL_STATUS).As<GcEmailStatus>().status, NET_MAIL_VALIDATION_RETURNED);
    const auto reply = Client::Next(GC_EVENT_LOGIN).As<LoginReply>();
    EXPECT_EQ(reply.result, 0u);
    EXPECT_EQ(std::u16string(reply.accountName), u"player@sandbox.invalid");
    EXPECT_EQ(AddrGetPort(reply.server), peer.GetPort());

    Client::Do([] {
        CharacterSummary one;
        i32 territory;
        TArray<u8> prefs;
        EXPECT_TRUE(GcIsLoginConnected());
        EXPECT_EQ(GcGetAuthTerritory(&territory), 0);
        EXPECT_EQ(GcGetAccountTerritory(), 2);
        EXPECT_EQ(GcGetAccountFeatureCount(89), 1u);
        EXPECT_EQ(GcGetAccountFeatureCount(5), 0u);
        GcGetAccountPrefBlob(&prefs);
        EXPECT_EQ(prefs.Count(), 3u);
        EXPECT_TRUE(GcGetCharacterByName(u"Bad#Name", &one));
        EXPECT_EQ(one.restriction, NET_RENAME_REQUIRED);
        EXPECT_TRUE(GcGetCharacter(3, &one));
        EXPECT_FALSE(GcGetCharacter(4, &one));
        EXPECT_EQ(one.name[0], 0);
        EXPECT_TRUE(GcGetCharacterByName(nullptr, &one));  // nobody was named: the first
        GcLogout();
        EXPECT_FALSE(GcGetCharacter(0, &one));
        EXPECT_FALSE(GcIsLoginConnected());
    });
    peer.Run([&] {
        const SystemInfoRecord & machine = peer.Player().systemInfo;
        EXPECT_EQ(machine.version, SystemInfoRecord::VERSION);
        EXPECT_GT(machine.processors, 0);
    });
}

TEST(Gc, AccountCanBeChanged) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Do([] { GcCreateAccount(u"new@sandbox.invalid", u"pass:word"); });
    const auto created = Client::Next(GC_EVENT_ACCOUNT_CREATED).As<GcAccountCreated>();
    EXPECT_EQ(created.result, 0u);
    Client::Do([] { GcSetAccountAddress({u"Anna", u"Test", u"Street 1", u"", u"12345", u"Town", u"DE"}); });
    EXPECT_EQ(Client::Next(GC_EVENT_ADDRESS_SET).Result(), 0u);
    Client::Do([] { GcChangeEmail(u"player@sandbox.invalid", u"pass:word"); });
    EXPECT_EQ(Client::Next(GC_EVENT_EMAIL_CHANGED).Result(), NET_EMAIL_TAKEN);
    Client::Do([] { GcChangeEmail(u"newer@sandbox.invalid", u"pass:word"); });
    const auto changed = Client::Next(GC_EVENT_EMAIL_CHANGED).As<GcEmailChanged>();
    EXPECT_EQ(changed.result, 0u);
    EXPECT_EQ(std::u16string(changed.oldAddress), u"new@sandbox.invalid");
    Client::Do([] { GcLogout(); });
    Client::Do([] { GcRequestPasswordReset(u"newer@sandbox.invalid"); });
    EXPECT_EQ(Client::Next(GC_EVENT_PASSWORD_RESET).Result(), 0u);
    Client::Login(u"new@sandbox.invalid", u"pass:word");
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), NET_WRONG_PASSWORD);
    Client::Login(u"newer@sandbox.invalid", u"pass:word");
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
}

// Searches all memory that the process may write.
static u32 CountInMemory(const std::string & masked, u8 mask) {
    u32 found = 0;
    FILE * maps = fopen("/proc/self/maps", "r");
    FILE * memory = fopen("/proc/self/mem", "r");
    char line[512];
    while (fgets(line, sizeof(line), maps)) {
        constexpr usize MOST = 256 << 20;  // larger ones are the sanitizers' own
        unsigned long first, end;
        char rights[5];
        if (sscanf(line, "%lx-%lx %4s", &first, &end, rights) != 3 || rights[1] != 'w' || end - first > MOST)
            continue;
        std::string block(end - first, 0);
        fseek(memory, static_cast<long>(first), SEEK_SET);
        block.resize(fread(block.data(), 1, block.size(), memory));
        for (char & byte : block) byte = static_cast<char>(byte ^ mask);
        for (usize at = 0; (at = block.find(masked, at)) != block.npos; ++at) ++found;
    }
    fclose(maps);
    fclose(memory);
    return found;
}

TEST(Gc, PasswordIsWipedFromMemory) {
    constexpr u8 MASK = 0x55;  // the test itself keeps it only so
    std::string masked = "Zw3#kQ9!";
    for (char & byte : masked) byte = static_cast<char>(byte ^ MASK);
    TestPeer peer;
    peer.Run([&] {
        peer.Fail({.messageId = LoginRequest::ID, .kind = PeerFault::REFUSE, .value = NET_WRONG_PASSWORD});
    });
    Client client(peer.Address());
    Client::Do([&] {
        char16_t password[9] = {};
        for (u32 i = 0; i < 8; ++i) password[i] = static_cast<char16_t>(masked[i] ^ MASK);
        GcLoginPortal(u"player@sandbox.invalid", password, nullptr, nullptr);
        MemWipe(password, sizeof(password));
    });
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), NET_WRONG_PASSWORD);
    EXPECT_EQ(CountInMemory(masked, MASK), 0u);

    std::string seen = masked;  // the search finds what is there
    for (char & byte : seen) byte = static_cast<char>(byte ^ MASK);
    EXPECT_GE(CountInMemory(masked, MASK), 1u) << seen;
}

TEST(Gc, FailuresReportTheirCause) {
    TestPeer peer;
    peer.Trust("");
    Client client(u"127.0.0.1:" + TestPeer::Digits(TestFreePort()));
    const auto login = [] {
        Client::Login();
        return Client::Next(GC_EVENT_LOGIN).Result();
    };
    EXPECT_EQ(Client::Next(GC_EVENT_TERRITORY).As<GcTerritory>().territory, -1);
    i32 territory;
    EXPECT_GT(GcGetAuthTerritory(&territory), 0);
    EXPECT_EQ(login(), NET_NO_SERVER_KEY);
    peer.Trust(peer.GetConfig());
    EXPECT_EQ(login(), NET_NO_CONNECTION);  // nobody is there
}

TEST(Gc, InvalidReplyIsNoLogin) {
    TestPeer peer;
    Client client(peer.Address());
    for (const u32 territory : {7u, 6u}) {
        peer.Run([&] { peer.Player().territory = territory; });
        Client::Login();
        EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result() == NET_SUCCESS, territory == 6);
    }
}

// Half a minute for one frame: the server has answered meanwhile, but nobody could hear it.
TEST(Gc, SlowFramesCauseNoTimeout) {
    TestPeer peer;
    Client client(peer.Address());
    for (const u32 lateMs : {0, 50}) {
        peer.Run(
            [&] { peer.Fail({.messageId = LoginRequest::ID, .kind = PeerFault::DELAY, .value = lateMs}); });
        Client::Login();
        Client::Pump(40000);
        EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), u32{NET_SUCCESS});
    }
}

TEST(Gc, UntrustedServerReceivesNothing) {
    const PeerKey other;
    TestPeer peer(other.GetPublicKeyText().c_str());
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), NET_NO_CONNECTION);
    peer.Run([&] {
        for (const PeerClient & one : peer.Listener().Clients()) EXPECT_FALSE(one.wire.IsEncrypted());
    });
}

static std::vector<u8> SavedPrefs(TestPeer & peer) {
    std::vector<u8> prefs;
    peer.Run([&] { prefs = peer.Player().prefs; });
    return prefs;
}

TEST(Gc, PreferencesAreSavedBeforeExit) {
    std::vector<u8> record(1700);
    TestRandom().Fill(record.data(), record.size());
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    Client::atEnd = [&] { EXPECT_TRUE(GcSendAccountPrefs(static_cast<u32>(record.size()), record.data())); };
    client.Quit();
    EXPECT_EQ(SavedPrefs(peer), record);
}

// The connection may be gone for long when somebody logs out: his session comes back for this alone, and whoever logs in
// at once waits for it.
TEST(Gc, PreferencesAreSavedAfterLogout) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    for (const bool isBackAtOnce : {false, true}) {
        const std::vector<u8> record(3, isBackAtOnce ? 8 : 7);
        peer.Run([&] { peer.Listener().Clients().back().Reset(); });
        EXPECT_TRUE(Client::Until([] { return !GcIsLoginConnected(); }));
        Client::Do([&] {
            EXPECT_TRUE(GcSendAccountPrefs(3, record.data()));
            GcLogout();
            EXPECT_FALSE(GcSendAccountPrefs(3, "abc"));
            if (isBackAtOnce) GcLoginPortal(u"player@sandbox.invalid", u"sandbox", nullptr, nullptr);
        });
        if (!isBackAtOnce) {
            EXPECT_TRUE(Client::Until([&] { return SavedPrefs(peer) == record; }));
            Client::Wait(1000);
            Client::Do([] {
                CharacterSummary one;
                EXPECT_FALSE(GcIsLoginConnected());
                EXPECT_FALSE(GcGetCharacter(0, &one));
            });
            Client::Login();
        }
        EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
        EXPECT_EQ(SavedPrefs(peer), record);
    }
}

// The line may have been dead for long when they are sent: that shows only then, or by the server's silence.
TEST(Gc, PreferencesAreSavedAfterReconnect) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    for (const PeerFault::Kind kind : {PeerFault::DISCONNECT, PeerFault::IGNORE}) {
        const std::vector<u8> record(3, static_cast<u8>(kind));
        peer.Run([&] { peer.Fail({.messageId = SavePrefsRequest::ID, .kind = kind}); });
        Client::Do([&] { EXPECT_TRUE(GcSendAccountPrefs(3, record.data())); });
        if (kind == PeerFault::IGNORE) Client::Wait(31000);
        EXPECT_TRUE(Client::Until([&] { return SavedPrefs(peer) == record; }));
    }
}

// Whoever forgets a quiet line tells nobody: the first request that needs it goes over a new one. And friends and news come
// again without any.
TEST(Gc, ReconnectsAfterStandby) {
    TestPeer peer;
    peer.Run([&] { peer.Player().AddCharacter(u"Anna Aa", 0).restriction = NET_RENAME_REQUIRED; });
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    const auto fail = [&](u32 message, PeerFault::Kind kind) {
        peer.Run([&] { peer.Fail({.messageId = message, .kind = kind}); });
    };
    fail(GetDistrictCountsRequest::ID, PeerFault::DISCONNECT);
    Client::Do([] { GcQueueDistrictCounts(1, 5, 0); });
    EXPECT_EQ(Client::Next(GC_EVENT_DISTRICT_COUNTS).Result(), 0u);

    // What is not to be done twice is not asked twice, but he hears what became of it.
    fail(RenameCharacterRequest::ID, PeerFault::DISCONNECT_AFTER);
    Client::Do([] { GcRenameCharacter(u"Anna Aa", u"Berta Bb"); });
    EXPECT_EQ(Client::Next(GC_EVENT_RENAME).Result(), NET_CONNECTION_LOST);
    Client::Wait(31000);
    const auto changed = Client::Next(GC_EVENT_CHARACTER_CHANGED).As<GcCharacterChanged>();
    EXPECT_EQ(std::u16string(changed.oldName), u"Anna Aa");
    EXPECT_EQ(std::u16string(changed.newName), u"Berta Bb");
    Client::Do([] { EXPECT_TRUE(GcIsLoginConnected()); });
}

// The login server was started anew, and knows nobody. Each request says so, and nothing that he has chosen is lost.
TEST(Gc, ExpiredSessionRequiresPassword) {
    const std::vector<u8> chosen = {'a', 'b', 'c'};
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    peer.Run([&] {
        PeerClient & one = peer.Listener().Clients().back();
        peer.EndSession(static_cast<LoginSession *>(one.session.get())->token);
        one.Reset();
    });
    EXPECT_TRUE(Client::Until([] { return !GcIsLoginConnected(); }));
    for (u32 i = 0; i < 3; ++i) {
        Client::Do([] { GcTravel({}); });
        EXPECT_EQ(Client::Next(GC_EVENT_TRAVEL).Result(), NET_SESSION_EXPIRED);
        Client::Do([&] { EXPECT_TRUE(GcSendAccountPrefs(3, chosen.data())); });
        Client::Login(u"player@sandbox.invalid", u"wrong");
        EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), NET_WRONG_PASSWORD);
    }
    EXPECT_TRUE(SavedPrefs(peer).empty());
    Client::Login();
    Client::Next(GC_EVENT_SESSION_ACTIVE);
    EXPECT_TRUE(Client::Until([&] { return SavedPrefs(peer) == chosen; }));
}

TEST(Gc, EqualPreferencesAreSentOnce) {
    const std::vector<u8> saved = {'a', 'b', 'c'}, marked = {1};
    TestPeer peer;
    Client client(peer.Address());
    const auto save = [] { Client::Do([] { EXPECT_TRUE(GcSendAccountPrefs(3, "abc")); }); };
    Client::Login();
    Client::Next(GC_EVENT_LOGIN);
    save();
    EXPECT_TRUE(Client::Until([&] { return SavedPrefs(peer) == saved; }));
    peer.Run([&] { peer.Player().prefs = marked; });
    save();
    Client::Do([] { GcResendValidationMail(); });  // whose answer comes after all that was asked before
    Client::Next(GC_EVENT_MAIL_SENT);
    EXPECT_EQ(SavedPrefs(peer), marked);

    Client::Do([] { GcSetTerritory(TERRITORY_INTERNATIONAL); });
    peer.Run([&] { peer.Listener().Clients().back().Reset(); });
    EXPECT_TRUE(Client::Until([] { return !GcIsLoginConnected(); }));
    for (u32 i = 0; i < 2; ++i) {  // over a new connection, and behind all that this brings
        Client::Do([] { GcResendValidationMail(); });
        Client::Next(GC_EVENT_MAIL_SENT);
    }
    EXPECT_EQ(SavedPrefs(peer), marked);  // chosen on another machine
    save();
    EXPECT_TRUE(Client::Until([&] { return SavedPrefs(peer) == saved; }));
    Client::Do([] { EXPECT_EQ(GcGetTerritory(), TERRITORY_INTERNATIONAL); });
}

TEST(Gc, NoTimeoutWhileWaitingForPlayer) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login(u"code@sandbox.invalid");
    Client::Next(GC_EVENT_SECURITY_CODE);
    Client::Wait(100000);
    EXPECT_TRUE(Client::Notices().empty());
    Client::Do([] { GcSendSecurityCode(u"123456", true); });
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);

    Client::Login(u"two@sandbox.invalid");
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_ACCOUNTS).As<GcGameAccounts>().count, 2u);
    Client::Do([] {
        char16_t name[ACCOUNT_NAME_CHARS];
        EXPECT_TRUE(GcGetGameAccounts(1, name));
        GcChooseGameAccount(name);
    });
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    Client::Login(u"two@sandbox.invalid");  // in the middle of that game: nobody asks again which it is
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);

    Client::Do([] { GcLogout(); });
    Client::Login(u"two@sandbox.invalid");
    Client::Next(GC_EVENT_GAME_ACCOUNTS);
    Client::Do([] { GcCancel(GC_REQUEST_LOGIN); });
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), NET_CANCELLED);

    Client::Login(u"card@sandbox.invalid");
    EXPECT_EQ(Client::Next(GC_EVENT_LOGIN).As<LoginReply>().hasMatrixCard, 1u);
    Client::Do([] { GcSendMatrixAnswer(u"000000"); });
    EXPECT_EQ(Client::Next(GC_EVENT_MATRIX_CARD).Result(), NET_WRONG_CODE);
}

// A server may say anything: a long record in the place of a short one, and the reverse.
TEST(Gc, RepliesOfOtherTypesAreIgnored) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    Client::Next(GC_EVENT_LOGIN);
    peer.Run([&] {
        peer.Fail({.messageId = DeleteCharacterRequest::ID});
        peer.Fail({.messageId = TravelRequest::ID});
    });
    Client::Do([] {
        GcDeleteCharacter(u"Sorrel Vane");
        GcTravel({});
        GcResendValidationMail();
    });
    Client::Next(GC_EVENT_MAIL_SENT);
    peer.Run([&] {
        for (u32 transactionId = 0; transactionId < 20; ++transactionId) {
            PeerClient & one = peer.Listener().Clients().back();
            one.Send(LoginMsg{.transactionId = transactionId, .features = {256, {{1, 2}}}});
            one.Send(ResultMsg<PlayCharacterRequest::ID>{.transactionId = transactionId});
        }
    });
    Client::Do([] { GcResendValidationMail(); });
    EXPECT_EQ(Client::Next(GC_EVENT_MAIL_SENT).Result(), 0u);
    EXPECT_TRUE(Client::Notices().empty());
    Client::Do([] { EXPECT_EQ(GcGetAccountFeatureCount(1), 4u); });
    peer.Run([&] {
        peer.Listener().Clients().back().Send(ResultMsg<DeleteCharacterRequest::ID>{.transactionId = 2});
    });
    EXPECT_EQ(Client::Next(GC_EVENT_DELETE).Result(), 0u);
}

// --- everything at random

class Model {  // how many ends each kind of request must have, and has had
public:
    static constexpr struct {
        u32 request;
        u32 event;
    } KINDS[] = {{GC_REQUEST_DELETE, GC_EVENT_DELETE},
                 {GC_REQUEST_PLAY, GC_EVENT_PLAY},
                 {GC_REQUEST_RENAME, GC_EVENT_RENAME}};

    void Ask(TestRandom * random) {
        const auto & kind = KINDS[random->Below(ArrayLength(KINDS))];
        CharacterSummary one;
        if (!GcGetCharacter(random->Below(6), &one)) return;
        const char16_t letters[] = {static_cast<char16_t>('a' + m_names / 26 % 26),
                                    static_cast<char16_t>('a' + m_names % 26), 0};
        ++m_names;
        if (kind.event == GC_EVENT_DELETE) GcDeleteCharacter(one.name);
        if (kind.event == GC_EVENT_PLAY) GcPlayCharacter(one.name);
        if (kind.event == GC_EVENT_RENAME)
            GcRenameCharacter(one.name, (std::u16string(u"New N") + letters).c_str());
        ++m_asked[kind.event];
        if (random->OneIn(4)) GcCancel(kind.request);
    }
    bool IsOver() {
        for (const Notice & notice : Client::Notices()) ++m_ended[notice.code];
        Client::Notices().clear();
        return std::all_of(std::begin(KINDS), std::end(KINDS),
                           [&](const auto & kind) { return m_ended[kind.event] >= m_asked[kind.event]; });
    }
    void ExpectOneEach() {
        for (const auto & kind : KINDS) EXPECT_EQ(m_ended[kind.event], m_asked[kind.event]) << kind.event;
    }

private:
    std::map<u32, u32> m_asked, m_ended;
    u32 m_names = 0;
};

TEST(Gc, EveryRequestEndsExactlyOnce) {
    TestPeer peer;
    peer.Run([&] {
        for (const char16_t * name : {u"Anna Aa", u"Berta Bb", u"Carla Cc"})
            peer.Player().AddCharacter(name, 0);
        for (PeerCharacter & one : peer.Player().characters) one.restriction = NET_RENAME_REQUIRED;
    });
    Client client(peer.Address());
    Client::Login();
    ASSERT_EQ(Client::Next(GC_EVENT_LOGIN).Result(), 0u);
    Model model;
    TestRandom random;
    for (u32 step = 0; step < 200; ++step) {
        static constexpr PeerFault FAULTS[] = {{0, PeerFault::DISCONNECT},
                                               {0, PeerFault::DISCONNECT_AFTER},
                                               {0, PeerFault::IGNORE},
                                               {0, PeerFault::REFUSE, NET_NAME_TAKEN}};
        const u32 fault = random.Below(30);
        if (fault < ArrayLength(FAULTS)) peer.Run([&] { peer.Fail(FAULTS[fault]); });
        Client::Do([&] { model.Ask(&random); });
        if (random.OneIn(3)) Client::Wait(100 * random.Below(5));
        if (random.OneIn(20)) Client::Wait(31000);  // whoever is silent now is given up
        model.IsOver();
    }
    peer.Run([&] { peer.ClearFaults(); });
    Client::Wait(31000);  // for the silent ones
    EXPECT_TRUE(Client::Until([&] { return model.IsOver(); }));
    Client::Wait(31000);  // nothing comes twice
    model.IsOver();
    model.ExpectOneEach();

    Client::Do([] { GcResendValidationMail(); });  // the session is resumed when it was lost
    EXPECT_EQ(Client::Next(GC_EVENT_MAIL_SENT).Result(), 0u);
    std::map<std::u16string, u32> ours, theirs;
    Client::Do([&] {
        CharacterSummary one;
        for (u32 i = 0; GcGetCharacter(i, &one); ++i) ours[one.name] = one.deletion;
    });
    peer.Run([&] {
        for (const PeerCharacter & one : peer.Player().characters) theirs[one.name] = one.deletionSeconds;
    });
    EXPECT_EQ(ours, theirs);
}
