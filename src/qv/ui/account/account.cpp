#include "qv/ui/account/account.h"

void ActFrCreateProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void ActFrEditProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void ActSkillOfferProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
