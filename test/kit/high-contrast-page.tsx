import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { Button } from "#src/components/ui/button.tsx";
import { Menu } from "#src/components/ui/menu/menu.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { Radio, RadioGroup } from "#src/components/ui/radio-group.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Slider } from "#src/components/ui/slider.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import "#src/styles.css";

const nothing = () => {};
const options = ["a", "b"].map((value) => ({ value, label: "Same" }));

/** Controls in two states that only a shade tells apart, drawn at the same place of a box of the same size. */
const controls: Record<string, (on: boolean) => ReactNode> = {
  "a switch": (on) => <Switch checked={on} onCheckedChange={nothing} />,
  "a radio button": (on) => (
    <RadioGroup value={on ? "a" : ""} onChange={nothing}>
      <Radio value="a" label="Same" />
    </RadioGroup>
  ),
  "one of two segments": (on) => (
    <SegmentedControl ariaLabel="Same" options={options} value={on ? "a" : "b"} onChange={nothing} />
  ),
  "the main action": (on) => <Button variant={on ? "default" : "ghost"}>Same</Button>,
  "a slider": (on) => <Slider ariaLabel="Same" value={on ? 9 : 1} max={10} onChange={nothing} />,
  "the square before a line": (on) => (
    <div className="markdown">
      <ul>
        <li className={on ? "" : "task-list-item"}>Same</li>
      </ul>
    </div>
  ),
  progress: (on) => <Progress ariaLabel="Same" value={on ? 0.9 : 0.1} />,
};

createRoot(document.getElementById("root")!).render(
  <KitProvider>
    {Object.entries(controls).map(([name, control]) => (
      <section key={name} aria-label={name} className="flex">
        {[true, false].map((on) => (
          <div key={String(on)} className="h-20 w-60 p-2">
            {control(on)}
          </div>
        ))}
      </section>
    ))}
    <Menu
      open
      focusFirst
      items={["Keep", "Delete"].map((label) => ({ key: label, label }))}
      onSelect={nothing}
      onDismiss={nothing}
      anchor={() => document.querySelector("section:last-of-type")}
      placement="bottomLeft"
    />
  </KitProvider>,
);
