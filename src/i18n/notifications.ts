import { bringTexts } from "./index.ts";
import notifications from "./locales/en/notifications.json" with { type: "json" };

await bringTexts("notifications", notifications);

export * from "./index.ts";
