#include <algorithm>

#include "app/program.h"
#include "config/translations.h"
#include "ipc/test_client.h"
#include "roster/alias_service.h"
#include "session/service/service_records.h"
#include "test_relay.h"

namespace app {
namespace {

struct speaker_t {
    person_t& person;
    const char* locale;
    const char* alias;
    const translations_t texts;

    void open_window() {
        std::vector<std::string> environment = person.environment();
        for (const std::string variable : {"LC_ALL=", "LANGUAGE="})
            environment.push_back(variable);
        environment.push_back("LANG=" + std::string(locale));
        window.emplace(person.machine.start(
            {.arguments = {PROGRAM}, .environment = environment, .user_id = test_machine_t::anna}));
        person.desktop.wait_for(text("kl.connect.connect"));
        child_process_t chooses = person.machine.run([alias = string_t(alias)] {
            become_user(test_machine_t::anna);
            log_nowhere();
            set_own_version(); // it finds the service by that
            test_client_t client(string_t("/run/user/1001/kelvane"));
            client.records().add<ipc::alias_chosen_t>();
            client.hello(ipc::role_t::frontend);
            ipc::choose_alias_t wish;
            wish.alias = alias;
            EXPECT_TRUE(eventually([&] { // once the relay can be reached
                client.send(wish);
                while (client.is_connected()) {
                    if (const auto answer = packet_cast<ipc::alias_chosen_t>(client.receive()))
                        return answer->alias == alias;
                }
                return false;
            }));
        });
        EXPECT_EQ(chooses.wait(), 0);
    }
    std::string text(const char* key) const { return texts.translate_key(key).c_str(); }

    std::optional<child_process_t> window = {};
};

// Where "I" has other small letters, and where nothing is written in Latin ones.
TEST_F(machines_test_t, finds_an_alias_in_any_language) {
    relayed_pair_t pair;
    speaker_t turk{pair.viewer, "tr_TR.UTF-8", "izmir-pc@kl", translations_t("tr")};
    speaker_t japanese{pair.host, "ja_JP.UTF-8", "niigata-pc@kl", translations_t("ja")};
    turk.open_window();
    japanese.open_window();
    const auto call = [](const speaker_t& one, const char* typed, const speaker_t& other) {
        test_desktop_t& desktop = one.person.desktop;
        const rect_t hint = desktop.wait_for(one.text("kl.connect.connect.help")).place;
        desktop.click(point_t{hint.left + 20, hint.bottom + 20});
        desktop.type(typed);
        desktop.press("Return");
        other.person.desktop.click(other.text("kl.accept.btn.accept"));
    };
    call(turk, "NIIGATA-PC@KL", japanese);
    turk.person.desktop.wait_for(turk.text("kl.menu.action.tooltip"));
    call(japanese, "IZMIR-PC@KL", turk);
    japanese.person.desktop.wait_for(japanese.text("kl.menu.action.tooltip"));
    for (const speaker_t* const speaker : {&turk, &japanese}) {
        const std::string other = speaker == &turk ? "niigata-pc@kl" : "izmir-pc@kl";
        std::string files;
        EXPECT_TRUE(eventually([&] { // a window saves on a thread of its own
            files = speaker->person.machine.output("cat ~/.kelvane/*.conf", test_machine_t::anna);
            return files.find("\nkl.roster.items=" + other) != std::string::npos;
        }));
        EXPECT_TRUE(std::ranges::all_of(files, [](char c) { return c == '\n' || (c >= ' ' && c <= '~'); }))
            << files;
    }
}

} // namespace
} // namespace app
