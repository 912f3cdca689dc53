// The guild window's menu button.
#include "qv/ui/game/guild/guildart.h"
#include "sandbox/builder/brush.h"

void ContentWriteAll() {
    SpriteWrite(GUILD_ART_MENU, [](const Brush & brush, u32 isOpen) {  // a menu icon: three lines
        for (const f64 y : {7.0, 11.5, 16.0}) {
            brush.FillRect({5, y, 14, 3}, OUTLINE, 1.5);
            brush.FillRect({6, y + 0.5, 12, 1.8}, isOpen ? Gradient(GOLD) : ICON_GOLD, 0.9);
        }
    });
}
