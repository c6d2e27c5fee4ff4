#include "channels/pulse.h"

#include <algorithm>

#include "base/system/clocks.h"
#include "channels/pulse_stream.h"

namespace app {

namespace {

constexpr uint64_t retry_ms = 700; // while there is no server
// One change makes the server tell of several, and move streams. What comes of it counts, not each step.
constexpr uint64_t settling_ms = 100;
// On a busy computer, the moves come that much later than what has caused them.
constexpr uint64_t settled_ms = 2000;

string_t text(const char* value) {
    return value ? string_t(value) : string_t();
}

} // namespace

const sound_device_t* sound_devices_t::list_t::find(const string_t& name) const {
    const auto found = std::ranges::find(all, name, &sound_device_t::name);
    return found == all.end() ? nullptr : &*found;
}

bool sound_devices_t::list_t::has_same(const list_t& other) const {
    return standard == other.standard &&
           std::ranges::equal(all, other.all, {}, &sound_device_t::name, &sound_device_t::name);
}

pulse_t::pulse_t() : library_(pulse_library()), loop_(library_ ? library_->mainloop_new() : nullptr) {
    if (!loop_)
        return;
    open();
    thread_.start("sound");
}

pulse_t::~pulse_t() {
    if (loop_) {
        post([this] { is_ending_ = true; });
        thread_.join();
    }
    clear();
    if (loop_)
        library_->mainloop_free(loop_);
}

void pulse_t::wake(bool was_empty) {
    if (was_empty && loop_)
        library_->mainloop_wakeup(loop_);
}

void pulse_t::run() {
    while (!is_ending_) {
        run_queued();
        const uint64_t now = monotonic_ms();
        if (look_at_ms_ && now >= look_at_ms_)
            look();
        const int wait_us = look_at_ms_ ? static_cast<int>(std::max(look_at_ms_, now + 1) - now) * 1000 : -1;
        bool is_sound = library_->mainloop_prepare(loop_, is_ending_ ? 0 : wait_us) >= 0;
        if (has_queued()) // since run_queued(): the preparation forgets that it was woken
            library_->mainloop_wakeup(loop_);
        is_sound = is_sound && library_->mainloop_poll(loop_) >= 0 && library_->mainloop_dispatch(loop_) >= 0;
        if (!is_sound)
            log_write_l4(log_, "the library's loop has failed");
    }
    close();
    disconnect();
}

void pulse_t::add(user_t& user) {
    if (!loop_)
        return;
    const auto begin = [this, &user] {
        users_.push_back(&user);
        if (context_)
            user.on_devices();
        else
            look_within(0);
    };
    post(begin, &user);
}

void pulse_t::remove(user_t& user) {
    send([this, &user] {
        cancel(&user); // it may go before this thread has got to it
        std::erase(users_, &user);
        if (users_.empty())
            look_within(0);
    });
}

bool pulse_t::is_settled() const {
    return monotonic_ms() - changed_ms_ >= settled_ms;
}

void pulse_t::look_within(uint64_t ms) {
    const uint64_t then = monotonic_ms() + ms;
    look_at_ms_ = look_at_ms_ ? std::min(look_at_ms_, then) : then;
}

void pulse_t::look() {
    look_at_ms_ = 0;
    if (users_.empty())
        return disconnect();
    const pa_context_state_t state = context_ ? library_->context_get_state(context_) : PA_CONTEXT_FAILED;
    if (state == PA_CONTEXT_READY)
        ask();
    else if (!PA_CONTEXT_IS_GOOD(state))
        connect();
}

void pulse_t::connect() {
    if (context_) {
        disconnect();
        tell({});
    }
    context_ = library_->context_new(library_->mainloop_get_api(loop_), "Kelvane");
    if (!context_) // as in the copy of a process that had one
        return look_within(retry_ms);
    const auto on_state = [](pa_context* context, void* self) {
        auto& pulse = *static_cast<pulse_t*>(self);
        const pa_context_state_t state = pulse.library_->context_get_state(context);
        if (state == PA_CONTEXT_READY) {
            constexpr int events = PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_SINK |
                                   PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SINK_INPUT;
            pulse.done(pulse.library_->context_subscribe(
                context, static_cast<pa_subscription_mask_t>(events), nullptr, nullptr));
            pulse.look_within(0);
        } else if (!PA_CONTEXT_IS_GOOD(state)) {
            pulse.look_within(retry_ms);
        }
    };
    const auto on_event = [](pa_context*, pa_subscription_event_type_t event, uint32_t, void* self) {
        // A sound that comes from another computer mustn't go back there, not even its beginning.
        const bool is_new_sound = event == (PA_SUBSCRIPTION_EVENT_SINK_INPUT | PA_SUBSCRIPTION_EVENT_NEW);
        static_cast<pulse_t*>(self)->look_within(is_new_sound ? 0 : settling_ms);
    };
    library_->context_set_state_callback(context_, on_state, this);
    library_->context_set_subscribe_callback(context_, on_event, this);
    if (library_->context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        look_within(retry_ms);
}

void pulse_t::disconnect() {
    if (!context_)
        return;
    library_->context_set_state_callback(context_, nullptr, nullptr);
    library_->context_disconnect(context_); // its questions remain unanswered
    library_->context_unref(context_);
    context_ = nullptr;
    is_asking_ = false;
}

void pulse_t::done(pa_operation* question) const { // the answer comes all the same
    if (question)
        library_->operation_unref(question);
}

// The answers come in this order.
void pulse_t::ask() {
    if (std::exchange(is_asking_, true))
        return look_within(settling_ms);
    answers_ = {};
    done(library_->context_get_server_info(
        context_,
        [](pa_context*, const pa_server_info* server, void* self) {
            if (!server)
                return;
            sound_devices_t& answers = static_cast<pulse_t*>(self)->answers_;
            answers.outputs.standard = text(server->default_sink_name);
            answers.sources.standard = text(server->default_source_name);
        },
        this));
    done(library_->context_get_sink_info_list(
        context_,
        [](pa_context*, const pa_sink_info* output, int, void* self) {
            if (output)
                static_cast<pulse_t*>(self)->answers_.outputs.all.push_back(
                    {text(output->name),
                     text(output->description),
                     output->index,
                     text(output->monitor_source_name)});
        },
        this));
    done(library_->context_get_source_info_list(
        context_,
        [](pa_context*, const pa_source_info* source, int, void* self) {
            if (source)
                static_cast<pulse_t*>(self)->answers_.sources.all.push_back(
                    {text(source->name), text(source->description), source->index, {}});
        },
        this));
    done(library_->context_get_sink_input_info_list(
        context_,
        [](pa_context*, const pa_sink_input_info* sound, int end, void* self) {
            auto& pulse = *static_cast<pulse_t*>(self);
            if (end) {
                pulse.is_asking_ = false;
                return pulse.tell(std::move(pulse.answers_));
            }
            const string_t computer = text(pulse.library_->proplist_gets(sound->proplist, computer_property));
            if (!computer.is_empty())
                pulse.answers_.visitors.push_back({sound->sink, computer});
        },
        this));
}

void pulse_t::tell(sound_devices_t devices) {
    // PipeWire gives no real name while its session manager has still to choose. Any output will do until
    // then, but not any microphone.
    auto& [outputs, sources, visitors] = devices;
    if (!outputs.find(outputs.standard))
        outputs.standard = outputs.all.empty() ? string_t() : outputs.all.front().name;
    if (!sources.find(sources.standard))
        sources.standard = {};
    if (!outputs.has_same(devices_.outputs) || !sources.has_same(devices_.sources))
        changed_ms_ = monotonic_ms();
    devices_ = std::move(devices);
    for (user_t* const user : std::vector(users_)) {
        if (std::ranges::find(users_, user) != users_.end()) // an earlier one may have removed it
            user->on_devices();
    }
}

} // namespace app
