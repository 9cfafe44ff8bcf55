#include <gmock/gmock.h>

#include <cstdlib>

int main(int argc, char** argv) {
  // No test reaches the machine's own devices or bus. Those that run behind a rig undo this.
  setenv("QOR_NO_HARDWARE", "1", 1);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
