// uichslots.h - the slots of the account's characters on the select screen.
//
// Each character keeps its slot from one login to the next. A preference stores the slots: one byte per character,
// sorted by name, with 1 + its slot. A character that is created, deleted or renamed shifts the bytes of the others.
// The three functions at the end correct that; call them after the server has confirmed the change.
#pragma once
#include "qv/net/cli/gc.h"
#include <vector>

enum UiCharSort : u32 {  // PREF_ENUM_CHAR_SORT_ORDER
    UI_CHAR_SORT_SLOT,
    UI_CHAR_SORT_NAME,
    UI_CHAR_SORT_PVP_FIRST,
    UI_CHAR_SORTS,
};

u32 UiCharSlotsCount();  // character slots of the account

// One entry per slot, and more if the account has more characters than slots. Empty slots have no name.
std::vector<CharacterSummary> UiCharSlotsGetSorted(UiCharSort sort);
u32 UiCharSlotsCountCharacters();

void UiCharSlotsAdd(const char16_t * name, u32 slot);
void UiCharSlotsRename(const char16_t * oldName, const char16_t * newName);
void UiCharSlotsRemove(const char16_t * name);
