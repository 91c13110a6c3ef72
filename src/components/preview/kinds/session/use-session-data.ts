import { useMemo, useState } from "react";
import type { WindowedSource } from "../reading/use-windowed-source.ts";
import {
  appendSessionLines,
  isJsonLinesFile,
  parseSessionPreview,
  SESSION_LINES_START,
  type SessionData,
  type SessionLines,
  sessionLinesData,
} from "./session-log.ts";

export type SessionFold = { documentKey: string; windows: readonly string[]; state: SessionLines };

/** Reads only the windows that have come since the last time. `whole` says that the last of them ends the file. */
export function foldSessionWindows(
  previous: SessionFold | undefined,
  documentKey: string,
  windows: readonly string[],
  whole: boolean,
): SessionFold {
  const taken = previous?.windows.length ?? 0;
  const goesOn =
    previous?.documentKey === documentKey &&
    taken <= windows.length &&
    (taken === 0 || previous.windows[taken - 1] === windows[taken - 1]);
  let state = goesOn ? previous.state : SESSION_LINES_START;
  for (let at = goesOn ? taken : 0; at < windows.length; at++)
    state = appendSessionLines(state, windows[at] ?? "", whole && at === windows.length - 1);
  return { documentKey, windows, state };
}

/** The session in a file that is read in windows; nothing for all other files. */
export function useSessionPreviewData(
  filename: string,
  source: WindowedSource | undefined,
  documentKey: string,
): SessionData | undefined {
  const [fold, setFold] = useState<SessionFold>();
  const windows = source?.windows;
  const whole = source !== undefined && (source.complete || source.truncated);
  const isLines = isJsonLinesFile(filename);
  if (isLines && windows && (fold?.windows !== windows || fold.documentKey !== documentKey))
    setFold(foldSessionWindows(fold, documentKey, windows, whole));
  const document = useMemo(
    () => (!isLines && windows?.length === 1 ? parseSessionPreview(filename, windows[0] ?? "", whole) : undefined),
    [isLines, filename, windows, whole],
  );
  return isLines && fold?.windows === windows && fold ? sessionLinesData(fold.state) : document;
}
