// textclient.h - the client of text services (textservice.h). Only the input method layer (ime.cpp) calls it.
//
// If TextClientStart returns false, no text services are available, and no other function may be called.
#pragma once
#include "base/os/input/imeevent.h"

bool TextClientStart(HWindow window);
void TextClientStop();  // afterwards no events are posted

void TextClientSetFocused(bool isFocused);  // whether an edit field has the focus
void TextClientRefocus();                   // the window has regained the focus
bool TextClientConsumeKey(const HostMessage & message);
void TextClientSetSystemUi(bool isEnabled);

void TextClientSetText(const char16_t * text, u32 chars);
void TextClientSetSelection(u32 caret, u32 start, u32 end);
void TextClientSetRect(const HostRect & rect);

void TextClientCloseCandidates();
void TextClientSelectCandidate(u32 candidate);
void TextClientEndComposition();
