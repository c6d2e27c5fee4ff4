#include "roster/wake_group.h"

#include <algorithm>
#include <functional>

#include "base/containers/string_lists.h"
#include "base/text/format.h"
#include "base/text/parse.h"

namespace app {

bool wake_group_parse(char_view_t text, array_t<uint32_t>& ids) {
    string_array_t pieces;
    string_split(text, pieces, ';', false);
    array_t<uint32_t> found;
    for (const string_t& piece : pieces) {
        uint32_t id = 0;
        if (!string_parse_uint32(piece, id))
            return false;
        found.push(id);
    }
    ids = std::move(found);
    return true;
}

string_t wake_group_text(const array_t<uint32_t>& ids) {
    string_t text;
    for (const uint32_t id : ids)
        text += (text.is_empty() ? "" : ";") + string_format("%u", id);
    return text;
}

wake_group_t::wake_group_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                           callable_t<void(result_t)> changed)
    : changed_(std::move(changed)), service_(service, ui),
      stored_(settings, layer_id_t::none, "kl.wol.group_sync", [this] {
          service_.post([this] {
              std::erase_if(changes_, &change_t::is_answered);
              changed_(result_success);
          });
      }) {
    service_.hear<ipc::wake_group_changed_t>([this](const auto& answer) { on_answer(answer->result); });
    service_.on_service([this] { // another one, which knows nothing of them
        if (std::erase_if(changes_, std::not_fn(&change_t::is_answered)) > 0)
            changed_(result_closed);
    });
}

void wake_group_t::on_answer(result_t result) { // they come in the order of the changes
    const auto change = std::ranges::find(changes_, false, &change_t::is_answered);
    if (change == changes_.end())
        return;
    change->is_answered = true;
    if (!result.is_success())
        changes_.erase(change);
    changed_(result);
}

array_t<uint32_t> wake_group_t::ids() const {
    array_t<uint32_t> ids;
    wake_group_parse(stored_.get(), ids);
    for (const change_t& change : changes_) {
        ids.remove(change.removed);
        if (change.added != 0 && std::ranges::find(ids, change.added) == ids.end())
            ids.push(change.added);
    }
    return ids;
}

void wake_group_t::change(uint32_t removed, uint32_t added) {
    ipc::change_wake_group_t change;
    if (removed != 0)
        change.removed.push(removed);
    if (added != 0)
        change.added.push(added);
    changes_.push_back({removed, added});
    service_.send(change);
}

} // namespace app
