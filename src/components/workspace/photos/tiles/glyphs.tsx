type Glyph = { className?: string };

/** Two mountains and a sun, where a picture can't be shown. */
export const MediaPlaceholderGlyph = ({ className }: Glyph) => (
  <svg viewBox="0 0 48 48" fill="currentColor" aria-hidden data-media-placeholder-glyph="" className={className}>
    <circle cx="33" cy="15" r="4" />
    <path d="M6 36 18 17l9 14 5-7 10 12z" />
  </svg>
);

export const AlbumSelectedCheckGlyph = ({ className = "size-full" }: Glyph) => (
  <svg viewBox="0 0 16 16" fill="none" stroke="currentColor" strokeWidth="1.75" aria-hidden className={className}>
    <path d="m4 8.5 2.75 2.75L12 5.5" strokeLinecap="round" strokeLinejoin="round" />
  </svg>
);

const DOTS = Array.from({ length: 14 }, (_, at) => {
  const angle = (at / 14) * 2 * Math.PI;
  const [x, y] = [12 + 9 * Math.sin(angle), 12 - 9 * Math.cos(angle)].map((value) => value.toFixed(2));
  return `M${x} ${y}h.01`;
}).join("");

/** The mark of a photo that also holds the seconds around it. */
export const PhotoLiveIcon = ({ off = false }: { off?: boolean }) => (
  <svg
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.25"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
    className="size-5"
  >
    <path d={DOTS} />
    <circle cx="12" cy="12" r="1.5" />
    <circle cx="12" cy="12" r="5" strokeDasharray={off ? "12 3.7" : undefined} />
    {off && <path d="m4 4 16 16" />}
  </svg>
);
