import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { sidecarWith } from "#test/support/sidecar-with.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { SidecarTransferBridge } from "./bridge.ts";
import type { TaskRouteLease } from "./route-leases.ts";
import type { TransferNoticeEvent } from "./transfer-notices.ts";

const robin = { state: "active", ownerId: "robin", sessionEpoch: 1 } as const;

/** A bridge beside a device, whose sidecar runs this code first. */
async function bridgeForTest(first: string) {
  const files = temporaryFolder();
  await mkdir(join(files, "in"));
  const { device, token, world } = await deviceForTest({ files });
  const origin = `http://${device.host}:${device.port}`;
  const told: TransferNoticeEvent[] = [];
  const bridge = new SidecarTransferBridge({
    folder: temporaryFolder(),
    log: () => {},
    program: sidecarWith(first),
    account: { session: robin, isLeaving: false, onChanged: () => () => {} },
    notifyTask: (event) => told.push(event),
  });
  onTestFinished(() => bridge.shutdown());
  let disposed = 0;
  const lease = (id: string): TaskRouteLease => ({
    route: { deviceSn: device.sn, origin, apiPrefix: "" },
    authToken: token,
    signal: new AbortController().signal,
    assertCurrent: () => {},
    fileRoute: { id, nextOrigin: async () => origin },
    dispose: () => {
      disposed++;
    },
  });
  return { bridge, device, world, lease, told, disposed: () => disposed };
}

test("an enqueue whose answer is lost with its process is one task, which arrives and is told once", async () => {
  const { bridge, lease, told, disposed } = await bridgeForTest(`
    import { Socket } from "node:net";
    const { write } = Socket.prototype;
    Socket.prototype.write = function (text, ...rest) {
      if (String(text).includes('"result":{"taskId"')) dieOnce();
      return write.call(this, text, ...rest);
    };`);
  const path = join(temporaryFolder(), "a.txt");
  await writeFile(path, "a");
  const files = [{ path, name: "a.txt", size: 1 }];
  const { id } = await bridge.enqueueUpload({ targetDir: "/in", files }, lease("first"), { scope: robin });
  expect(bridge.list().map((task) => [task.id, task.status])).toEqual([[id, "paused"]]);
  expect(bridge.viewOf(id)?.pausedByUser).toBe(false);
  await bridge.run("resume", id, lease("second"), { scope: robin, requireApplied: true });
  await expect.poll(() => bridge.findTask(id)?.status).toBe("completed");
  expect(told.map((event) => [event.id, event.status])).toEqual([[id, "completed"]]);
  await expect.poll(disposed).toBe(2);
});

test("a task that runs although its start got no answer ends with the way that is found for it later", async () => {
  const told = join(temporaryFolder(), "told");
  // It says nothing of its tasks before there is such a file.
  const { bridge, device, world, lease, disposed } = await bridgeForTest(`
    import { Socket } from "node:net";
    const { write } = Socket.prototype;
    const late = [];
    Socket.prototype.write = function (text, ...rest) {
      if (existsSync(${JSON.stringify(told)}) || !String(text).includes('"task.updated"')) return write.call(this, text, ...rest);
      late.push(() => write.call(this, text, ...rest));
      return true;
    };
    setInterval(() => existsSync(${JSON.stringify(told)}) && late.splice(0).forEach((tell) => tell()), 5).unref();`);
  const path = join(temporaryFolder(), "a.txt");
  await writeFile(path, "a");
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  const files = [{ path, name: "a.txt", size: 1 }];
  const named = { scope: robin, clientRef: "a" };
  await expect(bridge.enqueueUpload({ targetDir: "/in", files }, lease("lost"), named)).rejects.toThrow("new task");
  await world.holds.held("sending");
  await writeFile(told, "");
  await expect.poll(() => bridge.findByClientRef("a")?.status).toBe("doing");
  const { id } = bridge.findByClientRef("a")!;

  const elsewhere = lease("elsewhere");
  elsewhere.route = { ...elsewhere.route, origin: "http://127.0.0.1:1" };
  await expect(bridge.adoptRunningRoute(id, elsewhere)).rejects.toThrow("TASK_ROUTE_MISMATCH");
  const page = new AbortController();
  expect(await bridge.adoptRunningRoute(id, { ...lease("second"), signal: page.signal })).toBe(true);
  page.abort();
  await expect.poll(() => bridge.findTask(id)?.status).toBe("paused");
  expect(await bridge.adoptRunningRoute(id, lease("third"))).toBe(false);
  await expect.poll(disposed).toBe(4);
  world.holds.release("sending");
});
