import { MODULE } from "@immich/justified-layout-wasm/pkg/justified-layout-wasm-module.js";
import { get_justified_layout, initSync } from "@immich/justified-layout-wasm/pkg/justified-layout-wasm.js";

initSync({ module: MODULE });

/** Places square pictures in rows of the width, and answers how high they are together. */
export default (count, rowWidth, rowHeight) => {
  const layout = get_justified_layout(new Float32Array(count).fill(1), rowHeight, rowWidth, 4, 0.1);
  return layout[1];
};
