#include "ui/roster/entry_actions.h"

#include <algorithm>

#include "base/text/format.h"
#include "config/failure_text.h"
#include "desktop/desktop_shortcut.h"
#include "roster/desktop_pictures.h"
#include "ui/main/call_buttons.h"
#include "ui/main/end_reasons.h"
#include "ui/roster/address_book_page.h"
#include "ui/roster/book_form.h"
#include "ui/toolkit/clipboard.h"
#include "ui/toolkit/texts.h"
#include "ui/tunnels/tunnel_dialog.h"

namespace app {

namespace {

using enum entry_place_t;

// "...%u..."
string_t with_count(const char* key, size_t count) {
    return string_format(runtime_format(tr(key)), static_cast<uint32_t>(count));
}

// The session and the recent calls show it. What a computer nearby says of itself doesn't count.
void note_names(const entry_work_t& work) {
    for (const roster_item_t& item : work.items) {
        if (work.place != address_book || item.name.is_empty() || work.of.contacts.find(address_text(item)))
            continue;
        work.of.contacts.note_call(address_text(item), item.cid);
        work.of.contacts.rename(item, item.name);
    }
}

// The clicked one in this window, if that is free, and each other one in a window of its own.
template <uint32_t channels>
void connect(const entry_work_t& work) {
    constexpr size_t most = 10; // each starts a process
    const auto call = [work, &of = work.of, items = work.items, clicked = work.clicked] {
        note_names(work);
        for (const roster_item_t& item : items)
            if (!(item == clicked))
                of.frame.application().open_window(address_text(item), channels);
        of.frame.call(address_text(clicked), channels);
    };
    if (work.items.size() > most)
        work.of.ask(with_count("kl.abook.dlg.connect.many", work.items.size()), call);
    else
        call();
}

void connect_vpn(const entry_work_t& work) {
    note_names(work);
    work.of.frame.call(address_text(work.clicked), vpn_call);
}

// By the names that a session with him will know him by.
void set_up_tunnels(const entry_work_t& work) {
    local::person_t person;
    person.id = work.clicked.cid;
    person.is_verified = true;
    work.of.dialogs.show_dialog(tunnel_dialog(work.of.frame.application().surroundings().settings,
                                              {person, address_text(work.clicked)}));
}

void copy(const entry_work_t& work) {
    string_t text;
    for (const roster_item_t& item : work.items)
        text.append_separated(address_text(item), ";");
    copy_text(text);
}

// Each of them changes sides.
void toggle_favorites(const entry_work_t& work) {
    roster_items_t added, removed;
    for (const roster_item_t& item : work.items)
        (work.of.contacts.is_favorite(item) ? removed : added).push_back(item);
    work.of.contacts.set_favorite(removed, false);
    work.of.contacts.set_favorite(added, true);
}

bool is_favorite(const entry_work_t& work) {
    return work.of.contacts.is_favorite(work.clicked);
}

void rename(const entry_work_t& work) {
    work.view.edit(work.clicked);
}

void remove_from_book(const entry_work_t& work) {
    const auto remove = [&of = work.of, items = work.items] {
        of.frame.computers().books.remove(items, of.while_there([&of, items](const string_t& trouble) {
            if (trouble.is_empty())
                of.forget(items);
            else
                of.tell(trouble);
        }));
    };
    if (work.items.size() > 1)
        work.of.ask_about_book(with_count("kl.abook.dlg.remove.items", work.items.size()), remove);
    else
        remove();
}

void remove(const entry_work_t& work) {
    if (work.place == address_book)
        return remove_from_book(work);
    work.of.contacts.set_favorite(work.items, false);
    work.of.contacts.remove_recent(work.items);
}

// Whoever presses Return without reading changes nothing.
class question_dialog_t final : public dialog_t {
public:
    question_dialog_t(const string_t& text, callable_t<void()> confirmed)
        : dialog_t({.drawing = {"warning", 48, warning_amber}}), confirmed_(std::move(confirmed)) {
        set_content(label(text, wrapped));
        set_buttons(yes_, no_);
        on_escape({this, &dialog_t::close});
    }
    void grab_focus() override { no_.grab_focus(); }
    void go_with_book(address_books_t& books) {
        watch_ = books.watch([this](uint32_t news) {
            if (news & address_books_t::current_news)
                close();
        });
    }

private:
    void confirm() {
        const callable_t<void()> confirmed = confirmed_;
        close();
        confirmed();
    }

    const callable_t<void()> confirmed_;
    std::unique_ptr<address_books_t::watch_t> watch_;
    button_t yes_{tr("kl.dlg.yes"), {this, &question_dialog_t::confirm}, dialog_button};
    button_t no_{tr("kl.dlg.no"), {this, &dialog_t::close}, dialog_button};
};

void add_to_book(const entry_work_t& work) {
    work.of.frame.computers().to_add = work.items;
    work.of.frame.show_page(main_page_kind_t::address_book, address_book_page_t::adding);
}

void drop_to_desktop(const entry_work_t& work) {
    for (const roster_item_t& item : work.items) {
        if (!address_text(item).is_empty())
            desktop_shortcut_t{item.name, address_text(item), picture_file(item), item.cid}.save(
                embedded_drawing("logo.svg"));
    }
}

const std::vector<entry_place_t> everywhere = {address_book, contacts, nearby, suggestions};

// In the order of the menu.
const entry_action_t actions[] = {
    {.text = "kl.abook.item.menu.connect",
     .drawing = {"arrow_right"},
     .places = everywhere,
     .run = connect<screen_call>,
     .features = {"kl.features.connect"},
     .row_buttons = {address_book, contacts, nearby}},
    {.text = "kl.abook.item.menu.file_manager",
     .drawing = {"folder"},
     .places = everywhere,
     .run = connect<files_call>,
     .features = {"kl.features.connect", "kl.features.file_manager"},
     .row_buttons = everywhere},
    {.text = "kl.abook.item.menu.vpn",
     .drawing = {"vpn"},
     .places = everywhere,
     .run = connect_vpn,
     .features = {"kl.features.connect", "kl.features.vpn"},
     .is_offered =
         [](const entry_work_t& work) { return call_buttons_t::can_use_vpn(work.of.frame.application()); }},
    {.text = "kl.abook.item.menu.tcp_tunnel",
     .drawing = {"tunnel"},
     .places = everywhere,
     .run = set_up_tunnels,
     .features = {"kl.features.connect", "kl.features.tcp_tun"},
     .is_offered = [](const entry_work_t& work) { return !address_text(work.clicked).is_empty(); }},
    {.text = "kl.abook.item.menu.copy", .drawing = {}, .places = everywhere, .run = copy},
    {.text = "kl.abook.item.menu.favorite.add",
     .drawing = {"star_filled", 16, warning_amber},
     .places = everywhere,
     .run = toggle_favorites,
     .is_offered = [](const entry_work_t& work) { return !is_favorite(work); }},
    {.text = "kl.abook.item.menu.favorite.remove",
     .drawing = {"star"},
     .places = everywhere,
     .run = toggle_favorites,
     .is_offered = is_favorite},
    {.text = "kl.abook.item.menu.manage_tags",
     .drawing = {"tag"},
     .places = {address_book},
     .run = [](const entry_work_t& work) { show_tags_form(work.of, work.items); }},
    {.text = "kl.abook.item.menu.move",
     .drawing = {"contact"},
     .places = {address_book},
     .run = [](const entry_work_t& work) { show_move_form(work.of, work.items); }},
    {.text = "kl.abook.item.menu.add",
     .drawing = {"phone_book"},
     .places = {contacts, nearby, suggestions},
     .run = add_to_book,
     .features = {"kl.features.address_book"}},
    {.text = "kl.abook.item.menu.drop_link",
     .drawing = {"monitor_arrow"},
     .places = everywhere,
     .run = drop_to_desktop},
    {.text = "kl.abook.item.menu.wake",
     .drawing = {"power"},
     .places = everywhere,
     .run =
         [](const entry_work_t& work) {
             for (const roster_item_t& item : work.items)
                 work.of.wake(item);
         },
     .features = {"kl.features.connect", "kl.features.woa"},
     .is_offered =
         [](const entry_work_t& work) {
             const presence_t state = work.view.state(work.clicked);
             return work.clicked.cid != 0 && state != presence_t::online && !work.of.is_waking(work.clicked);
         }},
    {.text = "kl.dlg.cancel",
     .drawing = {"power"},
     .places = everywhere,
     .run = [](const entry_work_t& work) { work.of.stop_waking(work.items); },
     .is_offered = [](const entry_work_t& work) { return work.of.is_waking(work.clicked); }},
    {.text = "kl.abook.item.menu.rename",
     .drawing = {"pen"},
     .places = {address_book, contacts},
     .run = rename},
    {.text = "kl.abook.item.menu.remove",
     .drawing = {"cross"},
     .places = {address_book, contacts, suggestions},
     .run = remove},
};

} // namespace

std::span<const entry_action_t> entry_actions() {
    return actions;
}

entry_actions_t::entry_actions_t(page_frame_t& its_frame, contacts_t& its_contacts,
                                 dialog_host_t& its_dialogs)
    : frame(its_frame), contacts(its_contacts), dialogs(its_dialogs), menu_(menu_items()) {}

bool entry_actions_t::is_there(const entry_action_t& action, entry_place_t place) const {
    const config_store_t& settings = frame.application().surroundings().settings;
    return std::ranges::count(action.places, place) != 0 &&
           std::ranges::all_of(action.features, [&](const char* feature) { return settings.is_on(feature); });
}

roster_items_t entry_actions_t::selected() const {
    roster_items_t items;
    roster_index_t known;
    for (const entries_view_t* const view : views_)
        for (const roster_item_t& item : view->selected())
            if (view->place() == address_book ||
                known.add(item)) // a book has each as often as its user wants
                items.push_back(item);
    return items;
}

entry_work_t entry_actions_t::work(entries_view_t& view, const roster_item_t& clicked) {
    entry_work_t work = {*this, view, view.place(), selected(), clicked};
    const auto found = std::ranges::find_if(work.items, [&](const roster_item_t& item) {
        return view.place() == address_book ? item.item_id == clicked.item_id : is_same(item, clicked);
    });
    if (found == work.items.end())
        work.items = {clicked};
    else
        work.clicked = *found; // another view of the page may know it by another name
    return work;
}

void entry_actions_t::run(char_view_t text, entries_view_t& view, const roster_item_t& clicked) {
    const auto action = std::ranges::find(actions, text, &entry_action_t::text);
    if (action != std::end(actions) && is_there(*action, view.place()))
        action->run(work(view, clicked));
}

std::vector<menu_item_t> entry_actions_t::menu_items() {
    std::vector<menu_item_t> items;
    for (const entry_action_t& action : actions)
        items.push_back({.text = tr(action.text),
                         .drawing = action.drawing,
                         .chosen = [this, &action] { action.run(entry_work_t(*asked_)); },
                         .is_visible =
                             [this, &action] {
                                 return is_there(action, asked_->place) &&
                                        (!action.is_offered || action.is_offered(*asked_));
                             }});
    return items;
}

void entry_actions_t::show_menu(entries_view_t& view, const roster_item_t& clicked) {
    asked_.emplace(work(view, clicked));
    menu_.show_for(view.tiles_);
}

void entry_actions_t::wake(const roster_item_t& item) {
    if (item.cid == 0 || is_waking(item))
        return;
    const auto ended = [this, item](result_t result, const vorlix::connect_target_t& /*who*/) {
        const auto question = waking_.extract(item.cid); // it goes when this returns
        for (entries_view_t* const view : views_)
            view->redraw();
        const end_reason_t& reason = find_end_reason(result, own_trouble_t::none);
        if (!result.is_success())
            tell(display_text(item) + "\n" +
                 (reason.name ? tr(string_format("kl.dlg.closed.%s.message", reason.name))
                              : failure_text(translations(), result)));
    };
    waking_[item.cid] = frame.computers().addresses.wake(address_text(item), ended);
    for (entries_view_t* const view : views_)
        view->redraw();
}

void entry_actions_t::stop_waking(const roster_items_t& items) {
    for (const roster_item_t& item : items)
        waking_.erase(item.cid);
    for (entries_view_t* const view : views_)
        view->redraw();
}

void entry_actions_t::forget(const roster_items_t& items) {
    for (entries_view_t* const view : views_)
        view->forget(items);
}

bool entry_actions_t::is_writing() const {
    return std::ranges::any_of(views_,
                               [](const entries_view_t* view) { return view->tiles_.edited().has_value(); });
}

// Questions and answers

void entry_actions_t::ask(const string_t& question, callable_t<void()> confirmed) {
    dialogs.show_dialog(std::make_unique<question_dialog_t>(question, std::move(confirmed)));
}

void entry_actions_t::ask_about_book(const string_t& question, callable_t<void()> confirmed) {
    auto dialog = std::make_unique<question_dialog_t>(question, std::move(confirmed));
    dialog->go_with_book(frame.computers().books);
    dialogs.show_dialog(std::move(dialog));
}

void entry_actions_t::tell(const string_t& trouble, callable_t<void()> read) {
    troubles_.push_back({trouble, std::move(read)});
    tell_next();
}

void entry_actions_t::tell_next() {
    constexpr uint32_t pause_ms = 300;
    if (troubles_.empty())
        return next_trouble_.stop();
    next_trouble_.start(pause_ms);
    if (dialogs.has_dialog() || is_writing())
        return;
    const trouble_t next = std::move(troubles_.front());
    troubles_.erase(troubles_.begin());
    dialogs.show_dialog(
        message_dialog({.drawing = {"warning", 48, alert_red}, .title = tr("kl.global.error")},
                       next.text,
                       [this, read = next.read] {
                           dialogs.close_dialog();
                           if (read)
                               read();
                       }));
}

} // namespace app
