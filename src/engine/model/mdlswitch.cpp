// Global settings, and shutdown.
#include "engine/model/mdlinstance.h"

ModelWorld g_modelWorld;

void ModelUpdateSuppressCount(u32 * suppressCount, bool isSuppressed) {
    if (isSuppressed)
        ++*suppressCount;
    else if (VERIFY(*suppressCount))
        --*suppressCount;
}

void ModelSetCacheRetain(bool isRetained) { ModelDataRetain(isRetained); }
void ModelSuppressAnimLod(bool isSuppressed) {
    ModelUpdateSuppressCount(&g_modelWorld.animLodSuppressed, isSuppressed);
}
void ModelSuppressImpostors(bool isSuppressed) {
    ModelUpdateSuppressCount(&g_modelWorld.impostorsSuppressed, isSuppressed);
}

void ModelShutdown() {
    ModelRetireAll();
    ModelDataFreeUnused();
}
