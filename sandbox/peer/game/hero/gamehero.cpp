// Heroes, pets and mercenaries. Heroes whom the character has met wait in a pool, and have equipment and skills of
// their own. Characters of one profession also have a pet. The stylist and the register of mercenaries are here, too.
#include "sandbox/peer/game/hero/gamehero.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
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
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamemercenary.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <optional>
#include <utility>

namespace {

constexpr u32 HERO_CLASS = CHAR_OWNER_CLASS + 100, MINION_CLASS = CHAR_OWNER_CLASS + 300,
              MERCENARY_CLASS = CHAR_OWNER_CLASS + 1000;
constexpr u32 INITIAL_HEROES = 3;     // known to every character
constexpr u32 MAX_ACTIVE_HEROES = 3;  // in the party

struct Hero {         // their equipment is in the player's inventory
    u32 agentId = 0;  // 0: not in the party
    u32 appearance = 0;
    std::u16string name;     // empty: the default name
    u32 registrationId = 0;  // of a mercenary
    std::shared_ptr<GameSkillBar> skillBar;
    GameAttributes attributes;
};
struct HeroSettings {  // saved with the character, like GameSkillBar::disabledSlots
    u32 mode = GAME_FOLLOW_GUARD;
    u32 petMode = GAME_FOLLOW_GUARD;
    u32 secondary = PROFESSION_NONE;
};
struct HeroRoster {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::map<u32, Hero> heroes;
    std::map<u32, HeroSettings> settings;  // by hero; 0: for the player's own pet
    std::vector<u32> activeHeroes;         // in order of arrival
    std::vector<u32> petIds;
};

}  // namespace

static HeroRoster & GetHeroRoster(GamePlayer & player) { return player.states.Get<HeroRoster>(); }
static std::pair<const u32, Hero> * FindHeroEntry(GamePlayer & player, u32 agentId) {
    for (auto & heroEntry : GetHeroRoster(player).heroes)
        if (agentId && heroEntry.second.agentId == agentId) return &heroEntry;
    return nullptr;
}

GameCharRef GameGetCharRef(GamePlayer & player, u32 agentId) {
    if (agentId == player.agentId) return {GameCharRef::SELF};
    if (const auto * heroEntry = FindHeroEntry(player, agentId)) return {GameCharRef::HERO, heroEntry->first};
    const bool isPet = player.instance && std::ranges::count(GetHeroRoster(player).petIds, agentId);
    const GameFollower * const pet = isPet ? GameFindFollower(*player.instance, agentId) : nullptr;
    return pet ? GameCharRef{GameCharRef::PET, GameGetCharRef(player, pet->leaderId).heroId} : GameCharRef{};
}
u32 GameGetHeroAgentId(GamePlayer & player, u32 heroId) {
    const auto found = GetHeroRoster(player).heroes.find(heroId);
    return found == GetHeroRoster(player).heroes.end() ? 0 : found->second.agentId;
}
GameSkillBar & GameGetHeroSkillBar(GamePlayer & player, u32 heroId) {
    return *GetHeroRoster(player).heroes.at(heroId).skillBar;
}

GameAttributes & GameGetHeroAttributes(GamePlayer & player, u32 heroId) {
    return GetHeroRoster(player).heroes.at(heroId).attributes;
}

GameProfessions GameGetProfessions(GamePlayer & player, const GameCharRef & charRef) {
    if (charRef.kind != GameCharRef::HERO) return GameGetProfessions(player);
    return {CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION,
                                     GetHeroRoster(player).heroes.at(charRef.heroId).appearance),
            GetHeroRoster(player).settings[charRef.heroId].secondary};
}

static u32 MakeHeroAppearance(u32 heroId) {
    constexpr u32 FEMALE_HERO_BITS = 1 << 1 | 1 << 5 | 1 << 7;  // one bit per hero
    return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, ConstHeroGet(heroId).profession) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, FEMALE_HERO_BITS >> heroId & 1) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, heroId % 4) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, (heroId + 1) % 5) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, heroId % 6);
}

// --- the pool

static bool IsMercenary(u32 heroId) { return heroId >= ConstCharMercenaryHero(0); }
u32 GameGetHeroClassId(u32 heroId) { return HERO_CLASS + heroId; }
// Mercenaries need a class per player, since all other players see them, too.
static u32 GetClassId(const GamePlayer & player, u32 heroId) {
    return IsMercenary(heroId) ? MERCENARY_CLASS + HEROES * player.id + heroId : GameGetHeroClassId(heroId);
}
static const CodedChar * EncodeHeroName(u32 heroId, const Hero & hero) {
    return hero.name.empty() ? TextEncode(ConstHeroGet(heroId).nameText)
                             : TextEncode(TEXT_PLAIN, {{TEXT_STR1, hero.name.c_str()}});
}
const CodedChar * GameGetHeroName(GamePlayer & player, u32 heroId) {
    return EncodeHeroName(heroId, GetHeroRoster(player).heroes.at(heroId));
}
static void SendHeroClass(GamePlayer & receiver, GamePlayer & owner, u32 heroId, const Hero & hero) {
    CharClassMsg msg = {.classId = GetClassId(owner, heroId),
                        .appearance = hero.appearance,
                        .flags = CHAR_CLASS_HERO | CHAR_CLASS_TARGET_WHEN_DEAD,
                        .profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.appearance),
                        .secondary = GameHasHero(owner, heroId)
                                         ? GetHeroRoster(owner).settings[heroId].secondary
                                         : u32{PROFESSION_NONE},
                        .level = GameGetLevel(owner),
                        .scale = 1};
    GameCopyText(msg.name, EncodeHeroName(heroId, hero));
    receiver.Send(msg);
}
static bool IsHiddenByCostume(const GameOutfit & outfit, const GameItem & item) {
    const u32 coveringSlot = item.equipSlot == EQUIP_HEAD ? EQUIP_COSTUME_HEAD : EQUIP_COSTUME;
    return item.equipSlot < EQUIP_COSTUME && std::ranges::count(outfit, coveringSlot, &GameItem::equipSlot);
}
static void SendHeroPoolEntry(GamePlayer & player, u32 heroId) {
    const Hero & hero = GetHeroRoster(player).heroes.at(heroId);
    HeroPoolMsg msg = {.hero = heroId,
                       .level = GameGetLevel(player),
                       .primary = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.appearance),
                       .secondary = GetHeroRoster(player).settings[heroId].secondary,
                       .appearance = hero.appearance,
                       .flags = heroId % 2};  // clients store them, but do not use them
    GameCopyText(msg.name, hero.name.c_str());
    const GameOutfit outfit = GameGetOutfit(player, heroId);
    for (const GameItem & item : outfit) {
        const bool isVisible = item.equipSlot >= EQUIP_CHEST && !IsHiddenByCostume(outfit, item);
        const u32 composite = isVisible ? GameItemComposite(item.def) : 0;
        if (!IsMercenary(heroId) || !composite || msg.items.count == HeroPoolMsg::PIECES) continue;
        msg.items.items[msg.items.count++] = composite;
        msg.dyes.items[msg.dyes.count++] = item.color;
    }
    player.Send(msg);
}

// --- save data

static std::string & GetSavedHeroData(GamePlayer & player, const char * keyPrefix, u32 heroId) {
    return player.character->saveData[keyPrefix + std::to_string(heroId)];
}
constexpr char KEY_ITEMS[] = "hero things ", KEY_SKILLS[] = "hero skills ",
               KEY_ATTRIBUTES[] = "hero attributes ", KEY_SETTINGS[] = "hero orders ",
               KEY_REGISTRATION[] = "mercenary ";

static std::string PackItems(const GameOutfit & outfit) {
    std::string savedData;
    for (const GameItem & item : outfit) {
        GameSavedItem savedItem = GameToSavedItem(item);
        savedItem.slot = static_cast<u16>(item.equipSlot);
        savedData.append(reinterpret_cast<const char *>(&savedItem), sizeof(savedItem));
    }
    return savedData;
}
static GameOutfit UnpackItems(const std::string & savedData) {
    GameOutfit outfit;
    for (usize offset = 0; offset + sizeof(GameSavedItem) <= savedData.size();
         offset += sizeof(GameSavedItem)) {
        GameItem & item =
            outfit.emplace_back(GameFromSavedItem(MemLoad<GameSavedItem>(savedData.data() + offset)));
        item.equipSlot = std::exchange(item.slot, 0);
    }
    return outfit;
}

// Identifies a mercenary, and the profession whose equipment it came with.
static std::string FormatRegistration(const Hero & hero) {
    return std::to_string(hero.registrationId) + " " +
           std::to_string(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.appearance));
}

static void SaveHero(GamePlayer & player, u32 heroId, const Hero & hero) {
    GameOutfit equipment;
    for (const GameItem & item : GameGetInventory(player).items)
        if (item.heroId == heroId) equipment.push_back(item);
    GetSavedHeroData(player, KEY_ITEMS, heroId) = PackItems(equipment);
    GetSavedHeroData(player, KEY_SKILLS, heroId) = hero.skillBar->ToSavedData();
    GetSavedHeroData(player, KEY_ATTRIBUTES, heroId) =
        hero.attributes.isSetByPlayer ? hero.attributes.ToSavedData() : "";
    if (IsMercenary(heroId)) GetSavedHeroData(player, KEY_REGISTRATION, heroId) = FormatRegistration(hero);
}
static void SaveHeroSettings(GamePlayer & player, u32 heroId, const HeroSettings & settings) {
    const auto & heroes = GetHeroRoster(player).heroes;
    const u32 disabledSlotBits = heroes.contains(heroId) ? heroes.at(heroId).skillBar->disabledSlots : 0;
    GetSavedHeroData(player, KEY_SETTINGS, heroId) =
        std::to_string(settings.mode) + " " + std::to_string(settings.petMode) + " " +
        std::to_string(disabledSlotBits) + " " + std::to_string(settings.secondary);
}
static void LoadHeroSettings(GamePlayer & player, u32 heroId) {
    HeroSettings & settings = GetHeroRoster(player).settings[heroId] = {};
    u32 disabledSlotBits = 0;
    std::sscanf(GetSavedHeroData(player, KEY_SETTINGS, heroId).c_str(), "%u %u %u %u", &settings.mode,
                &settings.petMode, &disabledSlotBits, &settings.secondary);
    if (settings.petMode == GAME_FOLLOW_FIGHT)
        settings.petMode = GAME_FOLLOW_GUARD;  // saved by older versions
    if (heroId) GetHeroRoster(player).heroes.at(heroId).skillBar->disabledSlots = disabledSlotBits;
}

static GameOutfit LoadEquipment(GamePlayer & player, u32 heroId) {
    struct OldSavedItem {  // format of older versions, which had another key
        u32 def, color, slot;
    };
    const std::string oldData =
        std::exchange(GetSavedHeroData(player, "hero", heroId), "");  // convert only once
    GameOutfit equipment = UnpackItems(GetSavedHeroData(player, KEY_ITEMS, heroId));
    const bool isOldFormat = equipment.empty();
    for (usize offset = 0; isOldFormat && offset + sizeof(OldSavedItem) <= oldData.size();
         offset += sizeof(OldSavedItem)) {
        const OldSavedItem oldItem = MemLoad<OldSavedItem>(oldData.data() + offset);
        equipment.push_back({.def = oldItem.def, .color = oldItem.color, .equipSlot = oldItem.slot});
    }
    return equipment;
}

// Returns items and upgrades that the player had given to the hero. The hero's starting equipment is deleted.
static void ReturnItemsToPlayer(GamePlayer & player, const GameOutfit & equipment, u32 profession) {
    const GameOutfit starterEquipment = GameGetStarterEquipment(profession);
    for (const GameItem & item : equipment) {
        const bool isStarterItem =
            std::ranges::count(starterEquipment, item.def, &GameItem::def) && !item.upgradeDef;
        if (item.equipSlot <= EQUIP_OFF_HAND && !isStarterItem)
            GameAddPendingItem(*player.character, item);
        else if (item.upgradeDef)
            GameAddPendingItem(*player.character, {.def = item.upgradeDef});
    }
}
// Call it when another character, or none, is registered in the mercenary's slot.
static void DeleteMercenary(GamePlayer & player, u32 heroId) {
    u32 registrationId = 0, profession = 0;
    std::sscanf(GetSavedHeroData(player, KEY_REGISTRATION, heroId).c_str(), "%u %u", &registrationId,
                &profession);
    ReturnItemsToPlayer(player, UnpackItems(GetSavedHeroData(player, KEY_ITEMS, heroId)), profession);
    for (const char * saveKey : {KEY_ITEMS, KEY_SKILLS, KEY_ATTRIBUTES, KEY_SETTINGS, KEY_REGISTRATION})
        GetSavedHeroData(player, saveKey, heroId) = "";
}

static void AddHero(GamePlayer & player, u32 heroId, const Hero & newHero, GameOutfit starterEquipment) {
    Hero & hero = GetHeroRoster(player).heroes[heroId] = newHero;
    // Missing in older versions.
    if (IsMercenary(heroId) && !GetSavedHeroData(player, KEY_REGISTRATION, heroId).empty() &&
        GetSavedHeroData(player, KEY_REGISTRATION, heroId) != FormatRegistration(hero))
        DeleteMercenary(player, heroId);
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.appearance);
    hero.skillBar = GameMakeStartingSkillBar(profession);
    hero.skillBar->Load(GetSavedHeroData(player, KEY_SKILLS, heroId));
    hero.attributes.Load(GetSavedHeroData(player, KEY_ATTRIBUTES, heroId));
    LoadHeroSettings(player, heroId);
    GameOutfit equipment = LoadEquipment(player, heroId);
    if (!IsMercenary(heroId))  // return clothes that older versions allowed by mistake
        std::erase_if(equipment, [&](const GameItem & item) {
            const bool hasSlot = std::ranges::count(starterEquipment, item.equipSlot, &GameItem::equipSlot);
            if (item.equipSlot > EQUIP_OFF_HAND && !hasSlot) GameAddPendingItem(*player.character, item);
            return item.equipSlot > EQUIP_OFF_HAND && !hasSlot;
        });
    for (GameItem item : equipment.empty() ? starterEquipment : equipment) {
        item.id = GameNewItemId();
        item.bag = GAME_NO_BAG;
        item.heroId = heroId;
        GameLoadInventory(player).items.push_back(item);
    }
}
static void AddMercenary(GamePlayer & player, u32 slot, const GameMercenary & mercenary) {
    GameOutfit starterEquipment =
        GameGetStarterEquipment(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, mercenary.appearance));
    std::erase_if(starterEquipment, [](const GameItem & item) { return item.equipSlot > EQUIP_OFF_HAND; });
    for (u32 equipSlot = EQUIP_CHEST; equipSlot < ITEM_EQUIP_SLOTS; ++equipSlot)
        if (mercenary.clothes[equipSlot].def)
            starterEquipment.push_back({.def = mercenary.clothes[equipSlot].def,
                                        .color = mercenary.clothes[equipSlot].color,
                                        .equipSlot = equipSlot});
    const u32 heroId = ConstCharMercenaryHero(slot);
    AddHero(player, heroId,
            {.appearance = mercenary.appearance,
             .name = mercenary.name,
             .registrationId = mercenary.registrationId},
            starterEquipment);
    SendHeroClass(player, player, heroId, GetHeroRoster(player).heroes.at(heroId));
    SendHeroPoolEntry(player, heroId);
}

bool GameHasHero(GamePlayer & player, u32 heroId) { return GetHeroRoster(player).heroes.contains(heroId); }
void GameGainHero(GamePlayer & player, u32 heroId) {
    AddHero(player, heroId, {.appearance = MakeHeroAppearance(heroId)},
            GameGetStarterEquipment(ConstHeroGet(heroId).profession));
    SendHeroClass(player, player, heroId, GetHeroRoster(player).heroes.at(heroId));
    SendHeroPoolEntry(player, heroId);
}

static void OnMapLoaded(GamePlayer & player) {
    GameLoadInventory(player);
    GetHeroRoster(player) = {};
    for (u32 heroId = 1; heroId < ConstCharMercenaryHero(0); ++heroId) {
        // With older versions, every character knew all heroes.
        const auto & saveData = player.character->saveData;
        const bool hasSavedHero = saveData.contains(KEY_ITEMS + std::to_string(heroId)) ||
                                  saveData.contains("hero" + std::to_string(heroId));
        if (!ConstHeroGet(heroId).cost) continue;
        if (heroId <= INITIAL_HEROES || hasSavedHero || GameHasUnlocked(player, UNLOCK_HERO, heroId))
            GameGainHero(player, heroId);
        else  // seen in other parties, and when unlocking heroes
            SendHeroClass(player, player, heroId, {.appearance = MakeHeroAppearance(heroId)});
    }
    const GameMercenaries mercenaries = GameGetMercenaries(player);
    for (u32 slot = 0; slot < MERCENARIES; ++slot)
        if (const auto slotAndMercenary = mercenaries.find(slot); slotAndMercenary != mercenaries.end())
            AddMercenary(player, slot, slotAndMercenary->second);
        else
            DeleteMercenary(player, ConstCharMercenaryHero(slot));
    LoadHeroSettings(player, 0);
    CharClassMsg minion = {.classId = MINION_CLASS,
                           .flags = CHAR_CLASS_MINION,
                           .level = 3,
                           .modelFile = GameGetModelFile(CLASS_SKELETON),
                           .scale = 0.8f};
    GameCopyText(minion.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Bone Lantern"}}));
    player.Send(minion);
    player.Send(HeroLimitMsg{.limit = MAX_ACTIVE_HEROES});
}

// --- companions

static void SendHeroInventory(GamePlayer & player, u32 heroId) {
    const u32 inventory = GAME_HERO_INVENTORY_BASE_ID + heroId;
    player.Send(InventoryMsg{.inventory = inventory});
    for (const GameItem & item : GameGetInventory(player).items) {
        if (item.heroId != heroId) continue;
        GameSendItem(player, item);
        player.Send(ItemEquippedMsg{.inventory = inventory,
                                    .item = item.id,
                                    .slot = item.equipSlot,
                                    .isActive = GameIsItemActive(player, item)});
    }
}

void GameUpdatePetStats(GamePlayer & player) {
    constexpr u32 ATTRIBUTE_COMPANIONSHIP = 8;
    constexpr f32 BONUS_PER_RANK = 0.04f;
    const u32 level = GameGetLevel(player);
    for (const u32 petId : GetHeroRoster(player).petIds) {
        GameAgent * const pet = GameFindAgent(*player.instance, petId);
        const GameFollower * const follower = GameFindFollower(*player.instance, petId);
        const GameAgent * const owner =
            follower ? GameFindAgent(*player.instance, follower->leaderId) : nullptr;
        if (!pet || !owner) continue;
        if (std::exchange(pet->level, level) != level)
            GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL, petId, GAME_NO_OTHER, level);
        pet->damageFactor =
            1 + BONUS_PER_RANK * static_cast<f32>(GameGetAttributeRank(*owner, ATTRIBUTE_COMPANIONSHIP));
        const f32 health = static_cast<f32>(GameMakeMonster(CLASS_HOUND, {}, level - 1).maxHealth);
        GameSetMaxHealthAndEnergy(*player.instance, *pet, static_cast<u32>(pet->damageFactor * health),
                                  pet->maxEnergy);
    }
}

// The same name on each map. Pets of one player have different names.
static const char16_t * ChoosePetName(GamePlayer & player, u32 heroId) {
    static constexpr const char16_t * NAMES[] = {u"Burr",   u"Bramble", u"Tallow", u"Fennel", u"Thistle",
                                                 u"Russet", u"Cobble",  u"Teasel", u"Dapple", u"Whisk"};
    u32 index = player.character->name[0] + heroId;
    const auto isNameTaken = [&](u32 petId) {
        const GameAgent * const other = GameFindAgent(*player.instance, petId);
        return other && other->name == NAMES[index % ArrayLength(NAMES)];
    };
    while (std::ranges::any_of(GetHeroRoster(player).petIds, isNameTaken)) ++index;
    return NAMES[index % ArrayLength(NAMES)];
}

static void AddPet(GamePlayer & player, u32 heroId) {
    const u32 ownerId = heroId ? GameGetHeroAgentId(player, heroId) : player.agentId;
    GameAgent pet = GameMakeMonster(CLASS_HOUND, {}, GameGetLevel(player) - 1);
    pet.name = ChoosePetName(player, heroId);
    pet.controller = &player;
    const u32 petId = GameAddFollower(player, pet, ownerId).id,
              mode = GetHeroRoster(player).settings[heroId].petMode;
    GameFindFollower(*player.instance, petId)->mode = mode;
    GetHeroRoster(player).petIds.push_back(petId);
    PetMsg msg = {
        .agent = petId, .owner = ownerId, .aiMode = mode, .modelFile = GameGetModelFile(CLASS_HOUND)};
    GameCopyText(msg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, pet.name.c_str()}}));
    player.Send(msg);
    GamePartyAddTeamAgent(player, petId);
    GameUpdatePetStats(player);
}
static void RemovePets(GamePlayer & player, u32 ownerId) {
    std::erase_if(GetHeroRoster(player).petIds, [&](u32 petId) {
        const GameFollower * const follower = GameFindFollower(*player.instance, petId);
        if (follower && follower->leaderId != ownerId) return false;
        GamePartyRemoveTeamAgent(player, petId);
        player.Send(PetRemovedMsg{.agent = petId});
        GameRemoveFollower(*player.instance, petId);
        return true;
    });
}

// Characters of this profession have a pet, also if it is their secondary one.
void GameUpdatePet(GamePlayer & player, const GameCharRef & charRef) {
    const u32 ownerId = charRef.heroId ? GameGetHeroAgentId(player, charRef.heroId) : player.agentId;
    const GameProfessions professions = GameGetProfessions(player, charRef);
    const bool hasPet = std::ranges::any_of(GetHeroRoster(player).petIds, [&](u32 petId) {
        const GameFollower * const follower = GameFindFollower(*player.instance, petId);
        return follower && follower->leaderId == ownerId;
    });
    if (professions.primary != PROFESSION_THORNWALKER && professions.secondary != PROFESSION_THORNWALKER)
        RemovePets(player, ownerId);
    else if (!hasPet)
        AddPet(player, charRef.heroId);
}

static void SaveActiveHeroes(GamePlayer & player) {
    std::string & savedData = player.character->saveData["heroes"] = "";
    for (const u32 heroId : GetHeroRoster(player).activeHeroes) savedData += static_cast<char>('A' + heroId);
}
static void ActivateHero(GamePlayer & player, u32 heroId) {
    Hero & hero = GetHeroRoster(player).heroes[heroId];
    const u32 mode = GetHeroRoster(player).settings[heroId].mode;
    GameAgent agent = GameMakeNpc(CLASS_GUARD, u"", {});
    agent.ownerData = GetClassId(player, heroId);
    agent.level = GameGetLevel(player);
    agent.skillBar = hero.skillBar;
    agent.controller = &player;
    if (IsMercenary(heroId))
        agent.onBeforeSend = [&player, heroId](GamePlayer & viewer, GameAgent &) {
            SendHeroClass(viewer, player, heroId, GetHeroRoster(player).heroes.at(heroId));
        };
    hero.agentId = GameAddFollower(player, agent).id;
    GameFindFollower(*player.instance, hero.agentId)->mode = mode;
    GetHeroRoster(player).activeHeroes.push_back(heroId);
    SendHeroInventory(player, heroId);
    GameRefreshOutfit(player, heroId);
    GameSendSkillBar(player, hero.agentId, *hero.skillBar);
    GameBroadcastProperty(*player.instance, *GameFindAgent(*player.instance, hero.agentId),
                          GameSendProfessions);
    GameSendHeroAttributes(player, heroId);  // the client immediately shows unspent points
    player.Send(HeroActiveMsg{.hero = heroId,
                              .agent = hero.agentId,
                              .inventory = GAME_HERO_INVENTORY_BASE_ID + heroId,
                              .aiMode = mode});
    GamePartyAddHero(player, heroId, hero.agentId, agent.level);
    GameUpdatePet(player, {GameCharRef::HERO, heroId});
}
static void DeactivateHero(GamePlayer & player, u32 heroId) {
    if (!GameGetHeroAgentId(player, heroId)) return;
    const u32 agentId = std::exchange(GetHeroRoster(player).heroes.at(heroId).agentId, 0);
    std::erase(GetHeroRoster(player).activeHeroes, heroId);
    RemovePets(player, agentId);
    GamePartyRemoveHero(player, agentId);
    player.Send(HeroInactiveMsg{.hero = heroId});
    GameRemoveFollower(*player.instance, agentId);
}

static void OnWorldSent(GamePlayer & player) {
    if (player.isBot || player.isObserver) return;
    GameGivePendingItems(player);
    GameUpdatePet(player, {GameCharRef::SELF});
    const std::string savedData = player.character->saveData["heroes"];
    for (const char heroLetter : savedData) {
        const u32 heroId = static_cast<u32>(heroLetter - 'A');
        if (GetHeroRoster(player).heroes.contains(heroId)) ActivateHero(player, heroId);
    }
}

// Sends the hero's equipment to players who arrive later.
static void OnAgentSent(GamePlayer & viewer, const GameAgent & agent) {
    if (!agent.controller) return;
    if (const auto * heroEntry = FindHeroEntry(*agent.controller, agent.id))
        GameSendOutfit(viewer, agent.id, GameGetOutfit(*agent.controller, heroEntry->first));
}

// Heroes always have the level of their player.
void GameLevelUpHeroes(GamePlayer & player) {
    const u32 level = GameGetLevel(player);
    for (const u32 heroId : GetHeroRoster(player).activeHeroes) {
        GameAgent & agent = *GameFindAgent(*player.instance, GameGetHeroAgentId(player, heroId));
        agent.level = level;
        GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL, agent.id, GAME_NO_OTHER, level);
        GameApplyEquipment(*player.instance, agent, GameGetOutfit(player, heroId));
        GameSendHeroAttributes(player, heroId);
    }
    for (const auto & [heroId, hero] : GetHeroRoster(player).heroes) SendHeroPoolEntry(player, heroId);
}

// --- requests

static void OnAddHero(GamePlayer & player, const HeroAdd & request) {
    const GameParty * const party = GameGetParty(player);
    auto & heroes = GetHeroRoster(player).heroes;
    const auto isActive = [](const auto & idAndHero) { return idAndHero.second.agentId != 0; };
    if (!party || player.simulatedError || !heroes.contains(request.hero) || heroes[request.hero].agentId)
        return;
    if (!GameIsOutpost(player.instance->key.map) ||
        std::ranges::count_if(heroes, isActive) >= MAX_ACTIVE_HEROES ||
        GamePartyIsFull(*party, *player.instance))
        return GameShowPartyError(player, u"Your party has no room for another hero.");
    if (heroes[request.hero].name == player.character->name)
        return GameShowPartyError(player, u"A mercenary cannot join its own original.");
    ActivateHero(player, request.hero);
    SaveActiveHeroes(player);
}
static void OnKickHero(GamePlayer & player, const HeroKick & request) {
    constexpr u32 ALL_HEROES = HEROES;
    if (!GameIsOutpost(player.instance->key.map)) return;
    for (const auto & [heroId, hero] : GetHeroRoster(player).heroes)
        if (request.hero == ALL_HEROES || request.hero == heroId) DeactivateHero(player, heroId);
    SaveActiveHeroes(player);
}

// A player who gives orders is active, but may continue to dance.
static void RecordCommandTime(GamePlayer & player) {
    GameAgent * const playerAgent = GameFindPlayerAgent(player);
    if (!playerAgent) return;
    const u32 now = GameGetWorld(*player.instance).nowMs;
    if (playerAgent->IsDancing()) playerAgent->danceStartMs = now;
    playerAgent->lastOrderMs = now;
}
static GameFollower * FindCompanion(GamePlayer & player, u32 agentId) {  // a hero or a pet
    return GameGetCharRef(player, agentId).kind >= GameCharRef::HERO
               ? GameFindFollower(*player.instance, agentId)
               : nullptr;
}
static void OnSetMode(GamePlayer & player, const HeroSetMode & request) {
    GameFollower * const follower = FindCompanion(player, request.agent);
    if (!follower || request.aiMode >= CHAR_AI_MODES) return;
    RecordCommandTime(player);
    const GameCharRef charRef = GameGetCharRef(player, request.agent);
    // Pets attack only the target that they are locked on. Then they return to guarding.
    if (charRef.kind == GameCharRef::PET && request.aiMode == GAME_FOLLOW_FIGHT) return;
    HeroSettings & settings = GetHeroRoster(player).settings[charRef.heroId];
    (charRef.kind == GameCharRef::PET ? settings.petMode : settings.mode) = follower->mode = request.aiMode;
    player.Send(HeroModeMsg{.agent = request.agent, .aiMode = request.aiMode});
}
static void OnLockTarget(GamePlayer & player, const HeroLockTarget & request) {
    GameFollower * const follower = FindCompanion(player, request.agent);
    if (!follower) return;
    RecordCommandTime(player);
    follower->lockedTargetId = request.target;
    player.Send(HeroTargetMsg{.agent = request.agent, .target = request.target});
}
static void OnDropBundle(GamePlayer & player, const HeroDropBundle & request) {
    if (FindCompanion(player, request.agent))
        player.instance->Broadcast(CharBundleMsg{.agent = request.agent});
}

// Returns nothing for an infinite point, which removes the flag.
static std::optional<Coord2f> ToFlagPosition(const Coord2f & point) {
    return std::isfinite(point.x) && std::isfinite(point.y) ? std::optional(point) : std::nullopt;
}
static void OnHeroFlag(GamePlayer & player, const MapHeroFlag & request) {
    GameFollower * const follower = FindCompanion(player, request.agent);
    if (!follower) return;
    RecordCommandTime(player);
    follower->flagPosition = ToFlagPosition(request.point);
    player.Send(MapFlagMsg{.agent = request.agent, .point = request.point, .plane = request.plane});
}
void GameSetPartyFlag(GamePlayer & player, const Coord2f & point, u32 plane) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    const bool isLeader = party->players[0] == &player;
    if (isLeader) party->flag = {point, plane};
    const auto setFlag = [&](u32 agentId) {
        if (GameFollower * const follower = GameFindFollower(*player.instance, agentId))
            follower->partyFlagPosition = ToFlagPosition(point);
    };
    for (const PartyHero & hero : party->heroes)
        if (isLeader || hero.owner == player.id) setFlag(hero.agent);
    for (const GameParty::Henchman & henchman : party->henchmen)
        if (isLeader) setFlag(henchman.agentId);
    const MapFlagMsg msg = {.point = point, .plane = plane};
    isLeader ? GameSendToParty(*party, msg) : player.Send(msg);
}
static void OnPartyFlag(GamePlayer & player, const MapPartyFlag & request) {
    RecordCommandTime(player);
    GameSetPartyFlag(player, request.point, request.plane);
}

// --- skills

void GameSetHeroSecondary(GamePlayer & player, u32 heroId, u32 profession) {
    GetHeroRoster(player).settings[heroId].secondary = profession;
    SendHeroPoolEntry(player, heroId);
}
static void OnToggleSkill(GamePlayer & player, const HeroToggleSkill & request) {
    auto * const heroEntry = FindHeroEntry(player, request.agent);
    if (!heroEntry || request.slot >= SKILL_SLOTS) return;
    GameSkillBar & bar = *heroEntry->second.skillBar;
    bar.disabledSlots ^= 1u << request.slot;
    player.Send(SkillDisabledMsg{
        .agent = request.agent, .slot = request.slot, .isDisabled = bar.disabledSlots >> request.slot & 1});
}
static void OnUseSkill(GamePlayer & player, const HeroUseSkill & request) {
    auto * const heroEntry = FindHeroEntry(player, request.agent);
    GameAgent * const agent = heroEntry ? GameFindAgent(*player.instance, request.agent) : nullptr;
    if (!agent || player.simulatedError) return;
    RecordCommandTime(player);
    const GameRefusal reason =
        GameUseSkillOnCommand(*player.instance, *agent,
                              agent->skillBar->FindSlot(request.skill, request.copyIndex), request.target);
    GameSendRefusal(player, reason, EncodeHeroName(heroEntry->first, heroEntry->second));
}
static void OnCancelSkill(GamePlayer & player, const HeroCancelSkill & request) {
    GameAgent * const agent =
        FindHeroEntry(player, request.agent) ? GameFindAgent(*player.instance, request.agent) : nullptr;
    if (!agent) return;
    if (agent->order.kind == GameOrder::SKILL) agent->order = {};
    GameStopCast(*player.instance, *agent);
}

// --- appearance and mercenaries

static void OnSetAppearance(GamePlayer & player, const CharSetAppearance & request) {
    constexpr u32 FEATURE_MAKEOVER = 101, FEATURE_FULL_MAKEOVER = 102;  // account features
    const u32 oldAppearance = player.character->appearance;
    const auto isSame = [&](CharAppearance slot) {
        return CharCliAppearanceGetSlot(slot, oldAppearance) ==
               CharCliAppearanceGetSlot(slot, request.appearance);
    };
    if (player.simulatedError || !isSame(CHAR_APPEARANCE_PROFESSION)) return;
    const bool isPaid = (isSame(CHAR_APPEARANCE_SEX) && GameTryUseFeature(player, FEATURE_MAKEOVER)) ||
                        GameTryUseFeature(player, FEATURE_FULL_MAKEOVER);
    if (!isPaid) return;
    player.character->appearance = request.appearance;
    player.instance->Broadcast(GameMakePlayerMsg(player));
}
static bool HasMercenarySlot(const GamePlayer & player, u32 slot) {
    constexpr u32 MERCENARY_FEATURES[] = {119, 120, 121};
    if (!player.account) return true;
    u32 slotCount = 0;
    for (const u32 feature : MERCENARY_FEATURES) slotCount += GameGetFeatureCount(*player.account, feature);
    return slot < slotCount;
}
// Registers the character as a mercenary, or removes one. A replaced mercenary leaves the party, and returns its
// items.
static void OnSetMercenary(GamePlayer & player, const HeroSetMercenary & request) {
    // Voice 0 dismisses the mercenary.
    const u32 slot = request.hero - ConstCharMercenaryHero(0);
    if (slot >= MERCENARIES || player.simulatedError) return;
    if (request.voice && !HasMercenarySlot(player, slot))
        return GameShowPartyError(player, u"Your account has no mercenary slot for this character.");
    HeroRoster & roster = GetHeroRoster(player);
    DeactivateHero(player, request.hero);
    if (roster.heroes.contains(request.hero)) {
        SaveHero(player, request.hero, roster.heroes.at(request.hero));
        std::erase_if(GameGetInventory(player).items,
                      [&](const GameItem & item) { return item.heroId == request.hero; });
        roster.heroes.erase(request.hero);
        roster.settings.erase(request.hero);
        DeleteMercenary(player, request.hero);
    }
    GameSetMercenary(player, slot, request.voice != 0);
    if (request.voice)
        AddMercenary(player, slot, GameGetMercenaries(player).at(slot));
    else
        player.Send(HeroPoolRemovedMsg{.hero = request.hero});
    SaveActiveHeroes(player);
    GameGivePendingItems(player);
}
static void OnSave(GamePlayer & player) {
    for (const auto & [heroId, hero] : GetHeroRoster(player).heroes) SaveHero(player, heroId, hero);
    for (const auto & [heroId, settings] : GetHeroRoster(player).settings)
        SaveHeroSettings(player, heroId, settings);
}

const GameNpcService NPC_CHANGES_LOOKS = {
    DIALOG_CRAFT, "I'd like a makeover.",
    [](GamePlayer & player, GameAgent &) { player.Send(HeroStylistOpenedMsg{}); }};
const GameNpcService NPC_REGISTERS_MERCENARIES = {
    DIALOG_HERO, "I'd like to register a mercenary.",
    [](GamePlayer & player, GameAgent &) { player.Send(HeroRegisterOpenedMsg{}); }};

static void RunMinionsCommand(GamePlayer & player, const std::string & count) {
    constexpr int MAX_COUNT = 10, DEFAULT_COUNT = 3;
    if (!player.agentId || GameRefuseIfCrowded(player)) return;
    for (int i = count.empty() ? DEFAULT_COUNT : std::clamp(std::atoi(count.c_str()), 1, MAX_COUNT); i--;) {
        GameAgent minion = GameMakeMonster(CLASS_SKELETON, {});
        minion.ownerData = MINION_CLASS;
        GamePartyAddTeamAgent(player, GameAddFollower(player, minion).id);
    }
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnAddHero>(),     GameHandles<OnKickHero>(),      GameHandles<OnSetMode>(),
    GameHandles<OnLockTarget>(),  GameHandles<OnDropBundle>(),    GameHandles<OnHeroFlag>(),
    GameHandles<OnPartyFlag>(),   GameHandles<OnToggleSkill>(),   GameHandles<OnUseSkill>(),
    GameHandles<OnCancelSkill>(), GameHandles<OnSetAppearance>(), GameHandles<OnSetMercenary>(),
};
static const GameCommand COMMANDS[] = {
    {"minions", "COUNT: summons minions that fight for you", RunMinionsCommand}};
const PeerTopic PEER_CHCLIHERO = {.handlers = HANDLERS,
                                  .commands = COMMANDS,
                                  .onMapLoaded = OnMapLoaded,
                                  .onWorldSent = OnWorldSent,
                                  .onAgentSent = OnAgentSent,
                                  .onSave = OnSave};
