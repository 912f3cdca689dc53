#include "qmix/openal/openalapi.h"
#include "host/system/library.h"
#include <algorithm>
#include <cstring>

namespace qmix {

static constexpr const char * FUNCTION_NAMES[] = {"alEnable",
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
static_assert(sizeof(OpenAlApi) == std::size(FUNCTION_NAMES) * sizeof(void *));

static const OpenAlApi * s_replacement;
void OpenAlOverrideApi(const OpenAlApi * api) { s_replacement = api; }

// Never unloaded: the library may have threads of its own.
bool OpenAlLoad(OpenAlApi * api) {
    static HostLibrary * const library = HostLibraryOpenShared("libopenal.so.1");
    if (s_replacement) {
        *api = *s_replacement;
        return true;
    }
    void * functions[std::size(FUNCTION_NAMES)];
    if (!library) return false;
    for (usize i = 0; i < std::size(FUNCTION_NAMES); ++i)
        if (!(functions[i] = HostLibraryFindFunction(library, FUNCTION_NAMES[i]))) return false;
    std::memcpy(static_cast<void *>(api), functions, sizeof(functions));
    return true;
}

// --- reverb -------------------------------------------------------------------------------------------

constexpr u32 NO_SOURCE = 0;  // for properties of the listener and of effect slots

void OpenAlEax::Init(const OpenAlApi * newApi) {
    static constexpr struct {
        const char * name;
        EaxVersion version;
    } EXTENSIONS[] = {{"EAX5.0", EAX_5}, {"EAX4.0", EAX_4}, {"EAX3.0", EAX_3}, {"EAX2.0", EAX_2}};
    *this = {};
    api = newApi;
    for (const auto & [name, extensionVersion] : EXTENSIONS)
        if (!version && api->isExtensionPresent(name)) version = extensionVersion;
    if (!version) return;
    setFunction = reinterpret_cast<PropertyFunction>(api->getProcAddress("EAXSet"));
    getFunction = reinterpret_cast<PropertyFunction>(api->getProcAddress("EAXGet"));
    if (!setFunction || !getFunction) version = EAX_NONE;
    if (version != EAX_5) return;
    constexpr u32 SESSION[2] = {6, 2};  // EAX generation, and number of sends per source
    SetProperty(EAX5_CONTEXT, EAX5_CONTEXT_SESSION, NO_SOURCE, SESSION, sizeof(SESSION));
}

bool OpenAlEax::SetProperty(const AudioGuid & propertySet, u32 property, u32 source, const void * data,
                            u32 bytes) const {
    setFunction(&propertySet, property, source, const_cast<void *>(data), bytes);
    return !api->getError();
}
bool OpenAlEax::GetProperty(const AudioGuid & propertySet, u32 property, u32 source, void * data,
                            u32 bytes) const {
    getFunction(&propertySet, property, source, data, bytes);
    return !api->getError();
}

bool OpenAlEax::LoadSlotReverb(const AudioGuid & slot, bool * isLoaded) const {
    constexpr u32 ALL_FLAGS = 3, EAX4_RECORD_BYTES = 28;
    u32 lock = 0;
    AudioGuid effect = {};
    if (*isLoaded) return true;
    if (!GetProperty(slot, EAX_SLOT_LOCK, NO_SOURCE, &lock, sizeof(lock))) return false;
    if (lock)  // locked by another program: usable if it has a reverb
        *isLoaded = GetProperty(slot, EAX_SLOT_EFFECT, NO_SOURCE, &effect, sizeof(effect)) &&
                    effect == EAX_REVERB_EFFECT;
    else {
        const bool isEax5 = version == EAX_5;
        const EaxSlotEffect record = {.effect = EAX_REVERB_EFFECT,
                                      .volume = 0,
                                      .lock = 1,
                                      .flags = isEax5 ? ALL_FLAGS : 1,
                                      .occlusion = 0,
                                      .occlusionLfRatio = 0.25f};
        *isLoaded =
            SetProperty(slot, EAX_SLOT_LOAD, NO_SOURCE, &record, isEax5 ? sizeof(record) : EAX4_RECORD_BYTES);
    }
    return *isLoaded;
}

AudioResult OpenAlEax::SetReverb(const ReverbProperties & properties) {
    const u32 instance = static_cast<u32>(properties.instance) < MAX_REVERB_INSTANCES
                             ? static_cast<u32>(properties.instance)
                             : 0;
    const EaxReverb record = EaxToReverb(properties);
    bool isSet = true;
    switch (version) {
    case EAX_NONE: return RESULT_OK;
    case EAX_5:
        if (!LoadSlotReverb(EAX5_SLOTS[instance], &isSlotLoaded[instance])) return RESULT_BAD_REVERB_INSTANCE;
        isSet = SetProperty(EAX5_SLOTS[instance], EAX_ALL, NO_SOURCE, &record, sizeof(record));
        break;
    case EAX_4: {  // slot 0 always has a reverb, slot 1 another effect
        const u32 slot = instance == 1 ? 2 : instance == 2 ? 3 : 0;
        if (slot && !LoadSlotReverb(EAX4_SLOTS[slot], &isSlotLoaded[slot])) return RESULT_BAD_REVERB_INSTANCE;
        isSet = SetProperty(EAX4_SLOTS[slot], EAX_ALL, NO_SOURCE, &record, sizeof(record));
        break;
    }
    case EAX_3: isSet = SetProperty(EAX3_LISTENER, EAX_ALL, NO_SOURCE, &record, sizeof(record)); break;
    case EAX_2: {
        const Eax2Listener listener = EaxToListener2(properties);
        isSet = SetProperty(EAX2_LISTENER, EAX_ALL, NO_SOURCE, &listener, sizeof(listener));
    }
    }
    return isSet ? RESULT_OK : RESULT_DRIVER_CALL_FAILED;
}

constexpr usize EAX4_ACTIVE_SLOTS = 2, EAX5_ACTIVE_SLOTS = 4;  // elements of the property
// Selects the slots that a source sends to, and leaves the other elements empty. False: more than a source can have.
static bool ChooseSlots(const AudioGuid * const * instanceSlots, u32 count, u32 flags,
                        AudioGuid (&slots)[EAX5_ACTIVE_SLOTS]) {
    constexpr u32 MAX_SLOTS = 2;
    u32 slotCount = 0;
    for (u32 i = 0; i < count; ++i) {
        if (!(flags & REVERB_CHANNEL_INSTANCE0 << i)) continue;
        if (slotCount == MAX_SLOTS) return false;
        slots[slotCount++] = *instanceSlots[i];
    }
    if (!slotCount) slots[0] = *instanceSlots[0];
    return true;
}

AudioResult OpenAlEax::SetSourceProperties(u32 source, const ReverbChannelProperties & properties) const {
    static constexpr const AudioGuid * EAX4_INSTANCES[] = {&EAX4_SLOTS[0], &EAX4_SLOTS[2], &EAX4_SLOTS[3]};
    static constexpr const AudioGuid * EAX5_INSTANCES[] = {&EAX5_SLOTS[0], &EAX5_SLOTS[1], &EAX5_SLOTS[2],
                                                           &EAX5_SLOTS[3]};
    AudioGuid slots[EAX5_ACTIVE_SLOTS] = {};
    const bool isEax5 = version == EAX_5;
    bool isSet = true;
    switch (version) {
    case EAX_NONE: return RESULT_UNSUPPORTED;
    case EAX_2: {
        const Eax2Buffer record = EaxToBuffer2(properties);
        isSet = SetProperty(EAX2_BUFFER, EAX_ALL, source, &record, sizeof(record));
        break;
    }
    case EAX_3: isSet = SetProperty(EAX3_BUFFER, EAX_ALL, source, &properties, sizeof(properties)); break;
    case EAX_4:
    case EAX_5: {
        if (!(isEax5 ? ChooseSlots(EAX5_INSTANCES, std::size(EAX5_INSTANCES), properties.flags, slots)
                     : ChooseSlots(EAX4_INSTANCES, std::size(EAX4_INSTANCES), properties.flags, slots)))
            return RESULT_NO_CALLBACK;
        const AudioGuid & propertySet = isEax5 ? EAX5_SOURCE : EAX4_SOURCE;
        Eax5Source record = {properties, 1};
        u32 flags = 0;  // keeps those that are not part of the record
        if (!GetProperty(propertySet, EAX_SOURCE_FLAGS, source, &flags, sizeof(flags)))
            return RESULT_DRIVER_CALL_FAILED;
        record.properties.flags =
            (flags & ~EAX_SOURCE_FLAGS_DEVICE) | (properties.flags & EAX_SOURCE_FLAGS_DEVICE);
        isSet = SetProperty(propertySet, EAX_SOURCE_ACTIVE_SLOTS, source, slots,
                            (isEax5 ? EAX5_ACTIVE_SLOTS : EAX4_ACTIVE_SLOTS) * sizeof(AudioGuid)) &&
                SetProperty(propertySet, EAX_ALL, source, &record,
                            isEax5 ? sizeof(record) : sizeof(record.properties));
    }
    }
    return isSet ? RESULT_OK : RESULT_DRIVER_CALL_FAILED;
}

ReverbChannelProperties OpenAlEax::ResetSource(u32 source) const {
    ReverbChannelProperties properties;
    if (version == EAX_2) properties.occlusionRoomRatio = EAX2_OCCLUSION_ROOM_RATIO;
    if (version == EAX_4 || version == EAX_5) {
        properties.dopplerFactor = 1;
        properties.airAbsorptionFactor = 0;
    }
    if (version == EAX_5) {
        constexpr i32 SILENT = -10000;
        constexpr EaxSpeakerLevel ALL_SPEAKERS_SILENT[] = {{1, SILENT}, {2, SILENT}, {3, SILENT},
                                                           {4, SILENT}, {5, SILENT}, {7, SILENT},
                                                           {8, SILENT}, {9, SILENT}};
        SetProperty(EAX5_SOURCE, EAX5_SOURCE_SPEAKERS, source, ALL_SPEAKERS_SILENT,
                    sizeof(ALL_SPEAKERS_SILENT));
        SetProperty(EAX5_SOURCE, EAX_SOURCE_FLAGS, source, &EAX5_SOURCE_FLAGS_RESET, sizeof(u32));
    }
    if (version) SetSourceProperties(source, properties);
    return properties;
}

AudioResult OpenAlEax::SetSpeakers(u32 source, bool is3d, const EaxSpeakerLevel * levels, u32 count) const {
    u32 flags = 0;
    if (!GetProperty(EAX5_SOURCE, EAX_SOURCE_FLAGS, source, &flags, sizeof(flags)))
        return RESULT_DRIVER_CALL_FAILED;
    flags = is3d ? flags | EAX5_SOURCE_FLAG_3D : flags & ~EAX5_SOURCE_FLAG_3D;
    return SetProperty(EAX5_SOURCE, EAX_SOURCE_FLAGS, source, &flags, sizeof(flags)) &&
                   SetProperty(EAX5_SOURCE, EAX5_SOURCE_SPEAKERS, source, levels,
                               count * sizeof(EaxSpeakerLevel))
               ? RESULT_OK
               : RESULT_DRIVER_CALL_FAILED;
}

void OpenAlEax::MuteReverb(u32 source) const {
    constexpr i32 SILENT = -10000;
    static constexpr struct {
        const AudioGuid * set;
        u32 property;         // the room level
    } REVERB_LEVELS[] = {{},  // by EaxVersion
                         {&EAX5_SOURCE, EAX_SOURCE_ROOM},
                         {&EAX4_SOURCE, EAX_SOURCE_ROOM},
                         {&EAX3_BUFFER, EAX3_BUFFER_ROOM},
                         {&EAX2_BUFFER, EAX2_BUFFER_ROOM}};
    if (version)
        SetProperty(*REVERB_LEVELS[version].set, REVERB_LEVELS[version].property, source, &SILENT,
                    sizeof(SILENT));
}

}  // namespace qmix
