#include "qv/ui/store/storedetails.h"

void             StoreDetailsProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void             StoreDetailsShow(FrameId /*details*/, u32 /*product*/) {}
void             StoreProductListProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void             StoreSkillListProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
StoreSkillCounts StoreSkillListShow(FrameId /*list*/, u32 /*product*/) { return {}; }
