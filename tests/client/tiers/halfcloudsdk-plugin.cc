// A cloud SDK that lacks a function.
extern "C" {
void initECClientGTrace(void*) {}
void* createECClient() { return nullptr; }
int getECObjectLocationInfo() { return 0; }
}
