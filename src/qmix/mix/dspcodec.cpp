#include "qmix/mix/dspcodec.h"

namespace qmix {

bool DSPCodec::IsLooping(u32 ahead) const {
    return m_play.mode & AUDIO_LOOP_NORMAL && m_play.loopLength &&
           (m_play.loopCount < 0 || static_cast<u32>(m_play.loopCount) > ahead);
}

u32 DSPCodec::GetEnd(u32 ahead) const {
    return IsLooping(ahead) ? m_play.loopStart + m_play.loopLength : m_play.sample->length;
}

void DSPCodec::OnSetPosition(u32 position) {
    DSPResampler::OnSetPosition(position);
    m_codec.reset();
    m_next = position;
    m_ahead = 0;
}

bool DSPCodec::OpenPart() {
    u32 offset = m_next;
    for (const PackedPart & part : m_play.sample->GetPacked()) {
        if (offset >= part.length) {
            offset -= part.length;
            continue;
        }
        m_left = part.length - offset;
        m_codec.reset(part.codec->create());
        m_codec->file.reset(FileCreateMemory(false));
        m_file = part.file;
        if (!m_codec->file->Open(m_file->Get(), m_file->bytes, false) &&
            !m_codec->Open(m_play.sample->mode, nullptr) && !m_codec->SetPosition(offset))
            return true;
        m_codec.reset();
        return false;
    }
    return false;
}

AudioResult DSPCodec::Pull(DSPBlock * block, u32, AudioSpeakerMode) {
    const u32 channels = m_play.sample->channels;
    block->channels = channels;
    u32 done = 0;
    for (;;) {
        const u32 end = GetEnd(m_ahead);
        if (m_next >= end) {
            if (!IsLooping(m_ahead)) break;
            ++m_ahead;
            m_next = m_play.loopStart;
            m_codec.reset();
            continue;
        }
        if (done == block->frames) break;  // Read counts a round that ends with the block
        if (!m_codec && !OpenPart()) break;
        u32 frames = std::min({block->frames - done, end - m_next, m_left}), bytes = 0;
        const u32 frameBytes = channels * sizeof(i16);
        m_decoded.assign(usize{frames} * channels, 0);
        m_codec->Read(m_decoded.data(), frames * frameBytes, &bytes);
        if (bytes >= frameBytes) frames = bytes / frameBytes;  // else it is shorter than it said: a pause
        FormatConvert(block->samples + done * channels, AUDIO_FORMAT_FLOAT, 1, m_decoded.data(),
                      AUDIO_FORMAT_PCM16, 1, frames * channels);
        done += frames;
        m_next += frames;
        m_left -= frames;
        if (!m_left) m_codec.reset();
    }
    std::fill_n(block->samples + done * channels, (block->frames - done) * channels, 0.0f);
    return RESULT_OK;
}

// How far it has been heard.
AudioResult DSPCodec::Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) {
    const u64 clock = m_system->graph.GetClock();
    const u32 from = m_play.GetStart(clock, block->frames),
              to = std::max(from, m_play.GetEnd(clock, block->frames));
    const AudioResult result = DSPResampler::Read(block, wantedChannels, speakers);
    m_play.position += m_play.step * (to - from);
    while (m_play.position >> 32 >= GetEnd(0)) {
        if (!IsLooping(0)) {
            m_play.position = i64{m_play.sample->length} << 32;
            SetIdle(true);
            break;
        }
        m_play.position -= i64{m_play.loopLength} << 32;
        if (m_play.loopCount > 0) --m_play.loopCount;
        if (m_ahead) --m_ahead;
    }
    return result;
}

}  // namespace qmix
