// constemb.h - texts that are compiled into the program, for errors while no content is available.
#pragma once
#include "host/types.h"

enum ConstEmbText : u32 {
    CONST_TEXT_STILL_RUNNING = 11,
    CONST_TEXT_INSTALL_FIRST = 27,  // fifteen texts, in the order of InText
    CONST_TEXT_PRODUCT = 52,
    CONST_TEXT_YES,
    CONST_TEXT_NO,
    CONST_TEXT_OK,
    CONST_TEXT_CONTINUE,
    CONST_TEXT_VIDEO_CARD,
    CONST_TEXT_DRIVER_ERROR,
    CONST_TEXT_NO_DISPLAY,
    CONST_TEXT_NO_DISPLAY_MODE,
};
const char * ConstTextEmbGet(u32 text);  // UTF-8
