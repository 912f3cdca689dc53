// fakeddi.h - a device back end that records all commands of the renderer and checks them.
//
// The test fails on an unknown command, a wrong size, a draw outside a batch or in the wrong order, and when an object
// is freed that the back end does not hold. onCommand runs before each command is answered: there a test can call the
// renderer back as a real back end does.
#pragma once
#include "base/rtl/prop.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grqueue.h"
#include "testlib/grbatch.h"
#include <functional>
#include <map>
#include <set>

class FakeDdi {
public:
    using Record = std::vector<u8>;

    FakeDdi() : m_previous(s_current) {
        s_current = this;
        m_previousProc = DdiSetBackEnd([](u32 device, u32 bytes, const void * records) {
            return s_current->Execute(device, static_cast<const u8 *>(records), bytes);
        });
        PropContextSet(m_context);
    }
    ~FakeDdi() {
        s_current = m_previous;
        DdiSetBackEnd(m_previousProc);
        PropContextSet(nullptr);
        PropContextDestroy(m_context);
    }

    std::vector<Record> log;  // a batch is one record
    std::set<std::pair<DdiIdType, u32>> held;
    std::map<u32, DdiResult> results;  // by command type; DDI_OK for all others
    std::function<void(u32, const GrCommand *)> onCommand;
    const DdiCallbackTable * callbacks = nullptr;
    DdiCmdLight lights[GR_LIGHT_SLOTS] = {};

    std::vector<u32> Types() const {
        std::vector<u32> types;
        for (const Record & record : log) types.push_back(Command(record)->type);
        return types;
    }
    template <class T>
    std::vector<const T *> All() const {
        std::vector<const T *> found;
        for (const Record & record : log) {
            if (Command(record)->type == T::TYPE) found.push_back(reinterpret_cast<const T *>(record.data()));
        }
        return found;
    }
    template <class T>
    const T * Last() const {
        const auto found = All<T>();
        return found.empty() ? nullptr : found.back();
    }
    void Hold(u32 device, DdiIdType type, u32 id) {
        if (held.insert({type, id}).second) callbacks->idMarkResident(device, type, id);
    }

private:
    static const GrCommand * Command(const Record & record) {
        return reinterpret_cast<const GrCommand *>(record.data());
    }

    DdiResult Execute(u32 device, const u8 * records, u32 bytes) {
        DdiResult result = DDI_OK;
        for (u32 at = 0; at < bytes;) {
            const auto * command = reinterpret_cast<const GrCommand *>(records + at);
            u32 size = command->size;
            if (command->type == DDI_CMD_BATCH) size = static_cast<const DdiCmdBatch *>(command)->batchBytes;
            EXPECT_TRUE(size >= sizeof(GrCommand) && size % 8 == 0 && size <= bytes - at) << command->type;
            if (size < sizeof(GrCommand) || size > bytes - at) return DDI_UNKNOWN_COMMAND;
            log.emplace_back(records + at, records + at + size);
            result = Command(device, command);
            at += size;
        }
        return result;
    }

    DdiResult Command(u32 device, const GrCommand * command) {
        EXPECT_LT(command->type, u32{DDI_CMDS});
        EXPECT_FALSE(command->type > DDI_CMD_BATCH && command->type <= DDI_CMD_SHADER)
            << "a draw outside a batch";
        if (command->type == DDI_CMD_CREATE_DEVICE)
            callbacks = static_cast<const DdiCmdCreateDevice *>(command)->callbacks;
        if (command->type == DDI_CMD_LIGHT) {
            const auto * light = static_cast<const DdiCmdLight *>(command);
            EXPECT_LT(light->slot, GR_LIGHT_SLOTS);
            lights[light->slot % GR_LIGHT_SLOTS] = *light;
        }
        if (command->type == DDI_CMD_BATCH) GrBatchReader().Read(static_cast<const DdiCmdBatch *>(command));
        if (command->type == DDI_CMD_FREE) {
            const auto * free = static_cast<const DdiCmdFree *>(command);
            EXPECT_TRUE(held.erase({free->idType, free->id}))
                << "freed, but not held: " << free->idType << ' ' << free->id;
        }
        if (const auto call = onCommand) call(device, command);  // a copy: the call may replace it
        const auto result = results.find(command->type);
        return result == results.end() ? DDI_OK : result->second;
    }

    static inline FakeDdi * s_current = nullptr;
    FakeDdi * m_previous;
    DdiExecuteProc m_previousProc;
    PropContext * m_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
};
