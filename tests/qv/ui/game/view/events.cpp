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
    const u32 own = CharCliAgentGetControlled(), someone = AvTargetNearest(AV_TYPE_CHAR);
    static u32 s_item, s_boss, s_skill = 1;
    s_item = ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1).front();
    s_boss = someone;
    const auto Keep = []<class M>(const M & param) -> FrameParam {
        static M s_param;
        s_param = param;
        return &s_param;
    };
    static constexpr u32 MAPS[] = {WILDS};
    static constexpr MissionFoe FOES[] = {{11, TextId{26930}, TextId{26932}}};
    if (window >= GM_WINDOW_PET && window <= GM_WINDOW_HERO_PET7) return Keep(own);
    switch (window) {
    case GM_WINDOW_ANNOUNCEMENT: return TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"The ferry goes at noon."}});
    case GM_WINDOW_DYE: return Keep(DyeOpen{0, s_item});
    case GM_WINDOW_STORAGE: return Keep(StorageOpened{someone, true, true});
    case GM_WINDOW_UPGRADE: return Keep(GmUpgrade{s_item, s_item, s_item, 0});
    case GM_WINDOW_TALK:
        return Keep(DialogOpened{someone, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Mind the step."}})});
    case GM_WINDOW_SALVAGE: return Keep(GmSalvage{s_item, {s_item}, s_item, s_item});
    case GM_WINDOW_MISSIONS: return Keep(MissionChoice{1, MAPS, 1, FOES});
    case GM_WINDOW_SKILL_CAPTURE: return Keep(SkillCaptureOffered{1, &s_boss, 1, &s_skill});
    case GM_WINDOW_SKILL_PLACE: return Keep(SkillPlacementOffered{s_skill, someone, false});
    case GM_WINDOW_TOME: return Keep(TomeOffered{s_item, 1, false});
    case GM_WINDOW_TEMPLATE_CODE_EQUIPMENT: return Keep(TemplateCode{own, 1, u"PkpxF", nullptr});
    case GM_WINDOW_TEMPLATE_CODE_SKILLS: return Keep(TemplateCode{own, 0, u"OQAA", nullptr});
    case GM_WINDOW_TEMPLATE_LOAD_EQUIPMENT: return Keep(TemplateLoad{1, own});
    case GM_WINDOW_TEMPLATE_LOAD_SKILLS: return Keep(TemplateLoad{0, own});
    case GM_WINDOW_TEMPLATE_MANAGE: return Keep(TemplateManage{0});
    case GM_WINDOW_TEMPLATE_SAVE_EQUIPMENT: return Keep(TemplateSave{1, own, nullptr});
    case GM_WINDOW_TEMPLATE_SAVE_SKILLS: return Keep(TemplateSave{0, own, nullptr});
    case GM_WINDOW_TRADE: return Keep(TradeRequested{1, MissionCliGetPlayerId()});
    case GM_WINDOW_VOTE: return Keep(VoteOpened{true, u"Corvin Dace"});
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
        const FrameGeometry place = FrameGetGeometry(frame);
        EXPECT_GT(place.size.x, 20);
        EXPECT_GE(place.position.x, 0);
        EXPECT_LE(place.position.x + place.size.x, 1024);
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
    const u32 number = 7;
    for (const GmWindow window : {GM_WINDOW_SALVAGE, GM_WINDOW_DYE, GM_WINDOW_TRADE, GM_WINDOW_STORAGE}) {
        EXPECT_VERIFY(GmViewOpenWindow(view, window, &number));
        GmViewCloseWindow(view, window);
    }
}

// Events that happen before the player gets control are not repeated.
TEST(GameView, ShowsEffectsFromBeforePlayerGotControl) {
    Player player;
    EnterTown(player);
    const u32 own = CharCliAgentGetControlled();
    const auto arrive = [&] {
        CamReset();
        FrameBroadcast(ControlledPlayerChanged{MissionCliGetPlayerId()});
        AvSetFocus(own);
    };
    const auto getTargetHeight = [&] {  // of the camera, above the character's feet
        player.Wait(1000);
        return AvGetPosition(own).z - CamGetView().target.z;
    };
    constexpr f32 MIN_CHANGE = 30;
    const f32 defaultHeight = getTargetHeight();
    EXPECT_TRUE(CommSendChat(u"/buff 2504", 0));  // raises the camera for three seconds
    player.WaitUntil([&] { return !CharCliAgentGetBuffs(own).empty(); });
    arrive();
    EXPECT_GT(getTargetHeight(), defaultHeight + MIN_CHANGE);

    const auto isWorldMapOpen = [] { return !FrameIsVisible(FrameGetChild(GameView(), GM_CHILD_SKILL_BAR)); };
    player.PressKey('M');
    player.WaitUntil(isWorldMapOpen);
    player.SetStepMs(1);  // the flash only lasts a quarter of a second
    FrameBroadcast(PlayerDamaged{5, 0});
    EXPECT_TRUE(FrameGetChild(GameView(), GM_CHILD_FLASH));
    player.TakeScreenshot("view_hurt_behind_the_map");
    player.SetStepMs(16);
    EXPECT_TRUE(CommSendChat(u"/death", 0));
    player.WaitUntil([&] { return CharCliAgentIsDead(own); });
    player.PressKey('M');
    player.WaitUntil([&] { return !isWorldMapOpen(); });
    arrive();
    EXPECT_TRUE(CamGetMode(CAM_MODE_DEAD));
    player.TakeScreenshot("view_found_dead");
    AvSetFocus(0);
    EXPECT_FALSE(CamGetMode(CAM_MODE_DEAD)) << "nobody is followed, so nobody is dead";

    // The server may send the party before it gives the player control.
    const FrameId before = GameView(), game = FrameGetParent(before);
    const u32 code = FrameGetChildId(before), flags = 0;
    FrameDestroy(before);
    const FrameId view = FrameCreate(game, FRAME_STYLE_FILL_PARENT, code, GmViewProc, &flags);
    EXPECT_TRUE(FrameGetChild(view, GM_CHILD_PARTY));
}

TEST(GameView, SurvivesRandomEvents) {
    Player player;
    EnterTown(player);
    TestRandom random;
    const f32 numbers[] = {0, 1, -1, 0.5f, 1e30f, INFINITY, -INFINITY, NAN};
    const auto Float = [&] { return numbers[random.Below(ArrayLength(numbers))]; };
    const auto Id = [&] {
        return random.OneIn(3)   ? CharCliAgentGetControlled()
               : random.OneIn(2) ? random.Below(900)
                                 : 0xFFFFFFFFu;
    };
    const auto Agent = [&] { return Id() & 0xFFFFFF; };
    const auto Text = [] { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"<b>%str1%"}}); };
    BuffTarget buff = {};
    ServiceOffer offer = {};
    const auto SendRandomEvent = [&] {
        switch (random.Below(44)) {
        case 0: return FrameBroadcast(FloatText{Agent(), 0, Text(), 0, 0, 0});
        case 1: return FrameBroadcast(FloatTextClear{Agent()});
        case 2: return FrameBroadcast(BubbleShow{Agent(), Text(), Id(), false});
        case 3: return FrameBroadcast(BubbleClear{Agent()});
        case 4: return FrameBroadcast(AgentSpoke{Agent(), Text(), Text(), Id(), random.OneIn(2)});
        case 5: return FrameBroadcast(CinematicBegan{});
        case 6: return FrameBroadcast(CinematicEnded{});
        case 7: return FrameBroadcast(PlayerDied{});
        case 8: return FrameBroadcast(PlayerResurrected{});
        case 9: return FrameBroadcast(PostEffect{Id(), Float()});
        case 10: return FrameBroadcast(ScreenFlash{Id(), true});
        case 11: return FrameBroadcast(FocusChanged{Id()});
        case 12: return FrameBroadcast(CameraShake{Float(), Float()});
        case 13: return FrameBroadcast(CameraShakeSmooth{Float(), Float(), Float()});
        case 14: return FrameBroadcast(CameraShakeAtAgent{Float(), Float(), Id()});
        case 15: return FrameBroadcast(CameraShakeAtPoint{Float(), Float(), {Float(), Float()}});
        case 16:
            buff = {random.OneIn(2) ? 2504u : Id(), 0, random.Below(5), 0, 0, 0};
            return FrameBroadcast(BuffAdded{Id(), &buff});
        case 17: return FrameBroadcast(BuffRemoved{random.Below(5)});
        case 18: return FrameBroadcast(HoverPin{Id()});
        case 19: return FrameBroadcast(MoveInputSuspended{});
        case 20: return FrameBroadcast(TitleLabelShow{Text(), Text(), true, Float(), Id()});
        case 21: return FrameBroadcast(HintCenter{{Text(), 0, 0}});
        case 22: return FrameBroadcast(HintCorner{{Text(), 0, 0}});
        case 23: return FrameBroadcast(HintShow{random.Below(4), Text(), Id(), Id(), Id()});
        case 24: return FrameBroadcast(HintClear{random.Below(4)});
        case 25: return FrameBroadcast(ChatNotice{CHAT_ERROR, Text()});
        case 26:
            return FrameBroadcast(
                SkillUnlocked{random.Below(SKILLS)});  // message handlers reject invalid skills
        case 27: return FrameBroadcast(TomeOffered{Id(), Id(), true});
        case 28: return FrameBroadcast(DialogOpened{Id(), random.OneIn(2) ? Text() : nullptr});
        case 29: return FrameBroadcast(BookOpened{Id(), 0});
        case 30: return FrameBroadcast(SalvageOffered{Id(), {Id(), Id(), Id()}});
        case 31: return FrameBroadcast(UpgradeEnded{});
        case 32: return FrameBroadcast(UpgradeReady{});
        case 33:
            offer = {random.Below(20), Id(), 0, random.OneIn(2)};
            return FrameBroadcast(ServiceOffered{&offer});
        case 34: return FrameBroadcast(TradeStart{Id()});
        case 35: return FrameBroadcast(TradeRequested{random.Below(2), PlayerId{Id() & 0xFF}});
        case 36:
            return FrameBroadcast(AgentSelect{random.OneIn(2) ? SELECT_NO_ACTION : SELECT_BY_CLICK, Id()});
        case 37: return FrameBroadcast(HeroCommanderToggle{Id()});
        case 38: return FrameBroadcast(PetCommanderToggle{Id()});
        case 39: return FrameBroadcast(TemplateLoad{random.Below(2), Id()});
        case 40: return FrameBroadcast(ItemMove{Id(), Id(), Id(), random.OneIn(2)});
        case 41: return FrameBroadcast(AccountFeatureChanged{random.Below(132)});
        case 42: return player.PressKey(random.OneIn(4) ? OS_KEY_ESCAPE : 'A' + random.Below(26));
        case 43: return player.Wait(20);
        }
    };
    CpsSetDefaultPlayer(nullptr);  // a server may request the appearance before the character's model exists
    FrameBroadcast(SummaryRequested{MISSIONS, 0});
    FrameSetTitle(FindFrame(DnStatProc), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Post"}}));
    for (u32 i = 0; i < 20; ++i) player.StepFrame();
    const u32 gadget = AvTargetNearest(AV_TYPE_GADGET);  // unlike characters, it has no name for the title
    ASSERT_TRUE(gadget);
    FrameBroadcast(FeatBoardOpened{gadget, 0});
    FrameBroadcast(TournamentOpened{gadget});
    player.Wait(100);
    const auto CountHandlesAfterLogout = [&] {  // back to the character selection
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
            handlesAfterWarmUp = CountHandlesAfterLogout();
            player.PressKey(OS_KEY_ENTER);
            WaitForArrival(player);
        }
        SendRandomEvent();
        if (i % 10) continue;
        player.Wait(20);
        const CamView view = CamGetView();
        ASSERT_TRUE(std::isfinite(view.eye.x + view.eye.y + view.eye.z + view.target.x + view.target.z)) << i;
        ASSERT_GT(view.fov, 0);
    }
    EXPECT_TRUE(GameView());
    EXPECT_NEAR(CountHandlesAfterLogout(), handlesAfterWarmUp, 40);
}
