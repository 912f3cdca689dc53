#include "qv/ui/game/inventory/gmgold.h"

u32  GmGoldGetMaxDeposit() { return 0; }
u32  GmGoldGetMaxWithdraw() { return 0; }
void GmGoldProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void GmGoldSetAmount(FrameId, u32) {}
void GmGoldEditProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void GmGoldEditFollow(FrameId, bool) {}
u32  GmGoldEditGetAmount(FrameId) { return 0; }
u32  GmGoldEditGetMax(FrameId) { return 0; }
void GmGoldEditSetAmount(FrameId, u32) {}
void GmGoldEditSetToMax(FrameId) {}
void GmGoldEditSetMax(FrameId, u32) {}
void GmGoldEditSetMin(FrameId, u32) {}
