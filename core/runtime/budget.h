// One limit for what many peers together can make the process hold: bytes, or places in a queue.
//
//     static Budget budget(512 << 20, 64 << 10);
//     const Budget::Share share = budget.take(announcedSize);
//     if (!share)
//         return refuse();
#pragma once

#include <QtGlobal>

#include <atomic>
#include <utility>

class Budget {
public:
    // Gives its amount back when it ends, which it must before the budget does.
    class Share {
    public:
        Share() = default;
        Share(Share&& other) noexcept { *this = std::move(other); }
        Share& operator=(Share&& other) noexcept
        {
            std::swap(m_budget, other.m_budget);
            std::swap(m_amount, other.m_amount);
            return *this;
        }
        ~Share()
        {
            if (m_budget)
                m_budget->m_taken -= m_amount;
        }

        explicit operator bool() const { return m_budget; }

    private:
        friend class Budget;
        Share(Budget* budget, qint64 amount) : m_budget(budget), m_amount(amount) {}

        Budget* m_budget = nullptr;
        qint64 m_amount = 0;
    };

    // Amounts up to `small` always pass and aren't counted: the greedy don't shut out the modest.
    constexpr explicit Budget(qint64 limit, qint64 small = 0) : m_limit(limit), m_small(small) {}

    // An empty share when there is no room. Any thread may call.
    [[nodiscard]] Share take(qint64 amount)
    {
        if (amount <= m_small)
            return {this, 0};
        for (qint64 taken = m_taken; amount <= m_limit - taken;) {
            if (m_taken.compare_exchange_weak(taken, taken + amount))
                return {this, amount};
        }
        return {};
    }

private:
    const qint64 m_limit;
    const qint64 m_small;
    std::atomic<qint64> m_taken{0};
};
