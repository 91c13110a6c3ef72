import { readFile } from "node:fs/promises";
import { SourceMap, type SourceMapPayload } from "node:module";
import { join } from "node:path";
import { isRecord, list, plainRecord, readJson } from "#shared/readers.ts";
import { noBody, routesOf } from "../http/routes.ts";
import type { Cloud } from "./cloud.ts";
import { pages } from "./families.ts";

/** Where the application finds the collection of reports in a simulated home. */
export const CRASH_REPORTS = "/sim/crash-reports";
const BUILT = join(import.meta.dirname, "../../out");
const FUNCTION =
  /(?:function\*?|class)\s+([\w$]+)|(?:const|let)\s+([\w$]+)[^=]*=\s*(?:async\s*)?(?:\([^()]*$|\([^=]*\)[^=]*=>|\w+\s*=>)/;
const METHOD = /^\s*(?:static |async |get |set |override )*([\w$#]+)\(.*\{$/;
const nameIn = (text: string) => FUNCTION.exec(text)?.slice(1).find(Boolean) ?? METHOD.exec(text)?.[1];

/** The function around a line of formatted source: the nearest header that stands further to the left. */
function functionAround(source: string, line: number): string | undefined {
  const lines = source.split("\n");
  let depth = (lines[line] ?? "").search(/\S/) + 1;
  for (let at = line; at >= 0 && depth > 0; at--) {
    const text = lines[at] ?? "";
    const own = text.search(/\S/);
    if (own < 0 || own >= depth) continue;
    depth = own;
    const name = /^\s*(?:if|for|while|switch|return|else|try|catch)\b/.test(text) ? undefined : nameIn(text);
    if (name) return name;
  }
  return undefined;
}

/** As a collection does that was given the maps of the build: where the frame stands in the source. */
async function original(frame: Record<string, unknown>): Promise<Record<string, unknown>> {
  const file = String(frame["filename"]).replace("app:///", "");
  const folder = file.startsWith("assets/") ? "pages" : "";
  const text = await readFile(join(BUILT, folder, `${file}.map`), "utf8").catch(() => undefined);
  if (text === undefined) return frame;
  const map = JSON.parse(text) as SourceMapPayload;
  const found = new SourceMap(map).findEntry(Number(frame["lineno"]) - 1, Number(frame["colno"]) - 1);
  if (!("originalSource" in found)) return frame;
  const { originalSource, originalLine } = found;
  const source = map.sourcesContent[map.sources.indexOf(originalSource)] ?? "";
  const name = functionAround(source, originalLine) ?? frame["function"];
  return { function: name, filename: originalSource.replace(/^(?:\.\.\/)+/, ""), lineno: originalLine + 1 };
}

async function withOriginals(value: unknown): Promise<unknown> {
  if (Array.isArray(value)) return Promise.all(value.map(withOriginals));
  if (!isRecord(value)) return value;
  if (typeof value["filename"] === "string") return original(value);
  const entries = Object.entries(value).map(async ([key, one]) => [key, await withOriginals(one)] as const);
  return Object.fromEntries(await Promise.all(entries));
}

const route = routesOf<Cloud>();
export const crashReports = pages([
  route("POST", CRASH_REPORTS, noBody, async ({ bytes }, cloud) => {
    const raw = bytes.toString("utf8");
    const [header, item, body, ...more] = raw.split("\n").map((line) => readJson(line, plainRecord));
    if (!header || !item || !body || more.length > 0) return { status: 400 };
    if (item["type"] === "trace_metric") {
      const points = list(plainRecord)(body["items"]) ?? [];
      cloud.figures.push(...points.map((point) => ({ raw, ...point })));
      return { status: 200, json: {} };
    }
    if (item["type"] !== (body["type"] ?? "event") || header["event_id"] !== body["event_id"]) return { status: 400 };
    const report = { raw, event: (await withOriginals(body)) as Record<string, unknown> };
    cloud.crashReports.push(report);
    if (cloud.crashReports.length > 1000) cloud.crashReports.shift();
    return { status: 200, json: { id: body["event_id"] } };
  }),
]);
