import { bringTexts } from "./index.ts";
import meeting from "./locales/en/meeting.json" with { type: "json" };

await bringTexts("meeting", meeting);

export * from "./index.ts";
