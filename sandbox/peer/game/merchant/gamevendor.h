// gamevendor.h - merchants, and the steps that all their services share.
//
// A player can only use the services of the merchant with whom the player has talked last, and who is near.
#pragma once
#include "qv/state/msg/chclivendor.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gametownspeople.h"

// One bit for each service of a guild hall that a merchant can provide (GameTownsperson::guildService).
constexpr u32 GAME_HIRABLE_SERVICE_BITS = 0x372;

constexpr u32 VENDOR_SUCCESS = 0;  // all other results are of VendorError

// Begins the offers of a merchant, and ends those of the previous one.
void GameBeginOffers(GamePlayer & player, const GameAgent & merchant);
void GameOfferService(GamePlayer & player, ServiceOfferMsg offer);  // sets the offer's agent and isNew
// Provides the service from anywhere.
void GameProvideByCommand(GamePlayer & player, const GameNpcService & service);
bool GameIsServiceAvailable(GamePlayer & player, u32 service);
// Sends an item for sale, and returns its id. Only this service sells it; CHAR_SERVICES: none does.
u32 GameAddGoods(GamePlayer & player, GameItem item, u32 service = CHAR_SERVICES);
// Offers to buy and sell items of this kind in lots. Each trade changes the price.
constexpr u32 GAME_SOLD_SINGLY = 1;  // a lot size
void GameOfferTrading(GamePlayer & player, TraderKind kind, u32 lotSize,
                      std::initializer_list<GameItem> goods);

void GameSendServiceDone(GamePlayer & player, u32 service);
void GameSendServiceRefusal(GamePlayer & player, u32 service, u32 error);  // VendorError
