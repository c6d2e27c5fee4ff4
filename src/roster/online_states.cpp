#include "roster/online_states.h"

namespace app {

online_states_t::online_states_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                                 uint32_t patience_ms)
    : patience_us_(uint64_t{patience_ms} * 1000), service_(service, ui), silence_([this] {
          service_.post([this] {
              if (is_wanted_.get())
                  set_all(presence_t::unknown);
          });
      }),
      is_wanted_(settings, layer_id_t::none, "kl.online_status.receive", [this] {
          service_.post({this, &online_states_t::ask_all});
      }) {
    service_.hear<ipc::online_states_t>(this, &online_states_t::on_states);
    service_.on_service({this, &online_states_t::ask_all});
}

online_states_t::watch_t::~watch_t() {
    states_.lists_.erase(number_);
    states_.ask(number_, {});
    if (states_.lists_.empty())
        states_.silence_.stop();
}

std::unique_ptr<online_states_t::watch_t> online_states_t::watch(const std::vector<uint32_t>& ids,
                                                                 call_t call) {
    const uint32_t number = ++last_number_;
    list_t& list = lists_[number];
    for (const uint32_t id : ids)
        list.ids.push(id);
    list.call = std::move(call);
    if (!silence_.is_running())
        silence_.start_once(patience_us_);
    if (is_wanted_.get())
        ask(number, list.ids);
    else
        service_.post([this, number] { set(number, [](uint32_t) { return presence_t::not_monitored; }); });
    return std::unique_ptr<watch_t>(new watch_t(*this, number));
}

void online_states_t::ask(uint32_t number, const array_t<uint32_t>& ids) {
    ipc::watch_states_t wish;
    wish.number = number;
    wish.ids = ids;
    service_.send(wish);
}

void online_states_t::ask_all() {
    if (!is_wanted_.get())
        return set_all(presence_t::not_monitored);
    if (!lists_.empty() && !silence_.is_running())
        silence_.start_once(patience_us_);
    for (const auto& [number, list] : lists_)
        ask(number, list.ids);
}

void online_states_t::on_states(const ref_ptr<ipc::online_states_t>& news) {
    const auto list = lists_.find(news->number);
    if (list == lists_.end() || news->states.count() != list->second.ids.count() || !is_wanted_.get())
        return;
    silence_.start_once(patience_us_);
    set(news->number, [news](uint32_t index) {
        const auto state = static_cast<presence_t>(news->states.at(index));
        return state <= presence_t::not_monitored ? state : presence_t::unknown;
    });
}

void online_states_t::set(uint32_t number, const callable_t<presence_t(uint32_t index)>& state_of) {
    const auto list = lists_.find(number);
    if (list == lists_.end())
        return;
    found_t found;
    for (uint32_t i = 0; i < list->second.ids.count(); ++i)
        found[list->second.ids.at(i)] = state_of(i);
    if (found == list->second.found)
        return;
    list->second.found = found;
    const call_t call = list->second.call; // which may end the watch
    call(found);
}

void online_states_t::set_all(presence_t state) {
    std::vector<uint32_t> numbers;
    for (const auto& [number, list] : lists_)
        numbers.push_back(number);
    for (const uint32_t number : numbers)
        set(number, [state](uint32_t) { return state; });
}

} // namespace app
