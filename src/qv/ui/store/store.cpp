#include "qv/ui/store/store.h"

void StoreProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
