// The client's parties: compared with a simple model, and with invalid messages.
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

struct PartyHarness : TopicHarness {
    PartyHarness() {
        for (const u32 party : {OWN, OTHER}) Receive(PartyAddedMsg{.party = party});
        Receive(OwnPartyMsg{.party = OWN});
    }
    ~PartyHarness() { TopicsClear(); }
};

}  // namespace

TEST(Party, MembersMatchTheServersMessages) {
    PartyHarness harness;
    TestRandom random;
    EventSpy<PartyPlayerAdded> added;
    EventSpy<PartyPlayerRemoved> removed;
    EventSpy<PartyLeaderChanged> leader;
    std::map<u32, std::vector<u32>> model;
    for (u32 i = 0; i < 3000; ++i) {
        const u32 party = random.OneIn(3) ? OTHER : OWN, player = 1 + random.Below(9);
        auto & members = model[party];
        const auto member = std::ranges::find(members, player);
        const u32 first = model[OWN].empty() ? 0 : model[OWN][0];
        if (random.OneIn(2)) {
            harness.Receive(
                PartyPlayerMsg{.party = party, .player = PlayerId{player}, .flags = PARTY_PLAYER_PRESENT});
            EXPECT_EQ(added.TakeCount(), member == members.end());
            if (member == members.end()) members.push_back(player);
        } else {
            harness.Receive(
                PartyMemberRemovedMsg{.party = party, .memberKind = PARTY_MEMBER_PLAYER, .memberId = player});
            EXPECT_EQ(removed.TakeCount(), member != members.end());
            if (member != members.end()) members.erase(member);
        }
        EXPECT_EQ(leader.TakeCount(), first != (model[OWN].empty() ? 0 : model[OWN][0]));
        EXPECT_EQ(PartyCliIsLeader(), !model[OWN].empty() && model[OWN][0] == SELF);
        for (const u32 partyId : {OWN, OTHER}) {
            ASSERT_EQ(PartyCliGetPlayerCount(partyId), model[partyId].size());
            for (u32 k = 0; k < model[partyId].size(); ++k)
                ASSERT_EQ(PartyCliGetPlayer(partyId, k)->player, model[partyId][k]);
        }
        ASSERT_EQ(PartyCliGetPlayerCount(0), model[OWN].size());
    }
}

TEST(Party, InvitationsAndRefusalsSendEvents) {
    PartyHarness harness;
    EventSpy<PartyInvited> in;
    EventSpy<PartyInviteSent> out;
    EventSpy<PartyInviteRemoved> removed;
    EventSpy<PartyRefused> refused;
    u32 count = 0;
    for (const PartyInvite invite : {PARTY_INVITE_IN, PARTY_INVITE_OUT}) {
        harness.Receive(PartyInviteMsg{.party = OTHER, .direction = invite});
        harness.Receive(PartyInviteMsg{.party = OTHER, .direction = invite});
    }
    EXPECT_EQ(in.TakeCount(), 1u);
    EXPECT_EQ(out.TakeCount(), 1u);
    EXPECT_EQ(PartyCliGetInvitesIn(&count)[0], OTHER);
    EXPECT_EQ(count, 1u);
    harness.Receive(PartyPlayerMsg{.party = OTHER, .player = PlayerId{2}});
    EXPECT_TRUE(PartyCliIsPlayerInvited(PlayerId{2}));
    harness.Receive(PartyInviteMsg{.party = OTHER, .direction = PARTY_INVITE_OUT, .isRemoved = true});
    EXPECT_EQ(removed.last.kind, 1u);
    EXPECT_FALSE(PartyCliIsPlayerInvited(PlayerId{2}));
    harness.Receive(PartyRefusedMsg{.code = 62});
    EXPECT_EQ(refused.TakeCount(), 1u);
    EXPECT_EQ(refused.last.text, nullptr);
}

TEST(Party, SlotsListHeroesAfterTheirOwners) {
    PartyHarness harness;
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

TEST(Party, PreviousCalledTargetReturnsWhenTheLastCallEnds) {
    constexpr PlayerId FIRST{8}, SECOND{9};
    constexpr u32 FOE = 20, OTHER_FOE = 21;
    PartyHarness harness;
    for (const PlayerId player : {SELF, FIRST, SECOND})
        harness.Receive(PartyPlayerMsg{.party = OWN, .player = player, .flags = PARTY_PLAYER_PRESENT});
    const auto call = [&](PlayerId player, u32 agent) {
        harness.Receive(PartyCalledTargetMsg{.player = player, .agent = agent});
    };
    call(FIRST, FOE);
    call(SECOND, OTHER_FOE);
    EXPECT_EQ(PartyCliGetCalledTarget(), OTHER_FOE);
    call(SECOND, 0);
    EXPECT_EQ(PartyCliGetCalledTarget(), FOE);
    call(SECOND, OTHER_FOE);
    harness.Receive(PartyMemberRemovedMsg{.party = OWN, .memberKind = PARTY_MEMBER_PLAYER, .memberId = 9});
    EXPECT_EQ(PartyCliGetCalledTarget(), FOE);
    call(FIRST, 0);
    EXPECT_EQ(PartyCliGetCalledTarget(), 0u);
}

TEST(Party, InvalidMessagesChangeNothing) {
    PartyHarness harness;
    EventSpy<PartyHeroAdded> hero;
    EventSpy<MissionsOffered> missions;
    EventSpy<ListingAdded> listing;
    harness.Receive(PartyPlayerMsg{.party = 99, .player = PlayerId{1}});
    harness.Receive(PartyPlayerMsg{.party = OWN, .player = PlayerId{0}});
    harness.Receive(PartyPlayerMsg{.party = OWN, .player = PlayerId{70000}});
    harness.Receive(PartyHeroMsg{.party = OWN, .agent = 5, .owner = PlayerId{1}, .hero = 200});
    harness.Receive(PartyInviteMsg{.party = 99, .direction = PARTY_INVITE_IN});
    harness.Receive(PartyInviteMsg{.party = OTHER, .direction = 9});
    harness.Receive(PartyRemovedMsg{.party = OWN});
    harness.Receive(PartyMissionsMsg{
        .missions = {1, {5000}}, .foes = {1, {1}}, .foeNames = {1, {1}}, .foeDescriptions = {1, {1}}});
    harness.Receive(PartyMissionsMsg{.missions = {1, {5}}, .foes = {2, {1, 2}}, .foeNames = {1, {1}}});
    harness.Receive(PartyListingMsg{.listing = {.id = 1, .category = 77}});
    harness.Receive(PartyBattleListMsg{.count = 3});
    // The third battle has a duplicate id; the list must end nevertheless.
    for (const u32 id : {5u, 1u, 1u})
        harness.Receive(PartyBattleMsg{.battle = {.id = id, .type = PARTY_BATTLE_PRACTICE}});
    u32 cursor = 2;
    EXPECT_FALSE(PartyCliEnumBattles(&cursor));
    EXPECT_EQ(hero.TakeCount() + missions.TakeCount() + listing.TakeCount(), 0u);
    PartyListingMsg offer = {.listing = {.id = 1}};
    std::ranges::copy(u"For hire\nYou have won", offer.listing.description);
    harness.Receive(offer);
    EXPECT_EQ(std::u16string_view(PartyCliGetSearchParty(1)->description), u"For hire You have won")
        << "line breaks could fake a chat message";
    EXPECT_EQ(PartyCliGetPlayerCount(), 0u);
    EXPECT_EQ(PartyCliGetPartyId(), OWN);
}
