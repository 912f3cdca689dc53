// ctlmarkup.h - the language of marked-up texts, and where such a text lies in a rectangle.
//
//     <br> <brx> <p>             a new line, one and a half lines or two lines lower
//     <b> <u> <s>                bold, underlined, struck out
//     <c=@Warning> <c=#FF8000>   a colour, by its name or as red, green and blue
//     <font=$Header1>            a text style, by its tag
//     <indent> <li>              further in; the same with a bullet, on a line of its own
//     <a=7 text="/join">         a link: its id, and words for whoever handles it. Also color= and hoverColor=
//     <img=0 size=(32,32)>       the control's first picture, or fileId=: any of the archive. Also halign=, consumeV=1 and
//                                textFlow=0 (whether text stands beside it, and returns below), artSize=, viewPos=, viewSize=
//     <quote=5>                  the next characters are no tags; without a number, all that follow
//
// Those of the lines 2 to 6 hold until their "</b>". Upper and lower case are the same.
//
// A text is read once, when it arrives, and then placed for each size that somebody asks about. Whoever measures, paints
// and makes links works from the same places.
#pragma once
#include "base/rtl/owner.h"
#include "engine/frame/frame.h"
#include "engine/gr/fnt/grfont.h"
#include <string_view>
#include <vector>

struct CtlMarkupFormat {
    u32 color = 0;  // ARGB; 0: that of the text style
    u32 fontFlags = 0;
    u32 linkColor = 0xFF64BEEB;
    u32 linkHoverColor = 0xFF78D2FF;
    u32 linkFontFlags = GR_FONT_UNDERLINE;

    // From here on only tags say something.
    u32 style = FRAME_TEXT_STYLE_DEFAULT;
    u32 indent = 0;
    bool isLink = false;
    u32 linkId = 0;
    std::u16string_view linkText;
};

struct CtlMarkupImage {
    HGrMaterial material = nullptr;
    FrameUvRect texels;
};

struct CtlMarkupLayout {  // rectangles from the text's top left corner: y is 0 and below
    struct Line {         // of one format; several may stand on one line of the text
        std::u16string_view text;
        Rect2f rect;
        const CtlMarkupFormat * format;
    };
    struct Picture {
        CtlMarkupImage picture;
        Rect2f rect;
        const CtlMarkupFormat * format;
    };
    Coord2f size = {0, 0};
    std::vector<Line> lines;
    std::vector<Picture> pictures;
};

using CtlMaterials = std::vector<HandleOwner<HGrMaterial>>;
HGrMaterial CtlMarkupOpenImage(const char16_t * filename);  // the caller closes it

class CtlMarkup {
public:
    struct Node {
        enum Type : u8 {
            TEXT,
            FORMAT,  // `format` holds from here on
            BREAK,   // by `lines` of the font's height
            BULLET,
            PICTURE,
        };
        enum Side : u8 {
            CENTRE = 1,
            LEFT,
            RIGHT,
        };
        Type type = TEXT;
        Side side = LEFT;
        bool isAlone = false;      // no text beside it
        bool textReturns = false;  // to the full width, below it
        u32 format = 0;
        f32 lines = 0;
        Coord2f size = {0, 0};
        CtlMarkupImage picture;
        std::u16string_view text;
    };

    // The text stays the caller's, as long as it is placed. pictures: for "<img=N".
    void Read(std::u16string_view text, const CtlMarkupFormat & base, const CtlMaterials & pictures);
    void Clear();

    const std::vector<Node> & Nodes() const { return m_nodes; }
    const std::vector<CtlMarkupFormat> & Formats() const { return m_formats; }

private:
    friend class CtlMarkupReader;
    std::vector<Node> m_nodes;
    std::vector<CtlMarkupFormat> m_formats;
    CtlMaterials m_files;  // pictures that the text itself names
};

struct CtlMarkupBullet {
    CtlMarkupImage picture;
    Coord2f size = {0, 0};
    Coord2f offset = {0, 0};
};

struct CtlMarkupOptions {
    bool isSingleLine = false;
    bool withoutLinks = false;
    const CtlMarkupBullet * bullet = nullptr;
};
// In the frame's text style.
void CtlMarkupCalcLayout(const CtlMarkup & markup, FrameId frame, const Coord2f & size,
                         const CtlMarkupOptions & options, CtlMarkupLayout * places);
