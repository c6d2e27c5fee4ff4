// Writes numbered records: log_writer_helper <file> <role> <records>

#include <cstdlib>

#include "base/errors/log.h"

int main(int, char** arguments) {
    const base::log_source_t log("writer");
    base::log_set_file_path(arguments[1]);
    base::log_set_role(arguments[2]);
    for (int i = 0, count = std::atoi(arguments[3]); i < count; ++i)
        base::log_write_l6(log, "record %i end", i);
    return 0;
}
