// Heroes on the way with their player: their commanders, their clothes, the stylist and the register of mercenaries.
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/hero/gmdress.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"

static const HeroEntry * Hero() {
    u32 cursor = 0;
    return CharCliHeroEnum(&cursor);
}
TEST(Heroes, AreCommanded) {
    Player player;
    EnterTown(player);
    player.Choose("Party/LstHeroes", "Th8 Tamsin Reede");
    player.Until([] { return PartyCliGetHeroCount() == 1; });
    const u32 hero = Hero()->hero;
    FrameBroadcast(HeroCommanderOpen{hero});
    player.Await("AgentCommander0");
    EXPECT_EQ(Hero()->mode, 1u);
    FrameBroadcast(HeroCommanderToggle{hero});
    player.Until([&] { return !player.Find("AgentCommander0"); });

    GoTo(player, WILDS);
    player.Until([] { return Hero() && CharCliAgentGetControlled(); });
    FrameBroadcast(HeroCommanderOpen{hero});
    player.Await("AgentCommander0");
    player.Wait(800);
    player.Picture("hero_commander");
    CharCliHeroSetAiMode(Hero()->agent, 2);
    player.Until([] { return Hero()->mode == 2; });

    // His pet has a window of its own.
    u32 cursor = 0;
    player.Until([&] { return cursor = 0, CharCliPetEnum(&cursor) != nullptr; });
    cursor = 0;
    FrameBroadcast(PetCommanderOpen{CharCliPetEnum(&cursor)->agent});
    player.Wait(800);
    player.Picture("hero_pet");
    player.Key('I');
    player.Await("Inventory");
    player.Wait(800);
    player.Picture("hero_inventory");
}

TEST(Heroes, LooksAndMercenaries) {
    Player player;
    EnterTown(player);
    const u32 former = GmDressGetOwnLook();
    FrameBroadcast(StylistOpened{});
    player.Await("HairStyle");
    player.Wait(1500);
    player.Picture("hero_stylist");
    player.Click("Surprise me");
    player.Click("Keep it");
    player.Click("Yes");
    player.Until([&] { return GmDressGetOwnLook() != former; });

    FrameBroadcast(MercenariesOpened{});
    player.Await("MercenaryRoster");
    player.Wait(1500);
    player.Click("Sign on");
    const u32 hero = ConstCharMercenaryHero(0);
    player.Until([=] { return CharCliHeroDataGet(hero) && CharCliHeroDataGet(hero)->hasName; });
    player.Wait(800);
    player.Picture("hero_mercenaries");
    player.Click("Let go");
    player.Type("EdtName", "nobody");
    EXPECT_FALSE(FrameIsEnabled(player.Find("Delete")));
    player.Type("EdtName", Narrow(CharCliPlayerGetCharName(MissionCliGetPlayerId())));
    player.Click("Delete");
    player.Until([=] { return !CharCliHeroDataGet(hero) || !CharCliHeroDataGet(hero)->model[1]; });
}
