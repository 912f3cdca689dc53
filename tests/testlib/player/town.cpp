#include "testlib/player/town.h"
#include "qv/char/chcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/gameworld.h"

static FrameId FindBelow(FrameId parent, FrameProc proc, const std::function<bool(FrameId)> & isWanted) {
    for (const FrameId child : FrameGetChildren(parent)) {
        if (FrameIsDestroying(child)) continue;
        if (FrameHasClass(child, proc) && isWanted(child)) return child;
        if (const FrameId found = FindBelow(child, proc, isWanted)) return found;
    }
    return FRAME_NONE;
}

FrameId FindFrame(FrameProc proc, const std::function<bool(FrameId)> & isWanted) {
    return FindBelow(FRAME_ROOT, proc, isWanted);
}

FrameId GameView() { return FindFrame(GmViewProc); }

FrameId Arrive(Player & player) {
    constexpr u32 LOADING_FADES_MS = 2000;
    player.Until([] { return GameView() && CharCliAgentGetControlled(); });
    player.Wait(LOADING_FADES_MS);
    return GameView();
}

FrameId EnterTown(Player & player, const std::string & account) {
    player.Type("EditAccount", account + "@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.Key(OS_KEY_ENTER);
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Key(OS_KEY_ENTER);
    return Arrive(player);
}

FrameId GoTo(Player & player, u32 map) {
    FrameBroadcast(TravelToDistrict{map, 0, 0, 0});
    player.Until([&] { return MissionCliGetMapId() == map; });
    return Arrive(player);
}

void BoostDamage(Player & player) {
    constexpr f32 STRENGTH = 3;
    player.Servers().Run([&] {
        for (GameInstance & instance : player.Servers().Game().Instances())
            for (GamePlayer * each : instance.players)
                if (GameAgent * agent = GameFindPlayerAgent(*each)) agent->damageFactor = STRENGTH;
    });
}

u32 FindItem(u32 type, u32 after) {
    bool isPast = !after;
    for (u32 bag = 0; bag < BAG_MATERIALS; ++bag)
        for (const u32 item : ItemCliGetBagItems(bag)) {
            if (item && isPast && ItemCliGetData(item).type == type) return item;
            isPast |= item == after;
        }
    return 0;
}
FrameId FindItemFrame(u32 item) {
    return FindFrame(InvSlotProc, [=](FrameId slot) { return InvSlotGetItem(slot) == item; });
}

static void Post(u32 type, Coord2i pixel, u32 code) {
    OsInputPostEvent({type, pixel.x, pixel.y, code, 0, nullptr});
}

void Hold(Player & player, u32 key, u32 ms) {
    Post(OS_INPUT_KEY_DOWN, {0, 0}, key);
    player.Wait(ms);
    Post(OS_INPUT_KEY_UP, {0, 0}, key);
    player.Wait(20);
}

void Press(Player & player, Coord2i pixel, FrameButton button, u32 ms) {
    Post(OS_INPUT_MOUSE_MOVE, pixel, 0);
    player.Wait(20);
    Post(OS_INPUT_BUTTON_DOWN, pixel, button);
    player.Wait(ms);
    Post(OS_INPUT_BUTTON_UP, pixel, button);
    player.Wait(20);
}

void Pull(Player & player, Coord2i from, Coord2i by, FrameButton button) {
    constexpr i32 STEPS = 10;
    Post(OS_INPUT_MOUSE_MOVE, from, 0);
    player.Wait(20);
    Post(OS_INPUT_BUTTON_DOWN, from, button);
    for (i32 i = 1; i <= STEPS; ++i) {
        player.Wait(20);
        Post(OS_INPUT_MOUSE_MOVE, {by.x / STEPS, by.y / STEPS}, 0);
    }
    player.Wait(20);
    Post(OS_INPUT_BUTTON_UP, from, button);
    player.Wait(20);
}

void Wheel(Player & player, i32 steps, Coord2i pixel) {
    constexpr i32 STEP = 120;
    Post(OS_INPUT_WHEEL, pixel, static_cast<u32>(steps * STEP));
    player.Wait(100);
}
