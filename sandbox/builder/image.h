// image.h - creates the images of a topic: painted with Cairo, or computed by a function from position to colour.
//
//     Canvas canvas(64, 64);
//     cairo_arc(canvas, 32, 32, 30, 0, 6.3);
//     cairo_fill(canvas);
//     ImageWrite(134723, canvas);
//
// Images of the interface are painted with brush.h, for a consistent style. ./content sheet TOPIC shows all images of a
// topic on one page.
#pragma once
#include "base/rtl/array.h"
#include "sandbox/builder/color.h"
#include "sandbox/builder/content.h"
#include <cairo.h>
#include <functional>
#include <vector>

struct Image {
    u32 width;
    u32 height;
    std::vector<u32> argb;  // rows from the top; alpha is not premultiplied
};

class Canvas {  // initially transparent
public:
    Canvas(u32 width, u32 height);
    ~Canvas();
    Canvas(const Canvas &) = delete;
    Canvas & operator=(const Canvas &) = delete;

    operator cairo_t *() const { return m_cairo; }
    u32 Width() const { return m_width; }
    u32 Height() const { return m_height; }

    // Transparent texels get the colour of their neighbours, so that filtering shows no dark edge.
    operator Image() const;

private:
    u32 m_width;
    u32 m_height;
    cairo_t * m_cairo;
};

// Clips and moves the origin to a cell of the canvas, until destroyed. Cells are numbered row by row from the top left.
class CanvasCell {
public:
    CanvasCell(Canvas * canvas, u32 index, u32 width, u32 height);
    ~CanvasCell() { cairo_restore(m_cairo); }
    CanvasCell(const CanvasCell &) = delete;
    CanvasCell & operator=(const CanvasCell &) = delete;

private:
    cairo_t * m_cairo;
};

enum ImageNoise : u8 {
    IMAGE_NOT_DITHERED,
    IMAGE_DITHERED,  // hides the steps of smooth gradients
};
// u, v: centre of a texel, 0 to 1 from the top left
Image ImagePaint(u32 width, u32 height, const std::function<Color(f32 u, f32 v)> & paint,
                 ImageNoise noise = IMAGE_DITHERED);

enum ImageKind : u8 {
    IMAGE_SINGLE_LEVEL,  // uncompressed, no mipmaps: interface
    // uncompressed, with mipmaps: where block compression would show, or slow down software rendering
    IMAGE_MIPMAPPED,
    IMAGE_COMPRESSED,  // DXT blocks, with mipmaps: textures of models
};

void ImageWrite(u32 fileId, const Image & image, ImageKind kind = IMAGE_SINGLE_LEVEL,
                const SourceLocation & location = SourceLocation::current());

TArray<u8> ImageEncode(const Image & image, ImageKind kind);  // returns the file's content

// Faces as seen from the centre: +x, -x, +y, -y, +z, -z.
TArray<u8> ImageEncodeCube(const Image (&faces)[6]);
