import { gzipSync } from "node:zlib";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { notify } from "#src/components/ui/notify.tsx";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { ImportDialog } from "./import-dialog.tsx";

const manifest = JSON.stringify({ app: { slug: "shopping", name: "Shopping" } });
const head = Buffer.alloc(512);
head.write("manifest.json");
head.write(manifest.length.toString(8).padStart(11, "0"), 124);
const packed = gzipSync(Buffer.concat([head, Buffer.from(manifest), Buffer.alloc(4096)]));

const [LOOK, UPLOAD] = ["GET /api/v1/apps", "POST /api/v1/apps/admin/import"];

test.each(
  [[LOOK], [LOOK, LOOK], [LOOK, LOOK, UPLOAD], [LOOK, LOOK, UPLOAD, "the new list"]].map((steps) => ({ steps })),
)(
  "an import that is called off while the device is slow with the last of $steps leaves no app, and says nothing",
  async ({ steps }) => {
    onTestFinished(cleanup);
    const { home, device } = await connectedPage();
    const told = (["success", "error", "info"] as const).map((kind) => vi.spyOn(notify, kind));
    onTestFinished(() => void vi.restoreAllMocks());
    const onClose = vi.fn();
    const file = new File([new Uint8Array(packed)], "shopping.qapp");
    const { holds, journal } = home.world;
    const reload = vi.fn(async () => {
      if (steps.length === 4 && reload.mock.calls.length === 1) await holds.hold("slow 3");
    });
    render(<ImportDialog file={file} onClose={onClose} onOpen={() => {}} reload={reload} />);
    const slowDown = (at: number) => steps[at]?.includes("/") && device.fail(steps[at], { hold: `slow ${at}` });
    slowDown(0);
    fireEvent.click(screen.getByRole("button", { name: "Add app" }));
    const last = steps.length - 1;
    for (let at = 0; at <= last; at++) {
      // oxlint-disable-next-line no-await-in-loop -- one request after the other
      await holds.held(`slow ${at}`);
      if (at === last) fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
      else slowDown(at + 1);
      holds.release(`slow ${at}`);
    }
    expect(onClose).toHaveBeenCalledTimes(1);
    const isSent = steps.includes(UPLOAD);
    const apps = async () =>
      (await getCurrentLocalServerClient()!.listNasApps()).filter(({ name }) => name === "shopping");
    const isOver = async () => (await apps()).every(({ state }) => state === "recycled");
    if (isSent) {
      // What the device had taken already goes again.
      await expect.poll(() => reload).toHaveBeenCalledTimes(last - 1);
      expect(await isOver()).toBe(true);
    } else await until(() => true);
    expect(journal.entries.filter(({ path }) => path.endsWith("/admin/import")).length).toBe(isSent ? 1 : 0);
    expect([await isOver(), onClose.mock.calls.length]).toEqual([true, 1]);
    expect(told.flatMap(({ mock }) => mock.calls)).toEqual([]);
  },
);
