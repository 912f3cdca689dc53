// Tools that modify items. Each salvage ends with SalvageEndedMsg, each upgrade with UpgradeEndedMsg.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 ITEM_DYE_MIX_MAX = 4;
constexpr u32 SALVAGE_COMPONENTS = 3;

struct SalvageOfferMsg {  // upgrades that can be salvaged; each is a known item, or 0
    MSG_ID(TopicMsgId(TOPIC_ITCLITOOL, 0));
    MSG_U32(item);
    MSG_U32(component0);
    MSG_U32(component1);
    MSG_U32(component2);
};
struct SalvageEndedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLITOOL, 1));
};
struct SalvagePromptMsg {  // asks for confirmation
    MSG_ID(TopicMsgId(TOPIC_ITCLITOOL, 2));
    MSG_U8(destroysItem);
};
struct UpgradeStartedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLITOOL, 3));
    MSG_U32(currentUpgrade);  // the upgrade that is already in this place, or 0
};
struct UpgradeReadyMsg {  // asks for confirmation, because the present upgrade would be lost
    MSG_ID(TopicMsgId(TOPIC_ITCLITOOL, 4));
};
struct UpgradeEndedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLITOOL, 5));
};

struct ItemDye {
    MSG_ID(112);
    MSG_U32(item);
    MSG_ARRAY(u32, dyes, ITEM_DYE_MIX_MAX);
};
struct SalvageStart {
    MSG_ID(125);
    MSG_U16(inventory);
    MSG_U32(tool);
    MSG_U32(item);
};
struct SalvageCancel {
    MSG_ID(126);
};
struct SalvageAccept {
    MSG_ID(127);
};
struct SalvageMaterials {
    MSG_ID(128);
};
struct SalvageComponent {
    MSG_ID(129);
    MSG_U8(index);
};
struct UpgradeStart {
    MSG_ID(133);
    MSG_U16(inventory);
    MSG_U32(item);
};
struct UpgradeApply {
    MSG_ID(134);
    MSG_U8(kind);
    MSG_U32(component);
};
struct UpgradeCancel {
    MSG_ID(135);
};
struct UpgradeConfirm {
    MSG_ID(136);
};
