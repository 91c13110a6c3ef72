import { Copy, Download, Pencil, Search, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Tabs, useTabs } from "#src/components/ui/tabs.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Line, Section } from "./section.tsx";

export function ControlSpecimens({ words }: { words: SampleTexts }) {
  const [name, setName] = useState(words.hallway);
  const [view, setView] = useState("list");
  const tabs = useTabs("documents");
  return (
    <>
      <Section name="Buttons">
        <Line>
          <Button>{words.save}</Button>
          <Button disabled>{words.save}</Button>
          <Button busy>{words.saving}</Button>
          <Button variant="outline">{words.cancel}</Button>
          <Button variant="secondary">{words.later}</Button>
          <Button variant="ghost">{words.later}</Button>
          <Button variant="destructive">{words.remove}</Button>
          <Button variant="link">{words.more}</Button>
        </Line>
        <Line>
          <Button size="sm">{words.save}</Button>
          <Button variant="outline" size="sm">
            <Download />
            {words.download}
          </Button>
          <Button variant="outline" size="toolbar">
            {words.download}
          </Button>
          <Button variant="ghost" size="toolbar-icon" aria-label={words.rename}>
            <Pencil />
          </Button>
          <Button variant="secondary" size="icon-sm" aria-label={words.copy}>
            <Copy />
          </Button>
          <Button variant="outline" size="icon-sm" aria-label={words.cancel}>
            <X />
          </Button>
          <Button variant="ghost" size="icon-sm" aria-label={words.remove} disabled>
            <Trash2 />
          </Button>
          <Button size="lg">{words.save}</Button>
        </Line>
      </Section>
      <Section name="Fields">
        <div className="grid grid-cols-2 items-start gap-3">
          <Field label={words.deviceName} note={words.nameNote}>
            {(control) => <Input {...control} value={name} onChange={(event) => setName(event.target.value)} />}
          </Field>
          <Field label={words.email} error={words.emailError}>
            {(control) => <Input {...control} defaultValue="demo@example" />}
          </Field>
          <Input compact placeholder={words.searchFiles} aria-label={words.searchFiles} />
          <Input compact disabled defaultValue={words.hallway} aria-label={words.deviceName} />
        </div>
      </Section>
      <Section name="Views">
        <div className="grid grid-cols-2 items-center gap-3">
          <SegmentedControl
            ariaLabel={words.files}
            selectionRole="radio"
            value={view}
            onChange={setView}
            options={[
              { value: "list", label: words.list },
              { value: "grid", label: words.grid, tooltip: words.photos },
              { value: "none", label: words.none, disabled: true },
            ]}
          />
          <Tabs
            {...tabs}
            ariaLabel={words.files}
            items={[
              { id: "documents", label: words.documents },
              { id: "results", label: words.results },
              { id: "browser", label: words.browser },
            ]}
          />
        </div>
      </Section>
      <Section name="Icons">
        <Line className="text-rest">
          <Search />
          <Search className="size-5" />
          <Search size={14} />
        </Line>
      </Section>
    </>
  );
}
