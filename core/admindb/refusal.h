// Ends a console's request, in the data layer or, as ZT::RequestFailure, in a handler: the
// transaction is undone, and the console gets this code of `admin_result`.
#pragma once

#include <exception>

class Refusal : public std::exception {
public:
    explicit Refusal(int result) : m_result(result) {}

    int result() const { return m_result; }
    const char* what() const noexcept override { return "the request has failed"; }

private:
    int m_result;
};
