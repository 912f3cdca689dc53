// The file server, tested with a minimal client.
#include "base/compress/cmp.h"
#include "base/rtl/product.h"
#include "testclient.h"
#include "testlib/process.h"
#include <arpa/inet.h>
#include <csignal>
#include <filesystem>
#include <sys/socket.h>
#include <unistd.h>

// Tests the file server over real loopback connections, and the programs qvrelease and qvpeer as
// child processes. The client speaks the packet protocol with blocking calls: its constructor
// connects and says hello, and the server answers with the index, so a test must read that with
// GetIndex before it calls Fetch. Send and Receive number the packets of the two directions
// separately. The earlier tests run a Peer inside the test process and change its files through
// Run; the later ones hand files from qvrelease to qvpeer and judge exit codes, printed ports and
// the index received.
class TestFileClient {
public:
    explicit TestFileClient(u16 port) : m_socket(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in addr = {};
        addr.sin_family = AF_INET;
        addr.sin_port = htons(port);
        addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(connect(m_socket, reinterpret_cast<sockaddr *>(&addr), sizeof(addr)), 0);
        Send(FILE_PACKET_HELLO, FileMsgHello{1});
    }
    ~TestFileClient() { close(m_socket); }

    template <class Body>
    void Send(FilePacketType type, const Body & body) {
        // The length counts the header as well as the body, and Receive subtracts it again. An
        // array passed as the body keeps its full size, because it is taken by reference: 40 bytes
        // of junk count as 40, not as a pointer.
        const FileMsg packet = {m_sent++, type, sizeof(packet) + sizeof(body)};
        // MSG_MORE holds the header back so that it can leave together with the body. Without
        // MSG_NOSIGNAL, a closed connection would raise SIGPIPE and end the whole test program.
        send(m_socket, &packet, sizeof(packet),
             MSG_MORE | MSG_NOSIGNAL);  // the server may have closed the connection
        send(m_socket, &body, sizeof(body), MSG_NOSIGNAL);
    }
    u8 Receive(std::vector<u8> * body) {  // returns the type; 0: the connection has ended
        FileMsg packet;
        // TCP may deliver a packet in parts, so MSG_WAITALL waits for the full size. An error, a
        // closed connection and a partial header all end up as 0.
        if (recv(m_socket, &packet, sizeof(packet), MSG_WAITALL) != sizeof(packet)) return 0;
        EXPECT_EQ(packet.sequence, m_received++);
        body->resize(packet.length - sizeof(packet));
        if (body->empty()) return packet.type;
        return recv(m_socket, body->data(), body->size(), MSG_WAITALL) == static_cast<ssize_t>(body->size())
                   ? packet.type
                   : 0;
    }
    std::vector<u8> GetIndex() {
        std::vector<u8> index, piece;
        // The size of 1 only gets the loop started; the first piece brings the real total. If no
        // piece arrives, the check below compares 0 with 1 and fails.
        FileMsgIndexPiece head = {1};
        while (index.size() < head.indexBytes && Receive(&piece) == FILE_PACKET_INDEX) {
            std::memcpy(&head, piece.data(), sizeof(head));
            index.insert(index.end(), piece.begin() + sizeof(head), piece.end());
        }
        EXPECT_EQ(index.size(), head.indexBytes);
        return index;
    }
    // Returns the decompressed file, or nothing if it is incomplete.
    std::vector<u8> Fetch(u32 id, const std::vector<u8> & older = {}, FileMsgHeader * header = nullptr) {
        FileMsgHeader own;
        std::vector<u8> stored, body;
        FileMsgRequest request = {id, 0};
        if (!header) header = &own;
        // The version is the beginning of the older file's SHA-256, as many bytes as the field
        // holds. It stays 0 when the caller has no older file.
        if (!older.empty()) std::memcpy(&request.version, PeerSha256(older).data(), sizeof(request.version));
        Send(FILE_PACKET_REQUEST, request);
        if (Receive(&body) != FILE_PACKET_HEADER) return {};
        std::memcpy(header, body.data(), sizeof(*header));
        // Counts the bytes as stored, before decompression. Acknowledging the size of each piece
        // lets the server go on when a file exceeds its transfer window.
        while (stored.size() < header->storedBytes) {
            if (Receive(&body) != FILE_PACKET_DATA) return {};
            stored.insert(stored.end(), body.begin(), body.end());
            Send(FILE_PACKET_ACK, FileMsgAck{static_cast<u32>(body.size())});
        }
        if (header->packing == FILE_PACKING_RAW) return stored;
        std::vector<u8> data(header->unpackedBytes);
        const bool isDelta = header->packing == FILE_PACKING_DELTA;
        // A delta can only be unpacked with the same older file whose hash was sent in the
        // request. A failure is recorded, but the data is still returned for the caller to
        // compare.
        EXPECT_TRUE(CmpDecompress(data.data(), header->unpackedBytes, stored.data(), header->storedBytes,
                                  isDelta ? older.data() : nullptr,
                                  isDelta ? static_cast<u32>(older.size()) : 0));
        return data;
    }

private:
    int m_socket;
    // One counter per direction, both starting at 0 with the connection. As single bytes they go
    // from 255 back to 0, which long transfers rely on.
    u8 m_sent = 0, m_received = 0;
};

static std::vector<u8> MakeText(const char * line, u32 times) {
    std::string text;
    for (u32 i = 0; i < times; ++i) text += line + std::to_string(i);
    return {text.begin(), text.end()};
}

TEST(FileServer, SendsFilesOfSignedIndex) {
    const PeerKey release(TestPeerKeyFolder() + "/release.pem");
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    // These are 3,188,890 and 3,788,890 bytes: 300000 times 5 or 7 characters, plus 1,688,890
    // digits. They differ in every line but share much text, which suits a delta.
    const auto older = MakeText("line ", 300000), newer = MakeText("a line ", 300000);
    peer.Run([&] {
        peer.Files().Put(70, older);
        peer.Files().Put(5, {1, 2, 3}, FILE_SET_START);
        for (u32 id = 1000; id < 2000; ++id) peer.Files().Put(id, {static_cast<u8>(id)});
    });
    TestFileClient fileClient(peer.GetPort());
    const std::vector<u8> index = fileClient.GetIndex();
    // 1003 entries are the 1000 small files, files 5 and 70, and the index itself; the last 256
    // bytes are the signature. This must hold before the fixed offsets below are read.
    ASSERT_EQ(index.size(), sizeof(FileIndexHeader) + 1003 * sizeof(FileIndexEntry) + 256);
    FileIndexEntry row;
    // Row 2 holds file 70 although it was put first, because the entries are ordered by id: the
    // index itself, 5, 70.
    std::memcpy(&row, index.data() + sizeof(FileIndexHeader) + 2 * sizeof(row), sizeof(row));
    EXPECT_EQ(row.id, 70u);  // after the entry of the index itself
    EXPECT_EQ(row.bytes, older.size());
    EXPECT_EQ(std::vector<u8>(row.hash, row.hash + sizeof(row.hash)), PeerSha256(older));
    const std::vector<u8> content(index.begin(), index.end() - 256),
        signature(index.end() - 256, index.end());
    // Signing again and comparing works because the same key and content give the same signature.
    EXPECT_EQ(release.Sign(content), signature);

    FileMsgHeader header;
    EXPECT_EQ(fileClient.Fetch(70), older);  // larger than the transfer window
    EXPECT_TRUE(fileClient.Fetch(71).empty());
    peer.Run([&] {
        peer.Files().packing = FILE_PACKING_DICTIONARY;
        peer.Files().Put(70, newer);
    });
    EXPECT_EQ(fileClient.Fetch(70, {}, &header), newer);
    EXPECT_EQ(header.packing, FILE_PACKING_DICTIONARY);
    // Naming the replaced version must be enough to get a delta, so the server has to remember the
    // older file after Put.
    EXPECT_EQ(fileClient.Fetch(70, older, &header), newer);
    EXPECT_EQ(header.packing, FILE_PACKING_DELTA);
    for (const PeerFileFault fault : {PEER_FILE_WRONG_BYTES, PEER_FILE_WRONG_SIZE, PEER_FILE_TRUNCATED}) {
        peer.Run([&] {
            // Raw files skip CmpDecompress, whose failed check in Fetch would fail the test. The
            // damage then shows only in the comparison below.
            peer.Files().packing = FILE_PACKING_RAW;
            peer.Files().Corrupt(70, fault);
        });
        EXPECT_NE(fileClient.Fetch(70), newer) << fault;
    }
}

TEST(FileServer, SurvivesRandomData) {
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    TestRandom random;
    for (u32 i = 0; i < 100; ++i) {
        TestFileClient fileClient(peer.GetPort());
        for (u32 k = 0; k < 3; ++k) {
            u8 junk[40];
            random.Fill(junk, sizeof(junk));
            // Only the type and the body are random; the sequence and the length are right, so the
            // junk gets past the framing to the handling of the types.
            fileClient.Send(static_cast<FilePacketType>(random.Below(8)), junk);
            if (random.OneIn(2)) break;
        }
    }
    TestFileClient fileClient(peer.GetPort());
    EXPECT_FALSE(fileClient.GetIndex().empty());
    // Repeated requests for the long index end the connection.
    fileClient.Send(FILE_PACKET_HELLO, FileMsgHello{1});
    std::vector<u8> body;
    // GetIndex has already read the answer to the constructor's hello, so nothing is left over and
    // the next thing to arrive must be the end.
    EXPECT_EQ(fileClient.Receive(&body), 0);
}

// Other users of the machine could log in as its player.
TEST(ServerListener, RefusesOtherUsers) {
    constexpr uid_t NOBODY = 65534;
    // Tried in a child, because a process that gives up root this way can't get it back.
    TestProcess other(
        [] { return setuid(NOBODY) ? 1 : 0; });  // needs root, and is impossible in some containers
    if (other.Wait() || access("/proc/net/tcp", R_OK)) GTEST_SKIP() << "alone, without a message";
    for (const uid_t user : {uid_t{0}, NOBODY}) {
        u16 port = 0;
        int line[2];
        ASSERT_EQ(pipe(line), 0);
        // The child has its own copy of the port variable and would not see the later assignment,
        // so it waits at the pipe until the number arrives.
        TestProcess fileClient([&] {  // before the servers start threads
            if (read(line[0], &port, sizeof(port)) != sizeof(port) || setuid(user)) return 1;
            std::vector<u8> body;
            // Root must receive the index, the other user nothing but the end of the connection.
            // The child exits with 0 if its case went as expected.
            return TestFileClient(port).Receive(&body) == (user ? 0 : FILE_PACKET_INDEX) ? 0 : 1;
        });
        const Peer peer({.keyFolder = TestPeerKeyFolder()});
        port = peer.GetPort();
        EXPECT_EQ(write(line[1], &port, sizeof(port)), ssize_t{sizeof(port)});
        EXPECT_EQ(fileClient.Wait(), 0) << user;
        for (const int end : line) close(end);
    }
}

// --- the programs

// Makes lines of the content's list.
static std::string MakeFileList(u32 first, u32 count, const char * line = " start 3 ") {
    // MakeFileList(100, 1) gives one line of 85 characters: "100 start 3 ", 64 times "a", and "
    // a.cpp:1" with its line break.
    std::string list;
    for (u32 id = first; id < first + count; ++id)
        list += std::to_string(id) + line + std::string(64, 'a') + " a.cpp:1\n";
    return list;
}

// Clients apply each signed index automatically, so mistakes must be refused.
TEST(ServerPrograms, SignsOnlySafeReleases) {
    const TestFolder folder;
    const auto write = [&](const char * name, const std::string & text) {
        TestWriteFile(folder.File(name), text.data(), text.size());
    };
    std::string said;
    const auto release = [&](const std::string & words) {
        // The shell expands $PWD before the cd, so the program is still found from inside the
        // folder, where the words can be plain file names. With exec, the exit code is that of
        // qvrelease itself.
        TestProcess maker("PATH=$PWD/build/check:$PATH; cd " + folder.Path() + "; exec qvrelease " + words);
        const i32 code = maker.Wait();
        said = maker.Output();
        return code;
    };
    const auto index = [&] { return TestReadFile(folder.File("index")); };
    const std::string whole = MakeFileList(100, 40);
    write("list", whole);
    write("program", "a client");
    write("another", "another client");
    write("garbled", "no key");
    // Cuts the last line after 43 of its 64 "a", so the list ends in the middle of an entry. The
    // lists below stay well-formed but lose ids, change the set, or add a huge size, a low id or a
    // reference to the absent id 199.
    write("cut", whole.substr(0, whole.size() - 30));
    write("half", MakeFileList(100, 20));
    write("later", MakeFileList(100, 40, " demand 3 "));
    write("large", whole + MakeFileList(200, 1, " base 300000000 "));
    write("twelve", MakeFileList(12, 1) + whole);
    write("astray", whole + "200 start = 199 a.cpp:1\n");
    ASSERT_EQ(release("key list index program"), 0) << said;
    const std::vector<u8> first = index();
    FileIndexHeader header;
    std::memcpy(&header, first.data(), sizeof(header));
    EXPECT_EQ(header.build, ProductGetBuild());
    EXPECT_EQ(header.programBytes, 8u);

    // Each call has one mistake, such as a missing file, a bad list, a wrong key or another
    // program. It must exit with 1 and leave the existing index untouched, byte for byte.
    for (const char * words :
         {"key ful.list index program", "key cut index program", "key half index program",
          "key later index program", "key large index program", "key twelve index program",
          "key astray index program", "kye list index program", "garbled list index program",
          "key list index", "key list index another", "key list index none"}) {
        EXPECT_EQ(release(words), 1) << words << '\n' << said;
        EXPECT_EQ(index(), first) << words;
    }
    // A mistyped key name must not create a new key while an index exists. The next call may
    // create one, because "theirs" is a new index.
    EXPECT_FALSE(std::filesystem::exists(folder.File("kye")));
    ASSERT_EQ(release("other list theirs"), 0) << said;
    write("empty", "");
    // An empty key file counts as one never finished and is filled, while the garbled one above is
    // refused.
    EXPECT_EQ(release("empty list fresh program"), 0) << "power failure during creation\n" << said;
    // This key is valid, but it is not the one that signed the existing index.
    EXPECT_EQ(release("other list index program"), 1) << said;
    EXPECT_EQ(index(), first);

    EXPECT_EQ(release("key list index program"), 0) << said;
    EXPECT_EQ(index(), first) << "unchanged";
    // The same list was refused above; with -force it passes, and the index shrinks by the 20
    // entries that are gone.
    EXPECT_EQ(release("-force key half index program"), 0) << said;
    EXPECT_LT(index().size(), first.size());
}

TEST(ServerPrograms, SharesServersUntilLastClientEnds) {
    constexpr u32 QUESTIONS = 50;
    const TestFolder folder;
    const std::string list = MakeFileList(100, 1);
    TestWriteFile(folder.File("list"), list.data(), list.size());
    TestWriteFile(folder.File("program"), "a client", 8);
    TestProcess maker("exec build/check/qvrelease " + folder.File("key") + " " + folder.File("list") + " " +
                      folder.File("index") + " " + folder.File("program") + " 2>/dev/null");
    ASSERT_EQ(maker.Wait(), 0);
    const std::string published = maker.Output().substr(0, maker.Output().find('\n'));
    const std::vector<u8> index = TestReadFile(folder.File("index"));
    // Sleeping processes act as the clients; qvpeer is given their process ids and is expected to
    // end after them.
    TestProcess client("exec sleep 1000"), other("exec sleep 1000");
    const auto command = [&](const TestProcess & whose) {
        return "exec build/check/qvpeer " + folder.File("state") + " " + folder.File("Qv.ini") + " " +
               folder.Path() + " " + folder.File("list") + " " + folder.File("index") + " " + published +
               " " + std::to_string(whose.Id()) + " " + folder.File("program");
    };
    // A line break in the output shows that the port has been printed. For the survivor below, it
    // shows that the lock is held.
    const auto hasPort = [](const TestProcess & program) {
        return TestUntil([&] { return program.HasPrinted("\n"); });
    };
    TestProcess first(command(client));
    ASSERT_TRUE(hasPort(first));
    TestProcess second(command(other));
    ASSERT_TRUE(hasPort(second));
    EXPECT_EQ(second.Output(), first.Output());
    const std::vector<u8> config = TestReadFile(folder.File("Qv.ini"));
    EXPECT_NE(std::string(config.begin(), config.end()).find(published), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(folder.File("state/release.pem")))
        << "the release key must not be on the server";
    first.Signal(SIGINT);  // from the terminal, meant for the client
    client.Kill();
    // The first server must keep answering after the interrupt and the end of its own client,
    // because the other client still runs. The loop stops at the first failure.
    for (u32 i = 0; i < QUESTIONS && !HasFailure(); ++i)
        EXPECT_EQ(TestFileClient(static_cast<u16>(std::stoul(first.Output()))).GetIndex(), index);
    TestFileClient player(static_cast<u16>(std::stoul(first.Output())));
    // Takes the index off the connection; otherwise Fetch would receive an index piece where it
    // expects a header, and return nothing.
    player.GetIndex();
    EXPECT_EQ(player.Fetch(FILE_ID_OF_PROGRAM), TestReadFile(folder.File("program")));
    // Left by previous servers.
    TestProcess survivor("exec flock -s " + folder.File("state") + " sh -c 'echo; exec sleep 1000'");
    ASSERT_TRUE(hasPort(survivor));
    other.Kill();
    EXPECT_EQ(second.Wait(), 0);
    // Both clients are gone now, yet the server must stay while the survivor holds its shared lock
    // on the state folder. It ends only after that process is killed.
    EXPECT_EQ(TestFileClient(static_cast<u16>(std::stoul(first.Output()))).GetIndex(), index);
    survivor.Kill();
    EXPECT_EQ(first.Wait(), 0);

    TestProcess last("exec sleep 1000"), third(command(last));
    ASSERT_TRUE(hasPort(third));
    third.Signal(SIGTERM);
    // A leading "-" in the port file marks a server that is ending. Waiting for it makes the
    // fourth start meet that state, where it must open a port of its own instead of passing on the
    // old one.
    EXPECT_TRUE(TestUntil([&] { return TestReadFile(folder.File("state/port"))[0] == '-'; }));
    TestProcess fourth(command(last));
    ASSERT_TRUE(hasPort(fourth));
    EXPECT_EQ(third.Wait(), 0) << "saves before it ends";
    EXPECT_EQ(TestFileClient(static_cast<u16>(std::stoul(fourth.Output()))).GetIndex(), index)
        << "clients must not join ending servers";
    fourth.Signal(SIGTERM);
    EXPECT_EQ(fourth.Wait(), 0);
    std::filesystem::remove(folder.File("state/accounts"));
    // The link points to its own name, so opening it fails with an error other than "not found",
    // and the accounts can't be taken for missing as on a first start.
    std::filesystem::create_symlink("accounts", folder.File("state/accounts"));  // a broken link
    EXPECT_EQ(TestProcess(command(last)).Wait(), 1) << "unreadable accounts must not be replaced";
}
