import { CalendarClock, ChevronRight } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "#src/components/ui/collapsible.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Skeleton, SkeletonText } from "#src/components/ui/skeleton.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Section } from "./section.tsx";

export function States({ words }: { words: SampleTexts }) {
  const [open, setOpen] = useState(false);
  return (
    <>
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
      <Section name="Folds">
        <Collapsible open={open} onOpenChange={setOpen}>
          <CollapsibleTrigger asChild>
            <button type="button" className="group flex cursor-pointer items-center gap-2 rounded-chip font-medium">
              {words.more}
              <ChevronRight className="text-rest transition-transform group-data-[state=open]:rotate-90" />
            </button>
          </CollapsibleTrigger>
          <CollapsibleContent>
            <p className="pt-2 text-secondary">{words.startAfreshNote}</p>
          </CollapsibleContent>
        </Collapsible>
      </Section>
    </>
  );
}
