// What lies on the ground: it is seen when it falls there, and lies there until somebody has bent down for it.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "testlib/player/town.h"

static u32 FindOne(AvMask mask) {  // 0: none is seen
    TArray<u32> agents;
    AvEnumAgents(mask, &agents);
    return agents.IsEmpty() ? 0 : agents[0];
}

static void PickUp(Player & player, u32 item) {
    bool isTakenSlowly = false;
    CharCliPickUp(item, false);
    player.Until([&] {
        isTakenSlowly |= AvGetType(item) == AV_TYPE_ITEM && !AgentValidate(item);
        return AvGetType(item) == AV_TYPE_NONE;
    });
    EXPECT_TRUE(isTakenSlowly) << "it was gone before he had bent down";
}

TEST(Finds, FallOutOfChestsAndBeasts) {
    Player player;
    EnterTown(player);
    const u32 chest = FindOne(AV_TYPE_GADGET);
    ASSERT_TRUE(chest && !FindOne(AV_TYPE_ITEM));
    u32 item = 0;
    CharCliUseGadget(chest, false);
    player.Until([&] { return (item = FindOne(AV_TYPE_ITEM)) != 0; });
    PickUp(player, item);

    GoTo(player, WILDS);
    MakeStrong(player);
    const u32 beast = AvTargetNearest(AvMaskOf(CHAR_ANIMAL) | AvMaskOf(CHAR_ENEMY));
    ASSERT_TRUE(beast);
    CharCliAttack(beast, false);
    player.Until([&] { return (item = FindOne(AV_TYPE_ITEM)) != 0; });
    EXPECT_TRUE(AvGetCharFlags(beast) & CHAR_STATUS_DEAD) << "it lay there before the last blow was seen";
    PickUp(player, item);
}
