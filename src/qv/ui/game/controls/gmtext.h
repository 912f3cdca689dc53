// gmtext.h - escaping and colouring of texts with markup, and edit controls for use while the game runs.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

// Shows the text literally, without effect of any markup in it.
const CodedChar * GmEscapeMarkup(const char16_t * text);
// For texts with markup. Returns the text unchanged if isColored is false.
constexpr char16_t GM_COLOR_QUEST[] = u"<c=@Quest>", GM_COLOR_WARNING[] = u"<c=@Warning>";
const CodedChar * GmColorText(const CodedChar * text, const char16_t * colorTag, bool isColored);

// An edit control (uictledit.h) that returns the keyboard focus to the game after Enter, Escape or Tab, and when the
// player clicks a button. Class flags: keys after which it keeps the focus.
constexpr u32 GM_EDIT_KEEP_FOCUS_ON_ENTER = 0x1;
constexpr u32 GM_EDIT_KEEP_FOCUS_ON_ESCAPE = 0x2;
constexpr u32 GM_EDIT_KEEP_FOCUS_ON_TAB = 0x4;
void GmEditProc(const FrameMsg & msg);
