/** Where the entries of a list stand, in rows or as pictures. All have the same size, so places are found by counting. */
export type Layout = {
  columns: number;
  rowHeight: number;
  cellWidth: number;
  /** Lies between two pictures, as a part of the cell of the first. */
  gap: number;
};
export type Box = { left: number; top: number; right: number; bottom: number };

export const ROW_HEIGHT = 40;
const TILE_MIN = 150;
const TILE_GAP = 16;
const CAPTION = 42;
const PLACE = 16;

/** `hasPlaces`: below its name, each picture says where it lies. */
export function layoutOf(width: number, isGrid: boolean, hasPlaces: boolean): Layout {
  if (!isGrid) return { columns: 1, rowHeight: ROW_HEIGHT, cellWidth: width, gap: 0 };
  const columns = Math.max(Math.floor((width + TILE_GAP) / (TILE_MIN + TILE_GAP)), 1);
  const cellWidth = (width + TILE_GAP) / columns;
  const caption = CAPTION + (hasPlaces ? PLACE : 0);
  return { columns, cellWidth, gap: TILE_GAP, rowHeight: Math.round(((cellWidth - TILE_GAP) * 3) / 4) + caption };
}

/** The entries that a band touches, also where they aren't in the page. */
export function placesIn(band: Box, total: number, { columns, rowHeight, cellWidth }: Layout): number[] {
  const rows = [Math.floor(band.top / rowHeight), Math.floor(band.bottom / rowHeight)] as const;
  const cells = [Math.floor(band.left / cellWidth), Math.floor(band.right / cellWidth)] as const;
  const found: number[] = [];
  for (let row = Math.max(rows[0], 0); row <= rows[1] && row * columns < total; row++)
    for (let cell = Math.max(cells[0], 0); cell <= Math.min(cells[1], columns - 1); cell++)
      if (row * columns + cell < total) found.push(row * columns + cell);
  return found;
}
