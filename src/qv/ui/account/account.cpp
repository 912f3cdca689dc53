#include "qv/ui/account/account.h"

void ActFrLoginProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void ActFrCreateProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void ActFrEditProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void ActDlgAuthProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void ActSkillOfferProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
