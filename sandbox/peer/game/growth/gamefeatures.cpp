// Account features that were used up, such as makeovers.
#include "qv/state/msg/acctcli.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>

static std::string GetUsedCountKey(u32 feature) { return "used " + std::to_string(feature); }

static void SendFeatureUsage(GamePlayer & player) {
    AccountUsageMsg msg = {};
    if (player.account)
        for (const auto & [feature, count] : player.account->features)
            if (const u32 usedCount = GameGetSavedNumber(player.account->saveData, GetUsedCountKey(feature)))
                msg.usedFeatures.items[msg.usedFeatures.count++] = {feature, usedCount};
    player.Send(msg);
}

void GameDeductUsedFeatures(PeerAccount & account) {
    for (auto & [feature, count] : account.features) {
        count -= std::min(count, GameGetSavedNumber(account.saveData, GetUsedCountKey(feature)));
        account.saveData.erase(GetUsedCountKey(feature));
    }
}

u32 GameGetFeatureCount(const PeerAccount & account, u32 feature) {
    const auto found = account.features.find(feature);
    return found == account.features.end() ? 0 : found->second;
}
bool GameTryUseFeature(GamePlayer & player, u32 feature) {
    if (!player.account || player.account->role == PEER_ROLE_GAME_MASTER) return true;
    const u32 usedCount = GameGetSavedNumber(player.account->saveData, GetUsedCountKey(feature));
    if (usedCount >= GameGetFeatureCount(*player.account, feature)) return false;
    player.account->saveData[GetUsedCountKey(feature)] = std::to_string(usedCount + 1);
    SendFeatureUsage(player);
    return true;
}

const PeerTopic PEER_ACCTCLI = {.onMapLoaded = SendFeatureUsage};
