/*
 * Builds two open-addressing tables over the same keywords, one by text and one by value, and
 * looks keywords up in them. Only as many characters are hashed as the shortest keyword has, so a
 * keyword is found even if other text follows directly. A table must be built before any lookup,
 * since the masks depend on its size.
 */
#include "base/services/tokentable.h"
#include "base/rtl/str.h"
#include <bit>

void TokenTableBuild(TokenTable * table, u32 count, const Token * tokens) {
    ASSERT(count);
    table->hashLength = StrLen(tokens[0].text);
    for (u32 i = 1; i < count; ++i) table->hashLength = std::min(table->hashLength, StrLen(tokens[i].text));
    ASSERT(table->hashLength);

    table->textSlots.Clear();
    // Five keywords give bit_ceil(10) = 16 slots and a mask of 15. Zeroed slots have a null text,
    // which marks them as free, and since some stay free, every probe ends.
    table->textSlots.SetCountZero(std::bit_ceil(2 * count));
    table->valueSlots.Clear();
    table->valueSlots.SetCountZero(table->textSlots.Count());
    const u32 mask = table->textSlots.Count() - 1;
    for (u32 i = 0; i < count; ++i) {
        const u32 hash = StrHashI(tokens[i].text, table->hashLength);
        u32 slotIndex = hash & mask;
        while (table->textSlots[slotIndex].text) slotIndex = (slotIndex + 1) & mask;
        table->textSlots[slotIndex] = {tokens[i].text, tokens[i].value, hash, StrLen(tokens[i].text)};
        // The cast makes negative values usable: -1 starts at the last slot.
        slotIndex = static_cast<u32>(tokens[i].value) & mask;
        while (table->valueSlots[slotIndex].text) slotIndex = (slotIndex + 1) & mask;
        table->valueSlots[slotIndex] = tokens[i];
    }
}

enum KeywordMatch : bool {
    MATCH_BEGINNING,
    MATCH_WHOLE_TEXT
};

// Returns the first keyword that matches the text.
static const TokenTable::Slot * FindSlot(const TokenTable & table, const char16_t * text,
                                         KeywordMatch match) {
    const u32 mask = table.textSlots.Count() - 1;
    const u32 hash = StrHashI(text, table.hashLength);
    for (u32 slotIndex = hash & mask; table.textSlots[slotIndex].text; slotIndex = (slotIndex + 1) & mask) {
        const TokenTable::Slot & slot = table.textSlots[slotIndex];
        // The hash covers only the first characters, so the text must be compared too. With "col"
        // added before "color", the beginning of "color" matches "col"; longer keywords must
        // therefore be added first.
        if (slot.hash == hash &&
            !StrCmpI(slot.text, text, match == MATCH_WHOLE_TEXT ? STR_UNBOUND : slot.length))
            return &slot;
    }
    return nullptr;
}

bool TokenTableMatch(const TokenTable & table, const char16_t ** cursor, i32 * value) {
    const TokenTable::Slot * slot = FindSlot(table, *cursor, MATCH_BEGINNING);
    *value = slot ? slot->value : -1;
    // Without a match, the cursor does not move. As -1 can also be the value of a keyword, only
    // the result tells the cases apart.
    if (slot) *cursor += slot->length;
    return slot != nullptr;
}

bool TokenTableFind(const TokenTable & table, const char16_t * word, i32 * value) {
    const TokenTable::Slot * slot = FindSlot(table, word, MATCH_WHOLE_TEXT);
    *value = slot ? slot->value : -1;
    return slot != nullptr;
}

const char16_t * TokenTableFindText(const TokenTable & table, i32 value) {
    const u32 mask = table.valueSlots.Count() - 1;
    u32 slotIndex = static_cast<u32>(value) & mask;
    // Stops at the value or at a free slot, whose null text is then the result.
    while (table.valueSlots[slotIndex].text && table.valueSlots[slotIndex].value != value)
        slotIndex = (slotIndex + 1) & mask;
    return table.valueSlots[slotIndex].text;
}
