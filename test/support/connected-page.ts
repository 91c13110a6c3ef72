import { onTestFinished } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { signedInPage } from "./signed-in-page.ts";

/** A signed-in page that works with the first device of its home. */
export async function connectedPage() {
  const page = await signedInPage();
  const { sn, host, port } = page.device;
  const ways = globalThis.desktop?.deviceConnections;
  const end = ways?.onRouteChanged?.(({ sn, route }) =>
    useConnectionStore.setState(({ routesBySn }) => ({ routesBySn: { ...routesBySn, [sn]: route } })),
  );
  onTestFinished(() => {
    end?.();
    useConnectionStore.getState().disconnect();
    useConnectionStore.setState({ routesBySn: {} });
  });
  await ways?.syncBindings?.(0, 1, [{ sn, shape: "device", addresses: [{ host, port }], peerId: null }]);
  await ways?.select?.([sn]);
  await useConnectionStore.getState().connect(sn);
  return page;
}
