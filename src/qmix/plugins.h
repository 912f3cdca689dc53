// plugins.h - the lists of outputs, codecs and effects that a system can create.
//
// Each list starts with the built-in ones. Outputs are selected and codecs are tried in list order. A registered
// description must outlive the system and all objects created from it. Do not change a list while sounds are loading.
#pragma once
#include "qmix/qmix.h"
#include <vector>

namespace qmix {

template <class DESCRIPTION>
class PluginList {
public:
    explicit PluginList(const DESCRIPTION * const * builtIn) {  // ends with null
        for (; *builtIn; ++builtIn) m_descriptions.push_back(*builtIn);
    }

    AudioResult Register(const DESCRIPTION * description, u32 * index = nullptr) {
        if (!description) return RESULT_BAD_ARGUMENT;
        if (index) *index = GetCount();
        m_descriptions.push_back(description);
        return RESULT_OK;
    }
    AudioResult Unregister(u32 index) {  // the following ones move down by one index
        if (index >= GetCount()) return RESULT_NO_PLUGIN;
        m_descriptions.erase(m_descriptions.begin() + index);
        return RESULT_OK;
    }
    AudioResult Get(u32 index, const DESCRIPTION ** description) const {
        if (index >= GetCount()) return RESULT_NO_PLUGIN;
        *description = m_descriptions[index];
        return RESULT_OK;
    }
    u32 GetCount() const { return static_cast<u32>(m_descriptions.size()); }

    auto begin() const { return m_descriptions.begin(); }
    auto end() const { return m_descriptions.end(); }

private:
    std::vector<const DESCRIPTION *> m_descriptions;
};

}  // namespace qmix
