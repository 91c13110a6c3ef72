import { render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { DispatchPresenceScene3D } from "./presence-scene.tsx";
import { ensureSharedPresence } from "./shared-presence.ts";

test("without graphics the small view stays empty, and the page around it works", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => warned.mockRestore());
  const props = {
    agentId: "main",
    characterProfileId: "humanoid-model-1",
    accent: "#336699",
    hour: 12,
    reducedMotion: false,
  } as const;
  const page = (state: "idle" | "done") => (
    <p>
      Words
      <DispatchPresenceScene3D {...props} state={state} />
      <DispatchPresenceScene3D {...props} state={state} agentId="keeper" />
    </p>
  );
  const { container, rerender, unmount } = render(page("idle"));
  await expect.poll(() => warned).toHaveBeenCalledOnce();
  rerender(page("done"));
  expect([container.textContent, container.querySelectorAll("canvas").length]).toEqual(["Words", 2]);
  expect(ensureSharedPresence()).toBeNull();
  unmount();
});
