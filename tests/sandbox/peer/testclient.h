// testclient.h - a minimal client of the sandbox's servers, which waits for each reply.
//
//     TestClient login(peer, MSG_PROTOCOL_LOGIN);
//     EXPECT_EQ(login.Login("player", "sandbox").result, 0u);
//     EXPECT_EQ(login.Request<TravelMsg>(TravelRequest{.map = 5}).result, 0u);
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/str.h"
#include "net/const/shopmsg.h"
#include "net/msg/msgconn.h"
#include "net/services/netconfig.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/friend.h"
#include "qv/state/msg/mscli.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/path.h"
#include <map>

inline std::string TestPeerKeyFolder() { return "build/check"; }  // shared by all tests of a build

class TestClient {
public:
    TestClient(const Peer & peer, MsgProtocol protocol) {
        Register();
        TestWriteFile(m_folder.File("Qv.ini"), peer.GetConfig().data(), peer.GetConfig().size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
        m_conn = MsgConnOpen(protocol, 0, nullptr, peer.GetAddress(), QueueEvent, 0);
        EXPECT_TRUE(
            TestUntil([&] { return HandleEvents(), MsgConnGetMode(m_conn) != MSGCONN_MODE_CONNECTING; }));
    }
    ~TestClient() {
        MsgConnClose(m_conn);
        NetConfigSetPath(u"");
    }
    TestClient(const TestClient &) = delete;

    bool IsConnected() { return HandleEvents(), MsgConnGetMode(m_conn) == MSGCONN_MODE_ENCRYPTED; }

    template <class Record>
    void Send(const Record & record) {
        MsgSend(m_conn, record);
        MsgConnFlush(m_conn);
    }
    // Returns the next message of this type; zeros if the connection ends first.
    template <class Reply>
    Reply WaitFor() {
        auto & received = s_received[GetKey<Reply>()];
        EXPECT_TRUE(TestUntil([&] { return !IsConnected() || !received.empty(); }));
        Reply reply = {};
        if (received.empty()) return reply;
        std::memcpy(&reply, received.front().data(), sizeof(reply));
        received.erase(received.begin());
        return reply;
    }
    template <class Reply>
    bool HasReceived() {
        return !s_received[GetKey<Reply>()].empty();
    }
    template <class Reply, class RequestMsg>
    Reply Request(const RequestMsg & request) {
        Send(request);
        return WaitFor<Reply>();
    }
    template <class RequestMsg>
    u32 RequestResult(const RequestMsg & request) {
        return Request<ResultMsg<RequestMsg::ID>>(request).result;
    }

    void Encrypt(const std::string & text, MsgArray<u8, SEALED_BYTES> * field) {
        TArray<u8> blocks;
        MsgConnSeal(m_conn, text.data(), static_cast<u32>(text.size()), &blocks);
        field->count = blocks.Count();
        std::memcpy(field->items, blocks.Data(), blocks.Count());
    }
    void SendLogin(const std::string & name, const std::string & password) {
        LoginRequest request = {};
        Encrypt(name + (name.find('@') == name.npos ? "@sandbox.invalid:" : ":") + password,
                &request.credentials);
        Send(request);
    }
    LoginMsg Login(const std::string & name, const std::string & password = "sandbox") {
        SendLogin(name, password);
        return WaitFor<LoginMsg>();
    }

private:
    struct Event {
        u32 code;
        std::vector<u8> data;
    };
    template <class Record>
    static u64 GetKey() {
        return u64{sizeof(Record)} << 32 | Record::ID;  // both protocols use small numbers
    }
    template <class Record>
    static bool Store(const Record & record) {
        const auto * bytes = reinterpret_cast<const u8 *>(&record);
        s_received[GetKey<Record>()].emplace_back(bytes, bytes + sizeof(record));
        return true;
    }
    template <class... Records>
    static void RegisterAll(MsgProtocol protocol, std::vector<MsgDef> received) {
        static const std::vector<MsgDef> sent = {MsgSent<Records>()...};
        MsgChannelRegister(protocol, 0, sent.data(), static_cast<u32>(sent.size()), received.data(),
                           static_cast<u32>(received.size()));
    }
    template <class... Records>
    static std::vector<MsgDef> MakeReceivedDefs() {
        return {MsgReceived<Store<Records>>()...};
    }
    static void Register() {
        if (std::exchange(s_isRegistered, true)) return;
        RegisterAll<LoginRequest, LogoutRequest, VerifySecurityCodeRequest, SelectGameAccountRequest,
                    VerifyMatrixAnswerRequest, CreateAccountRequest, ChangeEmailRequest, SavePrefsRequest,
                    DeleteCharacterRequest, PlayCharacterRequest, RenameCharacterRequest, SaveSummaryRequest,
                    GetDistrictCountsRequest, TravelRequest, FriendAddRequest, FriendRemoveRequest,
                    FriendSetStatusRequest, ShopCatalogRequest, ShopPurchaseRequest>(
            MSG_PROTOCOL_LOGIN,
            MakeReceivedDefs<LoginMsg, CreateAccountMsg, DistrictCountsMsg, TravelMsg, TerritoryMsg,
                             CharacterMsg, AccountPrefsMsg, EmailStatusMsg, GameAccountsMsg,
                             SecurityCodeNeededMsg, ResultMsg<VerifyMatrixAnswerRequest::ID>,
                             ResultMsg<ChangeEmailRequest::ID>, ResultMsg<SavePrefsRequest::ID>,
                             ResultMsg<DeleteCharacterRequest::ID>, ResultMsg<PlayCharacterRequest::ID>,
                             ResultMsg<RenameCharacterRequest::ID>, ResultMsg<SaveSummaryRequest::ID>,
                             FriendMsg, AccountAccessMsg, AccountFeatureMsg, ResultMsg<FriendAddRequest::ID>,
                             ResultMsg<FriendRemoveRequest::ID>, ResultMsg<FriendSetStatusRequest::ID>,
                             ShopCatalogMsg<ShopCatalogRequest::ID>,
                             ShopPurchaseMsg<ShopPurchaseRequest::ID>>());
        RegisterAll<GamePing, GameEnterRequest, MissionLeave, ChatSay>(
            MSG_PROTOCOL_GAME, MakeReceivedDefs<GamePong, MissionInstanceMsg, MissionValueMsg,
                                                MissionFilesMsg, MissionTravelMsg>());
    }

    static void QueueEvent(u32 code, const void * data, u32 bytes) {
        const auto * source = static_cast<const u8 *>(data);
        const CritSectGuard guard(&s_lock);
        s_events.push_back({code, {source, source + bytes}});
    }
    static void HandleEvents() {
        std::vector<Event> events;
        {
            const CritSectGuard guard(&s_lock);
            events.swap(s_events);
        }
        for (const Event & event : events)
            MsgConnHandleEvent(event.code, event.data.data(), static_cast<u32>(event.data.size()));
    }

    static inline CritSect s_lock;
    static inline std::vector<Event> s_events;
    static inline std::map<u64, std::vector<std::vector<u8>>> s_received;
    static inline bool s_isRegistered;

    TestFolder m_folder;
    MsgConn * m_conn;
};
