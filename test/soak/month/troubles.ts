import { setTimeout as pause } from "node:timers/promises";
import type { Life } from "./life.ts";

const A_WHILE_MS = 1500;

type Ending = () => void | Promise<void>;

/** What goes wrong in a house while somebody does something. Each answers how it ends. */
export const troubles: Record<string, (life: Life) => Ending | Promise<Ending>> = {
  "a quiet day": () => () => {},
  "the line is lost for a moment": async ({ device }: Life) => {
    await pause(A_WHILE_MS);
    device.drop({ how: "cut", socket: "all" });
    return () => {};
  },
  "away from home": async ({ device }: Life) => {
    device.lan = false;
    await device.settled();
    return async () => {
      device.lan = true;
      await device.settled();
    };
  },
  "lost answers": ({ home }: Life) => {
    const back = ["GET", "POST"].map((method) => home.world.cuts.next(`${method} /api/v1/*`, "lost-answer"));
    return () => back.forEach((end) => end());
  },
};

/** What happens between two days. */
export const nights = {
  "a quiet night": async () => {},
  "the computer is switched off": (life: Life) => life.computer.restart(),
  "the application is killed": (life: Life) => life.computer.restart("killed"),
  "the device loses its power": async ({ device }: Life) => {
    device.power.cut();
    await pause(A_WHILE_MS);
    device.power.back();
  },
  "the disk of the device is full": async ({ device }: Life) => {
    device.room = 0;
    await pause(A_WHILE_MS);
    device.room = Infinity;
  },
} satisfies Record<string, (life: Life) => Promise<void>>;
