#include "qv/ui/game/controls/gmmission.h"
#include "qv/char/chcliprogress.h"
#include "qv/const/constmission.h"
#include <algorithm>

u32 GmMapGetMissionKind(u32 map) {
    constexpr u32 GATHERING_MAP = 38, MISSIONS_BEFORE_GATHERING[] = {116, 117, 118};
    if (map == GATHERING_MAP)  // an outpost until all three missions have been done
        return std::ranges::all_of(MISSIONS_BEFORE_GATHERING, CharCliMissionWasDone) ? MISSION_TYPE_MISSION
                                                                                     : MISSION_TYPE_OUTPOST;
    // In these worlds, a map whose type depends on a quest counts as an outpost until the quest has been done.
    constexpr u32 WORLDS_WITH_QUEST_MAPS[] = {4, 5}, NO_QUEST = QUESTS;
    const ConstMission & mission = ConstMissionGet(map);
    const bool dependsOnQuest = std::ranges::count(WORLDS_WITH_QUEST_MAPS, mission.world) &&
                                mission.quest != NO_QUEST && (mission.flags & MISSION_KIND_BY_QUEST);
    return dependsOnQuest && !CharCliMissionGetProgress(map) && !CharCliQuestWasDone(mission.quest)
               ? MISSION_TYPE_OUTPOST
               : mission.type;
}
