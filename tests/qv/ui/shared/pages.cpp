#include "qv/ui/shared/uiinterfacestate.h"
#include "testlib/test.h"

TEST(UiInterfaceState, BackReturnsToPreviousPage) {
    UiInterfaceState pages(5);
    EXPECT_VERIFY(pages.GetNext());
    pages.SetState(0);
    EXPECT_VERIFY(pages.Next());
    EXPECT_EQ(pages.Get(), 0u);
    pages.SetNext(1);
    pages.SetNextOf(1, 3);
    EXPECT_EQ(pages.Next(), 1u);
    EXPECT_FALSE(pages.Replace(1));
    EXPECT_TRUE(pages.Replace(2));
    EXPECT_EQ(pages.Back(), 0u);
    EXPECT_EQ(pages.GetNext(), 2u);
    EXPECT_VERIFY(pages.Back());
    EXPECT_VERIFY(pages.SetNext(0));
    EXPECT_VERIFY(pages.SetState(5));
    EXPECT_VERIFY(UiInterfaceState(5, 5));
}
