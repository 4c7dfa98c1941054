// A shot against a blue wall, keyed over a landscape by kvxhost.

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <string>

#include "png_file.h"
#include "studio_shot.h"

int main(int, char** words) {
  const std::string folder = words[1];
  const std::string shot = folder + "/keying_shot.png";
  const std::string background = folder + "/keying_background.png";
  try {
    const StudioShot studio = DrawStudioShot(1280, 720);
    WritePng(shot, studio.frame);
    WritePng(background, studio.background);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
  // The clean-up takes out the noise that the key sees in the wall, and no more.
  const std::string command = "kvxhost --background " + background +
                              " --set Cleanup=1 --set CUThreshold=190 --set CleanUp=450 -o " +
                              folder + "/keyed " + shot;
  std::printf("%s\n", command.c_str());
  std::fflush(stdout);
  if (std::system(command.c_str()) != 0) return 1;
  std::printf("Compare %s with %s/keyed/keying_shot.png.\n", shot.c_str(), folder.c_str());
  return 0;
}
