// The start menu and its button.
#include "qv/ui/game/hud/hudart.h"
#include "sandbox/builder/brush.h"

static void PaintStartButton(const Brush & brush, u32 cell) {
    constexpr Box BUTTON = {0, 3, 84, 21};  // the rest of the image is shadow
    const bool isHovered = cell % 2, isPressed = cell / 2;
    brush.Shadow(BUTTON, 3, 0.6);
    brush.DrawPanel(
        BUTTON, {.face = isPressed ? PRESSED_FACE : RAISED_FACE, .rim = isHovered ? GOLD_RIM : BRONZE_RIM});
    if (isHovered) brush.InnerGlow(BUTTON.Inset(2), Fade(GOLD, 0.35f), 5);
    const f64 offsetY = isPressed ? 1 : 0;
    for (const f64 y : {9.0, 13.0, 17.0}) {  // menu icon: three lines
        brush.FillRect({7, y - 0.5 + offsetY, 12, 3}, Fade(OUTLINE, 0.8f), 1);
        brush.FillRect({7, y - 1 + offsetY, 12, 2}, isHovered ? Gradient{Hex(0xFFF1CC)} : Gradient{GOLD},
                       0.5);
    }
}

void ContentWriteAll() {
    SpriteWrite(HUD_ART_START_BAR, PaintStartButton);
    SpriteWrite(HUD_ART_START_MENU, [](const Brush & brush, u32) {
        const Box menu = {1, 3, 121, 106};
        brush.Shadow(menu, 4, 0.6, 4);
        brush.DrawPanel(menu, {.face = Fade(Gradient{Hex(0x222933), WINDOW_FILL}, 0.97f),
                               .cornerRadius = 4,
                               .highlight = 0.08});
    });
}
