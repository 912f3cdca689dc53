// upgrade.h - brings a stored record of an old version up to the present one, step by step.
#pragma once
#include "base/rtl/array.h"

// Makes the record of the next version out of one; false when that is not possible.
using VersionUpgradeProc = bool (*)(u32 bytes, const void * data, void * context, TArray<u8> * output);

// steps[v] leads from version v to v + 1; a null one cannot be passed. Gives the version reached, and its
// record in output. A version above the wanted one stays as it is.
u32 VersionUpgrade(u32 bytes, const void * data, u32 from, u32 to, const VersionUpgradeProc * steps,
                   void * context, TArray<u8> * output);
