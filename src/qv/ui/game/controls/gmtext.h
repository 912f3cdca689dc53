// gmtext.h - words that other people wrote, words in colours, and fields to type into while the world goes on.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

// For marked-up texts: whatever is in it is shown, and nothing of it acts.
const CodedChar * GmEscapeMarkup(const char16_t * text);
// For them, too: in a colour, if that is wanted.
constexpr char16_t GM_COLOR_QUEST[] = u"<c=@Quest>", GM_COLOR_WARNING[] = u"<c=@Warning>";
const CodedChar * GmColored(const CodedChar * text, const char16_t * color, bool isWanted);

// An edit in the skin (uictledit.h) that gives the keys back to the game when the player is done: by Enter, Escape or
// Tab, or when he clicks a button. Class flags: not by these.
constexpr u32 GM_EDIT_KEEPS_ENTER = 0x1;
constexpr u32 GM_EDIT_KEEPS_ESCAPE = 0x2;
constexpr u32 GM_EDIT_KEEPS_TAB = 0x4;
void GmEditProc(const FrameMsg & msg);
