#include "qv/ui/game/controls/gmmission.h"
#include "qv/char/chcliprogress.h"
#include "qv/const/constmission.h"
#include <algorithm>

u32 GmMapGetMissionKind(u32 map) {
    constexpr u32 GATHERING_MAP = 38,
                  GATHERING_KIND = MISSION_TYPE_MISSION;  // requires all FIRST_MISSIONS
    constexpr u32 FIRST_MISSIONS[] = {116, 117, 118};
    if (map == GATHERING_MAP)
        return std::ranges::all_of(FIRST_MISSIONS, CharCliMissionWasDone) ? GATHERING_KIND
                                                                          : MISSION_TYPE_OUTPOST;
    constexpr u32 WORLDS_BY_QUEST[] = {4, 5};
    const ConstMission & mission = ConstMissionGet(map);
    const bool dependsOnQuest = std::ranges::count(WORLDS_BY_QUEST, mission.world) &&
                                mission.quest != QUESTS && (mission.flags & MISSION_KIND_BY_QUEST);
    return dependsOnQuest && !CharCliMissionGetProgress(map) && !CharCliQuestWasDone(mission.quest)
               ? MISSION_TYPE_OUTPOST
               : mission.type;
}
