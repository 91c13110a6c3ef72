import { count, record } from "#shared/readers.ts";
import { call, domain, withQuery } from "../device-call.ts";
import type { SseOptions } from "../events/event-stream.ts";
import { unwrapped } from "./hardware-answer.ts";

const snapshot = unwrapped(record({ cursor: count }));

/** What a device tells of itself as it happens. Its gateway does so, also while the other services start. */
export const createDeviceSyncApi = domain({
  getCursor: () => call("GET", "/gateway/v1/device-sync/snapshot", { reads: (answer) => snapshot(answer)?.cursor }),
  follow: (after: number, events: SseOptions) =>
    call("GET", withQuery("/gateway/v1/device-sync/events", { after }), {
      events: { ...events, hasNamelessFrames: true },
    }),
});
