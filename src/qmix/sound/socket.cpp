#include "qmix/sound/socket.h"
#include "base/os/exe/dnslookup.h"
#include "host/system/file.h"
#include "host/system/text.h"
#include "host/system/thread.h"
#include <algorithm>
#include <cstring>

namespace qmix {

constexpr u32 TIMEOUT_MS = 5000, POLL_INTERVAL_MS = 25;  // checks for Cancel this often

AudioResult NetSocket::Wait(u32 flags, AudioResult timeoutResult) {
    for (u32 waitedMs = 0; waitedMs < TIMEOUT_MS; waitedMs += POLL_INTERVAL_MS) {
        if (m_cancelled) return RESULT_FILE_CANCELLED;
        if (HostSocketWait(m_socket, flags, POLL_INTERVAL_MS)) return RESULT_OK;
    }
    return timeoutResult;
}

struct Lookup {
    HostEvent done;
    NetAddr address = {};
    u32 count = 0;
};

static void OnLookup(void * user, const char16_t *, u32 count, const NetAddr * addresses) {
    Lookup & lookup = *static_cast<Lookup *>(user);
    lookup.count = count;
    if (count) lookup.address = addresses[0];
    lookup.done.Set();
}

AudioResult NetSocket::FindAddress(const std::string & host, u16 port, HostSocketAddr * address) {
    char16_t name[256];
    Lookup lookup;
    TextFromUtf8(name, static_cast<u32>(std::size(name)), host.c_str());
    if (!AddrFromString(&lookup.address, name, port)) {
        u32 id = 0;
        ExeLookupStart(&id, OnLookup, name, port, &lookup);
        for (u32 waitedMs = 0; !lookup.done.Wait(POLL_INTERVAL_MS); waitedMs += POLL_INTERVAL_MS) {
            if (!m_cancelled && waitedMs < TIMEOUT_MS) continue;
            ExeLookupCancel(OnLookup, id);
            lookup.done.Wait(HOST_INFINITE);  // the callback is also called after a cancellation
            return m_cancelled ? RESULT_FILE_CANCELLED : RESULT_BAD_URL;
        }
        if (!lookup.count) return RESULT_BAD_URL;
    }
    *address = {lookup.address.address, lookup.address.port};
    return RESULT_OK;
}

AudioResult NetSocket::Connect(const std::string & host, u16 port) {
    Close();
    HostSocketAddr address = {};
    AudioResult result = FindAddress(host, port, &address);
    if (result) return result;
    m_socket = HostSocketOpen();
    if (m_socket == HostSocket::NONE) return RESULT_OUT_OF_MEMORY;
    if (!HostSocketConnect(m_socket, address)) {
        result = HostError() == HOST_SOCKET_WOULD_BLOCK ? Wait(HOST_POLL_WRITE, RESULT_CONNECT_FAILED)
                                                        : RESULT_CONNECT_FAILED;
        if (!result && HostSocketTakeError(m_socket)) result = RESULT_CONNECT_FAILED;
    }
    if (result) Close();
    return result;
}

void NetSocket::Close() {
    HostSocketClose(m_socket);
    m_socket = HostSocket::NONE;
    m_readOffset = m_bufferedBytes = 0;
}

AudioResult NetSocket::Send(const std::string & text) {
    for (usize sent = 0; sent < text.size();) {
        const i32 bytesSent =
            HostSocketSend(m_socket, text.data() + sent, static_cast<u32>(text.size() - sent));
        if (bytesSent < 0) return RESULT_SOCKET_FAILED;
        sent += static_cast<u32>(bytesSent);
        if (sent == text.size()) break;
        if (const AudioResult result = Wait(HOST_POLL_WRITE, RESULT_SOCKET_FAILED)) return result;
    }
    return RESULT_OK;
}

AudioResult NetSocket::Receive(void * buffer, u32 bytes, u32 * received) {
    *received = 0;
    if (m_socket == HostSocket::NONE) return RESULT_SOCKET_FAILED;
    while (m_readOffset == m_bufferedBytes) {
        if (const AudioResult result = Wait(HOST_POLL_READ, RESULT_SOCKET_FAILED)) return result;
        const i32 bytesReceived = HostSocketReceive(m_socket, m_buffer, sizeof(m_buffer));
        if (!bytesReceived) return RESULT_FILE_END;
        if (bytesReceived < 0 && HostError() != HOST_SOCKET_WOULD_BLOCK) return RESULT_SOCKET_FAILED;
        m_readOffset = 0;
        m_bufferedBytes = static_cast<u32>(std::max(bytesReceived, 0));
    }
    *received = std::min(bytes, m_bufferedBytes - m_readOffset);
    std::memcpy(buffer, m_buffer + m_readOffset, *received);
    m_readOffset += *received;
    return RESULT_OK;
}

AudioResult NetSocket::ReadLine(std::string * line) {
    constexpr usize MAX_CHARS = 8191;
    line->clear();
    while (line->size() < MAX_CHARS) {
        char c = 0;
        u32 bytesReceived = 0;
        const AudioResult result = Receive(&c, 1, &bytesReceived);
        if (result) return result == RESULT_FILE_END && !line->empty() ? RESULT_OK : result;
        if (c == '\n') break;
        if (c != '\r') line->push_back(c);
    }
    return RESULT_OK;
}

}  // namespace qmix
