import { Scope } from "#shared/scope.ts";
import { listen } from "./listen.ts";

export type NetworkChange = "online" | "offline" | "pageshow" | "visible" | "focus" | "net-change";
type NetworkInformation = EventTarget & { type?: string };

const pause = 250;
let running: Scope | undefined;

const networkInformation = () => (navigator as { connection?: NetworkInformation }).connection;

/**
 * Asks for a look at the connection after everything that may have changed the network. What happens at once, such as
 * waking up, asks once, with the last reason. Runs once per page.
 */
export function startConnectionNetworkMonitor(recheck: (reason: NetworkChange) => void): () => void {
  if (running || typeof window === "undefined") return () => {};
  const scope = new Scope();
  running = scope;
  scope.add(() => (running = undefined));

  let timer: ReturnType<typeof setTimeout> | undefined;
  scope.add(() => clearTimeout(timer));
  const schedule = (reason: NetworkChange) => {
    clearTimeout(timer);
    timer = setTimeout(recheck, pause, reason);
  };

  let inFrame = false;
  listen(scope, window, "online", () => schedule("online"));
  listen(scope, window, "offline", () => schedule("offline"));
  // A page that has just been loaded connects anyway.
  listen(scope, window, "pageshow", ({ persisted }) => persisted && schedule("pageshow"));
  listen(scope, document, "visibilitychange", () => {
    inFrame = false;
    if (document.visibilityState === "visible") schedule("visible");
  });
  // A click from an embedded frame back into the page isn't a return from another application.
  listen(scope, window, "blur", () => {
    inFrame = document.hasFocus() && document.activeElement?.tagName === "IFRAME";
  });
  listen(scope, window, "focus", () => {
    if (!inFrame) schedule("focus");
    inFrame = false;
  });

  const information = networkInformation();
  let network = information?.type;
  if (information) {
    listen(scope, information, "change", () => {
      if (information.type !== network) schedule("net-change");
      network = information.type;
    });
  }
  return () => scope.end();
}
