import { useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import {
  InlineContextEditor,
  type InlineFile,
} from "#src/components/workspace/chat/composer/inline-editor/inline-context-editor.tsx";
import "#src/styles.css";

const all: InlineFile[] = ["Bills", "Plan"].map((name) => ({
  type: "file",
  name,
  path: `/${name}`,
  contextLibraryType: "folder",
}));

const places = new Map<string, number>();

function Composer() {
  const [text, setText] = useState("");
  const [files, setFiles] = useState(all.slice(0, Number(location.hash.slice(1))));
  useEffect(() => {
    // A message that couldn't leave comes back with its file.
    addEventListener("refused", () => {
      places.set("/Plan", 3);
      // Stores draw what has changed at once. Otherwise the next letter could come before it, and take its place.
      flushSync(() => {
        setText((typed) => `See\n${typed}`);
        setFiles((now) => [...now, ...all.slice(1)]);
      });
    });
  }, []);
  return (
    <>
      <InlineContextEditor
        text={text}
        files={files}
        places={places}
        placeholder="Write"
        onTextChange={(next) => {
          // The composer takes what is no text, but an order.
          setText(next.replace(/^\/plan /, ""));
          return true;
        }}
        onRemove={(path) => setFiles((now) => now.filter((one) => one.path !== path))}
        onCopy={() => {}}
        onRestore={(path) => setFiles((now) => [...now, ...all.filter((one) => one.path === path)])}
        onKeyDown={() => {}}
      />
      <output>{JSON.stringify([text, files.map(({ name }) => name)])}</output>
    </>
  );
}

createRoot(document.body.appendChild(document.createElement("div"))).render(<Composer />);
