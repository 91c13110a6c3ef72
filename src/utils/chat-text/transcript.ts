import { cut } from "#shared/cut.ts";
import { readLogLine } from "#shared/delegation-log.ts";
import { knownToolOf } from "../chat/timeline/views/tool-names.ts";

export type TranscriptStep = { tool: string; args: string; preview?: string };
/** What a sub-agent said, and what it then did. */
export type TranscriptStage = { narration?: string; steps: readonly TranscriptStep[] };

export type Transcript = {
  stages: readonly TranscriptStage[];
  /** All steps of the log, also those that are no longer kept. */
  stepCount: number;
  /** Names of the files that were written, as they were first mentioned. */
  writtenFiles: readonly string[];
  lastAction?: TranscriptStep;
  lastAssistantText?: string;
  /** From the log's last line. */
  status?: string;
  durationSeconds?: number;
  summary?: string;
  /** How many steps and texts have gone from the beginning, which would have been too much to keep. */
  dropped: number;
  /** The beginning of a line whose end hasn't come. */
  rest: string;
};

export const MAX_TRANSCRIPT_ITEMS = 10_000;
const MAX_ARGS_CHARS = 4000;
const MAX_PREVIEW_CHARS = 120;

const TOOL = /^([\w.:-]+)\s*(.*)$/s;
const ONE_QUOTED = /^(["'])([^"']*)\1$/;
const QUOTED_PATH = /(["'])((?:~|\.{1,2})?\/[^"'\n]*)\1/g;
/** Never the end of a web address. */
const BARE_PATH = /(?<![^\s"'`,;()[\]{}])[^\s"'`,:;()[\]{}]*\/[^\s"'`,:;()[\]{}]+/g;
const FILE_TOOLS: ReadonlySet<string | undefined> = new Set(["read_file", "write_file", "patch", "read_document"]);
const WRITE_TOOLS: ReadonlySet<string | undefined> = new Set(["write_file", "patch"]);

const baseName = (path: string): string => path.slice(path.lastIndexOf("/") + 1).trim();
function pathsIn(args: string): string[] {
  const quoted = [...args.matchAll(QUOTED_PATH)].map(([, , path = ""]) => path);
  return quoted.length > 0 ? quoted : (args.match(BARE_PATH) ?? []);
}
const withoutQuotes = (text: string): string => text.trim().replace(/^["']/, "").replace(/["']$/, "");

/** What a step was about, in a few words. */
export function stepPreview(tool: string, args: string): string | undefined {
  const path = pathsIn(args)[0] ?? (FILE_TOOLS.has(knownToolOf(tool)) ? withoutQuotes(args) : "");
  if (baseName(path)) return baseName(path);
  const words = withoutQuotes(args).replace(/\s+/g, " ").trim();
  return words.length > MAX_PREVIEW_CHARS ? `${cut(words, MAX_PREVIEW_CHARS)}…` : words || undefined;
}

const EMPTY: Transcript = { stages: [], stepCount: 0, writtenFiles: [], dropped: 0, rest: "" };

/** Reads on in a log. What was read before keeps its identity, so a growing log costs only what is new. */
export function readOn(before: Transcript, text: string): Transcript {
  const lines = (before.rest + text).split("\n");
  const after = { ...before, rest: lines.pop() ?? "", stages: [...before.stages] };
  const files = new Set(before.writtenFiles);
  const last = after.stages.pop();
  // The last stage may still grow.
  let stage = { ...last, steps: [...(last?.steps ?? [])] };

  for (const line of lines) {
    const read = readLogLine(line.trimEnd());
    if (read?.role === "assistant") {
      after.lastAssistantText = read.text;
      if (stage.steps.length > 0) after.stages.push(stage);
      stage = { narration: read.text, steps: [] };
    } else if (read?.role === "tool") {
      const [, tool, given = ""] = TOOL.exec(read.text) ?? [];
      if (!tool) continue;
      const args = given.slice(0, MAX_ARGS_CHARS);
      const preview = stepPreview(tool, args);
      const step = { tool, args: args.trim().replace(ONE_QUOTED, "$2"), ...(preview !== undefined && { preview }) };
      stage.steps.push(step);
      after.stepCount++;
      after.lastAction = step;
      if (WRITE_TOOLS.has(knownToolOf(tool))) for (const path of pathsIn(args)) files.add(baseName(path));
    } else if (read) Object.assign(after, readEnding(read.text));
  }
  if (stage.narration !== undefined || stage.steps.length > 0) after.stages.push(stage);
  return {
    ...withoutOldest(after),
    writtenFiles: files.size === before.writtenFiles.length ? before.writtenFiles : [...files],
  };
}

export const summarizeTranscript = (log: string): Transcript => readOn(EMPTY, log.endsWith("\n") ? log : `${log}\n`);

function readEnding(text: string): Pick<Transcript, "status" | "durationSeconds" | "summary"> {
  const status = /(?:^|\s)status=([\w-]+)/.exec(text)?.[1];
  const seconds = /(?:^|\s)duration=([\d.]+)s/.exec(text)?.[1];
  const summary = /(?:^|\s)summary: (.*)$/s.exec(text)?.[1]?.trim();
  const durationSeconds = Math.round(Number(seconds));
  return {
    ...(status && { status }),
    ...(Number.isFinite(durationSeconds) && { durationSeconds }),
    ...(summary && { summary }),
  };
}

const sizeOf = ({ narration, steps }: TranscriptStage): number => steps.length + (narration === undefined ? 0 : 1);

/** A stage loses its first steps, and its words last. */
function withoutOldest(transcript: Transcript): Transcript {
  let excess = transcript.stages.reduce((sum, stage) => sum + sizeOf(stage), 0) - MAX_TRANSCRIPT_ITEMS;
  if (excess <= 0) return transcript;
  const dropped = transcript.dropped + excess;
  const from = transcript.stages.findIndex((stage) => {
    if (sizeOf(stage) > excess) return true;
    excess -= sizeOf(stage);
    return false;
  });
  const [first, ...others] = transcript.stages.slice(from);
  return {
    ...transcript,
    dropped,
    stages: first ? [{ ...first, steps: first.steps.slice(excess) }, ...others] : others,
  };
}
