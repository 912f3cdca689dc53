// crpages.h - the pages of the character creation. Each gets the context (crcontext.h) as its createParam; it shows
// the choices and changes them.
#pragma once
#include "qv/ui/game/charcreate/crcontext.h"

struct PageDone {};  // A double click has selected an option: continue with the next step.

void CrChapterProc(const FrameMsg & msg);  // Pages with cards
void CrProfessionProc(const FrameMsg & msg);
void CrSexProc(const FrameMsg & msg);
// Other pages
void CrAppearanceProc(const FrameMsg & msg);  // face, hair and skin
void CrHeightProc(const FrameMsg & msg);      // a slider beside the character
void CrColorsProc(const FrameMsg & msg);      // colours of the clothes
void CrNameProc(const FrameMsg & msg);
void CrStepsProc(const FrameMsg & msg);     // a button for each step
void CrDownloadProc(const FrameMsg & msg);  // pending downloads of the character's clothes
void CrLabelProc(const FrameMsg & msg);     // a heading before the scene; createParam: coded text
void CrCameraHelpProc(const FrameMsg & msg);
void CrNameGet(FrameId page, char16_t * name, u32 chars);
