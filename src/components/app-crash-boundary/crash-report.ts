import { sanitizeCrashText } from "#shared/crash-text.ts";
import { build } from "../../constants/build.ts";

const MESSAGE_LIMIT = 1000;
const SUMMARY_MESSAGE_LIMIT = 200;
const STACK_LIMIT = 4000;
const COMPONENT_STACK_LIMIT = 2000;

export type Crash = {
  error: unknown;
  eventId?: string | undefined;
  componentStack?: string | undefined;
  /** The template of the route that failed, such as "/workspace/chat/$agentId". */
  routeId?: string | undefined;
};

/** Where the page is, without the names and ids deeper in its address. */
export function maskedPath(): string {
  if (typeof location === "undefined") return "unknown";
  const address = location.hash.startsWith("#/") ? location.hash.slice(1) : location.pathname;
  const [first, ...deeper] = (address.split(/[?#]/, 1)[0] ?? "").split("/").filter(Boolean);
  return first ? `/${first}${deeper.length ? "/…" : ""}` : "/";
}

function nameOf(error: unknown): string {
  const name = error instanceof Error ? error.name : "";
  return /^[a-z][a-z\d]{0,31}$/i.test(name) && name.endsWith("Error") ? name : "Error";
}

function messageOf(error: unknown): string {
  try {
    return String(error instanceof Error ? error.message : error);
  } catch {
    return "";
  }
}

const firstMessageLine = (error: unknown): string =>
  sanitizeCrashText(messageOf(error).split(/\r?\n/, 1)[0] ?? "", SUMMARY_MESSAGE_LIMIT);

function componentIn(stack = ""): string | undefined {
  const names = stack.split("\n").map((line) => /^\s*(?:at|in)\s+([^\s(]+)/.exec(line)?.[1]);
  return names.find((name) => name !== undefined && /^[A-Z]\w{0,63}$/.test(name));
}

/** Three lines without anything personal. */
export function buildCrashSummary({ error, componentStack, routeId }: Crash): string {
  const route = routeId && routeId !== "__root__" ? routeId : maskedPath();
  return [
    `${nameOf(error)}: ${firstMessageLine(error)}`,
    componentIn(componentStack),
    `${build.version} (${build.revision.slice(0, 7)}) · ${route}`,
  ]
    .filter(Boolean)
    .join("\n");
}

/** What support needs, for the clipboard. */
export function buildCrashReport(crash: Crash): string {
  const { error, eventId, componentStack } = crash;
  const message = sanitizeCrashText(messageOf(error), MESSAGE_LIMIT);
  const stack = error instanceof Error ? sanitizeCrashText(error.stack ?? "", STACK_LIMIT) : "";
  const frames = stack.split("\n").filter((line) => /^\s*at\s/.test(line));
  return [
    buildCrashSummary(crash),
    eventId && `eventId: ${eventId}`,
    message !== firstMessageLine(error) && `${nameOf(error)}: ${message}`,
    frames.join("\n"),
    componentStack && `Component stack:${sanitizeCrashText(componentStack, COMPONENT_STACK_LIMIT)}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}
