// What the program itself switches, at its start and its end.
#include "engine/model/mdlinstance.h"

ModelWorld g_modelWorld;

void ModelCount(u32 * requests, bool isOn) {
    if (isOn)
        ++*requests;
    else if (VERIFY(*requests))
        --*requests;
}

void ModelSetCacheRetain(bool isRetained) { ModelDataRetain(isRetained); }
void ModelSuppressAnimLod(bool isSuppressed) { ModelCount(&g_modelWorld.animLodSuppressed, isSuppressed); }
void ModelSuppressImpostors(bool isSuppressed) {
    ModelCount(&g_modelWorld.impostorsSuppressed, isSuppressed);
}

void ModelShutdown() {
    ModelRetireAll();
    ModelDataFreeUnused();
}
