#include "qv/ui/game/worldmap/locationimages.h"
#include "qv/char/chcliprogress.h"
#include "qv/ui/game/controls/gmmission.h"
#include "qv/ui/game/map/gmmap.h"
#include <algorithm>

namespace {

// Who is marked alike wherever he lies, and where only the sign differs from world to world.
struct Sign {
    u32 type;
    u32 list;
};
constexpr Sign SIGNS[] = {
    {MISSION_TYPE_ARENA, LOCATION_ARENA},
    {MISSION_TYPE_MATCH_OF_PARTIES, LOCATION_ARENA},
    {MISSION_TYPE_BATTLE_OUTPOST, LOCATION_ARENA},
    {MISSION_TYPE_GUILD_HALL, LOCATION_GUILD_HALL},
    {MISSION_TYPE_OUTPOST, LOCATION_OUTPOST},
    {11, LOCATION_DEPTHS},
    {MISSION_TYPE_TOWN, LOCATION_TOWN},
    {MISSION_TYPE_CAPITAL, LOCATION_CAPITAL},
};
constexpr Sign SIGNS_CONTESTED[] = {
    {MISSION_TYPE_ARENA, LOCATION_FACTION_ARENA},
    {MISSION_TYPE_MATCH_OF_PARTIES, LOCATION_FACTION_ARENA},
    {MISSION_TYPE_BATTLE_OUTPOST, LOCATION_FACTION_ARENA},
    {MISSION_TYPE_SKIRMISH, LOCATION_FACTION_FORT},
    {MISSION_TYPE_COMPETITION, LOCATION_FACTION_FORT},
    {MISSION_TYPE_OUTPOST, LOCATION_FACTION_OUTPOST},
    {MISSION_TYPE_TOWN, LOCATION_FACTION_TOWN},
};
constexpr Sign SIGNS_EAST[] = {
    {MISSION_TYPE_ARENA, LOCATION_EAST_ARENA},
    {MISSION_TYPE_COMPETITION, LOCATION_EAST_FORT},
    {MISSION_TYPE_OUTPOST, LOCATION_EAST_OUTPOST},
    {MISSION_TYPE_TOWN, LOCATION_EAST_TOWN},
};
constexpr Sign SIGNS_NORTH[] = {
    {MISSION_TYPE_BATTLEFIELD, LOCATION_NORTH_BATTLE},
    {MISSION_TYPE_COMPETITION, LOCATION_NORTH_FORT},
    {MISSION_TYPE_OUTPOST, LOCATION_NORTH_OUTPOST},
    {MISSION_TYPE_TOWN, LOCATION_NORTH_TOWN},
};

enum World : u32 {
    WORLD_FIRST = 0,
    WORLD_CONTESTED = 2,
    WORLD_EAST = 4,
    WORLD_NORTH = 5,
    WORLDS_WITH_SIGNS
};

class Chooser {
public:
    Chooser(u32 map, const LocationImageParams & look)
        : m_map(map), m_look(look), m_row(ConstMissionGet(map)), m_type(GmMapGetMissionKind(map)) {}
    std::vector<LocationImage> Choose();

private:
    void Add(u32 list, u32 image, bool isPulsing = false) {
        m_images.push_back({LocationImage::SIGN, static_cast<u8>(list), static_cast<u8>(image), isPulsing});
    }
    void AddHot(u32 list) { Add(list, m_look.isHovered); }  // shows whether the pointer is over it
    void AddPulse(u32 list) { Add(list, 0, true); }
    void AddOther(LocationImage::Kind kind) { m_images.push_back({kind, 0, m_look.isHovered, false}); }
    template <usize N>
    bool AddByType(const Sign (&signs)[N]) {
        const Sign * found = std::ranges::find(signs, m_type, &Sign::type);
        if (found == std::end(signs)) return false;
        AddHot(found->list);
        return true;
    }

    bool IsMission() const {
        return m_type == MISSION_TYPE_MISSION ||
               (m_row.world == WORLD_CONTESTED && m_type == MISSION_TYPE_CHALLENGE);
    }
    bool HasAim(MissionGoal aim) const { return CharCliMissionGoalWasDone(m_map, aim, m_look.isHard); }
    bool IsUnfinished() const {
        if (m_row.world == WORLD_FIRST) return IsMission() && !HasAim(MISSION_GOAL_PRIMARY);
        const bool hasMedals =
            m_row.world == WORLD_CONTESTED || m_row.world == WORLD_EAST || m_row.world == WORLD_NORTH;
        return hasMedals && IsMission() && !CharCliMissionGetProgress(m_map, m_look.isHard);
    }

    void AddSuccessor();
    void AddFar();
    void AddCommon();
    void AddCommonMission();
    void AddMedals(u32 mission, u32 glow, u32 medal, bool isContested);
    void AddFaction();
    void AddLandmark(u32 list, u32 hard) { Add(m_look.isHard ? hard : list, HasAim(MISSION_GOAL_PRIMARY)); }

    u32 m_map;
    LocationImageParams m_look;
    const ConstMission & m_row;
    u32 m_type;
    std::vector<LocationImage> m_images;
};

}  // namespace

// Gates and passes lead to the place that they stand for.
void Chooser::AddSuccessor() {
    constexpr u32 GATES[] = {374, 383}, PASSES[] = {756, 757, 758};
    if (std::ranges::count(GATES, m_map)) {
        Add(m_look.isFar ? LOCATION_GATE_FAR : LOCATION_GATE, 0);
        AddHot(m_look.isFar ? LOCATION_GATE_OPEN_FAR : LOCATION_GATE_OPEN);
    } else if (std::ranges::count(PASSES, m_map)) {
        AddHot(m_look.isFar ? LOCATION_PASS_FAR : LOCATION_PASS);
    } else {
        AddOther(LocationImage::UNKNOWN);
    }
}

// From afar places have one of a few seals, so that neighbours differ.
void Chooser::AddFar() {
    struct Seals {
        u32 type, first, end;
    };
    constexpr Seals SEALS[] = {{MISSION_TYPE_ARENA, 10, 15},
                               {MISSION_TYPE_MATCH_OF_PARTIES, 10, 15},
                               {MISSION_TYPE_BATTLE_OUTPOST, 10, 15},
                               {MISSION_TYPE_GUILD_HALL, 15, 16},
                               {MISSION_TYPE_MISSION, 0, 5},
                               {MISSION_TYPE_CHALLENGE, 0, 5},
                               {MISSION_TYPE_SKIRMISH, 0, 5},
                               {MISSION_TYPE_COMPETITION, 0, 5},
                               {MISSION_TYPE_TOWN, 5, 10},
                               {MISSION_TYPE_CAPITAL, 5, 10}};
    const Seals * seals = std::ranges::find(SEALS, m_type, &Seals::type);
    if (seals == std::end(SEALS)) return;
    const u32 seal = seals->first + m_map % (seals->end - seals->first);
    Add(LOCATION_SEALS, seal);
    if (IsUnfinished()) Add(LOCATION_SEALS_GLOW, seal, true);
}

void Chooser::AddCommonMission() {
    const bool isHard = m_look.isHard, first = HasAim(MISSION_GOAL_PRIMARY),
               second = HasAim(MISSION_GOAL_SECONDARY);
    if (second) Add(isHard ? LOCATION_HARD_SECONDARY : LOCATION_MISSION_SECONDARY, 0);
    if (first) Add(isHard ? LOCATION_HARD_PRIMARY : LOCATION_MISSION_PRIMARY, 0);
    AddHot(!isHard ? LOCATION_MISSION : first && second ? LOCATION_HARD_DONE : LOCATION_HARD_MISSION);
    if (IsUnfinished()) AddPulse(isHard ? LOCATION_HARD_GLOW : LOCATION_MISSION_GLOW);
}

void Chooser::AddCommon() {
    if (m_row.flags & MISSION_USES_PORTS) AddHot(m_look.isFar ? LOCATION_PORT_FAR : LOCATION_PORT);
    if (m_look.isFar) return AddFar();
    switch (m_type) {
    case MISSION_TYPE_EXPLORABLE:
        if (m_look.isHard) Add(LOCATION_WILDS, !CharCliMapIsCleared(m_map));
        return;
    case MISSION_TYPE_MISSION: return AddCommonMission();
    case MISSION_TYPE_LANDMARK: return AddLandmark(LOCATION_LANDMARK, LOCATION_HARD_LANDMARK);
    case MISSION_TYPE_LANDMARK_2: return AddLandmark(LOCATION_LANDMARK_2, LOCATION_HARD_LANDMARK_2);
    default:
        if (!AddByType(SIGNS)) AddOther(LocationImage::UNKNOWN);
    }
}

void Chooser::AddFaction() {
    if (m_row.world != WORLD_CONTESTED || GmMapGetMissionFaction(m_map) == GM_MAP_FACTION_NONE) return;
    AddOther(LocationImage::FACTION_GROUND);
    AddOther(LocationImage::EMBLEM);
}

// medal: the first of three lists.
void Chooser::AddMedals(u32 mission, u32 glow, u32 medal, bool isContested) {
    const bool isHard = m_look.isHard;
    const u32 medals = CharCliMissionGetProgress(m_map, isHard),
              first = isHard ? LOCATION_HARD_PRIMARY : medal;
    if (!isHard) AddHot(mission);
    if (isContested) AddFaction();
    for (u32 i = 0; i < medals; ++i) Add(first + i, 0);
    if (IsUnfinished()) AddPulse(isHard ? u32{LOCATION_HARD_GLOW} : glow);
    if (isHard) AddHot(medals < 3 ? LOCATION_HARD_MISSION : LOCATION_HARD_DONE);
}

std::vector<LocationImage> Chooser::Choose() {
    const bool isPlain = m_look.isFar || m_row.flags & MISSION_USES_PORTS ||
                         m_type == MISSION_TYPE_EXPLORABLE || m_type == MISSION_TYPE_LANDMARK_2;
    if (m_row.flags & MISSION_HAS_SUCCESSOR) {
        AddSuccessor();
    } else if (m_row.world >= WORLDS_WITH_SIGNS) {
        AddOther(LocationImage::UNKNOWN);
    } else if (isPlain) {
        AddCommon();
    } else if (m_row.world == WORLD_CONTESTED) {
        if (IsMission())
            AddMedals(LOCATION_FACTION_MISSION, LOCATION_FACTION_GLOW, LOCATION_FACTION_MEDAL, true);
        else if (!AddByType(SIGNS_CONTESTED))
            AddOther(LocationImage::UNKNOWN);
        else if (m_images[0].list != LOCATION_FACTION_ARENA)
            AddFaction();
    } else if (m_row.world == WORLD_EAST) {
        if (IsMission())
            AddMedals(LOCATION_EAST_MISSION, LOCATION_LATE_GLOW, LOCATION_EAST_MEDAL, false);
        else if (!AddByType(SIGNS_EAST))
            AddOther(LocationImage::UNKNOWN);
    } else if (m_row.world == WORLD_NORTH) {
        if (IsMission())
            AddMedals(LOCATION_NORTH_MISSION, LOCATION_LATE_GLOW, LOCATION_NORTH_MEDAL, false);
        else if (!AddByType(SIGNS_NORTH))
            AddOther(LocationImage::UNKNOWN);
    } else {
        AddCommon();
    }
    return std::move(m_images);
}

std::vector<LocationImage> LocationGetImages(u32 map, const LocationImageParams & look) {
    return VERIFY(map < MISSIONS) ? Chooser(map, look).Choose() : std::vector<LocationImage>();
}
