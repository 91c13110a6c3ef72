import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { DeviceCopy } from "./device-copy.tsx";

test("whoever allows the copies again hears of it when the device refuses", async () => {
  const [connection, memory] = [useConnectionStore.getState(), usePortableMemoryStore.getState()];
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState(connection, true);
    usePortableMemoryStore.setState(memory, true);
  });
  const client = { setDavState: () => Promise.reject(new Error("refused")) };
  useConnectionStore.setState({ phase: "connected", result: { deviceSn: "MVT1", client } as never });
  const lastSyncResult = { ok: false, uploadedFiles: 0, error: "dav-disabled-by-user", completedAt: 1 };
  usePortableMemoryStore.setState({ lastSyncResult });
  const told: Promise<boolean>[] = [];
  render(
    <DeviceCopy
      snapshot={{ backupTargetSn: "MVT1" } as never}
      device="Study"
      onChanged={(done) => void told.push(done)}
    />,
  );
  await userEvent.click(screen.getByRole("button", { name: "Allow and copy" }));
  expect(await Promise.all(told)).toEqual([false]);
});
