// The signs of answers, each plain and with the pointer over it.
#include "qv/ui/game/social/socialart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

// Draws in a square of 32, whatever the sign's size.
struct Pen {
    const Brush & b;
    f64 scale;
    bool isHovered;

    Gradient Ink(const Gradient & ink) const { return isHovered ? Gradient{Hex(0xFFF8E0), ink.top} : ink; }
    void Disc(Point middle, f64 radius, const Gradient & ink) const {
        b.FillCircle({middle.x * scale, middle.y * scale}, (radius + 1.2) * scale, OUTLINE);
        b.FillCircle({middle.x * scale, middle.y * scale}, radius * scale, Ink(ink));
    }
    void Ring(Point middle, f64 radius, const Gradient & ink, f64 width) const {
        b.StrokeCircle({middle.x * scale, middle.y * scale}, radius * scale, OUTLINE, (width + 2) * scale);
        b.StrokeCircle({middle.x * scale, middle.y * scale}, radius * scale, Ink(ink), width * scale);
    }
    void Fill(Box box, const Gradient & ink, f64 corner = 1) const {
        const Box at = {box.x * scale, box.y * scale, box.w * scale, box.h * scale};
        b.FillRect(at.Inset(-1.2 * scale), OUTLINE, (corner + 1) * scale);
        b.FillRect(at, Ink(ink), corner * scale);
    }
    void Line(std::initializer_list<Point> points, const Gradient & ink, f64 width = 3) const {
        Path(points, OUTLINE, width + 2.4);
        Path(points, Ink(ink).top, width);
    }

private:
    void Path(std::initializer_list<Point> points, const Color & ink, f64 width) const {
        cairo_t * to = b.Cairo();
        cairo_new_path(to);
        for (const Point & point : points) cairo_line_to(to, point.x * scale, point.y * scale);
        cairo_set_source_rgba(to, ink.r, ink.g, ink.b, ink.a);
        cairo_set_line_width(to, width * scale);
        cairo_set_line_cap(to, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(to, CAIRO_LINE_JOIN_ROUND);
        cairo_stroke(to);
    }
};

constexpr Gradient GOLDEN = {Hex(0xFFE08A), Hex(0xB57B1C)}, STEEL = {Hex(0xE2E8EF), Hex(0x7C8793)},
               TIMBER = {Hex(0xC99A5E), Hex(0x7D5427)}, LEAF = {Hex(0x8FD67F), Hex(0x3B7A33)},
               ROSE = {Hex(0xFF8A7A), Hex(0xA62A20)}, SKY = {Hex(0x9CCBFF), Hex(0x2E62A8)},
               PAPER = {Hex(0xF4EAD0), Hex(0xC9B78C)};

void Star(const Pen & pen, const Gradient & ink) {
    constexpr f64 TURN = 6.2831853 / 5;
    for (u32 i = 0; i < 5; ++i) {
        const f64 angle = i * TURN - 1.5707963;
        pen.Line({{16, 17}, {16 + 10 * std::cos(angle), 17 + 10 * std::sin(angle)}}, ink, 4);
    }
}

void Large(const Brush & b, u32 cell) {
    const Pen pen = {b, 1, cell % 2 != 0};
    switch (cell / 2) {
    case TALK_CRAFT:
        pen.Line({{9, 25}, {19, 13}}, TIMBER, 4);
        pen.Line({{13, 8}, {24, 17}}, STEEL, 7);
        break;
    case TALK_SHOP:
        pen.Disc({16, 19}, 9, TIMBER);
        pen.Fill({12, 7, 8, 4}, TIMBER);
        pen.Disc({16, 19}, 4, GOLDEN);
        break;
    case TALK_HERO:
        pen.Fill({8, 18, 16, 9}, SKY, 5);
        pen.Disc({16, 12}, 5.5, PAPER);
        break;
    case TALK_STORAGE:
        pen.Fill({5, 15, 22, 11}, TIMBER);
        pen.Fill({5, 8, 22, 6}, TIMBER, 3);
        pen.Fill({14, 13, 4, 6}, GOLDEN);
        break;
    case TALK_SKILLS: pen.Line({{18, 5}, {11, 17}, {20, 16}, {13, 27}}, SKY, 4); break;
    case TALK_GUILD:
        pen.Line({{8, 5}, {8, 28}}, TIMBER, 3);
        pen.Fill({10, 6, 16, 13}, ROSE);
        pen.Disc({18, 12.5}, 3.5, GOLDEN);
        break;
    case TALK_QUEST:
        pen.Line({{16, 6}, {16, 18}}, GOLDEN, 5);
        pen.Disc({16, 26}, 2.8, GOLDEN);
        break;
    case TALK_QUEST_DONE:
        pen.Fill({7, 5, 18, 22}, PAPER);
        pen.Line({{11, 16}, {15, 21}, {22, 10}}, LEAF, 3.5);
        break;
    case TALK_TRAVEL:
        pen.Line({{15, 6}, {15, 28}}, TIMBER, 3.5);
        pen.Line({{9, 10}, {24, 10}, {20, 6.5}}, GOLDEN, 3);
        pen.Line({{22, 18}, {7, 18}, {11, 14.5}}, GOLDEN, 3);
        break;
    case TALK_YES: pen.Line({{7, 17}, {14, 24}, {26, 8}}, LEAF, 5); break;
    case TALK_ASK:
        pen.Fill({5, 6, 22, 15}, PAPER, 6);
        pen.Line({{10, 21}, {9, 26}, {15, 21}}, PAPER, 2);
        for (const f64 x : {11.0, 16.0, 21.0}) b.FillCircle({x, 13.5}, 1.6, {Hex(0x4A3B1E)});
        break;
    case TALK_FIGHT:
        pen.Line({{7, 7}, {24, 25}}, STEEL, 3.5);
        pen.Line({{25, 7}, {8, 25}}, STEEL, 3.5);
        pen.Line({{7, 20}, {12, 26}}, GOLDEN, 2.5);
        pen.Line({{25, 20}, {20, 26}}, GOLDEN, 2.5);
        break;
    case TALK_NO:
        pen.Line({{8, 8}, {24, 24}}, ROSE, 5);
        pen.Line({{24, 8}, {8, 24}}, ROSE, 5);
        break;
    }
}

void Small(const Brush & b, u32 cell) {
    const Pen pen = {b, 0.5, cell % 2 != 0};
    switch (cell / 2) {
    case TALK_LINK: pen.Line({{11, 7}, {21, 16}, {11, 25}}, GOLDEN, 5); break;
    case TALK_BYE:
        pen.Fill({7, 5, 12, 22}, TIMBER);
        pen.Line({{15, 16}, {27, 16}, {22, 11}}, GOLDEN, 3.5);
        break;
    case TALK_BACK: pen.Line({{21, 7}, {11, 16}, {21, 25}}, GOLDEN, 5); break;
    case TALK_GOLD:
        pen.Disc({13, 19}, 8, GOLDEN);
        pen.Disc({20, 12}, 8, GOLDEN);
        break;
    case TALK_GIFT:
        pen.Fill({6, 12, 20, 15}, ROSE);
        pen.Fill({14, 8, 4, 19}, GOLDEN);
        break;
    case TALK_STAR: Star(pen, GOLDEN); break;
    case TALK_HEART:
        pen.Line({{16, 25}, {7, 14}, {11, 8}, {16, 13}, {21, 8}, {25, 14}, {16, 25}}, ROSE, 5);
        break;
    case TALK_FLAG:
        pen.Line({{9, 5}, {9, 28}}, TIMBER, 4);
        pen.Fill({11, 6, 15, 11}, SKY);
        break;
    case TALK_PAGE:
        pen.Ring({16, 16}, 10, SKY, 4);
        pen.Line({{6, 16}, {26, 16}}, SKY, 2.5);
        pen.Line({{16, 6}, {16, 26}}, SKY, 2.5);
        break;
    case TALK_LOCK:
        pen.Ring({16, 12}, 6, STEEL, 4);
        pen.Fill({7, 14, 18, 13}, GOLDEN);
        break;
    case TALK_CLOCK:
        pen.Disc({16, 16}, 11, PAPER);
        pen.Line({{16, 9}, {16, 16}, {21, 19}}, {Hex(0x5A3F16)}, 2.5);
        break;
    }
}

}  // namespace

void ContentMake() {
    SpriteWrite(SOCIAL_ART_LARGE, Large);
    SpriteWrite(SOCIAL_ART_SMALL, Small);
}
