// For tests of failures: EXPECT_ERROR(7, array.GetAt(-1)).
#pragma once

#include <gtest/gtest.h>

#include "base/core/Error.h"

// Fails unless the statement raises a BVError with this code; 0 stands for no error.
#define EXPECT_ERROR(expectedCode, statement)  \
  EXPECT_EQ(static_cast<i32>(expectedCode), ({ \
              i32 raised_ = 0;                 \
              try {                            \
                statement;                     \
              } catch (const BVError& error) { \
                raised_ = error.GetCode();     \
              }                                \
              raised_;                         \
            }))
