// itclistorage.h - the account's storage: chests that all its characters share.
#pragma once
#include "qv/state/gameevents.h"

u32 ItemCliGetStorageGold();
