#pragma once

// Releases the memory that the modules below and in this room keep for the life of the process.
void gfree_all();
