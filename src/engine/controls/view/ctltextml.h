// ctltextml.h - a marked-up text with colours, fonts, bullets, images and links.
//
// ctlmarkup.h describes the markup. Each link is a frame of its own. A link that continues in the next line has a
// frame in each line, and all of them act as one link.
//
// Texts can come from anyone: errors in the markup are logged and skipped.
#pragma once
#include "engine/controls/ctlnotify.h"
#include <string>

constexpr u32 CTLTEXTML_STYLE_SINGLE_LINE = 0x2000;
// Removes links from the text, and sends CtlTextMlLinks to the parent.
constexpr u32 CTLTEXTML_STYLE_EXTRACT_LINKS = 0x4000;
constexpr u32 CTLTEXTML_STYLE_ON_PRESS = 0x8000;  // links are activated by the press, not the release

struct CtlTextMlLink {
    u32 id;  // from the tag; several parts of one link have the same id
    const char16_t * text;
};
struct CtlTextMlLinks {  // sent to the parent with CTLTEXTML_STYLE_EXTRACT_LINKS
    u32 count;
    const CtlTextMlLink * links;
};
struct TextRewriteQuery {  // the parent may change the text before it is displayed; terminated by 0
    TArray<char16_t> & text;
};

void CtlTextMlProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextMlSetCodedText(FrameId text, const CodedChar * codedText);
// filenames: images for the tags "<img=0" to "<img=N".
void CtlTextMlSetCodedTextImages(FrameId text, const CodedChar * codedText, u32 count,
                                 const char16_t * const * filenames);
void CtlTextMlSetDecodeNotify(FrameId text, bool notify);  // enables TextRewriteQuery
void CtlTextMlRefresh(FrameId text);                       // sends TextRewriteQuery again

void CtlTextMlSetColor(FrameId text, u32 color);          // ARGB; 0: the text style's
void CtlTextMlSetTextFlags(FrameId text, u32 fontFlags);  // GR_FONT_...
void CtlTextMlSetLinkColor(FrameId text, u32 color);
void CtlTextMlSetLinkHoverColor(FrameId text, u32 color);
void CtlTextMlSetLinkTextFlags(FrameId text, u32 fontFlags);

const CodedChar * CtlTextMlGetCodedText(FrameId text);  // null if there is none; valid until the text changes
const char16_t * CtlTextMlGetDecodedText(FrameId text);            // with its tags; empty until it is decoded
std::u16string CtlTextMlGetLinkText(FrameId text, u32 link);       // the displayed text
std::u16string CtlTextMlGetLinkParamText(FrameId text, u32 link);  // the text attribute of the link's tag

// The bullet before a "<li>", for all texts. null: none.
struct CtlTextMlBullet {
    const char16_t * filename = nullptr;
    Coord2f artSize = {};       // pixels; size of the whole file
    Coord2f viewPosition = {};  // pixels; position of the bullet in the file
    Coord2f viewSize = {};
    Coord2f offset = {};  // offset from the default position
};
void CtlTextMlSetBulletArt(const CtlTextMlBullet & bullet);
