// serializer.h - writes and reads what the servers save. A record lists its members once, for both directions.
//
//     template <class Serializer>
//     void Serialize(Serializer & serializer) { serializer(name, key, saveData); }
//
//     Serializer writer;            Serializer reader(data);
//     writer(guilds);               reader(guilds);
//     Write(writer.Data());         if (reader.HasFailed()) ...
#pragma once
#include "host/types.h"
#include <cstring>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

class Serializer {
public:
    Serializer() = default;
    explicit Serializer(std::string data) : m_data(std::move(data)), m_isReading(true) {}

    bool HasFailed() const { return m_hasFailed; }
    bool IsAtEnd() const { return m_offset == m_data.size(); }
    const std::string & Data() const { return m_data; }

    template <class... Values>
    void operator()(Values &... values) {
        (SerializeValue(values), ...);
    }

private:
    template <class T>
    void SerializeValue(T & value) {
        if constexpr (requires { value.Serialize(*this); })
            value.Serialize(*this);
        else if constexpr (std::is_trivially_copyable_v<T>)
            SerializeBytes(&value, sizeof(value));
        else
            SerializeList(value);
    }
    template <class Key, class Mapped>
    void SerializeValue(std::map<Key, Mapped> & map) {
        std::vector<std::pair<Key, Mapped>> pairs(map.begin(), map.end());
        pairs.resize(SerializeCount(pairs.size()));
        for (auto & [key, value] : pairs) (*this)(key, value);
        map = {pairs.begin(), pairs.end()};
    }
    template <class Container>
    void SerializeList(Container & list) {
        list.resize(SerializeCount(list.size()));
        for (auto & item : list) SerializeValue(item);
    }
    u32 SerializeCount(usize currentCount) {
        u32 count = static_cast<u32>(currentCount);
        SerializeBytes(&count, sizeof(count));
        if (m_isReading && count > m_data.size() - m_offset)
            m_hasFailed = true;  // each element takes at least one byte
        return m_hasFailed ? 0 : count;
    }
    void SerializeBytes(void * value, usize bytes) {
        if (!m_isReading) {
            m_data.append(static_cast<const char *>(value), bytes);
        } else if (m_hasFailed || bytes > m_data.size() - m_offset) {
            m_hasFailed = true;
        } else {
            std::memcpy(value, m_data.data() + m_offset, bytes);
            m_offset += bytes;
        }
    }

    std::string m_data;
    usize m_offset = 0;
    bool m_isReading = false;
    bool m_hasFailed = false;
};
