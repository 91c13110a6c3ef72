import { gzipSync } from "node:zlib";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { notify } from "#src/components/ui/notify.tsx";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { letAnswersRest } from "#test/support/answers-rest.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { ImportDialog } from "./import-dialog.tsx";

function packageOf(slug: string): File {
  const manifest = JSON.stringify({ app: { slug, name: slug } });
  const head = Buffer.alloc(512);
  head.write("manifest.json");
  head.write(manifest.length.toString(8).padStart(11, "0"), 124);
  const packed = gzipSync(Buffer.concat([head, Buffer.from(manifest), Buffer.alloc(4096)]));
  return new File([new Uint8Array(packed)], `${slug}.qapp`);
}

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
    const file = packageOf("shopping");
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

test("who presses Cancel in the moment in which a name proves taken replaces no app", async () => {
  letAnswersRest(3_600_000);
  onTestFinished(cleanup);
  const { home } = await connectedPage();
  const [app] = await getCurrentLocalServerClient()!.listNasApps();
  render(<ImportDialog file={packageOf(app!.name)} onClose={() => {}} onOpen={() => {}} reload={async () => {}} />);
  fireEvent.click(screen.getByRole("button", { name: "Add app" }));
  await expect.poll(() => screen.queryByRole("button", { name: "Cancel" })).toBe(null);
  for (const button of screen.getAllByRole("button", { name: /Replace|Keep both|beside/i })) fireEvent.click(button);
  await until(() => true);
  expect(home.world.journal.entries.filter(({ path }) => path.endsWith("/admin/import"))).toEqual([]);
});

test("no app takes the place of another one as long as it would have what that one was allowed", async () => {
  onTestFinished(cleanup);
  const { home, device } = await connectedPage();
  const [app] = await getCurrentLocalServerClient()!.listNasApps();
  device.fail("GET /api/v1/apps/admin/platform-actions/grants", { status: 500, json: { code: 500 } });
  render(<ImportDialog file={packageOf(app!.name)} onClose={() => {}} onOpen={() => {}} reload={async () => {}} />);
  fireEvent.click(screen.getByRole("button", { name: "Add app" }));
  const imports = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/admin/import"));
  const isDecided = () => {
    for (const button of screen.queryAllByRole("button", { name: "Replace" })) fireEvent.click(button);
    return screen.queryByText("Can’t reach your device.") !== null || imports().length > 0;
  };
  await expect.poll(isDecided).toBe(true);
  expect(imports()).toEqual([]);
});
