import type { MouseEvent } from "react";

/**
 * For buttons that give way to another one when they are pressed: the second click of a double click isn't meant for
 * what stands there then.
 */
export const singleClick =
  (act: () => void) =>
  ({ detail: clicks }: MouseEvent): void => {
    if (clicks < 2) act();
  };
