// trnwork.h - work that is spread over several frames. It is written as a coroutine, which pauses when the frame's
// budget is used up:
//
//     TrnWork BuildChunk() {
//         co_await TrnBudget{600};  // continues in the first frame that has 600 units left, and spends them
//         CreateMesh();
//         co_await CreateTextures();  // other work
//     }
//     TrnWork work = BuildChunk();
//     const bool isDone = work.Run(&budget);  // in each frame
//
// A unit is about a microsecond. Destroying the work cancels it.
#pragma once
#include "host/types.h"
#include <coroutine>
#include <memory>
#include <utility>

struct TrnBudget {
    i32 cost;
};

class TrnWork {
public:
    struct promise_type {
        i32 cost = 0;                        // of the next step
        std::unique_ptr<TrnWork> innerWork;  // comes before the next step

        TrnWork get_return_object() { return TrnWork(Coroutine::from_promise(*this)); }
        std::suspend_always initial_suspend() noexcept { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { throw; }
        std::suspend_always await_transform(TrnBudget budget) {
            cost = budget.cost;
            return {};
        }
        std::suspend_always await_transform(TrnWork && work) {
            innerWork = std::make_unique<TrnWork>(std::move(work));
            return {};
        }
    };

    TrnWork() = default;  // nothing to do
    TrnWork(TrnWork && other) : m_coroutine(std::exchange(other.m_coroutine, nullptr)) {}
    ~TrnWork() {
        if (m_coroutine) m_coroutine.destroy();
    }
    TrnWork & operator=(TrnWork && other) {
        std::swap(m_coroutine, other.m_coroutine);
        return *this;
    }

    // Returns true when all is done, false if the budget does not suffice for the next step.
    bool Run(i32 * budget) {
        while (m_coroutine && !m_coroutine.done()) {
            promise_type & state = m_coroutine.promise();
            if (state.innerWork && !state.innerWork->Run(budget)) return false;
            state.innerWork = nullptr;
            if (state.cost > *budget) return false;
            *budget -= std::exchange(state.cost, 0);
            m_coroutine.resume();
        }
        return true;
    }

private:
    using Coroutine = std::coroutine_handle<promise_type>;
    explicit TrnWork(Coroutine coroutine) : m_coroutine(coroutine) {}

    Coroutine m_coroutine;
};
