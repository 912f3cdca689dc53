// attexts.h - the kinds of texts over agents. The game view makes them with the events of gameevents.h as createParam.
#pragma once
#include "engine/frame/frame.h"

void AtNamePlateProc(const FrameMsg & msg);
void AtPartyTextProc(const FrameMsg & msg);  // const GmPartyText *
void AtBubbleProc(const FrameMsg & msg);
void AtFloatTextProc(const FrameMsg & msg);
void AtFloatNumberProc(const FrameMsg & msg);
void AtFloatModelTextProc(const FrameMsg & msg);
