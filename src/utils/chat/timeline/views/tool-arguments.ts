import { plainRecord, readJson } from "#shared/readers.ts";
import type { ToolRecord } from "../records.ts";

export type ToolArguments = Readonly<Record<string, unknown>>;

/** The arguments of a call, when they are a JSON object. */
export function parseToolArgs(args = ""): ToolArguments | undefined {
  const text = args.trim();
  return text.startsWith("{") ? readJson(text, plainRecord) : undefined;
}

const filled = (value: unknown): string | undefined =>
  typeof value === "string" && value.trim() !== "" ? value : undefined;

/** The first of these arguments that holds a text. */
export const firstString = (args: ToolArguments | undefined, ...names: string[]): string | undefined =>
  names.map((name) => filled(args?.[name])).find((value) => value !== undefined);

/** The producer's own words for a call come in place of its arguments. */
export function extractHumanizedToolLabel(args?: string): string | undefined {
  const parsed = parseToolArgs(args);
  const isLabel = parsed && Object.keys(parsed).length === 2 && "emoji" in parsed && "label" in parsed;
  return isLabel ? filled(parsed["label"])?.trim() : undefined;
}

const SHOWN_APART = new Set("emoji label url href target_url command cmd code script commands".split(" "));

export type ToolArgumentPresentation = {
  inlineLabel?: string;
  url?: string;
  command?: string;
  argumentDetail?: string;
};

export function commandText(args: ToolArguments): string | undefined {
  const commands = args["commands"];
  const joined = Array.isArray(commands) ? commands.filter(filled).join("\n") : undefined;
  return firstString(args, "command", "cmd", "code", "script") ?? filled(joined);
}

export function detailFromRecord(args: ToolArguments): string | undefined {
  const others = Object.entries(args).filter(([name]) => !SHOWN_APART.has(name));
  return others.length ? JSON.stringify(Object.fromEntries(others), null, 2) : undefined;
}

/** What a call was given, in parts that can be read. */
export function getToolArgumentPresentation({
  name,
  args = "",
}: Pick<ToolRecord, "name" | "args">): ToolArgumentPresentation {
  const text = args.trim();
  const parsed = parseToolArgs(text);
  if (!parsed) {
    if (!text) return {};
    return name === "terminal" || name === "execute_code" ? { command: text } : { argumentDetail: text };
  }
  const parts = {
    inlineLabel: extractHumanizedToolLabel(text),
    url: firstString(parsed, "url", "href", "target_url"),
    command: commandText(parsed),
    argumentDetail: detailFromRecord(parsed),
  };
  return Object.fromEntries(Object.entries(parts).filter(([, part]) => part !== undefined));
}
