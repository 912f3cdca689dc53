#include "qmix/dsp.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

static std::atomic<u32> s_lastId;

DSPI::DSPI(SystemI * system, const DSPDescription * description)
    : m_system(system), m_description(description), m_id(++s_lastId),
      m_name(description ? description->name : "QMIX Mixer unit") {}

void DSPI::SetPosition(u32 position, bool inputsToo) {
    const CritSectGuard guard(&m_system->graph.lock);
    if (inputsToo)
        for (DSPConnection * const input : m_inputs) input->source->SetPosition(position, true);
    OnSetPosition(position);
}

AudioResult DSPI::SetParameter(u32 index, f32 value) {
    if (!m_description || !m_description->parameterCount) return RESULT_NO_CALLBACK;
    if (index >= m_description->parameterCount || value != value) return RESULT_BAD_ARGUMENT;
    const DSPParameter & parameter = m_description->parameters[index];
    const CritSectGuard guard(&m_system->graph.lock);
    return OnSetParameter(index, std::clamp(value, parameter.min, parameter.max));
}

AudioResult DSPI::GetParameter(u32 index, f32 * value, char * text, u32 textBytes) {
    if (!m_description || !m_description->parameterCount) return RESULT_NO_CALLBACK;
    if (index >= m_description->parameterCount) return RESULT_BAD_ARGUMENT;
    f32 found = 0;
    char words[32] = {};
    const CritSectGuard guard(&m_system->graph.lock);
    const AudioResult result = OnGetParameter(index, &found, words);
    if (value) *value = found;
    if (text && textBytes) {
        const usize length = std::min<usize>(std::strlen(words), textBytes - 1);
        std::memcpy(text, words, length);
        text[length] = 0;
    }
    return result;
}

AudioResult DSPI::AddInput(DSPI * source, DSPConnection ** connection, DSPConnection * levels) {
    if (!source) return RESULT_BAD_ARGUMENT;
    DspGraph & graph = m_system->graph;
    if (source == graph.head) return RESULT_BAD_CONNECTION;
    const CritSectGuard guard(&graph.m_queueLock);
    DSPConnection * edge = graph.m_free.PopHead();
    if (!edge) edge = new DSPConnection;
    if (levels)
        edge->CopyLevels(levels);
    else
        edge->Reset();
    graph.m_changes.push_back({DspGraph::CONNECT, this, source, edge, false, false});
    if (connection) *connection = edge;
    return RESULT_OK;
}

void DSPI::Disconnect(DSPI * source) {
    const CritSectGuard guard(&m_system->graph.m_queueLock);
    m_system->graph.m_changes.push_back({DspGraph::DISCONNECT, this, source, nullptr, false, false});
}

void DSPI::DisconnectAll(bool inputs, bool outputs) {
    const CritSectGuard guard(&m_system->graph.m_queueLock);
    m_system->graph.m_changes.push_back({DspGraph::DISCONNECT_ALL, this, nullptr, nullptr, inputs, outputs});
}

void DSPI::Detach() {
    DisconnectAll(true, true);
    m_system->graph.ApplyChanges();
}

u32 DSPI::GetInputCount() {
    const CritSectGuard guard(&m_system->graph.lock);
    m_system->graph.ApplyChanges();
    u32 count = 0;
    for ([[maybe_unused]] DSPConnection * const input : m_inputs) ++count;
    return count;
}

AudioResult DSPI::GetInput(u32 index, DSPI ** unit) {
    const CritSectGuard guard(&m_system->graph.lock);
    m_system->graph.ApplyChanges();
    *unit = nullptr;
    if (m_inputs.IsEmpty()) return RESULT_MISSING_OBJECT;
    for (DSPConnection * const input : m_inputs)
        if (!index--) {
            *unit = input->source;
            return RESULT_OK;
        }
    return RESULT_BAD_ARGUMENT;
}

DSPFilter::~DSPFilter() {}

// Into the place that the block came with, unless the only source has what is wanted in a place of its own.
AudioResult DSPFilter::MixInputs(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) {
    DspGraph & graph = m_system->graph;
    const DSPBlock mixed = {block->samples, block->frames, wantedChannels};
    const bool anyChannels =
        this != graph.head && !(HasProcess() && m_description && m_description->channels);
    f32 * const lent = graph.BorrowBuffer();
    AudioResult result = RESULT_OK;
    *block = {nullptr, mixed.frames, wantedChannels};
    const auto sounds = [](const DSPConnection * input) {
        return input->source->m_active && !input->source->m_idle;
    };
    u32 count = 0;
    for (const DSPConnection * const input : m_inputs) count += sounds(input);
    const bool alone = count == 1;
    for (DSPConnection * const input : m_inputs) {
        DSPI * const source = input->source;
        if (!sounds(input)) continue;
        DSPBlock part = {lent, mixed.frames, wantedChannels};
        result = source->Read(&part, wantedChannels, speakers);
        if (result) break;
        if (!part.samples) continue;
        if (alone && input->PassesThrough(part.channels, wantedChannels, anyChannels)) {
            *block = part;
            break;
        }
        if (!block->samples) {
            std::fill_n(mixed.samples, mixed.frames * wantedChannels, 0.0f);
            *block = mixed;
        }
        input->Mix(mixed, part, speakers);
    }
    graph.GiveBack();
    return result;
}

AudioResult DSPFilter::Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) {
    DspGraph & graph = m_system->graph;
    const bool shared = m_outputs.Head() != m_outputs.Tail();
    if (shared && m_sharedPass == graph.m_pass) {
        *block = m_sharedBlock;
        return RESULT_OK;
    }
    f32 * const place = block->samples;
    const AudioResult result = MixInputs(block, wantedChannels, speakers);
    if (result) return result;
    const u32 all = (1u << wantedChannels) - 1, mask = m_channelMask & all;
    if (HasProcess() && !m_bypass && mask) {
        if (!block->samples) {  // an echo goes on when its source is silent
            std::fill_n(place, block->frames * wantedChannels, 0.0f);
            *block = {place, block->frames, wantedChannels};
        }
        const bool lends = block->samples == place;
        const DSPBlock out = {lends ? graph.BorrowBuffer() : place, block->frames,
                              m_description && m_description->channels ? m_description->channels
                                                                       : block->channels};
        Process(*block, out);
        for (u32 channel = 0; mask != all && channel < std::min(out.channels, block->channels); ++channel)
            for (u32 frame = 0; frame < out.frames && !(mask >> channel & 1); ++frame)
                out.samples[frame * out.channels + channel] =
                    block->samples[frame * block->channels + channel];
        *block = out;
        if (lends) graph.GiveBack();  // the reader uses it up before anybody else lends it
    }
    Keep(*block);
    if (shared) {
        if (block->samples)
            m_sharedSamples.assign(block->samples, block->samples + block->frames * block->channels);
        m_sharedBlock = *block;
        if (block->samples) m_sharedBlock.samples = m_sharedSamples.data();
        m_sharedPass = graph.m_pass;
    }
    return RESULT_OK;
}

void DSPFilter::Keep(const DSPBlock & block) {
    if (m_history.empty()) return;
    for (u32 frame = 0; frame < block.frames; ++frame) {
        f32 * const to = m_history.data() + m_historyAt * MAX_CHANNELS;
        for (u32 channel = 0; channel < MAX_CHANNELS; ++channel)
            to[channel] = block.samples && channel < block.channels
                              ? block.samples[frame * block.channels + channel]
                              : 0;
        m_historyAt = (m_historyAt + 1) % HISTORY_FRAMES;
    }
}

AudioResult DSPFilter::GetHistory(f32 * samples, u32 count, u32 channel) {
    if (!samples || count > HISTORY_FRAMES || channel >= MAX_CHANNELS) return RESULT_BAD_ARGUMENT;
    const CritSectGuard guard(&m_system->graph.lock);
    if (m_history.empty()) m_history.resize(HISTORY_FRAMES * MAX_CHANNELS);
    for (u32 i = 0; i < count; ++i)
        samples[i] =
            m_history[(m_historyAt + HISTORY_FRAMES - count + i) % HISTORY_FRAMES * MAX_CHANNELS + channel];
    return RESULT_OK;
}

}  // namespace qmix
