// Runs the benchmarks of one program. Those named "something/ours" and "something/plain" are run in turns,
// and how they compare is printed in the end, from the best run of each.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

namespace {

class ratio_reporter_t : public benchmark::ConsoleReporter {
public:
    void ReportRuns(const std::vector<Run>& runs) override {
        ConsoleReporter::ReportRuns(runs);
        for (const Run& run : runs) {
            if (run.run_type != Run::RT_Iteration || run.error_occurred)
                continue;
            double& best =
                best_.try_emplace(run.run_name.function_name, run.GetAdjustedRealTime()).first->second;
            best = std::min(best, run.GetAdjustedRealTime());
        }
    }

    void Finalize() override {
        for (const auto& [name, ours] : best_) {
            const size_t end = name.rfind("/ours");
            const auto plain = end == name.npos ? best_.end() : best_.find(name.substr(0, end) + "/plain");
            if (plain != best_.end())
                std::printf("%-40s takes %5.2f times the plain one's time\n",
                            name.substr(0, end).c_str(),
                            ours / plain->second);
        }
    }

private:
    std::map<std::string, double> best_;
};

} // namespace

int main(int count, char** arguments) {
    std::vector<char*> all(arguments, arguments + count);
    char interleaved[] = "--benchmark_enable_random_interleaving=true";
    char repetitions[] = "--benchmark_repetitions=5";
    char short_runs[] = "--benchmark_min_time=0.1";
    all.insert(all.begin() + 1,
               {interleaved, repetitions, short_runs}); // what the caller says comes later and holds
    count = static_cast<int>(all.size());
    benchmark::Initialize(&count, all.data());
    ratio_reporter_t reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    return 0;
}
