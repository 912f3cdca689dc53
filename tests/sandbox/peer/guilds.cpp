// Guilds, as each of their members sees them, and as they are found again when the servers start anew.
#include "qv/state/msg/comm.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/gldclitown.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamevendor.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testclient.h"
#include "testlib/test.h"

class Member {  // knows what his client would know
public:
    // character: empty: the first one of the account
    Member(PeerGame & game, PeerAccounts & accounts, const char * account, const std::u16string & character)
        : m_game(game) {
        player.account = accounts.Find(account + std::string("@sandbox.invalid"));
        player.character =
            character.empty() ? &player.account->characters.front() : player.account->Find(character);
        player.character->saveData[SAVE_KEY_HAS_PLAYED] = "1";  // he has been here before
        player.output = [this](const std::vector<u8> & wire) { Hear(wire); };
        game.Enter(&player, {.map = 5});
        game.Show(&player);
        GameSetGold(player, 10000);
    }
    ~Member() { m_game.Leave(&player); }

    const std::u16string & Name() const { return player.character->name; }
    template <class Record>
    u32 Ask(Record record, const std::u16string & name = u"") {  // gives the result
        if constexpr (requires { record.name; }) GameCopyText(record.name, name.c_str());
        PeerMessage message;
        message.number = Record::ID;
        message.record.resize((sizeof(record) + 3) / 4);
        std::memcpy(message.record.data(), &record, sizeof(record));
        result = ~0u;
        m_game.Receive(&player, message);
        return result;
    }
    u32 Answer(u32 kind, bool accepts = true) {  // the invitation of this kind that came last
        u32 index = 0;
        for (const auto & [id, invitation] : invitations)
            if (invitation.kind == kind) index = id;
        return accepts ? Ask(GuildAcceptRequest{.index = index}) : Ask(GuildDeclineRequest{.index = index});
    }
    std::map<std::u16string, u32> Ranks() const {
        std::map<std::u16string, u32> ranks;
        for (const auto & [id, member] : members) ranks[member.accountName] = member.rank;
        return ranks;
    }
    std::u16string WhoPlays(const std::u16string & account) const {
        for (const auto & [id, member] : members)
            if (member.accountName == account) return member.characterName;
        return u"";
    }
    u32 RoleOf(const std::u16string & name) const {
        for (const auto & [id, guild] : guilds)
            if (guild.name == name) return guild.role;
        return ~0u;
    }

    GamePlayer player;
    OwnGuildMsg own = {};
    std::map<u32, GuildMsg> guilds;
    std::map<u32, GuildMemberMsg> members;
    std::map<u32, GuildInvitationMsg> invitations;
    std::map<std::u16string, TownOwnerMsg> towns;  // by the guild that holds it
    std::u16string motd, notice;                   // the last
    u32 result = 0;

private:
    void Hear(const std::vector<u8> & wire) {
        static const PeerMessageTable TABLE = [] {
            PeerMessageTable table;
            table.Add<OwnGuildMsg>(), table.Add<GuildMsg>(), table.Add<GuildMemberMsg>();
            table.Add<GuildMemberRemovedMsg>(), table.Add<GuildInvitationMsg>();
            table.Add<GuildInvitationRemovedMsg>(), table.Add<GuildMotdMsg>(), table.Add<GuildResultMsg>();
            table.Add<TownOwnerMsg>(), table.Add<ChatNoticeMsg>();
            return table;
        }();
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) <= 0) return;
        if (const auto * tell = message.As<OwnGuildMsg>()) {
            if (tell->guild != own.guild) members.clear(), motd.clear();
            own = *tell;
        }
        if (const auto * tell = message.As<GuildMsg>()) guilds[tell->guild] = *tell;
        if (const auto * tell = message.As<GuildMemberMsg>()) members[tell->member] = *tell;
        if (const auto * tell = message.As<GuildMemberRemovedMsg>()) members.erase(tell->member);
        if (const auto * tell = message.As<GuildInvitationMsg>()) invitations[tell->index] = *tell;
        if (const auto * tell = message.As<GuildInvitationRemovedMsg>()) invitations.erase(tell->index);
        if (const auto * tell = message.As<GuildMotdMsg>()) motd = tell->text;
        if (const auto * tell = message.As<ChatNoticeMsg>()) notice = tell->text;
        if (const auto * tell = message.As<GuildResultMsg>()) result = tell->result;
        if (const auto * tell = message.As<TownOwnerMsg>()) towns[tell->name] = *tell;
    }

    PeerGame & m_game;
};

class PeerGuilds : public testing::Test {
protected:
    PeerGuilds() { Restart(); }
    void Restart() {  // as the servers do
        if (m_game) GameSaveGuilds(*m_game, *m_accounts), m_accounts->Changed();
        m_accounts.reset();
        m_game = std::make_unique<PeerGame>();
        m_accounts = std::make_unique<PeerAccounts>(m_folder.File("accounts"));
        GameLoadGuilds(*m_game, *m_accounts);
    }
    std::unique_ptr<Member> Come(const char * account, const std::u16string & character = u"") {
        return std::make_unique<Member>(*m_game, *m_accounts, account, character);
    }
    std::u16string LastNews(u32 guild) {
        return m_game->states.Get<GameGuilds>().Find(guild)->news.back().text;
    }
    u32 Found(Member & member, const char16_t * name) {
        u32 error = 0;
        const std::u16string tag(name, 3);
        m_game->Run([&] { error = GameGuildCreate(member.player, name, tag.c_str()); });
        return error;
    }
    void BuyCape(Member & member) {
        m_game->Run([&] { EXPECT_EQ(GameGuildSetTabard(member.player, {.emblem = 7}), 0u); });
    }

    TestFolder m_folder;
    std::unique_ptr<PeerAccounts> m_accounts;
    std::unique_ptr<PeerGame> m_game;
};

TEST_F(PeerGuilds, GoFromTheirFoundingToTheirEnd) {
    using Ranks = std::map<std::u16string, u32>;
    auto founder = Come("friend"), other = Come("concise"), rival = Come("arena");
    const std::u16string first = founder->Name(), second = other->Name();
    EXPECT_EQ(Found(*founder, u"lamplighters"), u32{VENDOR_NAME_TAKEN});
    EXPECT_EQ(Found(*founder, u"Quay Cats"), 0u);
    EXPECT_EQ(Found(*rival, u"Reed Walkers"), 0u);
    const u32 gold = GameGetInventory(founder->player).gold;  // nobody pays for what he cannot have
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 2}, second), u32{GUILD_RESULT_TOO_SMALL});
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 0}, GAME_BOT_GUILD), u32{GUILD_RESULT_NO_LEADER});
    EXPECT_EQ(GameGetInventory(founder->player).gold, gold);
    for (Member * leader : {founder.get(), rival.get()}) BuyCape(*leader);
    const GuildMsg own = founder->guilds.at(founder->own.guild);
    EXPECT_GE(own.status, GUILD_STATUS_HALL);
    EXPECT_EQ(GameGuildFindHall(*m_game, own.key), own.guild);
    EXPECT_TRUE(rival->guilds.at(own.guild).key == NetKey{}) << "strangers do not know the way";

    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 1}, second), 0u);
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 1}, second), u32{GUILD_RESULT_ALREADY_INVITED});
    EXPECT_EQ(other->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(other->Ask(GuildSetMotdRequest{}, u""), u32{GUILD_RESULT_RANK_TOO_LOW});
    EXPECT_EQ(other->Ask(GuildKickRequest{}, first), u32{GUILD_RESULT_RANK_TOO_LOW});
    EXPECT_EQ(founder->Ask(GuildLeaveRequest{}), u32{GUILD_RESULT_IS_LEADER});
    EXPECT_EQ(founder->Ask(GuildPromoteRequest{}, second), 0u);
    GuildSetMotdRequest motd = {};
    GameCopyText(motd.text, u"Mice at dawn.");
    other->Ask(motd);

    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 0}, u"reed walkers"), 0u);
    EXPECT_EQ(founder->RoleOf(u"Reed Walkers"), u32{GUILD_ALLY_INVITED});
    EXPECT_EQ(rival->Answer(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_EQ(founder->Ask(GuildSetLeaderRequest{}, second), 0u);
    EXPECT_NE(other->notice.find(u"You are now the guild leader."), std::u16string::npos);

    const auto look = [&] {
        for (Member * member : {founder.get(), other.get()}) {
            EXPECT_EQ(member->Ranks(), (Ranks{{first, GUILD_OFFICER}, {second, GUILD_LEADER}}));
            EXPECT_EQ(member->RoleOf(u"Quay Cats"), u32{GUILD_ALLY_LEADER});
            EXPECT_EQ(member->RoleOf(u"Reed Walkers"), u32{GUILD_ALLY});
            EXPECT_EQ(member->guilds.at(own.guild).tabard.emblem, own.tabard.emblem);
            EXPECT_EQ(member->motd, u"Mice at dawn.");
        }
        EXPECT_EQ(rival->RoleOf(u"Quay Cats"), u32{GUILD_ALLY_LEADER});
        EXPECT_EQ(other->own.rank, u32{GUILD_LEADER});
    };
    look();
    founder.reset(), other.reset(), rival.reset();
    Restart();
    founder = Come("friend"), other = Come("concise"), rival = Come("arena");
    look();

    EXPECT_EQ(founder->Ask(GuildLeaveRequest{}), 0u);
    EXPECT_EQ(founder->own.guild, 0u);
    EXPECT_EQ(other->Ask(GuildLeaveRequest{}), u32{GUILD_RESULT_HAS_ALLIES});
    EXPECT_EQ(rival->Ask(GuildLeaveAllianceRequest{}), 0u);
    EXPECT_EQ(other->Ask(GuildLeaveRequest{}), 0u) << "the last one takes it with him";
    EXPECT_EQ(rival->RoleOf(u"Quay Cats"), u32{GUILD_NOT_ALLIED});
    EXPECT_EQ(Found(*founder, u"Quay Cats"), 0u) << "the name is free again";
}

// An invitation has cost gold.
TEST_F(PeerGuilds, HearWhetherTheOthersCome) {
    auto founder = Come("friend"), rival = Come("arena"), guest = Come("concise");
    EXPECT_EQ(Found(*founder, u"Quay Cats"), 0u);
    EXPECT_EQ(Found(*rival, u"Reed Walkers"), 0u);
    for (Member * leader : {founder.get(), rival.get()}) BuyCape(*leader);
    const auto hears = [&](const std::unique_ptr<Member> & inviter, const std::u16string & text) {
        EXPECT_EQ(LastNews(inviter->own.guild), text);
        EXPECT_NE(inviter->notice.find(text), std::u16string::npos);
    };
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 0}, u"Reed Walkers"), 0u);
    EXPECT_EQ(rival->Answer(GUILD_INVITE_ALLIANCE, false), 0u);
    hears(founder, u"Reed Walkers declined the alliance.");
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 1}, guest->Name()), 0u);
    EXPECT_EQ(guest->Answer(GUILD_INVITE_MEMBER, false), 0u);
    hears(founder, guest->Name() + u" declined the guild's invitation.");
    for (Member * leader : {founder.get(), rival.get()})
        EXPECT_EQ(leader->Ask(GuildInviteRequest{.kind = 1}, guest->Name()), 0u);
    EXPECT_EQ(guest->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(guest->own.guild, rival->own.guild);
    hears(founder, guest->Name() + u" joined another guild.");
    hears(rival, guest->Name() + u" joined the guild.");
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 0}, u"Reed Walkers"), 0u);
    EXPECT_EQ(rival->Answer(GUILD_INVITE_ALLIANCE), 0u);
    hears(founder, u"Reed Walkers joined the alliance.");
    EXPECT_EQ(founder->Ask(GuildRemoveGuildRequest{.guild = rival->own.guild}), 0u);
    EXPECT_NE(rival->notice.find(u"Quay Cats removed your guild from the alliance."), std::u16string::npos);
    EXPECT_EQ(LastNews(founder->own.guild), u"Reed Walkers was removed from the alliance.");
}

TEST_F(PeerGuilds, TellWhomeverTheInviterPlaysNow) {
    auto inviter = Come("player", u"Sorrel Vane");
    const auto guest = Come("friend");
    EXPECT_EQ(inviter->Ask(GuildInviteRequest{.kind = 1}, guest->Name()), 0u);
    inviter.reset();
    inviter = Come("player", u"Josk Tarrow");
    EXPECT_EQ(guest->Answer(GUILD_INVITE_MEMBER, false), 0u);
    EXPECT_NE(inviter->notice.find(u"declined the guild's invitation."), std::u16string::npos);
}

TEST_F(PeerGuilds, AllyWithWhoHasInvitedThemAlone) {
    auto inviter = Come("friend"), invited = Come("arena"), third = Come("concise");
    EXPECT_EQ(Found(*inviter, u"Quay Cats"), 0u);
    EXPECT_EQ(Found(*invited, u"Reed Walkers"), 0u);
    EXPECT_EQ(Found(*third, u"Salt Moths"), 0u);
    for (Member * leader : {inviter.get(), invited.get(), third.get()}) BuyCape(*leader);
    EXPECT_EQ(inviter->Ask(GuildInviteRequest{.kind = 0}, u"Reed Walkers"), 0u);
    EXPECT_EQ(third->Ask(GuildInviteRequest{.kind = 0}, u"Quay Cats"), 0u);
    EXPECT_EQ(inviter->Answer(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_NE(invited->Answer(GUILD_INVITE_ALLIANCE), 0u) << "whoever leads them now has not asked";
    EXPECT_EQ(third->RoleOf(u"Reed Walkers"), u32{GUILD_NOT_ALLIED});

    EXPECT_EQ(third->Ask(GuildInviteRequest{.kind = 0}, u"Reed Walkers"), 0u);
    EXPECT_EQ(third->RoleOf(u"Reed Walkers"), u32{GUILD_ALLY_INVITED});
    for (Member * last : {inviter.get(), invited.get()}) EXPECT_EQ(last->Ask(GuildLeaveRequest{}), 0u);
    for (const char16_t * const gone : {u"Quay Cats", u"Reed Walkers"})
        EXPECT_EQ(third->RoleOf(gone), u32{GUILD_NOT_ALLIED}) << "it is no more";
    EXPECT_EQ(LastNews(third->own.guild), u"Quay Cats left the alliance.");
}

TEST_F(PeerGuilds, AreLedBySomebodyWhoIsPlayed) {
    auto leader = Come("player"), founder = Come("friend");
    EXPECT_EQ(Found(*founder, u"Quay Cats"), 0u);
    EXPECT_EQ(leader->own.rank, u32{GUILD_LEADER});
    EXPECT_EQ(leader->Ask(GuildSetLeaderRequest{}, u"Halle Wick"), u32{GUILD_RESULT_TARGET_RANK_TOO_HIGH});
    EXPECT_EQ(leader->own.rank, u32{GUILD_LEADER});
    EXPECT_EQ(leader->Ranks().at(u"Halle Wick"), u32{GUILD_OFFICER});
    const auto say = [&](const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        m_game->Run([&] { leader->Ask(say); });
    };
    say(u"/rank 0");  // the way out of the guild in which he begins
    EXPECT_EQ(founder->Ask(GuildInviteRequest{.kind = 1}, leader->Name()), 0u);
    EXPECT_EQ(leader->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(leader->own.guild, founder->own.guild);
    say(u"/rank 5");
    EXPECT_EQ(leader->own.guild, GAME_FIRST_GUILD_ID);
    EXPECT_EQ(leader->own.rank, u32{GUILD_LEADER}) << "and the way back";
}

TEST_F(PeerGuilds, AreSeenOnTheMapAsTheyAre) {
    constexpr u32 GIFT = 5000;
    auto leader = Come("player");
    m_game->Run([&] { GameGuildAddFactionPoints(leader->player, GIFT); });
    BuyCape(*leader);
    const TownOwnerMsg & town = leader->towns.at(u"Lamplighters");
    EXPECT_EQ(town.faction, leader->own.factionAmount);
    EXPECT_EQ(town.tabard.emblem, leader->guilds.at(leader->own.guild).tabard.emblem);
}

// The game itself invites into the first one, and asks others to visit another: both may have come to their end.
TEST_F(PeerGuilds, MayAllHaveBeenDisbanded) {
    auto leader = Come("player"), other = Come("friend");
    m_game->Run([&] {
        ChatSay say = {};
        GameCopyText(say.text, u"/rank 5");
        other->Ask(say);
    });
    EXPECT_EQ(leader->own.rank, u32{GUILD_LEADER}) << "nobody takes it from him";
    EXPECT_EQ(other->own.guild, 0u);
    const std::vector<GameGuildMember> members = m_game->states.Get<GameGuilds>().all.front().members;
    for (const GameGuildMember & member : members) leader->Ask(GuildKickRequest{}, member.name);
    leader->Ask(
        GuildRemoveGuildRequest{.guild = m_game->states.Get<GameGuilds>().Find(u"The Long Tide")->id});
    EXPECT_EQ(leader->Ask(GuildLeaveRequest{}), 0u);
    EXPECT_FALSE(m_game->states.Get<GameGuilds>().Find(GAME_FIRST_GUILD_ID));
    for (const bool areAllGone : {false, true}) {
        if (areAllGone) m_game->states.Get<GameGuilds>().all.clear();
        leader.reset(), other.reset();
        Restart();
        leader = Come("player"), other = Come("friend");
        EXPECT_NE(other->Answer(GUILD_INVITE_MEMBER), 0u) << "no other guild takes its place";
    }
    EXPECT_EQ(Found(*leader, u"<b>Cats"), u32{VENDOR_BAD_NAME});
    EXPECT_EQ(Found(*leader, u"Quay Cats"), 0u);
    EXPECT_EQ(Found(*other, u"Quarry Folk"), u32{VENDOR_TAG_TAKEN});
    BuyCape(*leader);
}

TEST_F(PeerGuilds, InviteAgainWhoHasGivenUpHisOwn) {
    auto founder = Come("friend");
    EXPECT_EQ(Found(*founder, u"Quay Cats"), 0u);
    EXPECT_NE(founder->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(founder->Ask(GuildLeaveRequest{}), 0u);
    founder.reset();
    founder = Come("friend");
    EXPECT_EQ(founder->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(founder->own.guild, GAME_FIRST_GUILD_ID);
}

TEST_F(PeerGuilds, LeaveNewcomersAlone) {
    const auto leader = Come("player"), other = Come("friend");
    for (Member * member : {leader.get(), other.get()})
        for (const bool isNew : {true, false}) {
            if (isNew) member->player.character->saveData.erase(SAVE_KEY_HAS_PLAYED);
            member->invitations.clear();
            m_game->Run([&] { PEER_GLDCLI.onView(member->player); });
            EXPECT_EQ(member->invitations.empty(), isNew) << member->own.rank;
            member->player.character->saveData[SAVE_KEY_HAS_PLAYED] = "1";
        }
}

TEST_F(PeerGuilds, EndByNoCommand) {
    auto founder = Come("friend");
    EXPECT_EQ(Found(*founder, u"Quay Cats"), 0u);
    for (const char16_t * const line : {u"/rank", u"/rank 0", u"/Rank 3"}) {
        ChatSay say = {};
        GameCopyText(say.text, line);
        founder->Ask(say);
        EXPECT_EQ(founder->own.rank, u32{GUILD_LEADER});
        EXPECT_EQ(std::u16string_view(founder->guilds.at(founder->own.guild).name), u"Quay Cats");
    }
    BuyCape(*founder);
    const auto mayChoose = [&] {
        bool may = false;
        m_game->Run([&] { may = GameGuildCanChooseFaction(founder->player); });
        return may;
    };
    EXPECT_TRUE(mayChoose());
    EXPECT_EQ(founder->Answer(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_FALSE(mayChoose()) << "who leads the alliance has chosen";
}

TEST_F(PeerGuilds, KeepTheirOffersToThemselves) {
    auto member = Come("friend");
    const auto offers = [&] {
        return std::ranges::count_if(
            member->invitations, [](const auto & each) { return each.second.kind == GUILD_INVITE_ALLIANCE; });
    };
    EXPECT_EQ(offers(), 0);
    EXPECT_EQ(member->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(offers(), 1) << "it may be his to answer soon";
    EXPECT_EQ(member->Ask(GuildLeaveRequest{}), 0u);
    EXPECT_EQ(offers(), 0);

    auto leader = Come("player");
    leader->Ask(GuildInviteRequest{.kind = 1}, member->Name());
    EXPECT_EQ(member->Answer(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(leader->Ask(GuildKickRequest{}, member->Name()), 0u);
    EXPECT_EQ(offers(), 0);
    EXPECT_EQ(member->own.guild, 0u);
    EXPECT_NE(member->notice.find(leader->Name() + u" has removed you"), std::u16string::npos);
    EXPECT_EQ(LastNews(GAME_FIRST_GUILD_ID), member->Name() + u" was removed from the guild.");
}

TEST_F(PeerGuilds, AskNobodyAgainWhoHasDeclined) {
    auto guest = Come("friend");
    EXPECT_EQ(guest->Answer(GUILD_INVITE_MEMBER, false), 0u);
    guest.reset();
    Restart();
    EXPECT_NE(Come("friend")->Answer(GUILD_INVITE_MEMBER), 0u);
}

TEST_F(PeerGuilds, TellWhoWasAwayWhatHasBecomeOfHim) {
    auto leader = Come("player"), member = Come("friend");
    const std::u16string name = member->Name();
    EXPECT_EQ(member->Answer(GUILD_INVITE_MEMBER), 0u);
    const auto hears = [&](const char16_t * text,
                           auto change) {  // as the last of what he is told when he comes
        member.reset();
        change();
        leader.reset();
        Restart();
        leader = Come("player"), member = Come("friend");
        return member->notice.find(text) != std::u16string::npos;
    };
    constexpr char16_t OFFICER[] = u"You are now an officer of the guild.",
                       NONE[] = u"You are no longer in a guild.";
    EXPECT_TRUE(hears(OFFICER, [&] { leader->Ask(GuildPromoteRequest{}, name); }));
    EXPECT_FALSE(hears(OFFICER, [] {}));
    EXPECT_TRUE(hears(NONE, [&] { leader->Ask(GuildKickRequest{}, name); }));
}

TEST(PeerGuildsOnline, SeeWhoHides) {
    const TestFolder folder;
    Peer peer({.folder = folder.Path(), .keys = TestPeerKeys()});
    TestClient login(peer, MSG_PROTOCOL_LOGIN);
    ASSERT_EQ(login.Login("friend").result, 0u);
    std::unique_ptr<Member> mate, hider;
    const auto status = [&] {
        u32 found = ~0u;
        peer.Run([&] {
            for (const auto & [id, member] : mate->members)
                if (member.characterName == hider->Name()) found = member.status;
        });
        return found;
    };
    peer.Run([&] {
        mate = std::make_unique<Member>(peer.Game(), peer.Accounts(), "player", u"");
        hider = std::make_unique<Member>(peer.Game(), peer.Accounts(), "friend", u"");
        EXPECT_EQ(hider->Answer(GUILD_INVITE_MEMBER), 0u);
    });
    EXPECT_EQ(status(), u32{FRIEND_ONLINE});
    EXPECT_EQ(login.RequestResult(FriendSetStatusRequest{.status = FRIEND_OFFLINE}), 0u);
    EXPECT_EQ(status(), u32{FRIEND_OFFLINE});
    peer.Run([&] {
        GameGuild & guild = peer.Game().states.Get<GameGuilds>().all.front();
        const u64 seen = guild.Find("friend@sandbox.invalid")->seen;
        peer.Game().Keep();
        EXPECT_EQ(guild.Find("friend@sandbox.invalid")->seen, seen) << "else the time gives him away";
    });
    EXPECT_EQ(login.RequestResult(FriendSetStatusRequest{.status = FRIEND_ONLINE}), 0u);
    const auto leave = [&] {
        peer.Run([&] { peer.Game().Leave(&hider->player); });
        return status();
    };
    EXPECT_EQ(leave(), u32{FRIEND_OFFLINE});
    peer.Run([&] {
        hider->player.account = peer.Accounts().Find("friend@sandbox.invalid");
        peer.Game().Enter(&hider->player, {.map = 6});
    });
    EXPECT_EQ(status(), u32{FRIEND_ONLINE}) << "he loads, and is not away";
    peer.Run([&] { mate.reset(), hider.reset(); });
}

TEST_F(PeerGuilds, KnowAnAccountByOneName) {
    auto mate = Come("friend");
    EXPECT_EQ(mate->Answer(GUILD_INVITE_MEMBER), 0u);
    for (const char16_t * const character : {u"Sorrel Vane", u"Josk Tarrow"}) {
        const auto player = Come("player", character);
        EXPECT_EQ(mate->WhoPlays(u"Sorrel Vane"), character);
        player->player.account->saveData["name"] = "Hedda Quill";  // as the registrar does
        m_game->Run([&] { GameGuildRenameMember(player->player); });
        EXPECT_EQ(mate->WhoPlays(u"Hedda Quill"), character);
        player->player.account->saveData["name"] = "Sorrel Vane";
    }
}

// Before there were records, each account said for itself what it was.
TEST_F(PeerGuilds, AreMadeOfWhatFormerServersKept) {
    const GuildTabard cape = {.emblem = 9};
    const auto say = [&](const char * account, u32 rank, const char * founded) -> GameSaveData & {
        GameSaveData & blocks = m_accounts->Find(account + std::string("@sandbox.invalid"))->saveData;
        blocks["guild"] = std::to_string(rank);
        if (founded) blocks["guild founded"] = founded;
        return blocks;
    };
    say("player", GUILD_OFFICER, nullptr);  // who had named a leader whom nobody plays
    say("friend", GUILD_LEADER, "Quay Cats\nCATS")["guild cape"].assign(reinterpret_cast<const char *>(&cape),
                                                                        sizeof(cape));
    say("concise", GUILD_LEADER, "Quay Cats\nCATS");
    say("arena", 0, nullptr);
    m_game = std::make_unique<PeerGame>();
    m_accounts->saveData.clear();
    GameLoadGuilds(*m_game, *m_accounts);
    auto first = Come("player"), second = Come("friend"), third = Come("concise"), none = Come("arena");
    EXPECT_EQ(first->own.rank, u32{GUILD_LEADER});
    EXPECT_EQ(second->own.rank, u32{GUILD_LEADER});
    EXPECT_EQ(third->own.rank, u32{GUILD_OFFICER});
    EXPECT_EQ(none->own.guild, 0u);
    EXPECT_EQ(third->guilds.at(third->own.guild).tabard.emblem, cape.emblem);
}
