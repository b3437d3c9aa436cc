// The least that a process costs: benchmarks take its time off those of others.
int main() {}
