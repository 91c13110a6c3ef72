import {
  type ComponentProps,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useComposed } from "#src/hooks/use-composed.ts";
import { CODE_LENGTH, normalizeVerificationCode } from "#src/utils/account-identifiers.ts";
import { insertVerificationCode } from "./insert-verification-code.ts";

type CodeFieldProps = Omit<ComponentProps<"input">, "value" | "onChange"> & {
  value: string;
  onChange: (code: string) => void;
  /** Called with the whole code as soon as its last digit is there. */
  onComplete?: (code: string) => void;
};

/** A code of six digits. One field for keyboard, screen reader and password manager, drawn as six cells. */
export function CodeField({ value, onChange, onComplete, className, ref, ...props }: CodeFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  useImperativeHandle(ref, () => field.current!);
  const [caret, setCaret] = useState<[from: number, to: number] | null>(null);
  useLayoutEffect(() => {
    const follow = () => {
      const { selectionStart, selectionEnd } = field.current!;
      const isFocused = field.current === document.activeElement;
      setCaret(isFocused ? [selectionStart ?? 0, selectionEnd ?? 0] : null);
    };
    follow();
    // React's own event misses what neither a key nor the mouse has selected. An empty field that gets the focus back
    // has no new selection.
    const events = ["selectionchange", "focusin"];
    for (const event of events) document.addEventListener(event, follow);
    return () => {
      for (const event of events) document.removeEventListener(event, follow);
    };
  }, []);
  const change = (code: string) => {
    onChange(code);
    if (code.length === CODE_LENGTH && code !== value) onComplete?.(code);
  };
  const composed = useComposed(value, (typed) => change(normalizeVerificationCode(typed.value).slice(0, CODE_LENGTH)));
  const insert = useEffectEvent((event: Event, text: string | null | undefined) => {
    event.preventDefault();
    if (!props.readOnly) insertVerificationCode(field.current!, text ?? "", change);
  });
  useEffect(() => {
    const input = field.current!;
    const paste = (event: ClipboardEvent) => insert(event, event.clipboardData?.getData("text"));
    // Keyboards of phones and helpers that fill in codes don't paste them.
    const fill = (event: InputEvent) => {
      if (event.inputType === "insertText" && (event.data?.length ?? 0) > 1) insert(event, event.data);
    };
    input.addEventListener("paste", paste);
    input.addEventListener("beforeinput", fill);
    return () => {
      input.removeEventListener("paste", paste);
      input.removeEventListener("beforeinput", fill);
    };
  }, []);
  const isMarked = (cell: number) => {
    if (!caret) return false;
    const [from, to] = caret;
    return from === to ? cell === Math.min(from, CODE_LENGTH - 1) : cell >= from && cell < to;
  };
  return (
    <div className={cn("relative", className)}>
      <div aria-hidden className="grid grid-cols-6 gap-2">
        {Array.from({ length: CODE_LENGTH }, (_, cell) => (
          <span
            key={cell}
            className={cn(
              "grid h-12 place-items-center rounded-control border border-line-strong bg-elevated text-[1.25rem] font-medium text-primary tabular-nums transition-shadow",
              isMarked(cell) && "border-accent ring-3 ring-ring",
              props["aria-invalid"] && "border-error",
            )}
          >
            {composed.value[cell] ?? (isMarked(cell) && <i className="motion-blink h-5 w-px bg-accent" />)}
          </span>
        ))}
      </div>
      <input
        type="text"
        inputMode="numeric"
        autoComplete="one-time-code"
        maxLength={CODE_LENGTH}
        {...props}
        ref={field}
        {...composed}
        className="absolute inset-0 size-full cursor-text bg-transparent text-transparent caret-transparent outline-none selection:bg-transparent"
        onBlur={() => setCaret(null)}
      />
    </div>
  );
}
