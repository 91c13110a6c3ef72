declare module "libheif-js/wasm-bundle.js" {
  type HeicImage = {
    get_width(): number;
    get_height(): number;
    display(into: { data: Uint8ClampedArray; width: number; height: number }, done: (result: unknown) => void): void;
  };
  const heif: { HeifDecoder: new () => { decode(bytes: Uint8Array): HeicImage[] } };
  export default heif;
}
