import { create } from "zustand";

/** Whether the connected device has apps at all; undefined until it has been asked. By itself, for the first screen. */
export const useAppsSupported = create<{ supported: boolean | undefined }>(() => ({ supported: undefined }));
