#pragma once

// Goes into the background (when asked to fork, the parent ends with status 0), in a session of its
// own unless told not to, with "/dev/null" as standard input and output.
void become_daemon(bool do_fork, bool no_process_group);
