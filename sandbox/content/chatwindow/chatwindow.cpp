// The button that opens and closes the chat window.
#include "qv/ui/game/chat/chatart.h"
#include "sandbox/builder/brush.h"

void ContentWriteAll() {
    SpriteWrite(CHAT_ART_STATE, [](const Brush & brush, u32 isOpen) {  // a speech bubble
        const Gradient & fill = isOpen ? GOLD_RIM : ICON_GOLD;
        brush.FillPolygon({{10, 20}, {18, 20}, {9, 29}}, OUTLINE);
        brush.FillRect({3, 3, 33, 19}, OUTLINE, 7);
        brush.FillRect({4, 4, 31, 17}, fill, 6);
        brush.FillPolygon({{11, 19}, {17, 19}, {10.5, 26}}, fill.bottom);
        brush.FillRect({5.5, 5.5, 28, 14}, isOpen ? PRESSED_FACE : RAISED_FACE, 5);
        for (f64 x = 12; x <= 27; x += 7.5) brush.FillCircle({x, 12.5}, 2, fill);
    });
}
