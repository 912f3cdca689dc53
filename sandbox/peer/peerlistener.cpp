#include "sandbox/peer/peerlistener.h"
#include <algorithm>
#include <arpa/inet.h>
#include <future>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

PeerListener::PeerListener(PeerService * service, const PeerKey & key, const PeerTable & table, u16 port)
    : m_service(service), m_key(key), m_table(table),
      m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), m_wake(eventfd(0, EFD_CLOEXEC)) {
    const int   yes = 1;
    sockaddr_in addr = {};
    socklen_t   bytes = sizeof(addr);
    addr.sin_family = AF_INET;
    addr.sin_port = htons(port);
    addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
    const bool isOpen =
        !bind(m_listener, reinterpret_cast<sockaddr *>(&addr), bytes) && !listen(m_listener, 64);
    getsockname(m_listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
    m_port = isOpen ? ntohs(addr.sin_port) : 0;
    m_thread = std::thread([this] { Main(); });
}

PeerListener::~PeerListener() {
    Run([this] { m_isEnding = true; });
    m_thread.join();
    for (auto client = m_clients.begin(); client != m_clients.end();) End(client++);
    close(m_listener);
    close(m_wake);
}

void PeerListener::Wake() {
    const u64 one = 1;
    (void)!write(m_wake, &one, sizeof(one));
}

void PeerListener::Run(const std::function<void()> & order) {
    if (std::this_thread::get_id() == m_thread.get_id()) return order();
    std::promise<void> done;
    {
        const std::lock_guard guard(m_lock);
        m_orders.push_back([&] {
            order();
            done.set_value();
        });
    }
    Wake();
    done.get_future().wait();
}

void PeerListener::Main() {
    while (!m_isEnding) {
        std::vector<pollfd> polls = {{m_wake, POLLIN, 0}, {m_listener, POLLIN, 0}};
        for (const PeerClient & client : m_clients)
            polls.push_back({client.m_socket,
                             static_cast<short>(client.m_unsent.empty() ? POLLIN : POLLIN | POLLOUT), 0});
        poll(polls.data(), polls.size(), -1);

        auto one = polls.begin() + 2;
        for (auto client = m_clients.begin(); one != polls.end(); ++one) {
            const auto current = client++;
            if (one->revents & ~POLLOUT && !Receive(*current)) End(current);
        }
        if (polls[1].revents) Accept();
        if (polls[0].revents) {
            u64                                count;
            std::vector<std::function<void()>> orders;
            (void)!read(m_wake, &count, sizeof(count));
            {
                const std::lock_guard guard(m_lock);
                orders.swap(m_orders);
            }
            for (const auto & order : orders) order();
        }
        for (auto client = m_clients.begin(); client != m_clients.end();) {
            const auto current = client++;
            if (!Send(*current)) End(current);
        }
    }
}

void PeerListener::Accept() {
    const int yes = 1, client = accept4(m_listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (client < 0) return;
    setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof(yes));
    m_clients.emplace_back(client, m_key, m_table);
}

bool PeerListener::Receive(PeerClient & client) {
    u8            buffer[65536];
    const ssize_t bytes = recv(client.m_socket, buffer, sizeof(buffer), 0);
    if (bytes <= 0) return bytes < 0 && errno == EAGAIN;
    const bool wasReady = client.wire.IsEnciphered();
    const bool isSound = client.wire.Receive(buffer, static_cast<usize>(bytes));
    if (!wasReady && client.wire.IsEnciphered()) m_service->OnReady(client);
    PeerMessage message;
    while (client.wire.Next(&message)) m_service->OnMessage(client, message);
    return isSound;
}

bool PeerListener::Send(PeerClient & client) {
    const std::vector<u8> output = client.wire.TakeOutput();
    client.m_unsent.insert(client.m_unsent.end(), output.begin(), output.end());
    if (client.m_isReset) {
        const linger now = {1, 0};
        setsockopt(client.m_socket, SOL_SOCKET, SO_LINGER, &now, sizeof(now));
        return false;
    }
    const usize   most = client.pieceBytes ? client.pieceBytes : client.m_unsent.size();
    const ssize_t sent =
        send(client.m_socket, client.m_unsent.data(), std::min(most, client.m_unsent.size()), MSG_NOSIGNAL);
    if (sent < 0) return errno == EAGAIN;
    client.m_unsent.erase(client.m_unsent.begin(), client.m_unsent.begin() + sent);
    return !client.m_isClosing || !client.m_unsent.empty();
}

void PeerListener::End(std::list<PeerClient>::iterator client) {
    m_service->OnEnd(*client);
    close(client->m_socket);
    m_clients.erase(client);
}
