// Assigns hero command windows to heroes.
#include "qv/char/chclihero.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/hero/gmcommander.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <vector>

static std::vector<u32> ListOwnHeroes() {  // only the player's, in party order
    std::vector<u32> heroes;
    for (u32 i = 0; const PartyHero * const partyHero = PartyCliGetHero(OWN_PARTY, i); ++i)
        if (partyHero->owner == MissionCliGetPlayerId()) heroes.push_back(partyHero->heroId);
    return heroes;
}

static GmCommander * FindCommander(u32 hero) {
    GmContext * const context = GmContextGet();
    for (u32 i = 0; context && i < context->commanders.Count(); ++i)
        if (context->commanders[i].hero == hero) return &context->commanders[i];
    return nullptr;
}
const GmCommander * GmHeroCommanderFind(u32 hero) { return FindCommander(hero); }
const GmCommander * GmHeroCommanderGetBySlot(u32 slot) {
    const GmContext * const context = GmContextGet();
    return context && slot < GM_MAX_COMMANDERS && context->commanderHeroes[slot]
               ? FindCommander(context->commanderHeroes[slot])
               : nullptr;
}

// Returns null if all seven windows are in use.
static GmCommander * FindOrAssignCommander(u32 hero) {
    GmContext * const context = GmContextGet();
    if (GmCommander * const existingCommander = FindCommander(hero); existingCommander || !context)
        return existingCommander;
    const auto freeSlot = std::ranges::find(context->commanderHeroes, 0u);
    if (freeSlot == std::end(context->commanderHeroes)) return nullptr;
    *freeSlot = hero;
    const u32 slot = static_cast<u32>(freeSlot - std::begin(context->commanderHeroes));
    context->commanders.Add({.rosterPosition = -1, .slot = slot, .hero = hero});
    return FindCommander(hero);
}
static void UpdateRosterPositions() {
    const std::vector<u32> heroes = ListOwnHeroes();
    for (u32 i = 0; i < heroes.size(); ++i) {
        GmCommander * const commander = FindCommander(heroes[i]);
        if (!commander ||
            std::exchange(commander->rosterPosition, static_cast<i32>(i)) == static_cast<i32>(i))
            continue;
        const HeroData * const hero = CharCliHeroDataGet(heroes[i]);
        if (hero && hero->agent) FrameBroadcast(CommanderRenumbered{hero->agent});
    }
}

void GmHeroCommanderAddPartyHero(u32 hero) {
    if (FindOrAssignCommander(hero)) UpdateRosterPositions();
}
void GmHeroCommanderRemove(u32 hero) {
    GmContext * const context = GmContextGet();
    const GmCommander * const commander = FindCommander(hero);
    if (!commander) return;
    context->commanderHeroes[commander->slot] = 0;
    context->commanders.Delete(static_cast<u32>(commander - context->commanders.Data()));
    UpdateRosterPositions();
}

void GmHeroCommanderSync() {
    const std::vector<u32> heroes = ListOwnHeroes();
    const GmContext * context = GmContextGet();
    for (u32 i = context ? context->commanders.Count() : 0; i--;)
        if (const u32 hero = context->commanders[i].hero; std::ranges::find(heroes, hero) == heroes.end())
            GmHeroCommanderRemove(hero);
    for (const u32 hero : heroes) {
        const GmCommander * const commander = FindOrAssignCommander(hero);
        UpdateRosterPositions();
        if (commander &&
            PrefGetWindowVisible(
                GmWindowGetRow(static_cast<GmWindow>(GM_WINDOW_COMMANDER1 + commander->slot)).pref))
            FrameBroadcast(HeroCommanderOpen{hero});
    }
}
