import { Button, type ButtonProps } from "./button.tsx";
import { cn } from "./class-names.ts";
import { notify } from "./notify.tsx";

/**
 * A button that may be of no use here, for a reason that the user should hear. It says so to whoever points at it or
 * presses it, which a disabled one can't.
 */
export function ExplainedButton({ reason, ...props }: ButtonProps & { reason: string | undefined }) {
  if (reason === undefined) return <Button {...props} />;
  return (
    <Button
      {...props}
      title={reason}
      disabled={false}
      aria-disabled
      className={cn("cursor-not-allowed opacity-50", props.className)}
      onClick={() => notify.info(reason)}
    />
  );
}
