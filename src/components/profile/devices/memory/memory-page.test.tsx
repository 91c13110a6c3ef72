import { cleanup, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { normalizeCapture } from "#shared/memory/capture.ts";
import type { PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { MemoryPage } from "./memory-page.tsx";

const off: PortableMemorySnapshot = {
  accountId: "ann",
  enabled: false,
  privacy: false,
  status: "disabled",
  capabilities: null,
  droppedEvents: 0,
  todayEventCount: 0,
  exportFreshness: "current",
  permissions: { accessibility: "ungranted", screenRecording: "ungranted" },
  capture: normalizeCapture({}),
};

test("where the system asks first, nothing begins before its user has allowed it", async () => {
  const [auth, memory] = [useAuthStore.getState(), usePortableMemoryStore.getState()];
  onTestFinished(() => {
    cleanup();
    useAuthStore.setState(auth, true);
    usePortableMemoryStore.setState(memory, true);
  });
  const asked: boolean[] = [];
  useAuthStore.setState({ userInfo: { sub: "ann" } as never });
  usePortableMemoryStore.setState({
    snapshot: off,
    async setEnabled(enabled) {
      asked.push(enabled);
      return true;
    },
  });
  await renderInRouter(<MemoryPage />);
  await userEvent.click(screen.getByRole("button", { name: "Start taking notes" }));
  const question = await screen.findByRole("dialog");
  const begin = () => within(question).getByRole<HTMLButtonElement>("button", { name: "Start taking notes" });
  expect([begin().disabled, asked]).toEqual([true, []]);
  usePortableMemoryStore.setState({
    snapshot: { ...off, permissions: { ...off.permissions, accessibility: "granted" } },
  });
  await screen.findByText("Allowed");
  await userEvent.click(begin());
  expect(asked).toEqual([true]);
});
