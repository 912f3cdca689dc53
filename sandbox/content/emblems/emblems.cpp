// Guild emblems: each charge in several arrangements. Red, so that they can be tinted to any colour. Rotated like
// tabards, with the upper edge on the right.
#include "qv/const/constguild.h"
#include "sandbox/builder/image.h"
#include <sstream>

static void AddPath(cairo_t * cairo, const std::string & path, f64 scaleX) {
    std::istringstream words(path);
    f64 params[6];  // x and y of up to three points, or centre and radius of a disc
    const auto readNumbers = [&](u32 count) {
        for (u32 i = 0; i < count; ++i) words >> params[i];
        for (u32 i = 0; i < count; i += 2) params[i] *= scaleX;
    };
    for (char command; words >> command;) switch (command) {
        case 'M': readNumbers(2), cairo_move_to(cairo, params[0], params[1]); break;
        case 'L': readNumbers(2), cairo_line_to(cairo, params[0], params[1]); break;
        case 'C':
            readNumbers(6),
                cairo_curve_to(cairo, params[0], params[1], params[2], params[3], params[4], params[5]);
            break;
        case 'O':
            readNumbers(2), words >> params[2], cairo_new_sub_path(cairo),
                cairo_arc(cairo, params[0], params[1], params[2], 0, 6.2831853);
            break;
        case 'Z': cairo_close_path(cairo); break;
        default: ContentFail("charges.txt", 0, "'%c' is not a valid path command", command);
        }
    if (!words.eof()) ContentFail("charges.txt", 0, "a number is missing in %s", path.c_str());
}

struct Charge {
    std::string path;
    bool isMirrored;
};

static void PaintCharge(cairo_t * cairo, const Charge & charge, f64 x, f64 y, f64 size, f64 angle = 0) {
    cairo_save(cairo);
    cairo_translate(cairo, x, y);
    cairo_rotate(cairo, angle);
    cairo_scale(cairo, size / 20, size / 20);  // paths use coordinates from -10 to 10
    cairo_new_path(cairo);
    AddPath(cairo, charge.path, 1);
    if (charge.isMirrored) AddPath(cairo, charge.path, -1);
    cairo_restore(cairo);
    cairo_set_source_rgba(cairo, 0.25, 0.02, 0.02, 0.9);  // an outline; the fill covers its inner half
    cairo_set_line_width(cairo, 3.2);
    cairo_stroke_preserve(cairo);
    cairo_set_fill_rule(cairo, CAIRO_FILL_RULE_EVEN_ODD);
    cairo_pattern_t * const gradient = cairo_pattern_create_linear(x, y - size / 2, x, y + size / 2);
    cairo_pattern_add_color_stop_rgb(gradient, 0, 0.95, 0.30, 0.24);
    cairo_pattern_add_color_stop_rgb(gradient, 1, 0.70, 0.12, 0.10);
    cairo_set_source(cairo, gradient);
    cairo_fill(cairo);
    cairo_pattern_destroy(gradient);
}

enum {  // how an emblem shows its charge
    ARRANGE_ALONE,
    ARRANGE_IN_RING,
    ARRANGE_PAIR,
    ARRANGE_THREE,
    ARRANGE_ON_SHIELD,
    ARRANGE_TILTED,
    ARRANGEMENTS,
};

static void PaintArrangement(cairo_t * cairo, const Charge & charge, u32 arrangement) {
    static const Charge RING = {"O 0 0 10 O 0 0 8.6", false},
                        SHIELD = {"M 0 -10 L 8.6 -8 C 8.6 1 6 7 0 10 Z M 0 "
                                  "-8.6 L 7.4 -6.9 C 7.2 0.6 5 6 0 8.4 Z",
                                  true};
    switch (arrangement) {  // charges by x, y and size
    case ARRANGE_ALONE: return PaintCharge(cairo, charge, 64, 64, 92);
    case ARRANGE_IN_RING:
        return PaintCharge(cairo, RING, 64, 64, 104), PaintCharge(cairo, charge, 64, 64, 66);
    case ARRANGE_PAIR: return PaintCharge(cairo, charge, 38, 64, 48), PaintCharge(cairo, charge, 90, 64, 48);
    case ARRANGE_THREE:
        return PaintCharge(cairo, charge, 37, 42, 44), PaintCharge(cairo, charge, 91, 42, 44),
               PaintCharge(cairo, charge, 64, 90, 44);
    case ARRANGE_ON_SHIELD:
        return PaintCharge(cairo, SHIELD, 64, 64, 108), PaintCharge(cairo, charge, 64, 62, 58);
    case ARRANGE_TILTED: return PaintCharge(cairo, charge, 64, 64, 80, 0.785398);
    }
}

void ContentWriteAll() {
    constexpr f64 IMAGE_SIDE = 128;
    std::istringstream lines(ContentReadSource("charges.txt"));
    std::vector<Charge> charges;
    for (std::string line; std::getline(lines, line);) {
        if (line.empty() || line[0] == ';') continue;
        // "NAME PATH"; a name that ends in '|' marks the right half of a symmetric shape
        const usize nameEnd = line.find(' ');
        charges.push_back({line.substr(nameEnd + 1), line[nameEnd - 1] == '|'});
    }
    if (charges.size() * ARRANGEMENTS != GUILD_EMBLEMS)
        ContentFail("charges.txt", 0, "%zu charges do not give %u emblems", charges.size(), GUILD_EMBLEMS);
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    for (u32 i = 0; i < GUILD_EMBLEMS; ++i) {
        Canvas canvas(IMAGE_SIDE, IMAGE_SIDE);
        const cairo_matrix_t quarterTurn = {0, 1, -1, 0, IMAGE_SIDE, 0};
        cairo_set_matrix(canvas, &quarterTurn);
        const u32 chargeCount = static_cast<u32>(charges.size());
        PaintArrangement(canvas, charges[i % chargeCount], i / chargeCount);
        ImageWrite(ConstGuildGetEmblem(i), canvas, IMAGE_COMPRESSED);
    }
}
