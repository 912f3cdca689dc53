#include "engine/gr/core/grobject.h"
#include "engine/gr/core/grdevint.h"
#include "testlib/fakeddi.h"
#include <thread>

struct TestObject : GrIdObject {
    static constexpr DdiIdType ID_TYPE = DDI_ID_GEOSET;
    static constexpr u32 ACCESS_KEY = HandleKey("grgm");
    TestObject() : GrIdObject(ID_TYPE) {}
};

// Ids of live objects are unique and never 0. The latest freed id is reused first.
TEST(GrIdObjects, FreedIdsAreReusedLatestFirst) {
    TestRandom random;
    std::vector<u32> freedIds;  // free ids, the latest last
    std::map<u32, std::unique_ptr<TestObject>> liveObjects;
    u32 highest = 0;
    for (u32 i = 0; i < 20000; ++i) {
        if (random.Below(100) < 52) {
            auto object = std::make_unique<TestObject>();
            const u32 expected = freedIds.empty() ? ++highest : freedIds.back();
            if (!freedIds.empty()) freedIds.pop_back();
            ASSERT_EQ(object->Id(), expected);
            ASSERT_EQ(IdMgrGet(DDI_ID_GEOSET, expected), object.get());
            liveObjects[expected] = std::move(object);
        } else if (!liveObjects.empty()) {
            const auto it =
                std::next(liveObjects.begin(), random.Below(static_cast<u32>(liveObjects.size())));
            const u32 id = it->first;
            liveObjects.erase(it);
            freedIds.push_back(id);
            ASSERT_EQ(IdMgrGet(DDI_ID_GEOSET, id), nullptr);
        }
        ASSERT_EQ(IdMgrCountLive(DDI_ID_GEOSET), liveObjects.size());
    }
    EXPECT_EQ(IdMgrGet(DDI_ID_GEOSET, 0), nullptr);
    EXPECT_EQ(IdMgrGet(DDI_ID_GEOSET, 0x80000000), nullptr);
}

TEST(GrIdObjects, LookupIsSafeDuringGrowth) {
    TestObject first;
    std::atomic<bool> stop = false;
    std::thread reader([&] {
        while (!stop) EXPECT_EQ(IdMgrGet(DDI_ID_GEOSET, first.Id()), &first);
    });
    std::vector<std::unique_ptr<TestObject>> objects;
    for (u32 i = 0; i < 5000; ++i) objects.push_back(std::make_unique<TestObject>());
    stop = true;
    reader.join();
}

TEST(GrIdObjects, InvalidCallsAreReportedAndIgnored) {
    TestObject object;
    const u32 id = object.Id();
    EXPECT_VERIFY(EXPECT_EQ(GrIdDerefId<TestObject>(id + 1), nullptr));
    object.ReleaseId();
    EXPECT_VERIFY(IdMgrRemove(DDI_ID_GEOSET, id));  // freed twice, it would be assigned to two objects
    TestObject a, b;
    EXPECT_NE(a.Id(), b.Id());
}

// Two devices have a copy of an object. When it is destroyed, both free it before the id is reused.
TEST(GrIdObjects, ReleaseReachesAllDevicesWithCopies) {
    FakeDdi ddi;
    HGrDevice devices[] = {GrDeviceCreate(GR_INTERFACE_DX9), GrDeviceCreate(GR_INTERFACE_DX9)};
    auto object = std::make_unique<TestObject>();
    const u32 id = object->Id();
    for (HGrDevice device : devices)
        ddi.callbacks->idMarkResident(GrIdDeref<GrDevice>(device)->Id(), TestObject::ID_TYPE, id);
    object.reset();
    ddi.log.clear();
    for (HGrDevice device : devices) {
        ddi.held.insert({TestObject::ID_TYPE, id});
        GrDeviceEndFrame(device);
        EXPECT_EQ(ddi.All<DdiCmdFree>().size(), 1u);
        EXPECT_EQ(ddi.Types().front(), u32{DDI_CMD_FREE});
        ddi.log.clear();
        GrDeviceEndFrame(device);
        EXPECT_EQ(ddi.All<DdiCmdFree>().size(), 0u);
        ddi.log.clear();
    }
    for (HGrDevice device : devices) HandleClose(device);
}

TEST(GrIdObjects, UsedTexturesAreSentWithEveryFlush) {
    FakeDdi ddi;
    HGrDevice handle = GrDeviceCreate(GR_INTERFACE_DX9);
    GrDevice * device = GrIdDeref<GrDevice>(handle);
    const u32 textures[] = {3, 70, DDI_INVALID_ID, 5};
    DdiTextureMarkUsed(device, 3, textures, 0b101);
    DdiTextureMarkUsed(device, 1, textures + 3, 1);
    GrDeviceFlush(device);
    EXPECT_EQ(ddi.Last<DdiCmdTexturesUsed>()->wordCount, 1u);
    EXPECT_EQ(ddi.Last<DdiCmdTexturesUsed>()->Words()[0], 1u << 3 | 1u << 5);
    GrDeviceFlush(device);
    EXPECT_EQ(ddi.All<DdiCmdTexturesUsed>().size(), 2u);
    EXPECT_EQ(ddi.Last<DdiCmdTexturesUsed>()->Words()[0], 0u);

    u32 many[40];
    for (u32 i = 0; i < 40; ++i) many[i] = i + 1;
    DdiTextureMarkUsed(device, 40, many, 0);  // more textures than mask bits: all are marked
    GrDeviceFlush(device);
    EXPECT_EQ(ddi.Last<DdiCmdTexturesUsed>()->Words()[1], 0x1FFu);
    HandleClose(handle);
}
