import { create } from "zustand";
import type { ChatViewScope } from "./view-state/scope.ts";

export type ScheduledTaskTarget = { agentId: string; jobId: string };
type Request = { owner: string; scope: ChatViewScope; target: ScheduledTaskTarget };

type ScheduledTaskDetailState = {
  /** The task that is looked at, and the chat panel that shows it. */
  request: Request | null;
  open: (owner: string, scope: ChatViewScope, target: ScheduledTaskTarget) => void;
  /** Nothing happens when another panel has opened a task since. */
  close: (owner: string) => void;
};

export const useScheduledTaskDetailStore = create<ScheduledTaskDetailState>((set) => ({
  request: null,
  open: (owner, scope, target) => set({ request: { owner, scope, target } }),
  close: (owner) => set(({ request }) => (request?.owner === owner ? { request: null } : {})),
}));
