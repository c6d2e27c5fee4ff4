#include <ctime>

#include "base/crypto/digest.h"
#include "relay_server/test_client.h"

namespace relay_server {
namespace {

TEST_F(trial_t, hands_out_files_texts_and_the_time) {
    relay_process_t relay(folder);
    test_client_t client(alice, relay.address());
    client.greet();
    std::string content(3'000'000, 'x');
    content += "end";
    write_file(folder + "/files/kelvane.deb", content);
    write_file(folder + "/texts/discovery.key", "secret\n");
    write_file(folder + "/version", "6.2.1 1234 kelvane.deb\n");

    peer_query_request_t newest;
    newest.platform = 2;
    const auto offer = client.ask<peer_query_response_t>(newest);
    EXPECT_EQ(offer->version, (program_version_t{6, 2, 1}));
    network_request_t request;
    request.name = offer->file;
    const auto info = client.ask<network_response_t>(request);
    ASSERT_EQ(info->result, vorlix_success);
    EXPECT_EQ(info->sha256, sha256_blob(bytes_of(content)));
    request.step = file_step_t::open;
    request.file = client.ask<network_response_t>(request)->file;
    request.step = file_step_t::block;
    std::string fetched;
    for (request.block = 0; request.block < info->blocks; ++request.block)
        fetched += text_of(client.ask<network_response_t>(request)->data);
    EXPECT_TRUE(fetched == content);
    EXPECT_EQ(client.ask<network_response_t>(request)->result, vorlix_end_of_stream);

    setting_request_t setting;
    setting.name = "discovery.key";
    EXPECT_EQ(client.ask<setting_response_t>(setting)->text, "secret");
    for (const char* name : {"", "..", "../identity", "nothing"}) {
        setting.name = request.name = name;
        request.step = file_step_t::info;
        EXPECT_EQ(client.ask<setting_response_t>(setting)->result, vorlix_not_found) << name;
        EXPECT_EQ(client.ask<network_response_t>(request)->result, vorlix_not_found) << name;
    }
    setting.tag = setting_request_t::tag_t::number;
    setting.number = 1;
    EXPECT_NEAR(
        static_cast<double>(client.ask<setting_response_t>(setting)->number) / 1000, std::time(nullptr), 60);
}

} // namespace
} // namespace relay_server
