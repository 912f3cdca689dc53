// gamevendor.h - townsfolk who trade in the sandbox, and what their deals have in common.
//
// A merchant is a place, a name, and what he offers to whoever talks to him. A deal counts only with the one that the
// player talks to.
#pragma once
#include "qv/state/msg/chclivendor.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"

struct GameMerchant {
    u32 place;  // TownPlaceId
    GameClass kind;
    const char16_t * name;
    const char16_t * calling;
    void (*offer)(GamePlayer & player);  // calls GameVendorOffer for each service
};
void GameVendorAdd(GameInstance & instance, const GameMerchant & merchant);  // into his place in the town
void GameVendorCall(GamePlayer & player, const GameMerchant & merchant);     // he comes to the player

// Who can be hired for a guild's hall: a bit for each service that there is somebody for.
constexpr u32 GAME_HIRED = 0x172;
void GameVendorHire(GameInstance & hall, u32 service);  // he takes his place there

void GameVendorOffer(GamePlayer & player, ServiceOfferMsg offer);  // its merchant and isNew are filled in
bool GameVendorOffers(GamePlayer & player, u32 service);           // the one that he talks to, and he is near
// Described to him; gives its number. Only that service sells it; CHAR_SERVICES: none does.
u32 GameVendorGood(GamePlayer & player, GameItem thing, u32 service = CHAR_SERVICES);
// He buys and sells, by so many at once, what is of that kind: at prices that change with each deal.
void GameVendorTrade(GamePlayer & player, TraderKind kind, u32 lot, std::initializer_list<GameItem> things);

void GameVendorDone(GamePlayer & player, u32 service);
void GameVendorRefuse(GamePlayer & player, u32 service, u32 error);  // VendorError
