#include "base/data_blob.h"

#include <gtest/gtest.h>

TEST(DataBlob, ClearsWhatIsThere) {
    DATA_BLOB blob{1, 2}, empty;
    data_blob_clear(blob);
    EXPECT_EQ(blob, DATA_BLOB(2));
    data_blob_clear(empty); // it may have no memory at all
    EXPECT_TRUE(empty.empty());
}
