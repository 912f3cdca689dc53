/*
 * Paints the complete skin by running the sprite writers in turn.
 */
#include "sandbox/content/skin/skin.h"

void ContentWriteAll() {
    WriteWindowSprites();
    WriteButtonSprites();
    WriteInputControlSprites();
    WriteProgressBarSprites();
    WriteDecorationSprites();
    WriteCursorSprites();
}
