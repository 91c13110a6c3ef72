import type { Steerable } from "../control/control.ts";
import { authenticator } from "./authenticator.ts";
import { clock } from "./clock.ts";
import { newDevice } from "./new-device.ts";
import { labels, speaker } from "./things.ts";
import { messengers, messengerScan } from "./messengers.ts";

export type Choice = { label: string; how: string };
/** What the phone shows for a code: a question with its choices, or only a text. */
export type Shown = { title: string; text: string; choices?: Choice[] };

/** One application of the phone. */
export type PhonePart = {
  name: string;
  /** What it makes of a scanned text; undefined when it isn't one of its codes. */
  reads: (text: string, home: Steerable) => Shown | undefined;
  /** What follows from a choice, as the phone then shows it. */
  answers?: (text: string, how: string, home: Steerable) => Shown | Promise<Shown>;
  /** Texts that the phone has by itself, without a code. */
  shelf?: (home: Steerable) => { text: string; label: string }[];
};

/** Each feature whose codes a phone scans adds its part. */
export const phoneParts: readonly PhonePart[] = [
  authenticator,
  messengers,
  messengerScan,
  speaker,
  newDevice,
  labels,
  clock,
];
