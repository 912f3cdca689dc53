#include "qv/mission/mscliteam.h"
#include "qv/state/topic.h"

const TopicMessages MSCLITEAM_MESSAGES = {};

u32         MissionCliGetTeamCount() { return 0; }
const u32 * MissionCliGetTeams(u32 * count) {
    *count = 0;
    return nullptr;
}
u32                 MissionCliGetTeamPartyId(u32, u32) { return 0; }
const CodedChar *   MissionCliGetTeamPartyName(u32) { return nullptr; }
u32                 MissionCliGetTeamPartyRank(u32) { return 0; }
u32                 MissionCliGetPartyRating(u32) { return 0; }
u32                 MissionCliGetPartyKind(u32) { return PARTY_NO_KIND; }
u32                 MissionCliGetPartyTeamColor(u32) { return 0; }
const GuildTabard * MissionCliGetPartyTabard(u32) { return nullptr; }
