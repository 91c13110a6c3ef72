import { create } from "zustand";
import type { MeetingSidecarUploadErrorCode } from "#shared/recordings.ts";

export type UploadRetry = { attempt: number; dueAt: number; reason: "offline" | "auth" };
export type Refused = MeetingSidecarUploadErrorCode | "meeting_gone";

/** Recordings on their way home, by the id of their session, and files that this page sends, by the id of their meeting. */
export const useMeetingUploads = create<{
  /** From 0 to 1. */
  running: Readonly<Record<string, number>>;
  retries: Readonly<Record<string, UploadRetry>>;
  /** These wait for the user. */
  refused: Readonly<Record<string, Refused>>;
}>(() => ({ running: {}, retries: {}, refused: {} }));
