import type { Dialogs, Downloads } from "../services.ts";
import type { Sessions } from "../sessions.ts";

/** A dialog that can't be shown counts as cancelled. */
export const dialogs: Dialogs = {
  message: async ({ cancel, buttons }) => cancel ?? buttons.length - 1,
  save: async () => undefined,
  choose: async () => [],
};
export const downloads: Downloads = { on: () => () => {} };
export const sessions: Sessions = {
  temporary: () => Promise.reject(new Error("sessions for foreign pages aren't available yet")),
  kept: () => Promise.reject(new Error("sessions for foreign pages aren't available yet")),
};
