#include "qv/ui/uiaccountfeature.h"
#include "qv/account/acctcli.h"
#include "qv/const/constaccount.h"

struct Unlock {
    u32 featureId;
    u32 successorId;  // the feature that later replaced it in the store; 0: none
};
static constexpr Unlock UNLOCKS[UI_UNLOCK_TYPES] = {{5, 0}, {36, 0}, {4, 0}, {2, 44}, {3, 45}};

TextId UiAccountFeatureGetText(UiUnlockType type) {
    return VERIFY(type < UI_UNLOCK_TYPES) ? ConstAccountFeatureGetTextId(UNLOCKS[type].featureId)
                                          : TEXT_EMPTY;
}

u32 UiAccountFeatureGetCount(UiUnlockType type) {
    if (!VERIFY(type < UI_UNLOCK_TYPES)) return 0;
    const Unlock & unlock = UNLOCKS[type];
    // The store has replaced some features by newer ones.
    return AcctCliFeatureGetAvailable(unlock.featureId) +
           (unlock.successorId ? AcctCliFeatureGetAvailable(unlock.successorId) : 0);
}

UiUnlockType UiAccountFeatureToUnlockType(u32 featureId) {
    u32 type = 0;
    while (type < UI_UNLOCK_TYPES &&
           (!featureId || (UNLOCKS[type].featureId != featureId && UNLOCKS[type].successorId != featureId)))
        ++type;
    return static_cast<UiUnlockType>(type);  // UI_UNLOCK_TYPES: the feature unlocks none of them
}
