// chcliservice.h - services of townsfolk that are no trade: skills, unlocks, guilds, names.
//
// They are offered as merchants' services are (chclivendor.h), and answered by the same events. Which heroes, skills
// or upgrades can be unlocked comes as lists of their own; the player's answers to a talk ask for them
// (chclidialog.h).
#pragma once
#include "qv/state/topictypes.h"

// --- the account's name, and what belongs to it

constexpr u32 PUBLIC_NAME_CHARS = 20;
constexpr u32 ACCOUNT_REWARD_POINTS = 5;  // among the values; the others are the server's own
constexpr u32 ACCOUNT_VALUES = 6;

struct AccountName {
    char16_t name[PUBLIC_NAME_CHARS];
    u32 values[ACCOUNT_VALUES];
};

const AccountName * CharCliGetAccountNameData();  // null: it has none
bool CharCliSetAccountName(const char16_t * name);

// --- skills and unlocks

struct HeroOffer {
    u32 hero;
    u8 profession;
    u8 isUnlocked;
    u16 zero;
    u32 model[2];  // its file and a dye; or 0, and a class (CharCliClassGetData)
};

constexpr u32 CharCliSkillPrice(u32 learned) {  // gold, for the next one
    constexpr u32 PRICES[] = {50,  60,  70,  80,  90,  100, 125, 150, 175, 200, 250,
                              300, 350, 400, 475, 550, 625, 700, 800, 900, 1000};
    constexpr u32 LAST = sizeof PRICES / sizeof *PRICES - 1;
    return PRICES[learned < LAST ? learned : LAST];
}

// Answers to the one who offers: what they ask for comes as an event.
constexpr u32 SERVICE_ANSWER_LEARN = 0x0A000000;         // | a skill
constexpr u32 SERVICE_ANSWER_UNLOCK_HERO = 0x0E000000;   // | a hero
constexpr u32 SERVICE_ANSWER_LIST_ITEMS = 0x0F000000;    // | an ItemType: ServiceItems
constexpr u32 SERVICE_ANSWER_UNLOCK_SKILL = 0x10000000;  // | a skill
constexpr u32 ServiceAnswerListSkills(u32 profession) {
    return (profession | 0x1000) << 16;
}  // ServiceSkills

// --- guilds. False: it was not sent

struct GuildTabard;  // gldcli.h

bool CharCliGuildBuyService(u32 service, u32 gold);
bool CharCliGuildDonateFaction(u32 faction, u32 amount);
bool CharCliGuildRegister(u32 gold, const char16_t * name, const char16_t * tag);
bool CharCliGuildSetTabard(u32 gold, const GuildTabard & tabard);

// --- Events

struct AccountNameCreated {
    const AccountName * name;
};
struct AccountNameChanged {
    const AccountName * name;
};
struct AccountValuesChanged {
    const AccountName * name;
};
struct ServiceHeroes {
    u32 service, count;
    const HeroOffer * heroes;
};
struct ServiceItems {
    u32 service, count;
    const u32 * items;
};
struct ServiceSkills {
    u32 service;
    u32 unlockedCount;
    const u32 * unlocked;
    u32 lockedCount;
    const u32 * locked;
};
struct ServiceItemReplaced {
    u32 service, item, newItem;
};
