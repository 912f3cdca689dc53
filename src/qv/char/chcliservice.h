// chcliservice.h - services of NPCs other than trade: skills, unlocks, guilds and names.
//
// They are offered and answered like the services of merchants (chclivendor.h). Lists of heroes, skills and upgrades
// that can be unlocked are sent separately, when the player chooses such an answer in a dialogue (chclidialog.h).
#pragma once
#include "qv/state/topictypes.h"

// --- account name and values ---

constexpr u32 PUBLIC_NAME_CHARS = 20;
constexpr u32 ACCOUNT_REWARD_POINTS = 5;  // index into the values; the others are only for the server
constexpr u32 ACCOUNT_VALUES = 6;

struct AccountData {
    char16_t name[PUBLIC_NAME_CHARS];
    u32 values[ACCOUNT_VALUES];
};

const AccountData * CharCliGetAccountNameData();  // null: not received
bool CharCliSetAccountName(const char16_t * name);

// --- skills and unlocks ---

struct HeroOffer {
    u32 hero;
    u8 profession;
    u8 isUnlocked;
    u16 reserved;
    u32 model[2];  // a model's file and dye; or 0 and a class (CharCliClassGetData)
};

constexpr u32 CharCliSkillPrice(u32 learnedCount) {  // the price of the next skill in gold
    constexpr u32 PRICES[] = {50,  60,  70,  80,  90,  100, 125, 150, 175, 200, 250,
                              300, 350, 400, 475, 550, 625, 700, 800, 900, 1000};
    constexpr u32 LAST = sizeof PRICES / sizeof *PRICES - 1;
    return PRICES[learnedCount < LAST ? learnedCount : LAST];
}

// Dialogue answers for these services. The result arrives as an event.
constexpr u32 SERVICE_ANSWER_LEARN = 0x0A000000;         // | skill
constexpr u32 SERVICE_ANSWER_UNLOCK_HERO = 0x0E000000;   // | hero
constexpr u32 SERVICE_ANSWER_LIST_ITEMS = 0x0F000000;    // | ItemType; the server sends ServiceItems
constexpr u32 SERVICE_ANSWER_UNLOCK_SKILL = 0x10000000;  // | skill
// The server sends ServiceSkills.
constexpr u32 ServiceAnswerListSkills(u32 profession) { return (profession | 0x1000) << 16; }

// --- guilds. False: nothing was sent ---

struct GuildTabard;  // gldcli.h

bool CharCliGuildBuyService(u32 service, u32 gold);
bool CharCliGuildDonateFaction(u32 faction, u32 amount);
bool CharCliGuildRegister(u32 gold, const char16_t * name, const char16_t * tag);
bool CharCliGuildSetTabard(u32 gold, const GuildTabard & tabard);

// --- events ---

struct AccountNameCreated {
    const AccountData * name;
};
struct AccountNameChanged {
    const AccountData * name;
};
struct AccountValuesChanged {
    const AccountData * name;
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
