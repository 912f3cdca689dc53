// The options dialog, operated by mouse and keyboard.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/const/constkey.h"
#include "qv/pref/prapi.h"
#include "qv/ui/dialog/dlgdev.h"
#include "qv/ui/dialog/dlgtimeout.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "testlib/player/player.h"

static constexpr u32 KEY_F11 = 0x2A, KEY_J = 'J';

TEST(Options, ShowsAllPages) {
    Player player;
    player.WaitUntil([&] { return FrameHasFocus(player.Find("EditAccount")); });
    for (const Coord2u screen : {Coord2u{1024, 768}, Coord2u{800, 600}}) {
        player.Resize(screen);
        FrameBroadcast(OptionsOpen{});
        for (const char * page : {"General", "Graphics", "Sound"}) {
            player.Click(page);
            player.TakeScreenshot("options_" + std::string(page) + "_" + std::to_string(screen.x));
        }
        FrameBroadcast(OptionsOpen{});
        EXPECT_TRUE(FrameHasFocus(player.Find("EditAccount"))) << "the focus returns to the field";
    }
    FrameBroadcast(OptionsOpen{});
    player.Click("Graphics");
    player.Click(player.Find("DropScale"));
    EXPECT_TRUE(player.CanSee("Enlarge the game window"));
    player.TakeScreenshot("options_small");
    FrameBroadcast(OptionsOpen{});
    player.Resize({3840, 2160});
    FrameBroadcast(OptionsOpen{});
    player.TakeScreenshot("options_3840");
}

TEST(Options, KeepSizeWhenReopened) {
    Player player;
    player.WaitUntil([&] { return FrameHasFocus(player.Find("EditAccount")); });
    player.Resize({1280, 800});
    FrameBroadcast(OptionsOpen{});
    player.Wait(500);
    const auto size = [&] { return FrameGetGeometry(player.Find("Options")).size; };
    const FrameGeometry at = FrameGetGeometry(player.Find("Options"));
    const Coord2f oldSize = at.size;
    const i32 x = static_cast<i32>(at.position.x + oldSize.x) - 12,
              y = 800 - static_cast<i32>(at.position.y) - 12;
    for (const OsInputEvent & event : {OsInputEvent{OS_INPUT_MOUSE_MOVE, x, y},
                                       {OS_INPUT_BUTTON_DOWN, x, y, FRAME_BUTTON_LEFT},
                                       {OS_INPUT_MOUSE_MOVE, x + 60, y + 40},
                                       {OS_INPUT_BUTTON_UP, x + 60, y + 40, FRAME_BUTTON_LEFT}}) {
        OsInputPostEvent(event);
        player.Wait(50);
    }
    const Coord2f resized = size();
    EXPECT_GT(resized.x, oldSize.x);
    EXPECT_GT(resized.y, oldSize.y);
    for (u32 press = 0; press < 2; ++press) FrameBroadcast(OptionsOpen{});
    player.Wait(500);
    EXPECT_EQ(size(), resized);
}

// The pages for keys and windows are only enabled in the world.
TEST(Options, AssignsAndRemovesKeys) {
    Player player({.offersAllLanguages = true});
    FrameBroadcast(PlayerControlGained{});
    player.PressKey(KEY_F11);
    const FrameId options = player.WaitForFrame("Options");
    player.Click("Keys");
    player.TakeScreenshot("options_keys");
    const u32 oldKey = PrefGetKeyMap()[KEY_J];
    player.Click("Interact");
    EXPECT_FALSE(FrameIsEnabledInTree(player.Find("Assign"))) << "no key was pressed";
    player.Click("EdtKey");
    player.PressKey(KEY_J);
    player.Click("Assign");
    EXPECT_EQ(PrefGetKeyMap()[KEY_J], u32{CONST_KEY_INTERACT});
    player.TakeScreenshot("options_keys_bound");
    const auto shownKey = [&] { return std::u16string(FrameGetHotkey(options)); };
    EXPECT_EQ(shownKey(), u"F11");
    player.Click("EdtKey");
    player.PressKey(KEY_F11);
    player.Click("Assign");
    player.StepFrame();
    EXPECT_EQ(shownKey(), u"") << "the key no longer opens the options";
    player.Click("EdtKey");
    player.PressKey(OS_KEY_PRINT_SCREEN);
    EXPECT_TRUE(FrameIsEnabledInTree(player.Find("Assign"))) << "the key takes no screenshot instead";
    player.Click("Undo changes");
    EXPECT_TRUE(FrameIsEnabledInTree(player.Find("Assign"))) << "the field still shows it";
    EXPECT_EQ(PrefGetKeyMap()[KEY_J], oldKey);
    player.Click("EdtKey");
    player.PressKey(OS_KEY_BACKSPACE);
    player.PressKey(OS_KEY_ESCAPE);
    player.Click("Assign");
    EXPECT_EQ(PrefGetKeyMap()[OS_KEY_ESCAPE], u32{CONST_KEY_INTERACT});
    player.Click("Undo changes");
    player.Click("Windows");
    player.TakeScreenshot("options_windows");
    player.Click("General");
    player.ChooseInList("LanguagesDropList", "German (Deutsch)");
    player.Click("Fenster");
    player.Click("Options/Kompass");
    EXPECT_FALSE(PrefGetWindowVisible(PREF_WINDOW_COMPASS));
}

TEST(Options, ArePersistedAcrossRestarts) {
    const TestFolder home;
    const auto ExpectStoredValues = [] {
        EXPECT_EQ(AvGetShadowPref(), 1u);
        EXPECT_EQ(MapGetPref(MAP_PREF_REFLECTIONS), 0u);
        EXPECT_TRUE(AvGetPlayerResolutionPref());
        EXPECT_TRUE(SndGetGlobalFocus());
        EXPECT_LT(SndGetVolume(SND_TYPE_MUSIC), 0.72f) << "the default is 0.75";
    };
    RunPlayerProcess(home,
                     [&](Player & player) {
                         player.PressKey(KEY_F11);
                         player.Click("Graphics");
                         player.ChooseInList("CboShadowQlty", "Simple");
                         player.ChooseInList("CboReflectQlty", "Sky only");
                         player.Click("Full detail of other players");
                         player.Click("Sound");
                         player.Click("Mute in background");
                         const FrameId label = player.Find("Music");
                         for (u32 i = 0; i < 5; ++i)
                             player.Click(FrameGetChild(FrameGetParent(label), FrameGetChildId(label) + 1));
                         ExpectStoredValues();
                         player.Click("General");
                         player.ChooseInList("LanguagesDropList", "German (Deutsch)");
                         player.WaitUntil([&] { return player.CanSee("Allgemein"); });
                         player.TakeScreenshot("options_german");
                         EXPECT_EQ(UiLanguageGet(UI_LANGUAGE_AUDIO), i32{TEXT_GERMAN})
                             << "voices follow the texts";
                     },
                     {.offersAllLanguages = true});
    RunPlayerProcess(home, [&](Player & player) {
        ExpectStoredValues();
        for (u32 language = TEXT_RUSSIAN + 1; language < TEXT_LANGUAGE_17; ++language)
            EXPECT_FALSE(UiLanguageTrySet(language, UI_LANGUAGE_TEXT)) << language << " has no texts";
        EXPECT_EQ(UiLanguageGet(UI_LANGUAGE_TEXT), i32{TEXT_GERMAN});
        player.PressKey(KEY_F11);
        EXPECT_TRUE((player.WaitForFrame("Grafik"), player.CanSee("Optionen")));
    });
    // One release lacks German, the next one has it again.
    for (const u8 language : {TEXT_ENGLISH, TEXT_GERMAN})
        RunPlayerProcess(home, [&](Player &) { EXPECT_EQ(UiLanguageGet(UI_LANGUAGE_TEXT), i32{language}); },
                         {.onServersReady = [&] {
                             WriteCompleteLanguages(home.File("Qv.dat"), {TEXT_ENGLISH, language});
                         }});
}

// Each check box changes one preference, and is updated when the account's preferences are loaded.
TEST(Options, CheckBoxesFollowAccountPreferences) {
    Player player;
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    FrameBroadcast(OptionsOpen{});
    player.Click("General");
    std::vector<FrameId> boxes;
    for (const FrameId child : FrameGetChildren(FrameGetParent(player.Find("CheckCompassLock"))))
        if (FrameHasClass(child, CtlBtnProc)) boxes.push_back(child);
    ASSERT_EQ(boxes.size(), 20u);
    const auto ticks = [&] {
        std::vector<bool> all;
        for (const FrameId box : boxes) all.push_back(CtlBtnIsChecked(box));
        return all;
    };
    const auto flags = [] {
        std::vector<bool> all;
        for (u32 pref = 0; pref < PREF_FLAGS; ++pref) all.push_back(PrefGetFlag(static_cast<PrefFlag>(pref)));
        return all;
    };
    const std::vector<bool> defaultTicks = ticks();
    for (const FrameId box : boxes) {
        const std::vector<bool> oldFlags = flags();
        player.Click(box);
        player.Wait(50);
        const std::vector<bool> newFlags = flags();
        u32 changes = 0;
        for (u32 pref = 0; pref < PREF_FLAGS; ++pref) changes += oldFlags[pref] != newFlags[pref];
        EXPECT_EQ(changes, 1u) << Player::GetFrameText(box);
    }
    player.TakeScreenshot("options_switched");
    const std::vector<bool> chosenTicks = ticks(), chosen = flags();
    PrefFlushNow();
    std::vector<u8> record;
    player.WaitUntil([&] {
        Peer & servers = player.Servers();
        servers.Run([&] { record = servers.Accounts().Find("player@sandbox.invalid")->prefs; });
        return !record.empty();
    });
    PrefResetServerPrefs();
    EXPECT_EQ(ticks(), defaultTicks);
    PrefLoadAccountRecord(static_cast<u32>(record.size()), record.data());
    EXPECT_EQ(ticks(), chosenTicks);
    EXPECT_EQ(flags(), chosen);
    FrameBroadcast(LeaveRequested{false});
    EXPECT_FALSE(FrameIsEnabled(player.Find("ClockDropList"))) << "it cannot be stored without an account";
}

TEST(Options, UnconfirmedDisplayModeIsReverted) {
    static bool s_isRefused;
    Player player;
    const FrameId parent = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 5, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgChildNotify::ID)
            s_isRefused |= msg.Data<FrameMsgChildNotify>().notify.Is<DlgNo>();
        FrameCallBaseProc(msg);
    });
    const FrameId question = DlgTimeoutCreate(parent, 1, TextEncode(TextId{1373}), 15);
    player.TakeScreenshot("options_keep");
    player.Wait(13000);
    EXPECT_TRUE(FrameIsValid(question));
    player.Wait(3000);
    EXPECT_FALSE(FrameIsValid(question));
    EXPECT_TRUE(s_isRefused);
}

TEST(Options, ShowsDeveloperWindows) {
    Player player;
    for (const FrameProc proc : {DlgDevSoundProc, DlgDevTextProc}) {
        const FrameId window = FrameCreate(FRAME_ROOT, 0, 50, proc);
        if (proc == DlgDevTextProc) FrameSetRect(window, {20, 20}, {700, 700});
        player.TakeScreenshot(proc == DlgDevSoundProc ? "dev_sound" : "dev_text");
        FrameDestroy(window);
    }
}
