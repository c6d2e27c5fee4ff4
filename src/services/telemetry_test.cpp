#include "services/telemetry.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(telemetry_payload, reads_and_writes_its_texts) {
    const struct {
        const char *pairs, *text;
    } cases[] = {
        {"", "{}"},
        {" k = v ", "{\n\"k\":\"v\"\n}"},
        {"b=2;a=x\ty", "{\n\"a\":\"x\\ty\",\n\"b\":\"2\"\n}"},
        {" a = 1 ; ; b ", "{\n\"a\":\"1\",\n\"b\":\"ud\"\n}"},
        {"a=1;a=2;c=b=d;=x;e=\"", "{\n\"\":\"x\",\n\"a\":\"1\",\n\"c\":\"b=d\",\n\"e\":\"\"\"\n}"},
    };
    for (const auto& [pairs, text] : cases)
        EXPECT_EQ(telemetry_payload_t(pairs).to_text(), text);
    telemetry_payload_t twice;
    twice.set("featflag", "3");
    twice.set("featflag", "5");
    EXPECT_EQ(twice.get("featflag"), "3,5");

    const struct {
        const char* braced;
        bool is_whole;
        const char *a, *b;
    } braced[] = {
        {"xy{'a':'1';\n'b':'2'}", true, "1", "2"},
        {"{}", true, "", ""},
        {"'a':'1'", false, "", ""},
        {"}{", false, "", ""},
        {"{'a'}", false, "", ""},
        {"{'a':1}", false, "", ""},
        {"{'a':'1';'a':'2'}", true, "2", ""},
        {"{'b':'x:y'}", true, "", ""},
    };
    for (const auto& [text, is_whole, a, b] : braced) {
        telemetry_payload_t payload;
        EXPECT_EQ(payload.add_braced(text), is_whole) << text;
        EXPECT_EQ(payload.get("a"), a) << text;
        EXPECT_EQ(payload.get("b"), b) << text;
    }
}

class test_sender_t final : public packet_sender_t {
public:
    void send(const packet_t& record) override {
        const auto& event = static_cast<const ipc::telemetry_event_t&>(record);
        sent += string_format("%u%S%S ", event.sequence, event.name, event.payload);
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t /*handler*/) override {}
    void remove_handler(uint8_t /*type*/) override {}
    string_t sent;
};

TEST(telemetry_events, leave_only_once_somebody_has_switched_them_on) {
    constexpr telemetry_event_kind_t kind{3, 1};
    test_sender_t sender;
    telemetry_event_queue_t events;
    events.sender = &sender;
    events.post(kind, "audio");
    events.post_once(kind, "audio");
    EXPECT_EQ(sender.sent, "");
    events.is_enabled = true;
    events.post_once(kind, "audio", telemetry_payload_t("enabled=1"));
    events.post_once(kind, "audio", telemetry_payload_t("enabled=0"));
    events.post_once({3, 2}, "audio");
    events.post(kind, "audio");
    EXPECT_EQ(sender.sent, "1audio{\n\"enabled\":\"1\"\n} 2audio{} 3audio{} ");
}

TEST(telemetry_rules, allow_what_somebody_has_agreed_to) {
    using enum vorlix::telemetry_rule_t::kind_t;
    const telemetry_rules_t rules({{for_category, 3, 0, 1, 2},
                                   {for_subcategory, 3, 1, 0, 0},
                                   {for_subcategory, 3, 1, 2, 0},
                                   {for_subcategory, 4, 4, 1, 1},
                                   {for_subcategory, 5, 1, 255, 0}});
    const struct {
        telemetry_event_kind_t kind;
        uint32_t consents;
        bool is_allowed;
    } cases[] = {{{3, 2}, 2, true},
                 {{3, 2}, 1, false},
                 {{3, 1}, 2, false},
                 {{4, 4}, 1, true},
                 {{4, 3}, 1, false},
                 {{5, 1}, 1, false},
                 {{telemetry_control, 2}, 0, true}};
    for (const auto& [kind, consents, is_allowed] : cases)
        EXPECT_EQ(rules.allow(kind, consents), is_allowed)
            << int{kind.category} << " " << int{kind.subcategory};
    EXPECT_FALSE(telemetry_rules_t().allow({3, 1}, UINT32_MAX));
}

TEST(telemetry_events, wait_in_a_short_list) {
    pending_events_t pending;
    for (uint32_t i = 0; i < 251; ++i)
        pending.add(make_telemetry_event(telemetry_feature, string_format("%u", i)));
    EXPECT_EQ(pending.events().size(), 250u);
    EXPECT_EQ(pending.events().front()->name, "1");
    pending.discard();
    EXPECT_TRUE(pending.events().empty());
}

TEST(telemetry_consents, end_with_the_relays_note) {
    const char stored[] = "7,2,99,1;7,2,98,1;7,3,99,0;";
    EXPECT_EQ(telemetry_consents_without({7, 2, 99, 0}, stored), "7,2,98,1;7,3,99,0;");
    EXPECT_EQ(telemetry_consents_without({7, 2, 9, 1}, stored), stored);
    EXPECT_EQ(telemetry_consents_without({7, 2, 99, 1}, ""), "");
}

} // namespace
} // namespace app
