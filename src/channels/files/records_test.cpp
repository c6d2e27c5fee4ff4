/*
 * Holds the file records to exact bytes, and sends them through a writer and a registry to see
 * what arrives. Further tests check that a transfer's direction turns round on the way, that a
 * huge count is refused, and how sizes and odd names are shown.
 */
#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "channels/files/file_texts.h"
#include "channels/files/records.h"
#include "protocol/registry.h"

namespace peer {

namespace {

template <class Record>
std::string bytes_of_record(const Record& record) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    prot_write_typed(record, writer);
    return blob_to_hex(blob_t(bytes.unread())).c_str();
}

template <class Record>
ref_ptr<Record> sent(const Record& record) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    prot_write_typed(record, writer);
    // Knows this one type only, so the packet has to be recognised by the type that was written.
    prot_registry_t registry;
    registry.add<Record>();
    byte_reader_be_t reader(bytes);
    return packet_cast<Record>(registry.read(reader));
}

TEST(file_records, are_what_other_programs_read) {
    using op_t = file_request_t::op_t;
    file_request_t list(op_t::listed, 300);
    list.sequence = 7;
    file_info_t& info = list.infos.emplace_back();
    info.path = "a\\b";
    info.present = file_info_t::has_size;
    info.size = 300;
    // By parts: 28 is type 40, 07 the sequence, 03 `listed`, ac02 the varint of 300 (44 + 2 *
    // 128), 00 the result and 01 the count. Then come `present`, `kind`, the path's length of 3
    // and "a/b", and the size, again ac02.
    EXPECT_EQ(bytes_of_record(list),
              "280703ac02000100000080000000000000000361"
              "2f62ac02");
    EXPECT_EQ(list.infos[0].path, "a\\b") << "the sender's own stays";
    EXPECT_EQ(sent(list)->infos[0].spare_d, 9);

    file_request_t read(op_t::read, 1);
    read.file = 2;
    read.length = 61439;
    read.flags = file_request_t::digest;
    // 61439 is ffdf03: 127 + 95 * 128 + 3 * 16384.
    EXPECT_EQ(bytes_of_record(read), "28000a0102ffdf0302");
    EXPECT_EQ(bytes_of_record(file_notice_t(file_notice_t::op_t::cancel, 5)), "29000500000005");
    EXPECT_EQ(bytes_of_record(file_notice_t(file_notice_t::op_t::changed)), "290004000000");
    // An unknown operation is written without its request number, 5, as nobody knows what should
    // follow.
    EXPECT_EQ(bytes_of_record(file_request_t(op_t{25}, 5)), "280019");
}

TEST(file_records, tell_what_a_transfer_means_for_the_other_computer) {
    file_notice_t notice(file_notice_t::op_t::transfer);
    notice.transfer.kind = transfer_t::kind_t::receive;
    notice.transfer.state = transfer_t::state_t::asking;
    notice.transfer.total_bytes = 100;
    notice.transfer.done_bytes = 25;
    notice.transfer.question.emplace().path = "one";
    const auto heard = sent(notice);
    ASSERT_TRUE(heard);
    EXPECT_EQ(heard->transfer.kind, transfer_t::kind_t::send);
    EXPECT_EQ(heard->transfer.question->path, "one");
    EXPECT_FALSE(heard->transfer.target);
    EXPECT_EQ(heard->transfer.progress(), 0.25);
}

TEST(file_records, cost_no_more_memory_than_they_bring) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    // The last four bytes are a varint of 28 set bits, 268,435,455 entries. At 12 bytes or more
    // each they would need over 3 GB, and none follows.
    for (const uint8_t byte : {40, 0, 3, 1, 0, 0xff, 0xff, 0xff, 0x7f}) // a quarter of a billion files
        writer.write_u8(byte);
    prot_registry_t registry;
    registry.add<file_request_t>();
    byte_reader_be_t reader(bytes);
    EXPECT_FALSE(registry.read(reader));
}

TEST(file_texts, show_sizes_and_names) {
    using app::format_file_size;
    EXPECT_EQ(format_file_size(1024), "1024 B");
    // The unit changes only above 1024 of the smaller one, so 1024 * 1024 bytes are still shown in
    // KiB.
    EXPECT_EQ(format_file_size(1025), "1.00 KiB");
    EXPECT_EQ(format_file_size(1048576), "1024.00 KiB");
    EXPECT_EQ(format_file_size(1536, true), "1.50 Kio");
    // Not UTF-8, a line break, and a character that means one.
    EXPECT_EQ(app::shown_file_name("b\xFC"
                                   "ch\n.\xE2\x80\xA8txt ä"),
              "b\xEF\xBF\xBD"
              "ch\xEF\xBF\xBD.\xEF\xBF\xBDtxt ä");
    // It would be read as "bill-exe.pdf".
    EXPECT_EQ(app::shown_file_name("bill-\xE2\x80\xAE"
                                   "fdp.exe"),
              "bill-\xEF\xBF\xBD"
              "fdp.exe");
    // Each of these alone would look like no name at all.
    for (const char* const unseen : {" ", "\u200b", "\u3164", "\u2800"})
        EXPECT_EQ(app::shown_file_name(unseen), "\ufffd");
}

} // namespace

} // namespace peer
