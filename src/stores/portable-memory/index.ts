export { startMemory } from "./start.ts";
export { usePortableMemoryStore } from "./store.ts";
