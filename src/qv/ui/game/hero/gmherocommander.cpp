// Which window commands which hero.
#include "qv/char/chclihero.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/hero/gmcommander.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <vector>

static std::vector<u32> PartyHeroes() {  // the player's own, in their order
    std::vector<u32> heroes;
    for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(0, i); ++i)
        if (hero->owner == MissionCliGetPlayerId()) heroes.push_back(hero->hero);
    return heroes;
}

static GmCommander * Find(u32 hero) {
    GmContext * const context = GmContextGet();
    for (u32 i = 0; context && i < context->commanders.Count(); ++i)
        if (context->commanders[i].hero == hero) return &context->commanders[i];
    return nullptr;
}
const GmCommander * GmHeroCommanderFind(u32 hero) { return Find(hero); }
const GmCommander * GmHeroCommanderGetBySlot(u32 slot) {
    const GmContext * const context = GmContextGet();
    return context && slot < GM_HEROES && context->heroCommanderSlot[slot]
               ? Find(context->heroCommanderSlot[slot])
               : nullptr;
}

// An eighth hero gets no window.
static GmCommander * Get(u32 hero) {
    GmContext * const context = GmContextGet();
    if (GmCommander * const known = Find(hero); known || !context) return known;
    const auto free = std::ranges::find(context->heroCommanderSlot, 0u);
    if (free == std::end(context->heroCommanderSlot)) return nullptr;
    *free = hero;
    const u32 slot = static_cast<u32>(free - std::begin(context->heroCommanderSlot));
    context->commanders.Add({-1, slot, hero});
    return Find(hero);
}
static void Renumber() {
    const std::vector<u32> heroes = PartyHeroes();
    for (u32 i = 0; i < heroes.size(); ++i) {
        GmCommander * const commander = Find(heroes[i]);
        if (!commander ||
            std::exchange(commander->rosterPosition, static_cast<i32>(i)) == static_cast<i32>(i))
            continue;
        const HeroData * const data = CharCliHeroDataGet(heroes[i]);
        if (data && data->agent) FrameBroadcast(CommanderRenumbered{data->agent});
    }
}

void GmHeroCommanderAddPartyHero(u32 hero) {
    if (Get(hero)) Renumber();
}
void GmHeroCommanderRemove(u32 hero) {
    GmContext * const context = GmContextGet();
    const GmCommander * const gone = Find(hero);
    if (!gone) return;
    context->heroCommanderSlot[gone->slot] = 0;
    context->commanders.Delete(static_cast<u32>(gone - context->commanders.Data()));
    Renumber();
}

void GmHeroCommanderSync() {
    const std::vector<u32> heroes = PartyHeroes();
    const GmContext * context = GmContextGet();
    for (u32 i = context ? context->commanders.Count() : 0; i--;)
        if (const u32 hero = context->commanders[i].hero; std::ranges::find(heroes, hero) == heroes.end())
            GmHeroCommanderRemove(hero);
    for (const u32 hero : heroes) {
        const GmCommander * const commander = Get(hero);
        Renumber();
        if (commander &&
            PrefGetWindowVisible(
                GmWindowGetRow(static_cast<GmWindow>(GM_WINDOW_COMMANDER1 + commander->slot)).pref))
            FrameBroadcast(HeroCommanderOpen{hero});
    }
}
