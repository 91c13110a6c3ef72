import { cn } from "./class-names.ts";

/** Half the side of the drawing; the ring lies around its middle. */
const MIDDLE = 250;
const STEP = 8.5;
const [INNER, CREST, OUTER] = [118, 188, 244];

/** The same numbers at every start, so that the ring is always the same one. */
function numbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
}

type Dust = { opacity: number; lit: boolean; path: string };

/** Small squares on a loose grid, most of them around the crest of the ring. Equal ones share a path. */
function scatter(withLight: boolean): Dust[] {
  const next = numbers(12);
  const paths = new Map<string, Dust>();
  for (let row = -OUTER; row < OUTER; row += STEP) {
    for (let column = -OUTER; column < OUTER; column += STEP) {
      const [chance, bulk, shade, hue] = [next(), next(), next(), next()];
      const [x, y] = [column + next() * 2, row + next() * 2];
      const radius = Math.hypot(x, y);
      const nearness = radius < CREST ? (radius - INNER) / (CREST - INNER) : (OUTER - radius) / (OUTER - CREST);
      if (nearness <= 0 || chance > 0.45 + nearness * 1.2) continue;
      // Clouds that drift round the ring keep it from looking printed.
      const angle = Math.atan2(y, x);
      const cloud = 0.5 + 0.3 * Math.sin(angle * 3 + radius / 40) + 0.2 * Math.sin(angle * 7 - radius / 25);
      const size = 0.7 + bulk ** 2 * (2.8 + 3 * cloud * Math.min(1, nearness * 1.6));
      // The lamp stands where the mark has it: on the right, above the middle.
      const glow = withLight ? Math.max(0, 1 - Math.abs(angle + 0.45) / 0.95) : 0;
      const lit = hue < glow * 0.75;
      const opacity = Math.ceil((0.1 + 0.4 * shade * (0.5 + cloud) + (lit ? 0.5 * glow : 0)) * 10) / 10;
      const key = `${lit} ${opacity}`;
      const dust = paths.get(key) ?? { opacity: Math.min(1, opacity), lit, path: "" };
      const [left, top, side] = [MIDDLE + x - size / 2, MIDDLE + y - size / 2, size].map((n) => n.toFixed(1));
      dust.path += `M${left} ${top}h${side}v${side}h-${side}z`;
      paths.set(key, dust);
    }
  }
  return [...paths.values()];
}

const drawn = new Map<boolean, Dust[]>();

/** The mark of the house seen from outside. Its light is on while someone is home. */
export function Ring({ lit = false, className }: { lit?: boolean; className?: string | undefined }) {
  const dust = drawn.get(lit) ?? scatter(lit);
  drawn.set(lit, dust);
  return (
    <svg viewBox="0 0 500 500" aria-hidden className={cn("text-rest", className)}>
      {dust.map((squares) => (
        <path
          key={`${squares.lit} ${squares.opacity}`}
          d={squares.path}
          opacity={squares.opacity}
          className={squares.lit ? "fill-lamp" : "fill-current"}
        />
      ))}
    </svg>
  );
}
