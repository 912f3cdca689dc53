// Global settings, and shutdown.
#include "engine/model/mdlinstance.h"

ModelWorld g_modelWorld;

void ModelCountRequest(u32 * requests, bool isAdded) {
    if (isAdded)
        ++*requests;
    else if (VERIFY(*requests))
        --*requests;
}

void ModelSetCacheRetain(bool isRetained) { ModelDataRetain(isRetained); }
void ModelSuppressAnimLod(bool isSuppressed) {
    ModelCountRequest(&g_modelWorld.animLodSuppressed, isSuppressed);
}
void ModelSuppressImpostors(bool isSuppressed) {
    ModelCountRequest(&g_modelWorld.impostorsSuppressed, isSuppressed);
}

void ModelShutdown() {
    ModelRetireAll();
    ModelDataFreeUnused();
}
