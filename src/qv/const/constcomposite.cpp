#include "qv/const/constcomposite.h"
#include "engine/model/mdlfile.h"

// Determine the sounds when the wearer moves or is hit.
static constexpr u32 SOUND_PLATE = MDL_FLAG_METAL, SOUND_LEATHER = 0x800, SOUND_CLOTH = 0x4000;

static constexpr ConstComposite COMPOSITE_ROWS[CPS_COMPOSITES] = {
#include <table/composite.inc>
};

// Ids arrive with other players' items, and may belong to newer versions of the game.
const ConstComposite & ConstCompositeGet(u32 compositeId) {
    return COMPOSITE_ROWS[compositeId < CPS_COMPOSITES ? compositeId : 0];
}

const ConstBody & ConstBodyGet(bool isWoman) {
    // Ids of model files, first for men, then for women.
    static constexpr ConstBody BODIES[] = {
        {.file = 3000000,
         .cape = 3004000,
         .faces = {3001000, 3001010, 3001020, 3001030, 3001040},
         .hairStyles = {3002000, 3002010, 3002020, 3002030, 3002040},
         .skin = {{3003000, 3003010, 3003020, 3003030}},
         .highHairStyle = 4},
        {.file = 3000010,
         .cape = 3004010,
         .faces = {3001500, 3001510, 3001520, 3001530, 3001540},
         .hairStyles = {3002500, 3002510, 3002520, 3002530, 3002540},
         .skin = {{3003500, 3003510, 3003520, 3003530}}},
    };
    return BODIES[isWoman];
}

u32 ConstCompositeGetHairFile(const ConstComposite & headgear, bool isWoman, u32 hairStyle) {
    const ConstBody & body = ConstBodyGet(isWoman);
    if (headgear.hidesHair == ALL_HAIR) return 0;
    const bool isReplaced = headgear.hidesHair == HIGH_HAIR && hairStyle == body.highHairStyle;
    return body.hairStyles[isReplaced ? body.shortHairStyle : hairStyle];
}
