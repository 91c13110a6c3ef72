import { bringTexts } from "./index.ts";
import chat from "./locales/en/chat.json" with { type: "json" };

await bringTexts("chat", chat);

export * from "./index.ts";
