#include "net/services/netconfig.h"
#include "testlib/path.h"
#include "testlib/test.h"

TEST(NetConfig, ConfigFileOverridesBuiltInKeys) {
    TestFolder folder;
    const auto path = ToProgramPath(folder.File("Qv.ini"));
    RsaKey key;
    NetConfigSetPath(path.c_str());
    EXPECT_FALSE(NetConfigGetServerKey(&key));
    EXPECT_FALSE(NetConfigGetReleaseKey(&key));
    EXPECT_EQ(NetConfigGetClientPort(), 6112);

    const std::string modulus = "C" + std::string(510, '0') + "1";
    const std::string text =
        "[Auth]\nServerKey = " + modulus + "\n[File]\nReleaseKey = 12\nClientPort = 70000\n";
    TestWriteFile(folder.File("Qv.ini"), text.data(), text.size());
    EXPECT_FALSE(NetConfigGetServerKey(&key));  // the file is only read once
    NetConfigSetPath(path.c_str());
    EXPECT_TRUE(NetConfigGetServerKey(&key));
    EXPECT_EQ(key.modulus[0], 0xC0);
    EXPECT_FALSE(NetConfigGetReleaseKey(&key));
    EXPECT_EQ(NetConfigGetClientPort(), 6112);

    TestWriteFile(folder.File("Qv.ini"), "[File]\nClientPort = 7000\n", 25);
    EXPECT_TRUE(NetConfigGetServerKey(&key));
    NetConfigSetPath(path.c_str());
    EXPECT_FALSE(NetConfigGetServerKey(&key));
    EXPECT_EQ(NetConfigGetClientPort(), 7000);
    NetConfigSetPath(u"");
}
