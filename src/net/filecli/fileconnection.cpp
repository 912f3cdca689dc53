/*
 * Turns the byte stream of a file server into complete events, and paces the server by
 * acknowledging data. OnReceived feeds ParseBytes, which assembles packets of any fragmentation;
 * OnPacket then queues an event once an index, a file or an error is complete, and the owner
 * fetches it with TakeEvent. File headers and errors must answer the oldest open request. The
 * network callbacks and the owner's calls share this state under m_lock. A parsing step that
 * returns false ends the connection, so it need not undo what it has changed.
 */
#include "net/filecli/fileconnection.h"
#include "base/rtl/mem.h"
#include <algorithm>
#include <deque>
#include <utility>

constexpr u32 MAX_INDEX_BYTES = 64 << 20;
constexpr u64 MAX_QUEUED_BYTES = 32 << 20;  // more pause the server
constexpr u32 ACK_INTERVAL_BYTES = FILE_WINDOW_BYTES / 4;
constexpr u32 ANY_BYTES = 1;  // acknowledges all data, however little

namespace {

class Connection final : public FileConnection {
public:
    Connection(u32 build, HostEvent * wake, u32 knownIndexVersion)
        : m_build(build), m_knownIndexVersion(knownIndexVersion), m_wake(wake) {}

    void Request(u32 fileId, u32 unpackedBytes, u32 oldVersion) override;
    bool TakeEvent(FileServerEvent * event) override;

private:
    bool OnConnected() override;
    bool OnReceived(u32 bytes, const u8 * data) override;
    void OnEnded() override;

    // m_lock is held in these functions.
    void PushEvent(FileServerEvent && event) {
        // Counted before OnPacket calls AcknowledgeData, so a file that has just been completed
        // already weighs against the limit.
        m_queuedBytes += event.data.size();
        m_events.push_back(std::move(event));
        // After closing, the event can still be taken, but the owner's wake event may be gone.
        if (!IsClosed()) m_wake->Set();
    }
    template <class Body>
    void SendPacket(FilePacketType type, const Body & body) {
        struct {
            FileMsg header;
            Body body;
        } packet = {{m_sendSequence++, type, sizeof(FileMsg) + sizeof(Body)}, body};
        // Padding between header and body would be sent as data, and the receiver would lose the
        // packet boundaries.
        static_assert(sizeof(packet) == sizeof(FileMsg) + sizeof(Body));
        Write(&packet, sizeof(packet));
    }
    void AcknowledgeData(u32 minBytes) {  // confirms handled data, so that the server sends more
        // Bytes held back here stay counted, and TakeEvent tries again after each event. With 40
        // MiB queued nothing is confirmed; once the owner has brought the queue down to 32 MiB or
        // less, one packet confirms the whole sum. With ANY_BYTES, a sum of zero sends nothing.
        if (m_unacknowledgedBytes < minBytes || m_queuedBytes > MAX_QUEUED_BYTES) return;
        SendPacket(FILE_PACKET_ACK, FileMsgAck{std::exchange(m_unacknowledgedBytes, 0)});
    }

    bool ParseBytes(u32 bytes, const u8 * data);
    bool AppendBody(u32 bytes, const u8 * data);
    bool OnPacket();
    bool OnFileHeader();
    template <class Body>
    bool ReadBody(Body * body) const {
        if (m_body.size() != sizeof(*body)) return false;
        MemCopy(body, m_body.data(), sizeof(*body));
        return true;
    }

    const u32 m_build;
    const u32 m_knownIndexVersion;
    HostEvent * const m_wake;

    // Both sequence numbers count packets in one direction and wrap from 255 to 0.
    u8 m_sendSequence = 0;  // protected by m_lock, like all members below
    u8 m_receiveSequence = 0;
    u32 m_unacknowledgedBytes = 0;  // received file data that was not yet acknowledged
    u64 m_queuedBytes = 0;
    std::deque<FileServerEvent> m_events;

    struct FileRequest {
        u32 fileId;
        u32 unpackedBytes;
    };
    // Requests without a reply yet, in the order sent. The header of a file or an error removes
    // the first one, so a file whose data is arriving is no longer in here.
    std::deque<FileRequest> m_requests;

    FileMsg m_packetHeader = {};  // header of the packet that is being received
    // Stays at the full header size while the body is incomplete, so that the next call of
    // ParseBytes continues with the body.
    u32 m_headerBytes = 0;
    u32 m_bodyBytesLeft = 0;
    std::vector<u8> m_body;
    std::vector<u8> m_indexData;
    FileServerEvent m_partialFile;
    bool m_isReceivingFile = false;
    bool m_isIndexComplete = false;
};

bool Connection::OnConnected() {
    CritSectGuard guard(&m_lock);
    if (m_knownIndexVersion) {
        // Keeps the queue in step with the replies. The expected size is 0, and neither a header
        // nor an error for this id creates an event: the index itself arrives in index packets.
        m_requests.push_back({FILE_ID_OF_INDEX, 0});
        SendPacket(FILE_PACKET_REQUEST, FileMsgRequest{FILE_ID_OF_INDEX, m_knownIndexVersion});
    }
    SendPacket(FILE_PACKET_HELLO, FileMsgHello{m_build});
    return !IsClosed();
}

bool Connection::OnReceived(u32 bytes, const u8 * data) {
    CritSectGuard guard(&m_lock);
    return !IsClosed() && ParseBytes(bytes, data);
}

void Connection::OnEnded() {
    CritSectGuard guard(&m_lock);
    // A default event has the kind DISCONNECTED.
    PushEvent({});
}

// --- replies ----------------------------------------------------------------------------------------

bool Connection::ParseBytes(u32 bytes, const u8 * data) {
    receivedBytes += bytes;
    while (bytes) {
        if (m_headerBytes < sizeof(m_packetHeader)) {
            reinterpret_cast<u8 *>(&m_packetHeader)[m_headerBytes++] = *data++;
            --bytes;
            if (m_headerBytes < sizeof(m_packetHeader)) continue;
            // The length includes the header, so a smaller value would make the subtraction below
            // wrap around.
            if (m_packetHeader.sequence != m_receiveSequence++ ||
                m_packetHeader.length < sizeof(m_packetHeader) ||
                m_packetHeader.length > FILE_PACKET_MAX_BYTES)
                return false;  // malformed: the connection is closed
            m_bodyBytesLeft = m_packetHeader.length - static_cast<u32>(sizeof(m_packetHeader));
            m_body.clear();
        }
        // Also reached when the header used up the last byte: a packet without a body then
        // completes now, not with the next data.
        const u32 bodyBytes = std::min(bytes, m_bodyBytesLeft);
        if (!AppendBody(bodyBytes, data)) return false;
        data += bodyBytes;
        bytes -= bodyBytes;
        m_bodyBytesLeft -= bodyBytes;
        if (m_bodyBytesLeft) return true;
        // Must precede the next round, which otherwise would take the following header for body
        // bytes.
        m_headerBytes = 0;
        if (!OnPacket()) return false;
    }
    return true;
}

bool Connection::AppendBody(u32 bytes, const u8 * data) {
    // File data goes straight into the file, not through m_body, so partialFileBytes also grows
    // within a packet.
    std::vector<u8> & body = m_packetHeader.type == FILE_PACKET_DATA ? m_partialFile.data : m_body;
    // The subtraction cannot wrap: this check keeps the data from ever exceeding storedBytes.
    if (m_packetHeader.type == FILE_PACKET_DATA &&
        (!m_isReceivingFile || bytes > m_partialFile.header.storedBytes - m_partialFile.data.size()))
        return false;
    body.insert(body.end(), data, data + bytes);
    if (m_packetHeader.type == FILE_PACKET_DATA) partialFileBytes = static_cast<u32>(body.size());
    return true;
}

bool Connection::OnPacket() {
    FileMsgError error;
    FileMsgIndexPiece piece;
    switch (m_packetHeader.type) {
    case FILE_PACKET_INDEX:  // Only one index per connection: the requests in flight belong to the first.
        if (m_isIndexComplete || m_body.size() < sizeof(piece)) return false;
        MemCopy(&piece, m_body.data(), sizeof(piece));
        m_indexData.insert(m_indexData.end(), m_body.begin() + sizeof(piece), m_body.end());
        // Each piece repeats the total size. A total of 0 completes at once and gives the INDEX
        // event without data.
        if (piece.indexBytes > MAX_INDEX_BYTES || m_indexData.size() > piece.indexBytes) return false;
        m_isIndexComplete = m_indexData.size() == piece.indexBytes;
        if (m_isIndexComplete) PushEvent({FileServerEvent::INDEX, {}, std::exchange(m_indexData, {})});
        return true;
    case FILE_PACKET_HEADER: return OnFileHeader();
    case FILE_PACKET_DATA:
        m_unacknowledgedBytes += m_packetHeader.length - static_cast<u32>(sizeof(m_packetHeader));
        if (m_partialFile.data.size() == m_partialFile.header.storedBytes) {
            m_isReceivingFile = false;
            partialFileBytes = 0;
            PushEvent(std::exchange(m_partialFile, {}));
        }
        // The end of a file is acknowledged however small the rest is, since no further data may
        // follow that would reach the interval.
        AcknowledgeData(m_isReceivingFile ? ACK_INTERVAL_BYTES : ANY_BYTES);
        return true;
    case FILE_PACKET_ERROR:
        // An error replaces the whole reply, so it cannot come between the data packets of a file.
        if (m_isReceivingFile || !ReadBody(&error) || m_requests.empty() ||
            m_requests.front().fileId != error.id)
            return false;
        m_requests.pop_front();
        if (error.id != FILE_ID_OF_INDEX) PushEvent({FileServerEvent::MISSING, {.id = error.id}, {}});
        return true;
    default: return false;
    }
}

// Accepts only the file that was requested next, in the requested size.
bool Connection::OnFileHeader() {
    m_partialFile = {FileServerEvent::FILE, {}, {}};
    if (m_isReceivingFile || !ReadBody(&m_partialFile.header) || m_requests.empty()) return false;
    const FileRequest request = m_requests.front();
    m_requests.pop_front();
    const FileMsgHeader & header = m_partialFile.header;
    // Packed data may not be larger than the unpacked file, which also limits the memory reserved
    // below to the size that the owner asked for.
    if (header.id != request.fileId || header.unpackedBytes != request.unpackedBytes ||
        header.storedBytes > request.unpackedBytes)
        return false;  // not the requested file: the connection is closed
    m_partialFile.data.reserve(header.storedBytes);
    // An empty file is complete with its header, as no data packet would finish it.
    m_isReceivingFile = header.storedBytes != 0;
    if (!m_isReceivingFile && header.id != FILE_ID_OF_INDEX) PushEvent(std::exchange(m_partialFile, {}));
    return true;
}

// --- the owner's calls ------------------------------------------------------------------------------

void Connection::Request(u32 fileId, u32 unpackedBytes, u32 oldVersion) {
    CritSectGuard guard(&m_lock);
    // Queued and sent under one lock: two threads could otherwise send in a different order than
    // they queued, and valid replies would be refused.
    m_requests.push_back({fileId, unpackedBytes});
    SendPacket(FILE_PACKET_REQUEST, FileMsgRequest{fileId, oldVersion});
}

bool Connection::TakeEvent(FileServerEvent * event) {
    CritSectGuard guard(&m_lock);
    if (m_events.empty()) return false;
    *event = std::move(m_events.front());
    m_events.pop_front();
    // Subtracted first, so that the acknowledgement sees the room that this event has freed.
    m_queuedBytes -= event->data.size();
    AcknowledgeData(ANY_BYTES);
    return true;
}

}  // namespace

FileConnection * FileConnection::Open(const char16_t * host, const NetAddr & addr, u32 build,
                                      HostEvent * wake, u32 knownIndexVersion) {
    auto * connection = new Connection(build, wake, knownIndexVersion);
    connection->Start(host, addr);
    return connection;
}
