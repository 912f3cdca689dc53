// uitext.h - gives the frames and the text system what consttext.h lists: fonts, styles, and where the texts are.
//
// The files before the languages are chosen, fonts and styles before the texts' size.
#pragma once
#include "engine/text/text.h"

void UiTextRegisterFonts();
void UiTextRegisterStyles();
void UiTextRegisterFiles(TextDownloadProc download);  // asked for each file of texts when it is first needed

// Texts, and all that is as large as they, have the size that the player has chosen. Beyond the usual screens they grow
// with theirs; on a small one they are no larger than leaves room for the windows.
void UiTextFitScreen();      // to be called when either changes
bool UiTextHasSizeChoice();  // false: the screen is small
f32 UiTextGetScreenScale();  // how much the screen alone adds: 1 on a usual one
