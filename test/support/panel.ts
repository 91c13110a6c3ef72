import { Variant } from "@jellybrick/dbus-next";
import { expect, onTestFinished } from "vitest";
import { SessionBus } from "#platform/linux/session-bus.ts";

const WATCHER = "org.kde.StatusNotifierWatcher";
export type PanelLine = [id: number, properties: Record<string, Variant>, lines: Variant<PanelLine>[]];

/** A panel that begins on this computer: icons register with it, and it asks them what they show. */
export async function openPanel() {
  const bus = await SessionBus.connect();
  onTestFinished(() => bus.end());
  const icons: string[] = [];
  bus.answer("/StatusNotifierWatcher", (_, member, body) => {
    if (member === "Get") return { signature: "v", body: [new Variant("b", true)] };
    icons.push(body[0] as string);
    return { signature: "", body: [] };
  });
  await bus.own(WATCHER);
  await expect.poll(() => icons.length).toBe(1);
  const [to = ""] = icons;
  const ask = (path: string, from: string, member: string, signature: string, ...body: unknown[]) =>
    bus.call({ to, path, interface: from, member, signature, body });
  const menu = (member: string, signature: string, ...body: unknown[]) =>
    ask("/MenuBar", "com.canonical.dbusmenu", member, signature, ...body);
  return {
    property: async (name: string) => {
      const asked = ["org.kde.StatusNotifierItem", name];
      const [{ value }] = (await ask(
        "/StatusNotifierItem",
        "org.freedesktop.DBus.Properties",
        "Get",
        "ss",
        ...asked,
      )) as [Variant];
      return value;
    },
    click: () => ask("/StatusNotifierItem", "org.kde.StatusNotifierItem", "Activate", "ii", 0, 0),
    lines: async () =>
      ((await menu("GetLayout", "iias", 0, -1, [])) as [number, PanelLine])[1][2].map(({ value }) => value),
    press: (id: number) => menu("Event", "isvu", id, "clicked", new Variant("s", ""), 0),
    close: () => bus.end(),
  };
}
