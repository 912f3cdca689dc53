// The chat window: markup of lines, channels, whispers, and the log.
#include "qv/chat/chat.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/frame/frameint.h"
#include "net/gamelib/gmchat.h"
#include "qv/account/acctclitemplate.h"
#include "qv/agentview/avapi.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/chat/chatline.h"
#include "qv/ui/game/chat/chatmarkup.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/uievents.h"
#include "testlib/fuzz.h"
#include "testlib/player/gameharness.h"
#include <cmath>

static std::vector<std::u16string> s_sentLines;

bool CommSendChat(const char16_t * line, u32) { return s_sentLines.emplace_back(line), true; }
TemplateType AcctCliTemplateCodeGetType(const char16_t * code) {
    return code[0] == 'O' ? TEMPLATE_SKILLS : TEMPLATE_NONE;
}
void ChatFilterApply(char16_t * text, u32 level) {  // censors "moss"
    std::u16string_view textView = text;
    for (usize position = 0; level && (position = textView.find(u"moss", position)) != textView.npos;)
        std::fill_n(text + position, 4, u'*');
}
MissionMap MissionCliGetMap() { return MISSION_MAP_GAME; }
u32 CharCliPlayerGetAgent(PlayerId player) { return player; }
PlayerId CharCliPlayerFindByName(const char16_t *) { return PlayerId{3}; }

// --- markup

TEST(ChatMarkup, PlayerTextIsEscapedAndFiltered) {
    const std::u16string templateLabels[] = {u"Skills: ", u"Equipment: "};
    std::vector<ChatTemplate> templates;
    const auto markUp = [&](ChatChannel channel, std::u16string_view line) {
        return ChatMarkUpLine(line, {channel, 1, templateLabels, &templates});
    };
    EXPECT_EQ(markUp(CHAT_NOTICE, u"<b>moss</b>"), u"<b>moss</b>")
        << "the game's own notices are not changed";
    EXPECT_EQ(markUp(CHAT_ALL, u"<a=1>Ilse</a>: <quote><b>moss</b>"),
              u"<a=1>Ilse</a>: <quote=11><b>****</b>");
    EXPECT_EQ(markUp(CHAT_TEAM, u"A: <quote>one<p>moss<p>"), u"A: <quote=7>one****")
        << "also after the last paragraph tag";
    EXPECT_EQ(markUp(CHAT_ALL, u"A: <quote>[My bar;OQx]"), u"A: <quote=12>[My bar;OQx]")
        << "no template links in the public channel";
    EXPECT_EQ(markUp(CHAT_GUILD, u"A: <quote>try [moss;OQx]!"),
              u"A: <quote=4>try <a=2 color=@Quest>[Skills: </a><a=2 color=4292927712><quote=4>****</a>"
              u"<a=2 color=@Quest>]</a><quote=1>!");
    ASSERT_EQ(templates.size(), 1u);
    EXPECT_EQ(templates[0].code, u"OQx");
    EXPECT_NE(markUp(CHAT_GUILD, u"<quote>ok ;) [a] ; [b;OQx]").find(u"[Skills: </a>"), std::u16string::npos);
    for (const char16_t * plain : {u"[;OQx]", u"[a;]", u"[a;Zx]", u"a;b]", u"[a;OQ"})
        EXPECT_EQ(markUp(CHAT_GUILD, std::u16string(u"<quote>") + plain).find(u"<a="), std::u16string::npos);
}

TEST(ChatMarkup, BubbleTextIsShortened) {
    EXPECT_EQ(ChatGetBubbleText(u"take [My bar;OQx] or <p>moss", 1, true), u"take [My bar] or ****");
    const std::u16string longText(40, u'x');
    EXPECT_EQ(ChatGetBubbleText(longText, 0, true), std::u16string(28, u'x') + u"...");
    EXPECT_EQ(ChatGetBubbleText(longText, 0, false), longText);
    EXPECT_EQ(ChatGetBubbleText(std::u16string(31, u'x'), 0, true), std::u16string(31, u'x'));
}

// A marked-up line must show exactly the typed text, except for censored words.
FUZZ_TARGET(ChatMarkup) {
    const std::u16string templateLabels[] = {u"Skills: ", u"Equipment: "};
    std::vector<ChatTemplate> templates;
    std::u16string typedText(data, data + bytes);
    std::erase_if(typedText, [](char16_t c) { return c < ' '; });
    for (const ChatChannel channel : {CHAT_ALL, CHAT_GUILD, CHAT_TEAM}) {
        const std::u16string line =
            ChatMarkUpLine(u"<a=1>A</a>: <quote>" + typedText, {channel, 1, templateLabels, &templates});
        CtlMarkup markup;
        markup.Read(line, {}, {});
        std::u16string visibleText;
        for (const CtlMarkup::Node & node : markup.Nodes()) {
            ASSERT_TRUE(node.type == CtlMarkup::Node::TEXT || node.type == CtlMarkup::Node::FORMAT);
            visibleText += node.text;
        }
        for (const CtlMarkupFormat & format : markup.Formats())
            ASSERT_TRUE(!format.isLink || format.linkId <= 1 + templates.size());
        ASSERT_EQ(visibleText.find(u"moss"), std::u16string::npos);
        std::u16string expectedText = typedText;
        ChatFilterApply(expectedText.data(), 1);
        if (channel == CHAT_ALL) {
            ASSERT_EQ(visibleText, u"A: " + expectedText);
        }
    }
}

// --- window

class ChatTest : public testing::Test {
protected:
    enum Child {
        STATE,
        MESSAGE,
        NAME,
        FILTERS,
        LOG,
        TABS
    };
    ChatTest() {
        s_sentLines.clear();
        ChatLogOpen();
        ChatLogSetReady(true);
        m_background = FrameCreate(FRAME_ROOT, 0, 2, [](const FrameMsg & msg) {  // instead of the world
            if (msg.Is<FrameMsgDraw>())
                FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, 0xFF6E8290,
                                     FRAME_LAYER_BACKGROUND);
            FrameCallBaseProc(msg);
        });
        FrameSetRect(m_background, {0, 0}, {1024, 768});
        Open();
    }
    ~ChatTest() override { FrameDestroy(m_chat), FrameDestroy(m_background); }

    void Open() {
        m_chat = FrameCreate(FRAME_ROOT, 0, 1, GmChatProc);
        FrameSetRect(m_chat, {20, 20}, {380, 250});
        m_harness.WaitUntilStill();
    }
    FrameId GetChild(Child child) const { return FrameGetChild(m_chat, child); }
    FrameId GetWarning() const {
        constexpr u32 CHILD_WARNING = 20;
        return FrameGetChild(GetChild(MESSAGE), CHILD_WARNING);
    }
    std::u16string GetText(Child child) const {
        char16_t text[200];
        CtlEditGetText(GetChild(child), text, 200);
        return text;
    }
    void Write(const char16_t * text) {
        GmChatOpenForOneLine(m_chat);
        GmChatFocus(m_chat);
        m_harness.Type(text);
    }
    void PressTabKey(ChatTab tab) {  // on an American keyboard
        const ChatTabInfo & info = ChatTabGetInfo(tab);
        const char16_t prefix[] = {info.prefix, 0};
        PressShiftWith(static_cast<OsKey>(info.key), prefix);
    }
    void PressShiftWith(OsKey key, const char16_t * typedCharacter) {
        m_harness.KeyDown(OS_KEY_SHIFT);
        m_harness.KeyDown(key);
        m_harness.Type(typedCharacter);
        m_harness.KeyUp(key);
        m_harness.KeyUp(OS_KEY_SHIFT);
    }
    bool IsClosed() const { return GmChatIsClosed(m_chat); }
    void ReceiveLine(ChatChannel channel, const char16_t * name, const char16_t * text) {
        FrameBroadcast(ChatNamedLine{channel, text, name, nullptr});
    }
    void ReceiveSamples() {
        ReceiveLine(CHAT_ALL, u"Ilse Marwen", u"Does anybody know the way to the <b>old</b> quay?");
        ReceiveLine(CHAT_GUILD, u"Tarn Ovelle", u"We meet at the gate in ten minutes.");
        ReceiveLine(CHAT_TEAM, u"Bram",
                    u"Take [Wind and ember;OQx], it helps against the beasts of the woods");
        ReceiveLine(CHAT_TRADE, u"Oda Finch", u"Selling dyes, all colours, 40 gold each");
        ReceiveLine(CHAT_ALLIANCE, u"Selma", u"Good evening!");
        ReceiveLine(CHAT_WHISPER, u"Maren Tal", u"Are you there?");
        FrameBroadcast(
            ChatNotice{CHAT_NOTICE, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Maren Tal has come."}})});
        FrameBroadcast(
            ChatNotice{CHAT_STAFF, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"The town rests at midnight."}})});
        m_harness.WaitUntilStill();
    }

    GameHarness m_harness{{}};
    FrameId m_background, m_chat;
};

TEST_F(ChatTest, Renders) {
    ReceiveSamples();
    m_harness.TakeScreenshot("chat-closed");
    GmChatOpen(m_chat);
    GmChatFocus(m_chat);
    m_harness.Type(u"Good evening");
    m_harness.WaitUntilStill();
    m_harness.TakeScreenshot("chat-open");
    constexpr u32 CHILD_FILTERS = 3;
    for (const FrameId filter : FrameGetChildren(FrameGetChild(m_chat, CHILD_FILTERS)))
        EXPECT_GE(FrameGetGeometry(filter).size.x, FrameCalcSize(filter).x) << "its name is cut off";
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, true);
    GmChatWhisper(m_chat, u"Maren Tal [Owl]");
    m_harness.WaitUntilStill();
    m_harness.TakeScreenshot("chat-whisper");
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, false);
}

TEST_F(ChatTest, LinesAreSentToTheirChannel) {
    const struct {
        const char16_t *typedLine, *sentLine;
    } CASES[] = {{u"hello", u"!hello"},
                 {u"/dance", u"/dance"},
                 {u"#over here", u"#over here"},
                 {u"@hello", u"@hello"},
                 {u"hello again", u"!hello again"}};
    PrefSetFlag(PREF_FLAG_HIDE_CHAT_TEAM, true);
    for (const auto & testCase : CASES) {  // a prefix selects the channel of one line
        Write(testCase.typedLine);
        m_harness.PressKey(OS_KEY_ENTER);
        ASSERT_FALSE(s_sentLines.empty());
        EXPECT_EQ(s_sentLines.back(), testCase.sentLine);
        EXPECT_TRUE(IsClosed()) << "it was only open for one line";
    }
    EXPECT_TRUE(PrefGetFlag(PREF_FLAG_HIDE_CHAT_TEAM)) << "sending must not change the player's filters";
    GmChatWhisper(m_chat, u"Maren Tal [Owl]");
    m_harness.Type(u"are you there?");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"\"Maren Tal,are you there?");

    const usize sentCount = s_sentLines.size();
    for (const char16_t * unsentLine : {u"", u"   ", u"/help", u"/HILFE"}) {
        Write(unsentLine);
        m_harness.PressKey(OS_KEY_ENTER);
    }
    EXPECT_EQ(s_sentLines.size(), sentCount);
    Write(u"not yet");
    m_harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_EQ(GetText(MESSAGE), u"");
    Write(u"");
    m_harness.PressKey(OS_KEY_UP);
    EXPECT_EQ(GetText(MESSAGE), u"/HILFE") << "the last entry of the history";
}

TEST_F(ChatTest, TabKeysAndNamesSelectRecipient) {
    PressTabKey(CHAT_TAB_TRADE);
    EXPECT_EQ(GetText(MESSAGE), u"") << "the key selects the channel and types nothing";
    m_harness.Type(u"dyes!");
    m_harness.PressKey(OS_KEY_ENTER);
    ASSERT_FALSE(s_sentLines.empty());
    EXPECT_EQ(s_sentLines.back(), u"$dyes!");

    GmChatOpen(m_chat);
    GmChatFocus(m_chat);
    PressTabKey(CHAT_TAB_WHISPER);
    m_harness.Type(u"Ilsa Wend");  // the field for the recipient is empty
    m_harness.PressKey(OS_KEY_TAB);
    m_harness.Type(u"well?");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"\"Ilsa Wend,well?");
    PressTabKey(CHAT_TAB_WHISPER);
    m_harness.Type(u"and you?");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"\"Ilsa Wend,and you?");

    GmChatOpen(m_chat);
    GmChatFocus(m_chat);
    PressTabKey(CHAT_TAB_ALL);
    ChatEditAddWhisper(u"Josk Tarrow", CHAT_WHISPER_RECEIVED);
    m_harness.WaitUntilStill();
    m_harness.ClickText("Whisper");
    EXPECT_EQ(GetText(NAME), u"Ilsa Wend") << "an incoming whisper must not change the recipient";

    ReceiveLine(CHAT_ALL, u"Maren Tal", u"Are you there?");
    m_harness.WaitUntilStill();
    const Coord2f logPosition = FrameMapPoint(GetChild(LOG), {0, 0}, FRAME_ROOT);
    m_harness.Click({logPosition.x + 35, logPosition.y + 9});
    EXPECT_EQ(GetText(NAME), u"Ilsa Wend") << "a click right after the log has moved must be ignored";
    m_harness.Advance(500);
    m_harness.Click({logPosition.x + 35, logPosition.y + 9});
    EXPECT_EQ(GetText(NAME), u"Maren Tal");
    EXPECT_TRUE(FrameHasFocus(GetChild(MESSAGE)));
    FrameSetFocus(FRAME_NONE);
    constexpr OsKey COMMAND_KEY = static_cast<OsKey>('9');
    u32 keys[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, keys);
    keys[COMMAND_KEY] = CONST_KEY_COMMAND_LINE;
    FrameSetKeyRemap(OS_KEYS, keys);
    m_harness.PressKey(COMMAND_KEY);
    EXPECT_EQ(GetText(MESSAGE), u"/");

    constexpr u32 CHILD_NAMES = 10;
    ChatEditAddWhisper(u"Maren Tal", CHAT_WHISPER_SENT);
    FrameSetFocus(FRAME_NONE);
    CtlEditSetText(GetChild(NAME), u"");
    FrameSetFocus(GetChild(NAME));
    m_harness.WaitUntilStill();
    const FrameId nameList = FrameGetChild(GetChild(NAME), CHILD_NAMES);
    ASSERT_TRUE(nameList);
    const Coord2f size = FrameGetGeometry(nameList).size;
    m_harness.Click(FrameMapPoint(nameList, {size.x / 2, size.y / 2}, FRAME_ROOT));
    EXPECT_TRUE(FrameHasFocus(GetChild(MESSAGE))) << "after choosing a name, the player can type the message";
}

TEST_F(ChatTest, OnlyTabKeysInEmptyLineSelectTab) {
    const auto isWhispering = [&] { return FrameIsShown(GetChild(NAME)); };
    GmChatWhisper(m_chat, u"Maren Tal");
    m_harness.Type(u"40 gold");
    m_harness.PressKey(OS_KEY_HOME);
    PressTabKey(CHAT_TAB_TRADE);
    EXPECT_EQ(GetText(MESSAGE), u"$40 gold");
    EXPECT_TRUE(isWhispering());
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"$40 gold");

    FrameBroadcast(ChatInsert{u"#over here"});
    EXPECT_TRUE(isWhispering());
    EXPECT_TRUE(FrameHasFocus(GetChild(MESSAGE)));
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"#over here");

    // On other keyboard layouts, the typed character counts, not the key.
    constexpr OsKey KEY_2 = static_cast<OsKey>('2');
    PressTabKey(CHAT_TAB_ALL);
    EXPECT_FALSE(isWhispering());
    PressShiftWith(KEY_2, u"\"");
    EXPECT_TRUE(isWhispering());
    PressShiftWith(KEY_2, u"2");
    EXPECT_TRUE(isWhispering());
    EXPECT_EQ(GetText(MESSAGE), u"2") << "with Shift, this key types the digit on some keyboards";
    FrameSetFocus(FRAME_NONE);
    PressShiftWith(KEY_2, u"2");
    EXPECT_FALSE(isWhispering());
    m_harness.Type(u"at the gate");

    // After the player has lost the guild, a guild line must not go to the public channel.
    const usize sentCount = s_sentLines.size();
    FrameBroadcast(GuildCleared{});
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.size(), sentCount);
    EXPECT_EQ(GetText(MESSAGE), u"at the gate");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"!at the gate");
    Write(u"@at the gate");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"@at the gate") << "nor with the prefix of the guild channel";

    FrameDestroy(m_chat);  // a new map
    m_harness.Advance(50);
    Open();
    Write(u"all here?");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_sentLines.back(), u"!all here?") << "the channel of the last line is kept";
}

TEST_F(ChatTest, InvalidTextIsNotSent) {
    Write(u"a\xFFFF");
    m_harness.WaitUntilStill();
    CtlEditSetText(GetChild(MESSAGE), u"");
    FrameBroadcast(ChatInsert{u"odd \xD800 half"});
    m_harness.WaitUntilStill();
    EXPECT_NE(GetWarning(), FRAME_NONE);
    m_harness.TakeScreenshot("chat-refused");
    m_harness.PressKey(OS_KEY_ENTER);
    EXPECT_TRUE(s_sentLines.empty());
    m_harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_EQ(GetWarning(), FRAME_NONE);
    FrameBroadcast(ChatInsert{std::u16string(121, u'x').c_str()});
    EXPECT_EQ(GetText(MESSAGE), u"") << "the text is too long";
    FrameBroadcast(ChatInsert{u"odd \xD800 half"});
    EXPECT_NE(GetWarning(), FRAME_NONE);
    GmChatClose(m_chat);
    EXPECT_EQ(GetWarning(), FRAME_NONE) << "the warning disappears with its line";
    GmChatWhisper(m_chat, u"Maren Tal");
    FrameBroadcast(ChatInsert{std::u16string(115, u'x').c_str()});
    EXPECT_EQ(GetText(MESSAGE), u"") << "the name of the recipient counts, too";
}

TEST_F(ChatTest, WarningIsDiagonallyOutsideOfMessage) {
    for (const bool isInUpperRight : {false, true}) {  // it must not leave the screen
        GmChatClose(m_chat);
        FrameSetRect(m_chat, isInUpperRight ? Coord2f{624, 498} : Coord2f{20, 20}, {380, 250});
        FrameBroadcast(ChatInsert{u"odd \xD800 half"});
        m_harness.WaitUntilStill();
        const Rect2f message = FrameFind(GetChild(MESSAGE))->outer, warning = FrameFind(GetWarning())->outer;
        EXPECT_EQ(isInUpperRight ? warning.x1 : warning.x0, isInUpperRight ? message.x0 : message.x1);
        EXPECT_EQ(isInUpperRight ? warning.y1 : warning.y0, isInUpperRight ? message.y0 : message.y1);
    }
}

TEST_F(ChatTest, UnsentTextIsKeptOnNextMap) {
    GmChatOpen(m_chat);
    GmChatFocus(m_chat);
    m_harness.Type(u"wait for");
    FrameDestroy(m_chat);
    m_harness.Advance(50);
    Open();
    EXPECT_FALSE(IsClosed());
    EXPECT_EQ(GetText(MESSAGE), u"wait for");
    EXPECT_TRUE(FrameHasFocus(GetChild(MESSAGE)));
    FrameBroadcast(GuildCleared{});
    m_harness.PressKey(OS_KEY_ESCAPE);
    m_harness.Advance(50);
    EXPECT_FALSE(IsClosed());
}

TEST_F(ChatTest, LinesFadeUnlessChatIsOpen) {
    const auto runSeconds = [&](u32 seconds) {
        for (u32 step = 0; step < 10 * seconds; ++step) m_harness.Step(100);
    };
    const auto logWhisper = [](const char16_t * text) {
        ChatLogAppend(CHAT_WHISPER, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}));
    };
    logWhisper(u"Are you coming?");
    ReceiveLine(CHAT_ALL, u"Maren Tal", u"Are you there?");
    m_harness.WaitUntilStill();
    const FrameId line = m_harness.Find("Maren Tal: Are you there?");
    ASSERT_TRUE(line);
    runSeconds(19);
    EXPECT_LT(FrameGetOpacity(line), 1) << "it has begun to fade";
    GmChatOpen(m_chat);
    runSeconds(5);
    EXPECT_EQ(FrameGetOpacity(line), 1);

    GmChatClose(m_chat);
    ReceiveLine(CHAT_WHISPER, u"Maren Tal", u"Where are you?");
    runSeconds(19);
    EXPECT_TRUE(m_harness.Find("Where are you?"));
    runSeconds(3);
    EXPECT_FALSE(m_harness.Find("Where are you?"));
    PrefSetFlag(PREF_FLAG_HIDE_CHAT_TEAM, !PrefGetFlag(PREF_FLAG_HIDE_CHAT_TEAM));
    EXPECT_TRUE(m_harness.Find("Where are you?")) << "a changed filter shows all lines again";

    // Lines received during or shortly before the loading screen are shown on arrival; older ones are not.
    logWhisper(u"Wait, I sell first");
    runSeconds(1);
    FrameDestroy(m_chat);
    ChatLogSetReady(false);
    logWhisper(u"I wait at the well");
    ChatLogSetReady(true);
    Open();
    EXPECT_TRUE(m_harness.Find("I wait at the well"));
    EXPECT_TRUE(m_harness.Find("Wait, I sell first"));
    EXPECT_FALSE(m_harness.Find("Are you coming?"));

    logWhisper(u"Good night!");
    FrameDestroy(m_chat);
    ChatLogSetReady(false);
    ChatLogOpen();  // another login
    ChatLogSetReady(true);
    Open();
    EXPECT_FALSE(m_harness.Find("Good night!"));
}

TEST_F(ChatTest, LatestLineStaysVisibleWhenWindowShrinks) {
    GmChatOpen(m_chat);
    for (u32 i = 0; i < 40; ++i) ReceiveLine(CHAT_ALL, u"Bram", u"Is the ferry late again?");
    m_harness.WaitUntilStill();
    FrameSetHeight(m_chat, 150);
    m_harness.WaitUntilStill();
    ReceiveLine(CHAT_ALL, u"Maren Tal", u"Here it comes");
    m_harness.WaitUntilStill();
    const FrameId line = m_harness.Find("Maren Tal: Here it comes");
    ASSERT_TRUE(line);
    EXPECT_GE(FrameMapPoint(line, {0, 0}, GetChild(LOG)).y, -1);
}

TEST_F(ChatTest, UpperEdgeOfLogCutsNoRowOfText) {
    constexpr u32 CHILD_VIEW = 0, SCREEN_WIDTH = 1024, SCREEN_HEIGHT = 768, SHORTEST_ROW = 60;
    GmChatOpen(m_chat);
    for (u32 i = 0; i < 2; ++i) {
        ReceiveSamples();
        ReceiveLine(
            CHAT_ALL, u"Oda Finch",
            u"The lamps along the quay burn all night, but nobody has seen the keeper since the last "
            u"storm. If you meet him on the road, tell him that his dog is well, and waits at the mill.");
    }
    const FrameId view = FrameGetChild(GetChild(LOG), CHILD_VIEW);
    for (f32 height = 120; height < 200; height += 5) {
        FrameSetHeight(m_chat, height);
        m_harness.WaitUntilStill();
        const Rect2f line = FrameFind(CtlFrameListGetItem(view, CTLFRAMELIST_FIRST).frame)->outer;
        const usize upperEdge = static_cast<usize>(SCREEN_HEIGHT - FrameFind(view)->outer.y1);
        const std::vector<u32> screenshot = m_harness.TakeScreenshot("chat-upper-edge");
        const u32 * pixels = &screenshot[upperEdge * SCREEN_WIDTH + static_cast<usize>(line.x0)];
        EXPECT_EQ(std::count(pixels, pixels + SHORTEST_ROW, pixels[0]), SHORTEST_ROW)
            << "letters touch the upper edge at height " << height;
    }
}

TEST_F(ChatTest, LogKeepsLast512Lines) {
    constexpr u32 FIRST_NUMBER = 1000;  // all numbers have four digits, so none is the beginning of another
    GmChatOpen(m_chat);
    for (u32 index = 0; index < CHAT_LOG_SIZE + 40; ++index) {
        const std::string line = "Word " + std::to_string(FIRST_NUMBER + index);
        ReceiveLine(CHAT_ALL, u"Bram", std::u16string(line.begin(), line.end()).c_str());
        if (index % 64 == 0) m_harness.Step();
    }
    GmChatClose(m_chat);
    for (u32 second = 0; second < 30; ++second) m_harness.Step(1000);
    PrefSetFlag(PREF_FLAG_HIDE_CHAT_TEAM, true);
    PrefSetFlag(PREF_FLAG_HIDE_CHAT_TEAM, false);
    GmChatOpen(m_chat);
    m_harness.WaitUntilStill();
    EXPECT_TRUE(m_harness.Find("Bram: Word " + std::to_string(FIRST_NUMBER + CHAT_LOG_SIZE + 39)));
    EXPECT_TRUE(m_harness.Find("Bram: Word " + std::to_string(FIRST_NUMBER + 40)));
    EXPECT_FALSE(m_harness.Find("Bram: Word " + std::to_string(FIRST_NUMBER + 39)));
}
