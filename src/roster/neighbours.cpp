#include "roster/neighbours.h"

#include <algorithm>

namespace app {

namespace {

constexpr extent_t tile_picture{56, 56};
constexpr int32_t max_side = 512; // of a picture from an older version

neighbour_t neighbour_of(const ipc::neighbour_t& told) {
    neighbour_t neighbour;
    neighbour.item.cid = told.id;
    neighbour.item.alias = told.alias;
    neighbour.item.name = told.user;
    neighbour.computer = told.computer;
    neighbour.system = told.system;
    neighbour.picture = decode_picture(told.picture, max_side);
    const extent_t size = neighbour.picture.size();
    if (size.width > tile_picture.width || size.height > tile_picture.height)
        neighbour.picture = neighbour.picture.fitted(tile_picture);
    return neighbour;
}

} // namespace

neighbours_t::neighbours_t(lasting_sender_t& service, dispatcher_t& ui) : service_(service), port_(ui) {
    port_.open();
    service_.add_handler(record_handler<ipc::neighbour_news_t>([this](const auto& record) {
        news_t news{record, {}}; // pictures are decoded here, beside the windows' thread
        for (const ipc::neighbour_t& told : record->found)
            news.found.push_back(neighbour_of(told));
        port_.post([this, news] { on_news(news); });
    }));
    service_.on_service(this, [this] {
        port_.post([this] {
            if (!watches_.empty())
                ask(true);
        });
    });
}

neighbours_t::~neighbours_t() {
    service_.forget(this);
    service_.remove_handler(ipc::neighbour_news_t::packet_info.type);
    port_.close();
}

neighbours_t::watch_t::watch_t(neighbours_t& neighbours, callable_t<void()> call)
    : neighbours_(neighbours), call_(std::move(call)) {
    if (neighbours_.watches_.empty())
        neighbours_.ask(true);
    neighbours_.watches_.insert(this);
}

neighbours_t::watch_t::~watch_t() {
    neighbours_.watches_.erase(this);
    if (neighbours_.watches_.empty())
        neighbours_.ask(false);
}

std::unique_ptr<neighbours_t::watch_t> neighbours_t::watch(callable_t<void()> changed) {
    return std::unique_ptr<watch_t>(new watch_t(*this, std::move(changed)));
}

void neighbours_t::ask(bool is_wanted) const {
    ipc::watch_neighbours_t wish;
    wish.is_on = is_wanted;
    service_.send(wish);
}

void neighbours_t::on_news(const news_t& news) {
    const auto& [record, found] = news;
    if (record->is_new)
        list_.clear();
    is_on_ = record->is_on;
    std::erase_if(list_, [&](const neighbour_t& known) {
        const auto is_it = [&](const neighbour_t& told) { return told.item.cid == known.item.cid; };
        return record->gone.contains(known.item.cid) || std::ranges::any_of(found, is_it);
    });
    list_.insert(list_.end(), found.begin(), found.end());
    const std::set<watch_t*> told = watches_; // a call may end any of them
    for (watch_t* const watch : told) {
        if (watches_.contains(watch))
            callable_t(watch->call_)();
    }
}

} // namespace app
