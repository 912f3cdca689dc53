// constuisound.h - the sounds of the interface, by file. Whoever makes a new one adds it here.
#pragma once
#include "host/types.h"

enum UiSound : u32 {
    UI_SOUND_CARD_APPEARS = 2211000,
    UI_SOUND_CARD_HOVER,
    UI_SOUND_SELECT,
    UI_SOUND_PAGE_CHANGE,       // from one page to the next
    UI_SOUND_STYLIST = 144759,  // a new look
    UI_SOUND_PRESS = 175328,    // on the select screen
};
