// attriblist.h - the attributes of a character or a hero, each with a button to raise it and one to lower it.
//
// The list costs nothing while it shows nobody. It follows the agent's attributes by itself.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 ATTRIB_LIST_NO_FRAME = FRAME_STYLE_EX;  // a style: without a rim around it
void AttribListProc(const FrameMsg & msg);
void AttribListSetAgent(FrameId list, u32 agent);  // 0: nobody
