#include "qv/ui/game/attributes/attriblist.h"

void AttribListProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void GmTipCharAttribProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
