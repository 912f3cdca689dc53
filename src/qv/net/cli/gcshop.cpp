#include "qv/net/cli/gcshop.h"

void GcShopGetOffer() {}
