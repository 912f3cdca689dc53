#include "qmix/mix/dspcodec.h"

namespace qmix {

bool DSPCodec::IsLooping(u32 loopsAhead) const {
    return m_play.mode & AUDIO_LOOP_NORMAL && m_play.loopLength &&
           (m_play.loopCount < 0 || static_cast<u32>(m_play.loopCount) > loopsAhead);
}

u32 DSPCodec::GetPlaybackEnd(u32 loopsAhead) const {
    return IsLooping(loopsAhead) ? m_play.loopStart + m_play.loopLength : m_play.sample->length;
}

void DSPCodec::OnSetPosition(u32 position) {
    DSPResampler::OnSetPosition(position);
    m_codec.reset();
    m_nextSample = position;
    m_decodedLoopsAhead = 0;
}

bool DSPCodec::OpenSubsound() {
    u32 offset = m_nextSample;
    for (const CompressedSubsound & subsound : m_play.sample->GetCompressedSubsounds()) {
        if (offset >= subsound.length) {
            offset -= subsound.length;
            continue;
        }
        m_subsoundSamplesLeft = subsound.length - offset;
        m_codec.reset(subsound.codec->create());
        m_codec->file.reset(FileCreateMemory());
        m_subsoundData = subsound.file;
        if (!m_codec->file->Open(m_subsoundData->Get(), m_subsoundData->bytes) &&
            !m_codec->Open(m_play.sample->mode, nullptr) && !m_codec->SetPosition(offset))
            return true;
        m_codec.reset();
        return false;
    }
    return false;
}

AudioResult DSPCodec::ReadSource(DSPBlock * block, u32, AudioSpeakerMode) {
    const u32 channels = m_play.sample->channels;
    block->channels = channels;
    u32 framesDone = 0;
    for (;;) {
        const u32 end = GetPlaybackEnd(m_decodedLoopsAhead);
        if (m_nextSample >= end) {
            if (!IsLooping(m_decodedLoopsAhead)) break;
            ++m_decodedLoopsAhead;
            m_nextSample = m_play.loopStart;
            m_codec.reset();
            continue;
        }
        // Follows the loop check, as Read counts a loop that ends with the block.
        if (framesDone == block->frames) break;
        if (!m_codec && !OpenSubsound()) break;
        u32 frames = std::min({block->frames - framesDone, end - m_nextSample, m_subsoundSamplesLeft}),
            bytes = 0;
        const u32 frameBytes = channels * sizeof(i16);
        m_decoded.assign(usize{frames} * channels, 0);
        m_codec->Read(m_decoded.data(), frames * frameBytes, &bytes);
        // If nothing was read, the subsound is shorter than its header says, and is continued by silence.
        if (bytes >= frameBytes) frames = bytes / frameBytes;
        FormatConvert(block->samples + framesDone * channels, AUDIO_FORMAT_FLOAT, CONTIGUOUS,
                      m_decoded.data(), AUDIO_FORMAT_PCM16, CONTIGUOUS, frames * channels);
        framesDone += frames;
        m_nextSample += frames;
        m_subsoundSamplesLeft -= frames;
        if (!m_subsoundSamplesLeft) m_codec.reset();
    }
    std::fill_n(block->samples + framesDone * channels, (block->frames - framesDone) * channels, 0.0f);
    return RESULT_OK;
}

// Also advances the position by the frames that are played.
AudioResult DSPCodec::Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) {
    const u64 clock = m_system->graph.GetClock();
    const u32 start = m_play.GetFirstFrame(clock, block->frames),
              end = std::max(start, m_play.GetEndFrame(clock, block->frames));
    const AudioResult result = DSPResampler::Read(block, requestedChannels, speakers);
    // Positions and steps are in samples, 32.32 fixed point.
    m_play.position += m_play.step * (end - start);
    while (m_play.position >> FRACTION_BITS >= GetPlaybackEnd()) {
        if (!IsLooping()) {
            m_play.position = i64{m_play.sample->length} << FRACTION_BITS;
            SetIdle(true);
            break;
        }
        m_play.position -= i64{m_play.loopLength} << FRACTION_BITS;
        if (m_play.loopCount > 0) --m_play.loopCount;
        if (m_decodedLoopsAhead) --m_decodedLoopsAhead;
    }
    return result;
}

}  // namespace qmix
