#include "sandbox/peer/server/peerfiles.h"
#include "base/compress/cmp.h"
#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

struct PeerFiles::Link {
    Bytes input;
    u8 received = 0;  // packets, in either direction
    u8 sent = 0;
    std::deque<FileMsgRequest> requests;
    Bytes data;  // of the file on its way, as it is stored
    usize at = 0;
    usize end = 0;
    u32 knownIndex = 0;      // its version
    u64 ahead = 0;           // bytes that the client has not dealt with
    bool isGreeted = false;  // once: the index is long
    bool endsAfter = false;
    bool isSilent = false;
};

// --- what there is

template <class T>
static void Append(std::vector<u8> * data, const T & value) {
    const auto * first = reinterpret_cast<const u8 *>(&value);
    data->insert(data->end(), first, first + sizeof(value));
}

static std::vector<u8> FromHex(const std::string & text) {
    std::vector<u8> data(text.size() / 2);
    for (usize i = 0; i < data.size(); ++i)
        data[i] = static_cast<u8>(std::stoul(text.substr(2 * i, 2), nullptr, 16));
    return data;
}

static std::vector<u8> ReadFile(const std::string & path) {
    std::ifstream in(path, std::ios::binary | std::ios::ate);
    std::vector<u8> data(in ? static_cast<usize>(in.tellg()) : 0);
    in.seekg(0);
    in.read(reinterpret_cast<char *>(data.data()), static_cast<std::streamsize>(data.size()));
    return data;
}

static i64 TimeOf(const std::string & path) {
    struct stat status;
    return stat(path.c_str(), &status) ? 0 : status.st_mtim.tv_sec * 1000000000 + status.st_mtim.tv_nsec;
}

// The number that a text of sandbox/builder/list.h, "7" or "7.2", has in the index.
static u32 ToIndexId(const std::string & text) {
    const usize dot = text.find('.');
    const u32 fileId = static_cast<u32>(std::stoul(text));
    return dot == text.npos ? fileId
                            : FileSideStreamId(fileId, static_cast<u32>(std::stoul(text.substr(dot + 1))));
}

// Lines of sandbox/builder/list.h: "id set bytes hash ..." or "id set = id ...".
void PeerFiles::ReadList() {
    const i64 time = TimeOf(m_key ? m_list : m_index);
    if (m_list.empty() || time == m_listTime) return;
    m_listTime = time;
    std::erase_if(m_files, [](const auto & pair) { return !pair.second.path.empty(); });
    std::ifstream in(m_list);
    std::vector<std::pair<u32, u32>> links;
    for (std::string line; std::getline(in, line);) {
        std::istringstream words(line);
        std::string id, set, bytes, hash;
        if (!(words >> id >> set >> bytes >> hash)) continue;
        const u32 number = ToIndexId(id);
        File & file = m_files[number];
        file.set = set == "start" || number >= FILE_SIDE_ID_STRIDE ? FILE_SET_START
                   : set == "base"                                 ? FILE_SET_BASE
                                                                   : FILE_SET_ON_DEMAND;
        file.path = m_folder + "/" + id;
        if (bytes == "=") {
            links.emplace_back(number, static_cast<u32>(std::stoul(hash)));
        } else {
            file.bytes = static_cast<u32>(std::stoul(bytes));
            file.hash = FromHex(hash);
        }
    }
    for (const auto & [id, target] : links) {
        const FileSet set = m_files[id].set;
        m_files[id] = m_files[target];
        m_files[id].set = set;
        for (u32 stream = 1; stream < FILE_SIDE_STREAMS; ++stream)
            if (const auto side = m_files.find(FileSideStreamId(target, stream)); side != m_files.end())
                m_files[FileSideStreamId(id, stream)] = side->second;
    }
}

void PeerFiles::Put(u32 id, Bytes data, FileSet set) {
    File & file = m_files[id];
    file.older = std::move(file.data);
    file.data = std::move(data);
    file.path.clear();
    file.bytes = static_cast<u32>(file.data.size());
    file.hash = PeerHash(file.data);
    file.set = set;
}

void PeerFiles::Remove(u32 id) { m_files.erase(id); }

void PeerFiles::SetProgram(u32 build, Bytes image) {
    m_build = build;
    m_program.path.clear();
    m_program.bytes = static_cast<u32>(image.size());
    m_program.hash = PeerHash(image);
    m_program.data = std::move(image);
}

const PeerFiles::File * PeerFiles::Find(u32 id) const {
    if (id == FILE_ID_OF_PROGRAM) return m_program.bytes || !m_program.path.empty() ? &m_program : nullptr;
    const auto found = m_files.find(id);
    return found == m_files.end() ? nullptr : &found->second;
}

std::vector<u8> PeerFiles::GetHash(u32 id) {
    ReadList();
    const File * file = Find(id);
    return file ? file->hash : Bytes();
}

std::vector<u8> PeerFiles::GetIndex() {
    ReadList();
    if (!m_key) return ReadFile(m_index);
    Bytes index;
    std::map<u32, FileIndexEntry> rows = {{FILE_ID_OF_INDEX, {FILE_ID_OF_INDEX, 0, {}, FILE_SET_ON_DEMAND}}};
    const u64 ownNumber = number ? number : static_cast<u64>(m_listTime);
    std::memcpy(rows[FILE_ID_OF_INDEX].hash, &ownNumber, sizeof(ownNumber));
    for (const auto & [id, file] : m_files) {
        FileIndexEntry & row = rows[id] = {id, file.bytes, {}, file.set};
        std::copy(file.hash.begin(), file.hash.end(), row.hash);
    }
    FileIndexHeader header = {m_build, m_program.bytes, {}, static_cast<u32>(rows.size())};
    std::copy(m_program.hash.begin(), m_program.hash.end(), header.programHash);
    Append(&index, header);
    for (const auto & [id, row] : rows) Append(&index, row);
    const Bytes signature = m_key->Sign(index);
    index.insert(index.end(), signature.begin(), signature.end());
    if (m_isIndexSpoiled) index[index.size() / 2] ^= 1;
    return index;
}

// --- packets

template <class Head>
static void SendPacket(PeerClient & client, u8 * sequence, FilePacketType type, const Head & head,
                       const u8 * data = nullptr, usize bytes = 0) {
    const FileMsg packet = {(*sequence)++, type, static_cast<u16>(sizeof(FileMsg) + sizeof(head) + bytes)};
    client.SendBytes(&packet, sizeof(packet));
    client.SendBytes(&head, sizeof(head));
    client.SendBytes(data, bytes);
}

// Whoever has it already gets none of it.
void PeerFiles::SendIndex(PeerClient & client, Link & link) {
    constexpr usize PIECE = FILE_PACKET_MAX_BYTES - sizeof(FileMsg) - sizeof(FileMsgIndexPiece);
    constexpr usize SIGNATURE = 256;
    const Bytes index = GetIndex();
    const Bytes content(index.begin(), index.end() - static_cast<i64>(std::min(index.size(), SIGNATURE)));
    u32 version;
    std::memcpy(&version, PeerHash(content).data(), sizeof(version));
    if (link.knownIndex == version)
        return SendPacket(client, &link.sent, FILE_PACKET_INDEX, FileMsgIndexPiece{0});
    const FileMsgIndexPiece head = {static_cast<u32>(index.size())};
    for (usize at = 0; at < index.size(); at += PIECE)
        SendPacket(client, &link.sent, FILE_PACKET_INDEX, head, index.data() + at,
                   std::min(PIECE, index.size() - at));
}

template <class Body>
static bool ReadBody(const FileMsg & packet, const u8 * data, Body * body) {
    if (packet.length != sizeof(packet) + sizeof(*body)) return false;
    std::memcpy(body, data, sizeof(*body));
    return true;
}

bool PeerFiles::OnPacket(PeerClient & client, Link & link, const FileMsg & packet, const u8 * body) {
    constexpr usize MOST_REQUESTS = 100000;
    FileMsgHello hello;
    FileMsgRequest request;
    FileMsgAck next;
    switch (packet.type) {
    case FILE_PACKET_HELLO:
        if (std::exchange(link.isGreeted, true) || !ReadBody(packet, body, &hello)) return false;
        SendIndex(client, link);
        return true;
    case FILE_PACKET_REQUEST:
        if (!ReadBody(packet, body, &request)) return false;
        if (request.id == FILE_ID_OF_INDEX) link.knownIndex = request.version;
        link.requests.push_back(request);
        return link.requests.size() < MOST_REQUESTS;
    case FILE_PACKET_ACK:
        if (!ReadBody(packet, body, &next) || next.bytes > link.ahead) return false;
        link.ahead -= next.bytes;
        isHeard = !link.ahead && link.at == link.end;
        return true;
    default: return false;
    }
}

bool PeerFiles::OnBytes(PeerClient & client, const u8 * data, usize bytes) {
    if (!client.session) {
        client.session = std::make_shared<Link>();
        client.bytesPerSecond = bytesPerSecond;
    }
    Link & link = *static_cast<Link *>(client.session.get());
    link.input.insert(link.input.end(), data, data + bytes);
    usize at = 0;
    while (link.input.size() - at >= sizeof(FileMsg)) {
        FileMsg packet;
        std::memcpy(&packet, link.input.data() + at, sizeof(packet));
        if (packet.sequence != link.received || packet.length < sizeof(packet) ||
            packet.length > FILE_PACKET_MAX_BYTES)
            return false;
        if (link.input.size() - at < packet.length) break;
        if (!OnPacket(client, link, packet, link.input.data() + at + sizeof(packet))) return false;
        at += packet.length;
        ++link.received;
    }
    link.input.erase(link.input.begin(), link.input.begin() + static_cast<i64>(at));
    return true;
}

// --- files

static void Pack(std::vector<u8> * data, const std::vector<u8> & older) {
    std::vector<u8> packed(data->size());
    u32 bytes = static_cast<u32>(packed.size());
    CmpCompress(packed.data(), &bytes, data->data(), bytes, older.data(), static_cast<u32>(older.size()));
    packed.resize(bytes);
    *data = std::move(packed);
}

bool PeerFiles::Begin(PeerClient & client, Link & link) {
    if (link.requests.empty()) return false;
    const FileMsgRequest request = link.requests.front();
    link.requests.pop_front();
    const File * file = Find(request.id);
    Fault & spoilt = m_faults[request.id];
    const PeerFileFault fault = spoilt.times ? spoilt.fault : PEER_FILE_INTACT;
    if (spoilt.times) --spoilt.times;
    if (!file || fault == PEER_FILE_MISSING) {
        SendPacket(client, &link.sent, FILE_PACKET_ERROR, FileMsgError{request.id, FILE_SERVER_NO_FILE});
        return true;
    }
    if (fault == PEER_FILE_EXTRA_INDEX) SendIndex(client, link);
    u32 version = 0;
    if (!file->older.empty()) std::memcpy(&version, PeerHash(file->older).data(), sizeof(version));
    link.data = file->path.empty() ? file->data : ReadFile(file->path);
    FileMsgHeader header = {request.id, FILE_PACKING_RAW, 0, static_cast<u32>(link.data.size())};
    if (fault == PEER_FILE_WRONG_BYTES && !link.data.empty()) link.data[link.data.size() / 2] ^= 1;
    if (fault == PEER_FILE_WRONG_SIZE) link.data.push_back(0), ++header.unpackedBytes;
    if (fault == PEER_FILE_OTHER) ++header.id;
    if (version && version == request.version)
        header.packing = FILE_PACKING_DELTA, Pack(&link.data, file->older);
    else if (packing == FILE_PACKING_DICTIONARY)
        header.packing = FILE_PACKING_DICTIONARY, Pack(&link.data, {});
    if (link.data.size() == header.unpackedBytes)
        header.packing = FILE_PACKING_RAW;  // packing gave a plain copy
    header.storedBytes = static_cast<u32>(link.data.size());
    link.at = 0;
    link.isSilent = fault == PEER_FILE_STALLED;
    link.endsAfter = fault == PEER_FILE_TRUNCATED;
    link.end = link.data.size() / (link.isSilent || link.endsAfter ? 2 : 1);
    ++sentFiles;
    isHeard = false;
    SendPacket(client, &link.sent, FILE_PACKET_HEADER, header);
    return true;
}

// A good mouthful at a time: whatever else the listener does has its turn in between.
void PeerFiles::OnWritable(PeerClient & client) {
    constexpr usize MOUTHFUL = 256 << 10, PIECE = FILE_PACKET_MAX_BYTES - sizeof(FileMsg);
    if (!client.session) return;
    Link & link = *static_cast<Link *>(client.session.get());
    while (client.GetUnsentBytes() < MOUTHFUL && !client.IsClosing()) {
        const usize bytes =
            std::min({PIECE, link.end - link.at, static_cast<usize>(FILE_WINDOW_BYTES - link.ahead)});
        if (link.at == link.end) {
            if (link.endsAfter) return client.Close();
            if (link.isSilent) return;
            if (!Begin(client, link)) return;
        } else if (bytes) {
            const FileMsg packet = {link.sent++, FILE_PACKET_DATA, static_cast<u16>(sizeof(FileMsg) + bytes)};
            client.SendBytes(&packet, sizeof(packet));
            client.SendBytes(link.data.data() + link.at, bytes);
            link.at += bytes;
            link.ahead += bytes;
        } else {
            return;
        }
    }
}
