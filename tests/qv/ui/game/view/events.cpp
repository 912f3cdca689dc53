// The game view under events with arbitrary data in random order: it must neither fail nor leak handles.
#include "base/rtl/handle.h"
#include "base/rtl/str.h"
#include "engine/text/text.h"
#include "qv/account/acctcli.h"
#include "qv/account/acctcliunlock.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chclimove.h"
#include "qv/char/chclivendor.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/composite/cps.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/item/itclibook.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclistorage.h"
#include "qv/item/itclitool.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclifeat.h"
#include "qv/mission/msclistatus.h"
#include "qv/mission/msclitourn.h"
#include "qv/party/pycli.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uidnstat.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"
#include <cmath>

// Returns a valid createParam for the window.
static FrameParam MakeParam(GmWindow window) {
    const u32 ownAgent = CharCliAgentGetControlled(), otherAgent = AvTargetNearest(AV_TYPE_CHAR);
    static u32 s_item, s_boss, s_skill = 1;
    s_item = ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1).front();
    s_boss = otherAgent;
    const auto storeParam = []<class Param>(const Param & param) -> FrameParam {
        static Param s_param;
        s_param = param;
        return &s_param;
    };
    static constexpr u32 MAPS[] = {WILDS};
    static constexpr MissionOpponent FOES[] = {{11, TextId{26930}, TextId{26932}}};
    if (window >= GM_WINDOW_PET && window <= GM_WINDOW_HERO_PET7) return storeParam(ownAgent);
    switch (window) {
    case GM_WINDOW_ANNOUNCEMENT: return TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"The ferry goes at noon."}});
    case GM_WINDOW_DYE: return storeParam(DyeOpen{0, s_item});
    case GM_WINDOW_STORAGE: return storeParam(StorageOpened{otherAgent, true, true});
    case GM_WINDOW_UPGRADE: return storeParam(GmUpgrade{s_item, s_item, s_item, 0});
    case GM_WINDOW_TALK:
        return storeParam(DialogOpened{otherAgent, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Mind the step."}})});
    case GM_WINDOW_SALVAGE: return storeParam(GmSalvage{s_item, {s_item}, s_item, s_item});
    case GM_WINDOW_MISSIONS: return storeParam(MissionChoice{1, MAPS, 1, FOES});
    case GM_WINDOW_SKILL_CAPTURE: return storeParam(SkillCaptureOffered{1, &s_boss, 1, &s_skill});
    case GM_WINDOW_SKILL_PLACE: return storeParam(SkillPlacementOffered{s_skill, otherAgent, false});
    case GM_WINDOW_TOME: return storeParam(TomeOffered{s_item, 1, false});
    case GM_WINDOW_TEMPLATE_CODE_EQUIPMENT: return storeParam(TemplateCode{ownAgent, 1, u"PkpxF", nullptr});
    case GM_WINDOW_TEMPLATE_CODE_SKILLS: return storeParam(TemplateCode{ownAgent, 0, u"OQAA", nullptr});
    case GM_WINDOW_TEMPLATE_LOAD_EQUIPMENT: return storeParam(TemplateLoad{1, ownAgent});
    case GM_WINDOW_TEMPLATE_LOAD_SKILLS: return storeParam(TemplateLoad{0, ownAgent});
    case GM_WINDOW_TEMPLATE_MANAGE: return storeParam(TemplateManage{0});
    case GM_WINDOW_TEMPLATE_SAVE_EQUIPMENT: return storeParam(TemplateSave{1, ownAgent, nullptr});
    case GM_WINDOW_TEMPLATE_SAVE_SKILLS: return storeParam(TemplateSave{0, ownAgent, nullptr});
    case GM_WINDOW_TRADE: return storeParam(TradeRequested{1, MissionCliGetPlayerId()});
    case GM_WINDOW_VOTE: return storeParam(VoteOpened{true, u"Corvin Dace"});
    default: return nullptr;
    }
}

TEST(GameView, OpensEachWindowByItsRow) {
    Player player;
    const FrameId view = EnterTown(player);
    for (u32 i = 0; i < GM_WINDOW_COUNT; ++i) {
        const GmWindow window = static_cast<GmWindow>(i);
        const GmWindowRow & row = GmWindowGetRow(window);
        SCOPED_TRACE(std::string(row.name, row.name + StrLen(row.name)));
        const FrameId frame = GmViewOpenWindow(view, window, MakeParam(window));
        ASSERT_TRUE(frame);
        EXPECT_EQ(GmViewOpenWindow(view, window), frame) << "an open window only comes to the front";
        player.Wait(20);
        const FrameGeometry geometry = FrameGetGeometry(frame);
        EXPECT_GT(geometry.size.x, 20);
        EXPECT_GE(geometry.position.x, 0);
        EXPECT_LE(geometry.position.x + geometry.size.x, 1024);
        if (row.isReopened) EXPECT_TRUE(PrefGetWindowVisible(row.pref));
        if (!(row.styles & FRAME_STYLE_MODAL)) FrameClose(frame);
        GmViewCloseWindow(view, window);
        EXPECT_FALSE(GmViewGetWindow(view, window));
        if (row.isReopened) EXPECT_FALSE(PrefGetWindowVisible(row.pref));
    }
}

TEST(GameView, WindowReportsWrongTypeOfParam) {
    Player player;
    const FrameId view = EnterTown(player);
    const u32 wrongParam = 7;
    for (const GmWindow window : {GM_WINDOW_SALVAGE, GM_WINDOW_DYE, GM_WINDOW_TRADE, GM_WINDOW_STORAGE}) {
        EXPECT_VERIFY(GmViewOpenWindow(view, window, &wrongParam));
        GmViewCloseWindow(view, window);
    }
}

// Events that happen before the player gets control are not repeated.
TEST(GameView, ShowsEffectsFromBeforePlayerGotControl) {
    Player player;
    EnterTown(player);
    const u32 ownAgent = CharCliAgentGetControlled();
    const auto giveControl = [&] {
        CamReset();
        FrameBroadcast(ControlledPlayerChanged{MissionCliGetPlayerId()});
        AvSetFocus(ownAgent);
    };
    const auto getTargetHeight = [&] {  // of the camera, above the character's feet
        player.Wait(1000);
        return AvGetPosition(ownAgent).z - CamGetView().target.z;
    };
    constexpr f32 MIN_CHANGE = 30;
    const f32 defaultHeight = getTargetHeight();
    EXPECT_TRUE(CommSendChat(u"/buff 2504", 0));  // raises the camera for three seconds
    player.WaitUntil([&] { return !CharCliAgentGetBuffs(ownAgent).empty(); });
    giveControl();
    EXPECT_GT(getTargetHeight(), defaultHeight + MIN_CHANGE);

    const auto isWorldMapOpen = [] { return !FrameIsVisible(FrameGetChild(GameView(), GM_CHILD_SKILL_BAR)); };
    player.PressKey('M');
    player.WaitUntil(isWorldMapOpen);
    EXPECT_TRUE(CommSendChat(u"/death", 0));
    player.WaitUntil([&] { return CharCliAgentIsDead(ownAgent); });
    player.PressKey('M');
    player.WaitUntil([&] { return !isWorldMapOpen(); });
    giveControl();
    EXPECT_TRUE(CamGetMode(CAM_MODE_DEAD));
    player.TakeScreenshot("view_found_dead");
    AvSetFocus(0);
    EXPECT_FALSE(CamGetMode(CAM_MODE_DEAD)) << "nobody is followed, so nobody is dead";

    // The server may send the party before it gives the player control.
    const FrameId previousView = GameView(), gameFrame = FrameGetParent(previousView);
    const u32 childCode = FrameGetChildId(previousView), flags = 0;
    FrameDestroy(previousView);
    const FrameId view = FrameCreate(gameFrame, FRAME_STYLE_FILL_PARENT, childCode, GmViewProc, &flags);
    EXPECT_TRUE(FrameGetChild(view, GM_CHILD_PARTY));
}

TEST(GameView, SurvivesRandomEvents) {
    Player player;
    EnterTown(player);
    TestRandom random;
    const f32 floatValues[] = {0, 1, -1, 0.5f, 1e30f, INFINITY, -INFINITY, NAN};
    const auto getFloat = [&] { return floatValues[random.Below(ArrayLength(floatValues))]; };
    const auto getId = [&] {
        return random.OneIn(3)   ? CharCliAgentGetControlled()
               : random.OneIn(2) ? random.Below(900)
                                 : 0xFFFFFFFFu;
    };
    const auto getAgentId = [&] { return getId() & 0xFFFFFF; };
    const auto getText = [] { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"<b>%str1%"}}); };
    ActiveBuff buff = {};
    ServiceOffer offer = {};
    const auto sendRandomEvent = [&] {
        switch (random.Below(44)) {
        case 0: return FrameBroadcast(FloatText{getAgentId(), 0, getText(), 0, 0, 0});
        case 1: return FrameBroadcast(FloatTextClear{getAgentId()});
        case 2: return FrameBroadcast(BubbleShow{getAgentId(), getText(), getId(), false});
        case 3: return FrameBroadcast(BubbleClear{getAgentId()});
        case 4:
            return FrameBroadcast(AgentSpoke{getAgentId(), getText(), getText(), getId(), random.OneIn(2)});
        case 5: return FrameBroadcast(CinematicBegan{});
        case 6: return FrameBroadcast(CinematicEnded{});
        case 7: return FrameBroadcast(PlayerDied{});
        case 8: return FrameBroadcast(PlayerResurrected{});
        case 9: return FrameBroadcast(PostEffect{getId(), getFloat()});
        case 10: return FrameBroadcast(ScreenFlash{getId(), true});
        case 11: return FrameBroadcast(FocusChanged{getId()});
        case 12: return FrameBroadcast(CameraShake{getFloat(), getFloat()});
        case 13: return FrameBroadcast(CameraShakeSmooth{getFloat(), getFloat(), getFloat()});
        case 14: return FrameBroadcast(CameraShakeAtAgent{getFloat(), getFloat(), getId()});
        case 15: return FrameBroadcast(CameraShakeAtPoint{getFloat(), getFloat(), {getFloat(), getFloat()}});
        case 16:
            buff = {random.OneIn(2) ? 2504u : getId(), 0, random.Below(5), 0, 0, 0};
            return FrameBroadcast(BuffAdded{getId(), &buff});
        case 17: return FrameBroadcast(BuffRemoved{random.Below(5)});
        case 18: return FrameBroadcast(HoverPin{getId()});
        case 19: return FrameBroadcast(MoveInputSuspended{});
        case 20: return FrameBroadcast(TitleLabelShow{getText(), getText(), true, getFloat(), getId()});
        case 21: return FrameBroadcast(HintCenter{{getText(), 0, 0}});
        case 22: return FrameBroadcast(HintCorner{{getText(), 0, 0}});
        case 23: return FrameBroadcast(HintShow{random.Below(4), getText(), getId(), getId(), getId()});
        case 24: return FrameBroadcast(HintClear{random.Below(4)});
        case 25: return FrameBroadcast(ChatNotice{CHAT_ERROR, getText()});
        case 26:
            return FrameBroadcast(
                SkillUnlocked{random.Below(SKILLS)});  // message handlers reject invalid skills
        case 27: return FrameBroadcast(TomeOffered{getId(), getId(), true});
        case 28: return FrameBroadcast(DialogOpened{getId(), random.OneIn(2) ? getText() : nullptr});
        case 29: return FrameBroadcast(BookOpened{getId(), 0});
        case 30: return FrameBroadcast(SalvageOffered{getId(), {getId(), getId(), getId()}});
        case 31: return FrameBroadcast(UpgradeEnded{});
        case 32: return FrameBroadcast(UpgradeReady{});
        case 33:
            offer = {random.Below(20), getId(), 0, random.OneIn(2)};
            return FrameBroadcast(ServiceOffered{&offer});
        case 34: return FrameBroadcast(TradeStart{getId()});
        case 35: return FrameBroadcast(TradeRequested{random.Below(2), PlayerId{getId() & 0xFF}});
        case 36:
            return FrameBroadcast(
                AgentSelect{random.OneIn(2) ? SELECT_NO_INTERACTION : SELECT_BY_CLICK, getId()});
        case 37: return FrameBroadcast(HeroCommanderToggle{getId()});
        case 38: return FrameBroadcast(PetCommanderToggle{getId()});
        case 39: return FrameBroadcast(TemplateLoad{random.Below(2), getId()});
        case 40: return FrameBroadcast(ItemMove{getId(), getId(), getId(), random.OneIn(2)});
        case 41: return FrameBroadcast(AccountFeatureChanged{random.Below(132)});
        case 42: return player.PressKey(random.OneIn(4) ? OS_KEY_ESCAPE : 'A' + random.Below(26));
        case 43: return player.Wait(20);
        }
    };
    CpsSetDefaultPlayer(nullptr);  // a server may request the appearance before the character's model exists
    FrameBroadcast(SummaryRequested{NO_MAP, 0});
    FrameSetTitle(FindFrame(DnStatProc), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Post"}}));
    for (u32 i = 0; i < 20; ++i) player.StepFrame();
    const u32 gadget = AvTargetNearest(AV_TYPE_GADGET);  // unlike characters, it has no name for the title
    ASSERT_TRUE(gadget);
    FrameBroadcast(FeatBoardOpened{gadget, 0});
    FrameBroadcast(TournamentOpened{gadget});
    player.Wait(100);
    const auto countHandlesAfterLogout = [&] {  // back to the character selection
        FrameBroadcast(CinematicEnded{});
        FrameBroadcast(LeaveRequested{true});
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
        player.Wait(3000);
        return HandleCount();
    };
    // The first events create everything that is cached, so the number of handles must not grow after them.
    constexpr u32 WARM_UP_EVENTS = 900, EVENTS = 1400;
    u32 handlesAfterWarmUp = 0;
    for (u32 i = 0; i < EVENTS; ++i) {
        if (i == WARM_UP_EVENTS) {
            handlesAfterWarmUp = countHandlesAfterLogout();
            player.PressKey(OS_KEY_ENTER);
            WaitForArrival(player);
        }
        sendRandomEvent();
        if (i % 10) continue;
        player.Wait(20);
        const CamView view = CamGetView();
        ASSERT_TRUE(std::isfinite(view.eye.x + view.eye.y + view.eye.z + view.target.x + view.target.z)) << i;
        ASSERT_GT(view.fov, 0);
    }
    EXPECT_TRUE(GameView());
    EXPECT_NEAR(countHandlesAfterLogout(), handlesAfterWarmUp, 40);
}
