// chcliservice.h - services of townsfolk: skills, unlocks, guilds, names.
#pragma once
#include "qv/state/gameevents.h"

struct AccountName {
    char16_t name[20];
    u32      values[6];
};

const AccountName * CharCliGetAccountNameData();  // null: it has none
