import { Ellipsis, PanelTop, Pencil, Pin, Trash2 } from "lucide-react";
import { useState } from "react";
import { AnchoredPopover } from "#src/components/ui/anchored-popover.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { ContextMenu } from "#src/components/ui/context-menu.tsx";
import { DropdownFooterAction, DropdownSearch } from "#src/components/ui/dropdown-rows.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "#src/components/ui/tooltip.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Line, Section } from "./section.tsx";

const actions = (words: SampleTexts): MenuItem[] => [
  { key: "pin", label: words.pin, icon: <Pin /> },
  { key: "rename", label: words.rename, icon: <Pencil />, extra: "F2" },
  {
    key: "open",
    label: words.open,
    icon: <PanelTop />,
    children: [
      { key: "window", label: words.openWindow },
      { key: "browser", label: words.browser, disabled: true },
    ],
  },
  { key: "line", type: "divider" },
  { key: "delete", label: words.remove, icon: <Trash2 />, danger: true },
];

const grouped = (words: SampleTexts, chosen: string): MenuItem[] =>
  [
    { key: "weekday", group: words.notifications },
    { key: "daily", group: words.notifications },
    { key: "never", group: words.none },
  ].map((item) => ({ ...item, label: words[item.key as "daily"], selected: item.key === chosen }));

export function Menus({ words }: { words: SampleTexts }) {
  const [often, setOften] = useState("weekday");
  const [open, setOpen] = useState(false);
  const [search, setSearch] = useState("");
  return (
    <Section name="Menus">
      <Line>
        <Dropdown items={actions(words)} onSelect={(key) => notify.message(key)}>
          <Button variant="outline" size="icon-sm" aria-label={words.more}>
            <Ellipsis />
          </Button>
        </Dropdown>
        <Dropdown items={grouped(words, often)} onSelect={setOften}>
          <Button variant="outline" size="sm">
            {words[often as "daily"]}
          </Button>
        </Dropdown>
        <ContextMenu items={actions(words)}>
          <div className="rounded-card border border-line px-4 py-2 text-footnote text-secondary">{words.file}</div>
        </ContextMenu>
        <AnchoredPopover
          open={open}
          onOpenChange={setOpen}
          contentClassName="w-72 p-0"
          trigger={
            <Button variant="outline" size="sm" aria-expanded={open} onClick={() => setOpen(!open)}>
              {words.searchFiles}
            </Button>
          }
        >
          <DropdownSearch value={search} onValueChange={setSearch} placeholder={words.searchFiles} />
          <div className="p-4 text-footnote text-secondary">{words.deleteNote}</div>
          <DropdownFooterAction>{words.more}</DropdownFooterAction>
        </AnchoredPopover>
        <Tooltip>
          <TooltipTrigger asChild>
            <Button variant="outline" size="sm">
              {words.dueSoon}
            </Button>
          </TooltipTrigger>
          <TooltipContent>{words.deleteNote}</TooltipContent>
        </Tooltip>
        <Tooltip>
          <TooltipTrigger asChild>
            <Button variant="outline" size="sm">
              {words.overdue}
            </Button>
          </TooltipTrigger>
          <TooltipContent variant="danger">{words.emailError}</TooltipContent>
        </Tooltip>
      </Line>
    </Section>
  );
}
