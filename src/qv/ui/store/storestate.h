// storestate.h - the pages of the store's window, also used by its backdrop.
#pragma once
#include "host/types.h"

enum StoreState : u32 {
    STORE_STATE_CHECKOUT,
    STORE_STATE_PURCHASE_DONE,
    STORE_STATE_NEW_LOGIN,
    STORE_STATE_NEW_PERSON,
    STORE_STATE_LINK,
    STORE_STATE_LINK_LOGIN,
    STORE_STATE_PHONE,
    STORE_STATE_PROMO,
    STORE_STATE_START,
    STORE_STATE_CHAPTERS,
    STORE_STATE_EXTRAS,
    STORE_STATES,
    STORE_STATE_SUBMIT = STORE_STATES,  // as the next state: the form is complete, and its button sends it
    STORE_STATE_FIRST_CATEGORY = STORE_STATE_CHAPTERS,
};
