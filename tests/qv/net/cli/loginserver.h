// loginserver.h - a login server that does as it is told: what it answers next, and when it breaks off.
#pragma once
#include "net/const/gamemsg.h"
#include "net/const/loginmsg.h"
#include "sandbox/peer/peerlistener.h"
#include <map>
#include <set>
#include <string>

// The name is not in here: it is the key of the map that holds the characters. A deletion sets the
// first value, and a rename clears the second.
struct ServerCharacter {
    u32 deletion = 0;
    u32 restriction = 0;
};

// OnMessage notes each login message, applies the planned fault and passes the message to Answer,
// which changes the data below and replies. Fault and result are used up by the way, so a test
// sets them before each request that should fail. Game connections have their own short path
// without faults.
class LoginServer : public PeerService {
public:
    enum Fault {
        NONE,
        SILENT,      // takes the request, and says nothing
        CUT_BEFORE,  // breaks off in the place of doing it
        CUT_AFTER,   // does it, and breaks off in the place of saying so
        LATE,        // answers when Release is called
    };

    LoginServer() : listener(this, key, Table()) {}

    // To be read and set by listener.Run alone.
    Fault                                     fault = NONE;  // of the next request
    // Goes back to 0 after a request that was answered or cut. SILENT and LATE return before that,
    // and a late answer uses the value from the time when it is given.
    u32                                       result = 0;    // the same
    std::map<std::u16string, ServerCharacter> characters;
    std::vector<u8>                           prefs;
    std::vector<std::string>                  credentials;  // everything that was ever unsealed
    std::vector<u32>                          asked;        // numbers of messages
    // The same for all sessions: a login without credentials is accepted if it brings this token.
    NetKey                                    token = {{1, 2, 3}};
    u32                                       logins = 0;
    bool                                      isMute = false;  // in the game
    u32                                       entered = 0;  // the tokens of the last who came into the game
    NetAddr                                   game = {};    // where travellers go
    std::function<void(PeerClient &)>         beforeLogin;
    std::vector<std::function<void()>>        late;

    // Members are constructed in the order of declaration. The listener receives the key, so the
    // key must stand before it.
    PeerKey      key;
    PeerListener listener;  // the last one: it begins to serve

private:
    template <class... Records>
    static PeerTable MakeTable() {
        PeerTable table;
        (table.Add<Records>(), ...);
        return table;
    }
    static const PeerTable & Table() {
        // Built once, at the first call. A new message needs an entry here and a branch in Answer.
        // Those without a branch, such as AskLogout, are noted in asked but get no reply.
        static const PeerTable TABLE =
            MakeTable<AskLogin, AskLogout, AskLanguage, AskAcceptEula, AskSecurityCode, AskGameAccount,
                      AskMatrixAnswer, AskCreateAccount, AskAccountAddress, AskChangeEmail, AskValidationMail,
                      AskPasswordReset, AskSavePrefs, AskDeleteCharacter, AskPlayCharacter,
                      AskRenameCharacter, AskSaveSummary, AskDistrictCounts, AskTravel>();
        return TABLE;
    }

    void OnReady(PeerClient & client) override {
        // Both protocols arrive at the same listener, which begins with the login table. A game
        // connection changes to its own, while a login connection is told the territory without
        // asking.
        static const PeerTable GAME = MakeTable<GamePing, GameEnter>();
        if (client.wire.Protocol() == MSG_PROTOCOL_GAME)
            client.wire.SetTable(GAME);
        else
            client.Send(TellTerritory{.territory = 2});
    }
    void OnGameMessage(PeerClient & client, const PeerMessage & message) {
        // Both tokens in one number: the 5 and 6 that AskTravel hands out give 506.
        if (const auto * enter = message.As<GameEnter>()) entered = enter->tokenA * 100 + enter->tokenB;
        if (const auto * ping = message.As<GamePing>(); ping && !isMute)
            client.Send(GamePong{.time = ping->time, .load = 0.5f});
    }

    std::string Unseal(PeerClient & client, const MsgArray<u8, SEALED_BYTES> & field) {
        std::vector<u8> data;
        // Text that cannot be opened with this key and session gives an empty string and is not
        // added to credentials.
        if (!key.Open(client.wire.Session(), field.items, field.count, &data)) return {};
        credentials.emplace_back(data.begin(), data.end());
        return credentials.back();
    }

    static TellCharacter Describe(const std::u16string & name, const ServerCharacter & character) {
        TellCharacter tell = {.deletion = character.deletion, .restriction = character.restriction};
        // At most CHARACTER_NAME_CHARS - 1 characters are copied, so a zero remains as the end of
        // a long name.
        name.copy(tell.name, CHARACTER_NAME_CHARS - 1);
        return tell;
    }

    void Login(PeerClient & client, const AskLogin & ask) {
        TellLogin tell = {
            .serial = ask.serial, .result = result, .token = token, .accountType = 4, .territory = 2};
        const std::string given = Unseal(client, ask.credentials);
        // Without credentials the token must fit. A result that the test has set comes first and
        // is not replaced.
        if (!result && given.empty() && !(ask.token == token)) tell.result = 14;
        // The name ends at the first colon, so a password may contain more of them: "a:b:c" gives
        // "a".
        const std::string name = given.empty() ? "again@example.invalid" : given.substr(0, given.find(':'));
        std::copy(name.begin(), name.end(), tell.accountName);
        // Characters and preferences go out before TellLogin, so the client has all of them when
        // it learns of its success. A refused login gets neither.
        if (!tell.result) {
            ++logins;
            for (const auto & [name, character] : characters) client.Send(Describe(name, character));
            TellPrefs blob = {};
            blob.record.count = static_cast<u32>(prefs.size());
            std::copy(prefs.begin(), prefs.end(), blob.record.items);
            client.Send(blob);
        }
        tell.features = {2, {{1, 3}, {89, 2}}};
        client.Send(tell);
    }

    template <u32 ID>
    void Done(
        PeerClient & client, u32 serial, const std::function<void()> & act = [] {}) {
        // A refused request changes nothing. The reply is sent in both cases, and after the
        // change, so a test that has seen it can rely on the new data.
        if (!result) act();
        client.Send(TellDone<ID>{.serial = serial, .result = result});
    }

    // As gives null for a message of another type, so at most one of these branches runs.
    void Answer(PeerClient & client, const PeerMessage & message) {
        if (const auto * login = message.As<AskLogin>()) {
            if (beforeLogin) beforeLogin(client);
            Login(client, *login);
        }
        if (const auto * ask = message.As<AskCreateAccount>()) {
            // The text is opened to be noted in credentials and is not checked. The answer depends
            // on result alone.
            Unseal(client, ask->credentials);
            client.Send(TellCreateAccount{.serial = ask->serial, .result = result, .token = token});
        }
        if (const auto * ask = message.As<AskChangeEmail>()) {
            Unseal(client, ask->password);
            Done<AskChangeEmail::ID>(client, ask->serial);
        }
        if (const auto * ask = message.As<AskSavePrefs>())
            Done<AskSavePrefs::ID>(client, ask->serial, [&] {
                // Each request replaces the whole record. The four parts are joined in their
                // order.
                prefs.clear();
                for (const auto * part : {&ask->part0, &ask->part1, &ask->part2, &ask->part3})
                    prefs.insert(prefs.end(), part->begin(), part->end());
            });
        if (const auto * ask = message.As<AskDeleteCharacter>())
            Done<AskDeleteCharacter::ID>(client, ask->serial, [&] {
                // The check is needed because operator[] would create a character for an unknown
                // name.
                if (characters.count(ask->name)) characters[ask->name].deletion = 3600;
            });
        if (const auto * ask = message.As<AskPlayCharacter>())
            Done<AskPlayCharacter::ID>(client, ask->serial);
        if (const auto * ask = message.As<AskRenameCharacter>())
            Done<AskRenameCharacter::ID>(client, ask->serial, [&] {
                // Taking the node out of the map allows its key to be changed while the character
                // keeps its deletion. For an unknown name only this function ends, and Done still
                // replies.
                auto character = characters.extract(ask->oldName);
                if (character.empty()) return;
                character.key() = ask->newName;
                character.mapped().restriction = 0;
                characters.insert(std::move(character));
            });
        if (const auto * ask = message.As<AskDistrictCounts>())
            client.Send(TellDistrictCounts{
                .serial = ask->serial, .map = ask->map, .key = ask->key, .players = {2, {7, 8}}});
        if (const auto * ask = message.As<AskTravel>())
            client.Send(TellTravel{.serial = ask->serial,
                                   .result = result,
                                   .server = game,
                                   .tokenA = 5,
                                   .tokenB = 6,
                                   .map = ask->map});
        if (const auto * ask = message.As<AskPasswordReset>())
            Done<AskPasswordReset::ID>(client, ask->serial);
        if (const auto * ask = message.As<AskMatrixAnswer>()) Done<AskMatrixAnswer::ID>(client, ask->serial);
    }

    void OnMessage(PeerClient & client, const PeerMessage & message) override {
        // Game messages are neither noted in asked nor do they use up a fault meant for the login.
        if (client.wire.Protocol() == MSG_PROTOCOL_GAME) return OnGameMessage(client, message);
        asked.push_back(message.number);
        // Takes the fault and sets it back in one step, so it hits this message alone.
        const Fault now = std::exchange(fault, NONE);
        if (now == SILENT) return;
        if (now == LATE) {
            // The message is copied, but the client is a reference: the connection must still
            // exist when the answer is given.
            late.push_back([=, this, &client] { Answer(client, message); });
            return;
        }
        if (now != CUT_BEFORE) Answer(client, message);
        // Answer has already changed the data and queued its reply. Taking the output away before
        // the reset loses the reply but keeps the change.
        if (now == CUT_AFTER) client.wire.TakeOutput();
        if (now != NONE) client.Reset();
        result = 0;
    }
};
