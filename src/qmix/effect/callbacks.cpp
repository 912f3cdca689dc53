// A DSP unit made of callbacks.
#include "qmix/system.h"
#include <cstdio>

namespace qmix {

class CallbackUnit : public DSPFilter {
public:
    CallbackUnit(SystemI * system, const DSPCallbacks & callbacks)
        : DSPFilter(system, nullptr), m_callbacks(callbacks) {
        std::snprintf(m_nameCopy, sizeof(m_nameCopy), "%s", callbacks.name ? callbacks.name : "");
        m_ownDescription = {.name = m_nameCopy,
                            .type = DSPType{},
                            .channels = callbacks.channels,
                            .parameters = callbacks.parameters,
                            .parameterCount = callbacks.parameterCount,
                            .create = nullptr};
        m_description = &m_ownDescription;
        SetName(m_nameCopy);
    }
    ~CallbackUnit() override {
        if (m_callbacks.release) m_callbacks.release(m_callbacks.param);
    }

    bool HasProcess() const override { return m_callbacks.read; }
    void Process(const DSPBlock & in, const DSPBlock & out) override {
        m_callbacks.read(m_callbacks.param, in, out);
    }
    AudioResult Reset() override {
        if (!m_callbacks.reset) return RESULT_NO_CALLBACK;
        const CritSectGuard guard(&m_system->graph.lock);
        m_callbacks.reset(m_callbacks.param);
        return RESULT_OK;
    }
    void OnSetPosition(u32 position) override {
        if (m_callbacks.setPosition) m_callbacks.setPosition(m_callbacks.param, position);
    }
    AudioResult OnSetParameter(u32 index, f32 value) override {
        if (!m_callbacks.setParameter) return RESULT_NO_CALLBACK;
        m_callbacks.setParameter(m_callbacks.param, index, value);
        return RESULT_OK;
    }
    AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) override {
        if (!m_callbacks.getParameter) return RESULT_NO_CALLBACK;
        m_callbacks.getParameter(m_callbacks.param, index, value, text);
        return RESULT_OK;
    }

private:
    const DSPCallbacks m_callbacks;
    char m_nameCopy[32];
    DSPDescription m_ownDescription = {};
};

AudioResult SystemI::CreateDspShort(const DSPCallbacks * callbacks, DSPI ** unit) {
    if (!callbacks || !unit) return RESULT_BAD_ARGUMENT;
    if (flags & AUDIO_INIT_NO_SOFTWARE) return RESULT_NO_SOFTWARE_MIXER;
    if (callbacks->channels > settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    *unit = new CallbackUnit(this, *callbacks);
    return RESULT_OK;
}

}  // namespace qmix
