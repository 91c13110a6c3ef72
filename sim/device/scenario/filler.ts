import type { Step } from "./steps.ts";

const TALK: [question: string, ...answers: string[]][] = [
  [
    "Did the washing machine finish?",
    "Yes, twelve minutes ago. The door is unlocked.",
    "Not yet, the last spin is running. Nine minutes to go.",
  ],
  [
    "How warm is the cellar?",
    "14.5°, half a degree less than yesterday.",
    "15.1°. The window down there is still open.",
    "I can't reach the sensor. At six o'clock it said 14.8°.",
  ],
  [
    "Who rang the bell at noon?",
    "A courier. The parcel is behind the flower pot.",
    "The neighbour, she brought the key back.",
  ],
  ["Is there milk left?", "One litre, good until Thursday.", "No. I put it on the list."],
  ["When does the bin lorry come?", "Tomorrow at seven; paper this time.", "On Friday. The brown bin is full."],
  ["Did the parcel arrive?", "Not yet. It left the depot this morning.", "Yes, at 11:20. Jon took it in."],
  ["Is the garage closed?", "It is closed since 21:40.", "No, it stands open. Shall I close it?"],
];

/** The n-th of any number of short everyday turns. */
export function fillerTurn(n: number): { user: string; steps: Step[] } {
  const [question = "", ...answers] = TALK[n % TALK.length] ?? [];
  const answer = answers[Math.floor(n / TALK.length) % answers.length] ?? "";
  return { user: question, steps: [{ say: answer, chunk: answer.length }] };
}
