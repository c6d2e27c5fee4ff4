#include "ui/whiteboard/whiteboard_parts.h"

#include "channels/whiteboard/whiteboard_pen.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/popup.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

class whiteboard_button_t final : public session_piece_t {
public:
    explicit whiteboard_button_t(whiteboard_pen_t& pen)
        : pen_(pen),
          button_({.drawing = {"pen_and_board", 20}}, [&pen] { pen.is_open() ? pen.close() : pen.open(); }) {
        button_.set_tooltip(tr("kl.menu.whiteboard.tooltip"));
        add(button_);
    }
    void refresh() override {
        set_visible(pen_.can_draw());
        button_.set_on(pen_.is_open());
    }

private:
    whiteboard_pen_t& pen_;
    icon_button_t button_;
};

class whiteboard_tools_t final : public session_piece_t {
public:
    explicit whiteboard_tools_t(whiteboard_pen_t& pen) : pen_(pen) {
        static constexpr struct {
            whiteboard_tool_t tool;
            const char *drawing, *tooltip;
        } choices[] = {
            {whiteboard_tool_t::control, "pointer", "kl.menu.whiteboard.none"},
            {whiteboard_tool_t::free_hand, "pen", "kl.menu.whiteboard.freehand"},
            {whiteboard_tool_t::line, "line", "kl.menu.whiteboard.line"},
            {whiteboard_tool_t::rectangle, "rectangle", "kl.menu.whiteboard.rect"},
            {whiteboard_tool_t::filled_rectangle, "rectangle_filled", "kl.menu.whiteboard.filledrect"},
            {whiteboard_tool_t::circle, "circle", "kl.menu.whiteboard.circ"},
            {whiteboard_tool_t::filled_circle, "circle_filled", "kl.menu.whiteboard.filledcirc"},
            {whiteboard_tool_t::filled_arrow, "arrow", "kl.menu.whiteboard.filledarrow"},
            {whiteboard_tool_t::erase, "eraser", "kl.menu.whiteboard.eraseshape"},
        };
        close_.set_tooltip(tr("kl.menu.whiteboard.close"));
        column_.add(close_);
        for (const auto& choice : choices) {
            tools_.push_back(
                {choice.tool,
                 std::make_unique<icon_button_t>(
                     app::tool(choice.drawing), group_, [&pen, &choice] { pen.choose_tool(choice.tool); })});
            tools_.back().button->set_tooltip(tr(choice.tooltip));
            column_.add(*tools_.back().button);
        }
        erase_all_.set_tooltip(tr("kl.menu.whiteboard.eraseall"));
        column_.add(erase_all_, color_);
        add(scroll_area(column_)); // a small laptop has no room for all
        set_visible(false);
    }
    void refresh() override {
        set_visible(pen_.is_open() && pen_.can_draw());
        for (const auto& [tool, button] : tools_) {
            if (tool == pen_.tool())
                button->set_on(true);
        }
    }

private:
    struct choice_t {
        whiteboard_tool_t tool;
        std::unique_ptr<icon_button_t> button;
    };

    whiteboard_pen_t& pen_;
    column_t column_{{.spacing = 5}};
    icon_button_t close_{app::tool("cross"), {&pen_, &whiteboard_pen_t::close}};
    radio_group_t group_;
    std::vector<choice_t> tools_;
    icon_button_t erase_all_{app::tool("erase_all"), {&pen_, &whiteboard_pen_t::erase_all}};
    color_choice_t color_{rgb(pen_.color().red, pen_.color().green, pen_.color().blue),
                          {&pen_, &whiteboard_pen_t::set_color}};
};

template <class Piece>
std::unique_ptr<session_piece_t> make(session_view_t& view) {
    whiteboard_pen_t* const pen = view.session().find<whiteboard_pen_t>();
    return pen ? std::make_unique<Piece>(*pen) : nullptr;
}

} // namespace

std::unique_ptr<session_piece_t> whiteboard_button(session_view_t& view) {
    return make<whiteboard_button_t>(view);
}
std::unique_ptr<session_piece_t> whiteboard_tools(session_view_t& view) {
    return make<whiteboard_tools_t>(view);
}

} // namespace app
