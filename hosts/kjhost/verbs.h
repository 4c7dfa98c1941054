// The verbs of kjhost, each in the file of its name. They get the arguments after the verb, write
// to the standard output, and throw Failure.
#pragma once

#include "font_host.h"

namespace kjhost {

void List(const FontHost& host, Arguments arguments);
void Glyphs(const FontHost& host, Arguments arguments);
void Outline(const FontHost& host, Arguments arguments);
void Draw(const FontHost& host, Arguments arguments);
// These two are in postscript.cpp.
void Print(const FontHost& host, Arguments arguments);
void Download(const FontHost& host, Arguments arguments);

}  // namespace kjhost
