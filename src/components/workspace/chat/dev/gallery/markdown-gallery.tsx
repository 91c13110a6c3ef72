import { useState } from "react";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { MarkdownContent } from "../../../chat-content/markdown/markdown-content.tsx";
import { useTypography } from "./use-typography.ts";

const samples = {
  headings:
    "# Heating in November\n\nThe price rose by 3 %, the use by 97 %.\n\n## What changed\n\nThe night setting went back to 22 °C.\n\n### And the water\n\nIt is heated twice.",
  text: "You used **412 kWh more** than a year ago, and *nearly all* of it went into the heat pump. The command `usage.py` shows it day by day, and [the manual](https://example.com/manual) says how to change it.\n\n> It isn’t the price.\n\nThe next bill comes in January.",
  lists:
    "1. Open the settings.\n2. Set the nights to 18 °C.\n   - The bathroom stays at 21.\n   - The hall needs nothing.\n\n- [x] Compare the bills\n- [ ] Ask the installer",
  code: "This adds up a month:\n\n```python\ndef total(days):\n    return sum(day.energy for day in days)\n```\n\nRun it with `python3 usage.py`.",
  table:
    "| Year | Heat pump | Kitchen |\n| --- | ---: | ---: |\n| 2025 | 402 kWh | 96 kWh |\n| 2026 | 801 kWh | 102 kWh |\n",
};
type Sample = keyof typeof samples;
const names = Object.keys(samples) as Sample[];
const columns = ["size", "weight", "lineHeight", "ratio", "before", "after"] as const;
const headings = ["Size", "Weight", "Line", "Ratio", "Before", "After"];

/** Rich text as a reply has it, and what the page makes of each kind of element. */
export function ChatGalleryMarkdown() {
  const [sample, setSample] = useState<Sample>("headings");
  const { preview, width, rows } = useTypography();
  return (
    <section aria-label="Markdown" data-specimen="Markdown" className="grid grid-cols-[minmax(0,1fr)] gap-5">
      <SegmentedControl
        ariaLabel="Sample"
        selectionRole="radio"
        value={sample}
        onChange={setSample}
        options={names.map((value) => ({ value, label: value[0]!.toUpperCase() + value.slice(1) }))}
      />
      <div
        ref={preview}
        role="region"
        aria-label="Preview"
        className="rounded-card border border-line"
        // A sample leads nowhere.
        onClickCapture={(event) => {
          if (!(event.target as Element).closest("a")) return;
          event.preventDefault();
          event.stopPropagation();
        }}
      >
        <header className="flex justify-between border-b border-line px-4 py-2 font-mono text-caption text-tertiary">
          <span>MarkdownContent · chat</span>
          <span>{width ? `${width} px wide` : "not measured yet"}</span>
        </header>
        <div data-chat-column="" className="mx-auto max-w-(--column) p-(--column-inset)">
          <MarkdownContent typography="chat" content={samples[sample]} />
        </div>
      </div>
      <div className="overflow-x-auto">
        <table className="w-full text-left text-footnote">
          <thead className="text-tertiary">
            <tr>
              {["Element", ...headings, "Font"].map((name) => (
                <th key={name} className="border-b border-line py-1.5 pr-3 font-medium">
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody className="tabular-nums">
            {rows.map((row) => (
              <tr key={row.key}>
                <td className="border-b border-line py-1.5 pr-3">{row.key}</td>
                {columns.map((name) => (
                  <td key={name} className="border-b border-line py-1.5 pr-3">
                    {row[name]}
                  </td>
                ))}
                <td className="max-w-40 truncate border-b border-line py-1.5" title={row.font}>
                  {row.font}
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </section>
  );
}
