// The chat window's own art: the button that opens and closes it.
#include "qv/ui/game/chat/chatart.h"
#include "sandbox/builder/brush.h"

void ContentMake() {
    ArtWrite(CHAT_ART_STATE, [](const Brush & b, u32 isOpen) {
        const Ramp & ink = isOpen ? GOLD_RIM : INK;
        b.Shape({{10, 20}, {18, 20}, {9, 29}}, OUTLINE);
        b.Fill({3, 3, 33, 19}, OUTLINE, 7);
        b.Fill({4, 4, 31, 17}, ink, 6);
        b.Shape({{11, 19}, {17, 19}, {10.5, 26}}, ink.bottom);
        b.Fill({5.5, 5.5, 28, 14}, isOpen ? PRESSED : RAISED, 5);
        for (f64 x = 12; x <= 27; x += 7.5) b.Disc({x, 12.5}, 2, ink);
    });
}
