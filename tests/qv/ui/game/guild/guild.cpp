// The guild window, with a guild from the sandbox's game server.
#include "base/rtl/time.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/view/ctlpage.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/gldcli.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/logcapture.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"

static u32 s_gold = 5000;

u32 MissionCliGetMapType() { return MISSION_TYPE_TOWN; }
u32 MissionCliGetMapWorld() { return 0; }
u32 MissionCliGetOwnMapId() { return 5; }
const char16_t * MissionCliGetCharacterName() { return u"Maren Tal"; }
u32 ItemCliGetGold() { return s_gold; }

class GuildWindowTest : public testing::Test {
protected:
    GuildWindowTest() {
        s_gold = 5000;
        m_harness.ServerPlayer().hasLoadedMap = true;  // so that guild members see the character online
        m_harness.SendCommand("rank 5");
        GmContextCreate();
        m_window = FrameCreate(FRAME_ROOT, 0, 1, GuildWindowProc);
        FrameSetRect(m_window, {100, 60}, {500, 440});
        m_harness.Advance(400);
    }
    ~GuildWindowTest() override { FrameDestroy(m_window), GmContextDestroy(); }

    void SelectPage(i32 page) {
        constexpr u32 CHILD_PAGES = 3;
        CtlPageSelectPage(FrameGetChild(FrameGetChild(m_window, 0), CHILD_PAGES), page);
        m_harness.Advance(200);
    }
    FrameId GetPage(i32 page) const {
        return CtlPageGetPageFrame(FrameGetChild(FrameGetChild(m_window, 0), 3), page);
    }
    static const GuildMember * FindMember(const char16_t * name) {
        u32 cursor = 0;
        while (const GuildMember * member = GuildCliNextMember(&cursor))
            if (std::u16string_view(member->accountName) == name) return member;
        return nullptr;
    }
    GameHarness m_harness{{TOPIC_GLDCLI}};
    FrameId m_window;
};

TEST_F(GuildWindowTest, LeavingGuildClearsMembers) {
    m_harness.TakeScreenshot("guild-members");
    SelectPage(1), m_harness.TakeScreenshot("guild-news");
    SelectPage(2), m_harness.TakeScreenshot("guild-invitations");
    SelectPage(3), m_harness.TakeScreenshot("guild-alliance");
    m_harness.SendCommand("rank 0");
    m_harness.Advance(200);
    m_harness.TakeScreenshot("guild-none");
    EXPECT_EQ(GuildCliGetPlayerRank(), 0u);
    EXPECT_EQ(FindMember(u"Halle Wick"), nullptr) << "members of the previous guild must be removed";
    const FrameId guildPage = FrameGetChild(m_window, 0);
    TopicHarness::Receive(OwnGuildMsg{});
    EXPECT_EQ(FrameGetChild(m_window, 0), guildPage) << "a repeated message must not recreate the page";
}

TEST_F(GuildWindowTest, InvitationsAndAlliesFitInSmallestWindow) {
    constexpr Coord2f SMALLEST_CLIENT_SIZE = {392, 315};  // with the minimum size in gameview/forms.ini
    constexpr u32 LONG_TIDE_ID = 2, CHILD_TITLE = 2, CHILD_LIST = 1;
    constexpr u32 INVITE_ROW_ID = GUILD_FIRST_RESERVED_ID + 2 * GUILD_ALLY_INVITED + 1, CHILD_NAME = 1;
    FrameSetSize(m_window, SMALLEST_CLIENT_SIZE);
    const auto invite = [](GuildInviteKind kind) {
        GuildInvitationMsg invitation = {.index = 20u + kind, .kind = kind, .sentTime = TimeGetRealTime()};
        GameCopyText(invitation.guildName, u"Ash and Cinder");
        GameCopyText(invitation.guildTag, u"ASH");
        GameCopyText(invitation.inviter, u"Esk Hanlow");
        TopicHarness::Receive(invitation);
    };
    for (const bool isInvited : {false, true}) {
        if (isInvited) invite(GUILD_INVITE_ALLIANCE);
        SelectPage(3);
        m_harness.ClickText("Lamplighters");
        m_harness.Advance(200);
        m_harness.TakeScreenshot(isInvited ? "guild-small-invited" : "guild-small-alliance");
        for (const FrameId child : FrameGetChildren(GetPage(3))) {
            const FrameGeometry geometry = FrameGetGeometry(child);
            if (FrameIsShown(child)) EXPECT_GE(geometry.position.y, 0) << FrameGetChildId(child);
        }
        const FrameId row = GmGroupListGetItem(FrameGetChild(GetPage(3), 0), LONG_TIDE_ID),
                      title = FrameGetChild(row, CHILD_TITLE);
        const Coord2f titleSize = FrameGetGeometry(title).size;
        EXPECT_GE(titleSize.y, FrameCalcSize(title, {titleSize.x, 0}).y) << "the name wraps";
        const FrameId inviteRow = GmGroupListGetItem(FrameGetChild(GetPage(3), 0), INVITE_ROW_ID);
        EXPECT_GE(FrameGetGeometry(FrameGetChild(inviteRow, CHILD_NAME)).size.x, 150) << "names are long";
    }
    for (const i32 page : {1, 2, 0})
        SelectPage(page), m_harness.TakeScreenshot(("guild-small-" + std::to_string(page)).c_str());

    m_harness.SendCommand("rank 0");
    for (const GuildInviteKind kind : {GUILD_INVITE_MEMBER, GUILD_INVITE_GUEST}) invite(kind);
    m_harness.Advance(200);
    m_harness.TakeScreenshot("guild-small-none");
    constexpr u32 CHILD_MEMBER = 2, CHILD_GUEST = 3;
    for (const u32 kind : {CHILD_MEMBER, CHILD_GUEST}) {
        const FrameId view = FrameGetChild(FrameGetChild(FrameGetChild(m_window, 0), kind), CHILD_LIST);
        const FrameGeometry list = FrameGetGeometry(CtlViewGetPage(view));
        EXPECT_LE(list.size.y, list.parentSize.y) << "one invitation needs no scrolling";
    }
}

TEST_F(GuildWindowTest, TipShowsTimeSinceLogin) {
    GuildMemberMsg offlineMember = {.member = 90, .rank = GUILD_MEMBER, .minutesSinceLogin = 3 * 24 * 60};
    GameCopyText(offlineMember.accountName, u"Ilse Tarn");
    TopicHarness::Receive(offlineMember);
    m_harness.Advance(200);
    const FrameId memberRow = GmGroupListGetItem(FrameGetChild(GetPage(0), 0), 90);
    m_harness.MoveMouse(FrameMapPoint(memberRow, {60, 8}, FRAME_ROOT));
    m_harness.Advance(2000);
    m_harness.TakeScreenshot("guild-away");
    EXPECT_TRUE(m_harness.Find("Offline for 3 days"));
}

// For officers, an empty group remains, since it has the field to invite others.
TEST_F(GuildWindowTest, EmptyGroupIsRemovedUnlessPlayerCanInvite) {
    constexpr u32 PETRA_ID = 9, WARDENS_ID = 3;  // a guest, and an invited guild
    for (const u32 rank : {GUILD_LEADER, GUILD_MEMBER}) {
        const bool canInvite = rank == GUILD_LEADER;
        m_harness.SendCommand("rank 0"), m_harness.SendCommand("rank " + std::to_string(rank));
        SelectPage(3), SelectPage(0);
        const FrameId memberList = FrameGetChild(GetPage(0), 0), allianceList = FrameGetChild(GetPage(3), 0);
        ASSERT_TRUE(GmGroupListGetItem(memberList, PETRA_ID) && GmGroupListGetItem(allianceList, WARDENS_ID));
        const std::u16string previousName = GmGroupGetName(GmGroupListGetGroup(memberList, GUILD_GUEST));
        TopicHarness::Receive(GuildMemberRemovedMsg{.member = PETRA_ID});
        GuildMsg refusedGuild = {.guild = WARDENS_ID};
        GameCopyText(refusedGuild.name, u"Weir Wardens");
        TopicHarness::Receive(refusedGuild);
        m_harness.Advance(200);
        const FrameId guestGroup = GmGroupListGetGroup(memberList, GUILD_GUEST);
        EXPECT_EQ(guestGroup != FRAME_NONE, canInvite);
        EXPECT_EQ(GmGroupListGetGroup(allianceList, GUILD_ALLY_INVITED) != FRAME_NONE, canInvite);
        if (guestGroup)
            EXPECT_NE(GmGroupGetName(guestGroup), previousName) << "the number of guests must be updated";
    }
}

TEST_F(GuildWindowTest, RequestFailsLocallyIfRankIsTooLow) {
    EventSpy<GuildRequestCompleted> answers;
    for (u32 rank = GUILD_GUEST; rank < GUILD_RANKS; ++rank) {
        m_harness.SendCommand("rank " + std::to_string(rank));
        m_harness.DiscardRequests(), answers.TakeCount();
        for (const auto & [request, requiredRank] :
             {std::pair(GUILD_PROMOTE, u32{GUILD_OFFICER}), std::pair(GUILD_KICK, u32{GUILD_OFFICER}),
              std::pair(GUILD_DEMOTE, u32{GUILD_LEADER}), std::pair(GUILD_SET_LEADER, u32{GUILD_LEADER}),
              std::pair(GUILD_INVITE_GUILD, u32{GUILD_LEADER}), std::pair(GUILD_LEAVE, 0u)}) {
            const u32 transaction = GuildRequestStart(request, u"Tova Brask");
            const bool isSent = m_harness.CountRequests() != 0;
            EXPECT_EQ(isSent, rank >= requiredRank) << request << " by " << rank;
            EXPECT_EQ(transaction != 0, isSent);
            EXPECT_EQ(answers.TakeCount(), isSent ? 0u : 1u);
            EXPECT_EQ(answers.last.result, isSent ? answers.last.result : u32{GUILD_RESULT_RANK_TOO_LOW});
            m_harness.DiscardRequests();
        }
    }
}

TEST_F(GuildWindowTest, RequestResultIsReportedOnce) {
    EventSpy<ChatNotice> notices;
    EventSpy<GuildRequestCompleted> answers;
    const u32 firstTransaction = GuildRequestStart(GUILD_PROMOTE, u"Tova Brask");
    const u32 secondTransaction = GuildRequestStart(GUILD_KICK, u"nobody at all");
    EXPECT_EQ(secondTransaction, firstTransaction + 1);
    m_harness.AnswerRequests();
    EXPECT_EQ(FindMember(u"Tova Brask")->rank, u32{GUILD_OFFICER});
    EXPECT_EQ(notices.TakeCount(), 1u);
    constexpr u32 CHILD_ERROR = 0x100;
    EXPECT_TRUE(FrameGetChild(m_window, CHILD_ERROR)) << "the second request was refused";
    m_harness.Advance(200);
    m_harness.TakeScreenshot("guild-refused");
    answers.TakeCount();
    TopicHarness::Receive(GuildResultMsg{.transaction = firstTransaction});
    EXPECT_EQ(notices.TakeCount(), 0u) << "this request has already completed";
}

TEST_F(GuildWindowTest, OtherInvitationCanBeDeclinedBeforeReply) {
    constexpr u32 CHILD_MEMBER = 2, CHILD_ACCEPT = 2, CHILD_DECLINE = 3;
    m_harness.SendCommand("rank 0");
    for (const auto & [index, guildName] : {std::pair{1u, u"Ash and Cinder"}, {2u, u"Reed Walkers"}}) {
        GuildInvitationMsg invitation = {.index = index, .kind = GUILD_INVITE_MEMBER};
        GameCopyText(invitation.guildName, guildName);
        TopicHarness::Receive(invitation);
    }
    m_harness.Advance(200);
    const FrameId list = FrameGetChild(FrameGetChild(m_window, 0), CHILD_MEMBER);
    const auto isEnabled = [=](u32 button) { return FrameIsEnabled(FrameGetChild(list, button)); };
    m_harness.ClickText("Ash and Cinder");
    CtlBtnClick(FrameGetChild(list, CHILD_ACCEPT));
    EXPECT_FALSE(isEnabled(CHILD_ACCEPT));
    EXPECT_FALSE(isEnabled(CHILD_DECLINE));
    m_harness.ClickText("Reed Walkers");
    EXPECT_FALSE(isEnabled(CHILD_ACCEPT)) << "only one can be accepted";
    EXPECT_TRUE(isEnabled(CHILD_DECLINE));
    m_harness.AnswerRequests();
    EXPECT_TRUE(isEnabled(CHILD_ACCEPT)) << "the server knows no such invitation";
}

TEST_F(GuildWindowTest, TravelButtonIsEnabledAgainAfterFailure) {
    constexpr u32 CHILD_TRAVEL = 2;
    const FrameId travelButton = FrameGetChild(FrameGetChild(m_window, 0), CHILD_TRAVEL);
    for (const bool isRefused : {true, false}) {
        ASSERT_TRUE(FrameIsEnabled(travelButton));
        CtlBtnClick(travelButton);
        FrameBroadcast(PartyWaitingChanged{true});
        EXPECT_FALSE(FrameIsEnabled(travelButton));
        isRefused ? FrameBroadcast(PartyRefused{}) : FrameBroadcast(PartyWaitingChanged{false});
    }
    EXPECT_TRUE(FrameIsEnabled(travelButton));
}

TEST_F(GuildWindowTest, LeadershipNeedsAnotherMember) {
    const std::u16string ownName = m_harness.ServerPlayer().character->name;
    for (const char16_t * memberName : {ownName.c_str(), u"Tova Brask"}) {
        EXPECT_EQ(GuildCliGetPlayerRank(), u32{GUILD_LEADER});
        GuildRequestStart(GUILD_SET_LEADER, memberName);
        m_harness.AnswerRequests();
    }
    EXPECT_EQ(GuildCliGetPlayerRank(), u32{GUILD_OFFICER});
}

TEST_F(GuildWindowTest, OfficerEditsMessageOfTheDay) {
    SelectPage(1);
    const FrameId motdFrame = FrameGetChild(GetPage(1), 0);
    constexpr u32 CHILD_MESSAGE = 2, CHILD_EDIT = 3, CHILD_SUBMIT = 5;
    const FrameId message = FrameGetChild(motdFrame, CHILD_MESSAGE);
    EXPECT_TRUE(CtlEditIsReadOnly(message));
    CtlBtnClick(FrameGetChild(motdFrame, CHILD_EDIT));
    EXPECT_FALSE(CtlEditIsReadOnly(message));
    EXPECT_TRUE(FrameTestStyles(message, CTL_EDIT_STYLE_ENABLE_IME)) << "needed for Korean";
    GuildMotdMsg otherMotd = {};
    GameCopyText(otherMotd.text, u"from somebody else");
    TopicHarness::Receive(otherMotd);
    CtlEditSetText(message, u"<img=5 is shown as it stands");
    CtlBtnClick(FrameGetChild(motdFrame, CHILD_SUBMIT));
    EXPECT_TRUE(m_harness.Find("Written by Maren Tal"))
        << "the author is shown before the server has answered";
    m_harness.AnswerRequests();
    EXPECT_EQ(std::u16string_view(GuildCliGetMotd().text), u"<img=5 is shown as it stands");
    EXPECT_TRUE(CtlEditIsReadOnly(message));
}

TEST_F(GuildWindowTest, HistoryIsLimited) {
    SelectPage(1);
    const FrameId history = FrameGetChild(GetPage(1), 1);
    const FrameId lineList = CtlViewGetPage(FrameGetChild(history, 1));
    GuildHistoryMsg historyEntry = {};
    GameCopyText(historyEntry.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Somebody sneezed."}}));
    for (u32 i = 0; i < 1100; ++i) TopicHarness::Receive(historyEntry);
    EXPECT_EQ(FrameGetChildren(lineList).size(), 1024u);
}

TEST_F(GuildWindowTest, ChangingGuildClearsMembersAndMessage) {
    ASSERT_TRUE(FindMember(u"Halle Wick"));
    GuildMsg guild = {.guild = 60};
    GameCopyText(guild.name, u"Reed Walkers");
    TopicHarness::Receive(guild);
    TopicHarness::Receive(OwnGuildMsg{.guild = 60, .rank = 3});
    u32 cursor = 0;
    EXPECT_EQ(GuildCliNextMember(&cursor), nullptr);
    EXPECT_FALSE(GuildCliGetMotd().text[0]);
    m_harness.Advance(200);
    m_harness.TakeScreenshot("guild-other");
}

TEST_F(GuildWindowTest, InvalidMessagesAreRejected) {
    LogCapture log;
    TopicHarness::Receive(OwnGuildMsg{.guild = 999, .rank = 3});
    TopicHarness::Receive(OwnGuildMsg{.guild = 1, .rank = 200});
    TopicHarness::Receive(GuildMemberMsg{.member = 77, .rank = 9});
    TopicHarness::Receive(GuildMemberMsg{.member = 78, .rank = 3, .status = 99});
    TopicHarness::Receive(GuildInvitationMsg{.index = 5, .kind = 99});
    GuildMsg guild = {.guild = 9, .role = 50};
    TopicHarness::Receive(guild);
    guild = {.guild = 9, .tabard = {.emblem = 100000}};
    TopicHarness::Receive(guild);
    for (const u32 reservedId : {~0u, ~0u - 1}) {  // IDs reserved for rows of the lists
        guild = {.guild = reservedId, .role = GUILD_ALLY};
        GameCopyText(guild.name, u"Reed Walkers");
        TopicHarness::Receive(guild);
        TopicHarness::Receive(GuildMemberMsg{.member = reservedId, .rank = 3});
        EXPECT_FALSE(GuildCliIsKnown(reservedId) || GuildCliGetMember(reservedId));
    }
    EXPECT_EQ(GuildCliGetPlayerGuildId(), 1u);
    EXPECT_EQ(GuildCliGetMember(77), nullptr);
    EXPECT_EQ(GuildCliGetMember(78), nullptr);
    EXPECT_FALSE(GuildCliIsKnown(9));
    for (u32 i = 1; i < 5000; ++i) TopicHarness::Receive(GuildMemberMsg{.member = i, .rank = 3});
    u32 cursor = 0, count = 0;
    while (GuildCliNextMember(&cursor)) ++count;
    EXPECT_LE(count, 1024u);
    m_harness.Advance(50);
}
