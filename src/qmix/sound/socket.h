// socket.h - a blocking TCP connection.
//
// Each call fails after five seconds without data. Cancel can be called by any thread, and ends a call immediately.
#pragma once
#include "host/system/socket.h"
#include "qmix/qmix.h"
#include <atomic>
#include <string>

namespace qmix {

class NetSocket {
public:
    NetSocket() = default;
    ~NetSocket() { Close(); }
    NetSocket(const NetSocket &) = delete;
    NetSocket & operator=(const NetSocket &) = delete;

    AudioResult Connect(const std::string & host, u16 port);
    AudioResult Send(const std::string & text);
    AudioResult Receive(void * buffer, u32 bytes, u32 * received);  // waits for at least one byte
    AudioResult ReadLine(std::string * line);  // without the line end; at most 8191 characters
    void Close();
    void Cancel() { m_cancelled = true; }

private:
    AudioResult Wait(u32 flags, AudioResult timeoutResult);
    AudioResult FindAddress(const std::string & host, u16 port, HostSocketAddr * address);

    HostSocket m_socket = HostSocket::NONE;
    std::atomic<bool> m_cancelled{false};
    u8 m_buffer[4096];
    u32 m_readOffset = 0;
    u32 m_bufferedBytes = 0;
};

}  // namespace qmix
