// Gives arbitrary bytes to everything that reads datagrams, texts of the kernel and addresses of servers. The
// test tries random ones for a moment; for a real search, see cmake/layers.cmake.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "actor/test_run.h"
#include "base/bytes/allocation_hooks.h"
#include "net/dns_message.h"
#include "net/fragments.h"
#include "net/network_tables.h"
#include "net/relay_address.h"

namespace vorlix {
namespace {

using bytes_t = std::span<const uint8_t>;

// The answers to a question, with the input in the place of the records, and in the place of everything.
const char* try_name_server(bytes_t input) {
    static const blob_t question = dns_question("a.test", 0x1234);
    ipv4_t address;
    // First the input stands behind a genuine question, so that it gets as far as the records.
    // Then it is the whole datagram, which reaches them only if it repeats id and question.
    for (const bool is_answer : {true, false}) {
        std::vector<uint8_t> datagram(input.begin(), input.end());
        if (is_answer) {
            datagram.insert(datagram.begin(), question.data(), question.data() + question.size());
            // The top bit of the flags, in bytes 2 and 3, makes a response of the question.
            datagram[2] |= 0x80;
            // The low byte of the count in bytes 6 and 7. The input's first byte serves twice, as
            // this count and as the start of the first record.
            datagram[7] = input.empty() ? 0 : input[0]; // how many records
            if (!dns_is_answer(datagram, question))
                return "an answer isn't taken for one";
        }
        if (dns_is_answer(datagram, question) && dns_read_answer(datagram, question, address).is_success() &&
            address.is_zero())
            return "there is an answer without an address";
    }
    return nullptr;
}

const char* try_fragments(bytes_t input) {
    const endpoint_t sender(ipv4_t(10, 0, 0, 1));
    fragment_assembler_t assembler(16);
    // The mark is shared by the whole process, so without this the allocations of earlier readers
    // and inputs would count here.
    largest_allocation = 0;
    assembler.receive(input, sender);
    for (; input.size() >= 4; input = input.subspan(4)) { // and as what likely are parts of a message
        byte_fifo_t fifo;
        byte_writer_be_t writer(fifo);
        writer.write_u8('B');
        // Only 0 or 1, so that many parts carry the same number and can meet in the assembler. The
        // input 3, 0, 2, 25 gives number 1, then 0 and 2, and up to 5 bytes of content, as 25 % 20
        // is 5.
        writer.write_u64(input[0] % 2);
        writer.write_u16(input[1]);
        writer.write_u16(input[2]);
        writer.write_blob(input.first(std::min<size_t>(input.size(), input[3] % 20)));
        assembler.receive(fifo.unread(), sender);
    }
    // One fiber runs all rounds of the test, so what is left in its queue would otherwise go over
    // to the next input.
    fiber::calling_fiber().clear_queue();
    return largest_allocation > 65536 ? "fragments take more memory than they are worth" : nullptr;
}

const char* try_addresses(bytes_t input) {
    byte_reader_be_t reader(input);
    relay_address_list_t list;
    record_io_t(reader).record(list);
    // Most inputs aren't a record, and failing is a fine result for them. One that is must survive
    // being written; only readability is checked, not that both lists are equal.
    if (!reader.failed()) {
        byte_fifo_t fifo;
        byte_writer_be_t writer(fifo);
        record_write(writer, list);
        byte_reader_be_t again(fifo);
        record_io_t(again).record(list);
        if (again.failed())
            return "a record that was read can't be written and read again";
    }
    for (const bool strict : {true, false}) {
        // However loosely the text was read, what to_string() makes of it has to pass the strict
        // parser.
        if (relay_address_list_parse(text_of(input), list, strict) &&
            !relay_address_list_parse(string_t(list.to_string()), list, true))
            return "a text that was read can't be written and read again";
    }
    return nullptr;
}

const char* try_tables(bytes_t input) {
    mac_address_t hardware;
    // The result doesn't matter: a table of nonsense may have an entry or none, as long as reading
    // it ends well.
    arp_table_find(text_of(input), {10, 0, 0, 1}, hardware);
    for (const ipv4_t gateway : route_table_gateways(text_of(input))) {
        if (gateway.is_zero())
            return "there is a gateway without an address";
    }
    return nullptr;
}

const char* try_input(bytes_t input) { // in a fiber
    // The first fault ends the search, and its text goes up to the caller; null means that no
    // reader had one.
    for (const auto& reader : {try_name_server, try_fragments, try_addresses, try_tables}) {
        if (const char* fault = reader(input))
            return fault;
    }
    return nullptr;
}

void prepare() {
    watch_allocations();
    log_set_threshold(3); // every wrong datagram is a record
}

TEST(datagrams, may_hold_arbitrary_bytes) {
    prepare();
    // The fixed seed gives the same inputs in each run, so the number of a failed round is enough
    // to find its input again.
    std::mt19937 random(1);
    const std::string texts = "0123456789aAfF.:;,#$n \t\n";
    fiber::run_in_fiber([&] {
        for (int round = 0; round < 1000; ++round) {
            std::vector<uint8_t> input(random() % 100);
            for (uint8_t& byte : input) {
                const auto small = static_cast<uint8_t>(random() % 5), any = static_cast<uint8_t>(random());
                const auto letter = static_cast<uint8_t>(texts[random() % texts.size()]);
                // Odd rounds make texts for the parsers of tables and addresses. Even ones make
                // bytes, three quarters of them below 5, as small counts and lengths lead deeper
                // into a reader than large ones, which soon run past the end.
                byte = round % 2 ? letter : random() % 4 ? small : any;
            }
            // Within the lambda a failure returns from it, and so ends the remaining rounds, too.
            ASSERT_STREQ(try_input(input), nullptr) << "round " << round;
        }
    });
}

} // namespace

// Weak, as the program with all tests has several.
extern "C" __attribute__((weak)) int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    prepare();
    fiber::run_in_fiber([&] {
        // The fuzzer learns of a fault only by a crash, and then keeps the input that led to it.
        if (try_input({data, size}))
            std::abort();
    });
    return 0;
}

} // namespace vorlix
