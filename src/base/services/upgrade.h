// upgrade.h - converts a stored record from an old version to the current one, step by step.
#pragma once
#include "base/rtl/array.h"

// Converts a record to the next version. False: that is not possible.
using VersionUpgradeProc = bool (*)(u32 bytes, const void * data, void * context, TArray<u8> * output);

// steps[v] converts version v to v + 1; null: not possible. Returns the version that was reached; `output` receives
// its record. Records that are newer than `toVersion` are not changed.
u32 VersionUpgrade(u32 bytes, const void * data, u32 fromVersion, u32 toVersion,
                   const VersionUpgradeProc * steps, void * context, TArray<u8> * output);
