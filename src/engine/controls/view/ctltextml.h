// ctltextml.h - a text with marks in it: colours, fonts, bullets, pictures, and links that the player can press.
//
// ctlmarkup.h tells the language. Links and the pictures in them are frames of their own; one that goes on in the next
// line has a piece in each, and any of them stands for all.
//
// A text comes from anywhere: whatever is wrong in it is left out, and named in the log.
#pragma once
#include "engine/controls/ctlnotify.h"
#include <string>

constexpr u32 CTLTEXTML_STYLE_SINGLE_LINE = 0x2000;
constexpr u32 CTLTEXTML_STYLE_EXTRACT_LINKS = 0x4000;  // does not show them: the parent gets their texts
constexpr u32 CTLTEXTML_STYLE_ON_PRESS = 0x8000;       // links act when the button goes down, not up

struct CtlTextMlLink {
    u32 id;  // of its tag; the pieces of a link in two colours have the same
    const char16_t * text;
};
struct CtlTextMlLinks {  // told with HAND_OUT_LINKS
    u32 count;
    const CtlTextMlLink * links;
};
struct TextRewriteQuery {  // it may be changed before it is shown; it ends with a zero
    TArray<char16_t> & text;
};

void CtlTextMlProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextMlSetCodedText(FrameId text, const CodedChar * codedText);
// With pictures for its tags "<img=0" to "<img=N": names of files.
void CtlTextMlSetCodedTextImages(FrameId text, const CodedChar * codedText, u32 count,
                                 const char16_t * const * filenames);
void CtlTextMlSetDecodeNotify(FrameId text, bool notify);  // whether the parent is asked to rewrite texts
void CtlTextMlRefresh(FrameId text);                       // ... and is asked again

void CtlTextMlSetColor(FrameId text, u32 color);          // ARGB; 0: that of the text style
void CtlTextMlSetTextFlags(FrameId text, u32 fontFlags);  // GR_FONT_...
void CtlTextMlSetLinkColor(FrameId text, u32 color);
void CtlTextMlSetLinkHoverColor(FrameId text, u32 color);
void CtlTextMlSetLinkTextFlags(FrameId text, u32 fontFlags);

const CodedChar * CtlTextMlGetCodedText(FrameId text);        // null without one; both until it changes
const char16_t * CtlTextMlGetDecodedText(FrameId text);       // with its tags; empty while it is not there
std::u16string CtlTextMlGetLinkText(FrameId text, u32 link);  // as it is shown
std::u16string CtlTextMlGetLinkParamText(FrameId text, u32 link);  // what its tag says in text="..."

// The bullet before a "<li>", for all texts. A part of a file, in pixels; null: none.
struct CtlTextMlBullet {
    const char16_t * filename = nullptr;
    Coord2f artSize = {};  // of the whole file
    Coord2f viewPosition = {};
    Coord2f viewSize = {};
    Coord2f offset = {};  // from the text's line
};
void CtlTextMlSetBulletArt(const CtlTextMlBullet & bullet);
