// attriblist.h - the attributes of a character or a hero, with buttons to increase and decrease each. The list
// follows changes of the attributes.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 ATTRIB_LIST_NO_FRAME = FRAME_STYLE_EX;  // a style: without a panel border
void AttribListProc(const FrameMsg & msg);
void AttribListSetAgent(FrameId list, u32 agent);  // 0: empty
