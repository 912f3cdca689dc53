#include "sandbox/peer/game/hero/gamemercenary.h"
#include "qv/char/chclidisplay.h"
#include "qv/const/constchar.h"
#include "sandbox/peer/server/peeraccount.h"
#include <cstring>

constexpr char SAVE_KEY_MERCENARIES[] = "mercenaries";

static std::string & GetSavedMercenaries(GamePlayer & player) {  // tests have characters without an account
    return player.account ? player.account->saveData[SAVE_KEY_MERCENARIES]
                          : player.character->saveData["own mercenaries"];
}

static void SaveMercenaries(GamePlayer & player, const GameMercenaries & mercenaries) {
    std::string & savedData = GetSavedMercenaries(player) = "";
    for (const auto & [slot, mercenary] : mercenaries) {
        savedData.append(reinterpret_cast<const char *>(&slot), sizeof(slot));
        savedData.append(reinterpret_cast<const char *>(&mercenary), sizeof(mercenary));
    }
}

static GameMercenary MakeMercenaryFromPlayer(GamePlayer & player, u32 registrationId) {
    GameMercenary mercenary = {.registrationId = registrationId, .appearance = player.character->appearance};
    GameCopyText(mercenary.name, player.character->name.c_str());
    GameOutfit equipment = GameGetOutfit(player);
    if (equipment.empty())
        equipment = GameGetStarterEquipment(
            CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, mercenary.appearance));
    for (const GameItem & item : equipment) {  // without upgrades, so that they cannot be duplicated
        const bool isCopied =  // costumes cannot be unequipped by mercenaries: copy only visible ones
            item.equipSlot < EQUIP_COSTUME ? item.equipSlot >= EQUIP_CHEST
                                           : GameIsEquipmentShown(player, item.equipSlot, DISPLAY_OUTSIDE);
        if (isCopied) mercenary.clothes[item.equipSlot] = {item.def, item.color};
    }
    return mercenary;
}

static u32 GetNextRegistrationId(const GameMercenaries & mercenaries) {
    u32 lastRegistrationId = 0;
    for (const auto & [slot, mercenary] : mercenaries)
        lastRegistrationId = std::max(lastRegistrationId, mercenary.registrationId);
    return lastRegistrationId + 1;
}

// Older versions saved the slots with each character, one letter per mercenary: 'a' for slot 0.
static void ImportOldMercenaries(GamePlayer & player, GameMercenaries * mercenaries) {
    const std::string letters = std::exchange(player.character->saveData[SAVE_KEY_MERCENARIES], "");
    for (const char letter : letters) {
        u32 slot = static_cast<u32>(letter - 'a');
        if (mercenaries->contains(slot))
            for (slot = 0; mercenaries->contains(slot);) ++slot;
        if (slot < MERCENARIES)
            mercenaries->emplace(slot, MakeMercenaryFromPlayer(player, GetNextRegistrationId(*mercenaries)));
    }
    if (!letters.empty()) SaveMercenaries(player, *mercenaries);
}

GameMercenaries GameGetMercenaries(GamePlayer & player) {
    constexpr usize ENTRY_BYTES = sizeof(u32) + sizeof(GameMercenary);
    const std::string & savedData = GetSavedMercenaries(player);
    GameMercenaries mercenaries;
    for (usize offset = 0; offset + ENTRY_BYTES <= savedData.size(); offset += ENTRY_BYTES)
        mercenaries[MemLoad<u32>(savedData.data() + offset)] =
            MemLoad<GameMercenary>(savedData.data() + offset + sizeof(u32));
    ImportOldMercenaries(player, &mercenaries);
    return mercenaries;
}

void GameSetMercenary(GamePlayer & player, u32 slot, bool isRegistered) {
    GameMercenaries mercenaries = GameGetMercenaries(player);
    const u32 registrationId = GetNextRegistrationId(mercenaries);
    mercenaries.erase(slot);
    if (isRegistered) mercenaries.emplace(slot, MakeMercenaryFromPlayer(player, registrationId));
    SaveMercenaries(player, mercenaries);
}
