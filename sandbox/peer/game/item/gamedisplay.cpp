// Which pieces of equipment a character shows, in towns and outside. Saved with the character.
#include "qv/char/chclidisplay.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclidisplay.h"
#include "sandbox/peer/game/item/gameitems.h"

static constexpr char SAVE_KEY_DISPLAY[] = "display";
static constexpr u32 ALL_FLAGS = DisplayBits(DISPLAY_PIECES, 1) - 1,
                     CAPE_FLAGS = DisplayBits(DISPLAY_CAPE, DISPLAY_IN_OUTPOSTS | DISPLAY_OUTSIDE);

static void SaveDisplayFlags(GameCharacter & character, u32 flags) {
    character.saveData[SAVE_KEY_DISPLAY].assign(1, static_cast<char>(flags));
}
static u32 GetDisplayFlags(const GamePlayer & player) {
    const auto savedData = player.character->saveData.find(SAVE_KEY_DISPLAY);
    return savedData == player.character->saveData.end() || savedData->second.empty()
               ? ALL_FLAGS
               : static_cast<u8>(savedData->second[0]);
}
void GameHideCape(GameCharacter & newCharacter) { SaveDisplayFlags(newCharacter, ALL_FLAGS & ~CAPE_FLAGS); }

u32 GameGetDisplayFlag(u32 map) { return GameIsOutpost(map) ? DISPLAY_IN_OUTPOSTS : DISPLAY_OUTSIDE; }
static bool IsVisible(const GamePlayer & player, DisplayPiece piece, u32 displayFlag) {
    return GetDisplayFlags(player) & DisplayBits(piece, displayFlag);
}
bool GameIsEquipmentShown(const GamePlayer & player, u32 slot, u32 displayFlag) {
    switch (slot) {
    case EQUIP_HEAD: return IsVisible(player, DISPLAY_HEAD, displayFlag);
    case EQUIP_COSTUME: return IsVisible(player, DISPLAY_COSTUME, displayFlag);
    case EQUIP_COSTUME_HEAD: return IsVisible(player, DISPLAY_COSTUME_HEAD, displayFlag);
    default: return true;
    }
}

static void SendDisplayFlags(GamePlayer & player) {
    player.Send(DisplayFlagsMsg{.flags = GetDisplayFlags(player)});
}

// Sends the viewer whether this character shows the guild's cape.
static void SendCapeVisibility(GamePlayer & viewer, const GameAgent & agent) {
    if (agent.player)  // the cape shows the colors of the guild
        viewer.Send(CharUpdateMsg{
            .kind = CHAR_UPDATE_COLORS,
            .agent = agent.id,
            .value = IsVisible(*agent.player, DISPLAY_CAPE, GameGetDisplayFlag(viewer.instance->key.map))});
}

static void OnSetDisplayFlags(GamePlayer & player, const DisplaySetFlags & request) {
    const u32 flags = (GetDisplayFlags(player) & ~request.mask) | (request.flags & request.mask);
    SaveDisplayFlags(*player.character, flags);
    SendDisplayFlags(player);
    GameBroadcastProperty(player, SendCapeVisibility);
    GameRefreshOutfit(player);
}
void GameShowCape(GamePlayer & player) {
    OnSetDisplayFlags(player, {.flags = CAPE_FLAGS, .mask = CAPE_FLAGS});
}

static const GameHandler HANDLERS[] = {GameHandles<OnSetDisplayFlags>()};
const PeerTopic PEER_CHCLIDISPLAY = {
    .handlers = HANDLERS, .onMapLoaded = SendDisplayFlags, .onAgentSent = SendCapeVisibility};
