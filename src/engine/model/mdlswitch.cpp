// Global settings, and shutdown.
#include "engine/model/mdlinstance.h"

ModelWorld g_modelWorld;

void ModelAddOrRemoveRequest(u32 * requests, bool isAdded) {
    if (isAdded)
        ++*requests;
    else if (VERIFY(*requests))
        --*requests;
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
