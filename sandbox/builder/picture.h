// picture.h - a topic's pictures: painted with Cairo, or by a function from a place to a colour.
//
//     Canvas canvas(64, 16);                                     // four cells of 16 x 16
//     for (u32 i = 0; i < 4; ++i) {
//         const CanvasCell cell(&canvas, i, 16, 16);             // its corner is the origin, its sides are the clip
//         PaintRounded(canvas, 1, 1, 14, 14, 3);
//         PaintFill(canvas, i == 3 ? COLOR_DISABLED : COLOR_RAISED);
//     }
//     PictureWrite(134723, canvas);
//
// All flat pictures share the colours and shapes below, so that they look like one hand's work. ./content sheet
// TOPIC shows a topic's pictures on one page.
#pragma once
#include "sandbox/builder/content.h"
#include "sandbox/builder/paint.h"
#include <cairo.h>
#include <functional>
#include <vector>

// --- colours and shapes

enum Color : u32 {  // 0xRRGGBB
    COLOR_BODY = 0x171B22,
    COLOR_WELL = 0x0C0F14,
    COLOR_RAISED = 0x2B323D,
    COLOR_RIM = 0x8A7346,
    COLOR_OUTLINE = 0x000000,
    COLOR_GOLD = 0xD9BE7C,  // hot, chosen, default
    COLOR_DISABLED = 0x3A3D42,
};

void PaintColor(cairo_t * cairo, u32 color, f64 alpha = 1);  // for what is painted next
void PaintKeep(cairo_t * cairo, u32 color, f64 alpha = 1);   // fills the path, which stays for the next call
void PaintFill(cairo_t * cairo, u32 color, f64 alpha = 1);   // fills it and ends it, as PaintStroke does
void PaintStroke(cairo_t * cairo, f64 width, u32 color, f64 alpha = 1);
void PaintRounded(cairo_t * cairo, f64 x, f64 y, f64 width, f64 height, f64 radius);  // adds to the path
void PaintText(cairo_t * cairo, f64 x, f64 y, f64 size, const char * text);           // its middle is at x, y

// --- pictures

struct Picture {
    u32              width;
    u32              height;
    std::vector<u32> argb;  // rows from the top; colours are not multiplied by alpha
};

class Canvas {  // clear at first
public:
    Canvas(u32 width, u32 height);
    ~Canvas();
    Canvas(const Canvas &) = delete;
    Canvas & operator=(const Canvas &) = delete;

        operator cairo_t *() const { return m_cairo; }
    u32 Width() const { return m_width; }
    u32 Height() const { return m_height; }

    // Clear texels take their neighbours' colour, so that no dark seam shows where edges are smoothed.
    operator Picture() const;

private:
    u32       m_width;
    u32       m_height;
    cairo_t * m_cairo;
};

class CanvasCell {  // cells run from the top left, row by row, as many a row as fit
public:
    CanvasCell(Canvas * canvas, u32 index, u32 width, u32 height);
    ~CanvasCell() { cairo_restore(m_cairo); }
    CanvasCell(const CanvasCell &) = delete;
    CanvasCell & operator=(const CanvasCell &) = delete;

private:
    cairo_t * m_cairo;
};

// u, v: the middle of a texel, 0 to 1 from the top left. A little noise hides the steps of slow changes.
Picture PicturePaint(u32 width, u32 height, const std::function<Paint(f32 u, f32 v)> & paint,
                     bool hasNoise = true);

enum PictureKind : u8 {
    PICTURE_FLAT,  // every texel as painted, one level: the interface
    PICTURE_LEVELS,  // every texel as painted, all levels: where blocks would show, or slow down software renderers
    PICTURE_SURFACE,  // blocks of few colours, all levels: what lies on things in the world
};

void PictureWrite(u32 fileId, const Picture & picture, PictureKind kind = PICTURE_FLAT,
                  const ContentPlace & place = ContentPlace::current());

// The six sides seen from the middle: +x, -x, +y, -y, +z, -z.
void PictureWriteCube(u32                  fileId, const Picture (&faces)[6],
                      const ContentPlace & place = ContentPlace::current());
