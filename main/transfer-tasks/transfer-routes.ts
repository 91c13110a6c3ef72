import { randomUUID } from "node:crypto";
import type { Caller } from "#platform/shell.ts";
import type { RunContext } from "#shared/bridge/task-calls.ts";
import type { TaskRoute } from "#shared/transfer/sidecar-protocol.ts";
import type { DesktopAccountScope } from "../account-session/account-session.ts";
import { linkSignals } from "../device/link-signals.ts";
import { type Devices, mayUse } from "../device/window-rights.ts";
import type { NativeRequests } from "../web-service/native-requests.ts";
import type { TaskRouteLease } from "./route-leases.ts";
import type { Direction } from "./task-errors.ts";

export type Around = {
  native: NativeRequests;
  devices: Devices;
  account: { captureDesktopAccountScope: () => DesktopAccountScope | undefined };
};

const REQUESTS = {
  upload: { method: "POST", path: "/api/v1/file/upload" },
  download: { method: "GET", path: "/api/v1/file/view" },
} as const;

/** The account for which something of a page runs. It ends with the account's session, and with the page if it must. */
export function accountOf({ account }: Pick<Around, "account">): DesktopAccountScope {
  const scope = account.captureDesktopAccountScope();
  if (!scope) throw new Error("active task account context is required");
  return scope;
}

/**
 * A way for one run of a task. For the main window it is checked anew and ends with the page, which asks for the task to
 * go on when it is back; other windows save files and close, so theirs ends only with the account.
 */
export async function prepareSidecarTaskRoute(
  around: Around,
  caller: Caller,
  { baseUrl, deviceSn, accessToken }: RunContext,
  direction: Direction,
  bound?: TaskRoute,
): Promise<TaskRouteLease> {
  const { native, devices } = around;
  const scope = accountOf(around);
  const sn = bound?.deviceSn ?? deviceSn;
  const device = sn && mayUse(devices, caller.window, sn) ? devices.get(sn) : undefined;
  if (!sn || !accessToken || !(baseUrl ?? bound)) throw new Error("task route context is required");
  if (!device) throw new Error("TASK_ROUTE_UNAVAILABLE: the device isn't bound");
  const ended = new AbortController();
  const over = () => ended.abort(new Error("native task context changed"));
  const off = scope.subscribe(over);
  const page = caller.page.life.child();
  const release = () => {
    off();
    page.end();
  };
  const lifetime = { isCurrent: () => scope.isCurrent() && !ended.signal.aborted, signal: ended.signal };
  try {
    const selected = await device.pool.waitForRoute({ signal: ended.signal });
    const request = { ...REQUESTS[direction], deviceSn: sn, baseUrl: selected.transferBaseUrl };
    const headers = { authorization: `Bearer ${accessToken}` };
    const expected = { apiPrefix: bound?.apiPrefix ?? "" };
    const prepared = await native.prepareNativeTransfer(caller, { ...request, headers }, lifetime, expected);
    if (prepared.kind === "trusted") {
      page.add(over);
      const dispose = () => {
        prepared.dispose();
        release();
      };
      return { ...prepared, dispose };
    }
    if (expected.apiPrefix !== "") throw new Error("TASK_ROUTE_UNAVAILABLE: transfer route could not be authorized");
    const { signal, release: unlink } = linkSignals([ended.signal, device.lifetime.signal]);
    return {
      route: { deviceSn: sn, origin: selected.transferBaseUrl, apiPrefix: "" },
      authToken: accessToken,
      signal,
      assertCurrent: () => signal.throwIfAborted(),
      fileRoute: {
        id: randomUUID(),
        nextOrigin: async () => (await device.pool.waitForRoute({ signal })).transferBaseUrl,
      },
      dispose: () => {
        unlink();
        release();
      },
    };
  } catch (error) {
    release();
    throw error;
  }
}
