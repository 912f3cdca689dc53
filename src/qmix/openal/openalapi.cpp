#include "qmix/openal/openalapi.h"
#include "host/system/library.h"
#include <algorithm>
#include <cstring>

namespace qmix {

static constexpr const char * NAMES[] = {"alEnable",
                                         "alDisable",
                                         "alIsEnabled",
                                         "alGetBoolean",
                                         "alGetInteger",
                                         "alGetFloat",
                                         "alGetDouble",
                                         "alGetBooleanv",
                                         "alGetIntegerv",
                                         "alGetFloatv",
                                         "alGetDoublev",
                                         "alGetString",
                                         "alGetError",
                                         "alIsExtensionPresent",
                                         "alGetProcAddress",
                                         "alGetEnumValue",
                                         "alListeneri",
                                         "alListenerf",
                                         "alListener3f",
                                         "alListenerfv",
                                         "alGetListeneri",
                                         "alGetListenerf",
                                         "alGetListener3f",
                                         "alGetListenerfv",
                                         "alGenSources",
                                         "alDeleteSources",
                                         "alIsSource",
                                         "alSourcei",
                                         "alSourcef",
                                         "alSource3f",
                                         "alSourcefv",
                                         "alGetSourcei",
                                         "alGetSourcef",
                                         "alGetSourcefv",
                                         "alSourcePlayv",
                                         "alSourcePausev",
                                         "alSourceStopv",
                                         "alSourcePlay",
                                         "alSourcePause",
                                         "alSourceStop",
                                         "alGenBuffers",
                                         "alDeleteBuffers",
                                         "alIsBuffer",
                                         "alBufferData",
                                         "alGetBufferi",
                                         "alGetBufferf",
                                         "alSourceQueueBuffers",
                                         "alSourceUnqueueBuffers",
                                         "alDistanceModel",
                                         "alDopplerFactor",
                                         "alDopplerVelocity",
                                         "alcGetString",
                                         "alcGetIntegerv",
                                         "alcOpenDevice",
                                         "alcCloseDevice",
                                         "alcCreateContext",
                                         "alcMakeContextCurrent",
                                         "alcProcessContext",
                                         "alcGetCurrentContext",
                                         "alcGetContextsDevice",
                                         "alcSuspendContext",
                                         "alcDestroyContext",
                                         "alcGetError",
                                         "alcIsExtensionPresent",
                                         "alcGetProcAddress",
                                         "alcGetEnumValue",
                                         "alSpeedOfSound"};
static_assert(sizeof(OpenAlApi) == std::size(NAMES) * sizeof(void *));

static const OpenAlApi * s_replacement;
void OpenAlOverrideApi(const OpenAlApi * api) { s_replacement = api; }

// It stays loaded: such a library keeps threads, and one cannot know when they are through with it.
bool OpenAlLoad(OpenAlApi * api) {
    static HostLibrary * const library = HostLibraryOpenShared("libopenal.so.1");
    if (s_replacement) {
        *api = *s_replacement;
        return true;
    }
    void * found[std::size(NAMES)];
    if (!library) return false;
    for (usize i = 0; i < std::size(NAMES); ++i)
        if (!(found[i] = HostLibraryFindFunction(library, NAMES[i]))) return false;
    std::memcpy(static_cast<void *>(api), found, sizeof(found));
    return true;
}

// --- Rooms --------------------------------------------------------------------------------------------

void OpenAlEax::Find(const OpenAlApi * newApi) {
    static constexpr struct {
        const char * name;
        EaxVersion level;
    } EXTENSIONS[] = {{"EAX5.0", EAX_5}, {"EAX4.0", EAX_4}, {"EAX3.0", EAX_3}, {"EAX2.0", EAX_2}};
    *this = {};
    api = newApi;
    for (const auto & [name, itsLevel] : EXTENSIONS)
        if (!level && api->isExtensionPresent(name)) level = itsLevel;
    if (!level) return;
    set = reinterpret_cast<Call>(api->getProcAddress("EAXSet"));
    get = reinterpret_cast<Call>(api->getProcAddress("EAXGet"));
    if (!set || !get) level = EAX_NONE;
    if (level != EAX_5) return;
    constexpr u32 SESSION[2] = {6, 2};  // the generation, and how many sends a source has
    Set(EAX5_CONTEXT, EAX5_CONTEXT_SESSION, 0, SESSION, sizeof(SESSION));
}

bool OpenAlEax::Set(const AudioGuid & which, u32 property, u32 source, const void * data, u32 bytes) const {
    set(&which, property, source, const_cast<void *>(data), bytes);
    return !api->getError();
}
bool OpenAlEax::Get(const AudioGuid & which, u32 property, u32 source, void * data, u32 bytes) const {
    get(&which, property, source, data, bytes);
    return !api->getError();
}

bool OpenAlEax::LoadSlotReverb(const AudioGuid & slot, bool * isReady) const {
    constexpr u32 ALL_FLAGS = 3, SHORT_BYTES = 28;
    u32 lock = 0;
    AudioGuid effect = {};
    if (*isReady) return true;
    if (!Get(slot, EAX_SLOT_LOCK, 0, &lock, sizeof(lock))) return false;
    if (lock)  // somebody else's: it will do when it holds a reverb
        *isReady = Get(slot, EAX_SLOT_EFFECT, 0, &effect, sizeof(effect)) && effect == EAX_REVERB_EFFECT;
    else {
        const bool isNew = level == EAX_5;
        const EaxSlotEffect record = {EAX_REVERB_EFFECT, 0, 1, isNew ? ALL_FLAGS : 1, 0, 0.25f};
        *isReady = Set(slot, EAX_SLOT_LOAD, 0, &record, isNew ? sizeof(record) : SHORT_BYTES);
    }
    return *isReady;
}

AudioResult OpenAlEax::SetReverb(const ReverbProperties & properties) {
    const u32 instance = static_cast<u32>(properties.instance) < MAX_REVERB_INSTANCES
                             ? static_cast<u32>(properties.instance)
                             : 0;
    const EaxReverb record = EaxToReverb(properties);
    bool isSet = true;
    switch (level) {
    case EAX_NONE: return RESULT_OK;
    case EAX_5:
        if (!LoadSlotReverb(EAX5_SLOTS[instance], &isLoaded[instance])) return RESULT_BAD_REVERB_INSTANCE;
        isSet = Set(EAX5_SLOTS[instance], EAX_ALL, 0, &record, sizeof(record));
        break;
    case EAX_4: {  // its first slot has a reverb from the start, its second one another effect
        const u32 slot = instance == 1 ? 2 : instance == 2 ? 3 : 0;
        if (slot && !LoadSlotReverb(EAX4_SLOTS[slot], &isLoaded[slot])) return RESULT_BAD_REVERB_INSTANCE;
        isSet = Set(EAX4_SLOTS[slot], EAX_ALL, 0, &record, sizeof(record));
        break;
    }
    case EAX_3: isSet = Set(EAX3_LISTENER, EAX_ALL, 0, &record, sizeof(record)); break;
    case EAX_2: {
        const Eax2Listener old = EaxToListener2(properties);
        isSet = Set(EAX2_LISTENER, EAX_ALL, 0, &old, sizeof(old));
    }
    }
    return isSet ? RESULT_OK : RESULT_DRIVER_CALL_FAILED;
}

// Which slots a source is heard in: as many as the generation has room for.
static bool ChooseSlots(const AudioGuid * const * instances, u32 count, u32 flags, AudioGuid (&slots)[4]) {
    constexpr u32 MOST = 2;
    u32 chosen = 0;
    for (u32 i = 0; i < count; ++i) {
        if (!(flags & REVERB_CHANNEL_INSTANCE0 << i)) continue;
        if (chosen == MOST) return false;
        slots[chosen++] = *instances[i];
    }
    if (!chosen) slots[0] = *instances[0];
    return true;
}

AudioResult OpenAlEax::SetSource(u32 source, const ReverbChannelProperties & properties) const {
    static constexpr const AudioGuid * OF_4[] = {&EAX4_SLOTS[0], &EAX4_SLOTS[2], &EAX4_SLOTS[3]};
    static constexpr const AudioGuid * OF_5[] = {&EAX5_SLOTS[0], &EAX5_SLOTS[1], &EAX5_SLOTS[2],
                                                 &EAX5_SLOTS[3]};
    AudioGuid slots[4] = {};
    const bool isNew = level == EAX_5;
    bool isSet = true;
    switch (level) {
    case EAX_NONE: return RESULT_UNSUPPORTED;
    case EAX_2: {
        const Eax2Buffer record = EaxToBuffer2(properties);
        isSet = Set(EAX2_BUFFER, EAX_ALL, source, &record, sizeof(record));
        break;
    }
    case EAX_3: isSet = Set(EAX3_BUFFER, EAX_ALL, source, &properties, sizeof(properties)); break;
    case EAX_4:
    case EAX_5: {
        if (!(isNew ? ChooseSlots(OF_5, std::size(OF_5), properties.flags, slots)
                    : ChooseSlots(OF_4, std::size(OF_4), properties.flags, slots)))
            return RESULT_NO_CALLBACK;
        const AudioGuid & which = isNew ? EAX5_SOURCE : EAX4_SOURCE;
        Eax5Source record = {properties, 1};
        u32 flags = 0;  // the others are the source's own
        if (!Get(which, EAX_SOURCE_FLAGS, source, &flags, sizeof(flags))) return RESULT_DRIVER_CALL_FAILED;
        record.properties.flags =
            (flags & ~EAX_SOURCE_FLAGS_DEVICE) | (properties.flags & EAX_SOURCE_FLAGS_DEVICE);
        isSet = Set(which, EAX_SOURCE_ACTIVE_SLOTS, source, slots, (isNew ? 4 : 2) * sizeof(AudioGuid)) &&
                Set(which, EAX_ALL, source, &record, isNew ? sizeof(record) : sizeof(record.properties));
    }
    }
    return isSet ? RESULT_OK : RESULT_DRIVER_CALL_FAILED;
}

ReverbChannelProperties OpenAlEax::Reset(u32 source) const {
    ReverbChannelProperties properties;
    if (level == EAX_2) properties.occlusionRoomRatio = EAX2_OCCLUSION_ROOM_RATIO;
    if (level == EAX_4 || level == EAX_5) {
        properties.dopplerFactor = 1;
        properties.airAbsorptionFactor = 0;
    }
    if (level == EAX_5) {
        constexpr i32 SILENT = -10000;
        constexpr EaxSpeakerLevel NONE[] = {{1, SILENT}, {2, SILENT}, {3, SILENT}, {4, SILENT},
                                            {5, SILENT}, {7, SILENT}, {8, SILENT}, {9, SILENT}};
        Set(EAX5_SOURCE, EAX5_SOURCE_SPEAKERS, source, NONE, sizeof(NONE));
        Set(EAX5_SOURCE, EAX_SOURCE_FLAGS, source, &EAX5_SOURCE_FLAGS_RESET, sizeof(u32));
    }
    if (level) SetSource(source, properties);
    return properties;
}

AudioResult OpenAlEax::SetSpeakers(u32 source, bool isPlaced, const EaxSpeakerLevel * levels,
                                   u32 count) const {
    u32 flags = 0;
    if (!Get(EAX5_SOURCE, EAX_SOURCE_FLAGS, source, &flags, sizeof(flags))) return RESULT_DRIVER_CALL_FAILED;
    flags = isPlaced ? flags | EAX5_SOURCE_FLAG_PLACED : flags & ~EAX5_SOURCE_FLAG_PLACED;
    return Set(EAX5_SOURCE, EAX_SOURCE_FLAGS, source, &flags, sizeof(flags)) &&
                   Set(EAX5_SOURCE, EAX5_SOURCE_SPEAKERS, source, levels, count * sizeof(EaxSpeakerLevel))
               ? RESULT_OK
               : RESULT_DRIVER_CALL_FAILED;
}

void OpenAlEax::Mute(u32 source) const {
    constexpr i32 SILENT = -10000;
    static constexpr struct {
        const AudioGuid * set;
        u32 property;
    } ROOMS[] = {{},
                 {&EAX5_SOURCE, EAX_SOURCE_ROOM},
                 {&EAX4_SOURCE, EAX_SOURCE_ROOM},
                 {&EAX3_BUFFER, EAX3_BUFFER_ROOM},
                 {&EAX2_BUFFER, EAX2_BUFFER_ROOM}};
    if (level) Set(*ROOMS[level].set, ROOMS[level].property, source, &SILENT, sizeof(SILENT));
}

}  // namespace qmix
