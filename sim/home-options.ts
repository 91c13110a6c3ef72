import { readFile } from "node:fs/promises";
import { readJson } from "#shared/readers.ts";
import { scenario, unreadableStep } from "./device/scenario/read.ts";
import type { HomeOptions } from "./home.ts";

/** The home's options as they stand on a command line: `--port N`, `--scenario FILE`, `--control`. */
export async function readHomeOptions(given: {
  port?: string | undefined;
  scenario?: string | undefined;
  control?: boolean | undefined;
}): Promise<Pick<HomeOptions, "port" | "scenario" | "control">> {
  return {
    ...(given.port !== undefined && { port: readPort(given.port) }),
    ...(given.scenario !== undefined && { scenario: await readScenario(given.scenario) }),
    control: given.control ?? false,
  };
}

function readPort(text: string): number {
  const port = /^\d{1,5}$/.test(text) ? Number(text) : Infinity;
  if (port > 65_535) throw new Error(`--port takes a number from 0 to 65535, not "${text}"`);
  return port;
}

async function readScenario(file: string): Promise<NonNullable<HomeOptions["scenario"]>> {
  const json = await readFile(file, "utf8").catch(() => {
    throw new Error(`--scenario: there is no readable file ${file}`);
  });
  const read = readJson(json, scenario);
  if (read) return read;
  const problem = readJson(json, unreadableStep) ?? "it isn't a scenario in JSON";
  throw new Error(`--scenario: ${file} can't be used: ${problem}`);
}
