#include "engine/frame/frameint.h"

void FrameKeyOnStack(Frame *) {}
void FrameKeyOnState(Frame *, u32) {}
void FrameKeyOnDestroy(Frame *) {}
void FrameInputInit() {}
void FrameInputShutdown() {}

bool    FrameSetFocus(FrameId) { return false; }
FrameId FrameGetFocus() { return FRAME_NONE; }
void    FrameRegisterKey(FrameId, u32, FrameKeyBits) {}
void    FrameUnregisterKey(FrameId, u32, FrameKeyBits) {}
void    FrameUnregisterKeys(FrameId) {}
void    FrameRegisterChars(FrameId, FrameKeyBits) {}
void    FrameUnregisterChars(FrameId) {}
void    FrameSetKeyRemap(u32, const u32 *) {}
void    FrameGetKeyRemap(u32, u32 *) {}
bool    FrameKeyRemapEnum(u32, u32 *, u32 *) { return false; }
