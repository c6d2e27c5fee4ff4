/*
 * Keeps a user's recent calls and favourites as a view of two settings texts. load() reads the
 * texts and drops what was derived from them; known() parses them when they are first needed, and
 * search() and find() work on that. note_call, set_favorite, rename and remove_recent hand an edit
 * to change(), which applies it to lists read anew within the settings' lock, writes the texts and
 * loads them. News of a change goes to the windows through port_.
 */
#include "roster/contacts.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "base/text/caseless.h"
#include "base/text/format.h"

namespace app {

namespace {

constexpr const char* recent_key = "kl.roster.items";
constexpr const char* favorites_key = "kl.roster.favorites";

bool bring_to_front(roster_items_t& items, const roster_item_t& called) { // if it is there
    // The alias may have gone to another computer, also to one that the user knows by its ID.
    auto found =
        called.alias.is_empty() ? items.end() : std::ranges::find(items, called.alias, &roster_item_t::alias);
    // The entry keeps its name and takes the new ID. An ID of 0 leaves the old one in place.
    if (found != items.end() && called.cid != 0)
        found->cid = called.cid;
    if (found == items.end())
        found = std::ranges::find_if(items, [&](const roster_item_t& item) { return is_same(called, item); });
    if (found == items.end())
        return false;
    // Those before it move back by one: A B C D becomes C A B D when C is called.
    std::rotate(items.begin(), found, found + 1);
    return true;
}

void remove(roster_items_t& items, const roster_items_t& removed) {
    const roster_index_t index(removed);
    std::erase_if(items, [&](const roster_item_t& item) { return index.contains(item); });
}

// A call only brings them into another order, and tells the ID behind an alias. The recent ones keep both.
bool are_same_favorites(char_view_t a, char_view_t b) {
    const auto are_equal = [](const roster_item_t& one, const roster_item_t& other) {
        return address_text(one) == address_text(other) && one.name == other.name;
    };
    return std::ranges::is_permutation(
        contact_lists_t({}, a).favorites, contact_lists_t({}, b).favorites, are_equal);
}

} // namespace

contacts_t::known_t::known_t(char_view_t recent, char_view_t favorites, bool has_favorites)
    : lists(recent, favorites) {
    // The marks in the recent text would otherwise fill the favourites even when these are off.
    if (!has_favorites)
        lists.favorites.clear();
    favorites_index = roster_index_t(lists.favorites);
    // These pointers lead into lists, which must not change from here on. Favourites come first,
    // and a recent call that is also a favourite isn't listed twice.
    for (const roster_item_t& item : lists.favorites)
        all.push_back(&item);
    for (const roster_item_t& item : lists.recent) {
        if (!favorites_index.contains(item))
            all.push_back(&item);
    }
}

contacts_t::contacts_t(config_store_t& settings, dispatcher_t& ui, callable_t<void()> changed)
    : settings_(settings), changed_(std::move(changed)),
      has_recent_(settings, layer_id_t::none, "kl.features.recent_out"),
      has_favorites_(settings, layer_id_t::none, "kl.features.favorites"), port_(ui) {
    load();
    port_.open();
    observer_.emplace(
        settings, string_array_t{recent_key, favorites_key, has_recent_.key(), has_favorites_.key()}, [this] {
            port_.post([this] {
                // After a change() of its own, load() finds the same texts here, and changed_
                // isn't called a second time.
                if (load() && changed_)
                    changed_();
            });
        });
}

contacts_t::~contacts_t() {
    // The observer goes first, since it posts through port_.
    observer_.reset();
    port_.close();
}

bool contacts_t::load() {
    const string_t recent = has_recent_.get() ? settings_.read_text(recent_key) : string_t();
    const string_t favorites = has_favorites_.get() ? settings_.read_text(favorites_key) : string_t();
    if (recent == recent_text_ && favorites == favorites_text_)
        return false;
    recent_text_ = recent;
    favorites_text_ = favorites;
    // Both were built from the old texts. References that known() has returned end here.
    known_.reset();
    searched_.clear();
    return true;
}

const contacts_t::known_t& contacts_t::known() const {
    if (!known_)
        known_ = std::make_unique<const known_t>(recent_text_, favorites_text_, has_favorites_.get());
    return *known_;
}

// The lists are changed as they are in the file by then, whoever else has changed them. Both texts are
// edited within one lock, and in this order: the second and third edit use what the ones before have read. A
// file without them begins with what a customised build or the administrator gives to everybody. Favourites
// get there with the user's first change: whoever only calls somebody goes on getting the newest ones.
void contacts_t::change(const change_t& change) {
    struct work_t {
        change_t change;
        bool has_recent, has_favorites;
        string_t recent = {}, favorites = {}, old_favorites = {};

        void run() {
            contact_lists_t lists(recent, favorites);
            if (!has_favorites)
                lists.favorites.clear();
            change(lists);
            recent = lists.recent_text();
            old_favorites = std::exchange(favorites, lists.favorites_text());
        }
    };
    using text_t = std::optional<string_t>;
    const auto work = std::make_shared<work_t>(work_t{change, has_recent_.get(), has_favorites_.get()});
    {
        const config_batch_t batch(settings_);
        if (work->has_favorites)
            settings_.change(layer_id_t::user,
                             favorites_key,
                             [work, given = settings_.read_text(favorites_key)](const text_t& old) {
                                 work->favorites = old.value_or(given);
                                 // Without recent calls there is no second edit, so the change is
                                 // made here. Otherwise this edit only reads the favourites and
                                 // returns no text.
                                 if (!work->has_recent)
                                     work->run();
                                 return work->has_recent ? text_t() : work->favorites;
                             });
        if (work->has_recent)
            settings_.change(layer_id_t::user,
                             recent_key,
                             [work, given = settings_.read_text(recent_key)](const text_t& old) -> text_t {
                                 work->recent = old.value_or(given);
                                 work->run();
                                 return work->recent;
                             });
        // The new favourites exist only once run() has been called in the edit of the recent
        // calls, hence a third edit.
        if (work->has_recent && work->has_favorites)
            settings_.change(layer_id_t::user, favorites_key, [work](const text_t& old) {
                // If the user has no text of his own and a call has only moved a given favourite
                // to the front, no text is returned. A new name makes the lists differ, and the
                // text is written.
                const bool are_given = !old && are_same_favorites(work->favorites, work->old_favorites);
                return are_given ? text_t() : text_t(work->favorites);
            });
    }
    // The batch has ended with the block above before load() reads the texts. changed_ is posted,
    // so it doesn't run within the caller's call.
    if (load() && changed_)
        port_.post(changed_);
}

roster_items_t contacts_t::search(char_view_t text, size_t most) const {
    const std::vector<const roster_item_t*>& all = known().all;
    // searched_[i] belongs to all[i]. load() empties it, so a different size means that it has to
    // be built.
    if (searched_.size() != all.size()) {
        searched_.clear();
        // The line breaks keep the fields apart: with the ID 12 and the alias "34", a search for
        // "1234" doesn't match across them.
        for (const roster_item_t* const item : all)
            searched_.push_back(
                caseless(string_format("%u\n%S\n%S\n%S", item->cid, item->alias, item->address, item->name)));
    }
    const string_t wanted = caseless(text);
    roster_items_t found;
    for (size_t i = 0; i < all.size() && found.size() < most; ++i) {
        if (searched_[i].find(wanted) != string_t::not_found)
            found.push_back(*all[i]);
    }
    return found;
}

std::optional<roster_item_t> contacts_t::find(char_view_t address) const {
    const roster_item_t wanted = item_for(vorlix::endpoint_t(address));
    const auto found =
        std::ranges::find_if(known().all, [&](const roster_item_t* item) { return is_same(wanted, *item); });
    return found == known().all.end() ? std::nullopt : std::optional(**found);
}

roster_item_t contacts_t::item_of(char_view_t address) const {
    return find(address).value_or(item_for(vorlix::endpoint_t(address)));
}

void contacts_t::note_call(char_view_t address, uint32_t id) {
    const roster_item_t called = item_for(vorlix::endpoint_t(address), id);
    // With recent calls off, the favourites aren't reordered either.
    if (!has_recent_.get() || address_text(called).is_empty())
        return;
    change([called](contact_lists_t& lists) {
        // The favourites go first: if the computer is one, front() is now its entry, and a new
        // recent call takes over its name. A favourite "Office" that is called for the first time
        // is "Office" among the recent calls too.
        const bool is_favorite = bring_to_front(lists.favorites, called);
        if (!bring_to_front(lists.recent, called))
            lists.recent.insert(lists.recent.begin(), is_favorite ? lists.favorites.front() : called);
    });
}

void contacts_t::set_favorite(const roster_items_t& items, bool on) {
    if (!has_favorites_.get())
        return;
    change([items, on](contact_lists_t& lists) {
        if (!on)
            return remove(lists.favorites, items);
        roster_index_t known(lists.favorites);
        // The index grows with each item taken, so duplicates within items are left out too. An
        // entry without an address would be dropped when the text is read again.
        std::ranges::copy_if(items, std::back_inserter(lists.favorites), [&](const roster_item_t& item) {
            return !address_text(item).is_empty() && known.add(item);
        });
    });
}

void contacts_t::rename(const roster_item_t& item, const string_t& name) {
    change([item, name](contact_lists_t& lists) {
        // Both lists, because a favourite marked in the recent text gets its name from there when
        // it is read, unless that name is empty.
        for (roster_items_t* const list : {&lists.recent, &lists.favorites}) {
            for (roster_item_t& known : *list) {
                if (is_same(item, known))
                    known.name = name;
            }
        }
    });
}

void contacts_t::remove_recent(const roster_items_t& items) {
    // Favourites stay. While they are on, one known only by its mark in the recent text now gets
    // into the favourites text, as change() finds it missing there.
    change([items](contact_lists_t& lists) { remove(lists.recent, items); });
}

} // namespace app
