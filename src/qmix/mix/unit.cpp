/*
 * Implements the units of the mixer graph, which pull audio from their inputs block by block.
 * Reading a unit mixes its active inputs by reading them in turn, runs the unit's own processing
 * on the sum and records the result for later inspection. Changes to the connections are not made
 * on the spot: they are queued under the queue lock and take effect when the graph applies them.
 * Parameters, positions and history are guarded by the separate graph lock. A block whose samples
 * are null stands for silence throughout.
 */
#include "qmix/dsp.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

// Shared by the units of all systems and incremented before use, so the first id is 1. It is
// atomic because units may be created on several threads.
static std::atomic<u32> s_lastId;

// The description may be null; the unit then has a default name and no parameters. Its pointer is
// kept, so it must outlive the unit.
DSPI::DSPI(SystemI * system, const DSPDescription * description)
    : m_system(system), m_description(description), m_id(++s_lastId),
      m_name(description ? description->name : "QMIX Mixer unit") {}

void DSPI::SetPosition(u32 position) {
    const CritSectGuard guard(&m_system->graph.lock);
    OnSetPosition(position);
}

// Visits the inputs before the unit itself. The recursion takes the graph lock again at each
// level, so that lock has to be re-entrant. Connections still in the queue are not reached.
void DSPI::SetPositionWithInputs(u32 position) {
    const CritSectGuard guard(&m_system->graph.lock);
    for (DSPConnection * const input : m_inputs) input->source->SetPositionWithInputs(position);
    OnSetPosition(position);
}

AudioResult DSPI::SetParameter(u32 index, f32 value) {
    if (!m_description || !m_description->parameterCount) return RESULT_NO_CALLBACK;
    // NaN has to be refused here because std::clamp would let it through: its comparisons with NaN
    // are false.
    if (index >= m_description->parameterCount || value != value) return RESULT_BAD_ARGUMENT;  // NaN
    const DSPParameter & parameter = m_description->parameters[index];
    const CritSectGuard guard(&m_system->graph.lock);
    return OnSetParameter(index, std::clamp(value, parameter.min, parameter.max));
}

// Both outputs are optional. The value is written even when the unit reports an error, and is 0 if
// the unit did not set it.
AudioResult DSPI::GetParameter(u32 index, f32 * value, char * text, u32 textBytes) {
    if (!m_description || !m_description->parameterCount) return RESULT_NO_CALLBACK;
    if (index >= m_description->parameterCount) return RESULT_BAD_ARGUMENT;
    f32 current = 0;
    char valueText[32] = {};
    const CritSectGuard guard(&m_system->graph.lock);
    const AudioResult result = OnGetParameter(index, &current, valueText);
    if (value) *value = current;
    if (text && textBytes) {
        // Leaves room for the terminator: with textBytes 4, "22050" becomes "220".
        const usize length = std::min<usize>(std::strlen(valueText), textBytes - 1);
        std::memcpy(text, valueText, length);
        text[length] = 0;
    }
    return result;
}

// Queues the connection and returns its object at once, so the caller can set levels before the
// graph has applied the change. With a levelSource the new connection starts with the same levels.
AudioResult DSPI::AddInput(DSPI * source, DSPConnection ** connection, DSPConnection * levelSource) {
    if (!source) return RESULT_BAD_ARGUMENT;
    DspGraph & graph = m_system->graph;
    if (source == graph.head) return RESULT_BAD_CONNECTION;
    const CritSectGuard guard(&graph.m_queueLock);
    // Connections are recycled. CopyLevels or Reset must therefore run below, or the levels of the
    // last use would remain.
    DSPConnection * newConnection = graph.m_freeConnections.PopHead();
    if (!newConnection) newConnection = new DSPConnection;
    if (levelSource)
        newConnection->CopyLevels(levelSource);
    else
        newConnection->Reset();
    graph.m_changes.push_back(
        {.kind = DspGraph::CONNECT, .reader = this, .source = source, .connection = newConnection});
    if (connection) *connection = newConnection;
    return RESULT_OK;
}

void DSPI::Disconnect(DSPI * source) {
    const CritSectGuard guard(&m_system->graph.m_queueLock);
    m_system->graph.m_changes.push_back({.kind = DspGraph::DISCONNECT, .reader = this, .source = source});
}

void DSPI::DisconnectOutputs() {
    const CritSectGuard guard(&m_system->graph.m_queueLock);
    m_system->graph.m_changes.push_back({.kind = DspGraph::DISCONNECT_OUTPUTS, .reader = this});
}

void DSPI::DisconnectAll() {
    const CritSectGuard guard(&m_system->graph.m_queueLock);
    m_system->graph.m_changes.push_back({.kind = DspGraph::DISCONNECT_ALL, .reader = this});
}

// Applies the queue at once, so that neither a connection nor a queued change refers to the unit
// afterwards. Needed before a unit is destroyed.
void DSPI::Detach() {
    DisconnectAll();
    m_system->graph.ApplyChanges();
}

u32 DSPI::GetInputCount() {
    const CritSectGuard guard(&m_system->graph.lock);
    // Without this, inputs that were just added would be missing from the count and removed ones
    // still included.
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
    // Counts the index down along the list: index 1 becomes 0 at the first input and matches at
    // the second.
    for (DSPConnection * const input : m_inputs)
        if (!index--) {
            *unit = input->source;
            return RESULT_OK;
        }
    return RESULT_BAD_ARGUMENT;
}

DSPFilter::~DSPFilter() {}

// Mixes into the buffer of the block. A single source that needs no mixing is passed on in its own buffer.
AudioResult DSPFilter::MixInputs(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) {
    DspGraph & graph = m_system->graph;
    // Remembers the caller's buffer, since the block is set to silence next and stays so if no
    // input is audible.
    const DSPBlock mixed = {block->samples, block->frames, requestedChannels};
    const bool acceptsAnyChannels =
        this != graph.head && !(HasProcess() && m_description && m_description->channels);
    f32 * const sourceBuffer = graph.BorrowBuffer();
    AudioResult result = RESULT_OK;
    *block = {nullptr, mixed.frames, requestedChannels};
    const auto isPlaying = [](const DSPConnection * input) {
        return input->source->m_active && !input->source->m_idle;
    };
    u32 count = 0;
    // Counted before reading, because a source may be passed on unmixed only if no other one would
    // have to be added to it.
    for (const DSPConnection * const input : m_inputs) count += isPlaying(input);
    const bool isOnlySource = count == 1;
    for (DSPConnection * const input : m_inputs) {
        DSPI * const source = input->source;
        if (!isPlaying(input)) continue;
        DSPBlock sourceBlock = {sourceBuffer, mixed.frames, requestedChannels};
        result = source->Read(&sourceBlock, requestedChannels, speakers);
        // Leaves the loop instead of the method, so that the borrowed buffer is still returned.
        if (result) break;
        if (!sourceBlock.samples) continue;
        if (isOnlySource &&
            input->PassesThrough(sourceBlock.channels, requestedChannels, acceptsAnyChannels)) {
            *block = sourceBlock;
            break;
        }
        // The buffer is cleared when the first audible source arrives; later sources add to it.
        if (!block->samples) {
            std::fill_n(mixed.samples, mixed.frames * requestedChannels, 0.0f);
            *block = mixed;
        }
        input->Mix(mixed, sourceBlock, speakers);
    }
    graph.ReturnBuffer();
    return result;
}

AudioResult DSPFilter::Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) {
    DspGraph & graph = m_system->graph;
    // With several readers the unit runs once per pass and the others get the stored block.
    // Otherwise its effect and history would advance twice.
    const bool isShared = m_outputs.Head() != m_outputs.Tail();
    if (isShared && m_sharedPass == graph.m_pass) {
        *block = m_sharedBlock;
        return RESULT_OK;
    }
    f32 * const ownBuffer = block->samples;
    const AudioResult result = MixInputs(block, requestedChannels, speakers);
    if (result) return result;
    // One bit per channel: two requested channels give 3, and a mask of 1 then processes just the
    // first.
    const u32 allChannels = (1u << requestedChannels) - 1, mask = m_channelMask & allChannels;
    if (HasProcess() && !m_bypass && mask) {
        if (!block->samples) {  // effects such as echoes continue after their source
            std::fill_n(ownBuffer, block->frames * requestedChannels, 0.0f);
            *block = {ownBuffer, block->frames, requestedChannels};
        }
        // A source that was passed on lies in another buffer, which leaves the unit's own free for
        // the output. If the input was mixed into its own buffer, a second one is needed.
        const bool needsBuffer = block->samples == ownBuffer;
        const DSPBlock out = {needsBuffer ? graph.BorrowBuffer() : ownBuffer, block->frames,
                              m_description && m_description->channels ? m_description->channels
                                                                       : block->channels};
        Process(*block, out);
        // Puts the unprocessed input back into the channels that the mask excludes.
        for (u32 channel = 0; mask != allChannels && channel < std::min(out.channels, block->channels);
             ++channel)
            for (u32 frame = 0; frame < out.frames && !(mask >> channel & 1); ++frame)
                out.samples[frame * out.channels + channel] =
                    block->samples[frame * block->channels + channel];
        *block = out;
        // The reader uses the data before another unit borrows the buffer.
        if (needsBuffer) graph.ReturnBuffer();
    }
    RecordHistory(*block);
    if (isShared) {
        // Copied because the buffer is reused by other units before the next reader asks.
        if (block->samples)
            m_sharedSamples.assign(block->samples, block->samples + block->frames * block->channels);
        m_sharedBlock = *block;
        if (block->samples) m_sharedBlock.samples = m_sharedSamples.data();
        m_sharedPass = graph.m_pass;
    }
    return RESULT_OK;
}

// Writes silence and missing channels as zeros, so that the ring advances with time and keeps a
// fixed frame size.
void DSPFilter::RecordHistory(const DSPBlock & block) {
    if (m_history.empty()) return;
    for (u32 frame = 0; frame < block.frames; ++frame) {
        f32 * const historyFrame = m_history.data() + m_historyFrame * MAX_BLOCK_CHANNELS;
        for (u32 channel = 0; channel < MAX_BLOCK_CHANNELS; ++channel)
            historyFrame[channel] = block.samples && channel < block.channels
                                        ? block.samples[frame * block.channels + channel]
                                        : 0;
        m_historyFrame = (m_historyFrame + 1) % HISTORY_FRAMES;
    }
}

AudioResult DSPFilter::GetHistory(f32 * samples, u32 count, u32 channel) {
    if (!samples || count > HISTORY_FRAMES || channel >= MAX_BLOCK_CHANNELS) return RESULT_BAD_ARGUMENT;
    const CritSectGuard guard(&m_system->graph.lock);
    // Recording starts with the first call, which therefore returns zeros.
    if (m_history.empty()) m_history.resize(HISTORY_FRAMES * MAX_BLOCK_CHANNELS);
    // Oldest sample first. m_historyFrame is the next one to be written; adding HISTORY_FRAMES
    // keeps the unsigned sum from wrapping below zero when count is larger than it.
    for (u32 i = 0; i < count; ++i)
        samples[i] =
            m_history[(m_historyFrame + HISTORY_FRAMES - count + i) % HISTORY_FRAMES * MAX_BLOCK_CHANNELS +
                      channel];
    return RESULT_OK;
}

}  // namespace qmix
