// DORWIN32.EXE. docs/setup-packages.md tells how it is used.

#include "setup_app.h"

int main(int argc, char** argv) { return dorwin::CSetupApp({argv + 1, argv + argc}).Main(); }
