// Heroes: whoever the character has met waits in his pool, and comes along with clothes and skills of his own. A pet
// for everybody who knows the woods. The stylist, and the register of mercenaries.
#include "qv/char/chclihero.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemercenary.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <optional>
#include <utility>

namespace {

constexpr u32 HERO_CLASS = CHAR_OWNER_CLASS + 100, MINION_CLASS = CHAR_OWNER_CLASS + 300,
              MERCENARY_CLASS = CHAR_OWNER_CLASS + 1000;
constexpr u32 MET = 3, LIMIT = 3;  // everybody has met the first ones

struct Hero {       // as his player has him; what he wears is among the player's things
    u32 agent = 0;  // 0: he waits
    u32 look = 0;
    std::u16string name;   // empty: his usual one
    u32 registration = 0;  // of a mercenary
    std::shared_ptr<GameSkillBar> bar;
    GameAttributes attribs;
};
struct Orders {  // that outlive a journey, with the skills that he shall not use (GameSkillBar::disabled)
    u32 mode = GAME_FOLLOW_GUARD;
    u32 petMode = GAME_FOLLOW_GUARD;
    u32 secondary = PROFESSION_NONE;
};
struct Heroes {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::map<u32, Hero> all;
    std::map<u32, Orders> orders;  // 0: the player's own, of which only his pet's count
    std::vector<u32> active;       // in the order in which they came
    std::vector<u32> pets;
};

}  // namespace

static Heroes & Of(GamePlayer & player) { return player.states.Get<Heroes>(); }
static std::pair<const u32, Hero> * FindHero(GamePlayer & player, u32 agent) {
    for (auto & each : Of(player).all)
        if (agent && each.second.agent == agent) return &each;
    return nullptr;
}

GameCharRef GameToCharRef(GamePlayer & player, u32 agent) {
    if (agent == player.agent) return {GameCharRef::SELF};
    if (const auto * hero = FindHero(player, agent)) return {GameCharRef::HERO, hero->first};
    const bool isPet = player.instance && std::ranges::count(Of(player).pets, agent);
    const GameFollower * const pet = isPet ? GameFindFollower(*player.instance, agent) : nullptr;
    return pet ? GameCharRef{GameCharRef::PET, GameToCharRef(player, pet->leader).hero} : GameCharRef{};
}
u32 GameGetHeroAgentId(GamePlayer & player, u32 hero) {
    const auto found = Of(player).all.find(hero);
    return found == Of(player).all.end() ? 0 : found->second.agent;
}
GameSkillBar & GameGetHeroSkillBar(GamePlayer & player, u32 hero) { return *Of(player).all.at(hero).bar; }

GameAttributes & GameGetHeroAttributes(GamePlayer & player, u32 hero) {
    return Of(player).all.at(hero).attribs;
}

GameProfessions GameGetProfessions(GamePlayer & player, const GameCharRef & who) {
    if (who.kind != GameCharRef::HERO) return GameGetProfessions(player);
    return {CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, Of(player).all.at(who.hero).look),
            Of(player).orders[who.hero].secondary};
}

static u32 GetAppearance(u32 hero) {
    constexpr u32 WOMEN = 1 << 1 | 1 << 5 | 1 << 7;  // by what is told of them
    return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, ConstHeroGet(hero).profession) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, WOMEN >> hero & 1) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, hero % 4) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, (hero + 1) % 5) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, hero % 6);
}

// --- the pool

static bool IsMercenary(u32 hero) { return hero >= ConstCharMercenaryHero(0); }
u32 GameHeroClass(u32 hero) { return HERO_CLASS + hero; }
// Each player has others: theirs are told to everybody who sees them.
static u32 ClassOf(const GamePlayer & player, u32 hero) {
    return IsMercenary(hero) ? MERCENARY_CLASS + HEROES * player.number + hero : GameHeroClass(hero);
}
static const CodedChar * NameOf(u32 number, const Hero & hero) {
    return hero.name.empty() ? TextEncode(ConstHeroGet(number).nameText)
                             : TextEncode(TEXT_PLAIN, {{TEXT_STR1, hero.name.c_str()}});
}
const CodedChar * GameHeroName(GamePlayer & player, u32 hero) {
    return NameOf(hero, Of(player).all.at(hero));
}
static void TellClass(GamePlayer & to, GamePlayer & owner, u32 number, const Hero & hero) {
    CharClassMsg tell = {.classId = ClassOf(owner, number),
                         .appearance = hero.look,
                         .flags = CHAR_CLASS_HERO | CHAR_CLASS_TARGET_WHEN_DEAD,
                         .profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.look),
                         .secondary = GameHasHero(owner, number) ? Of(owner).orders[number].secondary
                                                                 : u32{PROFESSION_NONE},
                         .level = GameGetLevel(owner),
                         .scale = 1};
    GameCopyText(tell.name, NameOf(number, hero));
    to.Send(tell);
}
static bool IsCovered(const GameOutfit & outfit, const GameItem & thing) {
    const u32 costume = thing.worn == EQUIP_HEAD ? EQUIP_COSTUME_HEAD : EQUIP_COSTUME;
    return thing.worn < EQUIP_COSTUME && std::ranges::count(outfit, costume, &GameItem::worn);
}
static void TellPool(GamePlayer & player, u32 number) {
    const Hero & hero = Of(player).all.at(number);
    HeroPoolMsg tell = {.hero = number,
                        .level = GameGetLevel(player),
                        .primary = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.look),
                        .secondary = Of(player).orders[number].secondary,
                        .appearance = hero.look,
                        .flags = number % 2};
    GameCopyText(tell.name, hero.name.c_str());
    const GameOutfit outfit = GameGetOutfit(player, number);
    for (const GameItem & thing : outfit) {
        const bool isSeen = thing.worn >= EQUIP_CHEST && !IsCovered(outfit, thing);
        const u32 piece = isSeen ? GameItemComposite(thing.def) : 0;
        if (!IsMercenary(number) || !piece || tell.items.count == HeroPoolMsg::PIECES) continue;
        tell.items.items[tell.items.count++] = piece;
        tell.dyes.items[tell.dyes.count++] = thing.color;
    }
    player.Send(tell);
}

// --- what is kept of them with the character

static std::string & BlockOf(GamePlayer & player, const char * name, u32 number) {
    return player.character->saveData[name + std::to_string(number)];
}
constexpr char THINGS[] = "hero things ", SKILLS_OF[] = "hero skills ", ATTRIBS[] = "hero attributes ",
               ORDERS[] = "hero orders ", REGISTRATION[] = "mercenary ";

static std::string Pack(const GameOutfit & things) {
    std::string block;
    for (const GameItem & thing : things) {
        GameSavedItem stored = GameToSavedItem(thing);
        stored.place = static_cast<u16>(thing.worn);
        block.append(reinterpret_cast<const char *>(&stored), sizeof(stored));
    }
    return block;
}
static GameOutfit Unpack(const std::string & block) {
    GameOutfit things;
    for (usize at = 0; at + sizeof(GameSavedItem) <= block.size(); at += sizeof(GameSavedItem)) {
        GameItem & thing = things.emplace_back(GameFromSavedItem(MemLoad<GameSavedItem>(block.data() + at)));
        thing.worn = std::exchange(thing.place, 0);
    }
    return things;
}

// Who he is, and what he came with.
static std::string RegistrationOf(const Hero & hero) {
    return std::to_string(hero.registration) + " " +
           std::to_string(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.look));
}

static void SaveHero(GamePlayer & player, u32 number, const Hero & hero) {
    GameOutfit worn;
    for (const GameItem & thing : GameGetInventory(player).things)
        if (thing.hero == number) worn.push_back(thing);
    BlockOf(player, THINGS, number) = Pack(worn);
    BlockOf(player, SKILLS_OF, number) = hero.bar->Store();
    BlockOf(player, ATTRIBS, number) = hero.attribs.isChosen ? hero.attribs.Store() : "";
    if (IsMercenary(number)) BlockOf(player, REGISTRATION, number) = RegistrationOf(hero);
}
static void SaveOrders(GamePlayer & player, u32 number, const Orders & orders) {
    const auto & all = Of(player).all;
    const u32 disabled = all.contains(number) ? all.at(number).bar->disabledSlots : 0;
    BlockOf(player, ORDERS, number) = std::to_string(orders.mode) + " " + std::to_string(orders.petMode) +
                                      " " + std::to_string(disabled) + " " + std::to_string(orders.secondary);
}
static void LoadOrders(GamePlayer & player, u32 number) {
    Orders & orders = Of(player).orders[number] = {};
    u32 disabled = 0;
    std::sscanf(BlockOf(player, ORDERS, number).c_str(), "%u %u %u %u", &orders.mode, &orders.petMode,
                &disabled, &orders.secondary);
    if (orders.petMode == GAME_FOLLOW_FIGHT) orders.petMode = GAME_FOLLOW_GUARD;  // as older servers kept it
    if (number) Of(player).all.at(number).bar->disabledSlots = disabled;
}

static GameOutfit LoadWorn(GamePlayer & player, u32 number) {
    struct Former {  // as older servers wrote it, under another name
        u32 def, color, slot;
    };
    const std::string previous =
        std::exchange(BlockOf(player, "hero", number), "");  // else he brings it again
    GameOutfit worn = Unpack(BlockOf(player, THINGS, number));
    const bool isOlder = worn.empty();
    for (usize at = 0; isOlder && at + sizeof(Former) <= previous.size(); at += sizeof(Former)) {
        const Former piece = MemLoad<Former>(previous.data() + at);
        worn.push_back({.def = piece.def, .color = piece.color, .worn = piece.slot});
    }
    return worn;
}

// What he was given comes back to the player, also out of his clothes; what he came with goes with him.
static void LeaveThings(GamePlayer & player, const GameOutfit & worn, u32 profession) {
    const GameOutfit first = GameGetStartingGear(profession);
    for (const GameItem & thing : worn) {
        const bool isOwn = std::ranges::count(first, thing.def, &GameItem::def) && !thing.upgrade;
        if (thing.worn <= EQUIP_OFF_HAND && !isOwn)
            GameKeepFor(*player.character, thing);
        else if (thing.upgrade)
            GameKeepFor(*player.character, {.def = thing.upgrade});
    }
}
// Somebody else stands in his place, or nobody.
static void LeaveMercenary(GamePlayer & player, u32 number) {
    u32 registration = 0, profession = 0;
    std::sscanf(BlockOf(player, REGISTRATION, number).c_str(), "%u %u", &registration, &profession);
    LeaveThings(player, Unpack(BlockOf(player, THINGS, number)), profession);
    for (const char * block : {THINGS, SKILLS_OF, ATTRIBS, ORDERS, REGISTRATION})
        BlockOf(player, block, number) = "";
}

static void Meet(GamePlayer & player, u32 number, const Hero & who, GameOutfit first) {
    Hero & hero = Of(player).all[number] = who;
    if (IsMercenary(number) && !BlockOf(player, REGISTRATION, number).empty() &&  // older servers kept none
        BlockOf(player, REGISTRATION, number) != RegistrationOf(hero))
        LeaveMercenary(player, number);
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.look);
    hero.bar = GameMakeStartingSkillBar(profession);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)  // what no hero may have, he could not take up again
        if (!ConstSkillIsForHeroes(hero.bar->slots[slot].skill)) hero.bar->SetSlot(slot, 0, 0);
    hero.bar->Load(BlockOf(player, SKILLS_OF, number));
    hero.attribs.Load(BlockOf(player, ATTRIBS, number));
    LoadOrders(player, number);
    GameOutfit worn = LoadWorn(player, number);
    if (!IsMercenary(number))  // he was given clothes by mistake
        std::erase_if(worn, [&](const GameItem & thing) {
            const bool isOwn = std::ranges::count(first, thing.worn, &GameItem::worn);
            if (thing.worn > EQUIP_OFF_HAND && !isOwn) GameKeepFor(*player.character, thing);
            return thing.worn > EQUIP_OFF_HAND && !isOwn;
        });
    for (GameItem thing : worn.empty() ? first : worn) {
        thing.id = GameNewItemId();
        thing.bag = ITEM_BAGS;
        thing.hero = number;
        GameLoadInventory(player).things.push_back(thing);
    }
}
static void MeetMercenary(GamePlayer & player, u32 slot, const GameMercenary & one) {
    GameOutfit first = GameGetStartingGear(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, one.look));
    std::erase_if(first, [](const GameItem & thing) { return thing.worn > EQUIP_OFF_HAND; });
    for (u32 worn = EQUIP_CHEST; worn < ITEM_EQUIP_SLOTS; ++worn)
        if (one.clothes[worn].def)
            first.push_back({.def = one.clothes[worn].def, .color = one.clothes[worn].color, .worn = worn});
    const u32 hero = ConstCharMercenaryHero(slot);
    Meet(player, hero, {.look = one.look, .name = one.name, .registration = one.number}, first);
    TellClass(player, player, hero, Of(player).all.at(hero));
    TellPool(player, hero);
}

bool GameHasHero(GamePlayer & player, u32 hero) { return Of(player).all.contains(hero); }
void GameGainHero(GamePlayer & player, u32 hero) {
    Meet(player, hero, {.look = GetAppearance(hero)}, GameGetStartingGear(ConstHeroGet(hero).profession));
    TellClass(player, player, hero, Of(player).all.at(hero));
    TellPool(player, hero);
}

static void OnView(GamePlayer & player) {
    GameLoadInventory(player);
    Of(player) = {};
    for (u32 hero = 1; hero < ConstCharMercenaryHero(0); ++hero) {
        const auto & blocks = player.character->saveData;  // on older servers everybody had met all
        const bool isKnown =
            blocks.contains(THINGS + std::to_string(hero)) || blocks.contains("hero" + std::to_string(hero));
        if (!ConstHeroGet(hero).cost) continue;
        if (hero <= MET || isKnown || GameHasUnlocked(player, UNLOCK_HERO, hero))
            GameGainHero(player, hero);
        else  // he sees him with others, and at the archive
            TellClass(player, player, hero, {.look = GetAppearance(hero)});
    }
    const GameMercenaries mercenaries = GameGetMercenaries(player);
    for (u32 slot = 0; slot < MERCENARIES; ++slot)
        if (const auto one = mercenaries.find(slot); one != mercenaries.end())
            MeetMercenary(player, slot, one->second);
        else
            LeaveMercenary(player, ConstCharMercenaryHero(slot));
    LoadOrders(player, 0);
    CharClassMsg minion = {.classId = MINION_CLASS,
                           .flags = CHAR_CLASS_MINION,
                           .level = 3,
                           .modelFile = GameModelOf(CLASS_SKELETON),
                           .scale = 0.8f};
    GameCopyText(minion.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Bone Lantern"}}));
    player.Send(minion);
    player.Send(HeroLimitMsg{.limit = LIMIT});
}

// --- along with him

static void TellInventory(GamePlayer & player, u32 number) {
    const u32 inventory = GAME_HERO_INVENTORY_BASE_ID + number;
    player.Send(InventoryMsg{.inventory = inventory});
    for (const GameItem & thing : GameGetInventory(player).things) {
        if (thing.hero != number) continue;
        GameSendItem(player, thing);
        player.Send(ItemEquippedMsg{.inventory = inventory,
                                    .item = thing.id,
                                    .slot = thing.worn,
                                    .isActive = GameIsItemActive(player, thing)});
    }
}

void GamePetsGrow(GamePlayer & player) {
    constexpr u32 COMPANIONSHIP = 8;  // an attribute
    constexpr f32 A_RANK = 0.04f;
    const u32 level = GameGetLevel(player);
    for (const u32 id : Of(player).pets) {
        GameAgent * const pet = GameFindAgent(*player.instance, id);
        const GameFollower * const follower = GameFindFollower(*player.instance, id);
        const GameAgent * const owner =
            follower ? GameFindAgent(*player.instance, follower->leader) : nullptr;
        if (!pet || !owner) continue;
        if (std::exchange(pet->level, level) != level)
            GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL, id, 0, level);
        pet->damageFactor = 1 + A_RANK * static_cast<f32>(GameGetAttributeRank(*owner, COMPANIONSHIP));
        const f32 health = static_cast<f32>(GameMakeMonster(CLASS_HOUND, {}, level - 1).maxHealth);
        GameSetMaxHealthAndEnergy(*player.instance, *pet, static_cast<u32>(pet->damageFactor * health),
                                  pet->maxEnergy);
    }
}

// The same each time, but seldom a friend's, and never that of another one beside him.
static const char16_t * NameOfPet(GamePlayer & player, u32 hero) {
    static constexpr const char16_t * NAMES[] = {u"Burr",   u"Bramble", u"Tallow", u"Fennel", u"Thistle",
                                                 u"Russet", u"Cobble",  u"Teasel", u"Dapple", u"Whisk"};
    u32 index = player.character->name[0] + hero;
    const auto hasIt = [&](u32 pet) {
        const GameAgent * const other = GameFindAgent(*player.instance, pet);
        return other && other->name == NAMES[index % ArrayLength(NAMES)];
    };
    while (std::ranges::any_of(Of(player).pets, hasIt)) ++index;
    return NAMES[index % ArrayLength(NAMES)];
}

static void AddPet(GamePlayer & player, u32 hero) {
    const u32 owner = hero ? GameGetHeroAgentId(player, hero) : player.agent;
    GameAgent pet = GameMakeMonster(CLASS_HOUND, {}, GameGetLevel(player) - 1);
    pet.name = NameOfPet(player, hero);
    pet.controller = &player;
    const u32 agent = GameAddFollower(player, pet, owner).id, mode = Of(player).orders[hero].petMode;
    GameFindFollower(*player.instance, agent)->mode = mode;
    Of(player).pets.push_back(agent);
    PetMsg tell = {.agent = agent, .owner = owner, .mode = mode, .modelFile = GameModelOf(CLASS_HOUND)};
    GameCopyText(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, pet.name.c_str()}}));
    player.Send(tell);
    GamePartyAddTeamAgent(player, agent);
    GamePetsGrow(player);
}
static void RemovePetsOf(GamePlayer & player, u32 owner) {
    std::erase_if(Of(player).pets, [&](u32 pet) {
        const GameFollower * const follower = GameFindFollower(*player.instance, pet);
        if (follower && follower->leader != owner) return false;
        GamePartyRemoveTeamAgent(player, pet);
        player.Send(PetRemovedMsg{.agent = pet});
        GameRemoveFollower(*player.instance, pet);
        return true;
    });
}

// Whoever knows the woods has one, also by his second profession.
void GameMindPet(GamePlayer & player, const GameCharRef & whose) {
    const u32 owner = whose.hero ? GameGetHeroAgentId(player, whose.hero) : player.agent;
    const GameProfessions his = GameGetProfessions(player, whose);
    const bool hasOne = std::ranges::any_of(Of(player).pets, [&](u32 pet) {
        const GameFollower * const follower = GameFindFollower(*player.instance, pet);
        return follower && follower->leader == owner;
    });
    if (his.primary != PROFESSION_THORNWALKER && his.secondary != PROFESSION_THORNWALKER)
        RemovePetsOf(player, owner);
    else if (!hasOne)
        AddPet(player, whose.hero);
}

static void Remember(GamePlayer & player) {
    std::string & block = player.character->saveData["heroes"] = "";
    for (const u32 number : Of(player).active) block += static_cast<char>('A' + number);
}
static void Activate(GamePlayer & player, u32 number) {
    Hero & hero = Of(player).all[number];
    const u32 mode = Of(player).orders[number].mode;
    GameAgent agent = GameMakeNpc(CLASS_GUARD, u"", {});
    agent.ownerData = ClassOf(player, number);
    agent.level = GameGetLevel(player);
    agent.skillBar = hero.bar;
    agent.controller = &player;
    if (IsMercenary(number))
        agent.onSeen = [&player, number](GamePlayer & seer, GameAgent &) {
            TellClass(seer, player, number, Of(player).all.at(number));
        };
    hero.agent = GameAddFollower(player, agent).id;
    GameFindFollower(*player.instance, hero.agent)->mode = mode;
    Of(player).active.push_back(number);
    TellInventory(player, number);
    GameLooksDifferent(player, number);
    GameSendSkillBar(player, hero.agent, *hero.bar, false);
    GameSendProperty(*player.instance, *GameFindAgent(*player.instance, hero.agent), GameSendProfessions);
    GameSendHeroAttributes(player, number);  // the client says at once when he has points to spend
    player.Send(HeroActiveMsg{.hero = number,
                              .agent = hero.agent,
                              .inventory = GAME_HERO_INVENTORY_BASE_ID + number,
                              .mode = mode});
    GamePartyAddHero(player, number, hero.agent, agent.level);
    GameMindPet(player, {GameCharRef::HERO, number});
}
static void Deactivate(GamePlayer & player, u32 number) {
    if (!GameGetHeroAgentId(player, number)) return;
    const u32 agent = std::exchange(Of(player).all.at(number).agent, 0);
    std::erase(Of(player).active, number);
    RemovePetsOf(player, agent);
    GamePartyRemoveHero(player, agent);
    player.Send(HeroInactiveMsg{.hero = number});
    GameRemoveFollower(*player.instance, agent);
}

static void OnWindows(GamePlayer & player) {
    if (player.isBot || player.isObserver) return;
    GameGiveKept(player);
    GameMindPet(player, {GameCharRef::SELF});
    const std::string block = player.character->saveData["heroes"];
    for (const char letter : block) {
        const u32 number = static_cast<u32>(letter - 'A');
        if (Of(player).all.contains(number)) Activate(player, number);
    }
}

// Whoever comes later sees him dressed.
static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (!agent.controller) return;
    if (const auto * hero = FindHero(*agent.controller, agent.id))
        GameSendOutfit(seer, agent.id, GameGetOutfit(*agent.controller, hero->first));
}

// They are as good as he is.
void GameHeroesGrow(GamePlayer & player) {
    const u32 level = GameGetLevel(player);
    for (const u32 number : Of(player).active) {
        GameAgent & agent = *GameFindAgent(*player.instance, GameGetHeroAgentId(player, number));
        agent.level = level;
        GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL, agent.id, 0, level);
        GameArm(*player.instance, agent, GameGetOutfit(player, number));
        GameSendHeroAttributes(player, number);
    }
    for (const auto & [number, hero] : Of(player).all) TellPool(player, number);
}

// --- what the player asks for

static void OnAdd(GamePlayer & player, const HeroAdd & ask) {
    const GameParty * const party = GameGetParty(player);
    auto & all = Of(player).all;
    const auto isActive = [](const auto & each) { return each.second.agent != 0; };
    if (!party || player.refusal || !all.contains(ask.hero) || all[ask.hero].agent) return;
    if (!GameIsOutpost(player.instance->place.map) || std::ranges::count_if(all, isActive) >= LIMIT ||
        GamePartyIsFull(*party, *player.instance))
        return GameRefuse(player, u"Your party has no room for another hero.");
    Activate(player, ask.hero);
    Remember(player);
}
static void OnKick(GamePlayer & player, const HeroKick & ask) {
    if (!GameIsOutpost(player.instance->place.map)) return;
    for (const auto & [number, hero] : Of(player).all)
        if (ask.hero == HEROES || ask.hero == number) Deactivate(player, number);
    Remember(player);
}

static void NoteCommand(GamePlayer & player) {  // who commands them is there himself, and may dance meanwhile
    GameAgent * const own = GameFindPlayerAgent(player);
    if (!own) return;
    const u32 now = GameGetWorld(*player.instance).nowMs;
    if (own->IsDancing()) own->danceStartMs = now;
    own->lastOrderMs = now;
}
static GameFollower * His(GamePlayer & player, u32 agent) {  // a hero, or a pet
    return GameToCharRef(player, agent).kind >= GameCharRef::HERO ? GameFindFollower(*player.instance, agent)
                                                                  : nullptr;
}
static void OnMode(GamePlayer & player, const HeroSetMode & ask) {
    GameFollower * const follower = His(player, ask.agent);
    if (!follower || ask.mode >= CHAR_AI_MODES) return;
    NoteCommand(player);
    const GameCharRef who = GameToCharRef(player, ask.agent);
    // A pet is sent at one foe, and at nobody else: its lock says so, and it guards again when that one has fallen.
    if (who.kind == GameCharRef::PET && ask.mode == GAME_FOLLOW_FIGHT) return;
    Orders & orders = Of(player).orders[who.hero];
    (who.kind == GameCharRef::PET ? orders.petMode : orders.mode) = follower->mode = ask.mode;
    player.Send(HeroModeMsg{.agent = ask.agent, .mode = ask.mode});
}
static void OnLock(GamePlayer & player, const HeroLockTarget & ask) {
    GameFollower * const follower = His(player, ask.agent);
    if (!follower) return;
    NoteCommand(player);
    follower->target = ask.target;
    player.Send(HeroTargetMsg{.agent = ask.agent, .target = ask.target});
}
static void OnDropBundle(GamePlayer & player, const HeroDropBundle & ask) {
    if (His(player, ask.agent)) player.instance->Broadcast(CharBundleMsg{.agent = ask.agent});
}

static std::optional<Coord2f> PostAt(const Coord2f & point) {  // an infinite one takes it away
    return std::isfinite(point.x) && std::isfinite(point.y) ? std::optional(point) : std::nullopt;
}
static void OnHeroFlag(GamePlayer & player, const MapHeroFlag & ask) {
    GameFollower * const follower = His(player, ask.agent);
    if (!follower) return;
    NoteCommand(player);
    follower->flagPosition = PostAt(ask.point);
    player.Send(MapFlagMsg{.agent = ask.agent, .point = ask.point, .plane = ask.plane});
}
void GameSetPartyFlag(GamePlayer & player, const Coord2f & point, u32 plane) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    const bool leads = party->players[0] == &player;
    if (leads) party->flag = {point, plane};
    const auto send = [&](u32 agent) {
        if (GameFollower * const follower = GameFindFollower(*player.instance, agent))
            follower->partyFlagPosition = PostAt(point);
    };
    for (const PartyHero & hero : party->heroes)
        if (leads || hero.owner == player.number) send(hero.agent);
    for (const GameParty::Henchman & henchman : party->henchmen)
        if (leads) send(henchman.agent);
    const MapFlagMsg tell = {.point = point, .plane = plane};
    leads ? GameSendParty(*party, tell) : player.Send(tell);
}
static void OnPartyFlag(GamePlayer & player, const MapPartyFlag & ask) {
    NoteCommand(player);
    GameSetPartyFlag(player, ask.point, ask.plane);
}

// --- his skills

void GameHeroSetSecondary(GamePlayer & player, u32 hero, u32 profession) {
    Of(player).orders[hero].secondary = profession;
    TellPool(player, hero);
}
static void OnToggle(GamePlayer & player, const HeroToggleSkill & ask) {
    auto * const hero = FindHero(player, ask.agent);
    if (!hero || ask.slot >= SKILL_SLOTS) return;
    GameSkillBar & bar = *hero->second.bar;
    bar.disabledSlots ^= 1u << ask.slot;
    player.Send(SkillDisabledMsg{
        .agent = ask.agent, .slot = ask.slot, .isDisabled = bar.disabledSlots >> ask.slot & 1});
}
static void OnUse(GamePlayer & player, const HeroUseSkill & ask) {
    auto * const hero = FindHero(player, ask.agent);
    GameAgent * const agent = hero ? GameFindAgent(*player.instance, ask.agent) : nullptr;
    if (!agent || player.refusal) return;
    NoteCommand(player);
    const GameRefusal why = GameUseSkillOnCommand(*player.instance, *agent,
                                                  agent->skillBar->Find(ask.skill, ask.copy), ask.target);
    GameSendRefusal(player, why, NameOf(hero->first, hero->second));
}
static void OnCancelSkill(GamePlayer & player, const HeroCancelSkill & ask) {
    GameAgent * const agent =
        FindHero(player, ask.agent) ? GameFindAgent(*player.instance, ask.agent) : nullptr;
    if (!agent) return;
    if (agent->order.kind == GameOrder::SKILL) agent->order = {};
    GameStopCast(*player.instance, *agent);
}

// --- looks

static void OnAppearance(GamePlayer & player, const CharSetAppearance & ask) {
    constexpr u32 LOOK = 101, ALL = 102;  // what the account has bought: a new look; or a new sex, too
    const u32 previous = player.character->appearance;
    const auto isSame = [&](CharAppearance slot) {
        return CharCliAppearanceGetSlot(slot, previous) == CharCliAppearanceGetSlot(slot, ask.appearance);
    };
    if (player.refusal || !isSame(CHAR_APPEARANCE_PROFESSION)) return;
    const bool isPaid =
        (isSame(CHAR_APPEARANCE_SEX) && GameUseFeature(player, LOOK)) || GameUseFeature(player, ALL);
    if (!isPaid) return;
    player.character->appearance = ask.appearance;
    player.instance->Broadcast(GameDescribe(player));
}
static bool HasPlace(const GamePlayer & player, u32 slot) {
    constexpr u32 PLACES[] = {119, 120, 121};  // features of the account
    if (!player.account) return true;
    u32 places = 0;
    for (const u32 feature : PLACES) places += GameCountFeature(*player.account, feature);
    return slot < places;
}
// He leaves whom he goes along with, and what he was given.
static void OnMercenary(GamePlayer & player, const HeroSetMercenary & ask) {
    const u32 slot = ask.hero - ConstCharMercenaryHero(0);
    if (slot >= MERCENARIES || player.refusal || (ask.voice && !HasPlace(player, slot))) return;
    Heroes & heroes = Of(player);
    Deactivate(player, ask.hero);
    if (heroes.all.contains(ask.hero)) {
        SaveHero(player, ask.hero, heroes.all.at(ask.hero));
        std::erase_if(GameGetInventory(player).things,
                      [&](const GameItem & thing) { return thing.hero == ask.hero; });
        heroes.all.erase(ask.hero);
        heroes.orders.erase(ask.hero);
        LeaveMercenary(player, ask.hero);
    }
    GameSetMercenary(player, slot, ask.voice != 0);
    if (ask.voice)
        MeetMercenary(player, slot, GameGetMercenaries(player).at(slot));
    else
        player.Send(HeroPoolRemovedMsg{.hero = ask.hero});
    Remember(player);
    GameGiveKept(player);
}
static void OnSave(GamePlayer & player) {
    for (const auto & [number, hero] : Of(player).all) SaveHero(player, number, hero);
    for (const auto & [number, orders] : Of(player).orders) SaveOrders(player, number, orders);
}

static void OnInstance(GameInstance & instance) {
    if (!GameIsTown(instance.place.map)) return;
    GameAddNpc(instance, PLACE_STYLIST, CLASS_TOWNSMAN, u"Perrin Comb", u"Stylist").onTalk =
        [](GamePlayer & player, GameAgent &) { player.Send(HeroStylistOpenedMsg{}); };
    GameAddNpc(instance, PLACE_HERO_STEPS, CLASS_GUARD, u"Registrar Lorn", u"Mercenaries").onTalk =
        [](GamePlayer & player, GameAgent &) { player.Send(HeroRegisterOpenedMsg{}); };
}

static void DoMinions(GamePlayer & player, const std::string & count) {
    constexpr int MOST = 10, USUAL = 3;
    if (!player.agent || GameIsCrowded(player)) return;
    for (int i = count.empty() ? USUAL : std::clamp(std::atoi(count.c_str()), 1, MOST); i--;) {
        GameAgent minion = GameMakeMonster(CLASS_SKELETON, {});
        minion.ownerData = MINION_CLASS;
        GamePartyAddTeamAgent(player, GameAddFollower(player, minion).id);
    }
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnAdd>(),         GameHandles<OnKick>(),       GameHandles<OnMode>(),
    GameHandles<OnLock>(),        GameHandles<OnDropBundle>(), GameHandles<OnHeroFlag>(),
    GameHandles<OnPartyFlag>(),   GameHandles<OnToggle>(),     GameHandles<OnUse>(),
    GameHandles<OnCancelSkill>(), GameHandles<OnAppearance>(), GameHandles<OnMercenary>(),
};
static const GameCommand COMMANDS[] = {{"minions", "COUNT: summons minions that fight for you", DoMinions}};
const PeerTopic PEER_CHCLIHERO = {.handlers = HANDLERS,
                                  .commands = COMMANDS,
                                  .onInstance = OnInstance,
                                  .onView = OnView,
                                  .onWindows = OnWindows,
                                  .onAgent = OnAgent,
                                  .onSave = OnSave};
