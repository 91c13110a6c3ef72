import { Mark } from "#src/components/ui/mark.tsx";

/** The device at its socket. */
export const DeviceDrawing = () => (
  <div aria-hidden className="relative hidden h-38 w-60 shrink-0 @lg:block">
    <svg viewBox="0 0 240 152" className="absolute inset-0 size-full overflow-visible">
      <ellipse cx="75" cy="136" rx="66" ry="8" className="fill-fill-active blur-xs" />
      <path d="M135 124 C180 146 190 112 194 92 L202 46" fill="none" strokeWidth="5" className="stroke-fill-active" />
      <rect x="181" y="2" width="44" height="44" rx="8" className="fill-elevated stroke-line-strong" />
      <rect x="192" y="14" width="22" height="30" rx="6" className="fill-fill-active" />
      <rect x="199" y="42" width="8" height="8" className="fill-fill-active" />
      <rect x="15" y="12" width="120" height="120" rx="26" className="fill-elevated stroke-line-strong" />
    </svg>
    {/* The mark's own place would grow with its size. */}
    <span className="absolute top-3 left-3.75 grid size-30 place-items-center">
      <Mark state="working" size={45} />
    </span>
  </div>
);
