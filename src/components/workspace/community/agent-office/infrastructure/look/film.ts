/** A breath of colour over the whole picture, and its corners a little darker: as on a film. */
export interface OfficeFilmOverlayLook {
  wash: string;
  washOpacity: number;
  vignette: string;
}
export const officeFilmOverlayLook = (darkMode: boolean): OfficeFilmOverlayLook =>
  darkMode
    ? {
        wash: "linear-gradient(135deg, rgb(255 174 88 / 0.06), rgb(43 94 128 / 0.08) 44%, rgb(8 22 38 / 0.17))",
        washOpacity: 0.36,
        vignette: "radial-gradient(ellipse at 50% 46%, transparent 59%, rgb(12 30 48 / 0.24))",
      }
    : {
        wash: "linear-gradient(132deg, rgb(255 210 118 / 0.045), rgb(230 255 238 / 0.025) 42%, rgb(76 160 142 / 0.1))",
        washOpacity: 0.3,
        vignette: "radial-gradient(ellipse at 47% 43%, transparent 63%, rgb(62 94 88 / 0.12))",
      };
