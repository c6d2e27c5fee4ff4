#pragma once

#include "base/containers/string_lists.h"
#include "base/names.h"
#include "kept.h"
#include "relay/packets/all.h"

namespace relay_server {

using namespace vorlix;

// What the relay network knows of a computer for good.
struct computer_t {
    uint32_t id = 0;
    blob_t fingerprint;
    string_t alias;       // whole: "office-pc@kl"; empty when it has none
    uint32_t address = 0; // IPv4, from which it came last
    array_t<mac_address_t> macs;
    array_t<uint32_t> wake_group;
    uint8_t wake_mode = 1;
    bool wake_flag = false;

    // Behind the same router, or in a network of the relay's own.
    bool is_near(const computer_t& other) const {
        constexpr uint32_t subnet = 0xFFFFFF00;
        return address == other.address ||
               (ipv4_t(address).is_private() && ((address ^ other.address) & subnet) == 0);
    }
    bool can_be_woken_by(const computer_t& other) const {
        return !macs.is_empty() &&
               ((wake_mode == 1 && is_near(other)) || (wake_mode == 2 && wake_group.contains(other.id)));
    }
    void fields(record_io_t& io) {
        io.u32(id).blob(fingerprint).string(alias).u32(address);
        io.list(macs, [&](mac_address_t& mac) { io.bytes(mac.bytes); });
        io.list(wake_group).u8(wake_mode).boolean(wake_flag);
    }
};

class computers_t {
public:
    explicit computers_t(const string_t& folder) : all_(folder + "/computers") {}

    // Null when there is none. They stay where they are until the next change.
    const computer_t* find(uint32_t id) const;
    const computer_t* find(char_view_t alias) const;

    // The ID that belongs to this certificate, from now on if it is new; 0 when that can't be written down.
    uint32_t log_in(const blob_t& fingerprint, ipv4_t address);

    // Gives the computer this alias, and returns it whole.
    result_t set_alias(uint32_t id, char_view_t wanted, string_t& alias);
    // The same with the first number behind it that makes it free. An alias that the computer has stays.
    result_t choose_alias(uint32_t id, char_view_t wanted, char_view_t name_space, string_t& alias);

    template <class Change>
    result_t change(uint32_t id, Change&& change) {
        return all_.change([&](table_t& table) {
            change(table.computers.at(id - first_id));
            return vorlix_success;
        });
    }

private:
    static constexpr uint32_t first_id = 100'000'001;
    struct table_t {
        array_t<computer_t> computers; // by their IDs, without a gap

        void fields(record_io_t& io) { io.list(computers); }
    };

    kept_t<table_t> all_;
};

} // namespace relay_server
