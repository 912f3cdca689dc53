#include "qv/ui/store/storecontrols.h"

void        StorePlayClick() {}
HGrMaterial StoreMaterialFromFile(u32 /*file*/, bool /*isGrey*/) { return {}; }
FrameId     StoreDividerCreate(FrameId /*parent*/, u32 /*childCode*/) { return {}; }
void        StoreEditFilterProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StorePanelProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StoreHoverFrameProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StorePriceTextProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StorePriceTextSet(FrameId /*text*/, const StorePrice & /*price*/) {}
void        StoreTabBtnProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StoreTabBtnClick(FrameId /*btn*/) {}
void        StoreTabBtnSetGlow(FrameId /*btn*/, bool /*isGlowing*/) {}
void        StoreTabBtnSetChecked(FrameId /*btn*/, bool /*isChecked*/) {}
void        StoreCaptionBadgeProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StoreFlyingPictureProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StoreTotalsProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StoreTotalsSet(FrameId /*totals*/, const GcShopTotals & /*amounts*/) {}
void        StoreErrorLineProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void        StoreErrorLineSet(FrameId /*line*/, bool /*isWrong*/) {}
