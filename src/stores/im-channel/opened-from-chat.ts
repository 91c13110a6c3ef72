import { create } from "zustand";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

/** For which messenger each card of a chat has opened the settings. Cards come and go while one scrolls. */
export const useOpenedFromChat = create<Readonly<Record<string, string>>>(() => ({}));
subscribeSessionEpochBoundary(() => useOpenedFromChat.setState({}, true));
