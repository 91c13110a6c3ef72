import { Variant } from "@jellybrick/dbus-next";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { MenuItem } from "../services.ts";
import type { Answer } from "./session-bus.ts";

/** A menu that is open while a new one comes still has its lines, and each does what it says. */
const REMEMBERED = 1000;

type Properties = Record<string, Variant>;
type Line = { id: number; properties: Properties; lines: Line[] };
type Layout = [number, Properties, Variant[]];

/** The lines of a tray icon's menu as panels ask for them, each with a number of its own. */
export class TrayMenu {
  readonly #pressed = new BoundedMap<number, () => void>(REMEMBERED);
  readonly #lines = new BoundedMap<number, Line>(REMEMBERED);
  #items: readonly MenuItem[] | undefined;
  #last = 0;
  #root: Line = { id: 0, properties: {}, lines: [] };
  revision = 1;

  /** Answers whether it is another menu. */
  replace(items: readonly MenuItem[]): boolean {
    if (items === this.#items) return false;
    this.#items = items;
    this.revision++;
    const lines = items.map((item) => this.#lineOf(item));
    this.#root = { id: 0, properties: { "children-display": new Variant("s", "submenu") }, lines };
    return true;
  }

  answer(member: string, body: unknown[]): Answer | undefined {
    switch (member) {
      case "GetLayout": {
        const [id, depth] = body as [number, number];
        const line = this.#line(id);
        return line && { signature: "u(ia{sv}av)", body: [this.revision, layoutOf(line, depth)] };
      }
      case "GetGroupProperties": {
        const lines = (body[0] as number[]).flatMap((id) => this.#line(id) ?? []);
        return { signature: "a(ia{sv})", body: [lines.map(({ id, properties }) => [id, properties])] };
      }
      case "GetProperty": {
        const [id, name] = body as [number, string];
        const value = this.#line(id)?.properties[name];
        return value && { signature: "v", body: [value] };
      }
      case "Event":
        this.#happened(body as [number, string]);
        return { signature: "", body: [] };
      case "EventGroup":
        for (const event of body[0] as [number, string][]) this.#happened(event);
        return { signature: "ai", body: [[]] };
      case "AboutToShow":
        return { signature: "b", body: [false] };
      case "AboutToShowGroup":
        return { signature: "aiai", body: [[], []] };
      default:
        return undefined;
    }
  }

  #line(id: number): Line | undefined {
    return id === 0 ? this.#root : this.#lines.get(id);
  }

  #lineOf(item: MenuItem): Line {
    const line: Line = { id: ++this.#last, properties: propertiesOf(item), lines: [] };
    if (item.kind === "menu") line.lines = item.items.map((inner) => this.#lineOf(inner));
    if (item.kind === "item" && item.enabled !== false) this.#pressed.set(line.id, item.onClick);
    this.#lines.set(line.id, line);
    return line;
  }

  #happened([id, event]: [number, string, ...unknown[]]): void {
    if (event === "clicked") this.#pressed.get(id)?.();
  }
}

function propertiesOf(item: MenuItem): Properties {
  if (item.kind === "separator") return { type: new Variant("s", "separator") };
  return {
    // A single underline would mark the letter behind it as the line's key.
    label: new Variant("s", item.label.replaceAll("_", "__")),
    enabled: new Variant("b", item.kind === "menu" || item.enabled !== false),
    ...(item.kind === "menu" && { "children-display": new Variant("s", "submenu") }),
  };
}

/** A depth below zero means all of it. */
const layoutOf = ({ id, properties, lines }: Line, depth: number): Layout => [
  id,
  properties,
  depth === 0 ? [] : lines.map((line) => new Variant("(ia{sv}av)", layoutOf(line, depth - 1))),
];
