export { startMemory } from "./start.ts";
export { syncNow } from "./trace.ts";
export { usePortableMemoryStore } from "./store.ts";
