// Creates sounds from a path, a URL or memory: opens the file, finds a codec, and loads the samples.
#include "host/system/file.h"
#include "host/system/text.h"
#include "qmix/mix/samplesoftware.h"
#include "qmix/sound/channelsplitsample.h"
#include "qmix/sound/loader.h"
#include "qmix/sound/stream.h"
#include "qmix/system.h"
#include <algorithm>

namespace qmix {

constexpr f32 MAX_METRES = 10000;  // initial maximum distance of sounds
constexpr u32 MEMORY_MODES = AUDIO_MEMORY | AUDIO_MEMORY_IN_PLACE;
constexpr u32 LOOP_MODES = AUDIO_LOOP_OFF | AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG;

static u32 CompleteMode(u32 mode) {
    constexpr u32 MODES_3D = AUDIO_HEAD_RELATIVE | AUDIO_WORLD_RELATIVE | AUDIO_ROLLOFF_INVERSE |
                             AUDIO_ROLLOFF_LINEAR | AUDIO_ROLLOFF_CUSTOM;
    if (mode & AUDIO_STREAM) mode = (mode & ~(AUDIO_SAMPLE | AUDIO_COMPRESSED)) | AUDIO_IS_STREAM;
    if (mode & AUDIO_2D) mode &= ~MODES_3D;
    return mode & MODES_3D ? mode | AUDIO_3D : mode;
}

SampleSound * SystemI::NewSample(u32 mode) {
    if (mode & AUDIO_SOFTWARE) return software ? new SampleSoftware : nullptr;
    return output->GetMaxSampleChannels(mode) == 1 ? new ChannelSplitSample : output->NewSample(mode);
}

static std::unique_ptr<File> CreateFile(const SystemI & system, const void * name, u32 mode,
                                        const AudioExtraInfo * info) {
    const bool copyData = mode & AUDIO_STREAM && mode & AUDIO_MEMORY;  // a stream reads on after the call
    if (mode & (MEMORY_MODES | AUDIO_USER_DATA)) return std::unique_ptr<File>(FileCreateMemory(copyData));
    for (const AudioFileCallbacks * const callbacks : {info ? &info->file : nullptr, &system.settings.file})
        if (callbacks && callbacks->open && callbacks->close && callbacks->read && callbacks->seek)
            return std::unique_ptr<File>(FileCreateUser(*callbacks));
    return std::unique_ptr<File>(
        FileIsUrl(name, mode & AUDIO_WIDE_NAME) ? FileCreateNet(system.settings.proxy) : FileCreateDisk());
}

// Finds the first codec that recognises the file. Tags that other codecs have found are kept.
static AudioResult FindCodec(const SystemI & system, std::unique_ptr<File> * file, u32 mode,
                             const AudioExtraInfo * info, std::unique_ptr<Codec> * foundCodec) {
    constexpr u32 ALSO_TAGS_TYPE = 13;  // requesting it accepts CODEC_TAGS, too
    const CodecType requiredType = mode & AUDIO_USER_DATA ? CODEC_USER
                                   : mode & AUDIO_RAW     ? CODEC_RAW
                                                          : CodecType{};
    const u32 requestedType = info && !(mode & AUDIO_USER_DATA) ? info->codecType : 0;
    Metadata tags;
    for (const CodecDescription * const description : system.codecs) {
        const CodecType type = description->type;
        if (requiredType ? type != requiredType : type == CODEC_RAW || type == CODEC_USER) continue;
        if (requestedType && type != requestedType &&
            !(requestedType == ALSO_TAGS_TYPE && type == CODEC_TAGS))
            continue;
        std::unique_ptr<Codec> codec(description->create());
        codec->file = std::move(*file);
        const AudioResult result = codec->Open(mode, info);
        if (!result) {
            codec->GetTags()->Merge(&tags);
            *foundCodec = std::move(codec);
            return RESULT_OK;
        }
        tags.Merge(codec->GetTags());
        *file = std::move(codec->file);
        if (result != RESULT_BAD_FORMAT && result != RESULT_FILE_END) return result;
    }
    return RESULT_BAD_FORMAT;
}

// The title in the tags, or the file name.
static std::string FindSoundName(SoundI & sound, const void * name, u32 mode) {
    for (const char * const tagName : {"TITLE", "TT2"})
        if (const std::string text = sound.codec->GetTags()->GetText(tagName); !text.empty()) return text;
    if (mode & (MEMORY_MODES | AUDIO_USER_DATA)) return {};
    char text[HOST_PATH_CHARS * 3];
    if (mode & AUDIO_WIDE_NAME)
        TextToUtf8(text, sizeof(text), static_cast<const char16_t *>(name));
    else
        text[std::string_view(static_cast<const char *>(name)).copy(text, sizeof(text) - 1)] = 0;
    const std::string path = text;
    return path.substr(path.find_last_of("\\/") + 1);
}

// Loads all samples: decoded, or compressed as in the file.
static AudioResult FillSample(SampleSound * sample) {
    const bool isCompressed = sample->mode & AUDIO_COMPRESSED;
    const u32 frameBytes = sample->GetFrameBytes();
    if (isCompressed)
        if (const AudioResult result = sample->codec->file->Seek(0)) return result;
    for (u32 offset = 0; offset < sample->lengthBytes;) {
        void * data[2];
        u32 bytes[2], bytesRead = 0;
        const u32 chunkBytes = std::min(sample->lengthBytes - offset, sample->GetChunkBytes());
        AudioResult result = sample->Lock(offset, chunkBytes, &data[0], &data[1], &bytes[0], &bytes[1]);
        if (result) return result;
        result = isCompressed ? sample->codec->file->Read(data[0], bytes[0], &bytesRead)
                              : sample->codec->Read(data[0], bytes[0], &bytesRead);
        if (sample->readCallback && bytesRead) sample->readCallback(sample, data[0], bytesRead);
        sample->Unlock(data[0], data[1], bytes[0], bytes[1]);
        if (result && result != RESULT_FILE_END) return result;
        if (result || !bytesRead) {  // shorter than its header says: a loop up to the end is shortened
            const u32 samplesRead = (offset + bytesRead) / frameBytes;
            if (!isCompressed && sample->loopStart + sample->loopLength == sample->length &&
                samplesRead > sample->loopStart)
                sample->loopLength = samplesRead - sample->loopStart;
            return RESULT_OK;
        }
        offset += bytesRead;
    }
    return RESULT_OK;
}

AudioResult SystemI::LoadSample(SampleSound * sample, u32 mode, const AudioExtraInfo * info) {
    WaveFormat wave = sample->codec->GetWaveFormat();
    void * inPlace = nullptr;
    mode &= ~AUDIO_COMPRESSED;
    if (wave.format > AUDIO_FORMAT_FLOAT) {
        mode |= AUDIO_COMPRESSED;
        wave.lengthBytes = sample->codec->file->GetLength();
    }
    if (mode & AUDIO_MEMORY_IN_PLACE) {
        inPlace = const_cast<void *>(sample->codec->GetInPlaceData());
        if (!inPlace) return RESULT_NOT_IN_PLACE;
    }
    if (wave.length == FILE_LENGTH_UNKNOWN) return RESULT_OUT_OF_MEMORY;
    AudioResult result = sample->Init(this, wave, mode, inPlace);
    if (result) return result;
    if (wave.loopEnd) {
        sample->loopStart = wave.loopStart;
        sample->loopLength = wave.loopEnd - wave.loopStart + 1;
    }
    if (info && info->subsounds) {  // silent until SetSentence
        sample->subsounds.resize(std::min(info->subsounds, MAX_SUBSOUNDS));
        return sample->SetSentence(nullptr, 0);
    }
    if (!inPlace) result = FillSample(sample);
    sample->codec->OnSoundCreated(sample);
    return result;
}

AudioResult SystemI::LoadStream(StreamSound * stream, u32 mode, const AudioExtraInfo * info) {
    const WaveFormat & wave = stream->codec->GetWaveFormat();
    stream->length = wave.length;
    stream->lengthBytes = wave.lengthBytes;
    stream->loopStart = wave.loopStart;
    stream->loopLength = wave.loopEnd ? wave.loopEnd - wave.loopStart + 1 : wave.length;
    AudioResult result = stream->Init(this, mode, info);
    if (result) return result;
    if (info && info->subsounds) {
        stream->subsounds.resize(std::min(info->subsounds, MAX_SUBSOUNDS));
        return stream->SetSentence(nullptr, 0);
    }
    if (!(mode & AUDIO_USER_DATA)) {
        u32 bytes = settings.streamBufferSize;
        if (settings.streamBufferUnit != AUDIO_UNIT_RAW_BYTES) {
            u32 samples = 0;
            result = UnitToSamples(bytes, settings.streamBufferUnit, stream->defaults.frequency,
                                   stream->channels, stream->format, &samples);
            if (!result) result = SamplesToBytes(samples, stream->channels, stream->format, &bytes);
            if (result) return result;
        }
        result = stream->codec->file->EnableDoubleBuffer(bytes);
        if (result) return result;
    }
    stream->codec->OnSoundCreated(stream);
    u32 start = 0;
    if (info && info->initialPositionUnit)
        if (info->initialPositionUnit == AUDIO_UNIT_RAW_BYTES ||
            UnitToSamples(info->initialPosition, info->initialPositionUnit, stream->defaults.frequency,
                          stream->channels, stream->format, &start))
            return RESULT_BAD_ARGUMENT;
    if (mode & AUDIO_OPEN_ONLY) return stream->Seek(start);
    stream->voice->loading = true;
    result = stream->voice->PrepareRing(start);
    stream->voice->loading = false;
    return result;
}

AudioResult SystemI::OpenSound(SoundI * sound, std::unique_ptr<File> * file, const void * name, u32 mode,
                               const AudioExtraInfo * info) {
    const u32 offset = info ? info->fileOffset : 0, length = info ? info->length : 0;
    // The length of a memory block includes the offset, that of a file does not.
    const u32 end = length && !(mode & MEMORY_MODES) ? length + offset : length;
    AudioResult result = (*file)->Open(mode & AUDIO_USER_DATA ? nullptr : name, end, mode & AUDIO_WIDE_NAME,
                                       info ? info->key : nullptr);
    if (!result && offset) (*file)->SetStart(offset);
    if (!result) result = FindCodec(*this, file, mode, info, &sound->codec);
    if (result) return result;
    const WaveFormat & wave = sound->codec->GetWaveFormat();
    if (wave.channels > settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    if (info) {
        sound->readCallback = info->read;
        sound->seekCallback = info->seek;
        sound->userData = info->userData;
        sound->channelOrder = info->channelOrder;
    }
    sound->format = wave.format;
    sound->channels = wave.channels;
    sound->defaults.frequency = static_cast<f32>(wave.frequency);
    sound->speakerMask = wave.speakerMask;
    sound->minDistance = unitsPerMetre;
    sound->maxDistance = MAX_METRES * unitsPerMetre;
    if (sound->IsStream()) mode &= ~AUDIO_LOOP_PING_PONG;  // streams cannot play backwards
    if (!(mode & LOOP_MODES)) mode |= wave.loopEnd ? AUDIO_LOOP_NORMAL : AUDIO_LOOP_OFF;
    if (!(mode & (AUDIO_2D | AUDIO_3D))) mode |= AUDIO_2D;
    sound->mode = mode;
    result = sound->IsStream() ? LoadStream(static_cast<StreamSound *>(sound), mode, info)
                               : LoadSample(static_cast<SampleSound *>(sound), mode, info);
    if (!result && !(mode & AUDIO_NO_NAME)) sound->name = FindSoundName(*sound, name, mode);
    return result;
}

// Also called by the loader thread. `sound` is empty; the caller keeps it even after a failure.
AudioResult SystemI::LoadSound(SoundI * sound, const void * name, u32 mode, const AudioExtraInfo * info,
                               SoundLoader * currentLoader) {
    std::unique_ptr<File> file = CreateFile(*this, name, mode, info);
    if (currentLoader) currentLoader->SetFile(file.get());  // lets the loader cancel the file
    const AudioResult result = OpenSound(sound, &file, name, mode, info);
    if (currentLoader) currentLoader->SetFile(nullptr);
    if (!sound->IsStream() && !(mode & AUDIO_OPEN_ONLY) && sound->codec) sound->codec->file.reset();
    return result;
}

AudioResult SystemI::CreateSound(const void * nameOrData, u32 mode, const AudioExtraInfo * info,
                                 SoundI ** sound) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!sound) return RESULT_BAD_ARGUMENT;
    *sound = nullptr;
    if ((!nameOrData && !(mode & AUDIO_USER_DATA)) || (info && info->size != sizeof(*info)))
        return RESULT_BAD_ARGUMENT;
    if (mode & (AUDIO_USER_DATA | AUDIO_RAW) &&
        (!info || !info->length || !info->channels || !info->frequency))
        return RESULT_BAD_ARGUMENT;
    mode = CompleteMode(mode);
    if (mode & AUDIO_HARDWARE && mode & AUDIO_MEMORY_IN_PLACE && !(mode & AUDIO_STREAM))
        return RESULT_NO_SOFTWARE_MIXER;
    // Hardware sounds need an output with its own samples and voices.
    const bool isHardware = !(mode & AUDIO_SOFTWARE) && output->HasHardwareSamples() && output->GetPool(mode);
    mode = isHardware ? mode | AUDIO_HARDWARE : (mode & ~AUDIO_HARDWARE) | AUDIO_SOFTWARE;
    std::unique_ptr<SoundI> newSound(mode & AUDIO_STREAM ? new StreamSound
                                                         : static_cast<SoundI *>(NewSample(mode)));
    if (!newSound) return RESULT_NO_SOFTWARE_MIXER;
    newSound->system = this;
    if (mode & AUDIO_NONBLOCKING) {
        if (!loader) loader = std::make_unique<SoundLoader>(this);
        loader->Add(newSound.get(), nameOrData, mode, info);
    } else if (const AudioResult result = LoadSound(newSound.get(), nameOrData, mode, info))
        return result;
    const CritSectGuard guard(&soundListLock);
    sounds.LinkTail(newSound.get());
    *sound = newSound.release();
    return RESULT_OK;
}

void SystemI::StopLoading(SoundI * sound) {
    if (loader) loader->Remove(sound);
}

}  // namespace qmix
