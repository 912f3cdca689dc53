// How windows move into the game: each folder's function, in one list.
#include "base/rtl/log.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <cstring>
#include <iterator>

static constexpr void (*FOLDERS[])() = {
    ChatBindWindows,    AgentTextBindWindows,  CompassBindWindows,    HudBindWindows,
    PanelsBindWindows,  SkillBindWindows,      SkillListBindWindows,  AgentBindWindows,
    InvBindWindows,     ItemBindWindows,       HeroBindWindows,       SocialBindWindows,
    MapBindWindows,     WorldMapBindWindows,   PartyBindWindows,      PartySearchBindWindows,
    ObserveBindWindows, GuildBindWindows,      VendorBindWindows,     TemplatesBindWindows,
    PvpItemBindWindows, QuestBindWindows,      AttributesBindWindows, FeatBindWindows,
    ScoreBindWindows,   TournamentBindWindows, BookBindWindows,       DevBindWindows,
};

// By slot; null until a folder has bound it.
static FrameProc s_procs[GM_SLOTS];
static GmHooks s_hooks;

// A slot takes one procedure for good: a second binding fails the check and the first one stays.
void GmBind(GmSlot slot, FrameProc proc) {
    if (VERIFY(slot < GM_SLOTS && proc && !s_procs[slot])) s_procs[slot] = proc;
}

FrameProc GmSlotGetProc(GmSlot slot) { return VERIFY(slot < GM_SLOTS) ? s_procs[slot] : nullptr; }

GmHooks & GmHooksGet() { return s_hooks; }

static u32 CountUnboundHooks() {
    // Nothing but pointers to functions.
    using Hook = void (*)();
    // GmHooks is read as a plain array of function pointers, so a member of another kind would
    // spoil the count. The assertion catches only sizes that do not divide evenly.
    static_assert(sizeof(GmHooks) % sizeof(Hook) == 0);
    Hook hooks[sizeof(GmHooks) / sizeof(Hook)];
    std::memcpy(hooks, &s_hooks, sizeof s_hooks);
    return static_cast<u32>(std::count(std::begin(hooks), std::end(hooks), nullptr));
}

// Adds empty window slots and empty hooks together.
u32 GmCountUnboundWindows() {
    return static_cast<u32>(std::count(std::begin(s_procs), std::end(s_procs), nullptr)) +
           CountUnboundHooks();
}

void GmBindWindows() {
    static bool s_isDone = false;
    if (s_isDone) return;
    // Set before the folders run, so a nested call would return at once instead of binding slots
    // twice.
    s_isDone = true;
    for (const auto bind : FOLDERS) bind();
    std::string empty;
    // Collects the numbers of empty slots, such as " 3 17", for the log. Nothing is logged when
    // both slots and hooks are complete.
    for (u32 slot = 0; slot < GM_SLOTS; ++slot)
        if (!s_procs[slot]) empty += " " + std::to_string(slot);
    if (const u32 hooks = CountUnboundHooks(); !empty.empty() || hooks)
        LogMsg(LOG_INFO, "Windows that are not built yet:%s; calls: %u", empty.c_str(), hooks);
}
