import { Search } from "lucide-react";
import { type KeyboardEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { isComposing } from "#src/utils/composing.ts";
import { Button } from "../button.tsx";
import { cn } from "../class-names.ts";
import { SearchField } from "../search-field.tsx";

type ModuleSearchProps = {
  value: string;
  onValueChange: (text: string) => void;
  placeholder: string;
  ariaLabel?: string | undefined;
  clearLabel?: string | undefined;
};

/** The search in the bar of a workspace page. Escape empties it, and where the bar has no room a button opens it. */
export function ModuleSearch({ ariaLabel, ...field }: ModuleSearchProps) {
  const { value, onValueChange, placeholder } = field;
  const [isOpened, setOpened] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  const opener = useRef<HTMLButtonElement>(null);
  const isShown = isOpened || value !== "";
  // Before the page hears of it, which would leave.
  const onKeyDown = (event: KeyboardEvent) => {
    const isOwn = event.key === "Escape" && isShown && event.target instanceof HTMLInputElement;
    if (!isOwn || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
    flushSync(() => {
      onValueChange("");
      setOpened(false);
    });
    if (isOpened) opener.current?.focus();
  };
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it hears what its field doesn't use */}
      <div
        className={cn("w-48 min-w-0 shrink", !isShown && "@max-[36rem]/module-header:hidden")}
        onKeyDown={onKeyDown}
        onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && setOpened(false)}
      >
        <SearchField inputRef={input} ariaLabel={ariaLabel ?? placeholder} {...field} />
      </div>
      {!isShown && (
        <Button
          ref={opener}
          variant="ghost"
          size="toolbar-icon"
          className="@min-[36rem]/module-header:hidden"
          aria-label={ariaLabel ?? placeholder}
          onClick={() => {
            flushSync(() => setOpened(true));
            input.current?.focus();
          }}
        >
          <Search />
        </Button>
      )}
    </>
  );
}
