#pragma once

#include <cstdint>
#include <exception>

#include "base/text/string.h"

namespace base {

class log_source_t;

// The root of the family: misuse of an object, text that doesn't convert, a system call that failed. What the
// network, a file or a peer does is an outcome and travels as a result value instead.
class exception_t : public std::exception {
public:
    exception_t(string_t message = "An unknown error occurred.") : message_(std::move(message)) {}
    exception_t(const log_source_t& source, const string_t& text); // "name: text"

    const string_t& message() const { return message_; }
    const char* what() const noexcept override { return message_.c_str(); }

private:
    string_t message_;
};

class invalid_argument_exception_t : public exception_t {
public:
    explicit invalid_argument_exception_t(const string_t& parameter = {});
};

class invalid_state_exception_t : public exception_t {
public:
    invalid_state_exception_t(
        string_t text = "The object state is invalid or doesn't permit the requested operation.")
        : exception_t(std::move(text)) {}
};

class construct_exception_t : public exception_t {
public:
    explicit construct_exception_t(string_t text) : exception_t(std::move(text)) {}
    construct_exception_t(const log_source_t& source, const string_t& text) : exception_t(source, text) {}
};

class null_pointer_exception_t : public exception_t {
public:
    null_pointer_exception_t() : exception_t("Null pointer exception") {}
};

class out_of_memory_exception_t : public exception_t {
public:
    out_of_memory_exception_t() : exception_t("The program ran out of memory.") {}
};

class x11_exception_t : public exception_t {
public:
    explicit x11_exception_t(string_t text) : exception_t(std::move(text)) {}
};

class gdk_exception_t : public exception_t {
public:
    gdk_exception_t(const log_source_t& source, const string_t& text) : exception_t(source, text) {}
};

class unix_exception_t : public exception_t {
public:
    explicit unix_exception_t(int error, const string_t& context = {});
};

class file_not_found_exception_t : public exception_t {
public:
    explicit file_not_found_exception_t(const string_t& path) : exception_t("File not found: " + path) {}
};

class strconv_exception_t : public exception_t {
public:
    strconv_exception_t(const string_t& text, const char* type);
};

class http_parse_exception_t : public exception_t {
public:
    explicit http_parse_exception_t(string_t text) : exception_t(std::move(text)) {}
};

// Raised by the small text parsers of the user interface with a fixed text. It stands outside the family.
class parse_exception_t : public std::exception {
public:
    explicit parse_exception_t(const char* text) : text_(text) {}
    const char* text() const { return text_; }
    const char* what() const noexcept override { return text_; }

private:
    const char* text_;
};

namespace prot {

class invalid_revision_t : public exception_t {
public:
    invalid_revision_t(uint8_t expected, uint8_t received)
        : exception_t("Invalid packet revision"), expected_revision_(expected), received_revision_(received) {
    }
    uint8_t expected_revision() const { return expected_revision_; }
    uint8_t received_revision() const { return received_revision_; }

private:
    uint8_t expected_revision_;
    uint8_t received_revision_;
};

} // namespace prot
} // namespace base
