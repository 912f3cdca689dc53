#include "sandbox/content/creatures/creatures.h"
#include "qv/agentview/avkeys.h"

void CreatureAddSounds(ModelFile * model, u32 voiceIndex) {
    constexpr u32 SOUNDS_PER_VOICE = 10, PAIN_SOUNDS = 4;
    const u32 firstSound = AV_FILE_MONSTER_SOUNDS + voiceIndex * SOUNDS_PER_VOICE;
    for (u32 tileType = 1; tileType <= AV_STEP_TILE_TYPES; ++tileType)
        for (u32 stepClass = 1; stepClass <= AV_STEP_CLASSES; ++stepClass)
            for (const u32 foot : {0u, 1u})
                model->AddSound(AvStepKey(tileType, stepClass, foot), AV_FILE_STEP_SOUNDS + tileType);
    for (u32 i = 0; i < PAIN_SOUNDS; ++i) model->AddSound(AV_SOUND_PAINS[i], firstSound + i);
    model->AddSound(AV_SOUND_FIST, firstSound + PAIN_SOUNDS);  // creatures bite instead of punching
}

void ContentWriteAll() {
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WriteWolfModels(), WriteSpiderModels(), WriteHoundModel(), WriteBoarModel();
}
