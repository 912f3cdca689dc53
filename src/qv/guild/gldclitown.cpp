#include "qv/guild/gldclitown.h"
#include "base/rtl/str.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/gldclitown.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>

namespace {

struct Towns {
    static constexpr Topic TOPIC = TOPIC_GLDCLITOWN;

    std::map<u32, TownOwner> owners;  // by map
    i32 balance = 0;
};

}  // namespace

static void OnBalance(const TownBalanceMsg & message) {
    TopicState<Towns>().balance = static_cast<i32>(message.balance);
    FrameBroadcast(TownControlChanged{});
}
static void OnOwner(const TownOwnerMsg & message) {
    if (!TOPIC_CHECK(message.map < MAP_COUNT) || !TOPIC_CHECK(GuildTabardIsValid(message.tabard))) return;
    auto & owners = TopicState<Towns>().owners;
    if (message.name[0]) {
        TownOwner & owner = owners[message.map];
        StrCopy(owner.name, TopicCleanName(message.name).c_str(), ArrayLength(owner.name));
        StrCopy(owner.tag, TopicCleanName(message.tag).c_str(), ArrayLength(owner.tag));
        owner.factionPoints = message.factionPoints, owner.tabard = message.tabard;
    } else {
        owners.erase(message.map);  // no guild owns the town
    }
    FrameBroadcast(TownControlChanged{});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnBalance>(), MsgReceived<OnOwner>()};
const TopicMessages GLDCLITOWN_MESSAGES = {{}, RECEIVED};

const TownOwner * GuildCliGetMapOwner(u32 map) {
    const auto & owners = TopicState<Towns>().owners;
    const auto found = owners.find(map);
    return found == owners.end() ? nullptr : &found->second;
}
i32 GuildCliGetFactionBalance() { return TopicState<Towns>().balance; }
