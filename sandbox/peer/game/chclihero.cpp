// Heroes: whoever the character has met waits in his pool, and comes along with clothes and skills of his own. A pet
// for everybody who knows the woods. The stylist, and the register of mercenaries.
#include "qv/char/chclihero.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr u32 HERO_CLASS = CHAR_OF_CLASS + 100, MINION_CLASS = CHAR_OF_CLASS + 300;
constexpr u32 FIRST_INVENTORY = 100, MET = 7, LIMIT = 3, LEVEL = 8;

struct Hero {       // as his player has him
    u32 agent = 0;  // 0: he waits
    u32 look = 0;   // of a mercenary; 0: nobody yet
    std::shared_ptr<GameBar> bar;
    std::list<GameThing> worn;
};
struct Heroes {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::map<u32, Hero> all;
    std::vector<u32> active;  // in the order in which they came
    std::vector<u32> pets;
};

}  // namespace

static Heroes & Of(GamePlayer & player) { return player.states.Get<Heroes>(); }
static std::pair<const u32, Hero> * FindHero(GamePlayer & player, u32 agent) {
    for (auto & each : Of(player).all)
        if (agent && each.second.agent == agent) return &each;
    return nullptr;
}

static u32 LookOf(u32 hero) {
    constexpr u32 WOMEN = 1 << 1 | 1 << 5 | 1 << 7;  // by what is told of them
    return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, ConstHeroGet(hero).profession) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, WOMEN >> hero & 1) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, hero % 4) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, (hero + 1) % 5) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, hero % 6);
}

// --- the pool

u32 GameHeroClass(u32 hero) { return HERO_CLASS + hero; }
static void TellClass(GamePlayer & to, u32 hero, u32 look) {
    CharTellClass tell = {.classId = GameHeroClass(hero),
                          .appearance = look,
                          .flags = CHAR_CLASS_HERO,
                          .profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, look),
                          .value = LEVEL,
                          .scale = 1};
    GamePut(tell.name, TextEncode(ConstHeroGet(hero).nameText));
    to.Send(tell);
}
static void TellPool(GamePlayer & player, u32 hero) {
    const Hero & who = Of(player).all[hero];
    const u32 look = who.look;
    HeroTellPool tell = {.hero = hero,
                         .level = LEVEL,
                         .primary = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, look),
                         .appearance = look,
                         .flags = hero % 2};
    if (hero >= ConstCharMercenaryHero(0)) {
        GamePut(tell.name, player.character->name.c_str());
        for (const GameThing & thing : who.worn) {
            const u32 piece = thing.worn >= EQUIP_CHEST ? GameThingLook(thing.def) : 0;
            if (!piece || tell.items.count == HeroTellPool::PIECES) continue;
            tell.items.items[tell.items.count++] = piece;
            tell.dyes.items[tell.dyes.count++] = thing.color;
        }
    }
    player.Send(tell);
}

static void Equip(GamePlayer & player, Hero & hero) {  // as one of his profession begins
    hero.worn = GameFirstGear(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.look));
    for (GameThing & thing : hero.worn) thing.id = GameNewThingId(player);
}

static std::string & BlockOf(GamePlayer & player, u32 number) {
    return player.character->blocks["hero things " + std::to_string(number)];
}
static std::string & BarBlockOf(GamePlayer & player, u32 number) {
    return player.character->blocks["hero skills " + std::to_string(number)];
}
static void SaveWorn(GamePlayer & player, u32 number, const Hero & hero) {
    std::string & block = BlockOf(player, number) = "";
    for (const GameThing & thing : hero.worn) {
        GameStoredThing stored = GameStore(thing);
        stored.place = static_cast<u16>(thing.worn);
        block.append(reinterpret_cast<const char *>(&stored), sizeof(stored));
    }
}
static void LoadWorn(GamePlayer & player, u32 number, Hero & hero) {
    struct Former {  // as older servers wrote it, under another name
        u32 def, color, slot;
    };
    const std::string & block = BlockOf(player, number);
    const std::string & former = player.character->blocks["hero" + std::to_string(number)];
    hero.worn.clear();
    for (usize at = 0; at + sizeof(GameStoredThing) <= block.size(); at += sizeof(GameStoredThing)) {
        GameThing & thing =
            hero.worn.emplace_back(GameRestore(player, MemLoad<GameStoredThing>(block.data() + at)));
        thing.worn = std::exchange(thing.place, 0);
    }
    for (usize at = 0; block.empty() && at + sizeof(Former) <= former.size(); at += sizeof(Former)) {
        const Former piece = MemLoad<Former>(former.data() + at);
        hero.worn.push_back(
            {.id = GameNewThingId(player), .def = piece.def, .color = piece.color, .worn = piece.slot});
    }
    if (hero.worn.empty()) Equip(player, hero);
}
static void Meet(GamePlayer & player, u32 number, u32 look) {
    Hero & hero = Of(player).all[number];
    hero.look = look;
    hero.bar = GameBarOf(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, look));
    hero.bar->Load(BarBlockOf(player, number));
    LoadWorn(player, number, hero);
}

static void OnView(GamePlayer & player) {
    Of(player) = {};
    for (u32 hero = 1; hero <= MET; ++hero) {
        Meet(player, hero, LookOf(hero));
        TellClass(player, hero, LookOf(hero));
        TellPool(player, hero);
    }
    for (const char letter : player.character->blocks["mercenaries"]) {
        const u32 hero = static_cast<u32>(letter - 'a') + ConstCharMercenaryHero(0);
        Meet(player, hero, player.character->appearance);
        TellClass(player, hero, player.character->appearance);
        TellPool(player, hero);
    }
    CharTellClass minion = {.classId = MINION_CLASS,
                            .flags = CHAR_CLASS_MINION,
                            .value = 3,
                            .modelFile = GameModelOf(CLASS_SKELETON),
                            .scale = 0.8f};
    GamePut(minion.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Bone Lantern"}}));
    player.Send(minion);
    player.Send(HeroTellLimit{.limit = LIMIT});
}

// --- along with him

static void TellBar(GamePlayer & player, const Hero & hero, bool isAnswer) {
    SkillTellBar tell = {.agent = hero.agent,
                         .isAnswer = isAnswer,
                         .disabled = hero.bar->disabled,
                         .skills = {SKILL_SLOTS, {}},
                         .copies = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        tell.skills.items[i] = hero.bar->slots[i].skill;
        tell.copies.items[i] = hero.bar->slots[i].copy;
    }
    player.Send(tell);
}
static void TellWorn(GamePlayer & seer, const Hero & hero) {
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const auto at = std::ranges::find(hero.worn, slot, &GameThing::worn);
        if (at != hero.worn.end()) GameTellThing(seer, *at);
        seer.Send(
            CharTellWorn{.agent = hero.agent, .slot = slot, .item = at == hero.worn.end() ? 0 : at->id});
    }
}
static void TellInventory(GamePlayer & player, u32 number, const Hero & hero) {
    const u32 inventory = FIRST_INVENTORY + number;
    player.Send(InventoryTell{.inventory = inventory});
    for (const GameThing & thing : hero.worn) {
        GameTellThing(player, thing);
        player.Send(
            ItemTellWorn{.inventory = inventory, .item = thing.id, .slot = thing.worn, .isActive = 1});
    }
}

static void AddPet(GamePlayer & player, u32 owner, const char16_t * name) {
    GameAgent pet = GameBeast(CLASS_WOLF, {}, LEVEL - 1);
    pet.name = name;
    const u32 agent = GameAddFollower(player, pet, owner).id;
    Of(player).pets.push_back(agent);
    PetTell tell = {
        .agent = agent, .owner = owner, .mode = GAME_FOLLOW_GUARD, .modelFile = GameModelOf(CLASS_WOLF)};
    GamePut(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}));
    player.Send(tell);
    GamePartyAddTeamAgent(player, agent);
}
static void RemovePetsOf(GamePlayer & player, u32 owner) {
    std::erase_if(Of(player).pets, [&](u32 pet) {
        const GameFollower * const follower = GameFindFollower(*player.instance, pet);
        if (follower && follower->leader != owner) return false;
        GamePartyRemoveTeamAgent(player, pet);
        player.Send(PetTellGone{.agent = pet});
        GameRemoveFollower(*player.instance, pet);
        return true;
    });
}

static void Remember(GamePlayer & player) {
    std::string & block = player.character->blocks["heroes"] = "";
    for (const u32 number : Of(player).active) block += static_cast<char>('A' + number);
}
static void Activate(GamePlayer & player, u32 number) {
    Hero & hero = Of(player).all[number];
    GameAgent agent = GamePerson(CLASS_GUARD, u"", {});
    agent.ownerData = HERO_CLASS + number;
    agent.level = LEVEL;
    agent.bar = hero.bar;
    agent.master = &player;
    GameAgent & added = GameAddFollower(player, agent);
    hero.agent = added.id;
    Of(player).active.push_back(number);
    GameArm(*player.instance, added, hero.worn);
    for (GamePlayer * seer : player.instance->players)
        if (seer->isInside) TellWorn(*seer, hero);
    TellInventory(player, number, hero);
    TellBar(player, hero, false);
    player.Send(HeroTellActive{.hero = number,
                               .agent = hero.agent,
                               .inventory = FIRST_INVENTORY + number,
                               .mode = GAME_FOLLOW_GUARD});
    GamePartyAddHero(player, number, hero.agent, LEVEL);
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, hero.look);
    if (profession == PROFESSION_THORNWALKER) AddPet(player, hero.agent, u"Sorrel");
}
static void Deactivate(GamePlayer & player, u32 number) {
    Hero & hero = Of(player).all[number];
    if (!hero.agent) return;
    const u32 agent = std::exchange(hero.agent, 0);
    std::erase(Of(player).active, number);
    RemovePetsOf(player, agent);
    GamePartyRemoveHero(player, agent);
    player.Send(HeroTellInactive{.hero = number});
    GameRemoveFollower(*player.instance, agent);
}

static void OnWindows(GamePlayer & player) {
    if (player.isScripted || player.isObserver) return;
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    if (profession == PROFESSION_THORNWALKER) AddPet(player, player.agent, u"Burr");
    const std::string block = player.character->blocks["heroes"];
    for (const char letter : block) {
        const u32 number = static_cast<u32>(letter - 'A');
        if (Of(player).all.contains(number)) Activate(player, number);
    }
}

// Whoever comes later sees him dressed.
static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (agent.ownerData < HERO_CLASS || agent.ownerData >= HERO_CLASS + HEROES) return;
    for (GamePlayer * player : seer.instance->players)
        if (const auto * hero = FindHero(*player, agent.id)) TellWorn(seer, hero->second);
}

// --- what the player asks for

static void OnAdd(GamePlayer & player, const HeroAdd & ask) {
    const GameParty * const party = GamePartyOf(player);
    auto & all = Of(player).all;
    const auto isActive = [](const auto & each) { return each.second.agent != 0; };
    if (!party || player.refusal || !all.contains(ask.hero) || all[ask.hero].agent) return;
    if (!GameIsOutpost(player.instance->place.map) || std::ranges::count_if(all, isActive) >= LIMIT ||
        GamePartyIsFull(*party, *player.instance))
        return GameRefuse(player, u"There is no room for another hero.");
    Activate(player, ask.hero);
    Remember(player);
}
static void OnKick(GamePlayer & player, const HeroKick & ask) {
    if (!GameIsOutpost(player.instance->place.map)) return;
    for (const auto & [number, hero] : Of(player).all)
        if (ask.hero == HEROES || ask.hero == number) Deactivate(player, number);
    Remember(player);
}

static GameFollower * His(GamePlayer & player, u32 agent) {  // a hero, or a pet
    const bool isHis = FindHero(player, agent) || std::ranges::count(Of(player).pets, agent);
    return isHis ? GameFindFollower(*player.instance, agent) : nullptr;
}
static void OnMode(GamePlayer & player, const HeroSetMode & ask) {
    GameFollower * const follower = His(player, ask.agent);
    if (!follower || ask.mode >= CHAR_AI_MODES) return;
    follower->mode = ask.mode;
    player.Send(HeroTellMode{.agent = ask.agent, .mode = ask.mode});
}
static void OnLock(GamePlayer & player, const HeroLockTarget & ask) {
    GameFollower * const follower = His(player, ask.agent);
    if (!follower) return;
    follower->target = ask.target;
    player.Send(HeroTellTarget{.agent = ask.agent, .target = ask.target});
}
static void OnDropBundle(GamePlayer & player, const HeroDropBundle & ask) {
    if (His(player, ask.agent)) player.instance->SendInside(CharTellBundle{.agent = ask.agent});
}

static void SetPost(GameFollower & follower, const Coord2f & point) {
    follower.hasPost = std::isfinite(point.x) && std::isfinite(point.y);
    follower.post = point;
}
static void OnHeroFlag(GamePlayer & player, const MapHeroFlag & ask) {
    if (GameFollower * const follower = His(player, ask.agent)) SetPost(*follower, ask.point);
}
static void OnPartyFlag(GamePlayer & player, const MapPartyFlag & ask) {
    const GameParty * const party = GamePartyOf(player);
    if (!party || party->players[0] != &player) return;
    for (const PartyHero & hero : party->heroes)
        if (GameFollower * const follower = GameFindFollower(*player.instance, hero.agent))
            SetPost(*follower, ask.point);
    for (const GameParty::Henchman & henchman : party->henchmen)
        if (GameFollower * const follower = GameFindFollower(*player.instance, henchman.agent))
            SetPost(*follower, ask.point);
}

// --- his skills

static void OnToggle(GamePlayer & player, const HeroToggleSkill & ask) {
    auto * const hero = FindHero(player, ask.agent);
    if (!hero || ask.slot >= SKILL_SLOTS) return;
    GameBar & bar = *hero->second.bar;
    bar.disabled ^= 1u << ask.slot;
    player.Send(
        SkillTellDisabled{.agent = ask.agent, .slot = ask.slot, .isDisabled = bar.disabled >> ask.slot & 1});
}
static void OnUse(GamePlayer & player, const HeroUseSkill & ask) {
    auto * const hero = FindHero(player, ask.agent);
    GameAgent * const agent = hero ? GameFindAgent(*player.instance, ask.agent) : nullptr;
    if (agent && !player.refusal)
        GameUseSkill(*player.instance, *agent, agent->bar->Find(ask.skill, ask.copy), ask.target);
}
static void OnCancelSkill(GamePlayer & player, const HeroCancelSkill & ask) {
    GameAgent * const agent =
        FindHero(player, ask.agent) ? GameFindAgent(*player.instance, ask.agent) : nullptr;
    if (!agent) return;
    if (agent->order.kind == GameOrder::SKILL) agent->order = {};
    GameStopCast(*player.instance, *agent);
}

static void BarChanged(GamePlayer & player, const std::pair<const u32, Hero> & hero) {
    BarBlockOf(player, hero.first) = hero.second.bar->Store();
    TellBar(player, hero.second, true);
}
static void OnSetSlot(GamePlayer & player, const SkillSetSlot & ask) {
    auto * const hero = FindHero(player, ask.agent);
    if (!hero) return;
    if (ask.slot < SKILL_SLOTS && ask.skill < SKILLS && !player.refusal)
        hero->second.bar->Set(ask.slot, ask.skill, ask.copy);
    BarChanged(player, *hero);
}
static void OnSwapSlots(GamePlayer & player, const SkillSwapSlots & ask) {
    auto * const hero = FindHero(player, ask.agent);
    if (!hero) return;
    if (ask.slot < SKILL_SLOTS && ask.otherSlot < SKILL_SLOTS && !player.refusal)
        std::swap(hero->second.bar->slots[ask.slot], hero->second.bar->slots[ask.otherSlot]);
    BarChanged(player, *hero);
}
static void OnLoadBar(GamePlayer & player, const SkillLoadBar & ask) {
    auto * const hero = FindHero(player, ask.agent);
    if (!hero) return;
    for (u32 i = 0; i < SKILL_SLOTS; ++i)
        hero->second.bar->Set(
            i, i < ask.skills.count && ask.skills.items[i] < SKILLS ? ask.skills.items[i] : 0, 0);
    BarChanged(player, *hero);
}

// --- his clothes: from the player's bags and back

static void LooksDifferent(GamePlayer & player, const std::pair<const u32, Hero> & hero) {
    SaveWorn(player, hero.first, hero.second);
    for (GamePlayer * seer : player.instance->players)
        if (seer->isInside) TellWorn(*seer, hero.second);
    if (GameAgent * agent = GameFindAgent(*player.instance, hero.second.agent))
        GameArm(*player.instance, *agent, hero.second.worn);
}

static void OnEquip(GamePlayer & player, const CharHeroEquip & ask) {
    auto * const hero = FindHero(player, ask.agent);
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(ask.item);
    const u32 slot = thing ? ItemCliTypeGetEquipSlot(GameThingType(thing->def)) : ITEM_EQUIP_SLOTS;
    if (!hero || slot == ITEM_EQUIP_SLOTS || thing->bag >= ITEM_BAGS) return;
    auto & worn = hero->second.worn;
    GameThing put = *thing;
    const u32 bag = thing->bag, place = thing->place;
    has.things.remove_if([&](const GameThing & each) { return each.id == put.id; });
    put.bag = ITEM_BAGS, put.worn = slot;
    if (const auto old = std::ranges::find(worn, slot, &GameThing::worn); old != worn.end()) {
        GameThing back = *old;
        worn.erase(old);
        back.worn = ITEM_EQUIP_SLOTS, back.bag = bag, back.place = place;
        has.things.push_back(back);
        player.Send(ItemTellTaken{.item = put.id});
        player.Send(ItemTellPlaced{.inventory = GAME_INVENTORY, .item = back.id, .bag = bag, .place = place});
    }
    worn.push_back(put);
    player.Send(ItemTellWorn{
        .inventory = FIRST_INVENTORY + hero->first, .item = put.id, .slot = slot, .isActive = 1});
    LooksDifferent(player, *hero);
}
static void OnUnequip(GamePlayer & player, const CharHeroUnequip & ask) {
    auto * const hero = FindHero(player, ask.agent);
    GameBelongings & has = GameGetBelongings(player);
    const u32 bag = has.SlotOf(ask.bag);
    if (!hero || bag >= ITEM_BAGS) return;
    auto & worn = hero->second.worn;
    const auto old = std::ranges::find(worn, ask.slot, &GameThing::worn);
    u32 place = ask.place;
    if (place >= has.bags[bag].size || has.At(bag, place)) place = has.FreePlace(bag);
    if (old == worn.end() || place == ITEM_ANY_PLACE) return;
    GameThing back = *old;
    worn.erase(old);
    back.worn = ITEM_EQUIP_SLOTS, back.bag = bag, back.place = place;
    has.things.push_back(back);
    player.Send(ItemTellPlaced{.inventory = GAME_INVENTORY, .item = back.id, .bag = bag, .place = place});
    LooksDifferent(player, *hero);
}

// --- looks

static void OnAppearance(GamePlayer & player, const CharSetAppearance & ask) {
    const u32 former = player.character->appearance;
    if (player.refusal || CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, former) !=
                              CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, ask.appearance))
        return;
    player.character->appearance = ask.appearance;
    player.instance->SendInside(GameDescribe(player));
}
static void OnMercenary(GamePlayer & player, const HeroSetMercenary & ask) {
    const u32 slot = ask.hero - ConstCharMercenaryHero(0);
    if (slot >= MERCENARIES || player.refusal) return;
    std::string & block = player.character->blocks["mercenaries"];
    const char letter = static_cast<char>('a' + slot);
    Deactivate(player, ask.hero);
    std::erase(block, letter);
    if (ask.voice) {
        block += letter;
        Meet(player, ask.hero, player.character->appearance);
        TellClass(player, ask.hero, player.character->appearance);
        TellPool(player, ask.hero);
    } else {
        Of(player).all.erase(ask.hero);
        player.Send(HeroTellPoolGone{.hero = ask.hero});
    }
}
static void OnInstance(GameInstance & instance) {
    constexpr u32 TOWN = 5;
    if (instance.place.map != TOWN) return;
    GameAdd(instance, GamePerson(CLASS_TOWNSMAN, u"Perrin Comb", TOWN_PLACE[PLACE_STYLIST].point, u"Stylist"))
        .onTalk = [](GamePlayer & player, GameAgent &) { player.Send(HeroTellStylist{}); };
    GameAdd(instance,
            GamePerson(CLASS_GUARD, u"Registrar Lorn", TOWN_PLACE[PLACE_HERO_STEPS].point, u"Mercenaries"))
        .onTalk = [](GamePlayer & player, GameAgent &) { player.Send(HeroTellRegister{}); };
}

static void DoMinions(GamePlayer & player, const std::string & count) {
    constexpr int MOST = 10, USUAL = 3;
    if (!player.agent) return;
    for (int i = count.empty() ? USUAL : std::clamp(std::atoi(count.c_str()), 1, MOST); i--;) {
        GameAgent minion = GameBeast(CLASS_SKELETON, {});
        minion.ownerData = MINION_CLASS;
        GamePartyAddTeamAgent(player, GameAddFollower(player, minion).id);
    }
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnAdd>(),         GameHandles<OnKick>(),       GameHandles<OnMode>(),
    GameHandles<OnLock>(),        GameHandles<OnDropBundle>(), GameHandles<OnHeroFlag>(),
    GameHandles<OnPartyFlag>(),   GameHandles<OnToggle>(),     GameHandles<OnUse>(),
    GameHandles<OnCancelSkill>(), GameHandles<OnSetSlot>(),    GameHandles<OnSwapSlots>(),
    GameHandles<OnLoadBar>(),     GameHandles<OnEquip>(),      GameHandles<OnUnequip>(),
    GameHandles<OnAppearance>(),  GameHandles<OnMercenary>(),
};
static const GameCommand COMMANDS[] = {{"minions", "COUNT: bones that fight for you", DoMinions}};
const PeerTopic PEER_CHCLIHERO = {.handlers = HANDLERS,
                                  .commands = COMMANDS,
                                  .onInstance = OnInstance,
                                  .onView = OnView,
                                  .onWindows = OnWindows,
                                  .onAgent = OnAgent};
