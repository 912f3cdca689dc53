// NPC dialogues, notices, votes, and the friends list.
#include "base/rtl/str.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/friend/friend.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/friend.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/social/charaction.h"
#include "qv/ui/game/social/friendrename.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"
#include "testlib/uiharness.h"

static void SendCommand(Player & player, const char16_t * command) {
    ASSERT_TRUE(CommSendChat(command, 0));
    player.Wait(300);
}

TEST(Social, DialogNoticesVoteAndCreditsWork) {
    Player player;
    const FrameId view = EnterTown(player);

    // The character walks to an NPC before they talk.
    const u32 storyteller = [&] {
        TArray<u32> agents;
        AvEnumAgents(AV_TYPE_CHAR, &agents);
        for (const u32 agent : agents)
            if (TextIsSame(CharCliAgentGetName(agent), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Bram Oddly"}})))
                return agent;
        return 0u;
    }();
    ASSERT_TRUE(storyteller);
    ASSERT_TRUE(CharCliTalkTo(storyteller, false));
    player.Wait(8000);
    player.Click("Farewell.");  // the first dialog offers a quest
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TALK); });
    ASSERT_TRUE(CharCliTalkTo(storyteller, false));
    player.WaitUntil([&] { return player.CanSee("Have you heard how the marsh got its lights?"); });
    player.Wait(500);
    player.TakeScreenshot("talk");
    constexpr i32 CLOSE_STEPS = 5;
    TurnWheel(player, CLOSE_STEPS);
    player.Wait(1000);
    player.TakeScreenshot("talk_close");
    const FrameGeometry dialogue = FrameGetGeometry(GmViewGetWindow(view, GM_WINDOW_TALK));
    bool isSpeakerCovered = false;
    for (f32 x = 0; x <= 1; x += 0.1f)
        for (f32 y = 0; y <= 1; y += 0.1f) {
            const Coord2f point = {dialogue.position.x + x * dialogue.size.x,
                                   dialogue.position.y + y * dialogue.size.y};
            isSpeakerCovered |=
                AvPick(AV_TYPE_CHAR, {2 * point.x / dialogue.parentSize.x - 1,
                                      2 * point.y / dialogue.parentSize.y - 1}) == storyteller;
        }
    EXPECT_FALSE(isSpeakerCovered);
    TurnWheel(player, -CLOSE_STEPS);
    player.Click("Tell me.");
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TALK); });
    player.WaitUntil([&] { return player.CanSee("hung her lamps on the reeds"); });
    player.Wait(1200);
    player.TakeScreenshot("speech");
    player.Wait(8000);
    player.WaitUntil([&] { return player.CanSee("They are still waiting for her"); });
    const FrameId speech = FindFrame(SpeechProc);
    const FrameGeometry speechGeometry = FrameGetGeometry(speech);
    const Coord2f lowerRight = {speechGeometry.position.x + speechGeometry.size.x,
                                speechGeometry.position.y + speechGeometry.size.y},
                  closeBoxCorner = FrameMapPoint(FrameGetParent(speech), lowerRight, FRAME_ROOT);
    constexpr f32 CLOSE_BOX_OFFSET = 12, SCREEN_HEIGHT = 768;
    HoldMouseButton(player,
                    {static_cast<i32>(closeBoxCorner.x - CLOSE_BOX_OFFSET),
                     static_cast<i32>(SCREEN_HEIGHT - closeBoxCorner.y + CLOSE_BOX_OFFSET)},
                    FRAME_BUTTON_LEFT, 50);
    EXPECT_FALSE(FrameIsValid(speech)) << "the close box must close it";

    SendCommand(player, u"/news");
    player.WaitUntil([&] { return player.CanSee("Lanterns are half price"); });
    player.Wait(1200);
    player.TakeScreenshot("notices");
    SendCommand(player, u"/notice");

    // The reason of a vote is saved as the default of the next one.
    SendCommand(player, u"/vote Wren Hallow");
    player.Click("Offensive name");
    player.Wait(100);
    player.TakeScreenshot("vote");
    player.Click("Vote/Vote");
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_VOTE); });
    EXPECT_EQ(PrefGetValue(PREF_VALUE_VOTE), 4u);

    FrameBroadcast(CreditsOpen{});
    GmCreditsShow(FrameGetChild(view, GM_CHILD_CREDITS_WINDOW), 3);
    player.Wait(100);
    EXPECT_TRUE(player.CanSee("Hanne Colby"));
    player.TakeScreenshot("credits");

    // The animation monitor is for developers. It must ignore destroyed agents that it does not show.
    FrameBroadcast(AnimMonitorAdd{storyteller, CharCliAgentGetName(storyteller), u"Greet", u"Wave"});
    FrameBroadcast(AgentViewDestroyed{storyteller + 1000});
    EXPECT_TRUE(player.CanSee("Wave"));
    FrameBroadcast(AnimMonitorRemove{storyteller});
    EXPECT_FALSE(player.CanSee("Wave"));
}

static FriendStatus GetStatus(const char16_t * name) {
    const FriendRecord * record = FriendFindByName(name);
    return record ? record->status : FRIEND_STATUSES;
}

static u32 s_chosenAction = CHAR_ACTIONS;
static void ActionParentProc(const FrameMsg & msg) {
    if (msg.id != FrameMsgChildNotify::ID) return;
    if (const auto * chosen = msg.Data<FrameMsgChildNotify>().notify.As<CharActionChosen>())
        s_chosenAction = chosen->action;
}

TEST(CharAction, MenuStaysOpenAfterDragButNotAfterClick) {
    UiHarness harness;
    const CharActionParam param = {.actions = 1 << CHAR_ACTION_WHISPER | 1 << CHAR_ACTION_IGNORE,
                                   .name = u"Wren Hallow"};
    const FrameId parent = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, ActionParentProc);
    const FrameId button = FrameCreate(parent, 0, 1, CharActionProc, &param);
    FrameSetRect(button, {100, 400}, {18, 18});
    harness.WaitUntilStill();
    const auto getMenu = [=] { return FrameGetChild(button, 0); };
    const auto getEntryPoint = [=](CharAction action) {
        return FrameMapPoint(CtlFrameListGetItemFrameId(getMenu(), action), {2, 2}, FRAME_ROOT);
    };
    harness.MoveMouse({109, 409});
    harness.PressMouse();
    harness.MoveMouse(getEntryPoint(CHAR_ACTION_IGNORE));
    harness.ReleaseMouse();
    EXPECT_EQ(s_chosenAction, u32{CHAR_ACTION_IGNORE});
    ASSERT_TRUE(getMenu());
    harness.Click(getEntryPoint(CHAR_ACTION_WHISPER));
    EXPECT_EQ(s_chosenAction, u32{CHAR_ACTION_WHISPER});
    EXPECT_FALSE(getMenu());
    harness.Click({109, 409});
    EXPECT_TRUE(getMenu());
    harness.Click({109, 409});
    EXPECT_FALSE(getMenu()) << "the arrow closes its menu";
}

TEST(Friends, CanBeAddedMovedRenamedAndRemoved) {
    Player player;
    const FrameId view = EnterTown(player);
    player.WaitUntil([] { return FriendFindByName(u"Emmet Sool") != nullptr; });
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.WaitUntil([&] { return player.CanSee("Wren Hallow") && player.CanSee("Loud Larkin"); });
    player.Wait(200);
    player.TakeScreenshot("friends");

    // The menu of a friend.
    const FrameId friendRow = FrameGetParent(player.WaitForFrame("Wren Hallow [Hollow Quay]"));
    player.Click(FrameGetChild(friendRow, 0));
    player.WaitForFrame("Ignore Wren Hallow");
    player.TakeScreenshot("friends_menu");
    FriendMsg newFriend = {.category = FRIEND_FRIEND, .status = FRIEND_ONLINE, .account = {{1}}};
    StrCopy(newFriend.name, u"Ada Brook", ArrayLength(newFriend.name));
    TopicHarness::Receive(newFriend, MSG_PROTOCOL_LOGIN);
    player.WaitUntil([&] { return player.CanSee("Ada Brook"); });
    player.Wait(100);
    EXPECT_FALSE(player.Find("Ignore Wren Hallow")) << "rows move, so a click would choose another entry";
    TopicHarness::Receive(FriendRemovedMsg{.account = newFriend.account}, MSG_PROTOCOL_LOGIN);
    player.Wait(100);
    player.Click(FrameGetChild(friendRow, 0));
    player.Click("Ignore Wren Hallow");
    player.WaitUntil([] { return FriendFindByName(u"Wren Hallow")->category == FRIEND_IGNORED; });
    FriendMove(FriendFindByName(u"Wren Hallow")->friendId, FRIEND_FRIEND);
    player.WaitUntil([] { return FriendFindByName(u"Wren Hallow")->category == FRIEND_FRIEND; });

    SendCommand(player, u"/friend 0");
    EXPECT_EQ(GetStatus(u"Wren Hallow"), FRIEND_OFFLINE);
    SendCommand(player, u"/friend 1");
    EXPECT_EQ(GetStatus(u"Wren Hallow"), FRIEND_ONLINE);

    // After a reconnect, the server sends changes that were missed meanwhile.
    FriendMsg outdatedFriend = {.category = FRIEND_FRIEND,
                                .account = FriendFindByName(u"Wren Hallow")->account};
    StrCopy(outdatedFriend.name, u"Wren Hallow", ArrayLength(outdatedFriend.name));
    TopicHarness::Receive(outdatedFriend, MSG_PROTOCOL_LOGIN);
    EXPECT_EQ(GetStatus(u"Wren Hallow"), FRIEND_OFFLINE);
    player.Servers().Run([&] {
        for (PeerClient & client : player.Servers().Listener().Clients())
            if (client.wire.IsEncrypted() && client.wire.Protocol() == MSG_PROTOCOL_LOGIN) client.Reset();
    });
    player.Wait(1000);
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, !PrefGetFlag(PREF_FLAG_CHAT_TIMES));
    player.WaitUntil([] { return GetStatus(u"Wren Hallow") == FRIEND_ONLINE; });

    const FrameId window = GmViewGetWindow(view, GM_WINDOW_FRIENDS);
    // Adding friends by name: an unknown name, a new friend, an ignored player.
    const FrameId friendGroup = CtlFrameListGetItemFrameId(FrameGetChild(FrameGetChild(window, 0), 0), 0),
                  nameField = CtlFrameListGetItemFrameId(GmGroupGetList(friendGroup), 0);
    const auto addFriend = [&](const std::string & name) {
        CtlEditSetText(nameField, u"");
        player.Click(nameField);
        player.Type(name);
        player.PressKey(OS_KEY_ENTER);
        player.Wait(300);
    };
    addFriend("nobody at all");
    char16_t remainingName[32] = {};
    CtlEditGetText(nameField, remainingName, ArrayLength(remainingName));
    EXPECT_TRUE(remainingName[0]) << "a name that failed stays, so that the player can correct it";
    addFriend("ilsa wend");
    EXPECT_EQ(FriendCountInCategory(FRIEND_FRIEND), 5u);
    EXPECT_EQ(GetStatus(u"Ilsa Wend"), FRIEND_OFFLINE);
    addFriend("loud larkin");
    EXPECT_EQ(FriendCountInCategory(FRIEND_IGNORED), 0u);

    for (const auto & [typedName, isValidName] :
         {std::pair{"  ", false}, {"<3 Ilsa", false}, {"Ilsa", true}}) {
        const FrameId dialog = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, 99,
                                           FriendRenameProc, FriendFindByName(u"Ilsa Wend"));
        player.Type(typedName);
        EXPECT_EQ(FrameIsEnabled(FrameGetChild(dialog, 0)), isValidName) << typedName;
        FrameDestroy(dialog);
    }

    // A refused name changes nothing.
    const u32 ilsaId = FriendFindByName(u"Ilsa Wend")->friendId;
    player.Servers().Run([&] {
        player.Servers().Fail({.messageId = FriendRenameRequest::ID, .kind = PeerFault::REFUSE, .value = 37});
    });
    constexpr u32 CHILD_OK = 0, CHILD_CANCEL = 1;
    const FrameId dialog = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, 99,
                                       FriendRenameProc, FriendFindByName(u"Ilsa Wend"));
    player.Type("Ilsa");
    CtlBtnClick(FrameGetChild(dialog, CHILD_OK));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(dialog, CHILD_CANCEL))) << "until the server has answered";
    player.WaitUntil([=] { return FrameIsEnabled(FrameGetChild(dialog, CHILD_CANCEL)); });
    EXPECT_TRUE(FriendFindByName(u"Ilsa Wend"));
    FrameDestroy(dialog);
    FriendRename(ilsaId, u"Ilsa");
    player.WaitUntil([] { return FriendFindByName(u"Ilsa") != nullptr; });
    FriendRemove(ilsaId);
    player.WaitUntil([=] { return !FriendGet(ilsaId); });

    // Recent players are stored by the client only.
    FriendAddRecent(u"Perrin Loam", nullptr, FRIEND_MET);
    player.Wait(100);
    EXPECT_TRUE(player.CanSee("Recently met"));
    FriendMove(FriendFindByName(u"Perrin Loam")->friendId, FRIEND_FRIEND);
    player.WaitUntil([] { return FriendFindByName(u"Perrin Loam")->category == FRIEND_FRIEND; });
    EXPECT_FALSE(player.CanSee("Recently met"));
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_FRIENDS));
}
