#include "qv/ui/store/storecatalog.h"

void StoreCatalogProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void StoreCatalogReset(FrameId /*page*/) {}
