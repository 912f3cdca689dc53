#include "qv/ui/uiaccountfeature.h"
#include "qv/account/acctcli.h"
#include "qv/const/constaccount.h"

struct Unlock {
    u32 feature;    // that names it
    u32 successor;  // sold later in its place; 0: none
};
static constexpr Unlock UNLOCKS[UI_UNLOCK_TYPES] = {{5, 0}, {36, 0}, {4, 0}, {2, 44}, {3, 45}};

TextId UiAccountFeatureGetText(UiUnlockType type) {
    return VERIFY(type < UI_UNLOCK_TYPES) ? ConstAccountFeatureGetTextId(UNLOCKS[type].feature) : TEXT_EMPTY;
}

u32 UiAccountFeatureGetCount(UiUnlockType type) {
    if (!VERIFY(type < UI_UNLOCK_TYPES)) return 0;
    const Unlock & unlock = UNLOCKS[type];
    return AcctCliFeatureGetAvailable(unlock.feature) +
           (unlock.successor ? AcctCliFeatureGetAvailable(unlock.successor) : 0);
}

UiUnlockType UiAccountFeatureToUnlockType(u32 feature) {
    u32 type = 0;
    while (type < UI_UNLOCK_TYPES &&
           (!feature || (UNLOCKS[type].feature != feature && UNLOCKS[type].successor != feature)))
        ++type;
    return static_cast<UiUnlockType>(type);
}
