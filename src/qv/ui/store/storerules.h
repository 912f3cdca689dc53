// storerules.h - the rules for what a player can buy, depending on the account and the cart. Pages use storecart.h.
#pragma once
#include "qv/ui/store/storecart.h"

// How many more units the cart can take. The units of `ignoredProduct` are treated as if they were not in the cart.
u32 StoreRuleGetAddableCount(const StoreAccount & account, const StoreCart & cart, u32 product,
                             u32 ignoredProduct = STORE_PRODUCT_NONE);
StoreRefusal StoreRuleGetRefusal(const StoreAccount & account, const StoreCart & cart, u32 product);
