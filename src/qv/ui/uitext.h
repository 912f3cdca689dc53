// uitext.h - gives the frames and the text system what consttext.h lists: fonts, styles, and where the texts are.
//
// Once, when the interface starts, after the size of its text is chosen.
#pragma once
#include "engine/text/text.h"

void UiTextRegisterFonts();
void UiTextRegisterStyles();
void UiTextRegisterFiles(TextDownloadProc download);  // asked for each file of texts when it is first needed
