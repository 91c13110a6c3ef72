import { act, cleanup, renderHook, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import {
  checkComponents,
  checkAIModels,
  startAIModelUpdate,
  startComponentUpdate,
} from "#src/services/device-ota/packages.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { AIModelsPage } from "./ai-models-page.tsx";
import { usePackages } from "./use-packages.ts";

afterEach(cleanup);

const kinds = {
  model: {
    order: "/morvane/ota/v2/ai-models/updates",
    look: checkAIModels,
    run: (...[source]: Parameters<typeof checkAIModels>) => startAIModelUpdate(source, ["speech"]),
  },
  component: {
    order: "/morvane/ota/v1/components/updates",
    look: checkComponents,
    run: (...[source]: Parameters<typeof checkComponents>) => startComponentUpdate(source, "media"),
  },
};

test.each(["model", "component"] as const)(
  "whatever request is lost, a %s is ordered once, and the button is free again",
  async (name) => {
    const begin = async () => {
      cleanup();
      const { home, device } = await connectedPage();
      const source = useConnectionStore.getState().result!.client;
      const { look, run, order } = kinds[name];
      const isBusy = () => device.firmware.isBusy;
      const page = renderHook(() =>
        usePackages<unknown>({ look: (mode) => look(source, mode), accepts: () => true, isBusy }),
      );
      return {
        world: home.world,
        play: async () => {
          await waitFor(() => expect(page.result.current.snapshot ?? page.result.current.failure).toBeDefined());
          if (!page.result.current.snapshot) act(() => page.result.current.retry());
          await waitFor(() => expect(page.result.current.snapshot).toBeDefined());
          const hasHappened = (before: unknown, now: unknown) => JSON.stringify(before) !== JSON.stringify(now);
          await act(async () => page.result.current.order({ id: name, run: () => run(source, "auto"), hasHappened }));
          await waitFor(() => expect(page.result.current.ordered).toBeUndefined());
        },
        wrong: (failure: unknown) => {
          const times = home.world.journal.entries.filter(({ path, executed }) => executed && path === order).length;
          return failure instanceof Error ? failure.message : times > 1 ? `ordered ${times} times` : undefined;
        },
      };
    };
    expect(await eachCut(begin)).toEqual([]);
  },
);

test("a model whose update has failed on the device says so", async () => {
  const { device } = await connectedPage();
  const renewable = (id: string) => ({ id, version: "2", current_version: "1", can_install: true });
  const update = { operation_id: "models-1", state: "failed", busy: false, target_model_ids: ["speech"] };
  const data = { app_version: "2026.12", models: [renewable("speech"), renewable("vision")], update };
  device.fail("POST /morvane/ota/v2/ai-models/check", { status: 200, json: { code: 0, data } });
  await renderInRouter(<AIModelsPage />, `/workspace/chat?settings=device-ai-models&deviceId=${device.sn}`);
  const told = await screen.findAllByRole("alert");
  expect(told.map((alert) => alert.closest("li")?.textContent)).toEqual([expect.stringContaining("speech")]);
});
