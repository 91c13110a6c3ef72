import { createElement, createRef } from "react";
import { createRoot } from "react-dom/client";
import { Tree } from "react-arborist";

const ROWS = 10_000;
const children = Array.from({ length: ROWS }, (_, at) => ({ id: `f${at}`, name: `File ${at}.txt` }));
const data = [{ id: "many", name: "many", children }];
const tree = createRef();
const drawn = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

globalThis.openFolder = async (times) => {
  for (let at = 0; at < times * 2; at++) {
    tree.current.toggle("many");
    await drawn();
  }
};

createRoot(document.getElementById("root")).render(
  createElement(Tree, { ref: tree, initialData: data, openByDefault: false, width: 300, height: 720, rowHeight: 34 }),
);
