// The codes under which the inventory service stores an enumerated property. A table has one row
// for each enumerator, in their order; the enumerator after the last row is `Invalid`.
#pragma once

#include <QString>

#include <array>

template <typename Code>
struct CodedValue {
    Code code;
    const char* displayText; // source text in the translation context "ZTIFieldChoice"
};

template <typename Enum, typename Code, std::size_t size, typename Given>
Enum enumFromCode(const std::array<CodedValue<Code>, size>& table, const Given& given)
{
    std::size_t row = 0;
    while (row < size && table[row].code != given)
        ++row;
    return Enum(row);
}

// An empty code, 0 or a null text, for `Invalid`.
template <typename Enum, typename Code, std::size_t size>
Code codeFromEnum(const std::array<CodedValue<Code>, size>& table, Enum value)
{
    const auto row = std::size_t(value);
    return row < size ? table[row].code : Code();
}

template <typename Enum, typename Code, std::size_t size>
const char* displayTextOf(const std::array<CodedValue<Code>, size>& table, Enum value)
{
    const auto row = std::size_t(value);
    return row < size ? table[row].displayText : nullptr;
}
