#include "host/audio/audio.h"
#include "qmix/dsound/dsbuffers.h"
#include "qmix/output.h"
#include <algorithm>

namespace qmix {

struct DsCapture::Data {
    ~Data() { HostAudioClose(stream); }
    static void OnAudioCallback(void * param, f32 * frames, u32 count);

    CritSect lock;
    HostAudioStream * stream = nullptr;
    DsFormat format = {};
    u32 frameBytes = 0;
    std::vector<u8> ring;
    u32 writeOffset = 0;
    bool running = false;
};

void DsCapture::Data::OnAudioCallback(void * param, f32 * frames, u32 count) {
    Data & data = *static_cast<Data *>(param);
    const CritSectGuard guard(&data.lock);
    const u32 length = static_cast<u32>(data.ring.size());
    while (count && data.running) {
        if (data.writeOffset == length) data.writeOffset = 0;
        const u32 chunkFrames = std::min(count, (length - data.writeOffset) / data.frameBytes),
                  values = chunkFrames * data.format.channels;
        FormatConvert(data.ring.data() + data.writeOffset, data.format.format, CONTIGUOUS, frames,
                      AUDIO_FORMAT_FLOAT, CONTIGUOUS, values);
        data.writeOffset += chunkFrames * data.frameBytes;
        frames += values;
        count -= chunkFrames;
    }
}

DsCapture * DsDevice::OpenCapture(const AudioGuid * guid, const DsFormat & format, u32 bytes) {
    const u32 frameBytes = FormatBits(format.format) / 8 * format.channels;
    u32 index = 0;
    if (!frameBytes || bytes < frameBytes || !DsFindDevice(HOST_AUDIO_CAPTURE, guid, &index)) return nullptr;
    auto data = std::make_unique<DsCapture::Data>();
    data->format = format;
    data->frameBytes = frameBytes;
    data->ring.resize(bytes - bytes % frameBytes);
    data->stream = HostAudioOpen(HOST_AUDIO_CAPTURE, index, {format.rate, format.channels},
                                 DsCapture::Data::OnAudioCallback, data.get());
    if (!data->stream) return nullptr;
    DsCapture * const capture = new DsCapture;
    capture->m_data = data.release();
    return capture;
}

DsResult DsCapture::Start() {
    {
        const CritSectGuard guard(&m_data->lock);
        m_data->running = true;
        m_data->writeOffset = 0;
    }
    HostAudioSetPaused(m_data->stream, false);
    return HostAudioIsLost(m_data->stream) ? DS_NO_DRIVER : DS_OK;
}

DsResult DsCapture::Stop() {
    HostAudioSetPaused(m_data->stream, true);
    const CritSectGuard guard(&m_data->lock);
    m_data->running = false;
    return DS_OK;
}

DsResult DsCapture::GetPosition(u32 * readOffset) {
    const CritSectGuard guard(&m_data->lock);
    *readOffset = m_data->writeOffset % static_cast<u32>(m_data->ring.size());
    return DS_OK;
}

DsResult DsCapture::Lock(u32 offset, u32 bytes, void ** data1, u32 * bytes1, void ** data2, u32 * bytes2) {
    RingPieces pieces;
    if (RingLock(m_data->ring.data(), static_cast<u32>(m_data->ring.size()), offset, bytes, &pieces))
        return DS_INVALID;
    *data1 = pieces.data1;
    *bytes1 = pieces.length1;
    if (data2) *data2 = pieces.data2;
    if (bytes2) *bytes2 = pieces.length2;
    return DS_OK;
}

void DsCapture::Close() {
    delete m_data;
    delete this;
}

}  // namespace qmix
