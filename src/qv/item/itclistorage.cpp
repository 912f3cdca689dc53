#include "qv/item/itclistorage.h"
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itclistorage.h"
#include "qv/state/topic.h"

struct Storage {
    static constexpr Topic TOPIC = TOPIC_ITCLISTORAGE;

    u32 gold = 0;
};

static void OnOpen(const StorageOpenedMsg & message) {
    if (!TOPIC_CHECK(message.agent < AGENT_IDS && ItemCliGetStorageBagCount())) return;
    FrameBroadcast(StorageOpened{message.agent, message.hasMaterials != 0, message.hasMorePages != 0});
}
static void OnGold(const StorageGoldMsg & message) {
    TopicState<Storage>().gold = message.gold;
    FrameBroadcast(StorageGoldChanged{ItemCliInventoryGetPlayer(), message.gold});
}

static constexpr MsgDef SENT[] = {MsgSent<StorageChangeGold>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnOpen>(), MsgReceived<OnGold>()};
const TopicMessages ITCLISTORAGE_MESSAGES = {SENT, RECEIVED};

u32 ItemCliGetStorageGold() { return TopicState<Storage>().gold; }
u32 ItemCliGetStorageBagCount() {
    u32 endBag = ITEM_BAGS;  // becomes the end of the storage bags that the player owns
    while (endBag > BAG_STORAGE && !ItemCliBagSlotHolds(endBag - 1)) --endBag;
    return endBag - BAG_STORAGE;
}

// The sum must not change.
bool ItemCliChangeGold(u32 gold, u32 storageGold) {
    const u64 total = u64{ItemCliGetGold()} + ItemCliGetStorageGold();
    return VERIFY(u64{gold} + storageGold == total) &&
           TopicSend(StorageChangeGold{.gold = gold, .storageGold = storageGold});
}
