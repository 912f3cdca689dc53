#include "qv/ui/char/uipregame.h"

void UiPregameProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
