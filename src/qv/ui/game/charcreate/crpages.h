// crpages.h - the pages of the creation screen. Each gets the choices (crcontext.h) as its createParam, shows them, and
// changes them.
#pragma once
#include "qv/ui/game/charcreate/crcontext.h"

struct PageDone {};  // the player has chosen by a double click

void CrChapterProc(const FrameMsg & msg);  // these three show cards
void CrProfessionProc(const FrameMsg & msg);
void CrSexProc(const FrameMsg & msg);
void CrLookProc(const FrameMsg & msg);    // small heads to choose from
void CrHeightProc(const FrameMsg & msg);  // a slider beside the figure
void CrColorsProc(const FrameMsg & msg);  // of the clothes
void CrNameProc(const FrameMsg & msg);
void CrStepsProc(const FrameMsg & msg);     // a button for each page
void CrDownloadProc(const FrameMsg & msg);  // what is not there yet
void CrCameraHelpProc(const FrameMsg & msg);
void CrNameGet(FrameId page, char16_t * name, u32 chars);
