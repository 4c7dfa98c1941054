// Which programs have a file open, for messages about a file that is in use.
#pragma once

#include <string>

namespace platform {
inline namespace quennel {

// "in use by till (process 4711)", with all of them; "in use by this program" for its own part.
// Programs of other users stay unknown: "in use by another program".
std::string DescribeUsers(const std::string& file);

}  // namespace quennel
}  // namespace platform
