// Records which device has a copy of which object.
#include "engine/gr/core/grdevint.h"

static bool s_wasEverResident[DDI_IDS];  // by type; skips the search for types that no device stores

// Calls visit for each device with a copy, from the highest id to the lowest.
template <class F>
static void ForEachDeviceWithResource(DdiIdType type, u32 id, const F & visit) {
    if (!s_wasEverResident[type]) return;
    for (u32 i = IdMgrGetEndId(DDI_ID_DEVICE); --i;) {
        auto * device = static_cast<GrDevice *>(IdMgrGet(DDI_ID_DEVICE, i));
        if (device && device->m_residency.residentIds[type].Test(id)) visit(device);
    }
}

void DdiIdMarkResident(u32 deviceId, DdiIdType type, u32 id) {
    GrDevice * device = VERIFY(type < DDI_IDS) ? GrDeviceFromId(deviceId) : nullptr;
    if (!device) return;
    device->m_residency.residentIds[type].Set(id);
    s_wasEverResident[type] = true;
}

void DdiIdRelease(DdiIdType type, u32 id) {
    if (!VERIFY(type < DDI_IDS)) return;
    ForEachDeviceWithResource(type, id, [&](GrDevice * device) {
        device->m_residency.residentIds[type].Reset(id);
        auto * command = GrDeviceAllocCommand<DdiCmdFree>(device, GR_QUEUE_FREES);
        command->idType = type;
        command->id = id;
    });
}

void DdiResidencyFreeDevice(GrDevice * device) { device->m_residency = {}; }

// usedMask: a bit per texture. It is ignored if there are 32 or more.
void DdiTextureMarkUsed(GrDevice * device, u32 count, const u32 * textures, u32 usedMask) {
    for (u32 i = 0; i < count; ++i) {
        // The mask has only 32 bits: longer lists are marked completely.
        if (textures[i] != DDI_INVALID_ID && (count >= 32 || usedMask >> i & 1))
            device->m_residency.usedTextures.Set(textures[i]);
    }
}

// Once a texture has been marked, every flush sends the set, even if it is empty.
void DdiTextureUsedSend(GrDevice * device) {
    const TArray<u32> & words = device->m_residency.usedTextures.words;
    if (words.IsEmpty()) return;
    const u32 bytes = words.Count() * static_cast<u32>(sizeof(u32));
    auto * command = GrDeviceAllocCommand<DdiCmdTexturesUsed>(device, GR_QUEUE_RESOURCES, bytes);
    command->wordCount = words.Count();
    MemCopy(command->Words(), words.Data(), bytes);
}

void DdiTextureUsedClear(GrDevice * device) {
    TArray<u32> & words = device->m_residency.usedTextures.words;
    MemZero(words.Data(), usize{words.Count()} * sizeof(u32));
}

void DdiTextureChanged(u32 texture, const GrRectu & rect) {
    ForEachDeviceWithResource(DDI_ID_TEXTURE, texture, [&](GrDevice * device) {
        auto * command = GrDeviceAllocCommand<DdiCmdTextureRect>(device, GR_QUEUE_RESOURCES);
        command->texture = texture;
        command->rect = rect;
    });
}
