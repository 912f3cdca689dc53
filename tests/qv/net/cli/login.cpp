// The login connection, with the sandbox's login server.
#include "base/rtl/str.h"
#include "client.h"
#include "net/gamelib/gmterritory.h"
#include <algorithm>
#include <cstdio>

// Follows the account data from the server's records to the getters: nothing before the login, all
// of it after GC_EVENT_LOGIN, and nothing again after the log-out.
TEST(Gc, LoginProvidesAccountData) {
    TestPeer peer;
    // The records are set before the client exists, so its first login already sees them.
    peer.Run([&] {
        peer.Player().mailStatus = NET_MAIL_VALIDATION_RETURNED;
        peer.Player().prefs = {9, 8, 7};
        peer.Player().AddCharacter(u"Bad\nName", 0).restriction = NET_RENAME_REQUIRED;
    });
    Client client(peer.Address());
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_TERRITORY).As<GcTerritory>().territory, 2);
    Client::Run([] {
        // The territory event has arrived, but it belongs to the connection and not to an account:
        // without a login the account's territory is -1, and preferences are refused.
        EXPECT_EQ(GcGetAccountTerritory(), -1);
        EXPECT_FALSE(GcIsLoginConnected());
        EXPECT_FALSE(GcSendAccountPrefs(3, "abc"));
    });
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_EMAIL_STATUS).As<GcEmailStatus>().status,
              NET_MAIL_VALIDATION_RETURNED);
    const auto reply = Client::WaitForEvent(GC_EVENT_LOGIN).As<LoginReply>();
    EXPECT_EQ(reply.result, 0u);
    EXPECT_EQ(std::u16string(reply.accountName), u"player@sandbox.invalid");
    // The peer is login server and game server in one, so the address for the game has the same
    // port.
    EXPECT_EQ(AddrGetPort(reply.server), peer.GetPort());

    Client::Run([] {
        CharacterSummary character;
        i32 territory;
        TArray<u8> prefs;
        EXPECT_TRUE(GcIsLoginConnected());
        // The return value is 0 on success. FailuresReportTheirCause expects a value above 0 when
        // no server was reached.
        EXPECT_EQ(GcGetAuthTerritory(&territory), 0);
        EXPECT_EQ(GcGetAccountTerritory(), 2);
        EXPECT_EQ(GcGetAccountFeatureCount(89), 1u);
        EXPECT_EQ(GcGetAccountFeatureCount(5), 0u);
        GcGetAccountPrefBlob(&prefs);
        EXPECT_EQ(prefs.Count(), 3u);
        // The client replaces the line break in the name by '#', and the character is found under
        // the replaced name.
        EXPECT_TRUE(GcGetCharacterByName(u"Bad#Name", &character));
        EXPECT_EQ(character.restriction, NET_RENAME_REQUIRED);
        EXPECT_TRUE(GcGetCharacter(3, &character));
        // Index 3 is the last of four characters. A call that fails still writes to its output:
        // the name of the character from the call before must be gone.
        EXPECT_FALSE(GcGetCharacter(4, &character));
        EXPECT_EQ(character.name[0], 0);
        EXPECT_TRUE(GcGetCharacterByName(nullptr, &character));  // no character was requested: the first one
        GcLogout();
        // The data is gone as soon as GcLogout returns, in the same step and without an answer
        // from the server.
        EXPECT_FALSE(GcGetCharacter(0, &character));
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
    // The password contains a colon, and the login at the end must succeed with exactly this text.
    // The new account is logged in at once: the next request needs no login.
    Client::Run([] { GcCreateAccount(u"new@sandbox.invalid", u"pass:word"); });
    const auto created = Client::WaitForEvent(GC_EVENT_ACCOUNT_CREATED).As<GcAccountCreated>();
    EXPECT_EQ(created.result, 0u);
    Client::Run([] { GcSetAccountAddress({u"Anna", u"Test", u"Street 1", u"", u"12345", u"Town", u"DE"}); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_ADDRESS_SET).Result(), 0u);
    Client::Run([] { GcChangeEmail(u"player@sandbox.invalid", u"pass:word"); });
    // This address belongs to the player's account that the peer already has. The refused change
    // must leave the account as it was, which the old address in the next reply shows.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_EMAIL_CHANGED).Result(), NET_EMAIL_TAKEN);
    Client::Run([] { GcChangeEmail(u"newer@sandbox.invalid", u"pass:word"); });
    const auto changed = Client::WaitForEvent(GC_EVENT_EMAIL_CHANGED).As<GcEmailChanged>();
    EXPECT_EQ(changed.result, 0u);
    EXPECT_EQ(std::u16string(changed.oldAddress), u"new@sandbox.invalid");
    Client::Run([] { GcLogout(); });
    // The request is made after the log-out, so it works without a session. It does not change the
    // password itself: the last login still uses the old one.
    Client::Run([] { GcRequestPasswordReset(u"newer@sandbox.invalid"); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_PASSWORD_RESET).Result(), 0u);
    Client::Login(u"new@sandbox.invalid", u"pass:word");
    // The old address is no longer valid after the change. The client is told of a wrong password,
    // not of an unknown account.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), NET_WRONG_PASSWORD);
    Client::Login(u"newer@sandbox.invalid", u"pass:word");
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
}

// Searches all writable memory of the process.
static u32 CountInMemory(const std::string & maskedPassword, u8 mask) {
    u32 matchCount = 0;
    FILE * maps = fopen("/proc/self/maps", "r");
    FILE * memory = fopen("/proc/self/mem", "r");
    char line[512];
    while (fgets(line, sizeof(line), maps)) {
        constexpr usize MAX_BYTES = 256 << 20;  // larger blocks belong to the sanitizers
        unsigned long start, end;
        // Four characters such as "rw-p" and the end of the text. The second one is 'w' for
        // writable memory.
        char permissions[5];
        if (sscanf(line, "%lx-%lx %4s", &start, &end, permissions) != 3 || permissions[1] != 'w' ||
            end - start > MAX_BYTES)
            continue;
        std::string block(end - start, 0);
        fseek(memory, static_cast<long>(start), SEEK_SET);
        // A block can end early or be unreadable. The string is cut to the bytes that were really
        // read, so the search does not run over its padding.
        block.resize(fread(block.data(), 1, block.size(), memory));
        // The memory is masked, not the pattern unmasked, or the search would hold the password
        // itself and find it. A plain byte 0x41 becomes 0x14, as in the masked pattern. It also
        // turns this buffer's own copy into masked text, so that it is not found when its memory
        // is searched later.
        for (char & byte : block) byte = static_cast<char>(byte ^ mask);
        // The search goes on one byte behind the start of each match, so overlapping matches count
        // as well.
        for (usize offset = 0; (offset = block.find(maskedPassword, offset)) != block.npos; ++offset)
            ++matchCount;
    }
    fclose(maps);
    fclose(memory);
    return matchCount;
}

TEST(Gc, PasswordIsWipedFromMemory) {
    constexpr u8 MASK = 0x55;  // the test itself stores the password only in masked form
    std::string maskedPassword = "Zw3#kQ9!";
    // The mask is applied in place, so the string's own buffer no longer holds the plain text.
    // Masking twice with the same value gives the original back, which the loops below use.
    for (char & byte : maskedPassword) byte = static_cast<char>(byte ^ MASK);
    TestPeer peer;
    peer.Run([&] {
        // The login is refused, so the password has to be wiped on the way of a failure too, not
        // just after a successful login.
        peer.Fail({.messageId = LoginRequest::ID, .kind = PeerFault::REFUSE, .value = NET_WRONG_PASSWORD});
    });
    Client client(peer.Address());
    Client::Run([&] {
        // Eight characters and the final zero. The plain text exists here just for the call, and
        // the wipe removes the test's own copy, which the search could otherwise not tell from one
        // of the client's.
        char16_t password[9] = {};
        for (u32 i = 0; i < 8; ++i) password[i] = static_cast<char16_t>(maskedPassword[i] ^ MASK);
        GcLoginPortal(u"player@sandbox.invalid", password, nullptr, nullptr);
        MemWipe(password, sizeof(password));
    });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), NET_WRONG_PASSWORD);
    EXPECT_EQ(CountInMemory(maskedPassword, MASK), 0u);

    std::string plainPassword = maskedPassword;  // checks that the search works
    for (char & byte : plainPassword) byte = static_cast<char>(byte ^ MASK);
    // The number is not exact, because buffers used by the search can hold further copies. The
    // message also keeps plainPassword in use up to here, so that it is not optimized away.
    EXPECT_GE(CountInMemory(maskedPassword, MASK), 1u) << plainPassword;
}

TEST(Gc, FailuresReportTheirCause) {
    TestPeer peer;
    peer.Trust("");
    // A free port is one where nobody listens, so this client cannot get a connection.
    Client client(u"127.0.0.1:" + TestPeer::ToDecimal(TestFreePort()));
    const auto login = [] {
        Client::Login();
        return Client::WaitForEvent(GC_EVENT_LOGIN).Result();
    };
    // The event is sent even if no server was reached, with -1 in the place of a territory. A
    // caller who waits for it is not stuck.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_TERRITORY).As<GcTerritory>().territory, -1);
    i32 territory;
    EXPECT_GT(GcGetAuthTerritory(&territory), 0);
    // The missing key is reported before the missing server. With a key, the same login to the
    // same address gets as far as the connection and reports that instead.
    EXPECT_EQ(login(), NET_NO_SERVER_KEY);
    peer.Trust(peer.GetConfig());
    EXPECT_EQ(login(), NET_NO_CONNECTION);  // no server at this address
}

TEST(Gc, InvalidReplyIsNoLogin) {
    TestPeer peer;
    Client client(peer.Address());
    // The server accepts both logins, but the client must refuse territory 7. Then 6 succeeds with
    // the same client: the failure came from the value, and it does not prevent a later login.
    for (const u32 territory : {7u, 6u}) {
        peer.Run([&] { peer.Player().territory = territory; });
        Client::Login();
        EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result() == NET_SUCCESS, territory == 6);
    }
}

// The client takes 40 seconds for one frame. The server has replied in time, but the reply could not be handled.
TEST(Gc, SlowFramesCauseNoTimeout) {
    TestPeer peer;
    Client client(peer.Address());
    // With 0 the reply is not held back, with 50 it comes a little later. Neither may be taken for
    // a missing reply.
    for (const u32 delayMs : {0, 50}) {
        peer.Run(
            [&] { peer.Fail({.messageId = LoginRequest::ID, .kind = PeerFault::DELAY, .value = delayMs}); });
        Client::Login();
        // 40000 ms is more than the 31000 ms after which other tests expect an unanswered request
        // to time out. The client must handle what has arrived before it judges the time.
        Client::Pump(40000);
        EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), u32{NET_SUCCESS});
    }
}

TEST(Gc, UntrustedServerReceivesNothing) {
    // The client is given the public key of another pair, so the peer cannot prove that it is the
    // expected server.
    const PeerKey otherKey;
    TestPeer peer(otherKey.GetPublicKeyText().c_str());
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), NET_NO_CONNECTION);
    peer.Run([&] {
        // The attempt must end before the encryption begins, on every connection that the peer
        // still has.
        for (const PeerClient & connection : peer.Listener().Clients())
            EXPECT_FALSE(connection.wire.IsEncrypted());
    });
}

// Copies the preferences inside peer.Run, where the server's data may be read. The test can then
// compare the copy without regard to the server.
static std::vector<u8> SavedPrefs(TestPeer & peer) {
    std::vector<u8> prefs;
    peer.Run([&] { prefs = peer.Player().prefs; });
    return prefs;
}

TEST(Gc, PreferencesAreSavedBeforeExit) {
    // Random bytes show a part that is lost, repeated or in the wrong place, which equal bytes
    // would hide.
    std::vector<u8> record(1700);
    TestRandom().Fill(record.data(), record.size());
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    Client::onQuit = [&] { EXPECT_TRUE(GcSendAccountPrefs(static_cast<u32>(record.size()), record.data())); };
    client.Quit();
    // There is no wait here: Quit may not return before the server has the preferences that were
    // sent in onQuit.
    EXPECT_EQ(SavedPrefs(peer), record);
}

// If the connection is lost at the log-out, the client resumes the session only to save. The next login waits for that.
TEST(Gc, PreferencesAreSavedAfterLogout) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    for (const bool returnsImmediately : {false, true}) {
        // Three equal bytes, 7 in the first pass and 8 in the second. What the first pass saved
        // cannot satisfy the check of the second.
        const std::vector<u8> record(3, returnsImmediately ? 8 : 7);
        peer.Run([&] { peer.Listener().Clients().back().Reset(); });
        // The client must have noticed the loss first. Otherwise the preferences could still go
        // out on the old connection.
        EXPECT_TRUE(Client::WaitUntil([] { return !GcIsLoginConnected(); }));
        Client::Run([&] {
            // The order matters: before the log-out the preferences are accepted even without a
            // connection, after it they are refused.
            EXPECT_TRUE(GcSendAccountPrefs(3, record.data()));
            GcLogout();
            EXPECT_FALSE(GcSendAccountPrefs(3, "abc"));
            if (returnsImmediately) GcLoginPortal(u"player@sandbox.invalid", u"sandbox", nullptr, nullptr);
        });
        if (!returnsImmediately) {
            EXPECT_TRUE(Client::WaitUntil([&] { return SavedPrefs(peer) == record; }));
            // One second after the saving, the resumed session must not have turned into a login:
            // no connection is reported, and no characters are visible.
            Client::AdvanceClock(1000);
            Client::Run([] {
                CharacterSummary character;
                EXPECT_FALSE(GcIsLoginConnected());
                EXPECT_FALSE(GcGetCharacter(0, &character));
            });
            Client::Login();
        }
        EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
        // In the second pass nothing has waited for the saving. That the record is there now shows
        // that the login came after it.
        EXPECT_EQ(SavedPrefs(peer), record);
    }
}

// A dead connection is only noticed when the preferences are sent: it is reset, or the server does not reply.
TEST(Gc, PreferencesAreSavedAfterReconnect) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    for (const PeerFault::Kind kind : {PeerFault::DISCONNECT, PeerFault::IGNORE}) {
        // The value is taken from the kind of fault, so the two passes save different records.
        const std::vector<u8> record(3, static_cast<u8>(kind));
        peer.Run([&] { peer.Fail({.messageId = SavePrefsRequest::ID, .kind = kind}); });
        Client::Run([&] { EXPECT_TRUE(GcSendAccountPrefs(3, record.data())); });
        // A reset is noticed at once, but silence only by the timeout, so the clock must go past
        // it. The client then sends the same preferences again over a new connection.
        if (kind == PeerFault::IGNORE) Client::AdvanceClock(31000);
        EXPECT_TRUE(Client::WaitUntil([&] { return SavedPrefs(peer) == record; }));
    }
}

// Routers drop idle connections without notice: the next request uses a new one. For friends and news, the client also
// reconnects without a request.
TEST(Gc, ReconnectsAfterStandby) {
    TestPeer peer;
    peer.Run([&] { peer.Player().AddCharacter(u"Anna Aa", 0).restriction = NET_RENAME_REQUIRED; });
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    const auto fail = [&](u32 message, PeerFault::Kind kind) {
        peer.Run([&] { peer.Fail({.messageId = message, .kind = kind}); });
    };
    // The connection breaks in the place of an answer. Counts can be requested twice without harm,
    // so the client repeats the request, and the caller sees just the result 0.
    fail(GetDistrictCountsRequest::ID, PeerFault::DISCONNECT);
    Client::Run([] { GcQueueDistrictCounts(1, 5, 0); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_DISTRICT_COUNTS).Result(), 0u);

    // Requests that must not be executed twice are not repeated, but their effects are reported.
    fail(RenameCharacterRequest::ID, PeerFault::DISCONNECT_AFTER);
    Client::Run([] { GcRenameCharacter(u"Anna Aa", u"Berta Bb"); });
    // The server has renamed the character but its answer is lost. The client cannot know which of
    // the two happened, so it reports the lost connection and does not ask again.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_RENAME).Result(), NET_CONNECTION_LOST);
    Client::AdvanceClock(31000);
    // No request was made since. The client has reconnected by itself and found the new name in
    // the character data, and the event gives both names so that the caller can match them.
    const auto changed = Client::WaitForEvent(GC_EVENT_CHARACTER_CHANGED).As<GcCharacterChanged>();
    EXPECT_EQ(std::u16string(changed.oldName), u"Anna Aa");
    EXPECT_EQ(std::u16string(changed.newName), u"Berta Bb");
    Client::Run([] { EXPECT_TRUE(GcIsLoginConnected()); });
}

// The login server was restarted and knows no sessions. Each request reports that, and changed preferences are kept.
TEST(Gc, ExpiredSessionRequiresPassword) {
    const std::vector<u8> changedPrefs = {'a', 'b', 'c'};
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    peer.Run([&] {
        PeerClient & connection = peer.Listener().Clients().back();
        // The session is ended before the reset. In the other order the client could resume it
        // with its token.
        peer.EndSession(static_cast<LoginSession *>(connection.session.get())->token);
        connection.Reset();
    });
    EXPECT_TRUE(Client::WaitUntil([] { return !GcIsLoginConnected(); }));
    // The rounds show that a failure changes nothing: each travel request reports the expired
    // session again, and a wrong password does not discard the waiting preferences.
    for (u32 i = 0; i < 3; ++i) {
        Client::Run([] { GcTravel({}); });
        EXPECT_EQ(Client::WaitForEvent(GC_EVENT_TRAVEL).Result(), NET_SESSION_EXPIRED);
        Client::Run([&] { EXPECT_TRUE(GcSendAccountPrefs(3, changedPrefs.data())); });
        Client::Login(u"player@sandbox.invalid", u"wrong");
        EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), NET_WRONG_PASSWORD);
    }
    // GcSendAccountPrefs has returned true three times, yet nothing may reach the server before a
    // valid login. After it, the client sends them without another call.
    EXPECT_TRUE(SavedPrefs(peer).empty());
    Client::Login();
    Client::WaitForEvent(GC_EVENT_SESSION_ACTIVE);
    EXPECT_TRUE(Client::WaitUntil([&] { return SavedPrefs(peer) == changedPrefs; }));
}

TEST(Gc, EqualPreferencesAreSentOnce) {
    const std::vector<u8> savedPrefs = {'a', 'b', 'c'}, serverPrefs = {1};
    TestPeer peer;
    Client client(peer.Address());
    const auto savePrefs = [] { Client::Run([] { EXPECT_TRUE(GcSendAccountPrefs(3, "abc")); }); };
    Client::Login();
    Client::WaitForEvent(GC_EVENT_LOGIN);
    savePrefs();
    EXPECT_TRUE(Client::WaitUntil([&] { return SavedPrefs(peer) == savedPrefs; }));
    // The server's record is changed without the client's knowledge. If the client sent its equal
    // preferences again, they would overwrite this value.
    peer.Run([&] { peer.Player().prefs = serverPrefs; });
    savePrefs();
    Client::Run([] { GcResendValidationMail(); });  // its reply arrives after those of all earlier requests
    Client::WaitForEvent(GC_EVENT_MAIL_SENT);
    EXPECT_EQ(SavedPrefs(peer), serverPrefs);

    Client::Run([] { GcSetTerritory(TERRITORY_INTERNATIONAL); });
    // After the reconnection the client receives the record {1}. It must take it over and not send
    // its own older "abc".
    peer.Run([&] { peer.Listener().Clients().back().Reset(); });
    EXPECT_TRUE(Client::WaitUntil([] { return !GcIsLoginConnected(); }));
    for (u32 i = 0; i < 2; ++i) {  // over a new connection, and after all messages of the login
        Client::Run([] { GcResendValidationMail(); });
        Client::WaitForEvent(GC_EVENT_MAIL_SENT);
    }
    EXPECT_EQ(SavedPrefs(peer), serverPrefs);  // changed on another machine
    // The same three bytes as before, but now they differ from what the server has reported, so
    // this time they are sent.
    savePrefs();
    EXPECT_TRUE(Client::WaitUntil([&] { return SavedPrefs(peer) == savedPrefs; }));
    // The territory was chosen before the connection was lost. Resuming the session must not set
    // it back.
    Client::Run([] { EXPECT_EQ(GcGetTerritory(), TERRITORY_INTERNATIONAL); });
}

TEST(Gc, NoTimeoutWhileWaitingForPlayer) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login(u"code@sandbox.invalid");
    Client::WaitForEvent(GC_EVENT_SECURITY_CODE);
    // 100 seconds are far beyond the timeout of a request. While the player is asked for a code
    // the time does not count, so no event may come.
    Client::AdvanceClock(100000);
    EXPECT_TRUE(Client::PendingEvents().empty());
    Client::Run([] { GcSendSecurityCode(u"123456", true); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);

    Client::Login(u"two@sandbox.invalid");
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_ACCOUNTS).As<GcGameAccounts>().count, 2u);
    Client::Run([] {
        char16_t name[ACCOUNT_NAME_CHARS];
        // There are two game accounts, but the buffer has room for one name, so one is requested.
        // That name is then the choice.
        EXPECT_TRUE(GcGetGameAccounts(1, name));
        GcChooseGameAccount(name);
    });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    Client::Login(u"two@sandbox.invalid");  // during the game: the game account is not requested again
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);

    Client::Run([] { GcLogout(); });
    Client::Login(u"two@sandbox.invalid");
    // The log-out forgets the chosen game account, so the same login asks for it again.
    Client::WaitForEvent(GC_EVENT_GAME_ACCOUNTS);
    Client::Run([] { GcCancel(GC_REQUEST_LOGIN); });
    // Cancelling while the choice is open ends the login itself: it still gets its one result.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), NET_CANCELLED);

    Client::Login(u"card@sandbox.invalid");
    // The login is complete although the account has a matrix card. The answer is checked
    // afterwards, and a wrong one fails in an event of its own.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).As<LoginReply>().hasMatrixCard, 1u);
    Client::Run([] { GcSendMatrixAnswer(u"000000"); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_MATRIX_CARD).Result(), NET_WRONG_CODE);
}

// A faulty server could send a long record where a short one is expected, or the reverse.
TEST(Gc, RepliesOfOtherTypesAreIgnored) {
    TestPeer peer;
    Client client(peer.Address());
    Client::Login();
    Client::WaitForEvent(GC_EVENT_LOGIN);
    peer.Run([&] {
        // Both requests stay without a result, so they are still open when the replies of other
        // types arrive.
        peer.Fail({.messageId = DeleteCharacterRequest::ID});
        peer.Fail({.messageId = TravelRequest::ID});
    });
    Client::Run([] {
        GcDeleteCharacter(u"Sorrel Vane");
        GcTravel({});
        GcResendValidationMail();
    });
    Client::WaitForEvent(GC_EVENT_MAIL_SENT);
    peer.Run([&] {
        // The numbers 0 to 19 include those of the open requests, so each of them receives replies
        // of a wrong type under its own number.
        for (u32 transactionId = 0; transactionId < 20; ++transactionId) {
            PeerClient & connection = peer.Listener().Clients().back();
            connection.Send(LoginMsg{.transactionId = transactionId, .features = {256, {{1, 2}}}});
            connection.Send(ResultMsg<PlayCharacterRequest::ID>{.transactionId = transactionId});
        }
    });
    // Its reply comes after all the messages above. When it is there, the client has handled them,
    // and an empty list of events means that it has ignored them.
    Client::Run([] { GcResendValidationMail(); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_MAIL_SENT).Result(), 0u);
    EXPECT_TRUE(Client::PendingEvents().empty());
    // The ignored login message has 2 for this feature. The 4 still comes from the real login.
    Client::Run([] { EXPECT_EQ(GcGetAccountFeatureCount(1), 4u); });
    peer.Run([&] {
        // The request was not used up by the wrong replies: a result of the right type still
        // completes it.
        peer.Listener().Clients().back().Send(ResultMsg<DeleteCharacterRequest::ID>{.transactionId = 2});
    });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_DELETE).Result(), 0u);
}

// --- random requests and faults

class RequestCounter {  // counts requests and results by event
public:
    // Pairs the code that cancels a request with the event that reports its result. The events are
    // also the keys of both counters.
    static constexpr struct {
        u32 request;
        u32 event;
    } KINDS[] = {{GC_REQUEST_DELETE, GC_EVENT_DELETE},
                 {GC_REQUEST_PLAY, GC_EVENT_PLAY},
                 {GC_REQUEST_RENAME, GC_EVENT_RENAME}};

    void SendRandomRequest(TestRandom * random) {
        const auto & kind = KINDS[random->Below(ArrayLength(KINDS))];
        CharacterSummary character;
        // There are six characters in the test below, with indexes 0 to 5. If the index does not
        // exist, nothing is sent and nothing is counted.
        if (!GcGetCharacter(random->Below(6), &character)) return;
        // Two letters make each name new: 27 gives 27 / 26 = 1 and 27 % 26 = 1, so "bb". They
        // repeat after 676 names, more than the test has steps.
        const char16_t letters[] = {static_cast<char16_t>('a' + m_nameCount / 26 % 26),
                                    static_cast<char16_t>('a' + m_nameCount % 26), 0};
        ++m_nameCount;
        if (kind.event == GC_EVENT_DELETE) GcDeleteCharacter(character.name);
        if (kind.event == GC_EVENT_PLAY) GcPlayCharacter(character.name);
        if (kind.event == GC_EVENT_RENAME)
            GcRenameCharacter(character.name, (std::u16string(u"New N") + letters).c_str());
        // Counted before a possible cancellation, because a cancelled request must report a result
        // too.
        ++m_requestCounts[kind.event];
        if (random->OneIn(4)) GcCancel(kind.request);
    }
    bool AreAllFinished() {
        // Takes the events out of the list, so that each is counted once however often this is
        // called. Events of other kinds are counted but not compared.
        for (const ClientEvent & event : Client::PendingEvents()) ++m_resultCounts[event.code];
        Client::PendingEvents().clear();
        return std::all_of(std::begin(KINDS), std::end(KINDS), [&](const auto & kind) {
            // A second result also satisfies this, so a wait cannot hang on it.
            // ExpectOneResultEach finds it, because it requires equal numbers.
            return m_resultCounts[kind.event] >= m_requestCounts[kind.event];
        });
    }
    void ExpectOneResultEach() {
        for (const auto & kind : KINDS)
            EXPECT_EQ(m_resultCounts[kind.event], m_requestCounts[kind.event]) << kind.event;
    }

private:
    std::map<u32, u32> m_requestCounts, m_resultCounts;
    u32 m_nameCount = 0;
};

TEST(Gc, EveryRequestEndsExactlyOnce) {
    TestPeer peer;
    peer.Run([&] {
        for (const char16_t * name : {u"Anna Aa", u"Berta Bb", u"Carla Cc"})
            peer.Player().AddCharacter(name, 0);
        // This includes the characters that the peer has from the start, so each character can be
        // the target of a rename.
        for (PeerCharacter & character : peer.Player().characters)
            character.restriction = NET_RENAME_REQUIRED;
    });
    Client client(peer.Address());
    Client::Login();
    ASSERT_EQ(Client::WaitForEvent(GC_EVENT_LOGIN).Result(), 0u);
    RequestCounter requestCounter;
    TestRandom random;
    for (u32 step = 0; step < 200; ++step) {
        static constexpr PeerFault FAULTS[] = {{0, PeerFault::DISCONNECT},
                                               {0, PeerFault::DISCONNECT_AFTER},
                                               {0, PeerFault::IGNORE},
                                               {0, PeerFault::REFUSE, NET_NAME_TAKEN}};
        // Four of 30 values select a fault, so about 27 of the 200 steps have one.
        const u32 fault = random.Below(30);
        if (fault < ArrayLength(FAULTS)) peer.Run([&] { peer.Fail(FAULTS[fault]); });
        Client::Run([&] { requestCounter.SendRandomRequest(&random); });
        if (random.OneIn(3)) Client::AdvanceClock(100 * random.Below(5));
        if (random.OneIn(20)) Client::AdvanceClock(31000);  // unanswered requests time out
        // Only the counting matters here, the answer is not used: requests may stay open from step
        // to step.
        requestCounter.AreAllFinished();
    }
    // Faults that have not been used yet would hit the requests below, so they are removed before
    // the final wait.
    peer.Run([&] { peer.ClearFaults(); });
    Client::AdvanceClock(31000);  // unanswered requests time out
    EXPECT_TRUE(Client::WaitUntil([&] { return requestCounter.AreAllFinished(); }));
    Client::AdvanceClock(31000);  // no second result may arrive
    requestCounter.AreAllFinished();
    requestCounter.ExpectOneResultEach();

    Client::Run([] { GcResendValidationMail(); });  // resumes a lost session
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_MAIL_SENT).Result(), 0u);
    std::map<std::u16string, u32> clientCharacters, serverCharacters;
    Client::Run([&] {
        CharacterSummary character;
        for (u32 i = 0; GcGetCharacter(i, &character); ++i)
            clientCharacters[character.name] = character.deletion;
    });
    peer.Run([&] {
        for (const PeerCharacter & character : peer.Player().characters)
            serverCharacters[character.name] = character.deletionSeconds;
    });
    // Whatever was lost, refused or cancelled on the way, the client must end with the names and
    // deletion times that the server has.
    EXPECT_EQ(clientCharacters, serverCharacters);
}
