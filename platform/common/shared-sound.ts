import type { ComputerSound } from "../services.ts";

/** For systems that give programs no input with it: the browser asks its user to share the screen with its sound. */
export const sharedSound: ComputerSound = {
  isThere: async () => true,
  begin: async () => ({ end: async () => {} }),
};
