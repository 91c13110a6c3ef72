import { create } from "zustand";
import { clearManualHint } from "#src/services/devices/index.ts";
import { connectionActions } from "./attempts.ts";
import { withEvent } from "./event-log.ts";
import { presenceActions } from "./presence.ts";
import { type ConnectionState, disconnected } from "./state.ts";

export const useConnectionStore = create<ConnectionState>((set, _get, store) => ({
  ...disconnected,
  routesBySn: {},
  presenceBySn: {},
  events: [],
  ...connectionActions(store),
  ...presenceActions(store),
  pushEvent: (event) => set(({ events }) => ({ events: withEvent(events, event) })),
  clearEvents: () => set({ events: [] }),
  clearManualHint,
}));
