// What lies on the ground: it is seen when it falls there, and lies there until somebody has bent down for it.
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

static u32 PutBeast(Player & player, const Coord2f & at) {  // 0: there is none
    u32 beast = 0;
    player.Servers().Run([&] {
        for (GameInstance & here : player.Servers().Game().Instances())
            for (auto & [id, agent] : GameGetWorld(here).agents)
                if (!beast && !here.players.empty() && agent.team == GAME_TEAM_MONSTERS)
                    GameTeleport(here, agent, {at.x, at.y}), beast = id;
    });
    return beast;
}

// The key that attacks opens what he has chosen by another, though there is a beast far behind it.
static void OpenByKey(Player & player, u32 chest) {
    constexpr f32 BEHIND = 600;
    const Coord3f at = AvGetPosition(chest);
    CharCliGoToPoint({at.x + 60, at.y - 60});
    player.Until([&] {
        const Coord3f way = AvGetPosition(CharCliAgentGetControlled()) - at;
        return std::hypot(way.x, way.y) < 100;
    });
    player.Wait(1000);
    const Coord2f & ahead = AvGetCameraDir2d();
    const u32 beast = PutBeast(player, {at.x + BEHIND * ahead.x, at.y + BEHIND * ahead.y});
    player.Until([] { return AvFilter(AvSelectGetAutoTarget(), AvAllegianceMask(CHAR_ENEMY)); });
    player.Key(GmGetActionKey(CONST_KEY_TARGET_NEAREST_ITEM));
    EXPECT_EQ(AvSelectGetTarget(), chest);
    player.Key(GmGetActionKey(CONST_KEY_INTERACT));
    u32 item = 0;
    player.Until([&] { return (item = AvTargetNearest(AV_TYPE_ITEM)) != 0; });
    player.Key(GmGetActionKey(CONST_KEY_INTERACT));
    player.Until([&] { return AvGetType(item) == AV_TYPE_NONE; });
    EXPECT_TRUE(AvValidate(beast) && AvGetHealth(beast).fraction == 1) << "he has struck it";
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
    BoostDamage(player);
    OpenByKey(player, FindOne(AV_TYPE_GADGET));
    const u32 beast = AvTargetNearest(AvAllegianceMask(CHAR_ANIMAL) | AvAllegianceMask(CHAR_ENEMY));
    ASSERT_TRUE(beast);
    CharCliAttack(beast, false);
    player.Until([&] { return (item = FindOne(AV_TYPE_ITEM)) != 0; });
    EXPECT_TRUE(AvGetCharFlags(beast) & CHAR_STATUS_DEAD) << "it lay there before the last blow was seen";
    PickUp(player, item);
}
