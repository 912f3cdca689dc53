#include "qv/item/itclitool.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/itclitool.h"
#include "qv/state/topic.h"
#include <algorithm>

// --- what arrives

static bool IsItem(u32 item) { return !item || ItemCliValidate(item); }

static void OnOffer(const SalvageTellOffer & message) {
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && IsItem(message.component0) &&
                     IsItem(message.component1) && IsItem(message.component2)))
        return;
    FrameBroadcast(
        SalvageOffered{message.item, {message.component0, message.component1, message.component2}});
}
static void OnEnded(const SalvageTellEnded &) { FrameBroadcast(SalvageEnded{}); }
static void OnAccept(const SalvageTellAccept & message) {
    if (message.isWhole)
        FrameBroadcast(SalvageAcceptedWhole{});
    else
        FrameBroadcast(SalvageAccepted{});
}
static void OnUpgradeStarted(const UpgradeTellStarted & message) {
    if (TOPIC_CHECK(IsItem(message.present))) FrameBroadcast(UpgradeStarted{message.present});
}
static void OnUpgradeReady(const UpgradeTellReady &) { FrameBroadcast(UpgradeReady{}); }
static void OnUpgradeEnded(const UpgradeTellEnded &) { FrameBroadcast(UpgradeEnded{}); }

static constexpr MsgDef SENT[] = {MsgSent<ItemDye>(),          MsgSent<SalvageStart>(),
                                  MsgSent<SalvageCancel>(),    MsgSent<SalvageAccept>(),
                                  MsgSent<SalvageMaterials>(), MsgSent<SalvageComponent>(),
                                  MsgSent<UpgradeStart>(),     MsgSent<UpgradeApply>(),
                                  MsgSent<UpgradeCancel>(),    MsgSent<UpgradeConfirm>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnOffer>(),        MsgReceived<OnEnded>(),
                                      MsgReceived<OnAccept>(),       MsgReceived<OnUpgradeStarted>(),
                                      MsgReceived<OnUpgradeReady>(), MsgReceived<OnUpgradeEnded>()};
const TopicMessages ITCLITOOL_MESSAGES = {SENT, RECEIVED};

// --- requests

bool ItemCliDyeItem(u32 item, u32 count, const u32 * dyes) {
    if (!ItemCliValidate(item) || !VERIFY(count && count <= ITEM_DYE_MIX_MAX)) return false;
    ItemDye ask = {.item = item};
    ask.dyes.count = count;
    std::copy_n(dyes, count, ask.dyes.items);
    return TopicSend(ask);
}
bool ItemCliSalvageStart(u32 inventory, u32 tool, u32 item) {
    return TopicSend(SalvageStart{.inventory = inventory, .tool = tool, .item = item});
}
bool ItemCliSalvageCancel() { return TopicSend(SalvageCancel{}); }
bool ItemCliSalvageAccept() { return TopicSend(SalvageAccept{}); }
bool ItemCliSalvageMaterials() { return TopicSend(SalvageMaterials{}); }
bool ItemCliSalvageComponent(u32 index) {
    return VERIFY(index < SALVAGE_COMPONENTS) && TopicSend(SalvageComponent{.index = index});
}
bool ItemCliUpgradeStart(u32 inventory, u32 item) {
    return TopicSend(UpgradeStart{.inventory = inventory, .item = item});
}
bool ItemCliUpgradeApply(u32 kind, u32 component) {
    return TopicSend(UpgradeApply{.kind = kind, .component = component});
}
bool ItemCliUpgradeCancel() { return TopicSend(UpgradeCancel{}); }
bool ItemCliUpgradeConfirm() { return TopicSend(UpgradeConfirm{}); }
