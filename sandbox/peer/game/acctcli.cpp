// What an account has used up of its features is kept with it.
#include "qv/state/msg/acctcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>

static std::string BlockOf(u32 feature) { return "used " + std::to_string(feature); }

static void Tell(GamePlayer & player) {
    AccountUsageMsg tell = {};
    if (player.account)
        for (const auto & [feature, count] : player.account->features)
            if (const u32 used = GameGetSavedNumber(player.account->saveData, BlockOf(feature)))
                tell.used.items[tell.used.count++] = {feature, used};
    player.Send(tell);
}

void GameDeductUsedFeatures(PeerAccount & account) {
    for (auto & [feature, count] : account.features) {
        count -= std::min(count, GameGetSavedNumber(account.saveData, BlockOf(feature)));
        account.saveData.erase(BlockOf(feature));
    }
}

u32 GameCountFeature(const PeerAccount & account, u32 feature) {
    const auto owned = account.features.find(feature);
    return owned == account.features.end() ? 0 : owned->second;
}
bool GameUseFeature(GamePlayer & player, u32 feature) {
    if (!player.account || player.account->role == PEER_ROLE_MASTER) return true;
    const u32 used = GameGetSavedNumber(player.account->saveData, BlockOf(feature));
    if (used >= GameCountFeature(*player.account, feature)) return false;
    player.account->saveData[BlockOf(feature)] = std::to_string(used + 1);
    Tell(player);
    return true;
}

const PeerTopic PEER_ACCTCLI = {.onView = Tell};
