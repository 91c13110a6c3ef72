import { create } from "zustand";

/** Whether this computer may tell of what happens while the user looks elsewhere. It isn't asked for yet. */
export const useNotificationPermissionStore = create<{
  /** The first message of a new chat has been taken, and the user looks on. */
  considerFirstChatSend: (sessionId: string, resourceKey: string) => void;
}>(() => ({ considerFirstChatSend: () => {} }));
