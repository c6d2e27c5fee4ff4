// Runs the benchmarks of one program. Those named "something/ours" and "something/plain" are run in turns,
// and how they compare is printed in the end, from the median run of each.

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
            times_[run.run_name.function_name].push_back(run.GetAdjustedRealTime());
        }
    }

    void Finalize() override {
        for (auto& [name, ours] : times_) {
            const size_t end = name.rfind("/ours");
            const auto plain = end == name.npos ? times_.end() : times_.find(name.substr(0, end) + "/plain");
            if (plain != times_.end())
                std::printf("%-40s takes %5.2f times the plain one's time\n",
                            name.substr(0, end).c_str(),
                            median(ours) / median(plain->second));
        }
    }

private:
    static double median(std::vector<double>& times) {
        const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
        std::nth_element(times.begin(), middle, times.end());
        return *middle;
    }

    std::map<std::string, std::vector<double>> times_;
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
