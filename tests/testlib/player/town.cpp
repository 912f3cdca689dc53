#include "testlib/player/town.h"
#include "qv/char/chcli.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/uiapi.h"

static FrameId FindClass(FrameId parent, FrameProc proc) {
    for (FrameId child = FrameGetRelative(parent, FRAME_FIRST); child;
         child = FrameGetRelative(parent, FRAME_NEXT, child)) {
        if (FrameHasClass(child, proc) && !FrameIsDestroying(child)) return child;
        if (const FrameId found = FindClass(child, proc)) return found;
    }
    return FRAME_NONE;
}

FrameId GameView() { return FindClass(FRAME_ROOT, GmViewProc); }

static FrameId Arrive(Player & player) {
    constexpr u32 LOADING_FADES_MS = 2000;
    player.Until([] { return GameView() && CharCliAgentGetControlled(); });
    player.Wait(LOADING_FADES_MS);
    return GameView();
}

FrameId EnterTown(Player & player) {
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.Key(OS_KEY_ENTER);
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Key(OS_KEY_ENTER);
    return Arrive(player);
}

FrameId GoTo(Player & player, u32 map) {
    FrameBroadcast(TravelToDistrict{map, 0, 0, 0});
    player.Until([&] { return MissionCliGetMapId() == map && !MissionCliIsConnecting(); });
    return Arrive(player);
}
