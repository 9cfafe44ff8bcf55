#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/module/Session.h"

namespace qor {

inline constexpr char kInvalid[] = "-32602 Invalid Parameter(s)";
inline constexpr char kNotInitialized[] = "-32001 DataCollection not initialized";

struct Exchange {
  const char* method;
  std::string params;
  std::string error;  // empty for a success
};

// Sends the requests one after the other.
inline void ExpectAnswers(Session& session, const std::vector<Exchange>& exchanges) {
  for (const Exchange& each : exchanges)
    EXPECT_EQ(session.ErrorOf(each.method, Json(each.params)), each.error)
        << each.method << " " << each.params;
}

}  // namespace qor
