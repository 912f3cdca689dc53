#include "testlib/test.h"

TEST(Checks, AssertEndsStatementVerifyContinues) {
    bool reached = false;
    EXPECT_ASSERT((ASSERT(1 + 1 == 3), reached = true));
    EXPECT_FALSE(reached);
    EXPECT_VERIFY(reached = !VERIFY(1 + 1 == 3));
    EXPECT_TRUE(reached);
}
