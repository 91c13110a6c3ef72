import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import Markdown from "react-markdown";
import remarkGfm from "remark-gfm";

const root = createRoot(document.getElementById("root"));
const plugins = [remarkGfm];
globalThis.draw = (text) => flushSync(() => root.render(createElement(Markdown, { remarkPlugins: plugins }, text)));
