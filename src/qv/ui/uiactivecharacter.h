// uiactivecharacter.h - the character that the player has selected, and its summary: appearance, level and last
// location. The login server stores the summary for the character selection.
#pragma once
#include "qv/char/chsummary.h"
#include "qv/ui/uitravel.h"

struct UiPlayerCharacter;

UiPlayerCharacter UiGetPlayerCharacter(const char16_t * name);

class UiActiveCharacter {
public:
    void Select(const UiPlayerCharacter & player, const NetKey & account);
    void Forget();  // from now on, changed preferences no longer belong to this character

    // NO_MAP: the last location, unless a command-line switch requests another one
    UiTravelTarget GetEntryTarget(u32 map) const;
    void SaveSummary(u32 map = NO_MAP, u32 location = 0);  // NO_MAP: the current map; ignores `location`

private:
    UiTravelTarget GetLastLocation() const;

    CharSummary m_summary;
};
