import type { Step } from "./steps.ts";

const QUESTIONS = [
  "Did the washing machine finish?",
  "How warm is the cellar?",
  "Who rang the bell at noon?",
  "Is there milk left?",
  "When does the bin lorry come?",
  "Did the parcel arrive?",
  "Is the garage closed?",
];
const ANSWERS = [
  "Yes, twelve minutes ago. The door is unlocked.",
  "It is 14.5° there, half a degree less than yesterday.",
  "A courier. The parcel is behind the flower pot.",
  "One litre, good until Thursday. I put it on the list.",
  "Tomorrow at seven; paper this time.",
  "Not yet. It left the depot this morning.",
  "It is closed since 21:40.",
  "I could not reach the sensor. The last value is from six o'clock.",
  "Everything is quiet. Two windows upstairs are still open.",
  "Yes. Shall I tell the others?",
  "That happened twice this week, always shortly after lunch.",
];

/** The n-th of any number of short everyday turns. */
export function fillerTurn(n: number): { user: string; steps: Step[] } {
  const question = QUESTIONS[n % QUESTIONS.length] ?? "";
  const answer = ANSWERS[n % ANSWERS.length] ?? "";
  return { user: `${question} (${n + 1})`, steps: [{ say: answer, chunk: answer.length }] };
}
