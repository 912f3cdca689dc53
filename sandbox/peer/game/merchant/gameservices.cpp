// Services that sell no items: training, unlocks, guild services, factions, and display names.
#include "qv/char/chcli.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constguild.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/constupgrade.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chcliservice.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/merchant/gamevendor.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstdlib>

namespace {

struct Services {
    static constexpr Topic TOPIC = TOPIC_CHCLISERVICE;

    std::map<u32, u32> offeredUpgrades;  // rows of ConstItemPvpGetUnlock, by item
};
constexpr u32 GUILD_PRICE = 100, TABARD_PRICE = 2000, UPGRADE_UNLOCK_COST = 250;
constexpr char SAVE_KEY_HIRED[] = "hall", SAVE_KEY_NAME[] = "name";

std::string & GetSavedData(GamePlayer & player, const char * saveKey) {
    return player.account ? player.account->saveData[saveKey] : player.character->saveData[saveKey];
}

}  // namespace

// --- offers

static void OfferTraining(GamePlayer & player, GameAgent & trainer) {
    GameBeginOffers(player, trainer);
    ServiceOfferMsg offer = {.service = SERVICE_LEARN_SKILL, .lotSize = 1};
    const std::vector<u32> skills = GameGetLearnableSkills(player);
    if (skills.empty())
        return GameShowDialog(player, trainer, "You already know everything I can teach you.",
                              {{DIALOG_BYE, "Farewell."}});
    for (const u32 skill : skills) {
        if (offer.items.count == SERVICE_ITEMS) break;
        offer.items.items[offer.items.count++] = skill;
        offer.flags.items[offer.flags.count++] = GameHasUnlocked(player, UNLOCK_SKILL, skill);
    }
    GameOfferService(player, offer);
}

static void SendUnlockableHeroes(GamePlayer & player) {
    ServiceHeroesMsg msg = {};
    for (u32 heroId = 1; heroId < HEROES; ++heroId)
        if (const ConstHero & heroData = ConstHeroGet(heroId); heroData.cost)
            msg.heroes.items[msg.heroes.count++] = {.hero = heroId,
                                                    .profession = static_cast<u8>(heroData.profession),
                                                    .isUnlocked = GameHasHero(player, heroId),
                                                    .model = {0, GameGetHeroClassId(heroId)}};
    player.Send(msg);
}
// Clients show upgrades without a cost as unlocked.
static u32 AddUpgradeSample(GamePlayer & player, u32 unlockId) {
    const u32 cost = GameHasUnlocked(player, UNLOCK_ITEM, unlockId) ? 0 : UPGRADE_UNLOCK_COST;
    const u32 itemId = GameAddGoods(player, {.unlockCost = cost, .unlocks = {static_cast<u16>(unlockId)}});
    player.states.Get<Services>().offeredUpgrades[itemId] = unlockId;
    return itemId;
}
static void SendPvpUpgrades(GamePlayer & player, u32 itemType) {
    ServiceItemsMsg msg = {};
    for (u32 unlockId = 1; unlockId < ITEM_PVP_UNLOCKS; ++unlockId) {
        const ConstPvpUnlock & unlock = ConstItemPvpGetUnlock(unlockId);
        // Inscriptions fit all weapons, and have a page of their own.
        const bool isOnPage = unlock.kind == PVP_INSCRIPTION ? unlock.itemType == itemType
                                                             : ConstUpgradeFitsPvp(unlock.itemType, itemType);
        if (unlock.file && isOnPage) msg.items.items[msg.items.count++] = AddUpgradeSample(player, unlockId);
    }
    player.Send(msg);
}
static void SendUnlockableSkills(GamePlayer & player, u32 profession) {
    ServiceSkillsMsg msg = {};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        if (!ConstSkillGet(skill).isUnlockable || ConstSkillGet(skill).profession != profession) continue;
        auto & list = GameHasUnlocked(player, UNLOCK_SKILL, skill) ? msg.unlocked : msg.locked;
        if (list.count < SERVICE_SKILLS) list.items[list.count++] = skill;
    }
    player.Send(msg);
}
static void OfferUnlocks(GamePlayer & player, GameAgent & keeper) {
    GameBeginOffers(player, keeper);
    for (const CharService service : {SERVICE_UNLOCK_SKILL, SERVICE_UNLOCK_ITEM, SERVICE_UNLOCK_HERO})
        GameOfferService(player, {.service = service, .lotSize = 1});
    SendUnlockableSkills(player, GameGetProfessions(player).primary);
    SendUnlockableHeroes(player);
    constexpr u32 FIRST_ITEM_TYPE = 0;
    SendPvpUpgrades(player, FIRST_ITEM_TYPE);
}

static u32 GetHiredServiceBits(GamePlayer & player) {
    u32 * const hiredServiceBits = GameGetHiredServices(player);
    if (!hiredServiceBits) return 0;
    // Moves those that an older version saved with the account.
    return *hiredServiceBits |=
           static_cast<u32>(std::atoi(std::exchange(GetSavedData(player, SAVE_KEY_HIRED), "").c_str()));
}
static void OfferGuildServices(GamePlayer & player, GameAgent & clerk) {
    GameBeginOffers(player, clerk);
    if (!GameHasGuild(player))
        return GameOfferService(player,
                                {.service = SERVICE_GUILD_REGISTER, .price = GUILD_PRICE, .lotSize = 1});
    GameOfferService(player, {.service = SERVICE_GUILD_TABARD, .price = TABARD_PRICE, .lotSize = 1});
    if (!GameGetHiredServices(player)) return;  // services need a guild hall
    GameOfferService(player, {.service = SERVICE_GUILD_SERVICES,
                              .lotSize = 1,
                              .offeredGuildServices = GAME_HIRABLE_SERVICE_BITS,
                              .ownedGuildServices = GetHiredServiceBits(player)});
}
constexpr u32 FACTION_SALT_COURT = 0;
// Leaders of guilds that support no faction are asked first.
static void OfferFactionServices(GamePlayer & player, GameAgent & envoy) {
    GameBeginOffers(player, envoy);
    if (!GameGuildCanChooseFaction(player))
        return GameOfferService(
            player, {.service = SERVICE_GUILD_FACTION, .lotSize = 1, .faction = FACTION_SALT_COURT});
    GameShowDialog(
        player, envoy,
        "Your guild does not support a faction yet. If you choose the Salt Court, you choose it for life.",
        {{DIALOG_ASK, "We want to support the Salt Court.",
          [](GamePlayer & leader, GameAgent &) {
              GameCloseDialog(leader);
              GameGuildChooseFaction(leader, FACTION_SALT_COURT);
          }},
         {DIALOG_BYE, "Not yet."}});
}
static void OfferNameAndScrolls(GamePlayer & player, GameAgent & scribe) {
    GameBeginOffers(player, scribe);
    GameOfferService(player, {.service = SERVICE_ACCOUNT_NAME, .lotSize = 1});
    GameOfferTrading(player, TRADER_SCROLLS, GAME_SOLD_SINGLY,
                     {{.def = GAME_ITEM_SCROLL_BREATH}, {.def = GAME_ITEM_SCROLL_HARBOUR}});
}

// --- skills and unlocks; the windows send their requests as dialogue answers

static u32 BuySkill(GamePlayer & player, u32 skill) {
    const u32 price = CharCliSkillPrice(GameGetSpentPoints(player, CHAR_STAT_SKILL_POINTS)),
              gold = GameGetInventory(player).gold;
    if (!std::ranges::count(GameGetLearnableSkills(player), skill)) return VENDOR_ALREADY_OWNED;
    if (price > gold) return VENDOR_NO_GOLD;
    if (!GameSpendPoints(player, CHAR_STAT_SKILL_POINTS, 1)) return VENDOR_NO_POINTS;
    GameSetGold(player, gold - price);
    GameLearnSkill(player, skill);
    GameSendSystemText(player, "To use your new skill, open the skills window and drag it onto your skill "
                               "bar before you leave town.");
    return VENDOR_SUCCESS;
}

static void SendAccountNameAndPoints(GamePlayer & player) {
    AccountNameMsg msg = {.values = {ACCOUNT_VALUES, {}}};
    const std::string name = GetSavedData(player, SAVE_KEY_NAME);
    msg.values.items[ACCOUNT_REWARD_POINTS] = GameGetAvailablePoints(player, CHAR_STAT_REWARD_POINTS);
    for (usize i = 0; i < name.size() && i + 1 < PUBLIC_NAME_CHARS; ++i)
        msg.name[i] = static_cast<u8>(name[i]);
    player.Send(msg);
}

static u32 BuyUnlock(GamePlayer & player, u32 kind, u32 unlockId, u32 cost) {
    const bool isOwned =
        kind == UNLOCK_HERO ? GameHasHero(player, unlockId) : GameHasUnlocked(player, kind, unlockId);
    if (!cost || isOwned) return VENDOR_ALREADY_OWNED;
    if (!GameSpendPoints(player, CHAR_STAT_REWARD_POINTS, cost)) return VENDOR_NO_POINTS;
    GameUnlock(player, kind, unlockId);
    SendAccountNameAndPoints(player);
    return VENDOR_SUCCESS;
}
static u32 GetSkillUnlockCost(u32 skill) {
    constexpr u32 NORMAL_COST = 1000, ELITE_COST = 3000;
    if (skill >= SKILLS || !ConstSkillGet(skill).isUnlockable) return 0;
    return ConstSkillGet(skill).flags & SKILL_ELITE ? ELITE_COST : NORMAL_COST;
}

static void SendResult(GamePlayer & player, u32 service, u32 error) {
    error ? GameSendServiceRefusal(player, service, error) : GameSendServiceDone(player, service);
}
static void OnAnswer(GamePlayer & player, const DialogAnswer & request) {
    constexpr u32 KIND_MASK = 0xFF000000;
    const u32 selectedId = request.answer & ~KIND_MASK;
    const auto checkServiceInRange = [&](CharService service) {
        const bool isNear = GameIsServiceAvailable(player, service);
        if (!isNear) GameSendServiceRefusal(player, service, VENDOR_TOO_FAR);
        return isNear;
    };
    switch (request.answer & KIND_MASK) {
    case SERVICE_ANSWER_LEARN:
        if (!checkServiceInRange(SERVICE_LEARN_SKILL)) return;
        if (const u32 error = BuySkill(player, selectedId))
            GameSendServiceRefusal(player, SERVICE_LEARN_SKILL, error);
        return;
    case SERVICE_ANSWER_UNLOCK_HERO:
        if (checkServiceInRange(SERVICE_UNLOCK_HERO))
            SendResult(player, SERVICE_UNLOCK_HERO,
                       BuyUnlock(player, UNLOCK_HERO, selectedId,
                                 selectedId < HEROES ? ConstHeroGet(selectedId).cost : 0));
        return;
    case SERVICE_ANSWER_LIST_ITEMS:
        if (checkServiceInRange(SERVICE_UNLOCK_ITEM)) SendPvpUpgrades(player, selectedId);
        return;
    case SERVICE_ANSWER_UNLOCK_SKILL: {
        constexpr u32 LIST_FLAG = 0x1000;
        if (!checkServiceInRange(SERVICE_UNLOCK_SKILL)) return;
        if (selectedId >> 16) return SendUnlockableSkills(player, (request.answer >> 16) & ~LIST_FLAG);
        const u32 error = BuyUnlock(player, UNLOCK_SKILL, selectedId, GetSkillUnlockCost(selectedId));
        SendResult(player, SERVICE_UNLOCK_SKILL, error);
        if (!error) SendUnlockableSkills(player, ConstSkillGet(selectedId).profession);
        return;
    }
    }
}

static void OnUnlockUpgrade(GamePlayer & player, const ServiceTransact & request) {
    auto & upgrades = player.states.Get<Services>().offeredUpgrades;
    const auto upgrade =
        request.requestedItems.count ? upgrades.find(request.requestedItems.items[0]) : upgrades.end();
    if (request.service != SERVICE_UNLOCK_ITEM || !GameIsServiceAvailable(player, request.service)) return;
    const u32 error = upgrade == upgrades.end()
                          ? u32{VENDOR_SOLD_OUT}
                          : BuyUnlock(player, UNLOCK_ITEM, upgrade->second, UPGRADE_UNLOCK_COST);
    if (!error) {
        player.Send(ServiceItemReplacedMsg{.item = upgrade->first,
                                           .newItem = AddUpgradeSample(player, upgrade->second)});
        upgrades.erase(upgrade);
    }
    SendResult(player, request.service, error);
}

// --- guild services

template <class TryDeliver>  // returns whether the service was sold
static bool SellService(GamePlayer & player, u32 service, u32 expectedPrice, u32 price,
                        const TryDeliver & tryDeliver) {
    const u32 gold = GameGetInventory(player).gold;
    u32 error = !GameIsServiceAvailable(player, service) ? VENDOR_TOO_FAR
                : expectedPrice != price                 ? VENDOR_PRICE_CHANGED
                : gold < price                           ? VENDOR_NO_GOLD
                                                         : 0;
    if (!error) error = tryDeliver();
    if (!error) GameSetGold(player, gold - price);
    SendResult(player, service, error);
    return !error;
}
static void OnRegisterGuild(GamePlayer & player, const GuildRegister & request) {
    const bool isFounded = SellService(player, SERVICE_GUILD_REGISTER, request.gold, GUILD_PRICE,
                                       [&] { return GameGuildCreate(player, request.name, request.tag); });
    const GameAgent * const clerk = GameFindProvider(*player.instance, NPC_SERVES_GUILDS);
    if (!isFounded || !clerk) return;
    GameShowDialog(
        player, *clerk,
        "Your guild is in my register. I also sell capes with a guild's emblem. The first one comes "
        "with a guild hall.",
        {{DIALOG_GUILD, "Show me the capes.",
          [](GamePlayer & founder, GameAgent & self) {
              GameCloseDialog(founder);
              OfferGuildServices(founder, self);
          }},
         {DIALOG_BYE, "Not now."}});
}
static void OnSetTabard(GamePlayer & player, const GuildSetTabard & request) {
    SellService(player, SERVICE_GUILD_TABARD, request.gold, TABARD_PRICE,
                [&] { return GameGuildSetTabard(player, request.tabard); });
}
static void OnBuyGuildService(GamePlayer & player, const GuildBuyService & request) {
    const u32 price = request.service < GUILD_SERVICES ? ConstGuildGetServiceCost(request.service) : 0;
    SellService(player, SERVICE_GUILD_SERVICES, request.gold, price, [&]() -> u32 {
        if (!GameGetHiredServices(player)) return VENDOR_NOT_FOR_SALE;
        if (!(GAME_HIRABLE_SERVICE_BITS >> request.service & 1) ||
            GetHiredServiceBits(player) >> request.service & 1)
            return VENDOR_ALREADY_OWNED;
        u32 & hiredServiceBits = *GameGetHiredServices(player);
        hiredServiceBits |= 1u << request.service;
        for (GameInstance & hall : GetPeerGame()->Instances())
            // The district of a hall is the id of its guild.
            if (hall.key.map == GAME_GUILD_HALL_MAP &&
                &GetPeerGame()->states.Get<GameGuildRegistry>().hiredServices[hall.key.district] ==
                    &hiredServiceBits)
                GameAddTownspeople(hall, request.service);
        return VENDOR_SUCCESS;
    });
}
static void OnDonateFactionPoints(GamePlayer & player, const GuildDonateFaction & request) {
    const CharStat stat = request.faction ? CHAR_STAT_FACTION_B : CHAR_STAT_FACTION_A;
    if (!GameIsServiceAvailable(player, SERVICE_GUILD_FACTION))
        return GameSendServiceRefusal(player, SERVICE_GUILD_FACTION, VENDOR_TOO_FAR);
    const bool isDone = GameSpendPoints(player, stat, request.amount);
    if (isDone) GameGuildAddFactionPoints(player, request.amount);
    SendResult(player, SERVICE_GUILD_FACTION, isDone ? VENDOR_SUCCESS : u32{VENDOR_NO_POINTS});
}

// --- display names

static void OnSetName(GamePlayer & player, const AccountSetName & request) {
    if (!GameIsServiceAvailable(player, SERVICE_ACCOUNT_NAME))
        return GameSendServiceRefusal(player, SERVICE_ACCOUNT_NAME, VENDOR_TOO_FAR);
    // The name must be one of the account's characters.
    if (player.account && !player.account->FindCharacter(request.name))
        return GameSendServiceRefusal(player, SERVICE_ACCOUNT_NAME, VENDOR_BAD_NAME);
    std::string name;
    for (const char16_t * c = request.name; *c; ++c)
        name += static_cast<char>(*c);  // character names are ASCII
    GetSavedData(player, SAVE_KEY_NAME) = name;
    SendAccountNameAndPoints(player);
    GameGuildRenameMember(player);
    GameSendServiceDone(player, SERVICE_ACCOUNT_NAME);
}

// --- merchants and commands

const GameNpcService NPC_TEACHES_SKILLS = {DIALOG_SKILLS, "Teach me a skill.", OfferTraining};
const GameNpcService NPC_SELLS_UNLOCKS = {DIALOG_SKILLS, "Show me your archive.", OfferUnlocks};
const GameNpcService NPC_SERVES_GUILDS = {DIALOG_GUILD, "I'm here about a guild.", OfferGuildServices};
const GameNpcService NPC_SELLS_SCROLLS = {DIALOG_SHOP, "Show me your scrolls.", OfferNameAndScrolls};
const GameNpcService NPC_TAKES_DONATIONS = {DIALOG_GUILD, "I'd like to support you.", OfferFactionServices};

static constexpr const GameNpcService * SERVICES[] = {
    &NPC_TEACHES_SKILLS, &NPC_SELLS_UNLOCKS, &NPC_SERVES_GUILDS, &NPC_SELLS_SCROLLS, &NPC_TAKES_DONATIONS};
static void RunServiceCommand(GamePlayer & player, const std::string & number) {
    const u32 index = static_cast<u32>(std::atoi(number.c_str()));
    if (index < ArrayLength(SERVICES)) GameProvideByCommand(player, *SERVICES[index]);
}

static const GameHandler HANDLERS[] = {GameHandles<OnAnswer>(),          GameHandles<OnUnlockUpgrade>(),
                                       GameHandles<OnRegisterGuild>(),   GameHandles<OnSetTabard>(),
                                       GameHandles<OnBuyGuildService>(), GameHandles<OnDonateFactionPoints>(),
                                       GameHandles<OnSetName>()};
static const GameCommand COMMANDS[] = {
    {"service", "NUMBER: opens a service window, 0 to %u", RunServiceCommand, ArrayLength(SERVICES) - 1}};
const PeerTopic PEER_CHCLISERVICE = {
    .handlers = HANDLERS, .commands = COMMANDS, .onMapLoaded = SendAccountNameAndPoints};
