#include "sandbox/content/creatures/creatures.h"
#include "qv/agentview/avkeys.h"

void CreatureAddSounds(ModelFile * model, u32 voice) {
    for (u32 ground = 1; ground <= AV_STEP_TILE_TYPES; ++ground)
        for (u32 step = 1; step <= AV_STEP_CLASSES; ++step)
            for (const u32 foot : {0u, 1u})
                model->AddSound(AvStepKey(ground, step, foot), AV_FILE_STEP_SOUNDS + ground);
    for (u32 i = 0; i < 4; ++i) model->AddSound(AV_SOUND_PAINS[i], AV_FILE_MONSTER_SOUNDS + voice * 10 + i);
    model->AddSound(AV_SOUND_FIST, AV_FILE_MONSTER_SOUNDS + voice * 10 + 4);  // a bite
}

void ContentMake() {
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WolfWrite(), SpiderWrite(), HoundWrite();
}
