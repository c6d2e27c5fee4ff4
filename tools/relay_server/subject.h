#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "relay.h"

namespace relay_server {

// What computers ask the relay network for, sessions aside: address books, files, waking ... Each subject is
// a class in a file of subjects/, which nothing else names:
//
//   class online_states_t final : public subject_t {
//   public:
//       explicit online_states_t(relay_t& relay) : subject_t(relay) { answers(&online_states_t::tell); }
//
//   private:
//       result_t tell(client_t& client, const online_status_request_t& request,
//                     online_status_response_t& response);
//   };
//   const subject_t::entry_t<online_states_t> entry;
//
// Packets that have a row in subjects/unsupported.cpp lose it to the subject that answers them.
class subject_t {
public:
    virtual ~subject_t() = default;
    virtual void forget(const client_t& /*client*/) {} // which is leaving; it may be told twice
    // A line of the standard input. Returns what is wrong with it, or ""; nothing where it is for others.
    virtual std::optional<string_t> command(words_t /*words*/) { return {}; }

    template <class Subject>
    struct entry_t {
        entry_t() {
            makers().push_back([](relay_t& relay) -> std::unique_ptr<subject_t> {
                return std::make_unique<Subject>(relay);
            });
        }
    };
    static std::vector<std::unique_ptr<subject_t>> make_all(relay_t& relay);

protected:
    explicit subject_t(relay_t& relay) : relay_(relay) {}

    // The member gets each request of its type, fills in the answer, and returns its status. Nothing, as a
    // std::optional, means that it calls relay_t::answer() itself, later.
    template <class Subject, class Result, class Request, class Answer>
    void answers(Result (Subject::*member)(client_t&, const Request&, Answer&)) {
        relay_.add_service(
            Request::packet_info.type,
            {[]() -> ref_ptr<answer_packet_t> { return make_ref<Answer>(); },
             [this, member](client_t& client, const packet_t& request, answer_packet_t& answer) {
                 return std::optional<result_t>((static_cast<Subject*>(this)->*member)(
                     client, static_cast<const Request&>(request), static_cast<Answer&>(answer)));
             }});
    }

    relay_t& relay_;

private:
    using maker_t = std::unique_ptr<subject_t> (*)(relay_t&);
    static std::vector<maker_t>& makers();
};

} // namespace relay_server
