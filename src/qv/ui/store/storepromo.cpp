#include "qv/ui/store/storepromo.h"

void StorePromoProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
