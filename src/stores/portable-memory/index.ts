export { startMemory } from "./start.ts";
export { allowCopies, syncNow } from "./trace.ts";
export { usePortableMemoryStore } from "./store.ts";
