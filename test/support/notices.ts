import { onTestFinished } from "vitest";
import { SessionBus } from "#platform/linux/session-bus.ts";

const NAME = "org.freedesktop.Notifications";
const PATH = "/org/freedesktop/Notifications";

/** The part of a desktop that shows notices, until the test ends. */
export async function noticesForTest() {
  const bus = await SessionBus.connect();
  onTestFinished(() => bus.end());
  const shown: string[] = [];
  bus.answer(PATH, (_, member, body) => {
    switch (member) {
      case "GetCapabilities":
        return { signature: "as", body: [["body", "actions"]] };
      case "GetServerInformation":
        return { signature: "ssss", body: ["Desk", "Test", "1", "1.2"] };
      case "Notify":
        shown.push(body[3] as string);
        return { signature: "u", body: [shown.length] };
      default:
        return { signature: "", body: [] };
    }
  });
  await bus.own(NAME);
  const press = (id: number) => bus.tell(PATH, NAME, "ActionInvoked", "us", [id, "default"]);
  return { shown, press };
}
