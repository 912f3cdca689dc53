// Base class of codecs, and the tags that they find.
#include "qmix/codec.h"
#include <algorithm>

namespace qmix {

AudioResult Codec::Read(void * buffer, u32 bytes, u32 * bytesRead) {
    *bytesRead = 0;
    const AudioResult result = OnRead(buffer, bytes, bytesRead);
    // Tags that the file has gathered are moved to the codec after the read, even if the read
    // failed.
    if (Metadata * const fileTags = file ? file->GetTags() : nullptr) m_tags.Merge(fileTags);
    return result;
}

AudioResult Codec::SetPosition(u32 samples) {
    const AudioResult result = OnSetPosition(samples);
    // Seeking to the end is allowed, so the end of the file does not count as a failure here.
    return result == RESULT_FILE_END ? RESULT_OK : result;
}

// The terminator is part of the stored data, so the size that Get reports includes it: four bytes
// of TAG_TEXT become five, and of UTF-16 six.
static std::vector<u8> CopyTag(const void * data, u32 bytes, TagDataType type) {
    const u8 * const from = static_cast<const u8 *>(data);
    std::vector<u8> copy(from, from + bytes);
    // Appends the terminator of a text: one byte, or two in UTF-16.
    if (type != TAG_BINARY) copy.resize(bytes + (type == TAG_TEXT || type == TAG_UTF8 ? 1 : 2));
    return copy;
}

void Metadata::Add(TagKind kind, const char * name, const void * data, u32 bytes, TagDataType type,
                   TagRepeat repeat) {
    const CritSectGuard guard(&m_lock);
    // A unique tag replaces the one with the same kind and name in its place, so its index stays
    // the same. Other tags are appended, even if they repeat a name.
    if (repeat == TAG_UNIQUE)
        for (Node & node : m_nodes)
            if (node.kind == kind && node.name == name) {
                node = {kind, type, name, CopyTag(data, bytes, type), TAG_UNIQUE};
                return;
            }
    m_nodes.push_back({kind, type, name, CopyTag(data, bytes, type), repeat});
}

// Empties the source. Its lock is released before this object's lock is taken, so two merges in
// opposite directions cannot block each other.
void Metadata::Merge(Metadata * from) {
    std::vector<Node> newNodes;
    {
        const CritSectGuard guard(&from->m_lock);
        newNodes.swap(from->m_nodes);
    }
    const CritSectGuard guard(&m_lock);
    for (Node & node : newNodes) {
        const auto existing = std::ranges::find(m_nodes, node.name, &Node::name);
        if (node.repeat == TAG_UNIQUE && existing != m_nodes.end())
            *existing = std::move(node);
        else
            m_nodes.push_back(std::move(node));
    }
}

void Metadata::GetCount(u32 * tagCount, u32 * updatedCount) const {
    const CritSectGuard guard(&m_lock);
    if (tagCount) *tagCount = static_cast<u32>(m_nodes.size());
    if (updatedCount) *updatedCount = static_cast<u32>(std::ranges::count(m_nodes, true, &Node::updated));
}

std::string Metadata::GetText(const char * name) const {
    const CritSectGuard guard(&m_lock);
    // Relies on the terminator that CopyTag adds. Other encodings are passed over, and the result
    // is a copy that outlives the lock.
    for (const Node & node : m_nodes)
        if (node.name == name && node.type == TAG_TEXT)
            return reinterpret_cast<const char *>(node.data.data());
    return {};
}

AudioResult Metadata::Get(const char * name, i32 index, Tag * tag) {
    const CritSectGuard guard(&m_lock);
    for (Node & node : m_nodes) {
        if (name && node.name != name) continue;
        // A negative index: the first tag that has changed since the last read.
        if (index < 0 ? !node.updated : index-- > 0) continue;
        // The tag's pointers refer to this copy, so they stay valid after the unlock, but only
        // until the next Get. It is taken before the flag is cleared, so the caller still sees
        // whether the tag was new.
        m_lastRead = node;
        node.updated = false;
        *tag = {m_lastRead.kind,
                m_lastRead.type,
                m_lastRead.name.c_str(),
                m_lastRead.data.data(),
                static_cast<u32>(m_lastRead.data.size()),
                m_lastRead.updated};
        return RESULT_OK;
    }
    return RESULT_UNSUPPORTED;
}

}  // namespace qmix
