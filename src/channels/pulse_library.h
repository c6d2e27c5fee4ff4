#pragma once

#include <pulse/pulseaudio.h>

namespace app {

// The client library of PulseAudio, which PipeWire serves, too. The program runs without it, and then has no
// sound. Its functions have their own names, but for the "pa_".
struct pulse_library_t {
#define KELVANE_PULSE_FUNCTIONS(each)                                                                        \
    each(context_connect) each(context_disconnect) each(context_get_server_info)                             \
        each(context_get_sink_info_list) each(context_get_sink_input_info_list)                              \
            each(context_get_source_info_list) each(context_get_state) each(context_new) each(               \
                context_set_state_callback) each(context_set_subscribe_callback) each(context_subscribe)     \
                each(context_unref) each(mainloop_dispatch) each(mainloop_free) each(mainloop_get_api)       \
                    each(mainloop_new) each(mainloop_poll) each(mainloop_prepare) each(mainloop_wakeup)      \
                        each(operation_unref) each(proplist_free) each(proplist_gets) each(proplist_new)     \
                            each(proplist_sets) each(stream_connect_playback) each(stream_connect_record)    \
                                each(stream_disconnect) each(stream_drop) each(stream_get_device_name)       \
                                    each(stream_get_state) each(stream_new_with_proplist) each(stream_peek)  \
                                        each(stream_readable_size) each(stream_set_moved_callback)           \
                                            each(stream_set_read_callback) each(stream_set_state_callback)   \
                                                each(stream_set_write_callback) each(stream_unref)           \
                                                    each(stream_write)
#define KELVANE_PULSE_MEMBER(name) decltype(&::pa_##name) name = nullptr;
    KELVANE_PULSE_FUNCTIONS(KELVANE_PULSE_MEMBER)
#undef KELVANE_PULSE_MEMBER
};

const pulse_library_t* pulse_library(); // null where it isn't installed; on any thread

} // namespace app
