/*
 * Turns a map number and the state of the view into a stack of images, named only by kind, list
 * and index, which the caller draws. LocationGetImages builds a chooser for a single call; its
 * constructor looks up the map's mission data and type. ChooseImages then picks a branch by flags,
 * type and world, and the helpers of that branch append to the shared m_images. The order of these
 * calls is the order of drawing, so an image added later covers the earlier ones.
 */
#include "qv/ui/game/worldmap/locationimages.h"
#include "qv/char/chcliprogress.h"
#include "qv/ui/game/controls/gmmission.h"
#include "qv/ui/game/map/gmmap.h"
#include <algorithm>

namespace {

// Types of maps whose icon does not depend on progress or control.
struct TypeIcon {
    // May occur only once in a table, since the search in AddIconOfType stops at the first match.
    u32 type;
    u32 iconList;
};
// Serves world 0, worlds 1 and 3, which have no table of their own, and maps with ports in the
// other worlds.
constexpr TypeIcon COMMON_ICONS[] = {
    {MISSION_TYPE_ARENA, LOCATION_ARENA},
    {MISSION_TYPE_MATCH_OF_PARTIES, LOCATION_ARENA},
    {MISSION_TYPE_BATTLE_OUTPOST, LOCATION_ARENA},
    {MISSION_TYPE_GUILD_HALL, LOCATION_GUILD_HALL},
    {MISSION_TYPE_OUTPOST, LOCATION_OUTPOST},
    {11, LOCATION_DEPTHS},
    {MISSION_TYPE_TOWN, LOCATION_TOWN},
    {MISSION_TYPE_CAPITAL, LOCATION_CAPITAL},
};
// Challenges have no entry because HasMissionIcon catches them first in this world.
constexpr TypeIcon CONTESTED_ICONS[] = {
    {MISSION_TYPE_ARENA, LOCATION_FACTION_ARENA},
    {MISSION_TYPE_MATCH_OF_PARTIES, LOCATION_FACTION_ARENA},
    {MISSION_TYPE_BATTLE_OUTPOST, LOCATION_FACTION_ARENA},
    {MISSION_TYPE_SKIRMISH, LOCATION_FACTION_FORT},
    {MISSION_TYPE_COMPETITION, LOCATION_FACTION_FORT},
    {MISSION_TYPE_OUTPOST, LOCATION_FACTION_OUTPOST},
    {MISSION_TYPE_TOWN, LOCATION_FACTION_TOWN},
};
// Explorable maps and the second kind of landmark need no entry here or in NORTH_ICONS, as
// ChooseImages sends them to AddCommonIcons before it looks at these worlds. Apart from missions,
// other types without an entry become the UNKNOWN square.
constexpr TypeIcon EAST_ICONS[] = {
    {MISSION_TYPE_ARENA, LOCATION_EAST_ARENA},
    {MISSION_TYPE_COMPETITION, LOCATION_EAST_FORT},
    {MISSION_TYPE_OUTPOST, LOCATION_EAST_OUTPOST},
    {MISSION_TYPE_TOWN, LOCATION_EAST_TOWN},
};
constexpr TypeIcon NORTH_ICONS[] = {
    {MISSION_TYPE_BATTLEFIELD, LOCATION_NORTH_BATTLE},
    {MISSION_TYPE_COMPETITION, LOCATION_NORTH_FORT},
    {MISSION_TYPE_OUTPOST, LOCATION_NORTH_OUTPOST},
    {MISSION_TYPE_TOWN, LOCATION_NORTH_TOWN},
};

// Must match the numbers in mission.world. WORLDS_WITH_ICONS is 6, one past the last; worlds 1 and
// 3 are below it and end in the last branch of ChooseImages, with the common icons.
enum World : u32 {
    WORLD_FIRST = 0,
    WORLD_CONTESTED = 2,
    WORLD_EAST = 4,
    WORLD_NORTH = 5,
    WORLDS_WITH_ICONS
};

class LocationImageChooser {
public:
    LocationImageChooser(u32 map, const LocationImageParams & params)
        : m_map(map), m_params(params), m_mission(ConstMissionGet(map)), m_type(GmMapGetMissionKind(map)) {}
    std::vector<LocationImage> ChooseImages();

private:
    // Both numbers are stored in a byte, which is enough for list numbers up to 57 and at most 16
    // images in a list.
    void AddIcon(u32 iconList, u32 imageIndex = 0, bool isPulsing = false) {
        m_images.push_back(
            {LocationImage::ICON, static_cast<u8>(iconList), static_cast<u8>(imageIndex), isPulsing});
    }
    // The flag becomes index 0 or 1, so the list needs two images. Lists marked isSingle, such as
    // the medals, must be added with AddIcon or AddPulsingIcon.
    void AddHoverableIcon(u32 iconList) { AddIcon(iconList, m_params.isHovered); }
    void AddPulsingIcon(u32 iconList, u32 imageIndex = 0) { AddIcon(iconList, imageIndex, true); }
    // iconList is 0 here, which is also the number of LOCATION_GUILD_HALL, so kind has to be
    // tested before iconList is used.
    void AddSpecialImage(LocationImage::Kind kind) {
        m_images.push_back(
            {.kind = kind, .iconList = 0, .imageIndex = m_params.isHovered, .isPulsing = false});
    }
    template <usize N>
    bool AddIconOfType(const TypeIcon (&icons)[N]) {
        // Nothing is appended if the type is not found, so the caller can add an UNKNOWN image in
        // its place.
        const TypeIcon * icon = std::ranges::find(icons, m_type, &TypeIcon::type);
        if (icon == std::end(icons)) return false;
        AddHoverableIcon(icon->iconList);
        return true;
    }

    // Challenges count as missions only in the contested world, where they share its mission icon,
    // medals and glow.
    bool HasMissionIcon() const {
        return m_type == MISSION_TYPE_MISSION ||
               (m_mission.world == WORLD_CONTESTED && m_type == MISSION_TYPE_CHALLENGE);
    }
    bool IsGoalDone(MissionGoal goal) const {
        return CharCliMissionGoalWasDone(m_map, goal, m_params.isHardMode);
    }
    // In the first world the primary goal decides; in the three worlds with medals, any progress
    // above 0 counts as finished. In other worlds the result is false, so nothing glows there.
    // Both tests ask about the current mode, so a mission that was finished in normal mode can
    // glow in hard mode.
    bool IsUnfinished() const {
        if (m_mission.world == WORLD_FIRST) return HasMissionIcon() && !IsGoalDone(MISSION_GOAL_PRIMARY);
        const bool hasMedals = m_mission.world == WORLD_CONTESTED || m_mission.world == WORLD_EAST ||
                               m_mission.world == WORLD_NORTH;
        return hasMedals && HasMissionIcon() && !CharCliMissionGetProgress(m_map, m_params.isHardMode);
    }

    void AddGateOrPass();
    void AddSealIcon();
    void AddCommonIcons();
    void AddCommonMissionIcons();
    enum FactionDisplay : bool {
        HIDE_FACTION,
        SHOW_FACTION
    };
    void AddMissionWithMedals(u32 missionIcon, u32 glowIcon, u32 firstMedalIcon, FactionDisplay faction);
    void AddControllingFaction();
    // Here the second image means that the primary goal is done, not that the mouse is over the
    // icon, so landmarks look the same when hovered.
    void AddLandmarkIcon(u32 normalIcon, u32 hardIcon) {
        AddIcon(m_params.isHardMode ? hardIcon : normalIcon, IsGoalDone(MISSION_GOAL_PRIMARY));
    }

    u32 m_map;
    LocationImageParams m_params;
    const ConstMission & m_mission;
    u32 m_type;
    std::vector<LocationImage> m_images;
};

}  // namespace

// Gates and mountain passes represent the map behind them.
void LocationImageChooser::AddGateOrPass() {
    constexpr u32 GATES[] = {374, 383}, PASSES[] = {756, 757, 758};
    if (std::ranges::count(GATES, m_map)) {
        // A gate has two images: a base, whose list has a single image, and above it the one that
        // reacts to the mouse.
        AddIcon(m_params.isZoomedOut ? LOCATION_GATE_ZOOMED_OUT : LOCATION_GATE);
        AddHoverableIcon(m_params.isZoomedOut ? LOCATION_GATE_OPEN_ZOOMED_OUT : LOCATION_GATE_OPEN);
    } else if (std::ranges::count(PASSES, m_map)) {
        AddHoverableIcon(m_params.isZoomedOut ? LOCATION_PASS_ZOOMED_OUT : LOCATION_PASS);
    } else {
        AddSpecialImage(LocationImage::UNKNOWN);
    }
}

// In the view of the complete world, each location has one of a few seals, so that neighbours differ.
void LocationImageChooser::AddSealIcon() {
    struct SealRange {
        u32 type, first, end;
    };
    constexpr SealRange SEAL_RANGES[] = {// map type, first seal, end of the range
                                         {MISSION_TYPE_ARENA, 10, 15},
                                         {MISSION_TYPE_MATCH_OF_PARTIES, 10, 15},
                                         {MISSION_TYPE_BATTLE_OUTPOST, 10, 15},
                                         {MISSION_TYPE_GUILD_HALL, 15, 16},
                                         {MISSION_TYPE_MISSION, 0, 5},
                                         {MISSION_TYPE_CHALLENGE, 0, 5},
                                         {MISSION_TYPE_SKIRMISH, 0, 5},
                                         {MISSION_TYPE_COMPETITION, 0, 5},
                                         {MISSION_TYPE_TOWN, 5, 10},
                                         {MISSION_TYPE_CAPITAL, 5, 10}};
    const SealRange * range = std::ranges::find(SEAL_RANGES, m_type, &SealRange::type);
    // Types without a range, such as outposts and explorable maps, get neither a seal nor the
    // UNKNOWN square.
    if (range == std::end(SEAL_RANGES)) return;
    // The map number picks the seal within the range: town 17 gets 5 + 17 % 5 = 7, town 18 gets 8.
    // A guild hall gets 15, as its range has one seal. No range may be empty, because of the
    // division, or end above 16, the number of images in the list.
    const u32 seal = range->first + m_map % (range->end - range->first);
    AddIcon(LOCATION_SEALS, seal);
    // The glow list is indexed like the seals, so both need the same number.
    if (IsUnfinished()) AddPulsingIcon(LOCATION_SEALS_GLOW, seal);
}

void LocationImageChooser::AddCommonMissionIcons() {
    const bool isHardMode = m_params.isHardMode, isPrimaryDone = IsGoalDone(MISSION_GOAL_PRIMARY),
               isSecondaryDone = IsGoalDone(MISSION_GOAL_SECONDARY);
    // The marks of the goals lie below the main icon, and the glow above it. In hard mode the main
    // icon changes to LOCATION_HARD_DONE only when both goals are done, while in the first world
    // the primary goal alone ends the glow.
    if (isSecondaryDone) AddIcon(isHardMode ? LOCATION_HARD_SECONDARY : LOCATION_MISSION_SECONDARY);
    if (isPrimaryDone) AddIcon(isHardMode ? LOCATION_HARD_PRIMARY : LOCATION_MISSION_PRIMARY);
    AddHoverableIcon(!isHardMode                        ? LOCATION_MISSION
                     : isPrimaryDone && isSecondaryDone ? LOCATION_HARD_DONE
                                                        : LOCATION_HARD_MISSION);
    if (IsUnfinished()) AddPulsingIcon(isHardMode ? LOCATION_HARD_GLOW : LOCATION_MISSION_GLOW);
}

void LocationImageChooser::AddCommonIcons() {
    // The port does not replace the icon of the type but lies below it, so a port that is also a
    // town gets two images.
    if (m_mission.flags & MISSION_USES_PORTS)
        AddHoverableIcon(m_params.isZoomedOut ? LOCATION_PORT_ZOOMED_OUT : LOCATION_PORT);
    if (m_params.isZoomedOut) return AddSealIcon();
    switch (m_type) {
    case MISSION_TYPE_EXPLORABLE:
        // In normal mode an explorable map without a port adds nothing, so the list of images can
        // be empty.
        if (m_params.isHardMode)
            AddIcon(LOCATION_EXPLORABLE, !CharCliMapIsCleared(m_map));  // image 0: cleared
        return;
    case MISSION_TYPE_MISSION: return AddCommonMissionIcons();
    case MISSION_TYPE_LANDMARK: return AddLandmarkIcon(LOCATION_LANDMARK, LOCATION_HARD_LANDMARK);
    case MISSION_TYPE_LANDMARK_2: return AddLandmarkIcon(LOCATION_LANDMARK_2, LOCATION_HARD_LANDMARK_2);
    default:
        if (!AddIconOfType(COMMON_ICONS)) AddSpecialImage(LocationImage::UNKNOWN);
    }
}

void LocationImageChooser::AddControllingFaction() {
    if (m_mission.world != WORLD_CONTESTED || GmMapGetMissionFaction(m_map) == GM_MAP_FACTION_NONE) return;
    AddSpecialImage(LocationImage::FACTION_BACKGROUND);
    AddSpecialImage(LocationImage::EMBLEM);
}

// firstMedalIcon: the first of three lists, one per medal.
void LocationImageChooser::AddMissionWithMedals(u32 missionIcon, u32 glowIcon, u32 firstMedalIcon,
                                                FactionDisplay faction) {
    const bool isHardMode = m_params.isHardMode;
    // Progress is used as the number of medals and must not exceed 3, since list 18 + 3 = 21 is an
    // arena. With 2 medals, the contested world shows lists 18 and 19 in normal mode, and 52 and
    // 53 in hard mode.
    const u32 medalCount = CharCliMissionGetProgress(m_map, isHardMode),
              shownMedalIcon = isHardMode ? LOCATION_HARD_PRIMARY : firstMedalIcon;
    // The mission icon is added in two places because it lies at the bottom in normal mode, but
    // above the faction, medals and glow in hard mode.
    if (!isHardMode) AddHoverableIcon(missionIcon);
    if (faction == SHOW_FACTION) AddControllingFaction();
    for (u32 i = 0; i < medalCount; ++i) AddIcon(shownMedalIcon + i);
    if (IsUnfinished()) AddPulsingIcon(isHardMode ? u32{LOCATION_HARD_GLOW} : glowIcon);
    constexpr u32 MAX_MEDALS = 3;
    if (isHardMode) AddHoverableIcon(medalCount < MAX_MEDALS ? LOCATION_HARD_MISSION : LOCATION_HARD_DONE);
}

std::vector<LocationImage> LocationImageChooser::ChooseImages() {
    // These maps look the same in each world that has icons. The test for a successor comes
    // earlier, so gates and passes keep their own icons in the view of the complete world.
    const bool isWorldIndependent = m_params.isZoomedOut || m_mission.flags & MISSION_USES_PORTS ||
                                    m_type == MISSION_TYPE_EXPLORABLE || m_type == MISSION_TYPE_LANDMARK_2;
    if (m_mission.flags & MISSION_HAS_SUCCESSOR) {
        AddGateOrPass();
    } else if (m_mission.world >= WORLDS_WITH_ICONS) {
        AddSpecialImage(LocationImage::UNKNOWN);
    } else if (isWorldIndependent) {
        AddCommonIcons();
    } else if (m_mission.world == WORLD_CONTESTED) {
        // When AddIconOfType succeeds, its icon is the only image so far. That makes m_images[0]
        // valid, and the arena test refers to that icon.
        if (HasMissionIcon())
            AddMissionWithMedals(LOCATION_FACTION_MISSION, LOCATION_FACTION_GLOW, LOCATION_FACTION_MEDAL,
                                 SHOW_FACTION);
        else if (!AddIconOfType(CONTESTED_ICONS))
            AddSpecialImage(LocationImage::UNKNOWN);
        else if (m_images[0].iconList != LOCATION_FACTION_ARENA)
            AddControllingFaction();
    } else if (m_mission.world == WORLD_EAST) {
        if (HasMissionIcon())
            AddMissionWithMedals(LOCATION_EAST_MISSION, LOCATION_LATE_GLOW, LOCATION_EAST_MEDAL,
                                 HIDE_FACTION);
        else if (!AddIconOfType(EAST_ICONS))
            AddSpecialImage(LocationImage::UNKNOWN);
    } else if (m_mission.world == WORLD_NORTH) {
        if (HasMissionIcon())
            AddMissionWithMedals(LOCATION_NORTH_MISSION, LOCATION_LATE_GLOW, LOCATION_NORTH_MEDAL,
                                 HIDE_FACTION);
        else if (!AddIconOfType(NORTH_ICONS))
            AddSpecialImage(LocationImage::UNKNOWN);
    } else {
        AddCommonIcons();
    }
    // A member is not moved by a plain return, so std::move saves a copy. It also leaves the
    // chooser without its images, so ChooseImages is to be called once per object.
    return std::move(m_images);
}

std::vector<LocationImage> LocationGetImages(u32 map, const LocationImageParams & params) {
    // The number is checked before the chooser is built, because the constructor already looks the
    // map up. A number out of range gives an empty list.
    return VERIFY(map < MAP_COUNT) ? LocationImageChooser(map, params).ChooseImages()
                                   : std::vector<LocationImage>();
}
