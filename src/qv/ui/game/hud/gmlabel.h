// gmlabel.h - large titles in the middle of the screen: the name of the map after arrival, or of a cinematic. They
// fade in and out; a new title fades out the previous ones.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

struct Label {
    const CodedChar * title;
    const CodedChar * subtitle = nullptr;
    bool isSubtitleLarge = false;
    f32 seconds = 0;  // until the fade-out; 0: default
    u32 color = 0;    // ARGB; 0: default
};
FrameId LabelShow(FrameId parent, u32 childCode, const Label & label);
void LabelShowMapName(FrameId view, u32 childCode);
void LabelClearAll();
