import type { Sleep } from "../services.ts";
import type { Log } from "../shell.ts";
import { SessionBus } from "./session-bus.ts";

const MANAGER = "org.freedesktop.login1.Manager";
const PREPARES = "PrepareForSleep";
const SYSTEM_BUS = "unix:path=/run/dbus/system_bus_socket";

/** The system tells all programs before the computer sleeps, and when it is awake again. */
export const linuxSleep = (log: Log): Sleep => ({
  on(listener) {
    const address = process.env["DBUS_SYSTEM_BUS_ADDRESS"] || SYSTEM_BUS;
    const connected = SessionBus.connect(address);
    connected
      .then((bus) =>
        bus.hear(`type='signal',interface='${MANAGER}',member='${PREPARES}'`, ({ member, body }) => {
          if (member === PREPARES) listener(body[0] === true);
        }),
      )
      .catch((error: unknown) =>
        log("info", "[native] nobody tells here when the computer sleeps", (error as Error).message),
      );
    return () =>
      void connected.then(
        (bus) => bus.end(),
        () => {},
      );
  },
});
