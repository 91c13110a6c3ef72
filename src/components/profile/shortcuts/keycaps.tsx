import type { ShortcutBinding } from "#shared/shortcut-binding.ts";
import { formatBinding } from "#src/stores/shortcuts/index.ts";

/** A combination as it stands on the keyboard. */
export function Keycaps({ binding, unassigned }: { binding: ShortcutBinding | null; unassigned: string }) {
  const caps = formatBinding(binding);
  if (!caps.length) return <span className="text-footnote text-tertiary">{unassigned}</span>;
  return (
    <span role="img" aria-label={caps.join(" + ")} className="flex gap-1">
      {caps.map((cap) => (
        <kbd
          key={cap}
          className="flex h-6 min-w-6 items-center justify-center rounded-chip border border-line-strong bg-elevated px-1.5 font-sans text-caption text-secondary shadow-control"
        >
          {cap}
        </kbd>
      ))}
    </span>
  );
}
