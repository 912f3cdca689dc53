#include "base/services/upgrade.h"

u32 VersionUpgrade(u32 bytes, const void * data, u32 from, u32 to, const VersionUpgradeProc * steps,
                   void * context, TArray<u8> * output) {
    TArray<u8> current, next;
    current.AddArray(static_cast<const u8 *>(data), bytes);
    u32 version = from;
    for (; version < to && steps[version]; ++version) {
        next.Clear();
        if (!steps[version](current.Count(), current.Data(), context, &next)) break;
        current.Swap(next);
    }
    output->Swap(current);
    return version;
}
