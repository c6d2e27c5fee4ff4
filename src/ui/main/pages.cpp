/*
 * Makes the pages of the main window from a table that pairs each kind with a function creating
 * its page, so callers need not know the page classes.
 */
#include <algorithm>

#include "ui/main/alias_page.h"
#include "ui/main/welcome_page.h"
#include "ui/recordings/recordings_page.h"
#include "ui/roster/address_book_page.h"
#include "ui/settings/licences_tab.h"
#include "ui/settings/tab.h"

namespace app {

namespace {

struct page_row_t {
    main_page_kind_t kind;
    std::unique_ptr<page_t> (*make)(page_frame_t& frame);
};

// Gives every page class the same signature, as the table's function pointers need it. The class
// must be constructible from the frame alone.
template <class Page>
std::unique_ptr<page_t> make(page_frame_t& frame) {
    return std::make_unique<Page>(frame);
}

// One for each kind.
constexpr page_row_t rows[] = {
    {main_page_kind_t::welcome, make<welcome_page_t>},
    {main_page_kind_t::alias, make<alias_page_t>},
    {main_page_kind_t::settings, make<settings_tab_t>},
    {main_page_kind_t::licences, make<licences_tab_t>},
    {main_page_kind_t::address_book, make<address_book_page_t>},
    {main_page_kind_t::recordings, make<recordings_page_t>},
};

} // namespace

std::unique_ptr<page_t> make_page(main_page_kind_t kind, page_frame_t& frame) {
    // The kind must have a row: the result of the search is used without a check.
    return std::ranges::find(rows, kind, &page_row_t::kind)->make(frame);
}

bool offers_address_book(page_frame_t& frame) {
    return frame.application().surroundings().settings.is_on("kl.features.address_book");
}

} // namespace app
