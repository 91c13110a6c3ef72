import { Section } from "./section.tsx";
import { useTokenModeValues } from "./use-token-mode-values.ts";

const types = ["text-display", "text-page", "text-title", "text-body", "text-small", "text-footnote", "text-caption"];
const radii = ["rounded-chip", "rounded-control", "rounded-card", "rounded-bubble", "rounded-composer"];

/** Class that paints with the token, and the token. */
const colours: [group: string, tokens: [paint: string, token: string][]][] = [
  [
    "Fills",
    [
      ["bg-selected", "--bg-selected"],
      ["bg-fill", "--bg-fill"],
      ["bg-fill-hover", "--bg-fill-hover"],
      ["bg-fill-active", "--bg-fill-active"],
      ["bg-track", "--bg-track"],
      ["bg-switch", "--bg-switch"],
      ["bg-code", "--code-bg"],
      ["bg-said", "--bg-said"],
    ],
  ],
  [
    "Text and marks",
    [
      ["bg-primary", "--text-primary"],
      ["bg-secondary", "--text-secondary"],
      ["bg-tertiary", "--text-tertiary"],
      ["bg-rest", "--icon-rest"],
      ["bg-accent", "--text-brand"],
      ["bg-info", "--text-info"],
      ["bg-success", "--text-success"],
      ["bg-warning", "--text-warning"],
      ["bg-error", "--text-error"],
    ],
  ],
  [
    "Meaning",
    [
      ["bg-brand", "--bg-brand"],
      ["bg-brand-hover", "--bg-brand-hover"],
      ["bg-brand-soft", "--bg-brand-soft"],
      ["bg-danger", "--bg-error"],
      ["bg-done", "--bg-success"],
      ["bg-info-soft", "--status-info-bg"],
      ["bg-success-soft", "--status-success-bg"],
      ["bg-warning-soft", "--status-warning-bg"],
      ["bg-error-soft", "--status-error-bg"],
      ["bg-lamp", "--light"],
      ["bg-mark", "--mark"],
    ],
  ],
];

/** What lies on what, from the wall up. */
const layers: [paint: string, token: string, use: string][] = [
  ["bg-canvas", "--bg-canvas", "The wall behind everything"],
  ["bg-surface", "--bg-surface", "The sheet that one reads or works on"],
  ["bg-elevated shadow-float", "--bg-elevated", "Menus, cards, dialogs and fields"],
  ["bg-scrim", "--bg-scrim", "Between a dialog and its page"],
];
const lines: [paint: string, token: string, use: string][] = [
  ["bg-line", "--line", "Between rows"],
  ["bg-line-strong", "--line-strong", "Around controls and cards"],
  ["bg-ring", "--ring", "Where the keyboard is"],
];

export const tokenNames = [...layers, ...lines, ...colours.flatMap(([, tokens]) => tokens)].map(([, token]) => token);

export function Tokens() {
  const values = useTokenModeValues(tokenNames);
  const valuesOf = (token: string) => values.get(token) ?? { light: "", dark: "" };
  return (
    <>
      <Section name="Type" keywords="typography font size">
        {types.map((type) => (
          <div key={type} className="flex items-baseline gap-4">
            <code className="w-28 shrink-0 text-caption text-tertiary">{type}</code>
            <span className={`truncate ${type}`}>Morvane Tolv 你好</span>
          </div>
        ))}
      </Section>
      <Section name="Shape" keywords="radius border corner">
        <div className="grid grid-cols-5 gap-3">
          {radii.map((radius) => (
            <div key={radius} className={`truncate border border-line-strong p-3 text-caption ${radius}`}>
              {radius.slice(8)}
            </div>
          ))}
        </div>
      </Section>
      <Section name="Layers" keywords="surface elevation depth">
        <div className="grid grid-cols-[repeat(auto-fill,minmax(180px,1fr))] gap-3">
          {layers.map(([paint, token, use]) => (
            <Colour key={token} paint={paint} token={token} use={use} {...valuesOf(token)} />
          ))}
        </div>
      </Section>
      <Section name="Borders" keywords="line hairline ring">
        <div className="grid grid-cols-[repeat(auto-fill,minmax(180px,1fr))] gap-3">
          {lines.map(([paint, token, use]) => (
            <Colour key={token} isLine paint={paint} token={token} use={use} {...valuesOf(token)} />
          ))}
        </div>
      </Section>
      {colours.map(([group, tokens]) => (
        <Section key={group} name={group} keywords={`colour color token ${tokens.join(" ")}`}>
          <div className="grid grid-cols-[repeat(auto-fill,minmax(180px,1fr))] gap-3">
            {tokens.map(([paint, token]) => (
              <Colour key={token} paint={paint} token={token} {...valuesOf(token)} />
            ))}
          </div>
        </Section>
      ))}
    </>
  );
}

type ColourProps = { paint: string; token: string; use?: string; isLine?: boolean; light: string; dark: string };

const Colour = ({ paint, token, use, isLine = false, light, dark }: ColourProps) => (
  <div className="min-w-0 text-caption" data-token={token}>
    {isLine ? (
      <div className="grid h-9 items-center rounded-control bg-elevated px-3 shadow-float">
        <div className={`h-px ${paint}`} />
      </div>
    ) : (
      <div className={`h-9 rounded-control ring-1 ring-line ring-inset ${paint}`} />
    )}
    {use && <div className="mt-1 text-secondary">{use}</div>}
    <div className="mt-1 truncate">{paint}</div>
    <div className="truncate text-tertiary">{token}</div>
    <div className="truncate font-mono text-tertiary" title={`${light} / ${dark}`}>
      {light || "—"} / {dark || "—"}
    </div>
  </div>
);
