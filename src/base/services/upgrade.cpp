/*
 * Runs the conversion steps one version at a time. Two buffers swap roles, so a step reads the
 * record so far while it writes the next one.
 */
#include "base/services/upgrade.h"

u32 VersionUpgrade(u32 bytes, const void * data, u32 fromVersion, u32 toVersion,
                   const VersionUpgradeProc * steps, void * context, TArray<u8> * output) {
    TArray<u8> currentData, nextData;
    currentData.AddArray(static_cast<const u8 *>(data), bytes);
    u32 version = fromVersion;
    for (; version < toVersion && steps[version]; ++version) {
        nextData.Clear();
        // A failed step leaves currentData untouched, so the output still matches the returned
        // version.
        if (!steps[version](currentData.Count(), currentData.Data(), context, &nextData)) break;
        currentData.Swap(nextData);
    }
    output->Swap(currentData);
    return version;
}
