declare namespace Heif {
  type Image = {
    get_width(): number;
    get_height(): number;
    display(into: { data: Uint8ClampedArray; width: number; height: number }, done: (result: unknown) => void): void;
  };
  type Decoder = { HeifDecoder: new () => { decode(bytes: Uint8Array): Image[] } };
}

declare module "libheif-js/wasm-bundle.js" {
  const heif: Heif.Decoder;
  export default heif;
}

/** The same for browsers. */
declare module "libheif-js/libheif-wasm/libheif-bundle.mjs" {
  const start: () => Heif.Decoder;
  export default start;
}
