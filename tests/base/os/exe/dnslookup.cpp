/*
 * Tests how addresses are read from text, printed and compared, and how host names are looked up.
 * Reading is checked with fixed cases and, for random input, against the C library. Lookups answer
 * through a callback, possibly on another thread, so the tests pass a record to it and wait until
 * its counter changes before they read the rest.
 */
#include "base/os/exe/dnslookup.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "testlib/fuzz.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cstdio>
#include <string>

// Widens each byte separately, which is correct for ASCII only. The fuzz test compares results
// just for such texts.
static std::u16string Wide(const std::string & text) { return {text.begin(), text.end()}; }

// Leading white space is skipped and reading stops at white space after the address. Missing parts
// count as 0, and numbers may be octal or hexadecimal: 010 is 8 and 0x1F is 31. Without a port,
// the default of 80 applies.
TEST(NetAddr, ParsesPlayerInput) {
    struct {
        const char16_t * text;
        const char16_t * expected;  // null: refused
    } const cases[] = {
        {u"10.1.2.3:6112", u"10.1.2.3:6112"},
        {u" \t10.1.2.3", u"10.1.2.3:80"},
        {u"10.1.2.3 and more", u"10.1.2.3:80"},
        {u"10.1", u"10.1.0.0:80"},
        {u"010.0x1F.2.3:0x10", u"8.31.2.3:16"},
        {u"0.0.0.0", nullptr},
        {u"10.1.2.3:0", nullptr},
        {u"10.1.2.3:70000", nullptr},
        {u"10.1.2.3.4", nullptr},
        {u"10.1.2.", nullptr},
        {u"10.256.2.3", nullptr},
        {u"host", nullptr},
        {u"", nullptr},
    };
    for (const auto & test : cases) {
        NetAddr addr;
        char16_t text[64] = u"";
        EXPECT_EQ(AddrFromString(&addr, test.text, 80), test.expected != nullptr);
        if (!test.expected) continue;
        EXPECT_EQ(AddrToString(addr, text, 64, ADDR_FORMAT_PORT), std::u16string(test.expected).size());
        EXPECT_EQ(std::u16string(text), test.expected);
    }
}

TEST(NetAddr, EqualityIgnoresPort) {
    NetAddr low, lowOtherPort, high;
    AddrFromString(&low, u"10.0.0.1", 1);
    AddrFromString(&lowOtherPort, u"10.0.0.1", 2);
    AddrFromString(&high, u"10.0.0.200", 1);
    EXPECT_TRUE(AddrEqual(low, lowOtherPort));
    EXPECT_FALSE(AddrEqual(low, high));
    EXPECT_EQ(AddrCompare(low, low), 0);
    // The order does take the port into account, but only if the addresses are equal, as the next
    // line shows.
    EXPECT_LT(AddrCompare(low, lowOtherPort), 0);
    EXPECT_EQ(AddrCompare(high, lowOtherPort), 1);
}

// For addresses with four parts, the C library has the same rules.
FUZZ_TARGET(AddrFromString) {
    std::string text(reinterpret_cast<const char *>(data), std::min<usize>(bytes, 100));
    // Cuts the text at the first null character, where c_str() would end for both parsers. If
    // there is none, find returns the largest value and the size stays.
    text.resize(std::min(text.size(), text.find('\0')));
    NetAddr addr;
    const bool isRead = AddrFromString(&addr, Wide(text).c_str(), 80);
    in_addr expected;
    if (std::count(text.begin(), text.end(), '.') != 3 ||
        text.find_first_not_of("0123456789abcdefxABCDEFX.") != text.npos)
        return;
    const bool isExpected = inet_aton(text.c_str(), &expected) && expected.s_addr;
    ASSERT_EQ(isRead, isExpected) << text;
    if (isRead) ASSERT_EQ(addr.address, expected.s_addr) << text;
}

struct Answer {
    std::atomic<u32> calls{0};
    u32 count = 0;
    NetAddr first = {};

    static void Take(void * user, const char16_t *, u32 count, const NetAddr * addrs) {
        Answer * const answer = static_cast<Answer *>(user);
        answer->count = count;
        if (count) answer->first = addrs[0];
        // Must come last: the waiting thread reads the other fields as soon as the counter is no
        // longer 0.
        ++answer->calls;
    }
    void Await() const {
        while (!calls) HostSleep(1);
    }
};

TEST(ExeLookup, MatchesGetent) {
    char expected[64] = "";
    FILE * tool = popen("getent ahostsv4 localhost", "r");
    // The first word of the output is the address. If there is none, the cases below expect no
    // lookup to succeed.
    const bool isKnown = fscanf(tool, "%63s", expected) == 1;  // a minimal system cannot resolve any names
    pclose(tool);
    struct {
        std::u16string name;
        u32 port;  // 0: no answer
    } const cases[] = {
        {u"localhost", 80},
        {u"localhost:7000", 7000},
        {u"localhost:70000", 0},
        {std::u16string(300, u'a') + u".invalid", 0},
        {u"", 0},
        {u":80", 0},
    };
    for (const auto & test : cases) {
        Answer answer;
        u32 id;
        ExeLookupStart(&id, Answer::Take, test.name.c_str(), 80, &answer);
        // A failed lookup calls back as well, with a count of 0. The record is on the stack and
        // must not go out of scope before that.
        answer.Await();
        EXPECT_EQ(answer.count != 0, isKnown && test.port != 0);
        if (!answer.count) continue;
        EXPECT_EQ(answer.first.address, inet_addr(expected));
        EXPECT_EQ(AddrGetPort(answer.first), test.port);
    }
}

TEST(ExeLookup, CancelledLookupAnswersOnce) {
    TestRandom random;
    Answer answers[100];
    u32 ids[100];
    for (u32 i = 0; i < 100; ++i) {
        ExeLookupStart(&ids[i], Answer::Take, random.OneIn(2) ? u"localhost" : u"no.such.host.invalid", 80,
                       &answers[i]);
        // Chooses among the lookups started so far, so it may hit one that has already finished or
        // been cancelled.
        if (random.OneIn(3)) ExeLookupCancel(Answer::Take, ids[random.Below(i + 1)]);
    }
    ExeLookupCancel(Answer::Take, 0);  // does not wait for a name server
    for (const Answer & answer : answers) answer.Await();
    while (ExeIoPerfGet(IOPERF_LOOKUPS)) HostSleep(1);
    // Checked only after no lookup is running any more, so that a second answer that comes late is
    // noticed, too.
    for (const Answer & answer : answers) EXPECT_EQ(answer.calls, 1u);
}
