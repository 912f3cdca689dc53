// uichslots.h - the places of the account's characters on the select screen.
//
// Each character keeps his place from one login to the next, whatever happens to the others. A preference holds the
// places: a byte for each character in the order of their names, 1 + his place. So whoever comes, goes or is called
// otherwise shifts the bytes of the rest, and the three functions at the end put that right; each is called once the
// server has agreed.
#pragma once
#include "qv/net/cli/gc.h"
#include <vector>

enum UiCharSort : u32 {  // PREF_ENUM_CHAR_SORT_ORDER
    UI_CHAR_SORT_SLOT,
    UI_CHAR_SORT_NAME,
    UI_CHAR_SORT_PVP_FIRST,
    UI_CHAR_SORTS,
};

u32 UiCharSlotsCount();  // that the account has

// One for each place, and one for each character if there are more. Without a name: nobody stands there.
std::vector<CharacterSummary> UiCharSlotsGetSorted(UiCharSort sort);
u32 UiCharSlotsCountCharacters();  // how many there are

void UiCharSlotsAdd(const char16_t * name, u32 place);
void UiCharSlotsRename(const char16_t * oldName, const char16_t * newName);
void UiCharSlotsRemove(const char16_t * name);
