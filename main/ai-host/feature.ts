import { aiHostCalls } from "#shared/bridge/ai-host-calls.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import type { Feature } from "../host.ts";
import { aiHostPlaces } from "./places.ts";
import { AiHostService } from "./service.ts";

/** Offers the application's own tools to the coding agents on this computer. */
export const aiHosts: Feature = ({ serve, settings, log }) => {
  const service = new AiHostService({ places: () => aiHostPlaces(settings), log });
  serve(aiHostCalls, {
    snapshot: () => service.snapshot(),
    enable: (id) => service.enable(id),
    disable: (id) => service.disable(id),
  });
  // The tools of a simulated home are none that an agent should find in place of the real ones.
  if (settings[SIMULATED_HOME_SETTING] === "1") return;
  service.reconcile().catch((error: unknown) => log("warning", "[ai-host] agents can't be looked at", error));
};
