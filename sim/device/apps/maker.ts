import { randomUUID } from "node:crypto";
import { isRecord } from "#shared/readers.ts";
import type { ChatSession } from "../chat/state.ts";
import type { Device } from "../device.ts";
import type { Step } from "../scenario/steps.ts";
import { appsOf, newApp, type SimulatedApp, type SimulatedDraft } from "./apps.ts";

const SMALL = new Set("a an the for that with and of to in on my our please make build create me us app".split(" "));
const LONGEST_NAME = 3;

/** What the app is to be called: the first words that say anything. */
function titleOf(text: string): string {
  const [what = ""] = text.split(/\b(?:that|which|with|for|to)\b/i);
  const words = (what.match(/\p{L}+/gu) ?? []).filter((word) => !SMALL.has(word.toLowerCase())).slice(0, LONGEST_NAME);
  const title = words.join(" ").toLowerCase() || "new app";
  return title.charAt(0).toUpperCase() + title.slice(1);
}

function slugOf(device: Device, title: string): string {
  const plain = title
    .toLowerCase()
    .replace(/[^a-z]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 24);
  const base = plain.length < 3 ? "new-app" : plain;
  const taken = new Set(appsOf(device).list.map(({ name }) => name));
  let slug = base;
  for (let next = 2; taken.has(slug); next++) slug = `${base}-${next}`;
  return slug;
}

/** The steps of a message that was written beside or for an app; undefined for any other. */
export function appSteps(device: Device, session: ChatSession, text: string, context: unknown): Step[] | undefined {
  const entries = Array.isArray(context) ? context.filter(isRecord) : [];
  return entries.some(({ kind }) => kind === "app_creation") ? creation(device, session, text) : undefined;
}

/** The first message makes the app, and later ones change it. */
function creation(device: Device, session: ChatSession, text: string): Step[] {
  const apps = appsOf(device);
  const made = apps.list.find(({ made_in }) => made_in === session.view.id);
  if (made) return change(made);
  const title = titleOf(text);
  const draft: SimulatedDraft = {
    id: randomUUID(),
    name: "",
    display_name: title,
    description: text.slice(0, 200),
    icon_emoji: "✨",
    state: "draft",
    stage: "build",
    agent_id: session.view.agent_id,
    session_id: session.view.id,
    updated_at: new Date(device.world.now()).toISOString(),
  };
  const app = newApp(device, slugOf(device, title), {
    display_name: title,
    description: text.slice(0, 200),
    icon_emoji: "✨",
    made_in: session.view.id,
  });
  return [
    { act: () => void apps.drafts.unshift(draft) },
    { think: "What has to be on the first page, and what can wait." },
    {
      tool: "write_file",
      args: { path: "index.html" },
      takes: 1500,
      result: "2140 bytes written",
      label: "Write file",
    },
    device.pace === 0 ? { hold: "building an app" } : { wait: 2500 },
    {
      act: () => {
        apps.drafts = apps.drafts.filter((one) => one !== draft);
        apps.list.unshift(app);
      },
    },
    { say: `${title} is ready. Tell me what should be different.` },
    published(app),
  ];
}

function change(app: SimulatedApp): Step[] {
  return [
    { tool: "write_file", args: { path: "style.css" }, takes: 1200, result: "804 bytes written", label: "Write file" },
    { act: () => void (app.current_version_id = randomUUID()) },
    { say: "Done. The new version is running." },
  ];
}

const published = ({ name, display_name, created_at, current_version_id }: SimulatedApp): Step => ({
  card: {
    kind: "content.summary",
    payload: {
      title: display_name,
      lines: [],
      refs: [],
      results: [
        {
          type: "app",
          status: "published",
          state: "running",
          name,
          display_name,
          app_instance_id: `${name}@${created_at}`,
          current_version_id,
          revision: 1,
        },
      ],
    },
  },
});
