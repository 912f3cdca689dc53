// Townsfolk who sell no things: a trainer, one who unlocks for the whole account, the guild's clerk, and the
// registrar.
#include "qv/state/msg/chcliservice.h"
#include "qv/char/chcli.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constguild.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/constupgrade.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chclidialog.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gametalk.h"
#include "sandbox/peer/game/gamevendor.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstdlib>

namespace {

struct Services {
    static constexpr Topic TOPIC = TOPIC_CHCLISERVICE;

    std::map<u32, GameItem> upgrades;  // that he may unlock now
};
constexpr u32 REGISTERING = 100, CAPE = 2000, UPGRADE = 250;
constexpr char HALL[] = "hall", NAME[] = "name";

std::string & Saved(GamePlayer & player, const char * block) {
    return player.account ? player.account->saveData[block] : player.character->saveData[block];
}

}  // namespace

// --- what they offer

static const GameAgent * Find(GamePlayer & player, const char16_t * calling) {
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (agent.calling == calling) return &agent;
    return nullptr;
}

constexpr char16_t TRAINER[] = u"Trainer";
static void TalkToTrainer(GamePlayer & player) {
    ServiceOfferMsg offer = {.service = SERVICE_LEARN_SKILL, .lotSize = 1};
    const std::vector<u32> skills = GameGetLearnableSkills(player);
    const GameAgent * const trainer = Find(player, TRAINER);
    if (skills.empty() && trainer)
        return GameSay(player, *trainer, "You already know everything that I can teach you.",
                       {{DIALOG_BYE, "Farewell."}});
    for (const u32 skill : skills) {
        if (offer.items.count == SERVICE_ITEMS) break;
        offer.items.items[offer.items.count++] = skill;
        offer.flags.items[offer.flags.count++] = GameHasUnlocked(player, UNLOCK_SKILL, skill);
    }
    GameVendorOffer(player, offer);
}

static void TellHeroes(GamePlayer & player) {
    ServiceHeroesMsg tell = {};
    for (u32 hero = 1; hero < HEROES; ++hero)
        if (const ConstHero & row = ConstHeroGet(hero); row.cost)
            tell.heroes.items[tell.heroes.count++] = {.hero = hero,
                                                      .profession = static_cast<u8>(row.profession),
                                                      .isUnlocked = GameHasHero(player, hero),
                                                      .model = {0, GameHeroClass(hero)}};
    player.Send(tell);
}
// What is still missing of what characters for matches can have on things of that type.
static std::vector<u32> LockedForMatches(GamePlayer & player, u32 type) {
    std::vector<u32> rows;
    for (u32 row = 1; row < ITEM_PVP_UNLOCKS; ++row)
        if (const ConstPvpUnlock & unlock = ConstItemPvpGetUnlock(row);
            unlock.file && ConstUpgradeFitsPvp(unlock.itemType, type) &&
            !GameHasUnlocked(player, UNLOCK_ITEM, row))
            rows.push_back(row);
    return rows;
}
// Each upgrade unlocks all that there is for its type. When nothing is left, it costs nothing: it counts as unlocked.
static void TellItems(GamePlayer & player, u32 type) {
    ServiceItemsMsg tell = {};
    auto & upgrades = player.states.Get<Services>().upgrades;
    const u32 cost = LockedForMatches(player, type).empty() ? 0 : UPGRADE;
    for (u32 def = 1; def < GAME_ITEM_DEFS; ++def) {
        if (GameItemType(def) != ITEM_TYPE_UPGRADE || GameItemUpgradeTarget(def) != type) continue;
        const GameItem thing = {.def = def, .unlockCost = cost};
        const u32 item = GameVendorGood(player, thing);
        upgrades[item] = thing;
        tell.items.items[tell.items.count++] = item;
    }
    player.Send(tell);
}
static void TellSkills(GamePlayer & player, u32 profession) {
    ServiceSkillsMsg tell = {};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        if (!ConstSkillGet(skill).isUnlockable || ConstSkillGet(skill).profession != profession) continue;
        auto & list = GameHasUnlocked(player, UNLOCK_SKILL, skill) ? tell.unlocked : tell.locked;
        if (list.count < SERVICE_SKILLS) list.items[list.count++] = skill;
    }
    player.Send(tell);
}
static void TalkToUnlocker(GamePlayer & player) {
    for (const CharService service : {SERVICE_UNLOCK_SKILL, SERVICE_UNLOCK_ITEM, SERVICE_UNLOCK_HERO})
        GameVendorOffer(player, {.service = service, .lotSize = 1});
    TellSkills(player, GameGetProfessions(player).primary);
    TellHeroes(player);
    TellItems(player, 0);
}

// Older servers kept with each account whom it had hired: they come over into his guild's hall.
static u32 HiredBy(GamePlayer & player) {
    u32 * const hired = GameGuildHired(player);
    if (!hired) return 0;
    return *hired |= static_cast<u32>(std::atoi(std::exchange(Saved(player, HALL), "").c_str()));
}
static void TalkToClerk(GamePlayer & player) {
    if (!GameGuildIsMember(player))
        return GameVendorOffer(player,
                               {.service = SERVICE_GUILD_REGISTER, .price = REGISTERING, .lotSize = 1});
    GameVendorOffer(player, {.service = SERVICE_GUILD_TABARD, .price = CAPE, .lotSize = 1});
    if (!GameGuildHired(player)) return;  // there is no hall yet that they could work in
    GameVendorOffer(player, {.service = SERVICE_GUILD_SERVICES,
                             .lotSize = 1,
                             .offeredGuildServices = GAME_HIRED,
                             .ownedGuildServices = HiredBy(player)});
}
// His window is one of its own. Who leads a guild that stands by nobody yet is asked first.
constexpr u32 SALT_COURT = 0;
constexpr char16_t ENVOY[] = u"Salt Court";
static void TalkToEnvoy(GamePlayer & player) {
    const GameAgent * const envoy = Find(player, ENVOY);
    if (!envoy || !GameGuildCanChooseFaction(player))
        return GameVendorOffer(player,
                               {.service = SERVICE_GUILD_FACTION, .lotSize = 1, .faction = SALT_COURT});
    GameSay(player, *envoy,
            "Your guild does not support a faction yet. The Salt Court keeps its friends for life.",
            {{DIALOG_ASK, "We want to support the Salt Court.",
              [](GamePlayer & leader, GameAgent &) {
                  GameEndTalk(leader);
                  GameGuildChooseFaction(leader, SALT_COURT);
              }},
             {DIALOG_BYE, "Not yet."}});
}
static void TalkToRegistrar(GamePlayer & player) {
    GameVendorOffer(player, {.service = SERVICE_ACCOUNT_NAME, .lotSize = 1});
    GameVendorTrade(player, TRADER_SCROLLS, 1,
                    {{.def = GAME_ITEM_SCROLL_BREATH}, {.def = GAME_ITEM_SCROLL_HARBOUR}});
}

// --- skills and unlocks: their windows ask by answers to the talk

static u32 LearnSkill(GamePlayer & player, u32 skill) {
    const u32 price = CharCliSkillPrice(GamePointsSpent(player, CHAR_STAT_SKILL_POINTS)),
              gold = GameGetInventory(player).gold;
    if (!std::ranges::count(GameGetLearnableSkills(player), skill)) return VENDOR_ALREADY_OWNED;
    if (price > gold) return VENDOR_NO_GOLD;
    if (!GameSpendPoints(player, CHAR_STAT_SKILL_POINTS, 1)) return VENDOR_NO_POINTS;
    GameSetGold(player, gold - price);
    GameLearnSkill(player, skill);
    GameSendSystemText(
        player, "To use it, open your skills window and drag it onto your skill bar before you leave town.");
    return 0;
}

static void TellAccount(GamePlayer & player) {
    AccountNameMsg tell = {.values = {ACCOUNT_VALUES, {}}};
    const std::string name = Saved(player, NAME);
    tell.values.items[ACCOUNT_REWARD_POINTS] = GamePointsLeft(player, CHAR_STAT_FACTION_C);
    for (usize i = 0; i < name.size() && i + 1 < PUBLIC_NAME_CHARS; ++i)
        tell.name[i] = static_cast<u8>(name[i]);
    player.Send(tell);
}

static u32 UnlockFor(GamePlayer & player, u32 kind, u32 number, u32 cost) {
    const bool isKnown =
        kind == UNLOCK_HERO ? GameHasHero(player, number) : GameHasUnlocked(player, kind, number);
    if (!cost || isKnown) return VENDOR_ALREADY_OWNED;
    if (!GameSpendPoints(player, CHAR_STAT_FACTION_C, cost)) return VENDOR_NO_POINTS;
    GameUnlock(player, kind, number);
    TellAccount(player);
    return 0;
}
static u32 CostOfSkill(u32 skill) {
    constexpr u32 COST = 1000, COST_OF_ELITE = 3000;
    if (skill >= SKILLS || !ConstSkillGet(skill).isUnlockable) return 0;
    return ConstSkillGet(skill).flags & SKILL_ELITE ? COST_OF_ELITE : COST;
}

static void Answer(GamePlayer & player, u32 service, u32 error) {
    error ? GameVendorRefuse(player, service, error) : GameVendorDone(player, service);
}
static void OnAnswer(GamePlayer & player, const DialogAnswer & message) {
    constexpr u32 KINDS = 0xFF000000;
    const u32 number = message.answer & ~KINDS;
    const auto Has = [&](CharService service) {
        const bool isNear = GameVendorOffers(player, service);
        if (!isNear) GameVendorRefuse(player, service, VENDOR_TOO_FAR);
        return isNear;
    };
    switch (message.answer & KINDS) {
    case SERVICE_ANSWER_LEARN:
        if (!Has(SERVICE_LEARN_SKILL)) return;
        if (const u32 error = LearnSkill(player, number))
            GameVendorRefuse(player, SERVICE_LEARN_SKILL, error);
        return;
    case SERVICE_ANSWER_UNLOCK_HERO:
        if (Has(SERVICE_UNLOCK_HERO))
            Answer(player, SERVICE_UNLOCK_HERO,
                   UnlockFor(player, UNLOCK_HERO, number, number < HEROES ? ConstHeroGet(number).cost : 0));
        return;
    case SERVICE_ANSWER_LIST_ITEMS:
        if (Has(SERVICE_UNLOCK_ITEM)) TellItems(player, number);
        return;
    case SERVICE_ANSWER_UNLOCK_SKILL: {
        constexpr u32 LIST = 0x1000;
        if (!Has(SERVICE_UNLOCK_SKILL)) return;
        if (number >> 16) return TellSkills(player, (message.answer >> 16) & ~LIST);
        const u32 error = UnlockFor(player, UNLOCK_SKILL, number, CostOfSkill(number));
        Answer(player, SERVICE_UNLOCK_SKILL, error);
        if (!error) TellSkills(player, ConstSkillGet(number).profession);
        return;
    }
    }
}

static void OnTransact(GamePlayer & player, const ServiceTransact & ask) {
    auto & upgrades = player.states.Get<Services>().upgrades;
    const auto found = ask.wanted.count ? upgrades.find(ask.wanted.items[0]) : upgrades.end();
    if (ask.service != SERVICE_UNLOCK_ITEM || !GameVendorOffers(player, ask.service)) return;
    const bool isThere = found != upgrades.end();
    const u32 type = isThere ? GameItemUpgradeTarget(found->second.def) : 0;
    const std::vector<u32> locked = isThere ? LockedForMatches(player, type) : std::vector<u32>();
    const u32 error = !isThere         ? u32{VENDOR_SOLD_OUT}
                      : locked.empty() ? u32{VENDOR_ALREADY_OWNED}
                                       : UnlockFor(player, UNLOCK_ITEM, locked[0], found->second.unlockCost);
    if (!error) {
        for (const u32 row : LockedForMatches(player, type)) GameUnlock(player, UNLOCK_ITEM, row);
        std::erase_if(upgrades, [&](const auto & each) {  // the others of its type cost nothing now
            const GameItem unlocked = {.def = each.second.def};
            if (GameItemUpgradeTarget(unlocked.def) != type) return false;
            player.Send(
                ServiceItemReplacedMsg{.item = each.first, .newItem = GameVendorGood(player, unlocked)});
            return true;
        });
    }
    Answer(player, ask.service, error);
}

// --- guilds

template <class Do>
static void Sell(GamePlayer & player, u32 service, u32 asked, u32 price, const Do & what) {
    const u32 gold = GameGetInventory(player).gold;
    u32 error = !GameVendorOffers(player, service) ? VENDOR_TOO_FAR
                : asked != price                   ? VENDOR_PRICE_CHANGED
                : gold < price                     ? VENDOR_NO_GOLD
                                                   : 0;
    if (!error) error = what();
    if (!error) GameSetGold(player, gold - price);
    Answer(player, service, error);
}
static void OnRegister(GamePlayer & player, const GuildRegister & ask) {
    Sell(player, SERVICE_GUILD_REGISTER, ask.gold, REGISTERING,
         [&] { return GameGuildCreate(player, ask.name, ask.tag); });
}
static void OnTabard(GamePlayer & player, const GuildSetTabard & ask) {
    Sell(player, SERVICE_GUILD_TABARD, ask.gold, CAPE,
         [&] { return GameGuildSetTabard(player, ask.tabard); });
}
static void OnService(GamePlayer & player, const GuildBuyService & ask) {
    const u32 price = ask.service < GUILD_SERVICES ? ConstGuildGetServiceCost(ask.service) : 0;
    Sell(player, SERVICE_GUILD_SERVICES, ask.gold, price, [&]() -> u32 {
        if (!GameGuildHired(player)) return VENDOR_NOT_FOR_SALE;
        if (!(GAME_HIRED >> ask.service & 1) || HiredBy(player) >> ask.service & 1)
            return VENDOR_ALREADY_OWNED;
        u32 & hired = *GameGuildHired(player);
        hired |= 1u << ask.service;
        for (GameInstance & hall : GetPeerGame()->Instances())
            if (hall.place.map == GAME_HALL_MAP &&
                &GetPeerGame()->states.Get<GameGuilds>().hired[hall.place.district] == &hired)
                GameVendorHire(hall, ask.service);
        return 0;
    });
}
static void OnDonate(GamePlayer & player, const GuildDonateFaction & ask) {
    const CharStat stat = ask.faction ? CHAR_STAT_FACTION_B : CHAR_STAT_FACTION_A;
    if (!GameVendorOffers(player, SERVICE_GUILD_FACTION))
        return GameVendorRefuse(player, SERVICE_GUILD_FACTION, VENDOR_TOO_FAR);
    const bool isDone = GameSpendPoints(player, stat, ask.amount);
    if (isDone) GameGuildAddFactionPoints(player, ask.amount);
    Answer(player, SERVICE_GUILD_FACTION, isDone ? 0 : u32{VENDOR_NO_POINTS});
}

// --- the account's name

static void OnSetName(GamePlayer & player, const AccountSetName & ask) {
    if (!GameVendorOffers(player, SERVICE_ACCOUNT_NAME))
        return GameVendorRefuse(player, SERVICE_ACCOUNT_NAME, VENDOR_TOO_FAR);
    if (player.account && !player.account->Find(ask.name))  // nobody takes that of another one
        return GameVendorRefuse(player, SERVICE_ACCOUNT_NAME, VENDOR_BAD_NAME);
    std::string name;
    for (const char16_t * c = ask.name; *c; ++c)
        name += static_cast<char>(*c);  // characters have plain letters
    Saved(player, NAME) = name;
    TellAccount(player);
    GameGuildRenameMember(player);
    GameVendorDone(player, SERVICE_ACCOUNT_NAME);
}

// --- who stands where

static constexpr GameMerchant MERCHANTS[] = {
    {PLACE_TRAINER, CLASS_TOWNSMAN, u"Aldis Thorne", TRAINER, TalkToTrainer},
    {PLACE_RUNE_TRADER, CLASS_TOWNSWOMAN, u"Keeper Ilvane", u"Archive", TalkToUnlocker},
    {PLACE_STALL_CLOTH, CLASS_TOWNSMAN, u"Clerk Pomfrey Dunn", u"Guilds", TalkToClerk},
    {PLACE_STALL_HERBS, CLASS_TOWNSWOMAN, u"Scribe Nettle", u"Names and scrolls", TalkToRegistrar},
    {PLACE_TAILOR, CLASS_TOWNSMAN, u"Envoy Corso Brand", ENVOY, TalkToEnvoy}};

static void OnInstance(GameInstance & instance) {
    if (GameIsTown(instance.place.map))
        for (const GameMerchant & merchant : MERCHANTS) GameVendorAdd(instance, merchant);
}
static void DoService(GamePlayer & player, const std::string & number) {
    const u32 merchant = static_cast<u32>(std::atoi(number.c_str()));
    if (merchant < ArrayLength(MERCHANTS)) GameVendorCall(player, MERCHANTS[merchant]);
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnAnswer>(),  GameHandles<OnTransact>(), GameHandles<OnRegister>(), GameHandles<OnTabard>(),
    GameHandles<OnService>(), GameHandles<OnDonate>(),   GameHandles<OnSetName>()};
static const GameCommand COMMANDS[] = {{"service", "NUMBER: opens a service window, 0 to 4", DoService}};
const PeerTopic PEER_CHCLISERVICE = {
    .handlers = HANDLERS, .commands = COMMANDS, .onInstance = OnInstance, .onView = TellAccount};
