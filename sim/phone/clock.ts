import type { PhonePart } from "./parts.ts";

const DAY = 86_400_000;
const STEPS: Record<string, { label: string; length: number }> = {
  "clock:day": { label: "A day later", length: DAY },
  // A day more, and everybody would have to sign in anew.
  "clock:month": { label: "A month later", length: 29 * DAY },
};

/** Puts the home's time forward by hand. */
export const clock: PhonePart = {
  name: "Clock",
  shelf: () => Object.entries(STEPS).map(([text, { label }]) => ({ text, label })),
  reads: (text, { world }) => {
    const step = STEPS[text];
    return (
      step && {
        title: step.label,
        text: `In this home it is ${new Date(world.now()).toUTCString()}. What is due by then happens now; this computer's own clock stays.`,
        choices: [{ label: "Put it forward", how: "forward" }],
      }
    );
  },
  answers: async (text, _how, { world }) => {
    await world.putForward(STEPS[text]?.length ?? 0);
    return { title: "Done", text: `In this home it is ${new Date(world.now()).toUTCString()}.` };
  },
};
