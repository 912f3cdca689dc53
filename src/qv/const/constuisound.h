// constuisound.h - the sound files of the interface. Add new ones here.
#pragma once
#include "host/types.h"

enum UiSound : u32 {
    UI_SOUND_CARD_APPEARS = 2211000,
    UI_SOUND_CARD_HOVER,
    UI_SOUND_SELECT,
    UI_SOUND_PAGE_CHANGE,
    UI_SOUND_STYLIST = 144759,  // a change of appearance
    UI_SOUND_PRESS = 175328,    // in the character selection
};
