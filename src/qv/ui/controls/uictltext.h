// uictltext.h - the game's texts: labels, headings, lines that can be chosen, values in a box, links.
//
// Each takes the functions of what it stands on: ctltext.h, ctltextselectable.h, ctltextbtn.h. createParam: coded text.
#pragma once
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"

// Heads what follows; with CTLTEXT_STYLE_MIDDLE it has air around it.
void UiCtlLabelProc(const FrameMsg & msg);
void UiCtlSmallLabelProc(const FrameMsg & msg);  // beside a control
void UiCtlTitleProc(const FrameMsg & msg);       // heads a page, on a banner
void UiCtlTextSelectableProc(const FrameMsg & msg);

// Grows pale while the pointer is over the parent's child of this code.
void UiCtlTextShyProc(const FrameMsg & msg);
void UiCtlTextShySetWatched(FrameId text, u32 childCode);

// A name at the left and its value, in a box, at the right.
void UiCtlStatProc(const FrameMsg & msg);  // no createParam
void UiCtlStatSetName(FrameId stat, const CodedChar * text);
void UiCtlStatSetText(FrameId stat, const CodedChar * text);
void UiCtlStatSetNumber(FrameId stat, i32 number);
void UiCtlStatValueProc(const FrameMsg & msg);  // the box alone

void UiCtlBulletProc(const FrameMsg & msg);  // before a task
void UiCtlBulletSetDone(FrameId bullet, bool isDone);
