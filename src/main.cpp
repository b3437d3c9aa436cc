#include "tool/credtable.h"

int main(int argc, char **argv) { return credtable_main(argc, argv); }
