/** Red, green, blue and alpha from 0 to 1. */
export type Colour = readonly [number, number, number, number];
/** `light` is 1 in the light theme and 0 in the dark one. */
export type VoiceGlowPalette = { light: number; violet: Colour; indigo: Colour; blue: Colour; core: Colour };

/**
 * The theme's colours as a shader needs them. They may be written in any way that CSS knows, so a drawing surface of one
 * pixel converts them. Undefined without such a surface.
 */
export function createVoiceGlowPaletteReader(host: Element): (() => VoiceGlowPalette | undefined) | undefined {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: 1, height: 1 });
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) return undefined;

  return () => {
    const style = getComputedStyle(host);
    const read = (name: string): Colour | undefined => {
      const value = style.getPropertyValue(name).trim();
      if (!value) return undefined;
      context.clearRect(0, 0, 1, 1);
      context.fillStyle = value;
      context.fillRect(0, 0, 1, 1);
      const [red = 0, green = 0, blue = 0, alpha = 0] = context.getImageData(0, 0, 1, 1).data;
      return [red / 255, green / 255, blue / 255, alpha / 255];
    };
    const isDark = document.documentElement.classList.contains("dark");
    const violet = read("--bg-brand-hover");
    const indigo = read("--bg-brand");
    const blue = read("--status-info-fg");
    const core = read(isDark ? "--text-primary" : "--bg-canvas");
    return violet && indigo && blue && core ? { light: isDark ? 0 : 1, violet, indigo, blue, core } : undefined;
  };
}
