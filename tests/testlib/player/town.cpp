#include "testlib/player/town.h"
#include "qv/char/chcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/gameworld.h"

static FrameId FindInTree(FrameId parent, FrameProc proc, const std::function<bool(FrameId)> & isMatch) {
    for (const FrameId child : FrameGetChildren(parent)) {
        if (FrameIsDestroying(child)) continue;
        if (FrameHasClass(child, proc) && isMatch(child)) return child;
        if (const FrameId found = FindInTree(child, proc, isMatch)) return found;
    }
    return FRAME_NONE;
}

FrameId FindFrame(FrameProc proc, const std::function<bool(FrameId)> & isMatch) {
    return FindInTree(FRAME_ROOT, proc, isMatch);
}

u32 FindVisibleAgent(AvMask mask, u32 ignoredAgent) {
    TArray<u32> agents;
    AvEnumAgents(mask, &agents);
    for (const u32 agent : agents)
        if (agent != ignoredAgent) return agent;
    return 0;
}

FrameId GameView() { return FindFrame(GmViewProc); }

FrameId WaitForArrival(Player & player) {
    constexpr u32 LOADING_FADE_MS = 2000;
    player.WaitUntil([] { return GameView() && CharCliAgentGetControlled(); });
    player.Wait(LOADING_FADE_MS);
    return GameView();
}

FrameId EnterTown(Player & player, const std::string & account) {
    player.Type("EditAccount", account + "@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.PressKey(OS_KEY_ENTER);
    return WaitForArrival(player);
}

FrameId TravelTo(Player & player, u32 map) {
    FrameBroadcast(TravelToDistrict{map, 0, 0, 0});
    player.WaitUntil([&] { return MissionCliGetMapId() == map; });
    return WaitForArrival(player);
}

void BoostDamage(Player & player) {
    constexpr f32 DAMAGE_FACTOR = 3;
    player.Servers().Run([&] {
        for (GameInstance & instance : player.Servers().Game().Instances())
            for (GamePlayer * gamePlayer : instance.players)
                if (GameAgent * agent = GameFindPlayerAgent(*gamePlayer)) agent->damageFactor = DAMAGE_FACTOR;
    });
}

u32 FindItem(u32 type, u32 after) {
    bool isSearching = !after;
    for (u32 bag = 0; bag < BAG_MATERIALS; ++bag)
        for (const u32 item : ItemCliGetBagItems(bag)) {
            if (item && isSearching && ItemCliGetData(item).type == type) return item;
            isSearching |= item == after;
        }
    return 0;
}
FrameId FindItemFrame(u32 item) {
    return FindFrame(InvSlotProc, [=](FrameId slot) { return InvSlotGetItem(slot) == item; });
}

static void Post(u32 type, Coord2i pixel, u32 code) {
    OsInputPostEvent({type, pixel.x, pixel.y, code, 0, nullptr});
}

void HoldKey(Player & player, u32 key, u32 ms) {
    Post(OS_INPUT_KEY_DOWN, {0, 0}, key);
    player.Wait(ms);
    Post(OS_INPUT_KEY_UP, {0, 0}, key);
    player.Wait(20);
}

void HoldMouseButton(Player & player, Coord2i pixel, FrameButton button, u32 ms) {
    Post(OS_INPUT_MOUSE_MOVE, pixel, 0);
    player.Wait(20);
    Post(OS_INPUT_BUTTON_DOWN, pixel, button);
    player.Wait(ms);
    Post(OS_INPUT_BUTTON_UP, pixel, button);
    player.Wait(20);
}

void DragMouse(Player & player, Coord2i from, Coord2i delta, FrameButton button) {
    constexpr i32 STEPS = 10;
    Post(OS_INPUT_MOUSE_MOVE, from, 0);
    player.Wait(20);
    Post(OS_INPUT_BUTTON_DOWN, from, button);
    for (i32 i = 1; i <= STEPS; ++i) {
        player.Wait(20);
        Post(OS_INPUT_MOUSE_MOVE, {delta.x / STEPS, delta.y / STEPS}, 0);
    }
    player.Wait(20);
    Post(OS_INPUT_BUTTON_UP, from, button);
    player.Wait(20);
}

void TurnWheel(Player & player, i32 steps, Coord2i pixel) {
    constexpr i32 WHEEL_UNITS_PER_STEP = 120;
    Post(OS_INPUT_WHEEL, pixel, static_cast<u32>(steps * WHEEL_UNITS_PER_STEP));
    player.Wait(100);
}
