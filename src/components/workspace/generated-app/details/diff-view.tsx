import { cn } from "#src/components/ui/class-names.ts";
import { type DiffLine, parseUnifiedDiff } from "#src/services/apps/beside/source.ts";

const colours: Record<DiffLine["kind"], string> = {
  meta: "text-tertiary",
  hunk: "text-info",
  add: "bg-success-soft text-success",
  remove: "bg-error-soft text-error",
  context: "text-secondary",
};

/** What changed in a file, line by line. */
export const VersionDiffView = ({ patch }: { patch: string }) => (
  <pre
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by key
    tabIndex={0}
    className="max-h-80 overflow-auto rounded-control bg-code py-2 font-mono text-[0.75rem]/5"
  >
    <code className="block w-max min-w-full">
      {parseUnifiedDiff(patch)
        .filter(({ kind }) => kind !== "meta")
        .map(({ kind, text }, at) => (
          <span key={at} data-line={kind} className={cn("block px-3", colours[kind])}>
            {kind === "hunk" ? text : `${text[0] ?? " "} ${text.slice(1)}`}
          </span>
        ))}
    </code>
  </pre>
);
