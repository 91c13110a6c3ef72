import { Copy, Download, Pencil, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Radio, RadioGroup } from "#src/components/ui/radio-group.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { Tabs, useTabs } from "#src/components/ui/tabs.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Line, Section } from "./section.tsx";

type Words = { words: SampleTexts };

export const Buttons = ({ words }: Words) => (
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
      <Button size="lg">{words.save}</Button>
      <Button size="sm">{words.save}</Button>
      <Button variant="outline" size="sm">
        <Download />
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
    </Line>
  </Section>
);

export function Fields({ words }: Words) {
  const [name, setName] = useState(words.hallway);
  const [search, setSearch] = useState("");
  const [often, setOften] = useState<"weekday" | "daily" | "never">("weekday");
  return (
    <Section name="Fields">
      <div className="grid grid-cols-2 items-start gap-3">
        <Field label={words.deviceName} note={words.nameNote}>
          {(control) => <Input {...control} value={name} onChange={(event) => setName(event.target.value)} />}
        </Field>
        <Field label={words.email} error={words.emailError}>
          {(control) => <Input {...control} defaultValue="demo@example" />}
        </Field>
        <SearchField value={search} onValueChange={setSearch} placeholder={words.searchFiles} />
        <Select
          ariaLabel={words.notifications}
          value={often}
          onChange={setOften}
          options={(["weekday", "daily", "never"] as const).map((value) => ({ value, label: words[value] }))}
        />
        <Input compact disabled defaultValue={words.hallway} aria-label={words.deviceName} />
      </div>
    </Section>
  );
}

export function Choices({ words }: Words) {
  const [on, setOn] = useState(true);
  const [way, setWay] = useState("both");
  return (
    <Section name="Choices">
      <Line className="gap-5">
        <Switch checked={on} onCheckedChange={setOn} ariaLabel={words.photos} />
        <Switch checked={!on} onCheckedChange={(off) => setOn(!off)} ariaLabel={words.videos} />
        <Switch checked loading onCheckedChange={setOn} ariaLabel={words.saving} />
        <Switch checked disabled onCheckedChange={setOn} ariaLabel={words.none} />
        <label className="flex cursor-pointer items-center gap-2.5">
          <Checkbox defaultChecked />
          {words.photos}
        </label>
        <label className="flex cursor-pointer items-center gap-2.5">
          <Checkbox />
          {words.videos}
        </label>
        <label className="flex items-center gap-2.5">
          <Checkbox disabled />
          {words.none}
        </label>
      </Line>
      <RadioGroup
        ariaLabel={words.replace}
        value={way}
        onChange={setWay}
        orientation="horizontal"
        className="grid grid-cols-3"
      >
        <Radio value="both" label={words.keepBoth} description={words.keepBothNote} />
        <Radio value="replace" label={words.replace} description={words.replaceNote} />
        <Radio value="none" label={words.none} disabled />
      </RadioGroup>
    </Section>
  );
}

export function Views({ words }: Words) {
  const [view, setView] = useState<"list" | "grid" | "none">("list");
  const tabs = useTabs("documents");
  const options = [
    { value: "list", label: words.list },
    { value: "grid", label: words.grid, tooltip: words.photos },
    { value: "none", label: words.none, disabled: true },
  ] as const;
  return (
    <Section name="Views">
      <div className="grid grid-cols-2 items-center gap-x-6 gap-y-3">
        <SegmentedControl
          ariaLabel={words.files}
          selectionRole="radio"
          value={view}
          onChange={setView}
          options={options}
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
  );
}
