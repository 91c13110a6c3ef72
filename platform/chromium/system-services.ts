import type { Idle, KeepAwake, Notifications } from "../services.ts";
import type { Off } from "../shell.ts";
import type { ChromiumShell } from "./chromium-shell.ts";
import {
  dismissNotification,
  idleState,
  keepAwake,
  maySleep,
  showNotification,
  type HelperEvent,
} from "./helper-world.ts";

type Heard<Kind extends HelperEvent["kind"]> = Extract<HelperEvent, { kind: Kind }>;

/** What the browser does for its extensions and so for the application: notifications, idle state, keeping awake. */
export function systemServices(chromium: ChromiumShell): {
  notifications: Notifications;
  idle: Idle;
  keepAwake: KeepAwake;
} {
  const hear = <Kind extends HelperEvent["kind"]>(kind: Kind, listener: (event: Heard<Kind>) => void): Off =>
    chromium.onHelper((event) => {
      if (event.kind === kind) listener(event as Heard<Kind>);
    });
  const held = { system: 0, display: 0 };
  const stayAwake = () => {
    const level = held.display ? "display" : held.system ? "system" : undefined;
    chromium.quietly(({ helper }) => (level ? helper.call(keepAwake, level) : helper.call(maySleep)));
  };
  // A new life of the browser knows nothing of what was asked before.
  hear("ready", () => {
    if (held.system || held.display) stayAwake();
  });
  return {
    notifications: {
      show: async ({ id, title, body, buttons = [], silent = false, icon = CLEAR_PICTURE }) => {
        const options = {
          type: "basic",
          iconUrl: `data:image/png;base64,${Buffer.from(icon).toString("base64")}`,
          title,
          message: body,
          buttons: buttons.map((title) => ({ title })),
          silent,
        };
        try {
          await (await chromium.life).helper.call(showNotification, id, options);
          return true;
        } catch {
          return false;
        }
      },
      refreshFocus: () => chromium.lookAtWindows().catch(() => {}),
      dismiss: (id) => chromium.quietly(({ helper }) => helper.call(dismissNotification, id)),
      onPressed: (listener) =>
        hear("notification-pressed", ({ id, button }) => listener({ id, ...(button === undefined ? {} : { button }) })),
      onDismissed: (listener) => hear("notification-closed", ({ id }) => listener(id)),
    },
    idle: {
      state: async (afterSeconds) => (await chromium.life).helper.call(idleState, afterSeconds),
      onLocked: (listener) => hear("locked", ({ locked }) => listener(locked)),
    },
    keepAwake: {
      hold: (what) => {
        held[what]++;
        stayAwake();
        let holds = true;
        return () => {
          if (holds) held[what]--;
          holds = false;
          stayAwake();
        };
      },
    },
  };
}

/** A notification can't be without a picture. */
const CLEAR_PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNkYAAAAAYAAjCB0C8AAAAASUVORK5CYII=",
  "base64",
);
