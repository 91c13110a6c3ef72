import { create } from "zustand";
import type { CustomConnectionDraft } from "#src/services/connectors/custom/form.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

type Pasted = { left: readonly CustomConnectionDraft[]; taken: CustomConnectionDraft | undefined };

/** Several servers that were pasted together are added one after the other. None of them has a credential. */
export const usePastedServers = create<Pasted>(() => ({ left: [], taken: undefined }));
subscribeSessionEpochBoundary(() => usePastedServers.setState(usePastedServers.getInitialState(), true));

/** The one that was taken into the form is stored now; the others wait for the next form. */
export const takenServerIsSaved = (): void =>
  usePastedServers.setState(({ left, taken }) => ({ left: left.filter((one) => one !== taken), taken: undefined }));
