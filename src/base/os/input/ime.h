// ime.h - input methods (IMEs) for Chinese, Japanese, Korean and other composed text.
//
// Input methods cannot see the game's edit fields, since the game draws them itself. This layer keeps a copy of the
// focused field. The field reports its text and selection, the input method's changes are applied to the copy, and
// the result is sent back to the field as an input event (OS_INPUT_IME_COMPOSITION).
//
// If text services are available (textservice.h), they are used, and the game draws their candidate lists, which they
// report as events. Otherwise the host composes the text, and the operating system shows the candidates next to the
// field. Both use the same functions. Call all of them on the device window's thread.
#pragma once
#include "host/window/window.h"

enum ImeLanguage : u32 {
    IME_LANG_NONE,
    IME_LANG_KOR,
    IME_LANG_CHT,
    IME_LANG_CHS,
    IME_LANG_JPN,
};

ImeLanguage ImeGetUserLanguage();  // the language of the desktop

enum ImeAttribute : u32 {  // how to display a run of composed text
    ATTR_INPUT,
    ATTR_TARGET_CONVERTED,
    ATTR_CONVERTED,
    ATTR_TARGET_NOTCONVERTED,
    ATTR_INPUT_ERROR,
    ATTR_FIXEDCONVERTED,
    ATTR_OTHER,
};
struct ImeRun {  // a range of the field's text
    u32 start;
    u32 end;
    u32 attribute;  // ImeAttribute
};

// For the device window: before it is created, after it was created, and when it receives WM_DESTROY.
void ImeInitialize();
void ImeAttachWindow(HWindow window);
void ImeShutdown(HWindow window);
void ImeSetSystemUi(bool isEnabled);  // allows the operating system to draw candidates over the window

// For the focused edit field, which must report each change of its text or selection. While the input method is
// disabled, typed text still arrives as characters.
void ImeEnable(HWindow window);
void ImeDisable(HWindow window);
void ImeSetText(const char16_t * text, u32 chars);   // `chars` may include the terminator
u32 ImeSetSelection(u32 caret, u32 start, u32 end);  // returns `end`
void ImeSetTextExt(const HostRect & rect);           // in client coordinates; candidates are shown next to it

// The player's actions on candidates that the game draws.
void ImeCloseCandidates(u32 list);
void ImeSelectCandidate(u32 list, u32 candidate);
void ImeSelectCandidatePage(u32 list, u32 candidate);
void ImePageDown();
void ImePageUp();
void ImeCancelComposition();
void ImeCompleteComposition();
