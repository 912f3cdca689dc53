#include "qv/item/itclitool.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itclitool.h"
#include "qv/state/topic.h"
#include <algorithm>

namespace {

struct Operation {
    static constexpr Topic TOPIC = TOPIC_ITCLITOOL;

    enum Kind {
        NONE,
        SALVAGE,
        UPGRADE
    };
    Kind pendingKind = NONE;
    ItemOperation lastOperation = {};
};

Operation & State() { return TopicState<Operation>(); }

template <class Record>
bool StartOperation(Operation::Kind kind, const ItemOperation & operation, const Record & request) {
    if (State().pendingKind || !TopicSend(request)) return false;
    State() = {kind, operation};
    return true;
}
template <class Record>
bool SendIfPending(Operation::Kind kind, const Record & message) {
    return State().pendingKind == kind && TopicSend(message);
}
void EndOperation(Operation::Kind kind) {
    if (State().pendingKind == kind) State().pendingKind = Operation::NONE;
}

}  // namespace

const ItemOperation & ItemCliGetOperation() { return State().lastOperation; }
bool ItemCliIsOperationPending() { return State().pendingKind != Operation::NONE; }

// --- messages ---

static bool IsItemOrNone(u32 item) { return !item || ItemCliValidate(item); }

static void OnSalvageOffer(const SalvageOfferMsg & message) {
    State().pendingKind = Operation::SALVAGE;  // also for the next item of a stack
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && IsItemOrNone(message.component0) &&
                     IsItemOrNone(message.component1) && IsItemOrNone(message.component2))) {
        ItemCliSalvageCancel();  // Windows cannot show an unknown item, so the player could not answer.
        return;
    }
    FrameBroadcast(
        SalvageOffered{message.item, {message.component0, message.component1, message.component2}});
}
static void OnSalvageEnded(const SalvageEndedMsg &) {
    EndOperation(Operation::SALVAGE);
    FrameBroadcast(SalvageEnded{});
}
static void OnSalvagePrompt(const SalvagePromptMsg & message) {
    if (message.destroysItem)
        FrameBroadcast(SalvageDestroysItem{});
    else
        FrameBroadcast(SalvageAccepted{});
}
static void OnUpgradeStarted(const UpgradeStartedMsg & message) {
    ItemOperation & operation = State().lastOperation;
    operation.currentUpgrade = TOPIC_CHECK(IsItemOrNone(message.currentUpgrade)) ? message.currentUpgrade : 0;
    SendIfPending(Operation::UPGRADE, UpgradeApply{.kind = operation.kind, .component = operation.tool});
}
static void OnUpgradeReady(const UpgradeReadyMsg &) { FrameBroadcast(UpgradeReady{}); }
static void OnUpgradeEnded(const UpgradeEndedMsg &) {
    EndOperation(Operation::UPGRADE);
    FrameBroadcast(UpgradeEnded{});
}

static constexpr MsgDef SENT[] = {MsgSent<ItemDye>(),          MsgSent<SalvageStart>(),
                                  MsgSent<SalvageCancel>(),    MsgSent<SalvageAccept>(),
                                  MsgSent<SalvageMaterials>(), MsgSent<SalvageComponent>(),
                                  MsgSent<UpgradeStart>(),     MsgSent<UpgradeApply>(),
                                  MsgSent<UpgradeCancel>(),    MsgSent<UpgradeConfirm>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnSalvageOffer>(),  MsgReceived<OnSalvageEnded>(),
                                      MsgReceived<OnSalvagePrompt>(), MsgReceived<OnUpgradeStarted>(),
                                      MsgReceived<OnUpgradeReady>(),  MsgReceived<OnUpgradeEnded>()};
const TopicMessages ITCLITOOL_MESSAGES = {SENT, RECEIVED};

// --- requests ---

bool ItemCliDyeItem(u32 item, u32 count, const u32 * dyes) {
    if (!ItemCliValidate(item) || !VERIFY(count && count <= ITEM_DYE_MIX_MAX)) return false;
    ItemDye request = {.item = item};
    request.dyes.count = count;
    std::copy_n(dyes, count, request.dyes.items);
    return TopicSend(request);
}
bool ItemCliHasMaterials(u32 item) {
    return ItemCliGetFormula(item) != ITEM_NO_FORMULA && !(ItemCliGetData(item).flags & ITEM_NO_MATERIALS);
}
bool ItemCliSalvageStart(u32 tool, u32 item) {
    return StartOperation(Operation::SALVAGE, {.item = item, .tool = tool},
                          SalvageStart{.inventory = ItemCliGetInventoryId(item), .tool = tool, .item = item});
}
bool ItemCliSalvageCancel() { return SendIfPending(Operation::SALVAGE, SalvageCancel{}); }
bool ItemCliSalvageAccept() { return SendIfPending(Operation::SALVAGE, SalvageAccept{}); }
bool ItemCliSalvageMaterials() { return SendIfPending(Operation::SALVAGE, SalvageMaterials{}); }
bool ItemCliSalvageComponent(u32 index) {
    return VERIFY(index < SALVAGE_COMPONENTS) &&
           SendIfPending(Operation::SALVAGE, SalvageComponent{.index = index});
}
bool ItemCliUpgradeStart(u32 kind, u32 component, u32 item) {
    return StartOperation(Operation::UPGRADE, {.item = item, .tool = component, .kind = kind},
                          UpgradeStart{.inventory = ItemCliGetInventoryId(item), .item = item});
}
bool ItemCliUpgradeCancel() { return SendIfPending(Operation::UPGRADE, UpgradeCancel{}); }
bool ItemCliUpgradeConfirm() { return SendIfPending(Operation::UPGRADE, UpgradeConfirm{}); }
