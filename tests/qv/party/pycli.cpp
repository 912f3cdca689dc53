// What the client knows of parties, against a plain model and against a server that talks nonsense.
#include "qv/party/pycli.h"
#include "qv/char/chcli.h"
#include "qv/mission/mscli.h"
#include "qv/party/pyclisearch.h"
#include "qv/state/msg/pycli.h"
#include "qv/state/msg/pyclisearch.h"
#include "testlib/topicharness.h"
#include <map>
#include <set>

static constexpr PlayerId SELF{7};
static constexpr u32 OWN = 3, OTHER = 4;
PlayerId MissionCliGetPlayerId() { return SELF; }

namespace {

struct Parties : TopicHarness {
    Parties() {
        for (const u32 party : {OWN, OTHER}) Receive(PartyAddedMsg{.party = party});
        Receive(OwnPartyMsg{.party = OWN});
    }
    ~Parties() { TopicsClear(); }
};

}  // namespace

TEST(Party, HasWhomTheServerSays) {
    Parties harness;
    TestRandom random;
    EventSpy<PartyPlayerAdded> added;
    EventSpy<PartyPlayerRemoved> removed;
    EventSpy<PartyLeaderChanged> leader;
    std::map<u32, std::vector<u32>> model;
    for (u32 i = 0; i < 3000; ++i) {
        const u32 party = random.OneIn(3) ? OTHER : OWN, player = 1 + random.Below(9);
        auto & members = model[party];
        const auto at = std::ranges::find(members, player);
        const u32 first = model[OWN].empty() ? 0 : model[OWN][0];
        if (random.OneIn(2)) {
            harness.Receive(
                PartyPlayerMsg{.party = party, .player = PlayerId{player}, .flags = PARTY_PLAYER_PRESENT});
            EXPECT_EQ(added.TakeCount(), at == members.end());
            if (at == members.end()) members.push_back(player);
        } else {
            harness.Receive(
                PartyMemberRemovedMsg{.party = party, .member = PARTY_MEMBER_PLAYER, .which = player});
            EXPECT_EQ(removed.TakeCount(), at != members.end());
            if (at != members.end()) members.erase(at);
        }
        EXPECT_EQ(leader.TakeCount(), first != (model[OWN].empty() ? 0 : model[OWN][0]));
        EXPECT_EQ(PartyCliIsLeader(), !model[OWN].empty() && model[OWN][0] == SELF);
        for (const u32 each : {OWN, OTHER}) {
            ASSERT_EQ(PartyCliGetPlayerCount(each), model[each].size());
            for (u32 k = 0; k < model[each].size(); ++k)
                ASSERT_EQ(PartyCliGetPlayer(each, k)->player, model[each][k]);
        }
        ASSERT_EQ(PartyCliGetPlayerCount(0), model[OWN].size());
    }
}

TEST(Party, InvitesAndRefusals) {
    Parties harness;
    EventSpy<PartyInvited> in;
    EventSpy<PartyInviteSent> out;
    EventSpy<PartyInviteRemoved> gone;
    EventSpy<PartyRefused> refused;
    u32 count = 0;
    for (const PartyInvite invite : {PARTY_INVITE_IN, PARTY_INVITE_OUT}) {
        harness.Receive(PartyInviteMsg{.party = OTHER, .invite = invite});
        harness.Receive(PartyInviteMsg{.party = OTHER, .invite = invite});
    }
    EXPECT_EQ(in.TakeCount(), 1u);
    EXPECT_EQ(out.TakeCount(), 1u);
    EXPECT_EQ(PartyCliGetInvitesIn(&count)[0], OTHER);
    EXPECT_EQ(count, 1u);
    harness.Receive(PartyPlayerMsg{.party = OTHER, .player = PlayerId{2}});
    EXPECT_TRUE(PartyCliIsPlayerInvited(PlayerId{2}));
    harness.Receive(PartyInviteMsg{.party = OTHER, .invite = PARTY_INVITE_OUT, .isGone = true});
    EXPECT_EQ(gone.last.kind, 1u);
    EXPECT_FALSE(PartyCliIsPlayerInvited(PlayerId{2}));
    harness.Receive(PartyRefusedMsg{.code = 62});
    EXPECT_EQ(refused.TakeCount(), 1u);
    EXPECT_EQ(refused.last.text, nullptr);
}

TEST(Party, HeroesStandBehindTheirPlayers) {
    Parties harness;
    for (const PlayerId player : {SELF, PlayerId{2}})
        harness.Receive(PartyPlayerMsg{.party = OWN, .player = player});
    harness.Receive(PartyHenchmanMsg{.party = OWN, .agent = 30});
    harness.Receive(PartyHeroMsg{.party = OWN, .agent = 20, .owner = SELF, .hero = 1});
    harness.Receive(PartyHeroMsg{.party = OWN, .agent = 21, .owner = PlayerId{2}, .hero = 2});
    constexpr PartySlot SLOTS[] = {{true, SELF}, {false, 20}, {true, 2}, {false, 21}, {false, 30}};
    PartySlot slot;
    u32 index = 0;
    for (u32 i = 0; i < ArrayLength(SLOTS); ++i) {
        ASSERT_TRUE(PartyCliGetSlot(0, i, &slot));
        EXPECT_EQ(slot.isPlayer, SLOTS[i].isPlayer);
        EXPECT_EQ(slot.id, SLOTS[i].id);
        EXPECT_TRUE(SLOTS[i].isPlayer ? PartyCliFindSlotOfPlayer(PlayerId{SLOTS[i].id}, &index)
                                      : PartyCliFindSlotOfAgent(SLOTS[i].id, &index));
        EXPECT_EQ(index, i);
    }
    EXPECT_FALSE(PartyCliGetSlot(0, ArrayLength(SLOTS), &slot));
}

TEST(Party, AnotherCallStandsWhenTheLastOneIsOver) {
    constexpr PlayerId FIRST{8}, SECOND{9};
    constexpr u32 BRUTE = 20, SPIDER = 21;
    Parties harness;
    for (const PlayerId player : {SELF, FIRST, SECOND})
        harness.Receive(PartyPlayerMsg{.party = OWN, .player = player, .flags = PARTY_PLAYER_PRESENT});
    const auto call = [&](PlayerId player, u32 agent) {
        harness.Receive(PartyCalledTargetMsg{.player = player, .agent = agent});
    };
    call(FIRST, BRUTE);
    call(SECOND, SPIDER);
    EXPECT_EQ(PartyCliGetCalledTarget(), SPIDER);
    call(SECOND, 0);
    EXPECT_EQ(PartyCliGetCalledTarget(), BRUTE);
    call(SECOND, SPIDER);
    harness.Receive(PartyMemberRemovedMsg{.party = OWN, .member = PARTY_MEMBER_PLAYER, .which = 9});
    EXPECT_EQ(PartyCliGetCalledTarget(), BRUTE);
    call(FIRST, 0);
    EXPECT_EQ(PartyCliGetCalledTarget(), 0u);
}

TEST(Party, NonsenseChangesNothing) {
    Parties harness;
    EventSpy<PartyHeroAdded> hero;
    EventSpy<MissionsOffered> missions;
    EventSpy<ListingAdded> listing;
    harness.Receive(PartyPlayerMsg{.party = 99, .player = PlayerId{1}});
    harness.Receive(PartyPlayerMsg{.party = OWN, .player = PlayerId{0}});
    harness.Receive(PartyPlayerMsg{.party = OWN, .player = PlayerId{70000}});
    harness.Receive(PartyHeroMsg{.party = OWN, .agent = 5, .owner = PlayerId{1}, .hero = 200});
    harness.Receive(PartyInviteMsg{.party = 99, .invite = PARTY_INVITE_IN});
    harness.Receive(PartyInviteMsg{.party = OTHER, .invite = 9});
    harness.Receive(PartyRemovedMsg{.party = OWN});
    harness.Receive(PartyMissionsMsg{
        .missions = {1, {5000}}, .foes = {1, {1}}, .foeNames = {1, {1}}, .foeDescriptions = {1, {1}}});
    harness.Receive(PartyMissionsMsg{.missions = {1, {5}}, .foes = {2, {1, 2}}, .foeNames = {1, {1}}});
    harness.Receive(PartyListingMsg{.listing = {.id = 1, .category = 77}});
    harness.Receive(PartyBattleListMsg{.count = 3});
    for (const u32 id : {5u, 1u, 1u})  // the list of battles would never end
        harness.Receive(PartyBattleMsg{.battle = {.id = id, .type = PARTY_BATTLE_PRACTICE}});
    u32 third = 2;
    EXPECT_FALSE(PartyCliEnumBattles(&third));
    EXPECT_EQ(hero.TakeCount() + missions.TakeCount() + listing.TakeCount(), 0u);
    PartyListingMsg told = {.listing = {.id = 1}};
    std::ranges::copy(u"For hire\nYou have won", told.listing.description);
    harness.Receive(told);
    EXPECT_EQ(std::u16string_view(PartyCliGetSearchParty(1)->description), u"For hire You have won")
        << "one line, in the chat too";
    EXPECT_EQ(PartyCliGetPlayerCount(), 0u);
    EXPECT_EQ(PartyCliGetPartyId(), OWN);
}
