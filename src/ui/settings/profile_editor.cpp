#include "ui/settings/profile_editor.h"

#include <algorithm>

#include "security/profile_names.h"
#include "security/rights.h"
#include "security/two_factor.h"
#include "ui/settings/password_dialog.h"
#include "ui/settings/profile_dialog.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

// Those that a custom build can leave out.
constexpr struct {
    permission_id_t permission;
    const char* key;
} features[] = {
    {permission_id_t::file_manager, "kl.features.file_manager"},
    {permission_id_t::tcp_tunnel, "kl.features.tcp_tun"},
    {permission_id_t::vpn, "kl.features.vpn"},
    {permission_id_t::record_session, "kl.features.sess_record"},
};

bool is_clipboard(permission_id_t permission) {
    return permission == permission_id_t::clipboard || permission == permission_id_t::clipboard_files;
}

constexpr button_style_t wide = quiet({500, 37});

} // namespace

profile_editor_t::profile_editor_t(const settings_place_t& place)
    : column_t({.spacing = 10}), place_(place), accepts_(place.settings.is_on("kl.features.accept")),
      choice_({}, {this, &profile_editor_t::choose}),
      has_password_(tr("kl.cfg.sec.access.active"), {this, &profile_editor_t::toggle_password}),
      set_password_(tr("kl.connect.share.set_passwd"), {this, &profile_editor_t::ask_for_password}, wide),
      enabled_(tr("kl.cfg.sec.perm.profile_enabled"), {this, &profile_editor_t::toggle_enabled}),
      port_(place.application.surroundings().ui), profiles_(place.settings, [this] {
          port_.post({this, &profile_editor_t::show});
      }) {
    choice_.ask_for(150);
    for (widget_t* const password : std::initializer_list<widget_t*>{&has_password_, &set_password_})
        password->set_visible(place.settings.is_on("kl.features.unattended")); // else none lets anybody in
    add(row({.spacing = 15},
            label(tr("kl.cfg.sec.perm.permission_profile"), {.font = "DejaVu Sans bold 10"}),
            grow(choice_)));
    if (accepts_)
        add(has_password_, indented(set_password_), enabled_, label(tr("kl.cfg.sec.perm.hint"), wrapped));
    for (const right_t& right : all_rights()) {
        const auto feature =
            std::ranges::find(features, right.permission, [](const auto& f) { return f.permission; });
        const bool is_there = feature == std::end(features) || place.settings.is_on(feature->key);
        if (right.text && is_there && (accepts_ || is_clipboard(right.permission)))
            add_right(right.permission);
    }
    port_.open();
    show();
}

profile_editor_t::~profile_editor_t() {
    port_.close();
}

void profile_editor_t::add_right(permission_id_t permission) {
    const right_t& right = right_of(permission);
    auto box = std::make_unique<check_box_t>(
        tr(right.text), [this, index = rights_.size()] { toggle_right(rights_[index]); });
    if (right.needs)
        add(indented(*box));
    else
        add(*box);
    rights_.push_back({permission, std::move(box)});
}

// --- What holds

void profile_editor_t::show() {
    names_ = profiles_.list_names(profile_filter_t::existing);
    actions_.clear();
    const bool can_name =
        place_.settings.read_bool("kl.security.permission_profiles.can_create").value_or(true);
    const auto offer = [this](bool is_there, const action_t& action) {
        if (is_there && !place_.is_locked)
            actions_.push_back(action);
    };
    const bool has_own = !profiles_.editable_names().is_empty();
    offer(can_name, {"kl.cfg.sec.perm.profile.add", &profile_editor_t::add_profile});
    offer(has_own, {"kl.cfg.sec.perm.profile.remove", &profile_editor_t::remove_profile});
    offer(has_own && can_name, {"kl.cfg.sec.perm.profile.rename", &profile_editor_t::rename_profile});
    string_array_t texts = profile_choices(names_, translations());
    for (const action_t& action : actions_)
        texts.push(tr(action.text));
    choice_.set_texts(texts);
    show_profile();
}

void profile_editor_t::show_profile() {
    selected_ = selected();
    choice_.choose(static_cast<uint32_t>(std::ranges::find(names_, selected_) - names_.begin()));
    const permission_profile_t profile = read(selected_);
    const bool is_open = !place_.is_locked;
    const string_t why = locked_setting_text(profile.password_fixed, is_open);
    has_password_.set_on(profile.has_password());
    has_password_.set_enabled(why.is_empty());
    has_password_.set_tooltip(why);
    set_password_.set_enabled(why.is_empty() && profile.has_password());
    set_password_.set_tooltip(why);
    enabled_.set_on(profile.is_enabled());
    enabled_.set_enabled(is_open && !profile.enabled_fixed);
    for (const right_box_t& right : rights_) {
        const auto needs = right_of(right.permission).needs;
        right.box->set_on(profile.has(right.permission));
        right.box->set_enabled(is_open && profile.is_enabled() && !profile.value_fixed[right.permission] &&
                               (!needs || profile.has(*needs)));
    }
}

permission_profile_t profile_editor_t::read(const string_t& name) const {
    try {
        return profiles_.get(name);
    } catch (const strconv_exception_t&) { // something in it is no value: it grants nothing, as in a session
        return permission_profile_t();
    }
}

void profile_editor_t::select(const string_t& name) {
    selected_ = name;
    show();
}

void profile_editor_t::choose() {
    const uint32_t index = choice_.chosen().value_or(0);
    if (index < names_.count())
        return select(names_.at(index));
    const action_t action = actions_.at(index - names_.count());
    select(profile_default);
    (this->*action.run)();
}

// --- What the user changes

void profile_editor_t::set_password(const string_t& profile, const string_t& password) {
    profiles_.set_password(profile, password);
    if (password.is_empty())
        drop_second_factor();
    select(profile);
}

// Without a password there is nothing that it could add to. A profile that is off keeps its own.
void profile_editor_t::drop_second_factor() {
    if (!profiles_.has_passwords(profile_filter_t::existing))
        two_factor_key_store(place_.settings, {});
}

bool profile_editor_t::can_set_password() const {
    return !read(selected()).password_fixed;
}

void profile_editor_t::ask_for_password() {
    if (!can_set_password())
        return;
    string_array_t names; // of those that can have another one
    for (const string_t& name : names_) {
        if (!read(name).password_fixed)
            names.push(name);
    }
    const auto answered = [this](const new_password_dialog_t::answer_t& answer) {
        if (answer.password.is_empty())
            show();
        else
            set_password(answer.profile, answer.password);
    };
    const uint32_t index = static_cast<uint32_t>(std::ranges::find(names, selected()) - names.begin());
    place_.dialogs.show_dialog(std::make_unique<new_password_dialog_t>(place_, names, index, answered));
}

void profile_editor_t::toggle_password() {
    const bool is_wanted = has_password_.is_on();
    show_profile(); // nothing has changed yet, and the dialog can go without an answer
    if (is_wanted)
        ask_for_password();
    else
        set_password(selected(), {});
}

void profile_editor_t::toggle_enabled() {
    permission_profile_t profile = unset_permission_profile();
    profile.enabled = enabled_.is_on() ? permission_value_t::on : permission_value_t::off;
    profiles_.save_flags(selected(), profile);
    show();
}

void profile_editor_t::toggle_right(const right_box_t& right) {
    permission_profile_t profile = profiles_.get(selected());
    profile.values[right.permission] = right.box->is_on() ? permission_value_t::on : permission_value_t::off;
    for (const right_t& other : all_rights()) {
        if (other.needs == right.permission && !right.box->is_on())
            profile.values[other.permission] = permission_value_t::off;
    }
    profile.values[permission_id_t::sas] = permission_value_t::off; // nobody is asked for it
    permission_profile_t stored = profile;
    for (const permission_id_t permission : all_permissions) {
        if (stored.value_fixed[permission]) // what was set before counts again once nobody fixes it
            stored.values[permission] = permission_value_t::unset;
    }
    profiles_.save_permissions(selected(), stored);
    if (!accepts_ && selected() == profile_default) { // then they are about what the own sessions give away
        const auto store = [&](const char* key, permission_id_t permission) {
            place_.settings.write(layer_id_t::system, key, profile.has(permission) ? "1" : "0");
        };
        store("kl.security.frontend_clipboard", permission_id_t::clipboard);
        store("kl.security.frontend_clipboard_files", permission_id_t::clipboard_files);
    }
    show();
}

void profile_editor_t::add_profile() {
    const auto apply = [this](uint32_t /*chosen*/, const string_t& name) {
        const profile_name_check_t check = profiles_.validate_profile_name(name, &translations());
        if (!check.ok)
            return check.message;
        profiles_.create(name);
        select(view_trim(name));
        return string_t();
    };
    place_.dialogs.show_dialog(std::make_unique<profile_dialog_t>(
        profile_dialog_t::question_t{.title = tr("kl.cfg.sec.perm.profile.add"),
                                     .confirm = tr("kl.cfg.sec.perm.profile.add.button"),
                                     .names = {},
                                     .apply = apply}));
}

void profile_editor_t::rename_profile() {
    const string_array_t names = profiles_.editable_names();
    const auto apply = [this, names](uint32_t chosen, const string_t& name) {
        const profile_name_check_t check = profiles_.validate_profile_name(name, &translations());
        if (!check.ok)
            return check.message;
        profiles_.rename(names.at(chosen), name);
        select(view_trim(name));
        return string_t();
    };
    place_.dialogs.show_dialog(std::make_unique<profile_dialog_t>(
        profile_dialog_t::question_t{.title = tr("kl.cfg.sec.perm.profile.rename"),
                                     .confirm = tr("kl.cfg.sec.perm.profile.rename.button"),
                                     .names = profile_choices(names, translations()),
                                     .apply = apply}));
}

void profile_editor_t::remove_profile() {
    const string_array_t names = profiles_.editable_names();
    const auto apply = [this, names](uint32_t chosen, const string_t& /*name*/) {
        if (!profiles_.remove(names.at(chosen)))
            return tr("kl.cfg.sec.perm.profile.error.not_removed");
        drop_second_factor();
        select(profile_default);
        return string_t();
    };
    place_.dialogs.show_dialog(std::make_unique<profile_dialog_t>(
        profile_dialog_t::question_t{.title = tr("kl.cfg.sec.perm.profile.remove"),
                                     .confirm = tr("kl.cfg.sec.perm.profile.remove.button"),
                                     .names = profile_choices(names, translations()),
                                     .asks_for_name = false,
                                     .apply = apply}));
}

} // namespace app
