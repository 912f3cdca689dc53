// plugins.h - what a system can make: its outputs, codecs and effects.
//
// Each list begins with the library's own. Outputs are chosen and codecs tried in their order. Whoever brings one
// more registers its description, which stays as long as the system and what was made of it. Not while sounds load.
#pragma once
#include "qmix/qmix.h"
#include <vector>

namespace qmix {

template <class DESCRIPTION>
class PluginList {
public:
    explicit PluginList(const DESCRIPTION * const * own) {  // which ends with null
        for (; *own; ++own) m_all.push_back(*own);
    }

    AudioResult Register(const DESCRIPTION * description, u32 * index = nullptr) {
        if (!description) return RESULT_BAD_ARGUMENT;
        if (index) *index = GetCount();
        m_all.push_back(description);
        return RESULT_OK;
    }
    AudioResult Unregister(u32 index) {  // those behind it move up
        if (index >= GetCount()) return RESULT_NO_PLUGIN;
        m_all.erase(m_all.begin() + index);
        return RESULT_OK;
    }
    AudioResult Get(u32 index, const DESCRIPTION ** description) const {
        if (index >= GetCount()) return RESULT_NO_PLUGIN;
        *description = m_all[index];
        return RESULT_OK;
    }
    u32 GetCount() const { return static_cast<u32>(m_all.size()); }

    auto begin() const { return m_all.begin(); }
    auto end() const { return m_all.end(); }

private:
    std::vector<const DESCRIPTION *> m_all;
};

}  // namespace qmix
