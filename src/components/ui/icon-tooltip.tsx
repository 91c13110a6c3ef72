import * as Slot from "radix-ui/slot";
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { cn } from "./class-names.ts";
import { ignorePress, useHeldFocus } from "./overlay/use-held-focus.ts";

type IconTooltipProps = { label: ReactNode; disabled?: boolean | undefined; children: ReactElement };

/** Gives a control without words a label, which the page's one tooltip layer shows beside it. */
export function IconTooltip({ label, disabled = false, children }: IconTooltipProps) {
  const text = typeof label === "string" ? label : undefined;
  const name = (children.props as { "aria-label"?: string })["aria-label"] ?? text;
  if (!disabled) {
    return (
      <Slot.Root data-global-tooltip-target="" aria-label={name}>
        {children}
      </Slot.Root>
    );
  }
  // A disabled control gets neither pointer nor focus, so its host answers for it.
  return (
    <span
      data-global-tooltip-target=""
      className="inline-flex shrink-0 rounded-control"
      role="group"
      aria-label={text ?? name}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
    >
      <Slot.Root aria-label={name}>{children}</Slot.Root>
    </span>
  );
}

type IconTooltipButtonProps = ComponentProps<"button"> & {
  label: ReactNode;
  /** The pressed action is under way: further presses are ignored, and the focus stays, which `disabled` would drop. */
  busy?: boolean;
};

/** A bare button whose label is shown as a tooltip. */
export function IconTooltipButton({
  label,
  busy = false,
  title: _neverNative,
  className,
  ...props
}: IconTooltipButtonProps) {
  const held = useHeldFocus({
    ...props,
    ...(busy && { "aria-busy": true, "aria-disabled": true, onClick: ignorePress }),
  });
  return (
    <IconTooltip label={label} disabled={held.disabled}>
      <button type="button" className={cn(className, busy && "cursor-default opacity-50")} {...held} />
    </IconTooltip>
  );
}
