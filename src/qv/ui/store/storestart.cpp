#include "qv/ui/store/storestart.h"

void   StoreCategoriesProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void   StoreStartPageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void   StoreNavBarProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
Rect2f StoreNavBarGetCartRect(FrameId /*bar*/) { return {}; }
void   StoreNavBarClose(FrameId /*bar*/) {}
void   StoreNavBarSetGlow(FrameId /*bar*/, bool /*isGlowing*/) {}
void   StoreCartListProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void   StoreTileProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void   StoreTileSetShown(FrameId /*tile*/, u32 /*product*/) {}
