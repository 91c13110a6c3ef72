import type { Off } from "../shell.ts";
import { XServer } from "./x-server.ts";

const PROPERTY_CHANGE = 1 << 22;

/** Tells that another window came to the front, of whatever program. The browser hears only of its own ones. */
export async function watchFront(changed: () => void): Promise<Off> {
  const server = await XServer.connect();
  const front = await server.atom("_NET_ACTIVE_WINDOW");
  server.on(({ name, atom }) => {
    if (name === "PropertyNotify" && atom === front) changed();
  });
  await server.ask("ChangeWindowAttributes", server.root, { eventMask: PROPERTY_CHANGE });
  return () => server.end();
}
