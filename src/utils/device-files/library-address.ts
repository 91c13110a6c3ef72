declare module "@tanstack/react-router" {
  interface HistoryState {
    /** When it was asked for, so that the same place can be shown once more. */
    taskFileReveal?: number;
  }
}

/** Where the library shows something of the device: a folder, or in it what is selected. For `navigate`. */
export const inLibrary = (path: string, select?: string) => ({
  to: "/workspace/files" as const,
  search: { path, ...(select && { select }) },
  state: { taskFileReveal: Date.now() },
});
