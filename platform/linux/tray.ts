import { Variant } from "@jellybrick/dbus-next";
import type { Tray } from "../services.ts";
import type { Log } from "../shell.ts";
import { type Answer, SessionBus } from "./session-bus.ts";
import { TrayMenu } from "./tray-menu.ts";
import { trayPicture, type TrayPicture } from "../common/tray-picture.ts";

const ITEM = { path: "/StatusNotifierItem", name: "org.kde.StatusNotifierItem" };
const MENU = { path: "/MenuBar", name: "com.canonical.dbusmenu" };
const WATCHER = "org.kde.StatusNotifierWatcher";
const watcher = { to: WATCHER, path: "/StatusNotifierWatcher" };
const OWN_NAME = `${ITEM.name}-${process.pid}-1`;
const PROPERTIES = "org.freedesktop.DBus.Properties";

type Shown = Parameters<Tray["show"]>[0];

/** The icon in a panel of the desktop. It comes and goes with the panel, and returns when another one begins. */
export class LinuxTray implements Tray {
  readonly #name: string;
  readonly #log: Log;
  readonly #menu = new TrayMenu();
  #bus: SessionBus | undefined;
  #shown: Shown | undefined;
  #picture: TrayPicture | undefined;
  #hasPanel = false;

  constructor(name: string, log: Log, address?: string) {
    this.#name = name;
    this.#log = log;
    void this.#start(address).catch((error: unknown) =>
      log("warning", "[tray] there is none on this desktop", (error as Error).message),
    );
  }

  get visible(): boolean {
    return this.#hasPanel && this.#shown !== undefined;
  }

  show(tray: Shown): void {
    const before = this.#shown;
    this.#shown = tray;
    if (before?.icon !== tray.icon) {
      this.#picture = trayPicture(tray.icon);
      this.#bus?.tell(ITEM.path, ITEM.name, "NewIcon");
    }
    if (before?.tooltip !== tray.tooltip) {
      this.#bus?.tell(ITEM.path, ITEM.name, "NewToolTip");
      this.#bus?.tell(ITEM.path, ITEM.name, "NewTitle");
    }
    if (this.#menu.replace(tray.items)) {
      this.#bus?.tell(MENU.path, MENU.name, "LayoutUpdated", "ui", [this.#menu.revision, 0]);
    }
    if (!before) void this.#register();
  }

  hide(): void {
    this.#shown = undefined;
    this.#bus?.tell(ITEM.path, ITEM.name, "NewStatus", "s", ["Passive"]);
  }

  end(): void {
    const bus = this.#bus;
    this.#bus = undefined;
    bus?.end();
  }

  async #start(address: string | undefined): Promise<void> {
    const bus = await SessionBus.connect(address);
    bus.life.add(() => {
      if (this.#bus) this.#log("warning", "[tray] it is gone with the session bus");
      this.#bus = undefined;
      this.#hasPanel = false;
    });
    await bus.own(OWN_NAME);
    bus.answer(ITEM.path, (from, member, body) => this.#answerForItem(from, member, body));
    bus.answer(MENU.path, (from, member, body) =>
      from === PROPERTIES ? propertiesOf(menuProperties, member, body) : this.#menu.answer(member, body),
    );
    const rule = `type='signal',interface='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${WATCHER}'`;
    await bus.hear(rule, ({ member, body }) => {
      if (member !== "NameOwnerChanged" || body[0] !== WATCHER) return;
      if (body[2]) void this.#register();
      else this.#hasPanel = false;
    });
    await bus.hear(`type='signal',interface='${WATCHER}'`, ({ interface: from, member }) => {
      if (from === WATCHER && member.startsWith("StatusNotifierHost")) void this.#register();
    });
    this.#bus = bus;
    await this.#register();
  }

  async #register(): Promise<void> {
    const bus = this.#bus;
    if (!this.#shown || !bus) return;
    const told = { signature: "s", body: [OWN_NAME] };
    try {
      await bus.call({ ...watcher, interface: WATCHER, member: "RegisterStatusNotifierItem", ...told });
      const asked = { signature: "ss", body: [WATCHER, "IsStatusNotifierHostRegistered"] };
      const [answer] = await bus.call({ ...watcher, interface: PROPERTIES, member: "Get", ...asked });
      this.#hasPanel = answer instanceof Variant && answer.value === true;
    } catch {
      // There is no panel, or it has no place for icons. One that begins is heard of.
      this.#hasPanel = false;
    }
  }

  #answerForItem(from: string, member: string, body: unknown[]): Answer | undefined {
    if (from === PROPERTIES) return propertiesOf(this.#properties(), member, body);
    if (member === "Activate") this.#shown?.onClick?.();
    return ["Activate", "SecondaryActivate", "ContextMenu", "Scroll"].includes(member)
      ? { signature: "", body: [] }
      : undefined;
  }

  #properties(): Record<string, Variant> {
    const text = (value: string) => new Variant("s", value);
    const tooltip = this.#shown?.tooltip ?? this.#name;
    return {
      Category: text("ApplicationStatus"),
      Id: text(this.#name),
      Title: text(tooltip),
      Status: text(this.#shown ? "Active" : "Passive"),
      IconName: text(""),
      IconPixmap: new Variant("a(iiay)", this.#picture ? [this.#picture] : []),
      ToolTip: new Variant("(sa(iiay)ss)", ["", [], tooltip, ""]),
      ItemIsMenu: new Variant("b", this.#shown?.onClick === undefined),
      Menu: new Variant("o", MENU.path),
    };
  }
}

const menuProperties = {
  Version: new Variant("u", 3),
  Status: new Variant("s", "normal"),
  TextDirection: new Variant("s", "ltr"),
  IconThemePath: new Variant("as", []),
};

function propertiesOf(all: Record<string, Variant>, member: string, body: unknown[]): Answer | undefined {
  if (member === "GetAll") return { signature: "a{sv}", body: [all] };
  const value = member === "Get" ? all[body[1] as string] : undefined;
  return value && { signature: "v", body: [value] };
}
