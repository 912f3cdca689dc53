// Icons of answers in dialogues, normal and hovered.
#include "qv/ui/game/social/socialart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

// Draws outlined shapes in a coordinate system of 32 x 32, scaled to the icon's size.
struct Pen {
    const Brush & brush;
    // Applies to positions, sizes and line widths alike, so shapes keep their proportions: 1
    // leaves the 32 units as they are, 0.5 makes them 16.
    f64 scale;
    bool isHovered;

    // Hovering puts a pale cream in first place and moves the normal top colour to second, so a
    // filled shape lights up but still shows its own colour.
    Gradient FillColor(const Gradient & color) const {
        return isHovered ? Gradient{Hex(0xFFF8E0), color.top} : color;
    }
    // The outline is a larger disc painted first, which the colour then covers except for a rim of
    // 1.2 units. In the other order the outline would hide the colour.
    void FillCircle(Point centre, f64 radius, const Gradient & color) const {
        brush.FillCircle({centre.x * scale, centre.y * scale}, (radius + 1.2) * scale, OUTLINE);
        brush.FillCircle({centre.x * scale, centre.y * scale}, radius * scale, FillColor(color));
    }
    void StrokeCircle(Point centre, f64 radius, const Gradient & color, f64 width) const {
        brush.StrokeCircle({centre.x * scale, centre.y * scale}, radius * scale, OUTLINE,
                           (width + 2) * scale);
        brush.StrokeCircle({centre.x * scale, centre.y * scale}, radius * scale, FillColor(color),
                           width * scale);
    }
    void FillRect(Box box, const Gradient & color, f64 cornerRadius = 1) const {
        const Box scaled = {box.x * scale, box.y * scale, box.w * scale, box.h * scale};
        // A negative inset grows the box on each side. The box is already scaled here, so the
        // margin has to be scaled too; the larger corner radius keeps the rim about even round the
        // corners.
        brush.FillRect(scaled.Inset(-1.2 * scale), OUTLINE, (cornerRadius + 1) * scale);
        brush.FillRect(scaled, FillColor(color), cornerRadius * scale);
    }
    void StrokeLine(std::initializer_list<Point> points, const Gradient & color, f64 width = 3) const {
        // The extra 2.4 is shared by both sides of the line, which gives the same rim of 1.2 as
        // filled shapes have.
        StrokePath(points, OUTLINE, width + 2.4);
        StrokePath(points, FillColor(color).top, width);
    }

private:
    void StrokePath(std::initializer_list<Point> points, const Color & color, f64 width) const {
        cairo_t * cairo = brush.Cairo();
        // Drops points left over from earlier drawing, which would otherwise be stroked along with
        // this line.
        cairo_new_path(cairo);
        // With no current point, the first cairo_line_to acts as a move, so the first point needs
        // no case of its own.
        for (const Point & point : points) cairo_line_to(cairo, point.x * scale, point.y * scale);
        cairo_set_source_rgba(cairo, color.r, color.g, color.b, color.a);
        cairo_set_line_width(cairo, width * scale);
        cairo_set_line_cap(cairo, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
        cairo_stroke(cairo);
    }
};

constexpr Gradient GOLDEN = {Hex(0xFFE08A), Hex(0xB57B1C)}, STEEL = {Hex(0xE2E8EF), Hex(0x7C8793)},
                   TIMBER = {Hex(0xC99A5E), Hex(0x7D5427)}, LEAF = {Hex(0x8FD67F), Hex(0x3B7A33)},
                   ROSE = {Hex(0xFF8A7A), Hex(0xA62A20)}, SKY = {Hex(0x9CCBFF), Hex(0x2E62A8)},
                   PAPER = {Hex(0xF4EAD0), Hex(0xC9B78C)};

void PaintStar(const Pen & pen, const Gradient & color) {
    constexpr f64 STEP = 6.2831853 / 5;
    for (u32 i = 0; i < 5; ++i) {
        // Takes off a quarter turn so that the first arm points up, as y grows downwards: for i =
        // 0 the line ends at (16, 7). The others follow in steps of 72 degrees.
        const f64 angle = i * STEP - 1.5707963;
        pen.StrokeLine({{16, 17}, {16 + 10 * std::cos(angle), 17 + 10 * std::sin(angle)}}, color, 4);
    }
}

// Cells come in pairs, an even one for the normal icon and the odd one after it for the hovered:
// cells 6 and 7 both draw the answer with value 3. An answer without a case here draws nothing.
// Shapes are painted in order, so later ones cover earlier ones.
void PaintLargeIcon(const Brush & brush, u32 cell) {
    const Pen pen = {brush, 1, cell % 2 != 0};
    switch (cell / 2) {
    case TALK_CRAFT:
        pen.StrokeLine({{9, 25}, {19, 13}}, TIMBER, 4);
        pen.StrokeLine({{13, 8}, {24, 17}}, STEEL, 7);
        break;
    case TALK_SHOP:
        pen.FillCircle({16, 19}, 9, TIMBER);
        pen.FillRect({12, 7, 8, 4}, TIMBER);
        pen.FillCircle({16, 19}, 4, GOLDEN);
        break;
    case TALK_HERO:
        pen.FillRect({8, 18, 16, 9}, SKY, 5);
        pen.FillCircle({16, 12}, 5.5, PAPER);
        break;
    case TALK_STORAGE:
        pen.FillRect({5, 15, 22, 11}, TIMBER);
        pen.FillRect({5, 8, 22, 6}, TIMBER, 3);
        pen.FillRect({14, 13, 4, 6}, GOLDEN);
        break;
    case TALK_SKILLS: pen.StrokeLine({{18, 5}, {11, 17}, {20, 16}, {13, 27}}, SKY, 4); break;
    case TALK_GUILD:
        pen.StrokeLine({{8, 5}, {8, 28}}, TIMBER, 3);
        pen.FillRect({10, 6, 16, 13}, ROSE);
        pen.FillCircle({18, 12.5}, 3.5, GOLDEN);
        break;
    case TALK_QUEST:
        pen.StrokeLine({{16, 6}, {16, 18}}, GOLDEN, 5);
        pen.FillCircle({16, 26}, 2.8, GOLDEN);
        break;
    case TALK_QUEST_DONE:
        pen.FillRect({7, 5, 18, 22}, PAPER);
        pen.StrokeLine({{11, 16}, {15, 21}, {22, 10}}, LEAF, 3.5);
        break;
    case TALK_TRAVEL:
        pen.StrokeLine({{15, 6}, {15, 28}}, TIMBER, 3.5);
        // One line for shaft and half an arrowhead: it runs to the tip at (24, 10) and turns back
        // to (20, 6.5).
        pen.StrokeLine({{9, 10}, {24, 10}, {20, 6.5}}, GOLDEN, 3);
        pen.StrokeLine({{22, 18}, {7, 18}, {11, 14.5}}, GOLDEN, 3);
        break;
    case TALK_YES: pen.StrokeLine({{7, 17}, {14, 24}, {26, 8}}, LEAF, 5); break;
    case TALK_ASK:
        pen.FillRect({5, 6, 22, 15}, PAPER, 6);
        pen.StrokeLine({{10, 21}, {9, 26}, {15, 21}}, PAPER, 2);
        // These dots go straight to the brush, so they get no outline, no hover colour and no
        // scaling. Their coordinates fit because this painter's scale is 1.
        for (const f64 x : {11.0, 16.0, 21.0}) brush.FillCircle({x, 13.5}, 1.6, {Hex(0x4A3B1E)});
        break;
    case TALK_FIGHT:
        pen.StrokeLine({{7, 7}, {24, 25}}, STEEL, 3.5);
        pen.StrokeLine({{25, 7}, {8, 25}}, STEEL, 3.5);
        pen.StrokeLine({{7, 20}, {12, 26}}, GOLDEN, 2.5);
        pen.StrokeLine({{25, 20}, {20, 26}}, GOLDEN, 2.5);
        break;
    case TALK_NO:
        pen.StrokeLine({{8, 8}, {24, 24}}, ROSE, 5);
        pen.StrokeLine({{24, 8}, {8, 24}}, ROSE, 5);
        break;
    }
}

// Uses the same pairs of cells and the same 32 units as the large icons, but at half scale: a line
// of width 5 ends up 2.5 wide.
void PaintSmallIcon(const Brush & brush, u32 cell) {
    const Pen pen = {brush, 0.5, cell % 2 != 0};
    switch (cell / 2) {
    case TALK_LINK: pen.StrokeLine({{11, 7}, {21, 16}, {11, 25}}, GOLDEN, 5); break;
    case TALK_BYE:
        pen.FillRect({7, 5, 12, 22}, TIMBER);
        pen.StrokeLine({{15, 16}, {27, 16}, {22, 11}}, GOLDEN, 3.5);
        break;
    case TALK_BACK: pen.StrokeLine({{21, 7}, {11, 16}, {21, 25}}, GOLDEN, 5); break;
    case TALK_GOLD:
        pen.FillCircle({13, 19}, 8, GOLDEN);
        pen.FillCircle({20, 12}, 8, GOLDEN);
        break;
    case TALK_GIFT:
        pen.FillRect({6, 12, 20, 15}, ROSE);
        pen.FillRect({14, 8, 4, 19}, GOLDEN);
        break;
    case TALK_STAR: PaintStar(pen, GOLDEN); break;
    case TALK_HEART:
        // StrokePath does not close its path, so the first point is repeated at the end to
        // complete the shape.
        pen.StrokeLine({{16, 25}, {7, 14}, {11, 8}, {16, 13}, {21, 8}, {25, 14}, {16, 25}}, ROSE, 5);
        break;
    case TALK_FLAG:
        pen.StrokeLine({{9, 5}, {9, 28}}, TIMBER, 4);
        pen.FillRect({11, 6, 15, 11}, SKY);
        break;
    case TALK_PAGE:
        pen.StrokeCircle({16, 16}, 10, SKY, 4);
        pen.StrokeLine({{6, 16}, {26, 16}}, SKY, 2.5);
        pen.StrokeLine({{16, 6}, {16, 26}}, SKY, 2.5);
        break;
    case TALK_LOCK:
        pen.StrokeCircle({16, 12}, 6, STEEL, 4);
        pen.FillRect({7, 14, 18, 13}, GOLDEN);
        break;
    case TALK_CLOCK:
        pen.FillCircle({16, 16}, 11, PAPER);
        pen.StrokeLine({{16, 9}, {16, 16}, {21, 19}}, {Hex(0x5A3F16)}, 2.5);
        break;
    }
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(SOCIAL_ART_LARGE, PaintLargeIcon);
    SpriteWrite(SOCIAL_ART_SMALL, PaintSmallIcon);
}
