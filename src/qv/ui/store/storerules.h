// storerules.h - which products the player may buy, given what his account has and what else he wants.
//
// The rules are pure: they see an account and a cart, and change neither. storecart.h is what pages call.
#pragma once
#include "qv/ui/store/storecart.h"

// How many the cart may hold beside what it holds now; with `without`, as if it held none of that product.
u32 StoreRuleUnits(const StoreAccount & account, const StoreCart & cart, u32 product,
                   u32 without = STORE_PRODUCT_NONE);
StoreRefusal StoreRuleCanAdd(const StoreAccount & account, const StoreCart & cart, u32 product);
