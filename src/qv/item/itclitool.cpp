#include "qv/item/itclitool.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itclitool.h"
#include "qv/state/topic.h"
#include <algorithm>

namespace {

struct Work {
    static constexpr Topic TOPIC = TOPIC_ITCLITOOL;

    enum Kind {
        NONE,
        SALVAGE,
        UPGRADE
    };
    Kind underWay = NONE;
    ItemOperation last = {};
};

Work & State() { return TopicState<Work>(); }

template <class Record>
bool Begin(Work::Kind kind, const ItemOperation & work, const Record & start) {
    if (State().underWay || !TopicSend(start)) return false;
    State() = {kind, work};
    return true;
}
template <class Record>
bool GoOn(Work::Kind kind, const Record & answer) {
    return State().underWay == kind && TopicSend(answer);
}
void End(Work::Kind kind) {
    if (State().underWay == kind) State().underWay = Work::NONE;
}

}  // namespace

const ItemOperation & ItemCliGetOperation() { return State().last; }
bool ItemCliIsOperationPending() { return State().underWay != Work::NONE; }

// --- what arrives

static bool IsItem(u32 item) { return !item || ItemCliValidate(item); }

static void OnOffer(const SalvageOfferMsg & message) {
    State().underWay = Work::SALVAGE;  // also the next piece of a stack
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && IsItem(message.component0) &&
                     IsItem(message.component1) && IsItem(message.component2))) {
        ItemCliSalvageCancel();  // nobody can answer it
        return;
    }
    FrameBroadcast(
        SalvageOffered{message.item, {message.component0, message.component1, message.component2}});
}
static void OnEnded(const SalvageEndedMsg &) {
    End(Work::SALVAGE);
    FrameBroadcast(SalvageEnded{});
}
static void OnAccept(const SalvagePromptMsg & message) {
    if (message.isWhole)
        FrameBroadcast(SalvageAcceptedWhole{});
    else
        FrameBroadcast(SalvageAccepted{});
}
static void OnUpgradeStarted(const UpgradeStartedMsg & message) {
    ItemOperation & work = State().last;
    work.present = TOPIC_CHECK(IsItem(message.present)) ? message.present : 0;
    GoOn(Work::UPGRADE, UpgradeApply{.kind = work.kind, .component = work.tool});
}
static void OnUpgradeReady(const UpgradeReadyMsg &) { FrameBroadcast(UpgradeReady{}); }
static void OnUpgradeEnded(const UpgradeEndedMsg &) {
    End(Work::UPGRADE);
    FrameBroadcast(UpgradeEnded{});
}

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
bool ItemCliHasMaterials(u32 item) {
    return ItemCliGetFormula(item) != ITEM_NO_FORMULA && !(ItemCliGetData(item).flags & ITEM_NO_MATERIALS);
}
bool ItemCliSalvageStart(u32 tool, u32 item) {
    return Begin(Work::SALVAGE, {.item = item, .tool = tool},
                 SalvageStart{.inventory = ItemCliGetInventoryId(item), .tool = tool, .item = item});
}
bool ItemCliSalvageCancel() { return GoOn(Work::SALVAGE, SalvageCancel{}); }
bool ItemCliSalvageAccept() { return GoOn(Work::SALVAGE, SalvageAccept{}); }
bool ItemCliSalvageMaterials() { return GoOn(Work::SALVAGE, SalvageMaterials{}); }
bool ItemCliSalvageComponent(u32 index) {
    return VERIFY(index < SALVAGE_COMPONENTS) && GoOn(Work::SALVAGE, SalvageComponent{.index = index});
}
bool ItemCliUpgradeStart(u32 kind, u32 component, u32 item) {
    return Begin(Work::UPGRADE, {.item = item, .tool = component, .kind = kind},
                 UpgradeStart{.inventory = ItemCliGetInventoryId(item), .item = item});
}
bool ItemCliUpgradeCancel() { return GoOn(Work::UPGRADE, UpgradeCancel{}); }
bool ItemCliUpgradeConfirm() { return GoOn(Work::UPGRADE, UpgradeConfirm{}); }
