// DORWIN32.EXE. docs/setup-packages.md tells how it is used.

#include "setup_app.h"
#include "standard_streams.h"

int main(int argc, char** argv) {
  platform::OccupyStandardStreams();
  return dorwin::CSetupApp({argv + 1, argv + argc}).Main();
}
