import { type ComponentProps, useEffect, useRef } from "react";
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
  if (runs && mayRunPages()) return <RunningPage {...frame} title={title} page={safePage(html)} />;
  return <iframe {...frame} title={title} srcDoc={safePage(html, false)} sandbox="" />;
}

function RunningPage({ page, title, ...frame }: FrameProps & { page: string }) {
  const element = useRef<HTMLIFrameElement>(null);
  const given = useRef<string>(undefined);
  useEffect(() => {
    if (given.current !== undefined && given.current !== page) element.current!.src = stage;
  }, [page]);
  return (
    <iframe
      {...frame}
      title={title}
      ref={element}
      src={stage}
      sandbox="allow-scripts"
      // It loads once more as the page that it becomes.
      onLoad={({ currentTarget }) => {
        if (given.current === page) return;
        given.current = page;
        currentTarget.contentWindow?.postMessage(page, "*");
      }}
    />
  );
}
