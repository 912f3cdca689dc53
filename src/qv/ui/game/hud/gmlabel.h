// gmlabel.h - large words in the middle of the screen: where one has arrived, or what a scene is called. They fade in, stay
// and fade away; a new one sends the old ones off.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

struct Label {
    const CodedChar * title;
    const CodedChar * subtitle = nullptr;
    bool isSubtitleLarge = false;
    f32 seconds = 0;  // 0: the usual time
    u32 color = 0;    // ARGB; 0: the usual one
};
FrameId LabelShow(FrameId parent, u32 childCode, const Label & label);
void LabelShowMapName(FrameId view, u32 childCode);
void LabelClearAll();
