// textclient.h - the program as a client of text services (textservice.h); the input method layer alone calls.
//
// TextClientStart gives false where no services are offered, and nothing else may be called then.
#pragma once
#include "base/os/input/imeevent.h"

bool TextClientStart(HWindow window);
void TextClientStop();  // from here on no event is posted

void TextClientFocus(bool on);  // on: the mirror of the edit field is what the player types into
void TextClientRefocus();       // the window has the focus again
bool TextClientConsumeKey(const HostMessage & message);
void TextClientSetSystemUi(bool on);

void TextClientSetText(const char16_t * text, u32 chars);
void TextClientSetSelection(u32 caret, u32 start, u32 end);
void TextClientSetRect(const HostRect & rect);

void TextClientCloseCandidates();
void TextClientSelectCandidate(u32 candidate);
void TextClientEndComposition();
