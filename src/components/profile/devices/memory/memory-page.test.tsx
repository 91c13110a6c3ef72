import { act, cleanup, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { capabilities, normalizeCapture } from "#shared/memory/capture.ts";
import type { PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import { AppToaster } from "#src/components/ui/notify.tsx";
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

function signIn() {
  const [auth, memory] = [useAuthStore.getState(), usePortableMemoryStore.getState()];
  onTestFinished(() => {
    cleanup();
    useAuthStore.setState(auth, true);
    usePortableMemoryStore.setState(memory, true);
  });
  useAuthStore.setState({ userInfo: { sub: "ann" } as never });
}

/** What the collector tells of a computer without rights, whose programs share their texts or don't. */
const told = (isPossible: boolean) =>
  capabilities({
    enabled: true,
    paused: false,
    nativeLoaded: isPossible,
    hookAvailable: isPossible,
    accessibility: isPossible,
    identityAllowed: isPossible,
    secureInputActive: false,
    screenPermission: isPossible,
    ocrAvailable: true,
    capture: off.capture,
    unsupported: [],
  });
const permissions = { accessibility: "not-applicable", screenRecording: "not-applicable" } as const;

test.each([true, false])("what is noted can be switched where that is possible (%s)", async (isPossible) => {
  signIn();
  const snapshot = { ...off, permissions, enabled: true, status: "recording", capabilities: told(isPossible) } as const;
  usePortableMemoryStore.setState({ snapshot });
  await renderInRouter(<MemoryPage />);
  const typed = screen.getByRole<HTMLButtonElement>("switch", { name: "What I type" });
  expect([typed.disabled, typed.getAttribute("aria-checked")]).toEqual([!isPossible, String(isPossible)]);
});

test.each([
  ["goes off again where other programs share nothing", false],
  ["stays on where they do", true],
])("a memory that was switched on %s", async (_, isPossible) => {
  signIn();
  const asked: boolean[] = [];
  const now = (change: Partial<PortableMemorySnapshot>) =>
    usePortableMemoryStore.setState({ snapshot: { ...off, permissions, ...change } });
  now({});
  usePortableMemoryStore.setState({
    async setEnabled(enabled) {
      asked.push(enabled);
      now({ enabled, status: enabled ? "degraded" : "disabled" });
      return true;
    },
  });
  await renderInRouter(
    <>
      <MemoryPage />
      <AppToaster />
    </>,
  );
  await userEvent.click(screen.getByRole("button", { name: "Start taking notes" }));
  // Nobody sees its settings before it has said what it can do.
  expect(screen.queryByRole("switch")).toBeNull();
  act(() => now({ enabled: true, status: "recording", capabilities: told(isPossible) }));
  await screen.findAllByText(isPossible ? "What I type" : /^This computer can’t take notes/);
  expect(asked).toEqual(isPossible ? [true] : [true, false]);
});

test("where the system asks first, nothing begins before its user has allowed it", async () => {
  signIn();
  const asked: boolean[] = [];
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
