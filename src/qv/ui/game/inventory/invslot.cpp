#include "qv/ui/game/inventory/invslot.h"

void InvSlotProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void InvSlotSetItem(FrameId, u32) {}
u32  InvSlotGetItem(FrameId) { return 0; }
void InvSlotSetFlags(FrameId, InvSlotFlags) {}
void InvSlotSetKind(FrameId, InvSlotKind) {}
void InvSlotSetEquipMask(FrameId, u32) {}
void InvSlotSetKey(FrameId, u32) {}
void InvSlotSetTaken(FrameId, bool) {}
void InvSlotBeginUse(FrameId, GmDrag, HGrTexture) {}
