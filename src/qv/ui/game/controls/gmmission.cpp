#include "qv/ui/game/controls/gmmission.h"
#include "qv/char/chcliprogress.h"
#include "qv/const/constmission.h"
#include <algorithm>

u32 GmMapGetMissionKind(u32 map) {
    constexpr u32 GATHERING = 38,
                  GATHERING_OPEN = MISSION_TYPE_MISSION;  // opens when these three are behind him
    constexpr u32 FIRST_STEPS[] = {116, 117, 118};
    if (map == GATHERING)
        return std::ranges::all_of(FIRST_STEPS, CharCliMissionWasDone) ? GATHERING_OPEN
                                                                       : MISSION_TYPE_OUTPOST;
    constexpr u32 WORLDS_BY_QUEST[] = {4, 5};
    const ConstMission & mission = ConstMissionGet(map);
    const bool isByQuest = std::ranges::count(WORLDS_BY_QUEST, mission.world) && mission.quest != QUESTS &&
                           (mission.flags & MISSION_KIND_BY_QUEST);
    return isByQuest && !CharCliMissionGetProgress(map) && !CharCliQuestWasDone(mission.quest)
               ? MISSION_TYPE_OUTPOST
               : mission.type;
}
