// A malicious server: only requested files are accepted, and invalid data ends the connection.
#include "net/filecli/fileconnection.h"
#include "testlib/fuzz.h"
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

// Feeds arbitrary bytes to a FileConnection as if a server had sent them. Each run requests four
// files, sends the whole input over a local socket, ends the sending side and reads events until
// DISCONNECTED. A FILE event must match a request in id and size, and at most one INDEX may
// arrive.
FUZZ_TARGET(FileConnection) {
    static const int s_listener = socket(AF_INET, SOCK_STREAM, 0);
    static sockaddr_in s_addr = {};
    // The port is 0 only until the first run has bound the listener. The kernel picks a port,
    // getsockname stores it here, and later runs reuse both.
    if (!s_addr.sin_port) {
        s_addr = {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        socklen_t length = sizeof(s_addr);
        ASSERT_FALSE(bind(s_listener, reinterpret_cast<sockaddr *>(&s_addr), length) ||
                     listen(s_listener, 9));
        getsockname(s_listener, reinterpret_cast<sockaddr *>(&s_addr), &length);
    }
    constexpr u32 FIRST = 5, BYTES[] = {20, 10, 1000, 0};
    HostEvent wake;
    FileConnection * connection = FileConnection::Open(
        nullptr,
        {.family = NET_ADDR_IPV4, .port = s_addr.sin_port, .address = s_addr.sin_addr.s_addr, .zero = {}}, 1,
        &wake);
    for (u32 i = 0; i < ArrayLength(BYTES); ++i) connection->Request(FIRST + i, BYTES[i]);
    const int server = accept(s_listener, nullptr, nullptr);
    send(server, data, bytes, MSG_NOSIGNAL);
    shutdown(server, SHUT_WR);
    FileServerEvent event;
    u32 indexes = 0;
    do {
        while (!connection->TakeEvent(&event)) wake.Wait(1000);
        ASSERT_LE(indexes += event.kind == FileServerEvent::INDEX, 1u);
        if (event.kind != FileServerEvent::FILE) continue;
        const FileMsgHeader header = event.header;
        // An id below FIRST wraps to a large number, so one comparison rejects ids on both sides.
        const u32 index = header.id - FIRST;
        ASSERT_LT(index, ArrayLength(BYTES));
        ASSERT_TRUE(header.unpackedBytes == BYTES[index] && header.storedBytes == event.data.size());
    } while (event.kind != FileServerEvent::DISCONNECTED);
    connection->Close();
    close(server);
}
