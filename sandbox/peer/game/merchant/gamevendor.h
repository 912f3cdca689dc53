// gamevendor.h - merchants, and the steps that all their services share.
//
// A player can only use the services of the merchant with whom the player has talked last, and who is near.
#pragma once
#include "qv/state/msg/chclivendor.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gamepeople.h"

constexpr u32 VENDOR_SUCCESS = 0;  // all other results are of VendorError

struct GameMerchant {
    u32 townPlace;  // TownPlaceId
    GameClass npcClass;
    const char16_t * name;
    const char16_t * jobTitle;
    void (*offerServices)(GamePlayer & player);  // calls GameOfferService for each service
};
void GameAddMerchant(GameInstance & instance, const GameMerchant & merchant);  // to the place in the town
// Opens the merchant's window from anywhere.
void GameOpenMerchantByCommand(GamePlayer & player, const GameMerchant & merchant);

// One bit for each service of a guild hall that a merchant can provide.
constexpr u32 GAME_HIRABLE_SERVICE_BITS = 0x372;
void GameAddHiredMerchant(GameInstance & hall, u32 service);

void GameOfferService(GamePlayer & player, ServiceOfferMsg offer);  // sets the offer's agent and isNew
bool GameIsServiceAvailable(GamePlayer & player, u32 service);
// Sends an item for sale, and returns its id. Only this service sells it; CHAR_SERVICES: none does.
u32 GameAddGoods(GamePlayer & player, GameItem item, u32 service = CHAR_SERVICES);
// Offers to buy and sell items of this kind in lots. Each trade changes the price.
constexpr u32 GAME_SOLD_SINGLY = 1;  // a lot size
void GameOfferTrading(GamePlayer & player, TraderKind kind, u32 lotSize,
                      std::initializer_list<GameItem> goods);

void GameSendServiceDone(GamePlayer & player, u32 service);
void GameSendServiceRefusal(GamePlayer & player, u32 service, u32 error);  // VendorError
