// ime.h - text that players compose: Chinese, Japanese, Korean, and whatever else an input method makes.
//
// The edit fields of the game are its own, so the input method cannot see them. This layer keeps a mirror of
// the focused one: the field tells its text and selection, the input method's work is mixed in here, and the
// whole comes back as an input event (OsInputType, OS_INPUT_IME_...) for the field to show. It stands in the
// stream of window messages as the input queue's OsInputMethod.
//
// Where text services are offered (textservice.h) they take over; else the host's composed text does. Either
// way the calls are the same. All of them run on the device window's thread.
#pragma once
#include "host/window.h"

enum ImeLanguage : u32 {
    IME_LANG_NONE,
    IME_LANG_KOR,
    IME_LANG_CHT,
    IME_LANG_CHS,
    IME_LANG_JPN,
};

enum ImeAttribute : u32 {  // how a run of composed text is to be shown
    ATTR_INPUT,
    ATTR_TARGET_CONVERTED,
    ATTR_CONVERTED,
    ATTR_TARGET_NOTCONVERTED,
    ATTR_INPUT_ERROR,
    ATTR_FIXEDCONVERTED,
    ATTR_OTHER,
};

// The device window's life: before it is made, after, and on its WM_DESTROY.
void ImeInitialize();
void ImeAttachWindow(HWindow window);
void ImeShutdown(HWindow window);
void ImeSetSystemUi(bool on);  // false: full screen, only the game itself can draw candidates

// The focused edit field. It says what it holds after each change of its own.
void ImeEnable(HWindow window);
void ImeDisable(HWindow window);
void ImeSetText(const char16_t * text, u32 chars);
u32  ImeSetSelection(u32 caret, u32 start, u32 end);  // gives the end
void ImeSetTextExt(HWindow  window,
                   HostRect rect);  // of its text, in the client area: candidates appear there

// What the player does with the candidates that the game draws.
void ImeCloseCandidates(u32 list);
void ImeSelectCandidate(u32 list, u32 candidate);
void ImeSelectCandidatePage(u32 list, u32 candidate);
void ImePageDown();
void ImePageUp();
void ImeCancelComposition();
void ImeCompleteComposition();
