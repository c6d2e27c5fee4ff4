#pragma once

#include "base/files/test_support.h"
#include "display/tile_coding.h"
#include "recordings/recorder.h"
#include "recordings/recording_records.h"
#include "security/rights.h"
#include "session/service/test_calls.h"

// For tests only.
namespace app {

struct two_services_t {
    two_services_t() {
        for (test_service_t* const service : {&alice, &bob})
            service->feature_makers.push_back(recorder);
    }
    const scratch_dir_t folder;
    test_service_t alice, bob;
};

// The test plays Alice's window, and the backend that she sees.
struct recorded_session_t : two_services_t, accepted_session_t {
    recorded_session_t() : accepted_session_t(alice, bob) {
        frontend->port().records().set<local::recording_state_t>();
        backend->port().records().set<local::recording_state_t>();
    }

    // The other end has it when that returns.
    static void pass(test_process_t& from, test_process_t& to, const peer::record_t& record) {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(record, writer);
        const std::string text(text_of(bytes.unread()));
        send_forward(from, text, record.channel());
        EXPECT_EQ(receive_forward(to), text);
    }
    void show(const peer::record_t& record) const { pass(*backend, *frontend, record); }
    void do_there(const peer::record_t& record) const { pass(*frontend, *backend, record); }

    void allow(bool on) const {
        peer::permission_t told;
        told.feature = right_of(permission_id_t::record_session).code;
        told.state.set_allowed(on);
        show(told);
    }
    void show_picture(uint8_t number, uint8_t batches = 1,
                      subsampling_t subsampling = subsampling_t::yuv420) const {
        peer::batch_t batch;
        batch.mode = pixel_mode_t(9, subsampling);
        batch.number = number;
        batch.count = batches;
        for (; batch.index < batches; ++batch.index)
            show(batch);
    }
    void show_control(uint8_t number, uint64_t flags, uint8_t stream = peer::stream_control_t::screen) const {
        peer::stream_control_t control;
        control.stream = stream;
        control.number = number;
        control.flags = flags;
        show(control);
    }
    void order(test_process_t& process, bool is_on, bool is_new_stream = false) const {
        local::recording_order_t order;
        order.is_on = is_on;
        order.is_new_stream = is_new_stream;
        order.folder = folder.path();
        process.send(order);
    }
    static int state(test_process_t& process) {
        const auto told = process.receive<local::recording_state_t>();
        return told ? told->state : -1;
    }
    static bool is_asked_for_reset(test_process_t& process) {
        return receive_forward(process) == std::string("\7\22\0\0\0\0", 6);
    }
};

} // namespace app
