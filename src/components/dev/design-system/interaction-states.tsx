import { LoaderCircle } from "lucide-react";
import type { ComponentProps } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Section } from "./section.tsx";

/** Painted, not caused by a pointer, so that all are seen at once. */
const states: [label: string, props: ComponentProps<typeof Button>][] = [
  ["Default", { variant: "secondary" }],
  ["Hover", { variant: "secondary", className: "bg-fill-hover" }],
  ["Active", { variant: "secondary", className: "bg-fill-active ring-1 ring-line", "aria-pressed": true }],
  ["Focus", { variant: "outline", className: "border-line-strong ring-2 ring-line-strong" }],
  ["Disabled", { variant: "secondary", disabled: true }],
  ["Loading", { variant: "secondary", disabled: true }],
];

export const InteractionStates = () => (
  <Section name="Interaction" keywords="states button hover active focus disabled loading selected">
    <div className="grid grid-cols-[repeat(auto-fill,minmax(96px,1fr))] gap-3">
      {states.map(([label, props]) => (
        <div key={label} className="grid justify-items-start gap-1.5">
          <code className="text-caption text-tertiary">{label}</code>
          <Button size="sm" {...props}>
            {label === "Loading" && <LoaderCircle className="animate-spin motion-reduce:animate-none" aria-hidden />}
            {label}
          </Button>
        </div>
      ))}
    </div>
  </Section>
);
