#include "qv/account/acctcli.h"
#include "engine/event/event.h"
#include "qv/const/constaccount.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/state/msg/acctcli.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <vector>

struct Account {
    static constexpr Topic TOPIC = TOPIC_ACCTCLI;
    std::vector<AccountFeature> usedFeatures;
};

static u32 CountFeatureUses(const std::vector<AccountFeature> & usedFeatures, u32 feature) {
    u32 count = 0;
    for (const AccountFeature & entry : usedFeatures)
        if (entry.feature == feature) count += entry.count;
    return count;
}

static void OnFeatureUsage(const AccountUsageMsg & message) {
    const auto isValidFeature = [](const AccountFeature & entry) {
        return entry.feature - 1 < ACCOUNT_FEATURES;  // ids start at 1
    };
    if (!TOPIC_CHECK(std::all_of(message.usedFeatures.begin(), message.usedFeatures.end(), isValidFeature)))
        return;
    const std::vector<AccountFeature> newFeatures(message.usedFeatures.begin(), message.usedFeatures.end());
    const std::vector<AccountFeature> previousFeatures =
        std::exchange(TopicState<Account>().usedFeatures, newFeatures);
    for (u32 feature = 1; feature <= ACCOUNT_FEATURES; ++feature)
        if (CountFeatureUses(previousFeatures, feature) != CountFeatureUses(newFeatures, feature))
            FrameBroadcast(AccountFeatureChanged{feature});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnFeatureUsage>()};
const TopicMessages ACCTCLI_MESSAGES = {.received = RECEIVED};

// --- events of the login server ---

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (event->code == GC_EVENT_FEATURE) {
        FrameBroadcast(AccountFeatureChanged{reinterpret_cast<const GcFeature *>(event + 1)->feature});
    } else if (event->code == GC_EVENT_ACCESS) {
        MissionCliResetChapterMasks();
        FrameBroadcast(AccountChanged{});
    }
}

void AcctCliStart() { EventSetHandler(EVENT_APP, OnAppEvent); }
void AcctCliStop() { EventRemoveHandler(EVENT_APP, OnAppEvent); }

// --- queries ---

u32 AcctCliGetFeatureCount(u32 feature) { return GcGetAccountFeatureCount(feature); }

u32 AcctCliFeatureGetAvailable(u32 feature) {
    const u32 count = AcctCliGetFeatureCount(feature);
    return count - std::min(count, CountFeatureUses(TopicState<Account>().usedFeatures, feature));
}
