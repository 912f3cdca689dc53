// uictltext.h - texts in the game's skin: labels, headings, selectable lines, values in a box, bullets.
//
// Their functions are those of their base classes in ctltext.h and ctltextselectable.h. createParam: coded text.
#pragma once
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"

// A section heading; with CTLTEXT_STYLE_MIDDLE it has space above and below.
void UiCtlLabelProc(const FrameMsg & msg);
void UiCtlSmallLabelProc(const FrameMsg & msg);  // the label of a control
void UiCtlTitleProc(const FrameMsg & msg);       // the title of a page, on a banner
void UiCtlTextSelectableProc(const FrameMsg & msg);

// Fades out while the mouse is over a sibling, which it would cover.
void UiCtlTextShyProc(const FrameMsg & msg);
void UiCtlTextShySetWatched(FrameId text, u32 childCode);

// A name at the left and its value, in a box, at the right.
void UiCtlStatProc(const FrameMsg & msg);  // no createParam
void UiCtlStatSetName(FrameId stat, const CodedChar * text);
void UiCtlStatSetText(FrameId stat, const CodedChar * text);
void UiCtlStatSetNumber(FrameId stat, i32 number);
void UiCtlStatValueProc(const FrameMsg & msg);  // only the box

void UiCtlBulletProc(const FrameMsg & msg);  // for an objective
void UiCtlBulletSetDone(FrameId bullet, bool isDone);
