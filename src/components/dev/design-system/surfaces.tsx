import { CalendarClock, Ellipsis, PanelTop, Pencil, Pin, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ContextMenu } from "#src/components/ui/context-menu.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Skeleton, SkeletonText } from "#src/components/ui/skeleton.tsx";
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
      { key: "browser", label: words.browser },
    ],
  },
  { key: "line", type: "divider" },
  { key: "delete", label: words.remove, icon: <Trash2 />, danger: true },
];

export function SurfaceSpecimens({ words }: { words: SampleTexts }) {
  const [dialog, setDialog] = useState(false);
  const [often, setOften] = useState("weekday");
  return (
    <>
      <Section name="Menus">
        <Line>
          <Dropdown items={actions(words)} onSelect={(key) => notify.message(key)}>
            <Button variant="outline" size="icon-sm" aria-label={words.more}>
              <Ellipsis />
            </Button>
          </Dropdown>
          <Dropdown
            matchTriggerWidth
            items={["weekday", "daily", "never"].map((key) => ({
              key,
              label: words[key as "daily"],
              selected: key === often,
            }))}
            onSelect={setOften}
          >
            <Button variant="outline" size="sm">
              {words[often as "daily"]}
            </Button>
          </Dropdown>
          <ContextMenu items={actions(words).map((item) => ({ ...item, onClick: () => notify.message(item.key) }))}>
            <div className="rounded-card border border-line px-4 py-2 text-footnote text-secondary">{words.file}</div>
          </ContextMenu>
          <Tooltip>
            <TooltipTrigger asChild>
              <Button variant="outline" size="sm">
                {words.dueSoon}
              </Button>
            </TooltipTrigger>
            <TooltipContent>{words.deleteNote}</TooltipContent>
          </Tooltip>
        </Line>
      </Section>
      <Section name="Notices">
        <Line>
          <Button
            variant="outline"
            size="sm"
            onClick={() => notify.success(words.saved, { action: { label: words.open, onClick: () => {} } })}
          >
            Success
          </Button>
          <Button
            variant="outline"
            size="sm"
            onClick={() => notify.error(words.unreachable, { description: words.tryingAgain })}
          >
            Error
          </Button>
          <Button variant="outline" size="sm" onClick={() => notify.loading(words.uploading, { id: "upload" })}>
            Loading
          </Button>
          <Button variant="outline" size="sm" onClick={() => notify.success(words.saved, { id: "upload" })}>
            Loaded
          </Button>
          <Button
            variant="outline"
            size="sm"
            onClick={() =>
              notify.info(words.uploading, { position: "top-right", closeButton: true, duration: Infinity })
            }
          >
            Right
          </Button>
        </Line>
      </Section>
      <Section name="Dialogs">
        <Line>
          <Button variant="outline" size="sm" onClick={() => setDialog(true)}>
            Modal
          </Button>
        </Line>
        <Modal
          open={dialog}
          onClose={() => setDialog(false)}
          title={words.deleteQuestion}
          footer={
            <>
              <Button variant="outline" size="dialog" onClick={() => setDialog(false)}>
                {words.keepIt}
              </Button>
              <Button variant="destructive" size="dialog" onClick={() => setDialog(false)}>
                {words.deleteChat}
              </Button>
            </>
          }
        >
          {words.deleteNote}
        </Modal>
      </Section>
      <Section name="Waiting">
        <div className="grid grid-cols-2 gap-6">
          <div className="flex items-center gap-3">
            <Skeleton className="size-9 rounded-control" />
            <SkeletonText lines={2} className="flex-1" lineClassName="h-2.5" />
          </div>
          <SkeletonText />
        </div>
      </Section>
      <Section name="Nothing">
        <div className="grid grid-cols-3 gap-6">
          <EmptyState
            icon={CalendarClock}
            title={words.noSchedules}
            description={words.noSchedulesNote}
            action={
              <Button variant="outline" size="sm">
                {words.newSchedule}
              </Button>
            }
          />
          <DataUnavailableState availability="unavailable" onAction={() => {}} />
          <DataUnavailableState availability="failed" message={words.unreachable} onAction={() => {}} />
        </div>
      </Section>
    </>
  );
}
