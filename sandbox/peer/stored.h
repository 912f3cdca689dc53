// stored.h - what the servers keep between two starts. Reading and writing are the same lines: a record says itself what
// is kept of it.
//
//     template <class Stored>
//     void Keep(Stored & it) { it(name, key, blocks); }
//
//     Stored out;                   Stored in(data);
//     out(guilds);                  in(guilds);
//     Write(out.Data());            if (in.HasFailed()) ...
#pragma once
#include "host/types.h"
#include <cstring>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

class Stored {
public:
    Stored() = default;
    explicit Stored(std::string data) : m_data(std::move(data)), m_isReading(true) {}

    bool HasFailed() const { return m_hasFailed; }
    bool IsAtEnd() const { return m_at == m_data.size(); }
    const std::string & Data() const { return m_data; }

    template <class... Values>
    void operator()(Values &... values) {
        (Value(values), ...);
    }

private:
    template <class T>
    void Value(T & value) {
        if constexpr (requires { value.Keep(*this); })
            value.Keep(*this);
        else if constexpr (std::is_trivially_copyable_v<T>)
            Bytes(&value, sizeof(value));
        else
            List(value);
    }
    template <class Key, class Mapped>
    void Value(std::map<Key, Mapped> & map) {
        std::vector<std::pair<Key, Mapped>> pairs(map.begin(), map.end());
        pairs.resize(Count(pairs.size()));
        for (auto & [key, value] : pairs) (*this)(key, value);
        map = {pairs.begin(), pairs.end()};
    }
    template <class Many>
    void List(Many & list) {
        list.resize(Count(list.size()));
        for (auto & item : list) Value(item);
    }
    u32 Count(usize present) {
        u32 count = static_cast<u32>(present);
        Bytes(&count, sizeof(count));
        if (m_isReading && count > m_data.size() - m_at)
            m_hasFailed = true;  // nothing takes less than a byte
        return m_hasFailed ? 0 : count;
    }
    void Bytes(void * value, usize bytes) {
        if (!m_isReading) {
            m_data.append(static_cast<const char *>(value), bytes);
        } else if (m_hasFailed || bytes > m_data.size() - m_at) {
            m_hasFailed = true;
        } else {
            std::memcpy(value, m_data.data() + m_at, bytes);
            m_at += bytes;
        }
    }

    std::string m_data;
    usize m_at = 0;
    bool m_isReading = false;
    bool m_hasFailed = false;
};
