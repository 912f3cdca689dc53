// Global settings, and shutdown.
#include "engine/model/mdlinstance.h"

ModelWorld g_modelWorld;

void ModelAddOrRemoveRequest(u32 * requestCount, bool isAdded) {
    if (isAdded)
        ++*requestCount;
    else if (VERIFY(*requestCount))
        --*requestCount;
}

void ModelSetCacheRetain(bool isRetained) { ModelDataRetain(isRetained); }
void ModelSuppressAnimLod(bool isSuppressed) {
    ModelAddOrRemoveRequest(&g_modelWorld.animLodSuppressed, isSuppressed);
}
void ModelSuppressImpostors(bool isSuppressed) {
    ModelAddOrRemoveRequest(&g_modelWorld.impostorsSuppressed, isSuppressed);
}

void ModelShutdown() {
    ModelRetireAll();
    ModelDataFreeUnused();
}
