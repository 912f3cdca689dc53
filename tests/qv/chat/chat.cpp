#include "qv/chat/chat.h"
#include "base/os/system/appinfo.h"
#include "base/rtl/str.h"
#include "qv/comm/comm.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/party/pyclisearch.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/friend.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/pyclisearch.h"
#include "qv/state/msg/trdcli.h"
#include "qv/trade/trdcli.h"
#include "testlib/path.h"
#include "testlib/texts.h"
#include "testlib/topicharness.h"
#include <filesystem>

template <u32 N>
static void CopyText(char16_t (&dest)[N], const char16_t * text) {
    StrCopy(dest, text, N);
}

static bool s_isSwitchingAccounts;
bool GcIsSwitchingAccounts() { return s_isSwitchingAccounts; }

// The log's lines, which are texts without parameters.
static std::vector<u32> GetLoggedTextIds() {
    std::vector<u32> ids;
    ChatLogLine line;
    for (u32 cursor = 0; ChatLogGetNext(&cursor, &line);)
        ids.push_back(static_cast<u32>(line.text[0]) - 0x100u);
    return ids;
}

TEST(ChatLog, KeepsTheLastLinesOnceTheGameIsReady) {
    ChatLogAppend(CHAT_ALL, TextEncode(TextId{1}));  // the log is not open yet
    ChatLogOpen();
    ChatLogAppend(CHAT_ALL, TextEncode(TextId{2}));
    ChatLogOpen();  // another character
    ChatLogAppend(CHAT_ALL, TextEncode(TextId{3}));
    ChatLogAppend(CHAT_ERROR, TextEncode(TextId{4}));
    EXPECT_EQ(GetLoggedTextIds(), std::vector<u32>{});
    ChatLogSetReady(true);
    EXPECT_EQ(GetLoggedTextIds(), std::vector<u32>{3});
    TopicsClear();
    for (u32 i = 10; i < 10 + CHAT_LOG_SIZE; ++i) ChatLogAppend(CHAT_TEAM, TextEncode(TextId{i}));
    EXPECT_EQ(GetLoggedTextIds().size(), CHAT_LOG_SIZE);
    EXPECT_EQ(GetLoggedTextIds().front(), 10u);
    for (u32 i = 0; i < 3; ++i) ChatLogAppend(CHAT_ALL, TextEncode(TextId{5000 + i}));
    EXPECT_EQ(GetLoggedTextIds().front(), 13u);
    EXPECT_EQ(GetLoggedTextIds().size(), CHAT_LOG_SIZE);
    ChatEditAddWhisper(u"Maren Tal", CHAT_WHISPER_SENT);
    ChatLogClearAll();
    EXPECT_TRUE(GetLoggedTextIds().empty());
    EXPECT_FALSE(ChatEditGetLastWhisperName());
    PropDestroyDefault();
}

TEST(ChatLog, EachDumpCreatesANewFile) {
    const TestFolder folder;
    OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
    TestTexts texts("8\t%str1%\n1643\t<a=1>%str1%</a>: <quote>%str2%\n20\tThe [b]gate opens.");
    ChatLogOpen();
    ChatLogSetReady(true);
    ChatLogAppend(CHAT_ALL, ChatFormatLine(ChatNamedLine{CHAT_ALL, u"a <b> [c]", u"Maren Tal", u""}));
    ChatLogAppend(CHAT_NOTICE, TextEncode(TextId{20}));
    PrefInit();
    for (u32 i = 0; i < 2; ++i) {
        ChatLogDump();
        for (u32 round = 0; round < 5; ++round) {
            texts.disk.Run();
            TextUpdate(32);
        }
    }
    for (const char * name : {"qv001.txt", "qv002.txt"}) {
        const std::vector<u8> file = TestReadFile(folder.File(name));
        const std::string text(file.begin(), file.end());
        ASSERT_GT(text.size(), 8u) << name;
        EXPECT_EQ(text.substr(8, text.find('\n') - 7), "Maren Tal: a <b> [c]\n");
        EXPECT_NE(text.find("] The gate opens.\n"), text.npos) << text;
    }
    EXPECT_FALSE(std::filesystem::exists(folder.File("qv003.txt")));
}

TEST(ChatEdit, HistoryAndUnsentTextAreKept) {
    for (const char16_t * line : {u"one", u"two", u"", u"three"}) ChatEditAddHistory(line);
    const auto text = [](const char16_t * line) { return line ? std::u16string(line) : u"-"; };
    EXPECT_EQ(text(ChatEditHistoryUp()), u"three");
    EXPECT_EQ(text(ChatEditHistoryUp()), u"two");
    EXPECT_EQ(text(ChatEditHistoryDown()), u"three");
    EXPECT_EQ(text(ChatEditHistoryDown()), u"-");
    for (u32 i = 0; i < 3; ++i) ChatEditHistoryUp();
    EXPECT_EQ(text(ChatEditHistoryUp()), u"-");
    ChatEditResetHistory();
    EXPECT_EQ(text(ChatEditHistoryUp()), u"three");

    char16_t saved[CHAT_EDIT_CHARS];
    ChatEditSaveMessage(u"half a sent", true);
    TopicsClear();
    EXPECT_TRUE(ChatEditGetMessage(saved));
    EXPECT_EQ(text(saved), u"half a sent");

    for (const char16_t * name : {u"Maren Tal", u"Oda Fen", u"maren tal"})
        ChatEditAddWhisper(name, CHAT_WHISPER_SENT);
    EXPECT_EQ(text(ChatEditGetLastWhisperName()), u"maren tal");
    TArray<char16_t> names;
    ChatEditGetNameSet(&names);
    EXPECT_EQ(std::u16string(names.Data(), names.Count()), std::u16string(u"maren tal\0Oda Fen\0", 18));

    MissionCliSetCharacterName(u"Bram Oddly");  // the next character has not whispered to anyone
    ChatLogOpen();
    EXPECT_FALSE(ChatEditGetLastWhisperName());
    EXPECT_FALSE(ChatEditGetMessage(saved));

    ChatCopyWithoutSuffix(saved, u"Maren Tal [Owl]", ArrayLength(saved));
    EXPECT_EQ(text(saved), u"Maren Tal");
    PropDestroyDefault();
}

TEST(Comm, ValidMessagesBecomeEvents) {
    const TopicHarness harness;
    PrefInit();
    EventSpy<ChatNotice> noticeLines;
    EventSpy<ChatAgentLine> agentLines;
    EventSpy<ChatNamedLine> namedLines;
    EventSpy<ChatPlayerLine> playerLines;
    std::u16string lastLine;
    namedLines.onEvent = [&](const ChatNamedLine & line) {
        lastLine = std::u16string(line.name) + u": " + line.text;
    };

    ChatNamedMsg whisper = {.channel = CHAT_WHISPER};
    CopyText(whisper.text, u"\x101 hello\nThe server ends");  // always plain text, and always a single line
    CopyText(whisper.name, u"Oda <Fen [Owl]");
    harness.Receive(whisper);
    EXPECT_EQ(namedLines.TakeCount(), 1u);
    EXPECT_EQ(lastLine, u"Oda Fen [Owl]: \x101 hello The server ends");
    EXPECT_EQ(std::u16string(ChatEditGetLastWhisperName()), u"Oda Fen");

    ChatNoticeMsg notice = {.channel = CHAT_NOTICE};
    CopyText(notice.text, u"\x105");
    harness.Receive(notice);
    EXPECT_EQ(noticeLines.TakeCount(), 1u);
    ChatPlayerMsg player = {.channel = CHAT_ALL, .player = PlayerId{5}};
    harness.Receive(player);
    EXPECT_EQ(playerLines.TakeCount(), 0u) << "an unknown player may be ignored";
    CharPlayerMsg arrived = {.player = PlayerId{5}};
    CopyText(arrived.name, u"Tarn Ovelle");
    harness.Receive(arrived);
    harness.Receive(player);
    EXPECT_EQ(playerLines.TakeCount(), 1u);

    FriendMsg ignoredFriend = {.category = FRIEND_IGNORED, .account = {{7}}};
    CopyText(ignoredFriend.name, u"Larkin");
    s_isSwitchingAccounts = true;
    harness.Receive(ignoredFriend, MSG_PROTOCOL_LOGIN);
    EXPECT_FALSE(FriendFindByName(u"Larkin")) << "the message belongs to the previous account";
    s_isSwitchingAccounts = false;
    harness.Receive(ignoredFriend, MSG_PROTOCOL_LOGIN);
    harness.Receive(player);  // the character of the ignored player is still unknown
    EXPECT_EQ(playerLines.TakeCount(), 1u);
    FriendAddRecent(u"Loud Larkin", nullptr, FRIEND_MET);
    CopyText(ignoredFriend.characterName, u"Loud Larkin");
    harness.Receive(ignoredFriend, MSG_PROTOCOL_LOGIN);
    CopyText(whisper.name, u"loud larkin [Owl]");
    harness.Receive(whisper);
    EXPECT_EQ(namedLines.TakeCount(), 0u);
    EXPECT_EQ(std::u16string(ChatEditGetLastWhisperName()), u"Oda Fen");
    CopyText(whisper.name, u"Oda Fen");
    PrefSetFlag(PREF_FLAG_IGNORE_STRANGERS, 1);
    harness.Receive(whisper);
    EXPECT_EQ(namedLines.TakeCount(), 0u);
    ChatEditAddWhisper(u"Oda Fen", CHAT_WHISPER_SENT);
    harness.Receive(whisper);
    EXPECT_EQ(namedLines.TakeCount(), 1u) << "an answer is allowed";
    FriendMsg hiddenFriend = {.category = FRIEND_FRIEND, .status = FRIEND_OFFLINE, .account = {{8}}};
    CopyText(hiddenFriend.name, u"Wren Hallow");
    CopyText(hiddenFriend.characterName, u"Asha Reed");
    harness.Receive(hiddenFriend, MSG_PROTOCOL_LOGIN);
    EXPECT_EQ(std::u16string(FriendFindByName(u"Wren Hallow")->characterName), u"");
    CopyText(whisper.name, u"Asha Reed");
    harness.Receive(whisper);
    EXPECT_EQ(namedLines.TakeCount(), 1u) << "a friend who appears offline is no stranger";
    whisper.channel = CHAT_GUILD;
    harness.Receive(whisper);
    EXPECT_EQ(namedLines.TakeCount(), 1u);
    PrefSetFlag(PREF_FLAG_IGNORE_STRANGERS, 0);

    // Requests of ignored players are filtered, too: trade, party and guild.
    EventSpy<TradeRequested> trades;
    EventSpy<ListingRequestedUs> listings;
    EventSpy<GuildInvited> guilds;
    PartyListingMsg listing = {};
    listing.listing.id = 4;
    GuildInvitationMsg invitation = {.index = 1};
    for (const char16_t * name : {u"Tarn Ovelle", u"Loud Larkin"}) {
        CopyText(arrived.name, name);
        CopyText(listing.listing.leader, name);
        CopyText(invitation.inviter, name);
        CopyText(invitation.guildName, u"The Larks");
        harness.Receive(arrived);
        harness.Receive(TradeStartedMsg{.isInvited = true, .player = PlayerId{5}});
        harness.Receive(listing);
        harness.Receive(PartyListingRequestsMsg{.listing = 4, .theyRequested = true});
        harness.Receive(invitation);
        const u32 expectedCount = FriendFindByName(name) ? 0 : 1;
        EXPECT_EQ(trades.TakeCount(), expectedCount);
        EXPECT_EQ(listings.TakeCount(), expectedCount);
        EXPECT_EQ(guilds.TakeCount(), expectedCount);
    }
    FriendClearAll();

    notice.channel = COMM_TYPES;
    harness.Receive(notice);
    notice.channel = CHAT_NOTICE;
    CopyText(notice.text, u"no code");
    harness.Receive(notice);
    player.player = PlayerId{70000};
    harness.Receive(player);
    ChatAgentMsg agent = {.channel = CHAT_LOCAL, .agent = 3};
    CopyText(agent.text, u"\x105");
    CopyText(agent.sender, u"\x105\1");
    harness.Receive(agent);
    EXPECT_EQ(noticeLines.TakeCount() + playerLines.TakeCount() + agentLines.TakeCount(), 0u);
    EXPECT_FALSE(CommSendChat(u"!hello", 0));  // no game server
}
