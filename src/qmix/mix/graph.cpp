#include "qmix/dsp.h"
#include "qmix/system.h"
#include <algorithm>

namespace qmix {

void DspGraph::Init(SystemI * system) {
    m_system = system;
    m_clock = 0;
    m_mixBuffer.resize(usize{system->settings.MixBufferChannels()} * system->settings.blockSamples);
    head = new DSPFilter(system, nullptr);
    groups = new DSPFilter(system, nullptr);
    groups->SetActive(true);
    head->SetName("QMIX SoundCard Unit");
    groups->SetName("QMIX ChannelGroup Target Unit");
    head->AddInput(groups);
}

void DspGraph::Close() {
    if (!m_system) return;
    for (DSPI ** const unit : {&groups, &head}) {
        (*unit)->Detach();
        delete *unit;
        *unit = nullptr;
    }
    while (DSPConnection * const connection = m_freeConnections.PopHead()) delete connection;
    m_buffers.clear();
    m_system = nullptr;
}

f32 * DspGraph::BorrowBuffer() {
    if (m_buffersInUse == m_buffers.size())
        m_buffers.emplace_back(usize{std::max(m_system->settings.MixBufferChannels(), MAX_BLOCK_CHANNELS)} *
                               m_system->settings.blockSamples);
    return m_buffers[m_buffersInUse++].data();
}

void DspGraph::FreeConnection(DSPConnection * connection) {
    connection->inputLink.Unlink();
    connection->outputLink.Unlink();
    const CritSectGuard guard(&m_queueLock);
    m_freeConnections.LinkHead(connection);
}

static bool DependsOn(const TList<DSPConnection, &DSPConnection::inputLink> & inputs, const DSPI * unit,
                      const auto & getInputs) {
    for (const DSPConnection * const input : inputs)
        if (input->source == unit || DependsOn(getInputs(input->source), unit, getInputs)) return true;
    return false;
}

void DspGraph::ApplyChange(const Change & change) {
    // For DependsOn, which has no access to them.
    const auto getInputs = [](DSPI * unit) -> const auto & { return unit->m_inputs; };
    switch (change.kind) {
    case CONNECT:
        if (change.source == change.reader || DependsOn(change.source->m_inputs, change.reader, getInputs))
            return FreeConnection(change.connection);  // refuse cycles
        change.connection->source = change.source;
        change.connection->reader = change.reader;
        change.reader->m_inputs.LinkTail(change.connection);
        change.source->m_outputs.LinkTail(change.connection);
        return;
    case DISCONNECT:
        for (DSPConnection * const input : change.reader->m_inputs)
            if (input->source == change.source) return FreeConnection(input);
        return;
    case DISCONNECT_ALL:
        while (!change.reader->m_inputs.IsEmpty()) FreeConnection(change.reader->m_inputs.Head());
        [[fallthrough]];
    case DISCONNECT_OUTPUTS:
        while (!change.reader->m_outputs.IsEmpty()) FreeConnection(change.reader->m_outputs.Head());
        return;
    }
}

void DspGraph::ApplyChanges() {
    const CritSectGuard guard(&lock);
    std::vector<Change> changes;
    {
        const CritSectGuard queueGuard(&m_queueLock);
        changes.swap(m_changes);
    }
    for (const Change & change : changes) ApplyChange(change);
}

AudioResult DspGraph::Mix(void * samples, u32 frames) {
    if (!samples || !frames) return RESULT_BAD_ARGUMENT;
    const CritSectGuard guard(&lock);
    if (!m_system) return RESULT_NOT_INITIALISED;
    ApplyChanges();
    m_system->PullRecordedSamples();
    m_system->mixTimer.Start();
    const SystemSettings & settings = m_system->settings;
    AudioResult lastFailure = RESULT_OK;
    for (u8 * dest = static_cast<u8 *>(samples); frames;) {
        ++m_pass;
        DSPBlock block = {m_mixBuffer.data(), std::min(frames, settings.blockSamples),
                          settings.outputChannels};
        const u32 sampleCount = block.frames * settings.outputChannels;
        const AudioResult result = head->Read(&block, settings.outputChannels, settings.speakers);
        if (result || !block.samples) {
            std::fill_n(m_mixBuffer.data(), sampleCount, 0.0f);
            block.samples = m_mixBuffer.data();
        }
        FormatConvert(dest, settings.format, CONTIGUOUS, block.samples, AUDIO_FORMAT_FLOAT, CONTIGUOUS,
                      sampleCount);
        dest += usize{block.frames} * settings.FrameBytes();
        frames -= block.frames;
        m_clock += block.frames;
        m_system->output->OnBlockMixed();
        if (result) lastFailure = result;
    }
    m_system->mixTimer.Stop();
    return lastFailure;
}

}  // namespace qmix
