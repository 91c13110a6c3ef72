import { Button, type ButtonProps } from "../button.tsx";
import { cn } from "../class-names.ts";
import { AGREEING_LOOK, useAgreeing } from "./use-agreeing.ts";

type AgreeButtonProps = Omit<ButtonProps, "ref" | "asChild" | "type"> & {
  /** What the press agrees to, where that can change while the button stands there. It rests again then. */
  question?: string;
};

/** The button that agrees to something, pays or deletes. It takes no press that was meant for anything else. */
export function AgreeButton({ question = "", onClick, className, ...props }: AgreeButtonProps) {
  return <Button {...props} {...useAgreeing(question, onClick)} className={cn(AGREEING_LOOK, className)} />;
}
