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

test.each(["GET /api/v1/apps", "POST /api/v1/apps/admin/import"])(
  "an import that is called off while the device is slow with %s leaves no app, and says nothing",
  async (request) => {
    onTestFinished(cleanup);
    const { home, device } = await connectedPage();
    const told = (["success", "error", "info"] as const).map((kind) => vi.spyOn(notify, kind));
    onTestFinished(() => void vi.restoreAllMocks());
    const onClose = vi.fn();
    const file = new File([new Uint8Array(packed)], "shopping.qapp");
    render(<ImportDialog file={file} onClose={onClose} onOpen={() => {}} reload={async () => {}} />);
    device.fail(request, { hold: "slow" });
    fireEvent.click(screen.getByRole("button", { name: "Add app" }));
    await home.world.holds.held("slow");
    fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
    expect(onClose).toHaveBeenCalledTimes(1);
    home.world.holds.release("slow");
    const apps = async () =>
      (await getCurrentLocalServerClient()!.listNasApps()).filter(({ name }) => name === "shopping");
    const imports = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/admin/import")).length;
    if (request.startsWith("POST")) {
      // What the device had taken already goes again.
      let wasThere = false;
      for (let left = 40; left > 0 && !wasThere; left--) {
        const [app] = await apps();
        wasThere = app?.state === "recycled";
        if (!wasThere) await new Promise((done) => setTimeout(done, 200));
      }
      expect(wasThere || (await apps()).length === 0).toBe(true);
    } else await until(() => true);
    expect([imports(), (await apps()).filter(({ state }) => state !== "recycled")]).toEqual([
      request.startsWith("POST") ? 1 : 0,
      [],
    ]);
    expect(told.flatMap(({ mock }) => mock.calls)).toEqual([]);
  },
);
