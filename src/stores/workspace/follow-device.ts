import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { deviceTokenRenewed } from "#src/services/local-server/index.ts";
import { busySources } from "#src/utils/busy-sources.ts";
import { type ConnectionState, useConnectionStore } from "../connection/index.ts";
import { useWorkspaceStore } from "./store.ts";

const RETRY_MS = [1000, 3000, 10_000, 30_000];

const connectedSn = ({ phase, result }: ConnectionState) => (phase === "connected" ? result?.deviceSn : undefined);

/** The addresses of these lead over the way, and with the device's token, of the moment at which the agents were listed. */
const haveOwnPictures = () => useWorkspaceStore.getState().agents.some(({ avatar }) => avatar.includes("/"));

/** Shows the agents of whatever device the page works with, from the moment on when it turns to it. */
export function startWorkspace(): () => void {
  const scope = new Scope();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;

  const load = async () => {
    clearTimeout(timer);
    const isLoaded = await useWorkspaceStore.getState().fetchAgents();
    if (isLoaded || scope.ended || !connectedSn(useConnectionStore.getState())) return;
    clearTimeout(timer);
    timer = setTimeout(() => void load(), RETRY_MS[failures++] ?? RETRY_MS.at(-1));
  };
  const follow = (now: ConnectionState, before?: ConnectionState) => {
    const sn = now.result?.deviceSn ?? now.targetSn;
    if (sn && sn !== (before?.result?.deviceSn ?? before?.targetSn)) useWorkspaceStore.getState().showDevice(sn);
    const connected = connectedSn(now);
    if (!connected) return;
    const isKnown = connected === (before && connectedSn(before));
    if (isKnown && (now.result?.client === before?.result?.client || !haveOwnPictures())) return;
    failures = 0;
    void load();
  };

  scope.add(useConnectionStore.subscribe(follow));
  scope.add(
    deviceTokenRenewed.add((sn) => {
      const isIts = snMatches(sn, connectedSn(useConnectionStore.getState()));
      if (isIts && haveOwnPictures() && !useWorkspaceStore.getState().loadingAgents) void load();
    }),
  );
  scope.add(() => clearTimeout(timer));
  scope.add(
    busySources.set("transfers", () =>
      useWorkspaceStore.getState().transferItems.some(({ status }) => status === "in-progress"),
    ),
  );
  follow(useConnectionStore.getState());
  return () => scope.end();
}
