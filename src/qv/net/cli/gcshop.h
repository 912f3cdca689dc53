// gcshop.h - what the shop's server is asked. The answers are events, as all others are (gc.h).
#pragma once
#include "host/types.h"

struct GcShopOffer {  // GC_EVENT_OFFER
    u32 result;
    u32 flags;  // what the select screen shows of the shop (uichoffer.h)
};
void GcShopGetOffer();
