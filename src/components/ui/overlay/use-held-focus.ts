import { type ComponentProps, type MouseEvent, useLayoutEffect, useRef, useState } from "react";

/** Also keeps a submit button from sending its form again. */
export const ignorePress = (event: MouseEvent) => event.preventDefault();

/**
 * A button that can't be used any more while it has the focus keeps it, and takes no press. With `disabled` the browser
 * would drop the focus, and the next press would hit a neighbour.
 */
export function useHeldFocus(props: ComponentProps<"button">): ComponentProps<"button"> & { "data-held"?: true } {
  const { disabled = false, onFocus, onBlur } = props;
  const focused = useRef<Element>(null);
  const [isHeld, setHeld] = useState(false);
  const [wasDisabled, setWasDisabled] = useState(disabled);
  if (disabled !== wasDisabled) {
    setWasDisabled(disabled);
    setHeld(disabled);
  }
  useLayoutEffect(() => {
    // Where the focus is can only be seen once the button is drawn; nobody sees it in between.
    if (isHeld && (!focused.current || focused.current !== document.activeElement)) setHeld(false);
  }, [isHeld]);
  return {
    ...props,
    onFocus(event) {
      focused.current = event.currentTarget;
      onFocus?.(event);
    },
    onBlur(event) {
      focused.current = null;
      setHeld(false);
      onBlur?.(event);
    },
    ...(disabled &&
      isHeld && { disabled: false, "aria-disabled": true, "data-held": true as const, onClick: ignorePress }),
  };
}
