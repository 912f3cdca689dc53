#include "qmix/profile.h"
#include "qmix/system.h"
#include "testlib/fuzz.h"
#include "testlib/mixer.h"
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace qmix;

TEST(Profiler, SendsSubscribedGraphAndCpuLoad) {
    AudioSystem * system;
    AudioSystemCreate(&system);
    AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND_STEPPED);
    system->settings.profilerPort = TestFreePort();
    ASSERT_EQ(AudioSystemInit(system, 4, AUDIO_INIT_PROFILER, nullptr), RESULT_OK);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<u16>(system->settings.profilerPort));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int tool = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(connect(tool, reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
    std::string wishes;
    for (const u8 kind : {PROFILE_GRAPH, PROFILE_CPU_LOAD}) {
        const ProfileHeader header = {18, 0, PROFILE_SUBSCRIBE, 0, 0};
        const u8 body[] = {kind, 0, 1, 0, 0, 0};
        wishes.append(reinterpret_cast<const char *>(&header), sizeof(header));
        wishes.append(reinterpret_cast<const char *>(body), sizeof(body));
    }
    // The second subscription arrives in two parts.
    EXPECT_EQ(send(tool, wishes.data(), 25, 0), 25);
    std::string received;
    bool sentAll = false, graph = false, load = false;
    EXPECT_TRUE(TestUntil([&] {
        system->profiler->Update(system, 50);
        if (!sentAll) sentAll = send(tool, wishes.data() + 25, wishes.size() - 25, 0) > 0;
        char buffer[4096];
        const ssize_t got = recv(tool, buffer, sizeof(buffer), MSG_DONTWAIT);
        if (got > 0) received.append(buffer, static_cast<usize>(got));
        ProfileHeader header;
        while (received.size() >= sizeof(header)) {
            std::memcpy(&header, received.data(), sizeof(header));
            if (received.size() < header.bytes) break;
            load |= header.kind == PROFILE_CPU_LOAD && header.bytes == 24;
            graph |= header.kind == PROFILE_GRAPH && received.find("QMIX master group") != received.npos;
            received.erase(0, header.bytes);
        }
        return graph && load;
    }));
    close(tool);
    AudioSystemRelease(system);
}

FUZZ_TARGET(AudioProfileWishes) {
    std::vector<ProfileSubscription> wishes;
    const i32 consumed = ProfileReadSubscriptions(data, static_cast<u32>(bytes), &wishes);
    EXPECT_LE(consumed, static_cast<i32>(bytes));
    EXPECT_LE(wishes.size(), 32u);
}
