/** The slider picture: a landscape with a gap, and the piece that fits in. Sizes in pixels. */
export const PUZZLE = { width: 320, height: 160, piece: 48, top: 62 } as const;

const LANDSCAPE = `<defs><linearGradient id="s" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#9cc4d9"/>
<stop offset="1" stop-color="#f3e3c8"/></linearGradient></defs><rect width="320" height="160" fill="url(#s)"/>
<circle cx="236" cy="46" r="17" fill="#fbf3dd"/><path d="M0 118 58 66 104 104 158 50 224 112 268 80 320 122V160H0z" fill="#7f9a8d"/>
<path d="M0 136Q70 104 148 130T320 126V160H0z" fill="#54735f"/><path d="M0 150Q90 130 180 148T320 144V160H0z" fill="#38513f"/>`;

export function drawPuzzle(x: number): { background: string; image: string } {
  const { width, height, piece, top } = PUZZLE;
  const outline = `<rect x="${x}" y="${top}" width="${piece}" height="${piece}" stroke="#fff" stroke-width="3"`;
  return {
    background: svg(
      `${width} ${height}`,
      `0 0 ${width} ${height}`,
      `${LANDSCAPE}${outline} fill="#000" fill-opacity=".5"/>`,
    ),
    image: svg(`${piece} ${piece}`, `${x} ${top} ${piece} ${piece}`, `${LANDSCAPE}${outline} fill="none"/>`),
  };
}

function svg(size: string, view: string, content: string): string {
  const [width, height] = size.split(" ");
  const open = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="${view}">`;
  return `data:image/svg+xml;utf8,${encodeURIComponent(`${open}${content}</svg>`)}`;
}
