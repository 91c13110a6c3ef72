import { ChevronDown, Lock, X } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "#src/components/ui/collapsible.tsx";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { withCommas } from "#src/utils/with-commas.ts";

type Props = {
  title: string;
  text: string;
  isOn: boolean;
  onSwitch: (isOn: boolean) => void;
  items: readonly { value: string; label: ReactNode; removeLabel: string }[];
  onRemove: (value: string) => void;
  /** What no one can take out. */
  always: { label: string; names: readonly string[] };
};

/** One of the two lists of what is never noted, with its switch. */
export function LeftOut({ title, text, isOn, onSwitch, items, onRemove, always }: Props) {
  const list = useRef<HTMLDivElement>(null);
  const remove = (value: string) => {
    // The pressed button goes with its row; the switch stays.
    list.current?.querySelector("button")?.focus();
    onRemove(value);
  };
  return (
    <div ref={list}>
      <InfoPanel>
        <ProfileSettingRow
          label={title}
          description={text}
          control={<Switch ariaLabel={title} checked={isOn} onCheckedChange={onSwitch} />}
        />
        {items.map(({ value, label, removeLabel }) => (
          <ProfileSettingRow
            key={value}
            compact
            label={label}
            control={
              <IconButton label={removeLabel} onClick={() => remove(value)}>
                <X aria-hidden />
              </IconButton>
            }
          />
        ))}
        <Collapsible className="py-1.5 text-small">
          <CollapsibleTrigger className="group -mx-2 flex min-h-7 w-[calc(100%+16px)] cursor-pointer items-center gap-2 rounded-control px-2 text-left hover:bg-fill">
            <Lock aria-hidden className="shrink-0 text-rest" />
            <span className="min-w-0 flex-1">{always.label}</span>
            <ChevronDown
              aria-hidden
              className="shrink-0 text-rest transition-transform group-data-[state=open]:rotate-180"
            />
          </CollapsibleTrigger>
          <CollapsibleContent className="pl-6 text-footnote text-tertiary">
            {withCommas(always.names, "names")}
          </CollapsibleContent>
        </Collapsible>
      </InfoPanel>
    </div>
  );
}
