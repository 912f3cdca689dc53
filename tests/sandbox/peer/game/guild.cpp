// Guilds as their members see them, also after a restart of the servers.
#include "qv/char/chclistat.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chcliservice.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/gldclitown.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testlib/logcapture.h"
#include "testlib/test.h"
#include "tests/sandbox/peer/testclient.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

constexpr u32 INVITE_GUILD = 0, INVITE_MEMBER = 1, INVITE_GUEST = 2;  // GuildInviteRequest::kind
constexpr bool ACCEPTS = true;

class GuildClient {  // records what a client would know
public:
    // character: empty for the first one of the account
    GuildClient(PeerGame & game, PeerAccounts & accounts, const char * account,
                const std::u16string & character)
        : m_game(game) {
        player.account = accounts.Find(account + std::string("@sandbox.invalid"));
        player.character = character.empty() ? &player.account->characters.front()
                                             : player.account->FindCharacter(character);
        player.character->saveData[SAVE_KEY_HAS_PLAYED] = "1";  // not a new player
        player.sendBytes = [this](const std::vector<u8> & wire) { OnWireData(wire); };
        game.Enter(&player, {.map = 5});
        game.SendWorld(&player);
        GameSetGold(player, 10000);
    }
    ~GuildClient() { m_game.Leave(&player); }

    const std::u16string & GetName() const { return player.character->name; }
    template <class Record>
    u32 Request(Record record, const std::u16string & name = u"") {  // returns the result
        if constexpr (requires { record.name; }) GameCopyText(record.name, name.c_str());
        PeerMessage message;
        message.id = Record::ID;
        message.record.resize((sizeof(record) + 3) / 4);
        std::memcpy(message.record.data(), &record, sizeof(record));
        result = ~0u;
        m_game.Receive(&player, message);
        return result;
    }
    void Say(const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        Request(say);
    }
    u32 CountInvitations(u32 kind) const {
        return static_cast<u32>(std::ranges::count_if(
            invitations, [=](const auto & idAndInvitation) { return idAndInvitation.second.kind == kind; }));
    }
    u32 AnswerInvitation(u32 kind, bool accepts = true) {  // answers the latest invitation of this kind
        u32 index = 0;
        for (const auto & [id, invitation] : invitations)
            if (invitation.kind == kind) index = id;
        return accepts ? Request(GuildAcceptRequest{.index = index})
                       : Request(GuildDeclineRequest{.index = index});
    }
    std::map<std::u16string, u32> GetRanks() const {
        std::map<std::u16string, u32> ranks;
        for (const auto & [id, member] : members) ranks[member.accountName] = member.rank;
        return ranks;
    }
    std::u16string GetCharacterName(const std::u16string & account) const {
        for (const auto & [id, member] : members)
            if (member.accountName == account) return member.characterName;
        return u"";
    }
    u32 GetRole(const std::u16string & name) const {
        for (const auto & [id, guild] : guilds)
            if (guild.name == name) return guild.role;
        return ~0u;
    }

    GamePlayer player;
    OwnGuildMsg ownGuild = {};
    std::map<u32, GuildMsg> guilds;
    std::map<u32, GuildMemberMsg> members;
    std::map<u32, GuildInvitationMsg> invitations;
    std::map<std::u16string, TownOwnerMsg> towns;  // by the guild that owns it
    std::u16string motd, notice;
    u32 result = 0;

private:
    void OnWireData(const std::vector<u8> & wire) {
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
        if (const auto * msg = message.As<OwnGuildMsg>()) {
            if (msg->guild != ownGuild.guild) members.clear(), motd.clear();
            ownGuild = *msg;
        }
        if (const auto * msg = message.As<GuildMsg>()) guilds[msg->guild] = *msg;
        if (const auto * msg = message.As<GuildMemberMsg>()) members[msg->member] = *msg;
        if (const auto * msg = message.As<GuildMemberRemovedMsg>()) members.erase(msg->member);
        if (const auto * msg = message.As<GuildInvitationMsg>()) invitations[msg->index] = *msg;
        if (const auto * msg = message.As<GuildInvitationRemovedMsg>()) invitations.erase(msg->index);
        if (const auto * msg = message.As<GuildMotdMsg>()) motd = msg->text;
        if (const auto * msg = message.As<ChatNoticeMsg>()) notice = msg->text;
        if (const auto * msg = message.As<GuildResultMsg>()) result = msg->result;
        if (const auto * msg = message.As<TownOwnerMsg>()) towns[msg->name] = *msg;
    }

    PeerGame & m_game;
};

class GuildServerTest : public testing::Test {
protected:
    GuildServerTest() { Restart(); }
    void Restart() {  // saves and loads like the servers
        if (m_game) GameSaveGuilds(*m_game, *m_accounts), m_accounts->MarkChanged();
        m_accounts.reset();
        m_game = std::make_unique<PeerGame>();
        m_accounts = std::make_unique<PeerAccounts>(m_folder.File("accounts"));
        GameLoadGuilds(*m_game, *m_accounts);
    }
    std::unique_ptr<GuildClient> EnterMap(const char * account, const std::u16string & character = u"") {
        return std::make_unique<GuildClient>(*m_game, *m_accounts, account, character);
    }
    std::u16string GetLastNews(u32 guild) {
        return m_game->states.Get<GameGuildRegistry>().Find(guild)->history.back().text;
    }
    u32 FoundGuild(GuildClient & member, const char16_t * name) {
        u32 error = 0;
        const std::u16string tag(name, 3);
        m_game->Run([&] { error = GameGuildCreate(member.player, name, tag.c_str()); });
        return error;
    }
    void BuyTabard(GuildClient & member) {
        m_game->Run([&] { EXPECT_EQ(GameGuildSetTabard(member.player, {.emblem = 7}), 0u); });
    }

    TestFolder m_folder;
    std::unique_ptr<PeerAccounts> m_accounts;
    std::unique_ptr<PeerGame> m_game;
};

TEST_F(GuildServerTest, GuildIsCreatedJoinedAndDisbanded) {
    using RanksByName = std::map<std::u16string, u32>;
    auto founder = EnterMap("friend"), other = EnterMap("concise"), rival = EnterMap("arena");
    const std::u16string founderName = founder->GetName(), otherName = other->GetName();
    EXPECT_EQ(FoundGuild(*founder, u"lamplighters"), u32{VENDOR_NAME_TAKEN});
    EXPECT_EQ(FoundGuild(*founder, u"Quay Cats"), 0u);
    EXPECT_EQ(FoundGuild(*rival, u"Reed Walkers"), 0u);
    const u32 gold = GameGetInventory(founder->player).gold;  // failed requests are free
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_GUEST}, otherName),
              u32{GUILD_RESULT_TOO_SMALL});
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_GUILD}, GAME_BOT_GUILD),
              u32{GUILD_RESULT_NO_LEADER});
    EXPECT_EQ(GameGetInventory(founder->player).gold, gold);
    for (GuildClient * leader : {founder.get(), rival.get()}) BuyTabard(*leader);
    const GuildMsg foundedGuild = founder->guilds.at(founder->ownGuild.guild);
    EXPECT_GE(foundedGuild.status, GUILD_STATUS_HALL);
    EXPECT_NE(founder->ownGuild.rating, 0u) << "at the start of a match, clients show 1,000 instead of 0";
    EXPECT_EQ(GameGuildFindByHallKey(*m_game, foundedGuild.hallKey), foundedGuild.guild);
    EXPECT_TRUE(rival->guilds.at(foundedGuild.guild).hallKey == NetKey{}) << "the key is secret";

    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, otherName), 0u);
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, otherName),
              u32{GUILD_RESULT_ALREADY_INVITED});
    EXPECT_EQ(other->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(other->Request(GuildSetMotdRequest{}, u""), u32{GUILD_RESULT_RANK_TOO_LOW});
    EXPECT_EQ(other->Request(GuildKickRequest{}, founderName), u32{GUILD_RESULT_RANK_TOO_LOW});
    EXPECT_EQ(founder->Request(GuildLeaveRequest{}), u32{GUILD_RESULT_IS_LEADER});
    EXPECT_EQ(founder->Request(GuildPromoteRequest{}, otherName), 0u);
    GuildSetMotdRequest motd = {};
    GameCopyText(motd.text, u"Mice at dawn.");
    other->Request(motd);

    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_GUILD}, u"reed walkers"), 0u);
    EXPECT_EQ(founder->GetRole(u"Reed Walkers"), u32{GUILD_ALLY_INVITED});
    EXPECT_EQ(rival->AnswerInvitation(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_EQ(founder->Request(GuildSetLeaderRequest{}, otherName), 0u);
    EXPECT_NE(other->notice.find(u"You are now the guild leader."), std::u16string::npos);

    const auto expectFinalState = [&] {
        for (GuildClient * member : {founder.get(), other.get()}) {
            EXPECT_EQ(member->GetRanks(),
                      (RanksByName{{founderName, GUILD_OFFICER}, {otherName, GUILD_LEADER}}));
            EXPECT_EQ(member->GetRole(u"Quay Cats"), u32{GUILD_ALLY_LEADER});
            EXPECT_EQ(member->GetRole(u"Reed Walkers"), u32{GUILD_ALLY});
            EXPECT_EQ(member->guilds.at(foundedGuild.guild).tabard.emblem, foundedGuild.tabard.emblem);
            EXPECT_EQ(member->motd, u"Mice at dawn.");
        }
        EXPECT_EQ(rival->GetRole(u"Quay Cats"), u32{GUILD_ALLY_LEADER});
        EXPECT_EQ(other->ownGuild.rank, u32{GUILD_LEADER});
    };
    expectFinalState();
    founder.reset(), other.reset(), rival.reset();
    Restart();
    founder = EnterMap("friend"), other = EnterMap("concise"), rival = EnterMap("arena");
    expectFinalState();

    EXPECT_EQ(founder->Request(GuildLeaveRequest{}), 0u);
    EXPECT_EQ(founder->ownGuild.guild, 0u);
    EXPECT_NE(other->notice.find(founderName + u" left the guild."), std::u16string::npos);
    EXPECT_EQ(other->Request(GuildLeaveRequest{}), u32{GUILD_RESULT_HAS_ALLIES});
    EXPECT_EQ(rival->Request(GuildLeaveAllianceRequest{}), 0u);
    EXPECT_EQ(other->Request(GuildLeaveRequest{}), 0u) << "the last member disbands the guild";
    EXPECT_EQ(rival->GetRole(u"Quay Cats"), u32{GUILD_NOT_ALLIED});
    EXPECT_EQ(FoundGuild(*founder, u"Quay Cats"), 0u) << "name is available again";
}

// The inviter has paid for the invitation.
TEST_F(GuildServerTest, InviterIsInformedOfReplies) {
    auto founder = EnterMap("friend"), rival = EnterMap("arena"), guest = EnterMap("concise");
    EXPECT_EQ(FoundGuild(*founder, u"Quay Cats"), 0u);
    EXPECT_EQ(FoundGuild(*rival, u"Reed Walkers"), 0u);
    for (GuildClient * leader : {founder.get(), rival.get()}) BuyTabard(*leader);
    const auto expectReport = [&](const std::unique_ptr<GuildClient> & inviter, const std::u16string & text) {
        EXPECT_EQ(GetLastNews(inviter->ownGuild.guild), text);
        EXPECT_NE(inviter->notice.find(text), std::u16string::npos);
    };
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_GUILD}, u"Reed Walkers"), 0u);
    EXPECT_EQ(rival->AnswerInvitation(GUILD_INVITE_ALLIANCE, !ACCEPTS), 0u);
    expectReport(founder, u"Reed Walkers declined the alliance.");
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, guest->GetName()), 0u);
    EXPECT_EQ(guest->AnswerInvitation(GUILD_INVITE_MEMBER, !ACCEPTS), 0u);
    expectReport(founder, guest->GetName() + u" declined the guild's invitation.");
    for (GuildClient * leader : {founder.get(), rival.get()})
        EXPECT_EQ(leader->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, guest->GetName()), 0u);
    EXPECT_EQ(guest->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(guest->ownGuild.guild, rival->ownGuild.guild);
    expectReport(founder, guest->GetName() + u" joined another guild.");
    expectReport(rival, guest->GetName() + u" joined the guild.");
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_GUILD}, u"Reed Walkers"), 0u);
    EXPECT_EQ(rival->AnswerInvitation(GUILD_INVITE_ALLIANCE), 0u);
    expectReport(founder, u"Reed Walkers joined the alliance.");
    EXPECT_EQ(founder->Request(GuildRemoveGuildRequest{.guild = rival->ownGuild.guild}), 0u);
    EXPECT_NE(rival->notice.find(u"Quay Cats removed your guild from the alliance."), std::u16string::npos);
    EXPECT_EQ(GetLastNews(founder->ownGuild.guild), u"Reed Walkers was removed from the alliance.");
}

TEST_F(GuildServerTest, InviterIsInformedOnAnyCharacter) {
    auto inviter = EnterMap("player", u"Sorrel Vane");
    const auto guest = EnterMap("friend");
    inviter->Say(u"/rank 4");
    EXPECT_EQ(inviter->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, guest->GetName()), 0u);
    inviter.reset();
    inviter = EnterMap("player", u"Josk Tarrow");
    EXPECT_EQ(guest->AnswerInvitation(GUILD_INVITE_MEMBER, !ACCEPTS), 0u);
    EXPECT_NE(inviter->notice.find(u"declined the guild's invitation."), std::u16string::npos);
}

TEST_F(GuildServerTest, AllianceNeedsInvitation) {
    auto inviter = EnterMap("friend"), invited = EnterMap("arena"), thirdGuild = EnterMap("concise");
    EXPECT_EQ(FoundGuild(*inviter, u"Quay Cats"), 0u);
    EXPECT_EQ(FoundGuild(*invited, u"Reed Walkers"), 0u);
    EXPECT_EQ(FoundGuild(*thirdGuild, u"Salt Moths"), 0u);
    for (GuildClient * leader : {inviter.get(), invited.get(), thirdGuild.get()}) BuyTabard(*leader);
    EXPECT_EQ(inviter->Request(GuildInviteRequest{.kind = INVITE_GUILD}, u"Reed Walkers"), 0u);
    EXPECT_EQ(thirdGuild->Request(GuildInviteRequest{.kind = INVITE_GUILD}, u"Quay Cats"), 0u);
    EXPECT_EQ(inviter->AnswerInvitation(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_NE(invited->AnswerInvitation(GUILD_INVITE_ALLIANCE), 0u)
        << "the inviting guild no longer leads an alliance";
    EXPECT_EQ(thirdGuild->GetRole(u"Reed Walkers"), u32{GUILD_NOT_ALLIED});

    EXPECT_EQ(thirdGuild->Request(GuildInviteRequest{.kind = INVITE_GUILD}, u"Reed Walkers"), 0u);
    EXPECT_EQ(thirdGuild->GetRole(u"Reed Walkers"), u32{GUILD_ALLY_INVITED});
    for (GuildClient * leavingLeader : {inviter.get(), invited.get()})
        EXPECT_EQ(leavingLeader->Request(GuildLeaveRequest{}), 0u);
    for (const char16_t * const guildName : {u"Quay Cats", u"Reed Walkers"})
        EXPECT_EQ(thirdGuild->GetRole(guildName), u32{GUILD_NOT_ALLIED}) << "guild no longer exists";
    EXPECT_EQ(GetLastNews(thirdGuild->ownGuild.guild), u"Quay Cats left the alliance.");
}

TEST_F(GuildServerTest, DefaultAccountIsMemberWithoutInvitationsAndPoints) {
    const auto member = EnterMap("player"), observer = EnterMap("friend");
    EXPECT_EQ(observer->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(member->ownGuild.guild, GAME_FIRST_GUILD_ID);
    EXPECT_EQ(member->ownGuild.rank, u32{GUILD_MEMBER});
    EXPECT_EQ(observer->GetRanks().at(u"Halle Wick"), u32{GUILD_LEADER});
    EXPECT_TRUE(member->invitations.empty());
    const auto getPoints = [&] {
        return std::pair(GameGetAvailablePoints(member->player, CHAR_STAT_REWARD_POINTS),
                         GameGetAvailablePoints(member->player, CHAR_STAT_FACTION_A));
    };
    EXPECT_EQ(getPoints(), std::pair(0u, 0u));

    member->Say(u"/points 800");
    EXPECT_EQ(getPoints(), std::pair(800u, 800u));
    for (u32 i = 0; i < 2; ++i) member->Say(u"/invitations");
    for (const GuildInviteKind kind : {GUILD_INVITE_GUEST, GUILD_INVITE_ALLIANCE})
        EXPECT_EQ(member->CountInvitations(kind), 1u) << kind;
    member->Say(u"/rank 5");
    EXPECT_EQ(member->AnswerInvitation(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_EQ(member->GetRole(GAME_BOT_GUILD), u32{GUILD_ALLY_LEADER});
}

// Characters keep the points that older versions gave to everyone.
TEST_F(GuildServerTest, OldFileKeepsInitialPoints) {
    constexpr u32 SPENT_POINTS = 3000;
    const auto spendPoints = [&](const char * account, u32 points) {
        m_accounts->Find(account)->saveData["spent" + std::to_string(CHAR_STAT_REWARD_POINTS)] =
            std::to_string(points);
    };
    m_accounts->saveData.erase("initial points");
    m_accounts->Find("player@sandbox.invalid")->characters.front().lastInstanceKey.map = 5;
    // The character who spent the other account's points has been deleted.
    for (const char * account : {"player@sandbox.invalid", "arena@sandbox.invalid"})
        spendPoints(account, SPENT_POINTS);
    for (u32 i = 0; i < 2; ++i) {  // the second file is a new one
        Restart();
        const auto player = EnterMap("player"), newCharacter = EnterMap("arena"),
                   newPlayer = EnterMap("friend");
        for (const auto * client : {player.get(), newCharacter.get()})
            EXPECT_EQ(GameGetAvailablePoints(client->player, CHAR_STAT_REWARD_POINTS), 8000 - SPENT_POINTS);
        EXPECT_EQ(GameGetAvailablePoints(player->player, CHAR_STAT_FACTION_A), 7500u);
        EXPECT_EQ(GameGetAvailablePoints(newPlayer->player, CHAR_STAT_REWARD_POINTS), 0u);
        spendPoints("friend@sandbox.invalid", SPENT_POINTS);  // more than it has earned
        EXPECT_EQ(GameGetAvailablePoints(newPlayer->player, CHAR_STAT_REWARD_POINTS), 0u);
    }
    const auto newPlayer = EnterMap("friend");
    newPlayer->Say(u"/points 500");
    EXPECT_EQ(GameGetAvailablePoints(newPlayer->player, CHAR_STAT_REWARD_POINTS), 500u);
}

TEST_F(GuildServerTest, BotLeadsAgainWhenPlayerResigns) {
    auto member = EnterMap("player"), founder = EnterMap("friend");
    EXPECT_EQ(FoundGuild(*founder, u"Quay Cats"), 0u);
    const auto getLeader = [&] {
        return m_game->states.Get<GameGuildRegistry>().Find(GAME_FIRST_GUILD_ID)->FindLeader()->displayName;
    };
    const auto lead = [&] {
        member->Say(u"/rank 5");
        EXPECT_EQ(member->ownGuild.guild, GAME_FIRST_GUILD_ID);
        EXPECT_EQ(member->ownGuild.rank, u32{GUILD_LEADER});
        EXPECT_EQ(member->GetRanks().at(u"Halle Wick"), u32{GUILD_OFFICER});
    };
    lead();
    EXPECT_EQ(member->Request(GuildSetLeaderRequest{}, u"Tova Brask"), 0u);
    EXPECT_EQ(getLeader(), u"Tova Brask");
    for (const char16_t * const command : {u"/rank 3", u"/rank 0"}) {
        lead();
        member->Say(command);
        EXPECT_EQ(getLeader(), u"Halle Wick");
    }
    EXPECT_EQ(founder->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, member->GetName()), 0u);
    EXPECT_EQ(member->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(member->ownGuild.guild, founder->ownGuild.guild);
    lead();

    member->Say(u"/rank 3");
    m_game->states.Get<GameGuildRegistry>().Find(GAME_FIRST_GUILD_ID)->FindLeader()->rank = GUILD_OFFICER;
    member.reset(), founder.reset();
    Restart();
    EXPECT_EQ(EnterMap("player")->GetRanks().at(u"Halle Wick"), u32{GUILD_LEADER})
        << "older versions saved the guild without a leader";
}

TEST_F(GuildServerTest, TownOwnerFollowsGuildChanges) {
    constexpr u32 FACTION_POINTS = 5000;
    auto leader = EnterMap("player");
    leader->Say(u"/rank 5");
    m_game->Run([&] { GameGuildAddFactionPoints(leader->player, FACTION_POINTS); });
    BuyTabard(*leader);
    const TownOwnerMsg & town = leader->towns.at(u"Lamplighters");
    EXPECT_EQ(town.factionPoints, leader->ownGuild.factionPoints);
    EXPECT_EQ(town.tabard.emblem, leader->guilds.at(leader->ownGuild.guild).tabard.emblem);
}

// The two guilds that send automatic invitations may have been disbanded.
TEST_F(GuildServerTest, ServersRunWithoutGuilds) {
    auto leader = EnterMap("player"), other = EnterMap("friend");
    for (GuildClient * client : {leader.get(), other.get()}) client->Say(u"/rank 5");
    EXPECT_EQ(leader->ownGuild.rank, u32{GUILD_LEADER}) << "leadership is kept";
    EXPECT_EQ(other->ownGuild.guild, 0u);
    const std::vector<GameGuildMember> members =
        m_game->states.Get<GameGuildRegistry>().guilds.front().members;
    for (const GameGuildMember & member : members) leader->Request(GuildKickRequest{}, member.displayName);
    leader->Request(
        GuildRemoveGuildRequest{.guild = m_game->states.Get<GameGuildRegistry>().Find(u"The Long Tide")->id});
    EXPECT_EQ(leader->Request(GuildLeaveRequest{}), 0u);
    EXPECT_FALSE(m_game->states.Get<GameGuildRegistry>().Find(GAME_FIRST_GUILD_ID));
    for (const bool areAllRemoved : {false, true}) {
        if (areAllRemoved) m_game->states.Get<GameGuildRegistry>().guilds.clear();
        leader.reset(), other.reset();
        Restart();
        leader = EnterMap("player"), other = EnterMap("friend");
        EXPECT_NE(other->AnswerInvitation(GUILD_INVITE_MEMBER), 0u) << "no replacement";
    }
    EXPECT_EQ(FoundGuild(*leader, u"<b>Cats"), u32{VENDOR_BAD_NAME});
    EXPECT_EQ(FoundGuild(*leader, u"Quay Cats"), 0u);
    EXPECT_EQ(FoundGuild(*other, u"Quarry Folk"), u32{VENDOR_TAG_TAKEN});
    BuyTabard(*leader);
}

TEST_F(GuildServerTest, AutomaticInviteReturnsAfterLeavingGuild) {
    auto founder = EnterMap("friend");
    EXPECT_EQ(FoundGuild(*founder, u"Quay Cats"), 0u);
    EXPECT_NE(founder->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(founder->Request(GuildLeaveRequest{}), 0u);
    founder.reset();
    founder = EnterMap("friend");
    EXPECT_EQ(founder->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(founder->ownGuild.guild, GAME_FIRST_GUILD_ID);
}

TEST_F(GuildServerTest, NewCharactersGetNoInvitesAtFirst) {
    const auto player = EnterMap("friend");
    for (const bool isNew : {true, false}) {
        if (isNew) player->player.character->saveData.erase(SAVE_KEY_HAS_PLAYED);
        player->invitations.clear();
        m_game->Run([&] { PEER_GLDCLI.onMapLoaded(player->player); });
        EXPECT_EQ(player->invitations.empty(), isNew);
        player->player.character->saveData[SAVE_KEY_HAS_PLAYED] = "1";
    }
}

TEST_F(GuildServerTest, RankCommandKeepsOwnGuild) {
    auto founder = EnterMap("friend");
    EXPECT_EQ(FoundGuild(*founder, u"Quay Cats"), 0u);
    for (const char16_t * const command : {u"/rank", u"/rank 0", u"/Rank 3"}) {
        founder->Say(command);
        EXPECT_EQ(founder->ownGuild.rank, u32{GUILD_LEADER});
        EXPECT_EQ(std::u16string_view(founder->guilds.at(founder->ownGuild.guild).name), u"Quay Cats");
    }
    BuyTabard(*founder);
    const auto canChooseFaction = [&] {
        bool canChoose = false;
        m_game->Run([&] { canChoose = GameGuildCanChooseFaction(founder->player); });
        return canChoose;
    };
    EXPECT_TRUE(canChooseFaction());
    EXPECT_EQ(founder->AnswerInvitation(GUILD_INVITE_ALLIANCE), 0u);
    EXPECT_FALSE(canChooseFaction()) << "chosen by the alliance's leader";
}

TEST_F(GuildServerTest, AllianceOffersReachOnlyMembers) {
    auto leader = EnterMap("player"), member = EnterMap("friend");
    const auto countOffers = [&] { return member->CountInvitations(GUILD_INVITE_ALLIANCE); };
    leader->Say(u"/rank 5");
    leader->Say(u"/invitations");
    EXPECT_EQ(countOffers(), 0u);
    EXPECT_EQ(member->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(countOffers(), 1u) << "a future leader can answer";
    EXPECT_EQ(member->Request(GuildLeaveRequest{}), 0u);
    EXPECT_EQ(countOffers(), 0u);

    leader->Request(GuildInviteRequest{.kind = INVITE_MEMBER}, member->GetName());
    EXPECT_EQ(member->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    EXPECT_EQ(leader->Request(GuildKickRequest{}, member->GetName()), 0u);
    EXPECT_EQ(countOffers(), 0u);
    EXPECT_EQ(member->ownGuild.guild, 0u);
    EXPECT_NE(member->notice.find(leader->GetName() + u" has removed you"), std::u16string::npos);
    EXPECT_EQ(GetLastNews(GAME_FIRST_GUILD_ID), member->GetName() + u" was removed from the guild.");

    EXPECT_EQ(leader->Request(GuildSetLeaderRequest{}, u"Tova Brask"), 0u);
    leader.reset();
    leader = EnterMap("player");
    EXPECT_EQ(leader->CountInvitations(GUILD_INVITE_ALLIANCE), 0u) << "no player can answer";
}

TEST_F(GuildServerTest, DeclinedAutomaticInviteIsNotRepeated) {
    auto guest = EnterMap("friend");
    EXPECT_EQ(guest->AnswerInvitation(GUILD_INVITE_MEMBER, !ACCEPTS), 0u);
    guest.reset();
    Restart();
    EXPECT_NE(EnterMap("friend")->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
}

TEST_F(GuildServerTest, OfflineRankChangeIsReported) {
    auto leader = EnterMap("player"), member = EnterMap("friend");
    const std::u16string name = member->GetName();
    leader->Say(u"/rank 5");
    EXPECT_EQ(member->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    // Changes the last message on arrival.
    const auto isReported = [&](const char16_t * text, auto change) {
        member.reset();
        change();
        leader.reset();
        Restart();
        leader = EnterMap("player"), member = EnterMap("friend");
        return member->notice.find(text) != std::u16string::npos;
    };
    constexpr char16_t OFFICER[] = u"You are now an officer of the guild.",
                       NO_GUILD[] = u"You are no longer in a guild.";
    EXPECT_TRUE(isReported(OFFICER, [&] { leader->Request(GuildPromoteRequest{}, name); }));
    EXPECT_FALSE(isReported(OFFICER, [] {}));
    EXPECT_TRUE(isReported(NO_GUILD, [&] { leader->Request(GuildKickRequest{}, name); }));
}

TEST(GuildServer, HiddenMemberAppearsOffline) {
    const TestFolder folder;
    Peer peer({.dataFolder = folder.Path(), .keyFolder = TestPeerKeyFolder()});
    TestClient login(peer, MSG_PROTOCOL_LOGIN);
    ASSERT_EQ(login.Login("friend").result, 0u);
    std::unique_ptr<GuildClient> teammate, hiddenPlayer;
    const auto getStatus = [&] {
        u32 foundStatus = ~0u;
        peer.Run([&] {
            for (const auto & [id, member] : teammate->members)
                if (member.characterName == hiddenPlayer->GetName()) foundStatus = member.status;
        });
        return foundStatus;
    };
    peer.Run([&] {
        teammate = std::make_unique<GuildClient>(peer.Game(), peer.Accounts(), "player", u"");
        hiddenPlayer = std::make_unique<GuildClient>(peer.Game(), peer.Accounts(), "friend", u"");
        EXPECT_EQ(hiddenPlayer->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    });
    EXPECT_EQ(getStatus(), u32{FRIEND_ONLINE});
    EXPECT_EQ(login.RequestResult(FriendSetStatusRequest{.status = FRIEND_OFFLINE}), 0u);
    EXPECT_EQ(getStatus(), u32{FRIEND_OFFLINE});
    peer.Run([&] {
        GameGuild & guild = peer.Game().states.Get<GameGuildRegistry>().guilds.front();
        const u64 lastSeenTime = guild.FindMember("friend@sandbox.invalid")->lastSeenTime;
        peer.Game().SavePlayers();
        EXPECT_EQ(guild.FindMember("friend@sandbox.invalid")->lastSeenTime, lastSeenTime)
            << "last-seen time must not reveal presence";
    });
    EXPECT_EQ(login.RequestResult(FriendSetStatusRequest{.status = FRIEND_ONLINE}), 0u);
    const auto leaveGame = [&] {
        peer.Run([&] { peer.Game().Leave(&hiddenPlayer->player); });
        return getStatus();
    };
    EXPECT_EQ(leaveGame(), u32{FRIEND_OFFLINE});
    peer.Run([&] {
        hiddenPlayer->player.account = peer.Accounts().Find("friend@sandbox.invalid");
        peer.Game().Enter(&hiddenPlayer->player, {.map = 6});
    });
    EXPECT_EQ(getStatus(), u32{FRIEND_ONLINE}) << "loading counts as online";
    peer.Run([&] { teammate.reset(), hiddenPlayer.reset(); });
}

TEST_F(GuildServerTest, AccountHasOneDisplayName) {
    auto teammate = EnterMap("friend");
    EXPECT_EQ(teammate->AnswerInvitation(GUILD_INVITE_MEMBER), 0u);
    for (const char16_t * const character : {u"Sorrel Vane", u"Josk Tarrow"}) {
        const auto player = EnterMap("player", character);
        EXPECT_EQ(teammate->GetCharacterName(character), character) << "none selected";
        EXPECT_EQ(player->GetCharacterName(character), character);
        player->player.account->saveData["name"] = "Hedda Quill";  // selects a display name
        m_game->Run([&] { GameGuildRenameMember(player->player); });
        EXPECT_EQ(teammate->GetCharacterName(u"Hedda Quill"), character);
        player->player.account->saveData["name"].clear();
    }
}

// Older versions saved the membership with each account.
TEST_F(GuildServerTest, GuildsAreImportedFromOldData) {
    const GuildTabard tabard = {.emblem = 9};
    const auto saveMembership = [&](const char * account, u32 rank,
                                    const char * foundedText) -> GameSaveData & {
        GameSaveData & saveData = m_accounts->Find(account + std::string("@sandbox.invalid"))->saveData;
        saveData["guild"] = std::to_string(rank);
        if (foundedText) saveData["guild founded"] = foundedText;
        return saveData;
    };
    saveMembership("player", GUILD_LEADER, nullptr);
    saveMembership("friend", GUILD_LEADER, "Quay Cats\nCATS")["guild cape"].assign(
        reinterpret_cast<const char *>(&tabard), sizeof(tabard));
    saveMembership("concise", GUILD_LEADER, "Quay Cats\nCATS");
    saveMembership("arena", 0, nullptr);
    m_game = std::make_unique<PeerGame>();
    m_accounts->saveData.clear();
    GameLoadGuilds(*m_game, *m_accounts);
    auto first = EnterMap("player"), second = EnterMap("friend"), third = EnterMap("concise"),
         notMember = EnterMap("arena");
    EXPECT_EQ(first->ownGuild.rank, u32{GUILD_LEADER});
    EXPECT_EQ(second->ownGuild.rank, u32{GUILD_LEADER});
    EXPECT_EQ(third->ownGuild.rank, u32{GUILD_OFFICER});
    EXPECT_EQ(notMember->ownGuild.guild, 0u);
    EXPECT_EQ(third->guilds.at(third->ownGuild.guild).tabard.emblem, tabard.emblem);
}

TEST(GuildServer, ClerkOffersCapeToNewGuild) {
    PeerGame game;
    TestPlayer founder(game, u"Maren Tal", HOLLOW_QUAY);
    GuildRegister request = {.gold = 100};
    GameCopyText(request.name, u"Quay Cats");
    GameCopyText(request.tag, u"CATS");
    founder.Say(u"/service 2");
    EXPECT_EQ(CollectMessages<DialogMsg>(game, founder, [&] { founder.Send(request); }).size(), 1u);
    const auto offers =
        CollectMessages<ServiceOfferMsg>(game, founder, [&] { founder.Send(DialogAnswer{.answer = 1}); });
    ASSERT_EQ(offers.size(), 1u);
    EXPECT_EQ(offers[0].service, u32{SERVICE_GUILD_TABARD});
}

TEST(GuildServer, GuildHallShowsItsBanners) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    const GuildTabard expectedTabard = game.states.Get<GameGuildRegistry>().Find(GAME_FIRST_GUILD_ID)->tabard;
    u32 team = 0;
    const auto arrive = [&](u32 map, u32 district) {
        game.Leave(&client.player);
        game.Enter(&client.player, {.map = map, .district = district});
        game.SendWorld(&client.player);
    };
    for (const auto & msg : CollectMessages<TeamPartyMsg>(
             game, client, [&] { arrive(GAME_GUILD_HALL_MAP, GAME_FIRST_GUILD_ID); })) {
        EXPECT_TRUE(msg.hasTabard);
        EXPECT_EQ(std::memcmp(&msg.tabard, &expectedTabard, sizeof(expectedTabard)), 0);
        team = msg.team;
    }
    ASSERT_TRUE(team);
    std::set<u32> banners;
    for (const auto & msg :
         CollectMessages<MapPropMsg>(game, client, [&] { arrive(GAME_GUILD_HALL_MAP, GAME_FIRST_GUILD_ID); }))
        if (msg.action == MAP_PROP_TEAM_COLOR && msg.value == team) banners.insert(msg.prop);
    EXPECT_EQ(banners.size(), ISLE_BANNERS);
    EXPECT_TRUE(CollectMessages<TeamPartyMsg>(game, client, [&] { arrive(5, 1); }).empty());
}
