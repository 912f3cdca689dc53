// Character creation, from the choice of PvE or PvP to the entry into the world.
#include "engine/controls/ctltext.h"
#include "engine/text/textcontext.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/item/itcliset.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/msclicreate.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"
#include "testlib/uiharness.h"

// As set by the player or by the character creation.
static std::vector<u32> GetShownWeaponSets() {
    std::vector<u32> shownSets;
    for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set)
        if (PrefGetFlag(PrefFlagNth(PREF_FLAG_WEAPON_SET1, set))) shownSets.push_back(set);
    return shownSets;
}

TEST(CharCreate, NewCharacterEntersWorld) {
    Player player{{.screen = {1024, 768}}};
    player.Type("EditAccount", "empty@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE_PREPARE; });
    player.Click("Back");
    player.Wait(600);
    for (u32 slot = 0; slot < 2; ++slot) player.PressKey(OS_KEY_RIGHT);  // selects the second one
    player.Click("Create");
    UiCardSelectSelect(player.WaitForFrame("Cards"), 1);  // PvP
    player.Click("Next");
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
    for (const char * step : {"chapter", "profession", "sex", "look", "body"}) {
        player.Wait(1200);
        player.TakeScreenshot(std::string("create_") + step);
        if (std::string_view(step) == "profession")
            FrameNotify(player.WaitForFrame("Cards"), CardChosen{PROFESSION_LAMPBEARER - 1, false});
        if (std::string_view(step) == "body") {
            constexpr u32 FIRST_COLORS = 20;  // of the page's children
            const auto canBeDyed = [colors = player.Find("ItemColor")](u32 slot) {
                return FrameIsShown(FrameGetChild(colors, FIRST_COLORS + slot));
            };
            EXPECT_TRUE(canBeDyed(EQUIP_CHEST));
            EXPECT_FALSE(canBeDyed(EQUIP_HANDS)) << "the hands are bare";
        }
        if (std::string_view(step) != "look") {
            player.Click("StateNext");
            continue;
        }
        player.PressKey(OS_KEY_TAB);  // Tab moves the focus through all options
        player.Wait(600);
        player.TakeScreenshot("create_look_tab");
        player.PressKey(OS_KEY_ENTER);
        player.WaitUntil([&] { return player.Find("BodyScale"); });
    }
    player.Type("Sorrel Vane");  // already taken
    player.Wait(300);
    player.TakeScreenshot("create_name");
    player.Click("StateCreate");
    player.Click("OK");
    player.Servers().Run([&] { player.Servers().SetGameDelay(300, 0); });  // the login server is faster
    player.Type("EdtNewName", "Maren Holt");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_LOADING; });
    const CharacterSummary created = UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[1];
    CharSummary summary;
    EXPECT_EQ(ToUtf8(created.name), "Maren Holt");
    EXPECT_EQ(ToUtf8(PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME)), "Maren Holt")
        << "the next login asks for it";
    ASSERT_TRUE(CharSummaryRead(created.summaryBytes, created.summary, &summary));
    EXPECT_TRUE(summary.isPvp);
    EXPECT_EQ(GetShownWeaponSets(), (std::vector<u32>{0, 1}));
    WaitForArrival(player);
    player.TakeScreenshot("create_arrived");
    EXPECT_TRUE(CharCliGetDisplayFlags() & DisplayBits(DISPLAY_HEAD, DISPLAY_IN_OUTPOSTS))
        << "only the figure in the character creation has no headgear";
}

// The servers take five seconds for each answer. The player can cancel every step and start again.
TEST(CharCreate, CanBeCanceledWhileWaiting) {
    constexpr u32 LATE_MS = 5000;
    Player player{{.screen = {800, 600}}};
    const auto setServerDelay = [&](u32 ms) {
        player.Servers().Run([&] { player.Servers().SetGameDelay(ms, 0); });
    };
    const auto delayAnswer = [&](u32 messageId) {
        player.Servers().Run([&] {
            player.Servers().Fail({.messageId = messageId, .kind = PeerFault::DELAY, .value = LATE_MS});
        });
    };
    const auto clickAndCancel = [&](const char * buttonName) {
        player.Click(buttonName);
        player.Click("Cancel");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE_PREPARE; });
    };
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Click("Create");
    delayAnswer(TravelRequest::ID);
    clickAndCancel("Next");  // waits for the login server
    setServerDelay(LATE_MS);
    clickAndCancel("Next");  // waits for the game server
    setServerDelay(0);
    player.Click("Next");
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
    player.Click("StepName");
    player.Type("EdtNewName", "Maren Holt");
    delayAnswer(CreateCharacter::ID);
    clickAndCancel("StateCreate");
    player.Click("Back");
    player.WaitUntil([] { return UiCharSlotsCountCharacters() == 4; });  // created nevertheless
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    player.Wait(LATE_MS);
    EXPECT_EQ(UiCharSlotsCountCharacters(), 4u);
    player.Click("Play");
    player.WaitUntil([] { return UiGetState() == UI_STATE_LOADING; });
}

// The server of the character creation has released the player, and the next one has not accepted them yet.
TEST(CharCreate, LogOutDuringTravelOpensLogin) {
    constexpr u32 LATE_MS = 5000, LEAVE = 0x2B;
    Player player{{.screen = {800, 600}}};
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Click("Create");
    player.Click("Next");
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
    player.Click("StepName");
    player.Type("EdtNewName", "Maren Holt");
    player.Servers().Run([&] {
        player.Servers().Fail({.messageId = TravelRequest::ID, .kind = PeerFault::DELAY, .value = LATE_MS});
    });
    player.Click("StateCreate");
    player.WaitUntil([] { return UiCharSlotsCountCharacters() == 4 && !MissionCliIsConnecting(); });
    player.PressKey(LEAVE);
    player.Click("Yes");
    player.WaitUntil([] { return UiGetState() == UI_STATE_LOGIN; });
    player.Wait(LATE_MS);
    EXPECT_EQ(UiGetState(), UI_STATE_LOGIN) << "the late answer is ignored";
}

TEST(CharCreate, CanBeAbandonedAndRepeated) {
    Player player{{.screen = {800, 600}}};
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    const bool isFemale = TextGetContext()->isFeminine;
    for (u32 i = 0; i < 2; ++i) {  // twice
        player.Click("Create");
        player.Click("Next");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
        player.Click("StepLook");
        player.Wait(300);
        player.TakeScreenshot("create_look_800");
        player.Click("StepBody");
        player.Wait(300);
        player.TakeScreenshot("create_body_800");
        TextSetFeminine(!isFemale);  // like the card of the other sex
        player.Click("StepChapter");
        FrameNotify(player.WaitForFrame("Cards"), CardRefused{1});  // its campaign is not owned
        player.WaitForFrame("Offer");
        player.TakeScreenshot("create_offer_800");
        player.PressKey(OS_KEY_ESCAPE);
        player.WaitUntil([&] { return !player.Find("Offer"); });
        player.Click("Back");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE_PREPARE; });
        player.Click("Back");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
        EXPECT_EQ(TextGetContext()->isFeminine, isFemale) << "texts use the selected character's sex again";
    }
    EXPECT_EQ(UiCharSlotsCountCharacters(), 3u);
    player.Click("Play");  // a character that was never played
    WaitForArrival(player);
    player.TakeScreenshot("create_given_up");
    EXPECT_EQ(GetShownWeaponSets(), (std::vector<u32>{0, 1, 2, 3}));

    FrameBroadcast(LeaveRequested{true});  // the list shows the character's last appearance
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(1500);
    player.TakeScreenshot("select_who_was_seen");
    const auto showsHeadgear = [](const CharacterSummary & character) {
        CharSummary summary;
        CharSummaryRead(character.summaryBytes, character.summary, &summary);
        return summary.isCostumeShown &&
               std::any_of(summary.items, summary.items + summary.itemCount, [](const CpsSummaryItem & item) {
                   return ConstCompositeGet(item.compositeId).kind == COMPOSITE_HEADGEAR;
               });
    };
    EXPECT_TRUE(std::ranges::any_of(UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT), showsHeadgear));
}

TEST(CharCreate, LabelBackgroundFitsNewText) {  // as after a change of the language
    UiHarness harness;
    const auto encode = [](const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); };
    const FrameId label = FrameCreate(FRAME_ROOT, 0, 1, CrLabelProc, encode(u"Hair"));
    FrameSetRect(label, {100, 400}, {300, 32});
    harness.WaitUntilStill();
    CtlTextSetCodedText(label, encode(u"Colour of the hair"));
    harness.WaitUntilStill();
    const std::vector<u32> image = harness.TakeScreenshot("create_label");
    FrameContentClear(label);
    harness.WaitUntilStill();
    EXPECT_EQ(image, harness.TakeScreenshot("create_label"));
}
