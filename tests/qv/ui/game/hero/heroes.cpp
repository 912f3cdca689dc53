// Heroes on the way with their player: their commanders, their clothes, the stylist and the register of mercenaries.
#include "engine/controls/ctlslider.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chclihero.h"
#include "qv/char/chcliskill.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constkey.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/gamepeople.h"
#include "testlib/player/town.h"
#include <cstdlib>

static const ActiveHero * Hero() {
    u32 cursor = 0;
    return CharCliHeroEnum(&cursor);
}
static u32 Pet() {
    u32 cursor = 0;
    const PetData * const pet = CharCliPetEnum(&cursor);
    return pet ? pet->agent : 0;
}

// What a click on the first button would do is said there, whomever the pet has in mind.
static void SendPet(Player & player, u32 pet) {
    constexpr u32 STRONG = 100000;
    u32 foes[2] = {};
    GameInstance * here = nullptr;
    player.Servers().Run([&] {
        PeerGame & game = player.Servers().Game();
        game.areMonstersPassive = true;
        for (GameInstance & instance : game.Instances())
            if (instance.place.map == WILDS) here = &instance;
        const Coord2f at = GameGetPosition(*here, *GameFindAgent(*here, pet));
        for (u32 & foe : foes) {
            GameAgent wolf = GameMakeMonster(CLASS_WOLF, {at.x + 100, at.y});
            wolf.maxHealth = STRONG;
            foe = GameAddAgent(*here, wolf).id;
        }
    });
    player.WaitUntil([&] { return AvValidate(foes[0]) && AvValidate(foes[1]); });
    const FrameId fight = FrameGetChild(FindFrame(GmPetCommanderProc), 0);
    AvSelectSetTarget(foes[0]);
    player.Click(fight);
    player.WaitUntil([&] { return CharCliPetGet(pet)->target == foes[0]; });
    player.WaitUntil([&] { return player.CanSee("Click again to unlock the target"); });
    AvSelectSetTarget(foes[1]);
    player.WaitUntil([&] { return player.CanSee("Lock target"); });
    player.Click(fight);
    player.WaitUntil([&] { return CharCliPetGet(pet)->target == foes[1]; });
    player.Servers().Run([&] {
        for (const u32 foe : foes) GameRemoveAgent(*here, foe);
    });
    player.WaitUntil([&] { return !CharCliPetGet(pet)->target; });
}

TEST(Heroes, AreCommanded) {
    Player player;
    EnterTown(player);
    player.ChooseInList("Party/LstHeroes", "Th1 Tamsin Reede");
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });
    const u32 hero = Hero()->hero;
    FrameBroadcast(HeroCommanderOpen{hero});
    player.WaitForFrame("AgentCommander0");
    EXPECT_EQ(Hero()->mode, 1u);
    FrameBroadcast(HeroCommanderToggle{hero});
    player.WaitUntil([&] { return !player.Find("AgentCommander0"); });

    // Heroes are numbered before pets, also in a window that is open already.
    const auto has = [](const char * number) {
        return Player::GetFrameText(FindFrame(GmPetCommanderProc)).starts_with(number);
    };
    player.WaitUntil(Pet);
    FrameBroadcast(PetCommanderOpen{Pet()});
    player.WaitUntil([&] { return has("2. "); });
    player.ChooseInList("Party/LstHeroes", "Sh1 Orsa Venn");
    player.WaitUntil([&] { return has("3. "); });
    constexpr u32 HEEL = 2;  // the button, and what it orders
    player.Click(FrameGetChild(FindFrame(GmPetCommanderProc), HEEL));
    player.WaitUntil([] { return CharCliPetGet(Pet())->mode == HEEL; });
    FrameBroadcast(PetCommanderClose{Pet()});
    u32 cursor = 0;
    while (const ActiveHero * const one = CharCliHeroEnum(&cursor))
        if (one->hero != hero) EXPECT_TRUE(CharCliHeroKickFromParty(one->hero));
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });

    TravelTo(player, WILDS);
    player.WaitUntil([] { return Hero() && CharCliAgentGetControlled(); });
    FrameBroadcast(HeroCommanderOpen{hero});
    player.WaitForFrame("AgentCommander0");
    player.Wait(800);
    player.TakeScreenshot("hero_commander");
    CharCliHeroSetAiMode(Hero()->agent, 2);
    player.WaitUntil([] { return Hero()->mode == 2; });
    player.WaitUntil(Pet);
    constexpr u32 FLAG = 8;  // of the commander's children
    player.PressKey('C');    // the nearest foe
    player.WaitUntil([] { return AvSelectGetTarget() != 0; });
    const FrameId flag = FrameGetChild(FindFrame(GmAgentCommanderProc), FLAG);
    player.DoubleClick(flag);
    player.Wait(500);
    EXPECT_EQ(Hero()->target, AvSelectGetTarget()) << "the second click lets the foe go";
    player.Click(flag);
    player.WaitUntil([] { return !Hero()->target; });
    const auto hasUsedSkill = [] {
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
            if (CharCliSkillGetRechargeMs(Hero()->agent, slot)) return true;
        return false;
    };
    EXPECT_FALSE(hasUsedSkill());
    u32 keys[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, keys);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) keys['1' + slot] = CONST_KEY_HERO1_SKILL1 + slot;
    FrameSetKeyRemap(OS_KEYS, keys);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) player.PressKey('1' + slot);
    player.WaitUntil(hasUsedSkill);

    // His pet has a window of its own.
    player.WaitUntil(Pet);
    FrameBroadcast(PetCommanderOpen{Pet()});
    player.Wait(800);
    player.TakeScreenshot("hero_pet");
    SendPet(player, Pet());
    player.PressKey('I');
    player.WaitForFrame("Inventory");
    player.Wait(800);
    player.TakeScreenshot("hero_inventory");

    // Who lies dead sees with a friend's eyes, until he rises. This friend could wake him at once.
    const u32 own = CharCliAgentGetControlled();
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) CharCliHeroToggleSkill(Hero()->agent, slot);
    player.Wait(200);
    EXPECT_TRUE(CommSendChat(u"/death", 0));
    player.WaitUntil([=] { return CharCliAgentIsDead(own) && CamGetMode(CAM_MODE_DEAD); });
    constexpr AvMask DIM_ON_COMPASS = 0x40001;
    player.WaitUntil([=] { return AvFilter(own, DIM_ON_COMPASS); });
    FrameBroadcast(AgentSelect{SELECT_NO_ACTION, Hero()->agent});
    player.WaitUntil([] { return AvGetFocusAgent() == Hero()->agent; });
    EXPECT_EQ(CharCliAgentGetControlled(), own);
    EXPECT_TRUE(CamGetMode(CAM_MODE_DEAD));
    player.WaitUntil([=] { return AvGetFocusAgent() == own; });
    EXPECT_FALSE(CamGetMode(CAM_MODE_DEAD));
}

// How much of a figure is another one now.
static f32 ShareOfOthers(const std::vector<u32> & before, const std::vector<u32> & after) {
    constexpr i32 NOTICED = 32;
    u32 others = 0;
    for (usize i = 0; i < std::min(before.size(), after.size()); ++i)
        others += std::abs(static_cast<i32>(before[i] >> 8 & 0xFF) - static_cast<i32>(after[i] >> 8 & 0xFF)) >
                  NOTICED;
    return static_cast<f32>(others) / static_cast<f32>(before.size());
}

TEST(Heroes, LooksAndMercenaries) {
    constexpr f32 SOME = 0.04f;
    Player player;
    const FrameId view = EnterTown(player);
    const u32 previous = GmOutfitGetOwnAppearance();
    const FrameId inventory = GmViewOpenWindow(view, GM_WINDOW_INVENTORY);
    player.Wait(1500);
    const auto figure = [&](const char * name) {
        return player.TakeScreenshot(name, FindFrame(GmAgentDollProc));
    };
    const auto own = figure("hero_own_figure");
    ASSERT_TRUE(CommSendChat(u"/disguise 3", 0));  // somebody else's face, which he does not keep
    player.WaitUntil([] { return CharCliAgentGetModelOverride(CharCliAgentGetControlled()); });
    player.Wait(1500);
    const auto disguised = figure("hero_disguised_figure");
    EXPECT_GT(ShareOfOthers(own, disguised), SOME);
    FrameBroadcast(StylistOpened{});
    player.WaitForFrame("HairStyle");
    player.Wait(1500);
    player.TakeScreenshot("hero_stylist");
    const auto stylist = [&](const char * name) {
        return player.TakeScreenshot(name, player.Find("HairStyle/Preview"));
    };
    const auto head = stylist("hero_stylist_head");
    CharCliSetDisplayFlags(0, DisplayBits(DISPLAY_HEAD, DISPLAY_IN_TOWNS));
    player.Click("HairStyle/CheckboxHelm");
    player.Wait(1500);
    EXPECT_GT(ShareOfOthers(head, stylist("hero_stylist_helmet")), SOME) << "the box alone decides";
    player.Click("HairStyle/CheckboxHelm");
    player.Wait(1500);
    FrameNotify(player.Find("SizeSlider"), SliderChanged{15});
    player.Wait(1500);
    EXPECT_GT(ShareOfOthers(head, stylist("hero_stylist_tall")), 0.25f) << "all of him shows how tall he is";
    player.Click("Randomise");
    player.Click("Apply");
    player.Click("Yes");
    player.WaitUntil([&] { return GmOutfitGetOwnAppearance() != previous; });
    EXPECT_EQ(CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, GmOutfitGetOwnAppearance()),
              CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, previous));
    ASSERT_TRUE(CommSendChat(u"/disguise 0", 0));
    player.Wait(1500);
    EXPECT_GT(ShareOfOthers(disguised, figure("hero_new_figure")), SOME);
    FrameClose(inventory);

    FrameBroadcast(MercenariesOpened{});
    player.WaitForFrame("MercenaryRoster");
    const auto preview = [&](const char * name) {
        player.Wait(1500);
        return player.TakeScreenshot(name, player.Find("MercenaryRoster/Preview"));
    };
    const auto armed = preview("hero_signs_on");
    ASSERT_TRUE(CommSendChat(u"/item 24", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_COSTUME); });
    ASSERT_TRUE(CharCliEquipItem(FindItem(ITEM_TYPE_COSTUME)));
    player.WaitUntil([] { return !FindItem(ITEM_TYPE_COSTUME); });
    const auto festive = preview("hero_signs_on_festive");
    EXPECT_GT(ShareOfOthers(armed, festive), SOME);
    CharCliSetDisplayFlags(0, DisplayBits(DISPLAY_COSTUME, DISPLAY_OUTSIDE));
    EXPECT_LT(ShareOfOthers(armed, preview("hero_signs_on_hidden")), SOME) << "nobody sees it on the way";
    player.Click("Register");
    const u32 hero = ConstCharMercenaryHero(0);
    player.WaitUntil([=] { return CharCliHeroDataGet(hero) && CharCliHeroDataGet(hero)->hasName; });
    player.Wait(800);
    player.TakeScreenshot("hero_mercenaries");
    player.Click("Remove");
    player.Type("EdtName", "nobody");
    EXPECT_FALSE(FrameIsEnabled(player.Find("Delete")));
    player.Type("EdtName", ToUtf8(CharCliPlayerGetCharName(MissionCliGetPlayerId())));
    player.Click("Delete");
    player.WaitUntil([=] { return !CharCliHeroDataGet(hero) || !CharCliHeroDataGet(hero)->model[1]; });
}

// Skills, attributes and a second profession: what he was given in the town he has outside.
TEST(Heroes, TakeATemplate) {
    constexpr u32 FIRE_BOLT = 7, RANK = 4;
    Player player;
    EnterTown(player);
    player.ChooseInList("Party/LstHeroes", "Th1 Tamsin Reede");
    player.WaitUntil([] { return Hero() && CharCliAttribGetTotal(Hero()->agent); });
    PrefSetFlag(PREF_FLAG_DECK_SHOWS_ATTRIBUTES, true);
    FrameBroadcast(DeckBuilderToggle{Hero()->agent});
    player.WaitForFrame("DeckBuilder");
    player.Wait(800);
    player.TakeScreenshot("hero_deck");
    TemplateBuild build = TmplCaptureSkills(Hero()->agent);
    EXPECT_GT(build.skills.attribCount, 0u) << "he spends his points himself";

    const ConstSkill & row = ConstSkillGet(FIRE_BOLT);
    const u32 others = build.skills.skills[1];
    build.skills = {build.skills.primary, row.profession, 1, {{row.attribute, RANK}}, {FIRE_BOLT, others}};
    const auto hasAll = [&] { return Hero() && TmplCaptureSkills(Hero()->agent).skills == build.skills; };
    EXPECT_TRUE(TmplApply(Hero()->agent, build));
    player.WaitUntil(hasAll);
    player.Wait(800);
    player.TakeScreenshot("hero_template");
    for (const u32 item : ItemCliGetBagItems(BAG_BACKPACK))  // he chooses his armour himself
        if (item && ItemCliIsEquippable(item))
            EXPECT_EQ(GmItemEquipOnAgent(item, Hero()->agent),
                      ItemCliTypeGetEquipSlot(ItemCliGetData(item).type) <= EQUIP_OFF_HAND);

    TemplateBuild idle = build;
    idle.skills.attribCount = 0;
    EXPECT_TRUE(TmplApply(Hero()->agent, idle));
    const auto isIdle = [] {
        const u32 agent = Hero() ? Hero()->agent : 0;
        return agent && CharCliAttribGetTotal(agent) &&
               CharCliAttribGetPointsAvail(agent) == CharCliAttribGetTotal(agent);
    };
    player.WaitUntil(isIdle);
    EXPECT_TRUE(CharCliHeroKickFromParty(Hero()->hero));
    player.WaitUntil([] { return !Hero(); });
    EXPECT_FALSE(player.CanSee("attribute points to spend"));
    player.ChooseInList("Party/LstHeroes", "Th/St1 Tamsin Reede");
    player.WaitUntil([&] { return player.CanSee("attribute points to spend"); });
    EXPECT_TRUE(isIdle());
    EXPECT_TRUE(TmplApply(Hero()->agent, build));
    player.WaitUntil(hasAll);
    TravelTo(player, WILDS);
    player.WaitUntil(hasAll);
}
