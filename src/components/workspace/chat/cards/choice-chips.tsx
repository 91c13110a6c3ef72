import { type ComponentProps, type ComponentType, useRef, useState } from "react";
import { AGREEING_LOOK, useAgreeing } from "#src/components/ui/agreeing/use-agreeing.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { PlainButton } from "#src/components/ui/plain-button.tsx";

export type Chip = { id: string; label: string };

type ChoiceChipsProps = {
  chips: readonly Chip[];
  /** The label that the conversation tells was chosen. */
  chosen?: string | undefined;
  /** Ends once the conversation tells of the choice. Whoever gives this tells the user when it can't be taken. */
  onSelect: (chip: Chip) => Promise<unknown>;
};

/** What the user may want to say next. */
export const SuggestionChips = (props: ChoiceChipsProps) => (
  <Chips {...props} of={SuggestionButton} idle="border border-line-strong" />
);

/** The answers that the agent has thought of. One of them may agree to anything. */
export const OptionChips = (props: ChoiceChipsProps) => (
  <Chips {...props} of={AnswerButton} idle="bg-fill" className="mt-1" />
);

type ChipButtonProps = ComponentProps<"button"> & { label: string };

/** The press says these words in the user's name, with all that nobody sees in them. */
const SuggestionButton = ({ label, ...props }: ChipButtonProps) => (
  <PlainButton {...props}>
    <ForeignText>{label}</ForeignText>
  </PlainButton>
);

function AnswerButton({ onClick, className, ...props }: ChipButtonProps) {
  const agreeing = useAgreeing(props.label, onClick);
  return <SuggestionButton {...props} {...agreeing} className={cn(className, AGREEING_LOOK)} />;
}

type Look = { of: ComponentType<ChipButtonProps>; idle: string; className?: string };

function Chips({ chips, chosen, onSelect, of: ChipButton, idle, className }: ChoiceChipsProps & Look) {
  const [pending, setPending] = useState<string>();
  // A second click can come before anything is drawn.
  const isBusy = useRef(false);
  const picked = pending ?? chips.find(({ label }) => label === chosen)?.id;
  const choose = async (chip: Chip) => {
    if (isBusy.current || picked !== undefined) return;
    isBusy.current = true;
    setPending(chip.id);
    await onSelect(chip).catch(() => {});
    isBusy.current = false;
    setPending(undefined);
  };
  return (
    <div className={cn("flex flex-wrap gap-2", className)}>
      {chips.map((chip) => (
        <ChipButton
          key={chip.id}
          label={chip.label}
          disabled={picked !== undefined}
          aria-pressed={picked === chip.id}
          onClick={() => void choose(chip)}
          className={cn(
            "min-h-8 cursor-pointer rounded-composer px-3.5 py-1 text-left text-footnote font-medium wrap-anywhere transition disabled:cursor-default data-held:cursor-default data-held:opacity-100",
            picked === chip.id ? "bg-brand text-on-brand" : cn(idle, "enabled:hover:bg-fill-hover"),
            picked !== undefined && picked !== chip.id && "opacity-30",
          )}
        />
      ))}
    </div>
  );
}
