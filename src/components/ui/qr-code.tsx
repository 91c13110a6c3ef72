import { encodeQR } from "qr";
import { useMemo } from "react";
import { cn } from "./class-names.ts";

/** Cameras need this much white around a code, in its own squares. */
const BORDER = 4;
/** Longer texts need the room that their mending would take. */
const MENDED = 300;

/** One path for all dark squares, a row's neighbours in one piece. */
function squaresOf(text: string): { side: number; path: string } {
  const rows = encodeQR(text, "raw", { ecc: text.length > MENDED ? "low" : "medium", border: BORDER });
  const path = rows.flatMap((row, y) =>
    row.flatMap((isDark, x) => {
      if (!isDark || row[x - 1]) return [];
      const end = row.indexOf(false, x);
      return `M${x} ${y}h${(end < 0 ? row.length : end) - x}v1H${x}z`;
    }),
  );
  return { side: rows.length, path: path.join("") };
}

type QrCodeProps = {
  text: string;
  /** What the code is for, in words. */
  label: string;
  /** About so wide in pixels. Codes of long texts get wider, or no camera could read them. */
  size?: number;
  className?: string;
};

/** A code for a phone's camera: dark on white, whatever the theme. */
export function QrCode({ text, label, size = 216, className }: QrCodeProps) {
  const { side, path } = useMemo(() => squaresOf(text), [text]);
  const width = side * Math.max(2, Math.floor(size / side));
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${side} ${side}`}
      width={width}
      height={width}
      shapeRendering="crispEdges"
      className={cn("shrink-0 rounded-control forced-color-adjust-none", className)}
    >
      <path fill="white" d={`M0 0h${side}v${side}H0z`} />
      <path fill="black" d={path} />
    </svg>
  );
}
