// slowline.h - a proxy between a client and its server, which forwards as many of the server's bytes as the test allows.
#pragma once
#include "base/os/system/netaddr.h"
#include "testlib/test.h"
#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>

class SlowLine {
public:
    explicit SlowLine(u32 port) : m_port(port) {
        socklen_t length = sizeof(m_address);
        EXPECT_FALSE(bind(m_listener, reinterpret_cast<sockaddr *>(&m_address), length) ||
                     listen(m_listener, 9) ||
                     getsockname(m_listener, reinterpret_cast<sockaddr *>(&m_address), &length));
        m_thread = std::thread([this] {
            while (!m_isEnding) ForwardOnce();
        });
    }
    ~SlowLine() {
        m_isEnding = true;
        m_thread.join();
        CloseConnections();
        close(m_listener);
    }
    NetAddr Address() const {
        return {.family = NET_ADDR_IPV4,
                .port = m_address.sin_port,
                .address = m_address.sin_addr.s_addr,
                .zero = {}};
    }
    void Allow(u32 bytes) { m_allowedBytes += bytes; }
    void Block() { m_allowedBytes = 0; }
    void Disconnect() {  // returns when both connections are closed
        m_mustDisconnect = true;
        EXPECT_TRUE(TestUntil([this] { return !m_mustDisconnect; }));
    }

private:
    static sockaddr_in LoopbackAddress(u32 port) {
        return {.sin_family = AF_INET,
                .sin_port = htons(static_cast<u16>(port)),
                .sin_addr = {htonl(INADDR_LOOPBACK)},
                .sin_zero = {}};
    }
    void CloseConnections() {
        for (int * end : {&m_client, &m_server})
            if (*end >= 0) close(std::exchange(*end, -1));
    }
    void ForwardOnce() {
        if (m_mustDisconnect) CloseConnections();
        m_mustDisconnect = false;
        pollfd polls[] = {
            {m_listener, POLLIN, 0}, {m_client, POLLIN, 0}, {m_allowedBytes ? m_server : -1, POLLIN, 0}};
        poll(polls, ArrayLength(polls), 1);
        if (polls[0].revents) {
            const sockaddr_in server = LoopbackAddress(m_port);
            CloseConnections();
            m_client = accept(m_listener, nullptr, nullptr);
            m_server = socket(AF_INET, SOCK_STREAM, 0);
            EXPECT_FALSE(connect(m_server, reinterpret_cast<const sockaddr *>(&server), sizeof(server)));
        } else {
            if (polls[1].revents) Forward(m_client, m_server, sizeof(m_data));
            if (polls[2].revents)
                m_allowedBytes -=
                    Forward(m_server, m_client, std::min<usize>(m_allowedBytes, sizeof(m_data)));
        }
    }
    u32 Forward(int from, int to, usize maxBytes) {  // returns the number of bytes
        const ssize_t bytes = recv(from, m_data, maxBytes, 0);
        if (bytes <= 0 || send(to, m_data, static_cast<usize>(bytes), MSG_NOSIGNAL) != bytes)
            return CloseConnections(), 0;
        return static_cast<u32>(bytes);
    }

    const u32 m_port;
    sockaddr_in m_address = LoopbackAddress(0);
    const int m_listener = socket(AF_INET, SOCK_STREAM, 0);
    int m_client = -1, m_server = -1;
    u8 m_data[4096];
    std::atomic<u32> m_allowedBytes{0};
    std::atomic<bool> m_mustDisconnect{false}, m_isEnding{false};
    std::thread m_thread;
};
