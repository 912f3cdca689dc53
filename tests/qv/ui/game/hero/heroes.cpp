// Heroes and pets: commander windows, equipment, appearance, mercenaries, and templates.
#include "engine/controls/ctlscroll.h"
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
#include "sandbox/peer/game/people/gamepeople.h"
#include "testlib/player/town.h"
#include <cstdlib>

static const ActiveHero * GetFirstHero() {
    u32 cursor = 0;
    return CharCliHeroEnum(&cursor);
}
static u32 GetFirstPet() {
    u32 cursor = 0;
    const PetData * const pet = CharCliPetEnum(&cursor);
    return pet ? pet->agent : 0;
}

// While a target is locked, the tip of the attack button names it, whatever the player selects.
static void LockPetTarget(Player & player, u32 pet) {
    constexpr u32 MAX_HEALTH = 100000;
    u32 enemies[2] = {};
    GameInstance * petInstance = nullptr;
    player.Servers().Run([&] {
        PeerGame & game = player.Servers().Game();
        game.areMonstersPassive = true;
        for (GameInstance & instance : game.Instances())
            if (instance.key.map == WILDS) petInstance = &instance;
        const Coord2f petPosition = GameGetPosition(*petInstance, *GameFindAgent(*petInstance, pet));
        for (u32 & enemy : enemies) {
            GameAgent wolf = GameMakeMonster(CLASS_WOLF, {petPosition.x + 100, petPosition.y});
            wolf.maxHealth = MAX_HEALTH;
            enemy = GameAddAgent(*petInstance, wolf).id;
        }
    });
    player.WaitUntil([&] { return AvValidate(enemies[0]) && AvValidate(enemies[1]); });
    const FrameId attackButton = FrameGetChild(FindFrame(GmPetCommanderProc), 0);
    AvSelectSetTarget(enemies[0]);
    player.Click(attackButton);
    player.WaitUntil([&] { return CharCliPetGet(pet)->target == enemies[0]; });
    player.WaitUntil([&] { return player.CanSee("only attacks"); });
    AvSelectSetTarget(enemies[1]);
    player.Wait(300);
    EXPECT_FALSE(player.CanSee("Lock target"));
    player.Click(attackButton);
    player.WaitUntil([&] { return CharCliPetGet(pet)->target == enemies[1]; });
    player.Servers().Run([&] {
        for (const u32 enemy : enemies) GameRemoveAgent(*petInstance, enemy);
    });
    player.WaitUntil([&] { return !CharCliPetGet(pet)->target; });
}

TEST(Heroes, CommanderWindowsControlHeroesAndPets) {
    Player player;
    EnterTown(player);
    player.ChooseInList("Party/LstHeroes", "Th1 Tamsin Reede");
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });
    const u32 hero = GetFirstHero()->heroId;
    FrameBroadcast(HeroCommanderOpen{hero});
    player.WaitForFrame("AgentCommander0");
    EXPECT_EQ(GetFirstHero()->aiMode, 1u);
    FrameBroadcast(HeroCommanderToggle{hero});
    player.WaitUntil([&] { return !player.Find("AgentCommander0"); });

    // Pets are numbered after heroes. An open window updates its number.
    const auto hasTitleNumber = [](const char * number) {
        return Player::GetFrameText(FindFrame(GmPetCommanderProc)).starts_with(number);
    };
    player.WaitUntil(GetFirstPet);
    FrameBroadcast(PetCommanderOpen{GetFirstPet()});
    player.WaitUntil([&] { return hasTitleNumber("2. "); });
    player.ChooseInList("Party/LstHeroes", "Sh1 Orsa Venn");
    player.WaitUntil([&] { return hasTitleNumber("3. "); });
    constexpr u32 HEEL_MODE = 2;  // child code of the button, and the mode that it sets
    player.Click(FrameGetChild(FindFrame(GmPetCommanderProc), HEEL_MODE));
    player.WaitUntil([] { return CharCliPetGet(GetFirstPet())->aiMode == HEEL_MODE; });
    FrameBroadcast(PetCommanderClose{GetFirstPet()});
    u32 cursor = 0;
    while (const ActiveHero * const activeHero = CharCliHeroEnum(&cursor))
        if (activeHero->heroId != hero) EXPECT_TRUE(CharCliHeroKickFromParty(activeHero->heroId));
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });

    TravelTo(player, WILDS);
    player.WaitUntil([] { return GetFirstHero() && CharCliAgentGetControlled(); });
    FrameBroadcast(HeroCommanderOpen{hero});
    player.WaitForFrame("AgentCommander0");
    player.Wait(800);
    player.TakeScreenshot("hero_commander");
    CharCliHeroSetAiMode(GetFirstHero()->agent, 2);
    player.WaitUntil([] { return GetFirstHero()->aiMode == 2; });
    player.WaitUntil(GetFirstPet);
    constexpr u32 CHILD_FLAG = 8;
    player.PressKey('C');  // selects the nearest enemy
    player.WaitUntil([] { return AvSelectGetTarget() != 0; });
    const FrameId flagButton = FrameGetChild(FindFrame(GmAgentCommanderProc), CHILD_FLAG);
    player.DoubleClick(flagButton);
    player.Wait(500);
    EXPECT_EQ(GetFirstHero()->target, AvSelectGetTarget())
        << "the second click of a double click must not unlock the target";
    player.Click(flagButton);
    player.WaitUntil([] { return !GetFirstHero()->target; });
    const auto hasUsedSkill = [] {
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
            if (CharCliSkillGetRechargeMs(GetFirstHero()->agent, slot)) return true;
        return false;
    };
    EXPECT_FALSE(hasUsedSkill());
    u32 keys[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, keys);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) keys['1' + slot] = CONST_KEY_HERO1_SKILL1 + slot;
    FrameSetKeyRemap(OS_KEYS, keys);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) player.PressKey('1' + slot);
    player.WaitUntil(hasUsedSkill);

    // The hero's pet has its own window.
    player.WaitUntil(GetFirstPet);
    FrameBroadcast(PetCommanderOpen{GetFirstPet()});
    player.Wait(800);
    player.TakeScreenshot("hero_pet");
    LockPetTarget(player, GetFirstPet());
    player.PressKey('I');
    player.WaitForFrame("Inventory");
    player.Wait(800);
    player.TakeScreenshot("hero_inventory");

    // A dead player can watch a party member until the resurrection. The hero's skills are disabled, because one of
    // them would resurrect the player immediately.
    const u32 ownAgent = CharCliAgentGetControlled();
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) CharCliHeroToggleSkill(GetFirstHero()->agent, slot);
    player.Wait(200);
    EXPECT_TRUE(CommSendChat(u"/death", 0));
    player.WaitUntil([=] { return CharCliAgentIsDead(ownAgent) && CamGetMode(CAM_MODE_DEAD); });
    constexpr AvMask DIM_ON_COMPASS = 0x40001;
    player.WaitUntil([=] { return AvFilter(ownAgent, DIM_ON_COMPASS); });
    FrameBroadcast(AgentSelect{SELECT_NO_INTERACTION, GetFirstHero()->agent});
    player.WaitUntil([] { return AvGetFocusAgent() == GetFirstHero()->agent; });
    EXPECT_EQ(CharCliAgentGetControlled(), ownAgent);
    EXPECT_TRUE(CamGetMode(CAM_MODE_DEAD));
    player.WaitUntil([=] { return AvGetFocusAgent() == ownAgent; });
    EXPECT_FALSE(CamGetMode(CAM_MODE_DEAD));
}

// Returns the fraction of pixels that differ.
static f32 GetDifferentFraction(const std::vector<u32> & oldPixels, const std::vector<u32> & newPixels) {
    constexpr i32 MIN_DIFFERENCE = 32;
    u32 differentPixels = 0;
    for (usize pixel = 0; pixel < std::min(oldPixels.size(), newPixels.size()); ++pixel)
        differentPixels += std::abs(static_cast<i32>(oldPixels[pixel] >> 8 & 0xFF) -
                                    static_cast<i32>(newPixels[pixel] >> 8 & 0xFF)) > MIN_DIFFERENCE;
    return static_cast<f32>(differentPixels) / static_cast<f32>(oldPixels.size());
}

TEST(Heroes, PreviewsShowAppearanceAndMercenaryIsRegistered) {
    constexpr f32 VISIBLE_FRACTION = 0.04f;
    Player player;
    const FrameId view = EnterTown(player);
    const u32 previousAppearance = GmOutfitGetOwnAppearance();
    const FrameId inventory = GmViewOpenWindow(view, GM_WINDOW_INVENTORY);
    player.Wait(1500);
    const auto takeFigureImage = [&](const char * name) {
        return player.TakeScreenshot(name, FindFrame(GmAgentDollProc));
    };
    const auto ownImage = takeFigureImage("hero_own_figure");
    ASSERT_TRUE(CommSendChat(u"/disguise 3", 0));  // a temporary appearance, which must not be saved
    player.WaitUntil([] { return CharCliAgentGetModelOverride(CharCliAgentGetControlled()); });
    player.Wait(1500);
    const auto disguisedImage = takeFigureImage("hero_disguised_figure");
    EXPECT_GT(GetDifferentFraction(ownImage, disguisedImage), VISIBLE_FRACTION);
    FrameBroadcast(StylistOpened{});
    player.WaitForFrame("HairStyle");
    player.Wait(1500);
    player.TakeScreenshot("hero_stylist");
    const auto takeStylistImage = [&](const char * name) {
        return player.TakeScreenshot(name, player.Find("HairStyle/Preview"));
    };
    const auto headImage = takeStylistImage("hero_stylist_head");
    CharCliSetDisplayFlags(0, DisplayBits(DISPLAY_HEAD, DISPLAY_IN_OUTPOSTS));
    player.Click("HairStyle/CheckboxHelm");
    player.Wait(1500);
    EXPECT_GT(GetDifferentFraction(headImage, takeStylistImage("hero_stylist_helmet")), VISIBLE_FRACTION)
        << "only the checkbox decides whether the helmet is shown";
    player.Click("HairStyle/CheckboxHelm");
    player.Wait(1500);
    FrameNotify(player.Find("SizeSlider"), SliderChanged{15});
    player.Wait(1500);
    EXPECT_GT(GetDifferentFraction(headImage, takeStylistImage("hero_stylist_tall")), 0.25f)
        << "the preview must show the complete body, to show the height";
    player.Click("Randomise");
    player.Click("Apply");
    player.Click("Yes");
    player.WaitUntil([&] { return GmOutfitGetOwnAppearance() != previousAppearance; });
    EXPECT_EQ(CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, GmOutfitGetOwnAppearance()),
              CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, previousAppearance));
    ASSERT_TRUE(CommSendChat(u"/disguise 0", 0));
    player.Wait(1500);
    EXPECT_GT(GetDifferentFraction(disguisedImage, takeFigureImage("hero_new_figure")), VISIBLE_FRACTION);
    FrameClose(inventory);

    FrameBroadcast(MercenariesOpened{});
    player.WaitForFrame("MercenaryRoster");
    for (const auto & [lines, voice] : {std::pair{1, "Quick voice"}, {-1, "Calm voice"}}) {
        FrameNotify(player.Find("SpinnerChatter"), ScrollStepped{.lines = lines});
        player.WaitUntil([&] { return player.CanSee(voice); });
    }
    const auto takeMercenaryImage = [&](const char * name) {
        player.Wait(1500);
        return player.TakeScreenshot(name, player.Find("MercenaryRoster/Preview"));
    };
    const auto armedImage = takeMercenaryImage("hero_signs_on");
    ASSERT_TRUE(CommSendChat(u"/item 24", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_COSTUME); });
    ASSERT_TRUE(CharCliEquipItem(FindItem(ITEM_TYPE_COSTUME)));
    player.WaitUntil([] { return !FindItem(ITEM_TYPE_COSTUME); });
    const auto costumeImage = takeMercenaryImage("hero_signs_on_festive");
    EXPECT_GT(GetDifferentFraction(armedImage, costumeImage), VISIBLE_FRACTION);
    CharCliSetDisplayFlags(0, DisplayBits(DISPLAY_COSTUME, DISPLAY_OUTSIDE));
    EXPECT_LT(GetDifferentFraction(armedImage, takeMercenaryImage("hero_signs_on_hidden")), VISIBLE_FRACTION)
        << "the player has hidden the costume outside of towns";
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

TEST(Heroes, RegistrationIsRefusedWithoutMercenarySlots) {
    Player player;
    EnterTown(player, "friend");
    FrameBroadcast(MercenariesOpened{});
    player.WaitForFrame("MercenaryRoster");
    player.Click("Register");
    player.WaitUntil([&] { return player.CanSee("no mercenary slot"); });
    player.TakeScreenshot("hero_no_slots");
}

// Skills, attributes and a secondary profession, which must persist on the next map.
TEST(Heroes, TemplateIsAppliedAndKept) {
    constexpr u32 FIRE_BOLT = 7, RANK = 4;
    Player player;
    EnterTown(player);
    player.ChooseInList("Party/LstHeroes", "Th1 Tamsin Reede");
    player.WaitUntil([] { return GetFirstHero() && CharCliAttribGetTotal(GetFirstHero()->agent); });
    PrefSetFlag(PREF_FLAG_DECK_SHOWS_ATTRIBUTES, true);
    FrameBroadcast(DeckBuilderToggle{GetFirstHero()->agent});
    player.WaitForFrame("DeckBuilder");
    player.Wait(800);
    player.TakeScreenshot("hero_deck");
    TemplateBuild build = TmplGetCurrentSkills(GetFirstHero()->agent);
    EXPECT_GT(build.skills.attribCount, 0u) << "heroes spend their first attribute points automatically";

    const ConstSkill & fireBolt = ConstSkillGet(FIRE_BOLT);
    const u32 secondSkill = build.skills.skills[1];
    build.skills = {
        build.skills.primary, fireBolt.profession, 1, {{fireBolt.attribute, RANK}}, {FIRE_BOLT, secondSkill}};
    const auto hasBuild = [&] {
        return GetFirstHero() && TmplGetCurrentSkills(GetFirstHero()->agent).skills == build.skills;
    };
    EXPECT_TRUE(TmplApplyBuild(GetFirstHero()->agent, build));
    player.WaitUntil(hasBuild);
    player.Wait(800);
    player.TakeScreenshot("hero_template");
    for (const u32 item :
         ItemCliGetBagItems(BAG_BACKPACK))  // players can equip heroes with weapons, not with armour
        if (item && ItemCliIsEquippable(item))
            EXPECT_EQ(GmItemEquipOnAgent(item, GetFirstHero()->agent),
                      ItemCliTypeGetEquipSlot(ItemCliGetData(item).type) <= EQUIP_OFF_HAND);

    TemplateBuild unspentBuild = build;
    unspentBuild.skills.attribCount = 0;
    EXPECT_TRUE(TmplApplyBuild(GetFirstHero()->agent, unspentBuild));
    const auto hasUnspentPoints = [] {
        const u32 agent = GetFirstHero() ? GetFirstHero()->agent : 0;
        return agent && CharCliAttribGetTotal(agent) &&
               CharCliAttribGetPointsAvail(agent) == CharCliAttribGetTotal(agent);
    };
    player.WaitUntil(hasUnspentPoints);
    EXPECT_TRUE(CharCliHeroKickFromParty(GetFirstHero()->heroId));
    player.WaitUntil([] { return !GetFirstHero(); });
    EXPECT_FALSE(player.CanSee("attribute points to spend. ("));
    player.ChooseInList("Party/LstHeroes", "Th/St1 Tamsin Reede");
    player.WaitUntil([&] { return player.CanSee("attribute points to spend. ("); });
    EXPECT_TRUE(hasUnspentPoints());
    EXPECT_TRUE(TmplApplyBuild(GetFirstHero()->agent, build));
    player.WaitUntil(hasBuild);
    TravelTo(player, WILDS);
    player.WaitUntil(hasBuild);
}
