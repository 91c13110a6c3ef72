import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { zstdCompressSync } from "node:zlib";
import { randomFrom } from "#shared/random.ts";
import { plantedSecret } from "./secrets.ts";

/** Folders of two coding agents as they look on somebody's computer, made up here and the same for the same seed. */
export type SampleHome = {
  path: string;
  /** What an import finds there when nothing is excluded, by its name on the device. */
  sessions: string[];
  /** What comes along from a connected agent. */
  context: string[];
  /** None of them may leave the computer. */
  secrets: string[];
};

const TALK = [
  "Move the shelf of the kitchen two panels to the left.",
  "const width = panels.reduce((sum, panel) => sum + panel.width, 0);",
  "Fixed in 3f2504e04f8911d39a0c0305e82c3301a1b2c3d4, version 2.11.0-beta.4.",
  "光 falls on the table; the token count is 123456789012.",
];

function writer(root: string, seed: number) {
  const random = randomFrom(seed);
  const secrets: string[] = [];
  const digits = (count: number) => Array.from({ length: count }, () => random(16).toString(16)).join("");
  return {
    random,
    secrets,
    uuid: () => [8, 4, 4, 4, 12].map(digits).join("-"),
    file: (rel: string, content: string | Uint8Array) => {
      mkdirSync(dirname(join(root, rel)), { recursive: true });
      writeFileSync(join(root, rel), content);
    },
    /** What the agent and its tools said, with a secret now and then. */
    talk: () => {
      const line = TALK[random(TALK.length)] ?? "";
      if (random(3)) return line;
      const { text, secret } = plantedSecret(random);
      secrets.push(secret);
      return `${line}\n${text}`;
    },
    secret: () => {
      const { text, secret } = plantedSecret(random);
      secrets.push(secret);
      return text;
    },
  };
}

const lines = (records: readonly object[]) => records.map((record) => `${JSON.stringify(record)}\n`).join("");

/** Two projects with sessions, and beside them all that is none. */
export function claudeHome(path: string, seed = 1): SampleHome {
  const { random, secrets, uuid, file, talk, secret } = writer(path, seed);
  const session = (cwd: string) => {
    const sessionId = uuid();
    const records = Array.from({ length: 2 + random(20) }, () => ({
      type: random(2) ? "user" : "assistant",
      uuid: uuid(),
      sessionId,
      cwd,
      version: "2.1.0-beta",
      message: { role: "user", content: talk() },
    }));
    return { sessionId, text: lines(records) };
  };
  const sessions = ["/w/kitchen", "/w/kitchen", "/w/kitchen-old", "/w/garden"].map((cwd) => {
    const { sessionId, text } = session(cwd);
    const rel = `projects/${cwd.replaceAll("/", "-")}/${sessionId}.jsonl`;
    file(rel, text);
    return rel;
  });
  const [first = ""] = sessions;
  file(`${first.slice(0, -".jsonl".length)}/subagents/${uuid()}.jsonl`, session("/w/kitchen").text);
  file("projects/-w-kitchen/notes.txt", "no session");
  file(".credentials.json", secret());
  file("settings.json", JSON.stringify({ model: "large", env: { SERVICE_KEY: secret() }, hooks: { token: secret() } }));
  file("CLAUDE.md", `Speak plainly.\n${secret()}\n`);
  file("skills/measure/SKILL.md", "# Measure twice");
  file("skills/measure/.env", secret());
  file("skills/README.md", "no skill");
  // Few users of Windows may make links.
  if (process.platform !== "win32") {
    symlinkSync(join(path, first), join(path, "projects/-w-garden", `${uuid()}.jsonl`));
    symlinkSync(join(path, "projects/-w-garden"), join(path, "projects/-w-linked"));
  }
  return { path, sessions, context: ["CLAUDE.md", "settings.json", "skills/measure/SKILL.md"], secrets };
}

/** Sessions in folders by day; old ones are packed, and one is there both ways. */
export function codexHome(path: string, seed = 2): SampleHome {
  const { random, secrets, uuid, file, talk, secret } = writer(path, seed);
  const session = (cwd: string | undefined) =>
    lines([
      { type: "session_meta", payload: { id: uuid(), ...(cwd && { cwd }), cli_version: "0.98.0" } },
      ...Array.from({ length: 2 + random(20) }, () => ({ type: "response_item", payload: { text: talk() } })),
    ]);
  const name = (day: string) => `sessions/2026/11/${day}/rollout-2026-11-${day}T10-00-00-${uuid()}.jsonl`;
  const [plain, packed, both, homeless] = [name("02"), name("01"), name("03"), name("04")];
  file(plain, session("/w/a/b"));
  file(`${packed}.zst`, zstdCompressSync(session("/w/ab")));
  const text = session("/w/ab");
  file(both, text);
  file(`${both}.zst`, zstdCompressSync(text));
  file(homeless, session(undefined));
  file("sessions/2026/11/04/index.json", "{}");
  file("auth.json", secret());
  file("history.jsonl", secret());
  file("config.toml", 'model = "large"\n[mcp_servers.bank]\ncommand = "bank"\n');
  file("AGENTS.md", "Speak plainly.");
  file("rules/house.rules", "allow measuring");
  file("memories/kitchen.md", secret());
  file("memories/kitchen.db", "no text");
  const context = ["AGENTS.md", "config.toml", "memories/kitchen.md", "rules/house.rules"];
  return { path, sessions: [plain, packed, both, homeless], context, secrets };
}
