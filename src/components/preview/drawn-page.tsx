import { type ComponentProps, useRef } from "react";
import { mayRunPages, safePage } from "./safe-page.ts";
import stage from "./stage.html?url&no-inline";

type FrameProps = Omit<ComponentProps<"iframe">, "src" | "srcDoc" | "sandbox" | "onLoad"> & { title: string };
type DrawnPageProps = FrameProps & {
  html: string;
  /** Whether its scripts run. */
  runs: boolean;
};

/** A page that somebody else has written, in a frame that reaches nothing. */
export function DrawnPage({ html, runs, title, ...frame }: DrawnPageProps) {
  if (runs && mayRunPages()) {
    const page = safePage(html);
    // In the frame of the page before, nobody knows which of the two has just loaded.
    return <RunningPage key={page} {...frame} title={title} page={page} />;
  }
  return <iframe {...frame} title={title} srcDoc={safePage(html, false)} sandbox="" />;
}

function RunningPage({ page, title, ...frame }: FrameProps & { page: string }) {
  const isGiven = useRef(false);
  return (
    <iframe
      {...frame}
      title={title}
      src={stage}
      sandbox="allow-scripts"
      // It loads once more as the page that it becomes.
      onLoad={({ currentTarget }) => {
        if (isGiven.current) return;
        isGiven.current = true;
        currentTarget.contentWindow?.postMessage(page, "*");
      }}
    />
  );
}
