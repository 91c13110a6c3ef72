import { Section } from "./section.tsx";

const types = ["text-display", "text-page", "text-title", "text-body", "text-small", "text-footnote", "text-caption"];
const colours = [
  "bg-canvas bg-surface bg-elevated bg-selected bg-fill bg-fill-hover bg-fill-active bg-track bg-code",
  "bg-said bg-brand-soft bg-info-soft bg-success-soft bg-warning-soft bg-error-soft",
  "bg-primary bg-secondary bg-tertiary bg-rest bg-accent bg-info bg-success bg-warning bg-error",
  "bg-brand bg-brand-hover bg-danger bg-done bg-lamp bg-mark",
].map((row) => row.split(" "));

export const Tokens = () => (
  <>
    <Section name="Type">
      <div className="flex flex-wrap items-baseline gap-x-5 gap-y-2">
        {types.map((type) => (
          <span key={type} className={type}>
            {type.slice(5)}
          </span>
        ))}
      </div>
    </Section>
    <Section name="Colour">
      {colours.map((row) => (
        <div key={row[0]} className="grid grid-cols-9 gap-2">
          {row.map((colour) => (
            <div key={colour} className="min-w-0">
              <div className={`h-9 rounded-[7px] ring-1 ring-line ring-inset ${colour}`} />
              <div className="mt-1 truncate text-[10px] text-tertiary">{colour.slice(3)}</div>
            </div>
          ))}
        </div>
      ))}
    </Section>
  </>
);
