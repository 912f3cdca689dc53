#include "qv/ui/game/merchant/service/vnunlock.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chclistat.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/uiaccountfeature.h"
#include <vector>

// --- unlocks that the account has bought

static const CodedChar * GetTypeName(UiUnlockType type) {
    const TextId name = UiAccountFeatureGetText(type);
    return TextEncode(name == TEXT_NONE ? TEXT_UNKNOWN : name);
}
static UiUnlockType GetUnlockType(VnUnlock unlock) {
    const auto getTypeOrUpgrade = [](UiUnlockType specificType) {
        return UiAccountFeatureGetCount(specificType) ? specificType : UI_UNLOCK_UPGRADE;
    };
    switch (unlock) {
    case VN_UNLOCK_RUNE: return getTypeOrUpgrade(UI_UNLOCK_RUNE);
    case VN_UNLOCK_UPGRADE: return getTypeOrUpgrade(UI_UNLOCK_WEAPON_UPGRADE);
    case VN_UNLOCK_SKILL: return UI_UNLOCK_SKILL;
    case VN_UNLOCK_ELITE: return UI_UNLOCK_ELITE;
    case VN_UNLOCK_NONE: break;
    }
    return UI_UNLOCK_TYPES;  // none
}
static bool HasUnusedUnlock(VnUnlock unlock) {
    const UiUnlockType type = GetUnlockType(unlock);
    return type < UI_UNLOCK_TYPES && UiAccountFeatureGetCount(type);
}

// "2 of one kind, 1 of another, and 3 of a third"
static const CodedChar * GetUnusedUnlocksText(VnUnlock highlightedUnlock) {
    constexpr TextId TEXT_UNLOCK_COUNT{1065}, TEXT_UNUSED{1066}, TEXT_ONLY_PAIR{1067},
        TEXT_PREPENDED_ENTRY{1068}, TEXT_LAST_PAIR{1069};
    std::vector<const CodedChar *> entries;
    for (u32 i = UI_UNLOCK_TYPES; i--;) {
        const auto type = static_cast<UiUnlockType>(i);
        const u32 count = UiAccountFeatureGetCount(type);
        if (!count) continue;
        const CodedChar * entry =
            TextEncode(TEXT_UNLOCK_COUNT, {{TEXT_NUM1, count}, {TEXT_CODED1, GetTypeName(type)}});
        entries.push_back(GmColorText(entry, GM_COLOR_QUEST, type == GetUnlockType(highlightedUnlock)));
    }
    if (entries.empty()) return nullptr;
    const CodedChar * list = entries.back();
    const TextId lastPairText = entries.size() == 2 ? TEXT_ONLY_PAIR : TEXT_LAST_PAIR;
    for (usize i = entries.size() - 1; i--;)
        list = TextEncode(i + 2 == entries.size() ? lastPairText : TEXT_PREPENDED_ENTRY,
                          {{TEXT_CODED1, entries[i]}, {TEXT_CODED2, list}});
    return TextEncode(TEXT_UNUSED, {{TEXT_CODED1, list}});
}

void VnUnlockShowUnusedPanel(FrameId panel, VnUnlock highlightedUnlock) {
    CtlTextMlSetCodedText(panel, GetUnusedUnlocksText(highlightedUnlock));
}

f32 VnUnlockLayOutUnusedPanel(FrameId panel, f32 width, f32 bottom, f32 maxTop) {
    constexpr f32 SPACING = 2;
    const f32 height = FrameCalcSize(panel, {width, 0}).y, top = bottom + height + SPACING;
    u32 unusedCount = 0;
    for (u32 type = 0; type < UI_UNLOCK_TYPES; ++type)
        unusedCount += UiAccountFeatureGetCount(static_cast<UiUnlockType>(type));
    if (!FrameShow(panel, unusedCount && top <= maxTop)) return bottom;
    FrameSetRect(panel, {0, bottom}, {width, height});
    return top;
}

// --- reward points

bool VnUnlockCanPay(VnUnlock unlock, u32 points) {
    return unlock != VN_UNLOCK_NONE &&
           (HasUnusedUnlock(unlock) || CharCliStatGet(CHAR_STAT_REWARD_POINTS) >= points);
}

const CodedChar * VnUnlockGetPointsText() {
    constexpr TextId TEXT_POINTS{1070};
    return TextEncode(TEXT_POINTS, {{TEXT_NUM1, CharCliStatGet(CHAR_STAT_REWARD_POINTS)}});
}

static const CodedChar * GetCostText(VnUnlock unlock, u32 points) {
    constexpr TextId TEXT_ITEM_COSTS_UNLOCK{1074}, TEXT_ITEM_COSTS_POINTS{1075},
        TEXT_SKILL_COSTS_UNLOCK{1080}, TEXT_SKILL_COSTS_POINTS{1081};
    const bool isSkill = unlock == VN_UNLOCK_SKILL || unlock == VN_UNLOCK_ELITE;
    if (unlock == VN_UNLOCK_NONE) return nullptr;
    if (HasUnusedUnlock(unlock))
        return TextEncode(isSkill ? TEXT_SKILL_COSTS_UNLOCK : TEXT_ITEM_COSTS_UNLOCK,
                          {{TEXT_NUM1, 1}, {TEXT_CODED1, GetTypeName(GetUnlockType(unlock))}});
    return TextEncode(isSkill ? TEXT_SKILL_COSTS_POINTS : TEXT_ITEM_COSTS_POINTS, {{TEXT_NUM1, points}});
}

void VnUnlockShowCost(FrameId text, VnUnlock unlock, u32 points) {
    CtlTextSetCodedText(text, GetCostText(unlock, points));
    CtlTextSetColor(text, VnUnlockCanPay(unlock, points) ? UI_CREAM : UI_RED);
}

const CodedChar * VnFormatCost(u32 gold, u32 skillPoints) {
    constexpr TextId TEXT_SKILL_POINTS{2507};
    constexpr u32 FORMAT_FLAGS = 1;  // has no effect yet
    const CodedChar * goldText =
        GmColorText(ItemCliFormatGold(gold, FORMAT_FLAGS), GM_COLOR_WARNING, ItemCliGetGold() < gold);
    if (!skillPoints) return goldText;
    const CodedChar * pointsText =
        GmColorText(TextEncode(TEXT_SKILL_POINTS, {{TEXT_NUM1, skillPoints}}), GM_COLOR_WARNING,
                    CharCliStatGet(CHAR_STAT_SKILL_POINTS) < skillPoints);
    return TextConcat(TextAppend(pointsText, TEXT_LIST_SEPARATOR), goldText);
}
