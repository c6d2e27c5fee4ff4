/*
 * Shows a form that edits the port rules for one peer in both directions, and a script beside
 * them. Each direction keeps its own list of rules, and every keystroke in a row goes straight
 * into that list, which then decides how the rows are coloured. After each change the editor calls
 * back to the dialog, which shows or hides the two warnings and decides whether Save can be
 * pressed. Nothing reaches the settings before Save, which writes both lists and the script as one
 * batch and closes.
 */
#include "ui/tunnels/tunnel_dialog.h"

#include <algorithm>

#include "base/text/display_text.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "tunnels/tunnel_script.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/text_area.h"
#include "ui/toolkit/toggle.h"

namespace app {

namespace {

using scope_t = tunnel_list_t::scope_t;

constexpr int32_t port_width = 84;
constexpr int32_t host_width = 170;
constexpr extent_t button_size = {150, 30};
constexpr text_style_t caption = {.font = "DejaVu Sans 9", .color = rule_grey};

// Empty text has to pass, since a field is empty before the first digit and again when it is
// cleared. Whether a rule is complete is asked elsewhere, by the dialog's check.
bool is_port_or_nothing(const string_t& text) {
    return text.is_empty() || tunnel_port_parse(text);
}

// One direction: a row for each rule, as the arrow points. The other computer is always on the right.
//
//   Tunnels for office
//   Local port     Remote host      Remote port
//   [ 8080 ]   ->  [ localhost  ]   [ 80 ]        x
//                                   [ Add tunnel ]
class tunnel_editor_t final : public column_t {
public:
    // Members are initialised in the order of their declaration, not of this list. The caption of
    // add_ comes from text(), which reads is_forward_, so is_forward_ must stay declared above
    // add_.
    tunnel_editor_t(const config_store_t& settings, tunnel_direction_t direction, const tunnel_peer_t& peer,
                    std::vector<uint16_t> taken_ports, callable_t<void()> changed, callable_t<void()> entered)
        : column_t({.spacing = 5}), rules(settings, direction, peer), peer_(peer),
          is_forward_(direction == tunnel_direction_t::forward), taken_ports_(std::move(taken_ports)),
          changed_(std::move(changed)), entered_(std::move(entered)),
          add_(text("kl.tcp_tunnel.add_fwd", "kl.tcp_tunnel.add_bwd"), {this, &tunnel_editor_t::add_rule}) {
        add(rows_, aligned(1, 0, add_));
        build();
    }

    // Relies on build() leaving at least one row, or front() would have nothing to refer to.
    void grab_focus() override { lines_.front()->port.grab_focus(); }

    // Public because the dialog asks both lists for gaps and conflicts, and saves them itself.
    tunnel_list_t rules;

private:
    // The widgets of one rule, with the scope and index that find the rule in the list. The index
    // holds only until a rule is removed, so the rows are then made anew. Each line lives behind a
    // unique_ptr, as its handlers keep a reference to it that has to survive the growth of lines_.
    struct line_t {
        scope_t scope;
        size_t index;
        entry_t port, host, other_port;
        image_t arrow;
        icon_button_t remove;

        line_t(scope_t its_scope, size_t its_index, const callable_t<void()>& entered,
               const callable_t<void()>& removed)
            : scope(its_scope), index(its_index), port({.size = {port_width, -1}}, entered),
              host({.size = {host_width, -1}}, entered), other_port({.size = {port_width, -1}}, entered),
              remove({.drawing = {"cross", 16}}, removed) {}
    };

    // New rules are kept under the alias if the peer has one, and under the ID otherwise. Rules
    // already stored under either are both shown.
    scope_t new_scope() const { return peer_.alias.is_empty() ? scope_t::id : scope_t::alias; }
    string_t text(const char* forward, const char* backward) const {
        return tr(is_forward_ ? forward : backward);
    }

    // Makes all rows anew from the list. No typed text is lost by that, as store() has already put
    // it there. The containers are emptied before the lines, so that no row still shows a widget
    // that is being destroyed.
    void build() {
        if (rules.rules(scope_t::alias).empty() && rules.rules(scope_t::id).empty())
            rules.set(new_scope(), 0, {}); // there is always a row to fill in
        rows_.clear();
        lines_.clear();
        for (const scope_t scope : {scope_t::alias, scope_t::id}) {
            const auto& all = rules.rules(scope);
            if (all.empty())
                continue;
            const string_t name = scope == scope_t::alias ? peer_.alias : format_thousands(peer_.id);
            rows_.add(label(
                string_format(
                    runtime_format(text("kl.tcp_tunnel.rules_for_fwd", "kl.tcp_tunnel.rules_for_bwd")), name),
                {.is_cut = true}));
            auto cells = grid({.columns = 5});
            // Both directions use the same three fields, but in another order. A rule of 8080,
            // localhost and 80 reads "8080 -> localhost 80" forward, and "localhost 80 <- 8080"
            // backward. The port where the tunnel begins is thus local_port in both cases, though
            // backward its caption says remote. The captions pass through here too, so that they
            // stay above their fields.
            const auto add_cells =
                [&](child_t port, child_t arrow, child_t host, child_t other_port, child_t remove) {
                    if (is_forward_)
                        cells->add(std::move(port), std::move(arrow), std::move(host), std::move(other_port));
                    else
                        cells->add(std::move(host), std::move(other_port), std::move(arrow), std::move(port));
                    cells->add(std::move(remove));
                };
            add_cells(label(text("kl.tcp_tunnel.local_port", "kl.tcp_tunnel.remote_port"), caption),
                      label(""),
                      label(text("kl.tcp_tunnel.remote_host", "kl.tcp_tunnel.local_host"), caption),
                      label(text("kl.tcp_tunnel.remote_port", "kl.tcp_tunnel.local_port"), caption),
                      label(""));
            for (size_t index = 0; index < all.size(); ++index) {
                line_t& line = add_line(scope, index, all[index]);
                add_cells(line.port, centered(line.arrow), line.host, line.other_port, centered(line.remove));
            }
            rows_.add(std::move(cells));
        }
        // Only now, as it goes over all rows of both scopes.
        mark();
    }

    // The new index is one past the last: with two rules in the scope, 0 and 1, it is 2.
    void add_rule() {
        const size_t index = rules.rules(new_scope()).size();
        rules.set(new_scope(), index, {});
        build();
        // The rows are new objects since build(), so the one to focus is looked up. Both scopes
        // count from 0, so the index alone could match two rows. The focus goes to the leftmost
        // field, which is the host when the arrow points left.
        for (const auto& line : lines_) {
            if (line->scope == new_scope() && line->index == index)
                (is_forward_ ? line->port : line->host).grab_focus();
        }
        // Building doesn't tell the dialog, so its warnings would be out of date without this.
        changed_();
    }
    // Both arguments are copies, so they outlast the row they came from. The rules behind the
    // removed one move up, and only a rebuild gives their rows and buttons the right index. If it
    // was the last rule of both scopes, build() puts an empty one in its place.
    void remove_rule(scope_t scope, size_t index) { // and with it the button that was clicked
        rules.remove(scope, index);
        build();
        add_.grab_focus(); // a field that had it has gone, and Escape with it
        changed_();
    }

    line_t& add_line(scope_t scope, size_t index, const tunnel_rule_t& rule) {
        lines_.push_back(std::make_unique<line_t>(
            scope, index, entered_, [this, scope, index] { remove_rule(scope, index); }));
        line_t& line = *lines_.back();
        // The texts are set before on_change is connected, so filling a row can't reach store().
        // Otherwise the first of them could write back a rule that has its port but not yet the
        // rest, over the very rule that is being read.
        line.port.set_text(rule.local_port);
        line.host.set_text(rule.host);
        line.other_port.set_text(rule.remote_port);
        name_field(line.port, text("kl.tcp_tunnel.local_port", "kl.tcp_tunnel.remote_port"));
        name_field(line.host, text("kl.tcp_tunnel.remote_host", "kl.tcp_tunnel.local_host"));
        name_field(line.other_port, text("kl.tcp_tunnel.remote_port", "kl.tcp_tunnel.local_port"));
        name_field(line.remove, tr("kl.abook.menu.remove"));
        line.port.accept_only(is_port_or_nothing);
        line.host.accept_only([](const string_t& typed) { return tunnel_host_is_valid(typed); });
        line.other_port.accept_only(is_port_or_nothing);
        for (entry_t* const entry : {&line.port, &line.host, &line.other_port}) {
            // Full-width digits, as some input methods write them, become plain ones and so count
            // as a port.
            entry->replace_input(utf8_plain);
            entry->on_change([this, &line] { store(line); });
        }
        return line;
    }

    // Writes the whole rule from its three fields, whichever of them changed. The conflict flag
    // isn't set here: mark() reads it back from the list. It repaints all rows, as a new port in
    // one can begin or end a conflict in another.
    void store(const line_t& line) {
        tunnel_rule_t rule;
        rule.local_port = line.port.text();
        rule.host = line.host.text();
        rule.remote_port = line.other_port.text();
        rules.set(line.scope, line.index, std::move(rule));
        mark();
        changed_();
    }

    // A conflict goes before a taken port, so a rule with both is red, though its tooltip still
    // tells of the taken port. A port that is empty or doesn't parse counts as free.
    void mark() {
        for (const auto& line : lines_) {
            const tunnel_rule_t& rule = rules.rules(line->scope)[line->index];
            const auto port = tunnel_port_parse(rule.local_port);
            const bool is_taken = port && std::ranges::find(taken_ports_, *port) != taken_ports_.end();
            const color_t color = rule.is_in_conflict ? alert_red : is_taken ? warning_amber : color_t{};
            const color_t frame = color == color_t{} ? frame_grey : color;
            // A conflict concerns the whole rule and frames all three fields, a taken port only
            // its own. If 8080 is taken and there is no conflict, its field and the arrow are
            // amber and the other two fields stay grey.
            for (entry_t* const entry : {&line->port, &line->host, &line->other_port})
                entry->set_frame_color(rule.is_in_conflict || entry == &line->port ? frame : frame_grey);
            line->port.set_tooltip(is_taken ? tr("kl.tcp_tunnel.taken.title") : string_t());
            line->arrow.set(
                {is_forward_ ? "arrow_right" : "arrow_left", 16, color == color_t{} ? rule_grey : color});
        }
    }

    const tunnel_peer_t peer_;
    const bool is_forward_;
    const std::vector<uint16_t> taken_ports_;
    const callable_t<void()> changed_, entered_;
    column_t rows_{{.spacing = 5}};
    std::vector<std::unique_ptr<line_t>> lines_;
    button_t add_;
};

// A box that opens a text and a second box below it. Clearing it only hides them: script() still
// returns the text, marked as not enabled, so it is there again when the box is next ticked.
class script_editor_t final : public column_t {
public:
    script_editor_t(const tunnel_script_t& script, callable_t<void()> opened)
        : column_t({.spacing = 5}), opened_(std::move(opened)) {
        enabled_.set_on(script.is_enabled);
        text_.set_text(script.text);
        in_terminal_.set_on(script.is_in_terminal);
        name_field(text_, tr("kl.tcp_tunnel.enable_script"));
        add(enabled_, text_, in_terminal_);
        show_text();
    }
    tunnel_script_t script() const {
        return {.is_enabled = enabled_.is_on(), .text = text_.text(), .is_in_terminal = in_terminal_.is_on()};
    }

private:
    void show_text() { // it stays, also while it doesn't show
        text_.set_visible(enabled_.is_on());
        in_terminal_.set_visible(enabled_.is_on());
    }

    const callable_t<void()> opened_;
    // The order matters: the text must be visible before it can be scrolled to and take the focus.
    // The dialog passes in the scrolling, as the scroll area belongs to it.
    check_box_t enabled_{tr("kl.tcp_tunnel.enable_script"), [this] {
                             show_text();
                             if (enabled_.is_on()) {
                                 opened_();
                                 text_.grab_focus();
                             }
                         }};
    text_area_t text_{{.font = "monospace"}};
    check_box_t in_terminal_{tr("kl.tcp_tunnel.script_in_terminal")};
};

// Joins two rule editors and the script in one scroll area, with the warnings below it, where they
// stay in view. The mode decides the title, the second button, whether Escape closes and how
// strict Save is.
class tunnel_dialog_t final : public dialog_t {
public:
    tunnel_dialog_t(config_store_t& settings, const tunnel_peer_t& peer, tunnel_dialog_mode_t mode,
                    const taken_ports_t& taken_ports)
        : dialog_t({.drawing = {"tunnel", 48, strong_blue},
                    .title = tr(mode == tunnel_dialog_mode_t::resolve ? "kl.tcp_tunnel.resolve"
                                                                      : "kl.tcp_tunnel.setup"),
                    .width = 560,
                    .is_form = true}),
          settings_(settings), peer_(peer), mode_(mode),
          forward_(settings, tunnel_direction_t::forward, peer, taken_ports.here,
                   {this, &tunnel_dialog_t::check}, {this, &tunnel_dialog_t::enter}),
          backward_(settings, tunnel_direction_t::backward, peer, taken_ports.there,
                    {this, &tunnel_dialog_t::check}, {this, &tunnel_dialog_t::enter}),
          cancel_(
              tr(mode == tunnel_dialog_mode_t::resolve ? "kl.tcp_tunnel.proceed" : "kl.tcp_tunnel.cancel"),
              {this, &dialog_t::close}, {.size = button_size}) {
        // Where the feature is off the editor is hidden, and save() then leaves the stored script
        // as it is.
        script_.set_visible(settings.is_on("kl.features.tcp_tun_script"));
        rules_.set_size({-1, 318});
        set_content(rules_, duplicates_, incomplete_);
        set_buttons(save_, cancel_);
        // When conflicts have to be resolved Escape gets no handler, so the choice is left to the
        // buttons.
        if (mode == tunnel_dialog_mode_t::set_up)
            on_escape({this, &dialog_t::close});
        on_return({this, &tunnel_dialog_t::enter});
        // The editors don't call back while they are built, so the first state of the warnings and
        // of Save is set here.
        check();
    }
    void grab_focus() override { forward_.grab_focus(); }

private:
    // While setting up, gaps and conflicts only warn and Save stays enabled. To resolve, both must
    // be gone: two rules from port 8080 show the red text in either mode, but disable Save only in
    // this one.
    void check() {
        const bool has_incomplete = forward_.rules.has_incomplete() || backward_.rules.has_incomplete();
        const bool has_conflicts = forward_.rules.has_conflicts() || backward_.rules.has_conflicts();
        incomplete_.set_visible(has_incomplete);
        duplicates_.set_visible(has_conflicts);
        save_.set_enabled(mode_ == tunnel_dialog_mode_t::set_up || (!has_incomplete && !has_conflicts));
    }
    // By Return, which some press to get to the next field.
    void enter() {
        // Stricter than the button, which saves incomplete rules while setting up. After "8080"
        // and Return the other port is still empty, so nothing happens. Once 80 stands there,
        // Return saves.
        if (save_.is_enabled() && !incomplete_.is_visible())
            save();
    }
    // The inner block ends the batch before the dialog closes.
    void save() {
        {
            const config_batch_t batch(settings_); // or the session would begin anew for each
            forward_.rules.save(settings_);
            backward_.rules.save(settings_);
            if (script_.is_visible())
                script_.script().save(settings_, peer_);
        }
        close();
    }

    config_store_t& settings_;
    const tunnel_peer_t peer_;
    const tunnel_dialog_mode_t mode_;
    label_t incomplete_{tr("kl.tcp_tunnel.empty_ports"), {.color = warning_amber, .wraps = true}};
    label_t duplicates_{tr("kl.tcp_tunnel.duplicates"), {.color = alert_red, .wraps = true}};
    tunnel_editor_t forward_, backward_;
    // Declared after the settings and the peer, which it loads from. Its callback names rules_,
    // which is declared below, but runs only when the box is ticked.
    script_editor_t script_{tunnel_script_t::load(settings_, peer_), [this] { rules_.scroll_to_end(); }};
    // Has to come after the three editors it is filled with.
    scroll_area_t rules_{
        column({.spacing = 15, .border = 5, .panel = {.background = white}}, forward_, backward_, script_)};
    button_t save_{
        tr("kl.tcp_tunnel.save"), {this, &tunnel_dialog_t::save}, filled(accept_green, button_size)};
    button_t cancel_;
};

} // namespace

// The dialog refers to the settings, which must outlive it, but copies the peer and the ports, so
// the default argument may be a temporary.
std::unique_ptr<dialog_t> tunnel_dialog(config_store_t& settings, const tunnel_peer_t& peer,
                                        tunnel_dialog_mode_t mode, const taken_ports_t& taken_ports) {
    return std::make_unique<tunnel_dialog_t>(settings, peer, mode, taken_ports);
}

} // namespace app
