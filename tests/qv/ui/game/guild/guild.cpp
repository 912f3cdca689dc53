// The guild window with the sandbox's guild behind it.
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
#include "testlib/loglines.h"
#include "testlib/player/gamebench.h"
#include "testlib/topicbench.h"

static u32 s_gold = 5000;

u32 MissionCliGetMapType() { return MISSION_TYPE_TOWN; }
u32 MissionCliGetMapWorld() { return 0; }
u32 MissionCliGetOwnMapId() { return 5; }
const char16_t * MissionCliGetCharacterName() { return u"Maren Tal"; }
u32 ItemCliGetGold() { return s_gold; }

class Guild : public testing::Test {
protected:
    Guild() {
        s_gold = 5000;
        m_bench.Player().hasLoadedMap = true;  // his guild sees him
        GmContextCreate();
        m_window = FrameCreate(FRAME_ROOT, 0, 1, GuildWindowProc);
        FrameSetRect(m_window, {100, 60}, {500, 440});
        m_bench.Run(400);
    }
    ~Guild() override { FrameDestroy(m_window), GmContextDestroy(); }

    void Turn(i32 page) {
        constexpr u32 CHILD_PAGES = 3;
        CtlPageSelectPage(FrameGetChild(FrameGetChild(m_window, 0), CHILD_PAGES), page);
        m_bench.Run(200);
    }
    FrameId Page(i32 page) const {
        return CtlPageGetPageFrame(FrameGetChild(FrameGetChild(m_window, 0), 3), page);
    }
    static const GuildMember * Find(const char16_t * name) {
        u32 cursor = 0;
        while (const GuildMember * member = GuildCliNextMember(&cursor))
            if (std::u16string_view(member->accountName) == name) return member;
        return nullptr;
    }
    GameBench m_bench{{TOPIC_GLDCLI}};
    FrameId m_window;
};

TEST_F(Guild, ShowsItsPages) {
    m_bench.Picture("guild-members");
    Turn(1), m_bench.Picture("guild-news");
    Turn(2), m_bench.Picture("guild-invitations");
    Turn(3), m_bench.Picture("guild-alliance");
    m_bench.Say("rank 0");
    m_bench.Run(200);
    m_bench.Picture("guild-none");
    EXPECT_EQ(GuildCliGetPlayerRank(), 0u);
    EXPECT_EQ(Find(u"Halle Wick"), nullptr) << "what was known of the guild is forgotten";
    const FrameId page = FrameGetChild(m_window, 0);
    TopicBench::Receive(GuildTellOwn{});
    EXPECT_EQ(FrameGetChild(m_window, 0), page) << "what he reads stays when he hears it again";
}

TEST_F(Guild, TellsHowLongSomebodyIsAway) {
    GuildTellMember away = {.member = 90, .rank = GUILD_MEMBER, .minutes = 3 * 24 * 60};
    GamePut(away.accountName, u"Ilse Tarn");
    TopicBench::Receive(away);
    m_bench.Run(200);
    const FrameId row = GmGroupListGetItem(FrameGetChild(Page(0), 0), 90);
    m_bench.Move(FrameMapPoint(row, {60, 8}, FRAME_ROOT));
    m_bench.Run(2000);
    m_bench.Picture("guild-away");
    EXPECT_TRUE(m_bench.Find("Offline for 3 days"));
}

// An officer keeps the field to invite others; for everybody else a group goes with the last who was in it.
TEST_F(Guild, GroupsTellWhoIsInThem) {
    constexpr u32 PETRA = 9, WARDENS = 3;  // a guest, and a guild that is invited
    for (const u32 rank : {GUILD_LEADER, GUILD_MEMBER}) {
        const bool mayInvite = rank == GUILD_LEADER;
        m_bench.Say("rank 0"), m_bench.Say("rank " + std::to_string(rank));
        Turn(3), Turn(0);
        const FrameId people = FrameGetChild(Page(0), 0), allies = FrameGetChild(Page(3), 0);
        ASSERT_TRUE(GmGroupListGetItem(people, PETRA) && GmGroupListGetItem(allies, WARDENS));
        const std::u16string before = GmGroupGetName(GmGroupListGetGroup(people, GUILD_GUEST));
        TopicBench::Receive(GuildTellMemberGone{.member = PETRA});
        GuildTellGuild refused = {.guild = WARDENS};
        GamePut(refused.name, u"Weir Wardens");
        TopicBench::Receive(refused);
        m_bench.Run(200);
        const FrameId guests = GmGroupListGetGroup(people, GUILD_GUEST);
        EXPECT_EQ(guests != FRAME_NONE, mayInvite);
        EXPECT_EQ(GmGroupListGetGroup(allies, GUILD_ALLY_INVITED) != FRAME_NONE, mayInvite);
        if (guests) EXPECT_NE(GmGroupGetName(guests), before) << "she is still counted";
    }
}

// What each rank may ask for, and what it hears when it may not.
TEST_F(Guild, RanksDecideWhatIsAskedFor) {
    Heard<GuildAnswered> answers;
    for (u32 rank = GUILD_GUEST; rank < GUILD_RANKS; ++rank) {
        m_bench.Say("rank " + std::to_string(rank));
        m_bench.Forget(), answers.Take();
        for (const auto & [request, needed] :
             {std::pair(GUILD_PROMOTE, u32{GUILD_OFFICER}), std::pair(GUILD_KICK, u32{GUILD_OFFICER}),
              std::pair(GUILD_DEMOTE, u32{GUILD_LEADER}), std::pair(GUILD_SET_LEADER, u32{GUILD_LEADER}),
              std::pair(GUILD_INVITE_GUILD, u32{GUILD_LEADER}), std::pair(GUILD_LEAVE, 0u)}) {
            const u32 number = GuildRequestStart(request, u"Tova Brask");
            const bool isSent = m_bench.Asked() != 0;
            EXPECT_EQ(isSent, rank >= needed) << request << " by " << rank;
            EXPECT_EQ(number != 0, isSent);
            EXPECT_EQ(answers.Take(), isSent ? 0u : 1u);
            EXPECT_EQ(answers.last.result, isSent ? answers.last.result : u32{GUILD_RESULT_RANK});
            m_bench.Forget();
        }
    }
}

TEST_F(Guild, TellsWhatBecameOfIt) {
    Heard<ChatNotice> notices;
    Heard<GuildAnswered> answers;
    const u32 first = GuildRequestStart(GUILD_PROMOTE, u"Tova Brask");
    const u32 second = GuildRequestStart(GUILD_KICK, u"nobody at all");
    EXPECT_EQ(second, first + 1);
    m_bench.Answer();
    EXPECT_EQ(Find(u"Tova Brask")->rank, u32{GUILD_OFFICER});
    EXPECT_EQ(notices.Take(), 1u);
    constexpr u32 CHILD_ERROR = 0x100;
    EXPECT_TRUE(FrameGetChild(m_window, CHILD_ERROR)) << "the other one was refused";
    m_bench.Run(200);
    m_bench.Picture("guild-refused");
    answers.Take();
    TopicBench::Receive(GuildTellAnswer{.transaction = first});
    EXPECT_EQ(notices.Take(), 0u) << "it was answered already";
}

// A way to the hall that comes to nothing can be asked for again, also where the party has to agree.
TEST_F(Guild, OffersTheWayToItsHallAgain) {
    constexpr u32 CHILD_TRAVEL = 2;
    const FrameId travel = FrameGetChild(FrameGetChild(m_window, 0), CHILD_TRAVEL);
    for (const bool isRefused : {true, false}) {
        ASSERT_TRUE(FrameIsEnabled(travel));
        CtlBtnClick(travel);
        FrameBroadcast(PartyWaits{true});
        EXPECT_FALSE(FrameIsEnabled(travel));
        isRefused ? FrameBroadcast(PartyRefused{}) : FrameBroadcast(PartyWaits{false});
    }
    EXPECT_TRUE(FrameIsEnabled(travel));
}

TEST_F(Guild, KeepsItsLeader) {
    const std::u16string own = m_bench.Player().character->name;
    for (const char16_t * named : {own.c_str(), u"Tova Brask"}) {  // whom nobody plays
        GuildRequestStart(GUILD_SET_LEADER, named);
        m_bench.Answer();
        EXPECT_EQ(GuildCliGetPlayerRank(), u32{GUILD_LEADER});
    }
}

TEST_F(Guild, WritesTheWordOfTheDay) {
    Turn(1);
    const FrameId motd = FrameGetChild(Page(1), 0);
    constexpr u32 CHILD_MESSAGE = 2, CHILD_EDIT = 3, CHILD_SUBMIT = 5;
    const FrameId message = FrameGetChild(motd, CHILD_MESSAGE);
    EXPECT_TRUE(CtlEditIsReadOnly(message));
    CtlBtnClick(FrameGetChild(motd, CHILD_EDIT));
    EXPECT_FALSE(CtlEditIsReadOnly(message));
    EXPECT_TRUE(FrameTestStyles(message, CTL_EDIT_STYLE_ENABLE_IME)) << "in Korean, too";
    GuildTellMotd other = {};
    GamePut(other.text, u"from somebody else");
    TopicBench::Receive(other);
    CtlEditSetText(message, u"<img=5 is shown as it stands");
    CtlBtnClick(FrameGetChild(motd, CHILD_SUBMIT));
    m_bench.Answer();
    EXPECT_EQ(std::u16string_view(GuildCliGetMotd().text), u"<img=5 is shown as it stands");
    EXPECT_TRUE(CtlEditIsReadOnly(message));
}

TEST_F(Guild, ForgetsTheOldestNews) {
    Turn(1);
    const FrameId history = FrameGetChild(Page(1), 1);
    const FrameId lines = CtlViewGetPage(FrameGetChild(history, 1));
    GuildTellHistory told = {};
    GamePut(told.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Somebody sneezed."}}));
    for (u32 i = 0; i < 1100; ++i) TopicBench::Receive(told);
    EXPECT_EQ(FrameGetChildren(lines).size(), 1024u);
}

// Straight from one guild to another.
TEST_F(Guild, KeepsNobodyOfTheFormerGuild) {
    ASSERT_TRUE(Find(u"Halle Wick"));
    GuildTellGuild guild = {.guild = 60};
    GamePut(guild.name, u"Reed Walkers");
    TopicBench::Receive(guild);
    TopicBench::Receive(GuildTellOwn{.guild = 60, .rank = 3});
    u32 cursor = 0;
    EXPECT_EQ(GuildCliNextMember(&cursor), nullptr);
    EXPECT_FALSE(GuildCliGetMotd().text[0]);
    m_bench.Run(200);
    m_bench.Picture("guild-other");
}

TEST_F(Guild, BelievesNoWildMessage) {
    LogLines log;
    TopicBench::Receive(GuildTellOwn{.guild = 999, .rank = 3});
    TopicBench::Receive(GuildTellOwn{.guild = 1, .rank = 200});
    TopicBench::Receive(GuildTellMember{.member = 77, .rank = 9});
    TopicBench::Receive(GuildTellMember{.member = 78, .rank = 3, .status = 99});
    TopicBench::Receive(GuildTellInvitation{.index = 5, .kind = 99});
    GuildTellGuild guild = {.guild = 9, .role = 50};
    TopicBench::Receive(guild);
    guild = {.guild = 9, .tabard = {.emblem = 100000}};
    TopicBench::Receive(guild);
    for (const u32 row : {~0u, ~0u - 1}) {  // of the lists, behind all who are in them
        guild = {.guild = row, .role = GUILD_ALLY};
        GamePut(guild.name, u"Reed Walkers");
        TopicBench::Receive(guild);
        TopicBench::Receive(GuildTellMember{.member = row, .rank = 3});
        EXPECT_FALSE(GuildCliIsKnown(row) || GuildCliGetMember(row));
    }
    EXPECT_EQ(GuildCliGetPlayerGuildId(), 1u);
    EXPECT_EQ(GuildCliGetMember(77), nullptr);
    EXPECT_EQ(GuildCliGetMember(78), nullptr);
    EXPECT_FALSE(GuildCliIsKnown(9));
    for (u32 i = 1; i < 5000; ++i) TopicBench::Receive(GuildTellMember{.member = i, .rank = 3});
    u32 cursor = 0, count = 0;
    while (GuildCliNextMember(&cursor)) ++count;
    EXPECT_LE(count, 1024u);
    m_bench.Run(50);
}
