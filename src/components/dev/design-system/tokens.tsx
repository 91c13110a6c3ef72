import { Section } from "./section.tsx";
import { useTokenModeValues } from "./use-token-mode-values.ts";

const types = ["text-display", "text-page", "text-title", "text-body", "text-small", "text-footnote", "text-caption"];
const radii = ["rounded-chip", "rounded-control", "rounded-card", "rounded-bubble", "rounded-composer"];

/** Class that paints with the token, and the token. */
const colours: [group: string, tokens: [paint: string, token: string][]][] = [
  [
    "Surfaces",
    [
      ["bg-canvas", "--bg-canvas"],
      ["bg-surface", "--bg-surface"],
      ["bg-elevated", "--bg-elevated"],
      ["bg-selected", "--bg-selected"],
      ["bg-fill", "--bg-fill"],
      ["bg-fill-hover", "--bg-fill-hover"],
      ["bg-fill-active", "--bg-fill-active"],
      ["bg-track", "--bg-track"],
      ["bg-switch", "--bg-switch"],
      ["bg-scrim", "--bg-scrim"],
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
  [
    "Lines",
    [
      ["bg-line", "--line"],
      ["bg-line-strong", "--line-strong"],
      ["bg-ring", "--ring"],
    ],
  ],
];
const names = colours.flatMap(([, tokens]) => tokens.map(([, token]) => token));

export function Tokens() {
  const values = useTokenModeValues(names);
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
      {colours.map(([group, tokens]) => (
        <Section key={group} name={group} keywords={`colour color token ${tokens.join(" ")}`}>
          <div className="grid grid-cols-[repeat(auto-fill,minmax(180px,1fr))] gap-3">
            {tokens.map(([paint, token]) => (
              <Colour key={token} paint={paint} token={token} {...(values.get(token) ?? { light: "", dark: "" })} />
            ))}
          </div>
        </Section>
      ))}
    </>
  );
}

type ColourProps = { paint: string; token: string; light: string; dark: string };

const Colour = ({ paint, token, light, dark }: ColourProps) => (
  <div className="min-w-0 text-caption" data-token={token}>
    <div className={`h-9 rounded-control ring-1 ring-line ring-inset ${paint}`} />
    <div className="mt-1 truncate">{paint}</div>
    <div className="truncate text-tertiary">{token}</div>
    <div className="truncate font-mono text-tertiary" title={`${light} / ${dark}`}>
      {light || "—"} / {dark || "—"}
    </div>
  </div>
);
