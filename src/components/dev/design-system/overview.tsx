import { useTheme } from "#src/utils/theme/theme-provider.tsx";
import { icons } from "./icons.tsx";
import { Section } from "./section.tsx";
import { tokenNames } from "./tokens.tsx";

/** How much there is, and where its values come from. */
export function Overview({ galleries }: { galleries: number }) {
  const { theme } = useTheme();
  const figures = { "colours, layers and lines": tokenNames.length, icons: Object.keys(icons).length, galleries };
  return (
    <Section name="Overview">
      <dl className="grid grid-cols-3 gap-3">
        {Object.entries(figures).map(([name, count]) => (
          <div key={name} className="flex min-w-0 flex-col-reverse rounded-card border border-line px-4 py-3">
            <dt className="truncate text-caption text-tertiary">{name}</dt>
            <dd className="text-page font-semibold tabular-nums">{count}</dd>
          </div>
        ))}
      </dl>
      <p className="flex flex-wrap justify-between gap-x-6 gap-y-1 font-mono text-caption text-tertiary">
        <span>tokens.css → theme.css → utility classes</span>
        <span>theme · {theme}</span>
      </p>
    </Section>
  );
}
