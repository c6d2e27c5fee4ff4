#include "roster/discovery_service.h"

#include <algorithm>

#include "base/system/platform.h"
#include "base/text/utf8.h"
#include "desktop/login_manager.h"
#include "relay/packets/services.h"

namespace app {

using vorlix::vorlix_client;

namespace {

constexpr uint32_t first_news_ms = 3000; // a whole office answers at once
constexpr uint32_t reading_ms = 100;     // before a slow window gets more
constexpr uint32_t max_unread = 1 << 20;
constexpr uint32_t max_record = 256 << 10;
constexpr uint32_t max_picture = 64 << 10;
constexpr size_t max_name = 255, max_users = 100;

} // namespace

discovery_service_t::discovery_service_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), relay_(process.node().client()),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))),
      on_setting_([fiber = fiber_] { fiber->post(make_ref<changed_msg_t>()); }),
      has_discovery_(process.settings(), layer_id_t::none, "kl.features.discovery", on_setting_),
      is_enabled_(process.settings(), layer_id_t::none, "kl.discovery.enabled", on_setting_),
      is_hidden_(process.settings(), layer_id_t::none, "kl.discovery.hidden", on_setting_),
      id_(process.settings(), layer_id_t::none, "kl.vorlix.id", on_setting_),
      alias_(process.settings(), layer_id_t::none, "kl.vorlix.alias", on_setting_),
      network_id_(process.settings(), layer_id_t::none, "kl.vorlix.network_id", on_setting_),
      group_(process.settings(), layer_id_t::none, "kl.discovery.multicast_ip"),
      port_(process.settings(), layer_id_t::none, "kl.discovery.multicast_port"),
      repeat_interval_(process.settings(), layer_id_t::none, "kl.discovery.repeat_interval"),
      repeat_limit_(process.settings(), layer_id_t::none, "kl.discovery.repeat_limit"),
      buffer_interval_(process.settings(), layer_id_t::none, "kl.discovery.buffer_interval"),
      port_range_(process.settings(), layer_id_t::none, "kl.discovery.port_range"),
      verbose_(process.settings(), layer_id_t::none, "kl.discovery.verbose") {
    table.serve<ipc::own_identity_t>(
        ipc_sender_t::anybody, [this](ipc_port_t& from, const ipc::own_identity_t& identity) {
            // Also of who isn't at the screen now: many desktops are locked by a login screen.
            const uint32_t user_id = has_login_manager() ? from.process().user_id : 0;
            const auto has_gone = [this](const auto& user) {
                const auto is_his = [&](const ipc_port_t* link) {
                    return link->process().user_id == user.first;
                };
                return std::ranges::none_of(process_.processes().processes(), is_his);
            };
            if (users_.size() >= max_users)
                std::erase_if(users_, has_gone);
            if (users_.size() >= max_users && !users_.contains(user_id))
                return;
            user_t& user = users_[user_id];
            user.name = string_t(utf8_cut(identity.name, max_name));
            user.picture = identity.picture.size() <= max_picture ? identity.picture : blob_t();
            fiber_->post(make_ref<changed_msg_t>());
        });
    table.serve<ipc::watch_neighbours_t>(
        ipc_sender_t::anybody, [this](ipc_port_t& from, const ipc::watch_neighbours_t& wish) {
            std::erase_if(windows_, [&](const window_t& window) { return window.port == &from; });
            if (wish.is_on)
                windows_.push_back({&from});
            fiber_->post(make_ref<asked_msg_t>());
        });
    table.on_gone([this](const ipc_port_t& gone) {
        std::erase_if(windows_, [&](const window_t& window) { return window.port == &gone; });
    });
    login_observer_.emplace(on_setting_);
}

discovery_service_t::~discovery_service_t() {
    login_observer_.reset();
    fiber_->quit();
}

void discovery_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    news_timer_.bind();
    relay_->add_observer(self);
    while (const auto message = fiber::fiber_receive()) {
        if (msg_cast<changed_msg_t>(*message)) {
            update();
        } else if (msg_cast<asked_msg_t>(*message)) {
            tell_all();
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, news_timer_)) {
            is_telling_ = is_first_news_ = false;
            tell_all();
        } else if (msg_cast<vorlix_client::connect_msg_t>(*message, *relay_)) {
            ask_for_key();
            if (discovery_) // this computer may have slept, or been carried elsewhere
                discovery_->search_again();
        } else if (msg_cast<vorlix_client::close_msg_t>(*message, *relay_)) { // there is no relay network
            key_.clear();
            update();
        } else if (const auto* const success =
                       msg_cast<vorlix_client::request_success_msg_t>(*message, *relay_)) {
            const auto answer = packet_cast<vorlix::setting_response_t>(success->response);
            if (success->id != key_request_ || !answer)
                continue;
            // A relay that has only just started may refuse what it has given before.
            if (answer->result.is_success())
                key_ = answer->text;
            if (key_.is_empty())
                log_write_l4(log_, "the relay has no key: %S", answer->result.to_string());
            update();
        }
    }
    discovery_.reset();
    relay_->remove_observer(*self);
    news_timer_.unbind();
}

void discovery_service_t::ask_for_key() {
    const auto request = make_ref<vorlix::setting_request_t>();
    request->name = "discovery.key";
    key_request_ = relay_->post_request(request);
}

std::optional<discovery_t::settings_t> discovery_service_t::wanted() const {
    if (!has_discovery_.get() || !is_enabled_.get() || id_.get() == 0 || network_id_.get().is_empty() ||
        key_.is_empty())
        return {};
    discovery_t::settings_t settings;
    settings.key = key_;
    settings.network_id = network_id_.get();
    ipv4_t address(239, 255, 102, 18);
    ipv4_parse(group_.get(), address);
    constexpr uint16_t usual_port = 50001;
    settings.group = {address, port_.get() <= UINT16_MAX ? static_cast<uint16_t>(port_.get()) : usual_port};
    if (port_range_.get() <= UINT16_MAX)
        settings.port_range = static_cast<uint16_t>(port_range_.get());
    settings.repeat_ms = repeat_interval_.get();
    settings.repeat_limit = repeat_limit_.get();
    settings.is_verbose = verbose_.get() != 0;
    return settings;
}

void discovery_service_t::update() {
    const auto settings = wanted();
    if (settings == settings_) {
        if (discovery_)
            discovery_->set_own(own(), is_hidden_.get());
        return;
    }
    settings_ = settings;
    std::unique_ptr<discovery_t>().swap(discovery_);
    if (settings)
        discovery_ =
            std::make_unique<discovery_t>(*settings,
                                          own(),
                                          is_hidden_.get(),
                                          callable_t<void(uint32_t)>(this, &discovery_service_t::on_changed));
    is_first_news_ = true;
    for (window_t& window : windows_)
        window = {window.port};
    tell_all();
}

ipc::neighbour_t discovery_service_t::own() const {
    ipc::neighbour_t own;
    own.id = id_.get();
    own.alias = alias_.get();
    own.computer = host_name_short();
    own.system = current_platform();
    const auto screen = screen_here(process_);
    const uint32_t user_id = !has_login_manager() ? 0 : screen ? screen->user_id : UINT32_MAX;
    const auto user = users_.find(user_id);
    if (user != users_.end()) {
        own.user = user->second.name;
        own.picture = user->second.picture;
    }
    return own;
}

// For the windows

void discovery_service_t::on_changed(uint32_t id) {
    for (window_t& window : windows_) {
        if (window.is_begun && std::ranges::find(window.news, id) == window.news.end())
            window.news.push_back(id);
    }
    const bool is_gone = !discovery_->neighbours().contains(id);
    const uint32_t pause =
        is_first_news_ ? std::min(first_news_ms, buffer_interval_.get()) : buffer_interval_.get();
    if (is_gone || pause == 0)
        fiber_->post(make_ref<asked_msg_t>());
    else if (!std::exchange(is_telling_, true))
        news_timer_.start(pause);
}

void discovery_service_t::tell_all() {
    bool is_done = true;
    for (window_t& window : windows_)
        is_done &= tell(window);
    if (!is_done && !std::exchange(is_telling_, true))
        news_timer_.start(reading_ms);
}

bool discovery_service_t::tell(window_t& window) const {
    bool is_new = !window.is_begun;
    while (is_new || !window.news.empty()) {
        if (window.port->pending_output() > max_unread)
            return false;
        ipc::neighbour_news_t news;
        news.is_on = discovery_ != nullptr;
        news.is_new = std::exchange(is_new, false);
        window.is_begun = true;
        if (news.is_new && discovery_) {
            for (const auto& [id, neighbour] : discovery_->neighbours())
                window.news.push_back(id);
        }
        uint32_t size = 0;
        ptrdiff_t count = 0;
        for (; count < std::ssize(window.news) && size < max_record; ++count) {
            const uint32_t id = window.news[count];
            const auto found = discovery_->neighbours().find(id);
            if (found == discovery_->neighbours().end()) {
                news.gone.push(id);
            } else {
                news.found.push(found->second);
                size += found->second.picture.size();
            }
        }
        window.news.erase(window.news.begin(), window.news.begin() + count);
        window.port->send(news);
    }
    return true;
}

} // namespace app
