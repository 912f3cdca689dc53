#include "net/filecli/fileconnection.h"
#include "base/rtl/mem.h"
#include <algorithm>
#include <deque>
#include <utility>

constexpr u32 MOST_INDEX_BYTES = 64 << 20;
constexpr u64 MOST_WAITING_BYTES = 32 << 20;  // then the server pauses
constexpr u32 NEXT_BYTES = FILE_WINDOW_BYTES / 4;

namespace {

class Line final : public FileConnection {
public:
    Line(u32 build, HostEvent * wake, u32 known) : m_build(build), m_known(known), m_wake(wake) {}

    void Request(u32 fileId, u32 version, u32 unpackedBytes) override;
    bool Take(FileArrival * arrival) override;

private:
    bool OnConnected() override;
    bool OnReceived(u32 bytes, const u8 * data) override;
    void OnEnded() override;

    // With the lock held
    void Arrive(FileArrival && arrival) {
        m_waitingBytes += arrival.data.size();
        m_arrivals.push_back(std::move(arrival));
        if (!IsClosed()) m_wake->Set();
    }
    template <class Body>
    void Send(FilePacketType type, const Body & body) {
        struct {
            FileMsg head;
            Body body;
        } packet = {{m_sent++, type, sizeof(FileMsg) + sizeof(Body)}, body};
        static_assert(sizeof(packet) == sizeof(FileMsg) + sizeof(Body));
        Write(&packet, sizeof(packet));
    }
    void GoOn(u32 least) {  // the server may send as much again
        if (m_dealt < least || m_waitingBytes > MOST_WAITING_BYTES) return;
        Send(FILE_PACKET_ACK, FileMsgAck{std::exchange(m_dealt, 0)});
    }

    bool OnBytes(u32 bytes, const u8 * data);
    bool OnPart(u32 bytes, const u8 * data);  // of the present packet's body
    bool OnPacket();
    bool OnHeader();
    template <class Body>
    bool Read(Body * body) const {
        if (m_body.size() != sizeof(*body)) return false;
        MemCopy(body, m_body.data(), sizeof(*body));
        return true;
    }

    const u32 m_build;
    const u32 m_known;
    HostEvent * const m_wake;

    u8 m_sent = 0;  // with the lock held, like all that follows
    u8 m_received = 0;
    u32 m_dealt = 0;  // bytes of files, since the server was last told
    u64 m_waitingBytes = 0;
    std::deque<FileArrival> m_arrivals;

    struct Asked {
        u32 id;
        u32 unpackedBytes;
    };
    std::deque<Asked> m_asked;

    FileMsg m_packet = {};  // the present one
    u32 m_headBytes = 0;
    u32 m_bodyLeft = 0;
    std::vector<u8> m_body;
    std::vector<u8> m_index;
    FileArrival m_file;
    bool m_isInFile = false;
    bool m_isIndexWhole = false;
};

bool Line::OnConnected() {
    CritSectGuard guard(&m_lock);
    if (m_known) {
        m_asked.push_back({FILE_ID_OF_INDEX, 0});
        Send(FILE_PACKET_REQUEST, FileMsgRequest{FILE_ID_OF_INDEX, m_known});
    }
    Send(FILE_PACKET_HELLO, FileMsgHello{m_build});
    return !IsClosed();
}

bool Line::OnReceived(u32 bytes, const u8 * data) {
    CritSectGuard guard(&m_lock);
    return !IsClosed() && OnBytes(bytes, data);
}

void Line::OnEnded() {
    CritSectGuard guard(&m_lock);
    Arrive({});
}

// --- what comes -------------------------------------------------------------------------------------

bool Line::OnBytes(u32 bytes, const u8 * data) {
    receivedBytes += bytes;
    while (bytes) {
        if (m_headBytes < sizeof(m_packet)) {
            reinterpret_cast<u8 *>(&m_packet)[m_headBytes++] = *data++;
            --bytes;
            if (m_headBytes < sizeof(m_packet)) continue;
            if (m_packet.sequence != m_received++ || m_packet.length < sizeof(m_packet) ||
                m_packet.length > FILE_PACKET_MAX_BYTES)
                return false;
            m_bodyLeft = m_packet.length - static_cast<u32>(sizeof(m_packet));
            m_body.clear();
        }
        const u32 part = std::min(bytes, m_bodyLeft);
        if (!OnPart(part, data)) return false;
        data += part;
        bytes -= part;
        m_bodyLeft -= part;
        if (m_bodyLeft) return true;
        m_headBytes = 0;
        if (!OnPacket()) return false;
    }
    return true;
}

bool Line::OnPart(u32 bytes, const u8 * data) {
    std::vector<u8> & body = m_packet.type == FILE_PACKET_DATA ? m_file.data : m_body;
    if (m_packet.type == FILE_PACKET_DATA &&
        (!m_isInFile || bytes > m_file.header.storedBytes - m_file.data.size()))
        return false;
    body.insert(body.end(), data, data + bytes);
    if (m_packet.type == FILE_PACKET_DATA) partBytes = static_cast<u32>(body.size());
    return true;
}

bool Line::OnPacket() {
    FileMsgError error;
    FileMsgIndexPiece piece;
    switch (m_packet.type) {
    case FILE_PACKET_INDEX:  // once: what is on its way was asked for by its rows
        if (m_isIndexWhole || m_body.size() < sizeof(piece)) return false;
        MemCopy(&piece, m_body.data(), sizeof(piece));
        m_index.insert(m_index.end(), m_body.begin() + sizeof(piece), m_body.end());
        if (piece.indexBytes > MOST_INDEX_BYTES || m_index.size() > piece.indexBytes) return false;
        m_isIndexWhole = m_index.size() == piece.indexBytes;
        if (m_isIndexWhole) Arrive({FileArrival::INDEX, {}, std::exchange(m_index, {})});
        return true;
    case FILE_PACKET_HEADER: return OnHeader();
    case FILE_PACKET_DATA:
        m_dealt += m_packet.length - static_cast<u32>(sizeof(m_packet));
        if (m_file.data.size() == m_file.header.storedBytes) {
            m_isInFile = false;
            partBytes = 0;
            Arrive(std::exchange(m_file, {}));
        }
        GoOn(m_isInFile ? NEXT_BYTES : 1);
        return true;
    case FILE_PACKET_ERROR:
        if (m_isInFile || !Read(&error) || m_asked.empty() || m_asked.front().id != error.id) return false;
        m_asked.pop_front();
        if (error.id != FILE_ID_OF_INDEX) Arrive({FileArrival::MISSING, {.id = error.id}, {}});
        return true;
    default: return false;
    }
}

// Nobody sends more than was asked for, or anything else.
bool Line::OnHeader() {
    m_file = {FileArrival::FILE, {}, {}};
    if (m_isInFile || !Read(&m_file.header) || m_asked.empty()) return false;
    const Asked asked = m_asked.front();
    m_asked.pop_front();
    const FileMsgHeader & header = m_file.header;
    if (header.id != asked.id || header.unpackedBytes != asked.unpackedBytes ||
        header.storedBytes > asked.unpackedBytes)
        return false;
    m_file.data.reserve(header.storedBytes);
    m_isInFile = header.storedBytes != 0;
    if (!m_isInFile && header.id != FILE_ID_OF_INDEX) Arrive(std::exchange(m_file, {}));
    return true;
}

// --- the owner's side -------------------------------------------------------------------------------

void Line::Request(u32 fileId, u32 version, u32 unpackedBytes) {
    CritSectGuard guard(&m_lock);
    m_asked.push_back({fileId, unpackedBytes});
    Send(FILE_PACKET_REQUEST, FileMsgRequest{fileId, version});
}

bool Line::Take(FileArrival * arrival) {
    CritSectGuard guard(&m_lock);
    if (m_arrivals.empty()) return false;
    *arrival = std::move(m_arrivals.front());
    m_arrivals.pop_front();
    m_waitingBytes -= arrival->data.size();
    GoOn(1);
    return true;
}

}  // namespace

FileConnection * FileConnection::Open(const char16_t * host, const NetAddr & addr, u32 build,
                                      HostEvent * wake, u32 known) {
    auto * line = new Line(build, wake, known);
    line->Start(host, addr);
    return line;
}
