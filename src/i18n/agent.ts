import { bringTexts } from "./index.ts";
import agent from "./locales/en/agent.json" with { type: "json" };

await bringTexts("agent", agent);

export * from "./index.ts";
