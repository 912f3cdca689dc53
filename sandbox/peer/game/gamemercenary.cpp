#include "sandbox/peer/game/gamemercenary.h"
#include "qv/const/constchar.h"
#include "sandbox/peer/server/peeraccount.h"
#include <cstring>

constexpr char BLOCK[] = "mercenaries";

static std::string & BlockOf(GamePlayer & player) {  // without an account, as in tests, his own
    return player.account ? player.account->saveData[BLOCK] : player.character->saveData["own mercenaries"];
}

static void Save(GamePlayer & player, const GameMercenaries & all) {
    std::string & block = BlockOf(player) = "";
    for (const auto & [slot, one] : all) {
        block.append(reinterpret_cast<const char *>(&slot), sizeof(slot));
        block.append(reinterpret_cast<const char *>(&one), sizeof(one));
    }
}

static GameMercenary CopyOf(GamePlayer & player, u32 number) {
    GameMercenary one = {.number = number, .look = player.character->appearance};
    GameCopyText(one.name, player.character->name.c_str());
    GameOutfit worn = GameGetOutfit(player);
    if (worn.empty())
        worn = GameGetStartingGear(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, one.look));
    for (const GameItem & thing : worn) {  // no upgrade comes out of it twice
        const bool isTaken =  // a costume, which he could never take off, only if one sees it on the way
            thing.worn < EQUIP_COSTUME ? thing.worn >= EQUIP_CHEST : GameIsShown(player, thing.worn, false);
        if (isTaken) one.clothes[thing.worn] = {thing.def, thing.color};
    }
    return one;
}

static u32 NextNumber(const GameMercenaries & all) {
    u32 last = 0;
    for (const auto & [slot, one] : all) last = std::max(last, one.number);
    return last + 1;
}

// Older servers kept them with each character, a letter a place.
static void TakeOver(GamePlayer & player, GameMercenaries * all) {
    const std::string letters = std::exchange(player.character->saveData[BLOCK], "");
    for (const char letter : letters) {
        u32 slot = static_cast<u32>(letter - 'a');
        if (all->contains(slot))
            for (slot = 0; all->contains(slot);) ++slot;
        if (slot < MERCENARIES) all->emplace(slot, CopyOf(player, NextNumber(*all)));
    }
    if (!letters.empty()) Save(player, *all);
}

GameMercenaries GameGetMercenaries(GamePlayer & player) {
    constexpr usize ROW = sizeof(u32) + sizeof(GameMercenary);
    const std::string & block = BlockOf(player);
    GameMercenaries all;
    for (usize at = 0; at + ROW <= block.size(); at += ROW)
        all[MemLoad<u32>(block.data() + at)] = MemLoad<GameMercenary>(block.data() + at + sizeof(u32));
    TakeOver(player, &all);
    return all;
}

void GameSetMercenary(GamePlayer & player, u32 slot, bool isThere) {
    GameMercenaries all = GameGetMercenaries(player);
    const u32 number = NextNumber(all);
    all.erase(slot);
    if (isThere) all.emplace(slot, CopyOf(player, number));
    Save(player, all);
}
