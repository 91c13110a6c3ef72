import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { Streamdown } from "streamdown";

const root = createRoot(document.getElementById("root"));
globalThis.draw = (text) => flushSync(() => root.render(createElement(Streamdown, null, text)));
