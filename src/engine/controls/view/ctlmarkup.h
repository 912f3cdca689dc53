// ctlmarkup.h - marked-up text: the markup language, and the layout of a text in a rectangle.
//
//     <br> <brx> <p>             line breaks of 1, 1.5 and 2 lines
//     <b> <u> <s>                bold, underlined, struck through
//     <c=@Warning> <c=#FF8000>   text colour, by name or as RRGGBB
//     <font=$Header1>            text style, by its tag
//     <indent> <li>              indentation; list item with a bullet
//     <a=7 text="/join">         link: its id, and a parameter for its handler. Also color= and hoverColor=
//     <img=0 size=(32,32)>       the control's first image, or fileId=: an image of the archive. Also halign=,
//                                consumeV=1 (no text beside the image), textFlow=0 (text below the image keeps its
//                                width), artSize=, viewPos=, viewSize=
//     <quote=5>                  the next 5 characters are plain text; without a number, the rest of the text
//
// Formats apply until the closing tag, such as "</b>". Tags are not case-sensitive.
//
// A text is parsed once, and then laid out for each requested size. Measuring, drawing and links use the same layout.
#pragma once
#include "base/rtl/owner.h"
#include "engine/frame/frame.h"
#include "engine/gr/fnt/grfont.h"
#include <string_view>
#include <vector>

struct CtlMarkupFormat {
    u32 color = 0;  // ARGB; 0: the text style's
    u32 fontFlags = 0;
    u32 linkColor = 0xFF64BEEB;
    u32 linkHoverColor = 0xFF78D2FF;
    u32 linkFontFlags = GR_FONT_UNDERLINE;

    // The following members are only set by tags.
    u32 style = FRAME_TEXT_STYLE_DEFAULT;
    u32 indent = 0;
    bool isLink = false;
    u32 linkId = 0;
    std::u16string_view linkParam;
};

struct CtlMarkupImage {
    HGrMaterial material = nullptr;
    FrameUvRect uvRect;
};

struct CtlMarkupLayout {  // rectangles are relative to the text's top left corner; y is 0 or negative
    struct Line {         // a part of a line with one format
        std::u16string_view text;
        Rect2f rect;
        const CtlMarkupFormat * format;
    };
    struct Image {
        CtlMarkupImage image;
        Rect2f rect;
        const CtlMarkupFormat * format;
    };
    Coord2f size = {0, 0};
    std::vector<Line> lines;
    std::vector<Image> images;
};

using CtlMaterials = std::vector<HandleOwner<HGrMaterial>>;
HGrMaterial CtlMarkupOpenImage(const char16_t * filename);  // the caller closes it

constexpr f32 LARGE_BREAK_LINES = 1.5f;  // distance of <brx>

class CtlMarkup {
public:
    struct Node {
        enum Type : u8 {
            TEXT,
            FORMAT,  // `format` applies to the following nodes
            BREAK,   // `lines`: distance in line heights
            BULLET,
            IMAGE,
        };
        enum Side : u8 {
            CENTRE = 1,
            LEFT,
            RIGHT,
        };
        Type type = TEXT;
        Side side = LEFT;
        bool takesFullWidth = false;     // no text beside the image
        bool restoresTextWidth = false;  // text below the image has the full width again
        u32 format = 0;
        f32 lines = 0;
        Coord2f size = {0, 0};
        CtlMarkupImage image;
        std::u16string_view text;
    };

    // The caller owns the text, which must stay valid as long as the markup is used. images: for "<img=N".
    void Read(std::u16string_view text, const CtlMarkupFormat & base, const CtlMaterials & images);
    void Clear();

    const std::vector<Node> & Nodes() const { return m_nodes; }
    const std::vector<CtlMarkupFormat> & Formats() const { return m_formats; }

private:
    friend class CtlMarkupReader;
    std::vector<Node> m_nodes;
    std::vector<CtlMarkupFormat> m_formats;
    CtlMaterials m_openedImages;  // opened by file id
};

struct CtlMarkupBullet {
    CtlMarkupImage image;
    Coord2f size = {0, 0};
    Coord2f offset = {0, 0};
};

constexpr f32 CTL_MARKUP_LINE_GAP = 2;  // pixels between lines; the same as in texts without markup

struct CtlMarkupOptions {
    bool isSingleLine = false;
    bool withoutLinks = false;
    const CtlMarkupBullet * bullet = nullptr;
};
// Uses the frame's text style.
void CtlMarkupCalcLayout(const CtlMarkup & markup, FrameId frame, const Coord2f & size,
                         const CtlMarkupOptions & options, CtlMarkupLayout * layout);
