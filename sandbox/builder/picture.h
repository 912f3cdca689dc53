// picture.h - a topic's pictures: painted with Cairo, or by a function from a place to a colour.
//
//     Canvas canvas(64, 64);
//     cairo_arc(canvas, 32, 32, 30, 0, 6.3);
//     cairo_fill(canvas);
//     ImageWrite(134723, canvas);
//
// What belongs to the interface is painted with brush.h, so that it looks like one hand's work. ./content sheet TOPIC
// shows a topic's pictures on one page.
#pragma once
#include "base/rtl/array.h"
#include "sandbox/builder/content.h"
#include "sandbox/builder/paint.h"
#include <cairo.h>
#include <functional>
#include <vector>

struct Image {
    u32 width;
    u32 height;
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
    operator Image() const;

private:
    u32 m_width;
    u32 m_height;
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
Image ImagePaint(u32 width, u32 height, const std::function<Color(f32 u, f32 v)> & paint,
                   bool hasNoise = true);

enum ImageKind : u8 {
    IMAGE_SINGLE_LEVEL,  // every texel as painted, one level: the interface
    IMAGE_MIPMAPPED,  // every texel as painted, all levels: where blocks would show, or slow down software renderers
    IMAGE_COMPRESSED,  // blocks of few colours, all levels: what lies on things in the world
};

void ImageWrite(u32 fileId, const Image & picture, ImageKind kind = IMAGE_SINGLE_LEVEL,
                const SourceLocation & place = SourceLocation::current());

TArray<u8> ImageEncode(const Image & picture, ImageKind kind);  // the file alone

// The six sides seen from the middle: +x, -x, +y, -y, +z, -z.
TArray<u8> ImageEncodeCube(const Image (&faces)[6]);
