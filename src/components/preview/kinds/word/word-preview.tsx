import { renderAsync } from "docx-preview";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { ownLife } from "#src/utils/session/index.ts";
import { highlightRules } from "../../find/paint.tsx";
import { useDomFind } from "../../find/use-dom-find.ts";
import { UnsupportedPreview } from "../../unsupported-preview.tsx";
import type { KindInputs } from "../kind-inputs.ts";
import { openOfficePackage, repack } from "../package/open-office-package.ts";
import { useReadingPosition } from "../use-reading-position.ts";
import { FileTooLargeError } from "../whole-file/file-errors.ts";
import { useWholeFile, WholeFileState } from "../whole-file/whole-file.tsx";
import { fitPaper, forwardKeys, holdLinks, PAPER_PAGE } from "./word-frame.ts";

const LARGEST = 64 * 1024 * 1024;
/** A longer text would stop the page while it is laid out. */
const LONGEST_TEXT = 48 * 1024 * 1024;

async function open(bytes: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<Uint8Array> {
  const parts = await openOfficePackage(bytes, signal);
  const text =
    parts["word/document.xml"] ?? Object.entries(parts).find(([name]) => /^word\/document\d*\.xml$/.test(name))?.[1];
  if (!text) throw new Error("not a text document");
  if (text.length > LONGEST_TEXT) throw new FileTooLargeError("a text that is too long");
  return repack(parts);
}

/** A text document on its paper. */
export function WordPreview(file: KindInputs) {
  const { content, failure, progress, tryAgain } = useWholeFile(file, LARGEST, open);
  // Without a paper there is nothing to wait for.
  useDomFind(null, failure ? file.find : undefined, "error");
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  return <Paper file={file} document={content} />;
}

/**
 * What such a file brings may be meant to run. It is drawn into a frame in which nothing does, and which gets nothing from
 * elsewhere; the page around it can look into it and so searches it.
 */
function Paper({ file, document }: { file: KindInputs; document: Uint8Array }) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [desk, setDesk] = useState<HTMLElement | null>(null);
  const [isDrawn, setDrawn] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const name = useDomFind(desk, file.find, hasFailed ? "error" : isDrawn ? "ready" : "loading");
  useReadingPosition(file, desk, (desk?.firstElementChild as HTMLElement | undefined) ?? null);

  const goToStart = useEffectEvent((paper: HTMLElement) => {
    if (file.startPage) paper.querySelectorAll("section.word")[file.startPage - 1]?.scrollIntoView();
  });

  useEffect(() => {
    if (!desk) return undefined;
    const page = desk.ownerDocument;
    const [paper, styles] = [desk.firstElementChild as HTMLElement, page.createElement("div")];
    page.head.append(styles);
    const { isOver, end } = ownLife();
    const draw = async () => {
      try {
        await renderAsync(document, paper, styles, {
          className: "word",
          inWrapper: true,
          // Pictures and fonts are written into the page, as it gets none from elsewhere.
          useBase64URL: true,
          renderAltChunks: false,
          ignoreLastRenderedPageBreak: false,
        });
        if (isOver()) return;
        holdLinks(paper);
        goToStart(paper);
        setDrawn(true);
      } catch (error) {
        console.warn("[preview] a text document can't be drawn", error);
        if (!isOver()) setFailed(true);
      }
    };
    void draw();
    const unfit = fitPaper(desk, paper);
    return () => {
      end();
      unfit();
      styles.remove();
    };
  }, [desk, document]);

  useEffect(() => {
    if (!desk) return undefined;
    const style = desk.ownerDocument.createElement("style");
    style.textContent = highlightRules(name);
    desk.ownerDocument.head.append(style);
    return () => style.remove();
  }, [desk, name]);

  if (hasFailed) return <UnsupportedPreview {...file} />;
  const begin = () => {
    const page = frame.current?.contentDocument;
    const main = page?.querySelector("main");
    if (!page || !main || !frame.current) return;
    forwardKeys(page, frame.current);
    page.body.toggleAttribute("data-on-sheet", frame.current.closest("[data-on-sheet]") !== null);
    setDesk(main);
  };
  return (
    <iframe
      ref={frame}
      title={file.filename}
      srcDoc={PAPER_PAGE}
      sandbox="allow-same-origin"
      className="size-full border-0 bg-canvas in-data-on-sheet:bg-transparent scheme-light"
      onLoad={begin}
    />
  );
}
