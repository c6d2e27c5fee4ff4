/*
 * Turns one viewer's keyboard and pointer records into calls of the shared injector. The handlers
 * only wrap a record in a closure and push() it from the thread they run on. The port carries it
 * to "x11", where run() plays the queue from the front and stays on an entry until its step is
 * done. Keys, virtual keys and text end in press_key() and release_key(), while pointer records
 * are offered to the guests first. Whether the viewer may press is asked when an entry is played,
 * not when it arrives.
 */
#include "input/input_receiver.h"

#include <algorithm>
#include <memory>

#include "base/system/clocks.h"
#include "base/text/utf8.h"
#include "input/key_codes.h"

namespace app {

using peer::input_trouble_t;
using op_t = peer::key_t::op_t;
using outcome_t = input_injector_t::outcome_t;

// A viewer who sends more than can be played loses the rest, and what he holds.
static constexpr uint32_t max_queue_size = 4 << 20;

// Programs fall behind when a whole text comes at once, and miss what it takes to write unusual characters.
static constexpr uint32_t text_pace_us = 2000;

// run() looks at the clock only between two steps, so a turn can exceed this by the length of one
// step.
static constexpr int64_t longest_turn_us = 5000;

input_receiver_t::input_receiver_t(x_dispatcher_t& x11, input_injector_t& injector,
                                   const local_input_monitor_t& local_input, send_t send)
    : x11_(x11), injector_(injector), local_input_(local_input), send_(std::move(send)), port_(x11) {
    x11_.watch_add(timer_, {this, &input_receiver_t::run});
    // Comes last: from here on entries can arrive, and run() needs the timer to be watched.
    port_.open();
}

// The timer goes after stop(), which ends what could still schedule it.
input_receiver_t::~input_receiver_t() {
    stop();
    x11_.watch_remove(timer_);
}

std::vector<record_handler_t> input_receiver_t::record_handlers() {
    constexpr bool is_key = true;
    return {
        record_handler<peer::key_t>(this,
                                    [this](const ref_ptr<peer::key_t>& record) {
                                        push({[this, record] { return play_key(*record); }, is_key});
                                    }),
        record_handler<peer::virtual_key_t>(
            this,
            [this](const ref_ptr<peer::virtual_key_t>& record) {
                push({[this, record] { return play_virtual_key(*record); }, is_key});
            }),
        record_handler<peer::text_t>(this,
                                     [this](const ref_ptr<peer::text_t>& record) {
                                         const auto text = std::make_shared<std::u32string>();
                                         for (size_t i = 0; i < record->text.length();)
                                             text->push_back(utf8_decode(record->text, i));
                                         // Shared, because the closure is copied on its way into
                                         // the queue and each play has to go on where the one
                                         // before stopped.
                                         const auto position = std::make_shared<size_t>(0);
                                         // Weighs the worst case: a character takes at least one
                                         // byte of UTF-8 and four here, so 1000 bytes count as 256
                                         // + 4000 = 4256.
                                         push({[=, this] { return play_text(*text, *position); },
                                               is_key,
                                               record_size + record->text.length() * 4});
                                     }),
        record_handler<peer::pointer_t>(this,
                                        [this](const ref_ptr<peer::pointer_t>& record) {
                                            push({[this, record] { return play_pointer(*record); }});
                                        }),
        record_handler<peer::touch_t>([](const ref_ptr<peer::touch_t>&) {}), // no X server takes them
        record_handler<peer::ctrl_alt_del_t>([](const ref_ptr<peer::ctrl_alt_del_t>&) {}),
    };
}

std::vector<record_handler_t> input_receiver_t::add_guests(std::vector<pointer_guest_t*> guests) {
    std::vector<record_handler_t> handlers;
    for (pointer_guest_t* const guest : guests) {
        for (record_handler_t& handler : guest->input_handlers()) {
            // A guest's own records take the same queue, so they keep their order among the keys
            // and the pointer. They aren't marked as keys, so clear_keys() leaves them waiting.
            // The handler answers true at once, since the guest's call runs later.
            handler.call = [this, call = handler.call](const ref_ptr<packet_t>& record) {
                push({[call, record] {
                    call(record);
                    return step_t();
                }});
                return true;
            };
            handlers.push_back(std::move(handler));
        }
    }
    // Replaces the guests of an earlier call. The list is captured by reference, which works
    // because send() waits.
    port_.send([&] { guests_ = std::move(guests); });
    return handlers;
}

void input_receiver_t::stop() {
    // Needs the port, so it comes before close(). The queue is then emptied through x11_ itself.
    allow_input(false);
    port_.close();
    x11_.send([this] {
        queue_.clear();
        guests_.clear();
    });
}

void input_receiver_t::allow_input(bool on) {
    // The flag falls before the keys are let go: a press played in between would otherwise stay
    // down after release_all().
    is_allowed_ = on;
    if (!on) {
        port_.send([this] {
            clear_keys();
            injector_.release_all(this);
        });
    }
}

void input_receiver_t::set_monitor(const rect_t& place) {
    port_.post([this, place] { monitor_ = place; });
}

void input_receiver_t::set_dump(bool on) {
    dumps_ = on;
}

void input_receiver_t::report_pointer(point_t place, bool is_idle) {
    // The reverse of what play_pointer() does with a place: on a monitor whose left edge is at
    // 1920, a pointer at 2000 is reported as 80.
    port_.post([this, place, is_idle] {
        peer::pointer_place_t record;
        record.x = place.x - monitor_.left;
        record.y = place.y - monitor_.top;
        record.is_idle = is_idle;
        send_(record);
    });
}

// The queue: a character that no key has can take a while, and nothing may overtake it.

void input_receiver_t::push(const queued_t& queued) {
    // Written as a subtraction so that the sum can't wrap. With plain records of 256, 16384 fit
    // into the 4194304 and the next one is lost.
    if (queued.size > max_queue_size || size_ > max_queue_size - queued.size) {
        has_lost_ = true;
        return;
    }
    size_ += queued.size;
    port_.post([this, queued] {
        queue_.push_back(queued);
        // With more than one entry, a turn is under way or the timer is set, and running here
        // would cut short the wait of the first.
        if (queue_.size() == 1)
            run();
    });
}

void input_receiver_t::run() {
    const stopwatch_t time;
    for (int steps = 1; !queue_.empty(); ++steps) {
        // The 32nd round ends the turn before it plays, so at most 31 steps run in a row.
        if (steps % 32 == 0 || time.elapsed() > longest_turn_us) { // others have theirs
            timer_.schedule(0);
            return;
        }
        const step_t step = queue_.front().play();
        // An entry that isn't done stays in front and is played again. The second test keeps
        // pop_front() off an empty deque, should play() have cleared the queue.
        if (step.is_done && !queue_.empty()) {
            size_ -= queue_.front().size;
            queue_.pop_front();
        }
        if (step.wait_us) {
            timer_.schedule(step.wait_us);
            return;
        }
    }
    // A lost record may have been a release, so all that this viewer holds goes up. This waits
    // until the queue is empty, or a press still in it would go down afterwards.
    if (has_lost_.exchange(false)) {
        log_write_l5(log_, "too much to play");
        injector_.release_all(this);
        for (pointer_guest_t* const guest : guests_)
            guest->let_go();
    }
}

// The pointer may still be of use to a guest.
void input_receiver_t::clear_keys() {
    std::erase_if(queue_, [this](const queued_t& queued) {
        if (queued.is_key)
            size_ -= queued.size;
        return queued.is_key;
    });
}

void input_receiver_t::refuse(uint32_t code) {
    input_trouble_t record;
    record.code = code;
    send_(record);
}

// Keys

static bool is_lock(uint16_t key) {
    // Pressing one of these changes the lock by itself; if play_key() also set the locks from the
    // flags, the two could cancel each other.
    return key == KC_CAPSLOCK || key == KC_NUM_LOCK || key == KC_SCROLL;
}

input_receiver_t::step_t input_receiver_t::play_key(const peer::key_t& record) {
    const bool is_down = !(record.flags & peer::key_t::release);
    if (dumps_)
        log_write_l6(log_, "%s %s", key_code_name(record.key), is_down ? "down" : "up");
    const input_injector_t::typed_key_t key = {record.op, record.key, record.code_point};
    if (!is_down) {
        // Comes before any question of permission, so a key can go up after the viewer has lost
        // the right to press.
        injector_.release_key(this, key);
        return {};
    }
    if (record.op > op_t::character)
        return {};

    outcome_t outcome = outcome_t::refused;
    if (may_type()) {
        if (!is_lock(record.key))
            injector_.set_locks(record.flags & peer::key_t::caps_lock, record.flags & peer::key_t::num_lock);
        outcome = injector_.press_key(this, key);
    }
    // The whole function runs again after the wait, so permission is asked anew and a dumped key
    // is logged once for each try.
    if (outcome == outcome_t::busy)
        return {.is_done = false, .wait_us = injector_.wait_us()};
    if (outcome == outcome_t::refused)
        refuse(input_trouble_t::key_refused);
    return {};
}

input_receiver_t::step_t input_receiver_t::play_virtual_key(const peer::virtual_key_t& record) {
    peer::key_t key;
    key.key = virtual_key_to_key_code(record.virtual_key);
    key.flags = static_cast<uint16_t>((record.is_down ? 0 : peer::key_t::release) |
                                      (record.flags & record.caps_lock ? peer::key_t::caps_lock : 0) |
                                      (record.flags & record.num_lock ? peer::key_t::num_lock : 0));
    // Zero means that no key code belongs to the virtual key. Releases pass, whatever may_type()
    // says.
    if (!key.key || (record.is_down && !may_type())) // viewers with such keys aren't told
        return {};
    return play_key(key);
}

// Types one character for each call and keeps its place in "position", so a long text holds the
// front of the queue until it ends or a character is refused.
input_receiver_t::step_t input_receiver_t::play_text(const std::u32string& text, size_t& position) {
    if (position == text.size())
        return {};
    input_injector_t::typed_key_t key = {op_t::character, 0, text[position]};
    if (key.character == U'\n') // no key writes it
        key.character = U'\r';
    const outcome_t outcome = may_type() ? injector_.press_key(this, key) : outcome_t::refused;
    if (outcome == outcome_t::busy)
        return {.is_done = false, .wait_us = injector_.wait_us()};
    if (outcome == outcome_t::refused) { // the rest would make no sense
        refuse(input_trouble_t::key_refused);
        return {};
    }
    injector_.release_key(this, key);
    // A line end of two characters is one key: "a\r\nb" moves the position 0, 1, 3, 4 with three
    // presses. A lone "\r" at the end compares unequal and counts as one.
    position += text.compare(position, 2, U"\r\n") == 0 ? 2 : 1;
    return {.is_done = position == text.size(), .wait_us = text_pace_us};
}

// The pointer

struct button_event_t {
    int button = 0; // 0 for none
    bool is_down = false;
};

// Right goes before middle and middle before left, and up wins over down: left_down with right_up
// gives {3, false}, and the left button is ignored.
static button_event_t button_event(uint32_t buttons) { // one in a record
    using peer::pointer_t;
    if (buttons & (pointer_t::right_down | pointer_t::right_up))
        return {3, !(buttons & pointer_t::right_up)};
    if (buttons & (pointer_t::middle_down | pointer_t::middle_up))
        return {2, !(buttons & pointer_t::middle_up)};
    if (buttons & (pointer_t::left_down | pointer_t::left_up))
        return {1, !(buttons & pointer_t::left_up)};
    return {};
}

input_receiver_t::step_t input_receiver_t::play_pointer(const peer::pointer_t& record) {
    const button_event_t event = button_event(record.buttons);
    const bool may_point = is_allowed_ && !local_input_.is_mouse_busy();
    // He sees this monitor, and no other.
    const point_t place = {monitor_.left + std::min<int>(record.x, std::max(monitor_.width() - 1, 0)),
                           monitor_.top + std::min<int>(record.y, std::max(monitor_.height() - 1, 0))};
    pointer_guest_t::event_t shown = {place, record.buttons};
    // Stops at the first guest that takes the event; those after it aren't asked.
    const bool is_taken =
        std::ranges::any_of(guests_, [&](pointer_guest_t* guest) { return guest->take_pointer(shown); });
    if (is_taken) {
        // The button may have gone down before the guest took over, so its release still reaches
        // the injector.
        if (event.button && !event.is_down)
            injector_.release_button(this, event.button);
        return {};
    }
    for (pointer_guest_t* const guest : guests_)
        guest->on_pointer(shown, may_point);
    bool works = true;
    // A release also moves the pointer first, since release_button() lets go where the pointer is.
    // Without permission the button goes up at the old place.
    if (may_point)
        works =
            event.is_down ? injector_.press_button(this, place, event.button) : injector_.move_pointer(place);
    if (event.button && !event.is_down)
        injector_.release_button(this, event.button);
    if (!may_point)
        return {};
    // Only the sign counts: a wheel of 300 is one turn up. turn_wheel() stands first so that it
    // runs even if the move failed.
    if (record.wheel && !(record.buttons & peer::pointer_t::no_wheel))
        works = injector_.turn_wheel(place, record.wheel > 0) && works;

    // Tells changes only, except that each further refused click is told again. Moves that go on
    // failing are silent, and so is a failing first move, as the viewer starts out as not working.
    const bool was_working = std::exchange(pointer_works_, works);
    if (works && !was_working)
        refuse(input_trouble_t::pointer_works);
    else if (!works && was_working)
        refuse(event.is_down ? input_trouble_t::click_refused : input_trouble_t::pointer_refused);
    else if (!works && event.is_down)
        refuse(input_trouble_t::click_refused_again);
    return {};
}

} // namespace app
