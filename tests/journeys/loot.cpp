// Items on the ground: they appear when the monster's death or the chest's opening is visible, and vanish when the character has
// bent down to take them.
#include "engine/agent/agent.h"
#include "engine/gr/math/grvec.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avview.h"
#include "qv/char/chclimove.h"
#include "qv/const/constkey.h"
#include "qv/ui/game/controls/gmhud.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/town.h"
#include <cmath>

static void PickUp(Player & player, u32 item) {
    bool isPickUpVisible = false;
    CharCliPickUp(item, false);
    player.WaitUntil([&] {
        isPickUpVisible |= AvGetType(item) == AV_TYPE_ITEM && !AgentValidate(item);
        return AvGetType(item) == AV_TYPE_NONE;
    });
    EXPECT_TRUE(isPickUpVisible) << "the item vanished before the character had bent down";
}

// Moves a monster to this position. Returns 0 if the map has none.
static u32 PlaceMonster(Player & player, const Coord2f & position) {
    u32 monster = 0;
    player.Servers().Run([&] {
        for (GameInstance & instance : player.Servers().Game().Instances())
            for (auto & [id, agent] : GameGetWorld(instance).agents)
                if (!monster && !instance.players.empty() && agent.team == GAME_TEAM_MONSTERS)
                    GameTeleport(instance, agent, {position.x, position.y}), monster = id;
    });
    return monster;
}

// The key that interacts opens the selected chest, although there is a monster behind it.
static void OpenChestByKey(Player & player, u32 chest, u32 bundle) {
    constexpr f32 DISTANCE = 600;
    const Coord3f position = AvGetPosition(chest);
    CharCliGoToPoint({position.x + 60, position.y - 60});
    player.WaitUntil([&] {
        const Coord3f offset = AvGetPosition(CharCliAgentGetControlled()) - position;
        return std::hypot(offset.x, offset.y) < 100;
    });
    player.Wait(1000);
    const Coord2f & cameraDirection = AvGetCameraDir2d();
    const u32 monster = PlaceMonster(
        player, {position.x + DISTANCE * cameraDirection.x, position.y + DISTANCE * cameraDirection.y});
    player.WaitUntil([] { return AvFilter(AvSelectGetAutoTarget(), AvAllegianceMask(CHAR_ENEMY)); });
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_ITEM));
    EXPECT_EQ(AvSelectGetTarget(), chest);
    player.PressKey(GmGetActionKey(CONST_KEY_INTERACT));
    player.WaitUntil([&] { return FindVisibleAgent(AV_TYPE_ITEM, bundle) != 0; });
    const u32 item = AvTargetNearest(AV_TYPE_ITEM);
    EXPECT_NE(item, bundle);
    player.PressKey(GmGetActionKey(CONST_KEY_INTERACT));
    player.WaitUntil([&] { return AvGetType(item) == AV_TYPE_NONE; });
    EXPECT_TRUE(AvValidate(monster) && AvGetHealth(monster).fraction == 1) << "the monster was attacked";
}

TEST(Loot, AppearsAfterChestsOpenAndMonstersDie) {
    Player player;
    EnterTown(player);
    const u32 chest = FindVisibleAgent(AV_TYPE_GADGET);
    ASSERT_TRUE(chest && !FindVisibleAgent(AV_TYPE_ITEM));
    u32 item = 0;
    CharCliUseGadget(chest, false);
    player.WaitUntil([&] { return (item = FindVisibleAgent(AV_TYPE_ITEM)) != 0; });
    PickUp(player, item);

    TravelTo(player, WILDS);
    BoostDamage(player);
    u32 bundle = 0;  // lies beside the road
    player.WaitUntil([&] { return (bundle = FindVisibleAgent(AV_TYPE_ITEM)) != 0; });
    OpenChestByKey(player, FindVisibleAgent(AV_TYPE_GADGET), bundle);
    const u32 monster = AvTargetNearest(AvAllegianceMask(CHAR_ANIMAL) | AvAllegianceMask(CHAR_ENEMY));
    ASSERT_TRUE(monster);
    CharCliAttack(monster, false);
    player.WaitUntil([&] { return (item = FindVisibleAgent(AV_TYPE_ITEM, bundle)) != 0; });
    EXPECT_TRUE(AvGetCharFlags(monster) & CHAR_STATUS_DEAD)
        << "the item appeared before the monster's death was visible";
    PickUp(player, item);
}
