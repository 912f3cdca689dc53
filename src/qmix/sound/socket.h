// socket.h - a connection to a server, for whoever can wait for it.
//
// Each call waits for five seconds of silence at most; Cancel, from any thread, ends it.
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
    AudioResult Receive(void * buffer, u32 bytes, u32 * received);  // what there is, at least one byte
    AudioResult ReadLine(std::string * line);  // without its end; 8191 characters at most
    void Close();
    void Cancel() { m_cancelled = true; }

private:
    AudioResult Wait(u32 flags, AudioResult late);
    AudioResult FindAddress(const std::string & host, u16 port, HostSocketAddr * address);

    HostSocket m_socket = HostSocket::NONE;
    std::atomic<bool> m_cancelled{false};
    u8 m_buffer[4096];
    u32 m_at = 0;
    u32 m_fill = 0;
};

}  // namespace qmix
