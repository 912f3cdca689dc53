// ime.h - text that players compose: Chinese, Japanese, Korean, and whatever else an input method makes.
//
// The edit fields of the game are its own, so the input method cannot see them. This layer keeps a mirror of
// the focused one: the field tells its text and selection, the input method's work is mixed in here, and the
// whole comes back as an input event for the field to show (OS_INPUT_IME_COMPOSITION).
//
// Where text services are offered (textservice.h) they take over, and their candidates come as events too,
// for the game to draw. Else the text is what the host composes, and the system shows the candidates beside
// the field. Either way the calls are the same. All of them run on the device window's thread.
#pragma once
#include "host/window/window.h"

enum ImeLanguage : u32 {
    IME_LANG_NONE,
    IME_LANG_KOR,
    IME_LANG_CHT,
    IME_LANG_CHS,
    IME_LANG_JPN,
};

ImeLanguage ImeGetUserLanguage();  // that of the desktop

enum ImeAttribute : u32 {  // how a run of composed text is to be shown
    ATTR_INPUT,
    ATTR_TARGET_CONVERTED,
    ATTR_CONVERTED,
    ATTR_TARGET_NOTCONVERTED,
    ATTR_INPUT_ERROR,
    ATTR_FIXEDCONVERTED,
    ATTR_OTHER,
};
struct ImeRun {  // places in the whole text
    u32 start;
    u32 end;
    u32 attribute;  // ImeAttribute
};

// The device window's life: before it is made, after, and on its WM_DESTROY.
void ImeInitialize();
void ImeAttachWindow(HWindow window);
void ImeShutdown(HWindow window);
void ImeSetSystemUi(bool on);  // the system may draw candidates over the window

// The focused edit field. It says what it holds after each change of its own. While composing is disabled,
// what the player types still comes as characters.
void ImeEnable(HWindow window);
void ImeDisable(HWindow window);
void ImeSetText(const char16_t * text, u32 chars);   // may count its terminator
u32 ImeSetSelection(u32 caret, u32 start, u32 end);  // gives the end
void ImeSetTextExt(const HostRect & rect);           // in the client area; candidates appear beside it

// What the player does with the candidates that the game draws.
void ImeCloseCandidates(u32 list);
void ImeSelectCandidate(u32 list, u32 candidate);
void ImeSelectCandidatePage(u32 list, u32 candidate);
void ImePageDown();
void ImePageUp();
void ImeCancelComposition();
void ImeCompleteComposition();
