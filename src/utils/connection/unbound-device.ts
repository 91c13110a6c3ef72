import { DeviceUnboundError } from "#src/services/local-server/index.ts";

type Handler = (deviceSn: string) => unknown;

let handler: Handler | undefined;

/** Sets who finds out what became of a device that says it isn't bound to the account any more. */
export function registerDeviceUnboundHandler(reconcile: Handler): () => void {
  handler = reconcile;
  return () => {
    if (handler === reconcile) handler = undefined;
  };
}

/** For every failure of an attempt to reach a device. Only one of them means that the device was unbound. */
export function reportDeviceUnboundObserved(error: unknown): void {
  if (!(error instanceof DeviceUnboundError)) return;
  console.warn("[connection] strategy reported DeviceUnboundError; forcing bindings reconcile");
  void reconcile(error.deviceSn);
}

async function reconcile(deviceSn: string): Promise<void> {
  try {
    await handler?.(deviceSn);
  } catch (error) {
    console.warn("[connection] unbound reconcile failed", error);
  }
}
