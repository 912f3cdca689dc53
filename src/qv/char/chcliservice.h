// chcliservice.h - services of townsfolk that are no trade: skills, unlocks, guilds, names.
#pragma once
#include "qv/state/gameevents.h"

constexpr u32 ACCOUNT_NAME_CHARS = 20;
constexpr u32 ACCOUNT_REWARD_POINTS = 5;  // among the values; the others are the server's own
constexpr u32 ACCOUNT_VALUES = 6;

struct AccountName {
    char16_t name[ACCOUNT_NAME_CHARS];
    u32      values[ACCOUNT_VALUES];
};

const AccountName * CharCliGetAccountNameData();  // null: it has none
