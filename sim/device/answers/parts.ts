import type { FileEntry } from "../files/entry.ts";
import { categoryOf } from "../files/kinds.ts";
import type { Step } from "../scenario/steps.ts";
import type { Question } from "./question.ts";

/** Something that the home knows about: whether a question is for it, and what it answers. Undefined passes it on. */
export type Skill = (question: Question) => Promise<Step[] | undefined> | Step[] | undefined;

/** A look at real data. Its row in the chat tells what came of it. */
export const looked = (tool: string, args: Record<string, unknown>, result: string): Step => ({
  tool,
  args,
  takes: 500,
  result,
});

/** Files of the device that the answer is about, below the row of the last look. */
export const filesFound = (entries: readonly FileEntry[]): Step => ({
  card: {
    kind: "content.media",
    payload: {
      source: "search",
      call_id: "last",
      items: entries.map(({ path, filename, size, mtime }) => ({
        ref_id: path,
        name: filename,
        path,
        session_id: "",
        preview_path: "",
        size,
        mtime,
        type: categoryOf(filename),
      })),
    },
    fallback_text: entries.map(({ filename }) => filename).join(", "),
  },
});

export const suggested = (suggestions: string[]): Step => ({ show: { suggestions } });
