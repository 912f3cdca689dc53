// The icons of the start menu: thin golden lines, in four states.
#include "sandbox/content/shared/icons.h"
#include <cmath>

namespace {

// Draws icons with an optional outline.
class Pen {
public:
    Pen(const Brush & brush, const Color & color, f64 outlineWidth, f64 offsetY)
        : m_brush(brush), m_color(color), m_outlineWidth(outlineWidth), m_offsetY(offsetY) {}

    void StrokeLine(std::initializer_list<Point> points, f64 width = 1.6, LineEnds ends = OPEN_LINE) const {
        cairo_t * cairo = MakePath(points, ends);
        cairo_set_line_width(cairo, width + 2 * m_outlineWidth);
        cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
        cairo_set_line_cap(cairo, CAIRO_LINE_CAP_ROUND);
        SetColor(cairo);
        cairo_stroke(cairo);
    }
    void FillPolygon(std::initializer_list<Point> points) const {
        cairo_t * cairo = MakePath(points, CLOSED_LINE);
        SetColor(cairo);
        cairo_fill_preserve(cairo);
        cairo_set_line_width(cairo, 2 * m_outlineWidth + 0.01);
        cairo_stroke(cairo);
    }
    void StrokeArc(const Point & centre, f64 radius, f64 fromAngle, f64 toAngle, f64 width = 1.6) const {
        cairo_t * cairo = m_brush.Cairo();
        cairo_new_path(cairo);
        cairo_arc(cairo, centre.x, centre.y + m_offsetY, radius, fromAngle, toAngle);
        cairo_set_line_width(cairo, width + 2 * m_outlineWidth);
        cairo_set_line_cap(cairo, CAIRO_LINE_CAP_ROUND);
        SetColor(cairo);
        cairo_stroke(cairo);
    }
    void StrokeCircle(const Point & centre, f64 radius, f64 width = 1.6) const {
        StrokeArc(centre, radius, 0, 6.2832, width);
    }
    void FillCircle(const Point & centre, f64 radius) const {
        m_brush.FillCircle({centre.x, centre.y + m_offsetY}, radius + m_outlineWidth, m_color);
    }

private:
    cairo_t * MakePath(std::initializer_list<Point> points, LineEnds ends) const {
        cairo_t * cairo = m_brush.Cairo();
        cairo_new_path(cairo);
        for (const Point & point : points) cairo_line_to(cairo, point.x, point.y + m_offsetY);
        if (ends == CLOSED_LINE) cairo_close_path(cairo);
        return cairo;
    }
    void SetColor(cairo_t * cairo) const {
        cairo_set_source_rgba(cairo, m_color.r, m_color.g, m_color.b, m_color.a);
    }

    const Brush & m_brush;
    Color m_color;
    f64 m_outlineWidth;
    f64 m_offsetY;
};

void PaintPerson(const Pen & pen, f64 x, f64 y, f64 size) {
    pen.FillCircle({x, y - 3.2 * size}, 2.2 * size);
    pen.FillPolygon({{x - 3.6 * size, y + 4 * size},
                     {x - 2.8 * size, y},
                     {x, y - 0.6 * size},
                     {x + 2.8 * size, y},
                     {x + 3.6 * size, y + 4 * size}});
}

void PaintBag(const Pen & pen, f64 x, f64 y, f64 size) {
    pen.StrokeArc({x, y - 3 * size}, 2.4 * size, 3.14, 6.28);
    pen.FillPolygon({{x - 5 * size, y - 2.4 * size},
                     {x + 5 * size, y - 2.4 * size},
                     {x + 5.6 * size, y + 5 * size},
                     {x - 5.6 * size, y + 5 * size}});
}

void PaintEye(const Pen & pen) {
    pen.StrokeArc({11.5, 17}, 9.4, 3.14 * 1.2, 3.14 * 1.8);
    pen.StrokeArc({11.5, 6}, 9.4, 3.14 * 0.2, 3.14 * 0.8);
    pen.FillCircle({11.5, 11.5}, 2.4);
}

void PaintBars(const Pen & pen) {
    for (const auto & [y, length] : {std::pair{6.0, 13.0}, {11.0, 8.0}, {16.0, 11.0}})
        pen.StrokeLine({{5, y}, {5 + length, y}}, 2.4);
}

void PaintSpark(const Pen & pen) {
    pen.FillPolygon(
        {{11.5, 4}, {13.4, 9.6}, {19, 11.5}, {13.4, 13.4}, {11.5, 19}, {9.6, 13.4}, {4, 11.5}, {9.6, 9.6}});
}

void PaintScroll(const Pen & pen) {
    pen.StrokeLine({{6, 4}, {17, 4}, {17, 19}, {6, 19}}, 1.6, CLOSED_LINE);
    for (const f64 y : {8.0, 11.5, 15.0}) pen.StrokeLine({{9, y}, {14, y}}, 1.3);
}

void PaintGlobe(const Pen & pen) {
    pen.StrokeCircle({11.5, 11.5}, 8);
    pen.StrokeLine({{3.5, 11.5}, {19.5, 11.5}}, 1.2);
    pen.StrokeArc({4, 11.5}, 10.5, -0.85, 0.85, 1.2);
    pen.StrokeArc({19, 11.5}, 10.5, 3.1416 - 0.85, 3.1416 + 0.85, 1.2);
}

void PaintBanner(const Pen & pen) {
    pen.StrokeLine({{6, 3}, {6, 20}}, 1.8);
    pen.FillPolygon({{8, 4}, {18, 4}, {15.5, 8.5}, {18, 13}, {8, 13}});
}

void PaintDoor(const Pen & pen) {
    pen.StrokeLine({{13, 4}, {5, 4}, {5, 19}, {13, 19}}, 1.8);
    pen.StrokeLine({{9.5, 11.5}, {19, 11.5}}, 1.8);
    pen.StrokeLine({{15.5, 8}, {19, 11.5}, {15.5, 15}}, 1.8);
}

void PaintCup(const Pen & pen) {
    pen.FillPolygon({{6.5, 4},
                     {16.5, 4},
                     {15.5, 10},
                     {12.6, 12.5},
                     {12.6, 16},
                     {15.5, 18.5},
                     {7.5, 18.5},
                     {10.4, 16},
                     {10.4, 12.5},
                     {7.5, 10}});
    pen.StrokeArc({6.3, 6.8}, 2.3, 1.57, 4.71, 1.4);
    pen.StrokeArc({16.7, 6.8}, 2.3, -1.57, 1.57, 1.4);
}

void PaintGear(const Pen & pen) {
    pen.StrokeCircle({11.5, 11.5}, 4.8, 2.6);
    for (u32 i = 0; i < 8; ++i) {
        const f64 angle = i * 0.7854, x = std::cos(angle), y = std::sin(angle);
        pen.StrokeLine({{11.5 + 6 * x, 11.5 + 6 * y}, {11.5 + 8.2 * x, 11.5 + 8.2 * y}}, 2.2);
    }
}

void PaintFoldedMap(const Pen & pen) {
    pen.StrokeLine({{3.5, 6}, {9, 4}, {14, 6}, {19.5, 4}, {19.5, 17}, {14, 19}, {9, 17}, {3.5, 19}}, 1.6,
                   CLOSED_LINE);
    pen.StrokeLine({{9, 4}, {9, 17}}, 1.2);
    pen.StrokeLine({{14, 6}, {14, 19}}, 1.2);
}

void PaintQuestionMark(const Pen & pen) {
    pen.StrokeArc({11.5, 8}, 4.2, 3.14, 7.6, 2.2);
    pen.StrokeLine({{12.6, 12}, {11.5, 14.6}}, 2.2);
    pen.FillCircle({11.5, 18.6}, 1.4);
}

void PaintIcon(const Pen & pen, u32 icon) {
    switch (icon) {
    case 0: PaintBars(pen); break;  // attributes
    case 1: PaintBag(pen, 11.5, 11.5, 1.1); break;
    case 2:  // all bags
        PaintBag(pen, 7.5, 9, 0.7);
        PaintBag(pen, 14.5, 14, 0.85);
        break;
    case 3: PaintSpark(pen); break;   // skills
    case 5: PaintScroll(pen); break;  // quests
    case 6: PaintGlobe(pen); break;   // the world
    case 7: PaintBanner(pen); break;  // the guild
    case 8:                           // friends
        PaintPerson(pen, 8, 11, 0.95);
        PaintPerson(pen, 15, 13, 0.95);
        break;
    case 9: PaintDoor(pen); break;        // another character
    case 10: PaintCup(pen); break;        // scores
    case 11: PaintGear(pen); break;       // options
    case 12: PaintFoldedMap(pen); break;  // the map
    case 13:                              // a party
        PaintPerson(pen, 5.8, 12.5, 0.75);
        PaintPerson(pen, 17.2, 12.5, 0.75);
        PaintPerson(pen, 11.5, 12, 1.1);
        break;
    case 14: PaintEye(pen); break;
    case 15:  // no longer observing
        PaintEye(pen);
        pen.StrokeLine({{4, 19}, {19, 4}}, 2);
        break;
    case 17: PaintQuestionMark(pen); break;  // help
    }
}

}  // namespace

void WriteStartMenuIcons() {
    enum State : u32 {
        HOVERED = 1,
        PRESSED = 2,
    };
    SpriteWrite(SKIN_START_MENU, [](const Brush & brush, u32 cell) {
        const u32 state = cell % 4;
        const f64 offsetY = state & PRESSED ? 0.8 : 0;
        const Color color = state & HOVERED ? Hex(0xFFF1CC) : state & PRESSED ? BRONZE : GOLD;
        if (state & HOVERED) brush.FillGlow({11.5, 11.5}, 12, Fade(GOLD, 0.35f));
        PaintIcon(Pen(brush, Fade(OUTLINE, 0.9f), 1.1, offsetY), cell / 4);
        PaintIcon(Pen(brush, color, 0, offsetY), cell / 4);
    });
}
