#pragma once
// The pid file of a program that runs once: it holds the process id and is locked by the process.
#include <string>
#include <sys/types.h>

pid_t pidfile_pid(const std::string &program);   // of the running instance, else 0
void pidfile_create(const std::string &program); // ends the process when one is running already
void pidfile_unlink();                           // removes the file that this process made
