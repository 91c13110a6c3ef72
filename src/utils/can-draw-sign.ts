let isColoured: boolean | undefined;

/** Whether this computer has a font with coloured signs. Without one it draws empty boxes in their place. */
function hasColouredSigns(): boolean {
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [24, 24];
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) return true;
  context.font = "20px sans-serif";
  context.textBaseline = "top";
  context.fillText("\u{1F34E}", 0, 0);
  const { data } = context.getImageData(0, 0, 24, 24);
  return data.some((value, at) => at % 4 === 0 && Math.abs(value - (data[at + 2] ?? 0)) > 40);
}

export const canDrawSign = (sign: string): boolean =>
  !/\p{Extended_Pictographic}/u.test(sign) || (isColoured ??= hasColouredSigns());
