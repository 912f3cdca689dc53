// uitext.h - registers the fonts, text styles and text files of consttext.h with the frames and the text system.
//
// Register the files before a language is set, and fonts and styles before the text size.
#pragma once
#include "engine/text/text.h"

void UiTextRegisterFonts();
void UiTextRegisterStyles();
void UiTextRegisterFiles(TextDownloadProc download);  // download: called when a text file is first needed

// The text size, which scales the whole interface, is the player's choice. It grows on screens of high resolution,
// and is limited on small ones, so that the windows fit.
void UiTextFitScreen();      // call it when the choice or the screen changes
bool UiTextHasSizeChoice();  // false: the screen is too small
f32 UiTextGetScreenScale();  // the factor due to the screen's resolution alone; 1 up to 1200 lines
